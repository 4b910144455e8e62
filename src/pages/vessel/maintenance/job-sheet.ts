/** The card of the chosen job: its facts, its parts and what can be done about it. */
import type { Viewer } from '#pages/budget/report/frame';
import { m2, note } from '#pages/budget/report/words';
import { keepNumber } from '#pages/kit/format';
import type { ScreenBlock } from '#pages/kit/screens/blocks';
import { stateWords } from '#shared/provisioning/order/states';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import type { JobOrder, MaintenanceAnswer, MaintJob } from '#shared/vessel/maintenance';
import { dayAndMonth, dueSince } from '#shared/written-days';
import {
  deferredWords,
  dueOn,
  estimateSentence,
  everyWords,
  hoursLeft,
  hoursWords,
  lastDone,
  lineUse,
  nextDue,
  qty,
  unitOf,
} from './words';

/** A fact without a value is left out. */
export function factRows(facts: Record<string, string | null>): ScreenBlock {
  // An empty string is dropped just like null, and the rows keep the order of the object's keys.
  return { k: 'kv', rows: Object.entries(facts).flatMap(([k, v]) => (v ? { k, v } : [])) };
}

/**
 * The screen and its sheets split this act at its kind and open the order in provisioning.
 */
export function orderLink({ order }: JobOrder, text: string) {
  return { text, act: `order:${order}` };
}

/**
 * An order without a number is called a draft. What is passed as more follows directly, so it must
 * bring its own separator.
 */
export function partsLink(order: JobOrder, more = '') {
  return orderLink(order, `parts on ${keepNumber(order.number ?? 'a draft')}${more}`);
}

function jobFacts(answer: MaintenanceAnswer, job: MaintJob): ScreenBlock {
  const on = dueOn(job);
  const { hours_left } = job.next_due;
  // Either limit is enough: 5 hours over, or a due date behind us. Unknown hours count as 0 here,
  // which is not over.
  const hasPassed = (hours_left ?? 0) < 0 || Boolean(on && dueSince(on));
  const meter = job.equipment?.meter;
  // isPresent, and not a plain truth test, keeps a count of 0 hours in the text. Once a limit has
  // passed, the hours lose their "or in", since they are no longer an alternative to come.
  const due =
    joinPresent([
      nextDue(job),
      isPresent(hours_left) && (hasPassed ? hoursLeft(hours_left) : `or in ${hoursWords(hours_left)}`),
    ]) || '—';
  // A deferred job shows its deferral in place of any due date or hours. The dash keeps the due
  // row in view when nothing is known, while other facts without a value drop out.
  const facts = {
    Unit: unitOf(job),
    Every: everyWords(job, true),
    'Next due': job.status === 'deferred' ? deferredWords(job) : due,
    'Last done': joinPresent([
      lastDone(job),
      meter && `meter ${hoursWords(meter.last)} on ${dayAndMonth(meter.read_on)}`,
    ]),
    Estimate: estimateSentence(job, answer.currency),
    'Budget line': lineUse(answer, job),
  };
  return factRows(facts);
}

/**
 * A line without a price shows a dash, but its amount is still written.
 */
function partsKit(order: JobOrder, currency: string): ScreenBlock[] {
  const rows = order.lines.map((line) => ({
    cells: [
      { text: line.text },
      { text: joinPresent([qty(line.qty_milli), line.unit], ' ') },
      { text: isPresent(line.price_minor) ? m2(line.price_minor, currency) : '—' },
      { text: m2(line.amount_minor, currency), strong: true },
    ],
  }));
  // The two empty cells keep the total under the Amount column. It is the order's own amount, not
  // a sum of the rows above.
  const foot = [{ text: 'Parts kit', strong: true }, {}, {}, { text: m2(order.amount_minor, currency), strong: true }];
  // Shown until the order counts as received; the chip then turns to "Parts received".
  const onOrder = { text: `Parts on order · ${stateWords(order.state)}`, tone: 'warn' };
  return [
    { k: 'sub', text: 'Parts kit · from the order' },
    { k: 'table', head: ['Part', 'Qty', 'Price', 'Amount'], num: [1, 2, 3], rows, foot },
    { k: 'chips', chips: [order.received ? { text: 'Parts received', tone: 'good' } : onOrder] },
    { k: 'note', text: '', links: [partsLink(order)] },
  ];
}

/** The critical spares among the job's parts that are below their minimum. */
function jobSpares({ critical }: MaintenanceAnswer, { orders }: MaintJob): ScreenBlock[] {
  // Looks through all the job's orders, although the card draws the parts kit of the first one
  // alone.
  const parts = orders.flatMap(({ lines }) => lines.map(({ item }) => item));
  const rows = (critical ?? []).flatMap(({ item, name, on_hand_milli, par, on_order }) => {
    // Unknown stock counts as 0, and so does an unknown minimum. With 1500 held against 2000 the
    // spare is listed; with 0 held and no minimum it is not, as 0 is not below 0.
    const [held, least] = [on_hand_milli ?? 0, par?.min_milli ?? 0];
    if (!parts.includes(item) || held >= least) return [];
    // Just an order of this job counts as coming. A spare on another job's order is listed without
    // those words.
    const coming = on_order?.find(({ order }) => orders.some((own) => own.order === order));
    const ordered =
      coming && joinPresent([`on ${coming.number}`, coming.eta && `ETA ${dayAndMonth(coming.eta)}`], ', ');
    const sub = joinPresent([`Critical spare · ${qty(held)} of min ${qty(least)}`, ordered]);
    return { title: name, sub, chip: { text: 'Below min', tone: 'bad' } };
  });
  // No spare below its minimum means no block at all, rather than an empty one.
  return rows.length > 0 ? [{ k: 'rows', rows }] : [];
}

/**
 * Draws the sheet for everyone, but a viewer who does not keep jobs gets both buttons disabled,
 * with a hint that says who may use them.
 */
export function jobSheet(answer: MaintenanceAnswer, job: MaintJob, { keepsJobs }: Viewer): ScreenBlock {
  // The first order stands for the job's parts; without one, the kit is left out.
  const [order] = job.orders;
  const disabled = !keepsJobs;
  // Each id holds the kind of act and the job, which the screen's handler splits again to open the
  // right sheet. Changing a prefix here means changing it there.
  const acts = [
    {
      id: `quotes:${job.job}`,
      label: 'Get 3 quotes',
      disabled,
      hint: 'The chief engineer or the captain asks for the quotes',
    },
    {
      id: `done:${job.job}`,
      label: 'Mark done…',
      primary: true,
      disabled,
      hint: 'The chief engineer or the captain marks the job done',
    },
  ];
  const body: ScreenBlock[] = [
    jobFacts(answer, job),
    ...(order ? partsKit(order, answer.currency) : []),
    ...jobSpares(answer, job),
    { k: 'acts', acts },
    note(
      'Mark done asks for the hour reading, the parts used (taken out of stock), the actual cost, notes and photos.',
    ),
  ];
  return { k: 'card', title: `Job sheet · ${job.short}`, tone: 'wine', id: 'job-sheet', body };
}
