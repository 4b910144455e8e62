/** The sheets for marking a job done and for asking suppliers for quotes, as blocks. */
import type { Viewer } from '#pages/budget/report/frame';
import { m0, m2, note } from '#pages/budget/report/words';
import type { DrawContext, FieldDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { daysBetween, hasDayShape } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';
import { isPresent } from '#shared/values';
import {
  type JobOrder,
  MAX_MESSAGE,
  MAX_NOTES,
  type MaintenanceAnswer,
  type MaintJob,
} from '#shared/vessel/maintenance';
import { dayLong } from '#shared/written-days';
import { factRows, orderLink } from './job-sheet';
import {
  everyWords,
  hoursWords,
  lastDone,
  lineWords,
  nextDue,
  paceWords,
  qty,
  serviceSuppliers,
  supplierWords,
  unitOf,
} from './words';

type Typed = DrawContext['vals'];

export interface Photo {
  doc: string;
  name: string;
}

/**
 * `over_minor` is in minor units, so 500_000 reads as 5,000 in a currency with two decimals. These
 * figures only fill the wording of the quotes sheet; its button asks for no more than one ticked
 * supplier.
 */
const QUOTES_RULE = { over_minor: 500_000, ask: 3, before_booking: 2 };
const HOURS_A_DAY = 24;
const CANCEL = { id: 'cancel', label: 'Cancel' };

/**
 * Both sheets open with these rows, and each key is the label of its row. The dash under "Next
 * due" appears when neither a day nor a pace is known.
 */
function sheetFacts(job: MaintJob): ScreenBlock {
  const facts = {
    Unit: unitOf(job),
    Every: everyWords(job),
    'Next due': joinPresent([nextDue(job), ...paceWords(job)]) || '—',
    'Last done': lastDone(job),
    'Budget line': lineWords(job),
  };
  return factRows(facts);
}

/** What the sheet would send, or why it cannot yet. */
export function doneInput(job: MaintJob, currency: string, typed: Typed) {
  // A field that was not touched yet is missing from the typed values, so it counts as empty text.
  const { on = '', hours = '', actual = '', notes = '' } = typed;
  // Grouped as the last reading is shown: "11,430".
  const figure = hours.trim().replace(/[\s,](?=\d{3}\b)/g, '');
  // Digits only: "11,430" has become 11430 by now, while "11.5" and an empty field both give null.
  // The first check below tells those two apart by whether `figure` holds anything.
  const reading = /^\d+$/.test(figure) ? Number(figure) : null;
  // A reading that was typed is never dropped, even where the job needs none.
  const needsHours = Boolean(job.every.hours && job.equipment) || hours.trim() !== '';
  // Zero and a sign are let through, so a job that cost nothing can still be marked done. Null
  // means that the text is no usable amount, and `refusalOfAmount` then words the reason.
  const actual_minor = typedHundredths(actual, currency, { allowZero: true, allowSign: true });
  // The refusals come one at a time, and the first that applies wins. An unreadable figure goes
  // before a missing one, or "11.5" would be answered with a request to enter the hours.
  if (figure && reading === null) return 'Type whole hours, like 11420';
  if (needsHours && (reading === null || !hasDayShape(on))) return 'Enter the hours and the date first';
  if (!hasDayShape(on)) return 'Enter the date first';
  if (actual_minor === null) return refusalOfAmount('Enter the actual cost first', actual);
  // Ticks are read under the `part:` ids that `partsUsed` gives its boxes, and from the first
  // order only, the one whose card is shown. The quantity is the whole quantity of the order line;
  // nobody types it.
  const parts_used = (job.orders[0]?.lines ?? []).flatMap(({ item, qty_milli }) =>
    item && typed[`part:${item}`] ? { item, qty_milli } : [],
  );
  // `hours` is null only where the job needs no reading and none was typed. Notes of nothing but
  // spaces go as null.
  return { on, hours: reading, actual_minor, parts_used, notes: notes.trim() || null };
}

/** A meter adds a day's hours to a day at most. No reading can be taken back, and any below it is refused from then on. */
export function doubtOfReading({ equipment }: MaintJob, { on, hours }: { on: string; hours: number | null }) {
  // Without a meter or a reading there is nothing to compare, so there is no doubt.
  const meter = equipment?.meter;
  if (!meter || hours === null) return null;
  // Both end days count in full, because the hour of either reading is unknown. A meter read on 1
  // June and a job done on 3 June make 3 days, so up to 72 hours. A date before the last reading
  // counts as one day.
  const days = Math.max(0, daysBetween(meter.read_on, on)) + 1;
  // From 11,430 with 72 hours allowed, 11,502 passes and 11,503 is doubted. A reading below the
  // last gives a negative difference and raises no doubt here.
  if (hours - meter.last <= days * HOURS_A_DAY) return null;
  return `The meter read ${hoursWords(meter.last)} on ${dayLong(meter.read_on)}, and you typed ${hoursWords(hours)} for ${dayLong(on)}. A reading cannot be taken back, and the next service counts from it.`;
}

function readingHint({ last_done, equipment }: MaintJob): string {
  const meter = equipment?.meter;
  // Tested for presence and not for truth, so a service at 0 hours is still told.
  const service = isPresent(last_done?.hours) && `Last service at ${hoursWords(last_done.hours)}`;
  const lastWords = joinPresent(
    [service, meter && `the meter read ${hoursWords(meter.last)} on ${dayLong(meter.read_on)}`],
    '; ',
  );
  return joinPresent([lastWords, 'A reading below the last one is refused.'], '. ');
}

/**
 * A line without an `item` has no box, since the tick is stored under the item's id. `doneInput`
 * looks for the same `part:` ids, so the two must change together.
 */
function partsUsed(order: JobOrder): ScreenBlock {
  const fields = order.lines.flatMap(({ item, text, qty_milli }): FieldDecl[] =>
    item ? [{ id: `part:${item}`, label: `${text} × ${qty(qty_milli)}`, kind: 'check' }] : [],
  );
  const awaited = { text: joinPresent(['Not received yet', order.eta && `ETA ${dayLong(order.eta)}`]), tone: 'warn' };
  // The note has no text of its own and only carries the link, which reads "The order" while the
  // order has no number.
  const body: ScreenBlock[] = [
    { k: 'note', text: '', links: [orderLink(order, order.number ?? 'The order')] },
    { k: 'fields', fields },
    note('Ticked parts are taken out of stock when the job is marked done.'),
  ];
  return {
    k: 'card',
    title: 'Parts used · from',
    chip: order.received ? { text: 'Received', tone: 'good' } : awaited,
    body,
  };
}

/**
 * The sheet is worked out afresh from the typed values on each call, and `doneInput` decides
 * whether the button works.
 */
export function markDoneSheet(
  { currency }: MaintenanceAnswer,
  job: MaintJob,
  typed: Typed,
  photos: readonly Photo[],
): ScreenRecord {
  const input = doneInput(job, currency, typed);
  // Text from `doneInput` is a refusal: it becomes the button's hint and disables it. An object
  // means that the job can be marked done.
  const hint = typeof input === 'string' ? input : undefined;
  const picked =
    photos.length > 0 ? `${plural(photos.length, 'photo')}: ${photos.map(({ name }) => name).join(', ')}` : 'None yet';
  // The words make sense only for a job with two intervals, one in hours and one in months.
  const either = job.every.hours && job.every.months ? ', whichever comes first' : '';
  const when: FieldDecl[] = [
    { id: 'hours', label: 'Hour reading', kind: 'number', half: true, hint: readingHint(job) },
    { id: 'on', label: 'Done on', kind: 'date', half: true },
  ];
  const outcome: FieldDecl[] = [
    {
      id: 'actual',
      label: 'Actual cost',
      kind: 'money',
      half: true,
      hint: `Estimate ${m2(job.estimate.current_minor, currency)}`,
    },
    { id: 'photos', label: 'Photos', kind: 'text', half: true, sub: picked },
    { id: 'notes', label: 'Notes', kind: 'textarea', max: MAX_NOTES },
  ];
  // Only the first order gets a card, in step with `doneInput`, which takes the used parts from
  // that order alone. Showing more orders here would offer ticks that are never sent.
  return {
    title: 'Mark done',
    label: `Maintenance · ${job.name}`,
    blocks: [
      sheetFacts(job),
      { k: 'fields', fields: when },
      ...job.orders.slice(0, 1).map(partsUsed),
      { k: 'fields', fields: outcome },
      ...(job.every_words ? [note(`Next due is worked out from the reading: ${job.every_words} later${either}.`)] : []),
    ],
    acts: [CANCEL, { id: 'mark-done', label: 'Mark done', primary: true, disabled: hint !== undefined, hint }],
  };
}

/**
 * It walks the suppliers on offer and not the typed values, so a tick left over for a supplier who
 * is no longer listed does not count. The result is in the order of the list, by name.
 */
export function tickedSuppliers(answer: MaintenanceAnswer, typed: Typed): string[] {
  return serviceSuppliers(answer).flatMap(({ supplier }) => (typed[`sup:${supplier}`] ? supplier : []));
}

function estimateTable({ estimate, orders }: MaintJob, currency: string): ScreenBlock {
  const rows = estimate.items.map(({ what, minor }) => {
    // The order is found by the exact text of the estimate item, "Parts kit · " and its number. An
    // item worded otherwise is shown as plain text without a link.
    const order = orders.find(({ number }) => what === `Parts kit · ${number}`);
    return {
      cells: [order ? { link: orderLink(order, what) } : { text: what }, { text: m2(minor, currency), strong: true }],
    };
  });
  const foot = ['Estimate', m2(estimate.current_minor, currency)].map((text) => ({ text, strong: true }));
  return { k: 'table', head: ['Part of the estimate', 'Amount'], num: [1], rows, foot };
}

function suppliersCard(answer: MaintenanceAnswer, job: MaintJob, viewer: Viewer): ScreenBlock {
  const fields = serviceSuppliers(answer).map((each): FieldDecl => {
    // False when nobody asked this supplier yet. One who was asked keeps the box and can be ticked
    // again.
    const asked = job.quotes.some(({ supplier }) => supplier === each.supplier) && 'asked already';
    return {
      id: `sup:${each.supplier}`,
      label: each.name,
      kind: 'check',
      sub: joinPresent([supplierWords(each), asked]),
    };
  });
  const hint = `${viewer.captain ?? 'The captain'}’s step`;
  // `serviceSuppliers` gives an empty list in both cases, so the answer itself is looked at to
  // tell a failed reading from a list without a fitting supplier.
  const none = answer.suppliers ? 'No supplier of parts or services yet.' : 'The suppliers could not be read just now.';
  const acts = [{ id: 'add-supplier', label: 'Add a supplier', disabled: !viewer.managesSuppliers, hint }];
  return {
    k: 'card',
    title: 'Suppliers to ask',
    body: [fields.length > 0 ? { k: 'fields', fields } : note(none), { k: 'acts', acts }],
  };
}

export function quotesSheet(answer: MaintenanceAnswer, job: MaintJob, viewer: Viewer, typed: Typed): ScreenRecord {
  const { currency } = answer;
  // Counted anew on each call, for the closing note and for the button, which stays disabled at
  // zero.
  const chosen = tickedSuppliers(answer, typed).length;
  const { over_minor, ask, before_booking } = QUOTES_RULE;
  const rule = `Ask ${ask} suppliers; at least ${before_booking} quotes back before the job is booked (Budget & Provisioning rules).`;
  // The 3 in the title is written out apart from `QUOTES_RULE.ask`, so a change to one calls for a
  // change to the other.
  return {
    title: 'Get 3 quotes',
    label: `Maintenance · ${job.name}`,
    blocks: [
      sheetFacts(job),
      { k: 'sub', text: `Estimate · ${m2(job.estimate.current_minor, currency)}` },
      estimateTable(job, currency),
      { k: 'banner', tone: 'info', title: `Quotes are asked above ${m0(over_minor, currency)}`, text: rule },
      suppliersCard(answer, job, viewer),
      { k: 'fields', fields: [{ id: 'note', label: 'Message to the suppliers', kind: 'textarea', max: MAX_MESSAGE }] },
      note(`Sent with the job, the unit and the parts kit. ${chosen > 0 ? `${chosen} chosen.` : 'None chosen yet.'}`),
    ],
    acts: [
      CANCEL,
      {
        id: 'ask-quotes',
        label: 'Ask for quotes',
        primary: true,
        disabled: chosen === 0,
        hint: 'Tick a supplier first',
      },
    ],
  };
}
