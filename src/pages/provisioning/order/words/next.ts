/** What happens next with an order, where the money for it comes from, and how far it has come. */

import { pct } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import type { CharterDetail } from '#shared/provisioning/charter';
import { isPaidInCash } from '#shared/provisioning/order/budget-money';
import { ORDER_ENDS } from '#shared/provisioning/order/states';
import { joinPresent } from '#shared/text';
import { isKeyOf, isOneOf, isPresent } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { shortNote } from '../../orders/words';
import { atRatesWords, deliveryWindow, deliveryWords, lineWords, overWords } from '../../words/order';
import { nameOf } from '../../words/people';
import { RANK, STEP_LIST } from '../../words/tables';
import {
  byWhatsApp,
  isMine,
  isOfWine,
  isToday,
  limit,
  limitOfDepartment,
  notSentWords,
  type OrderDetail,
  planCurrency,
  supplierName,
  type WordsContext,
} from './context';

type Step = [what: string, detail: string | null];

interface NextCard {
  title: string;
  rows: Step[];
  note: string | null;
}

/** What the order does to its budget line from now on. */
function countsWords(page: OrderDetail): string {
  const { check } = page.answer;
  const line = lineWords(page);
  // A percentage can be given only for a known line that was checked as a line. Everything else
  // gets the general phrase, so that no figure is made up.
  if (!line || check?.kind !== 'line' || !isPresent(check.pct_after)) return 'It counts from now';
  const name = check.line_name || line;
  const words =
    check.level === 'over' ? overWords(check, name, planCurrency(page)) : `${check.pct_after}% after this order`;
  // A line that is over gets the words for the excess, and any other level the percentage, such as
  // "85% after this order".
  return `It counts against ${name} from now: ${words}`;
}

/** `billStep` is for an order that was not agreed in cash. None is left once its bills stand for the whole. */
function paymentSteps(page: OrderDetail, billStep: Step): Step[] {
  const { order, billed_in_part } = page.answer;
  // Null is the sign that the bills stand for the whole. Zero is not: it means that nothing has
  // been billed yet, and the step stays.
  if (billed_in_part === null) return [];
  // An order paid in cash gets the words about the budget here, so the billStep handed in is
  // dropped whole, with its detail.
  return [isPaidInCash(order) ? ['It is paid in cash', countsWords(page)] : billStep];
}

/** For the author, whose order is approved and not sent yet. */
function howItGoesOn(page: OrderDetail, context: WordsContext): NextCard | null {
  const { order } = page.answer;
  const [first] = order.approvals ?? [];
  // Ends in null for everybody but the author and for every state but 'approved', so nextWords can
  // call it for any order.
  if (order.state !== 'approved' || !first || !isMine(page, context)) return null;
  // The limit recorded with the approval comes first, since that of the department may have
  // changed in the meantime.
  const own = first.limit_minor ?? limitOfDepartment(page, context);
  // Either part may be missing. The limit is mentioned only for an approval by the rule 'hod',
  // since under another rule it wasn't what allowed the order.
  const approved = joinPresent([
    first.at && dayTime(first.at, context.tz),
    first.rule === 'hod' && `within your ${limit(own)} limit`,
  ]);
  const delivery = deliveryWords(order.deliver, context.tz);
  const to = supplierName(page);
  return {
    title: 'How it goes on',
    rows: [
      ['Submitted and approved', approved],
      [
        notSentWords(page) ? `You send it to ${to}${byWhatsApp(page)}` : `It goes to ${to} by e-mail with the PDF`,
        null,
      ],
      ...paymentSteps(page, ['Waiting for the supplier’s invoice', countsWords(page)]),
      ['Received', delivery ? `Delivery ${delivery}` : 'When it comes on board'],
    ],
    note: null,
  };
}

export function nextWords(page: OrderDetail, context: WordsContext): NextCard | null {
  const { order, receipts } = page.answer;
  const { send, deliver } = order;
  // Today is counted in the reader's context, so this card disappears on the day after the sending
  // even if nothing has happened since.
  const isJustSent = isOneOf(order.state, ['sent', 'confirmed']) && isToday(send?.at, context);
  // Any receipt ends the advice about what the supplier will do. The order then goes to
  // howItGoesOn, which gives null for one that was sent.
  if (!isJustSent || receipts.length > 0) return howItGoesOn(page, context);

  const contact = nameOf(page.people, deliver?.contact);
  const delivery = joinPresent([deliveryWindow(deliver, context.tz), contact && `contact on board ${contact}`]);
  // Without a day for the delivery the step is left out altogether, and a contact on board isn't
  // named either.
  const deliverySteps: Step[] = deliver?.from ? [['Delivery', delivery]] : [];
  const proforma = order.pay_by === 'proforma' ? 'pro-forma: ' : '';
  // The prefix for a pro-forma is used only with a budget line. For an order paid from the APA it
  // is left out.
  const bill =
    order.funding === 'apa'
      ? 'it is paid from the APA when it comes, from its order'
      : `${proforma}it counts on ${lineWords(page) ?? 'its budget line'} when it comes, from its order`;
  const message = send?.via?.includes('email') ? 'e-mail' : 'message';
  return {
    title: 'What happens next',
    rows: [
      ['The supplier reads the order and can confirm the delivery or change a line', null],
      ...deliverySteps,
      ...paymentSteps(page, ['The bill', bill]),
    ],
    note: `Nothing more is sent: a second ${message} goes only if you share it again.`,
  };
}

interface AdvanceCard {
  title: string;
  check: { label: string; level: string; note: string } | null;
  rows: [label: string, value: string][];
  link: string;
  note: string;
}

function inStatement({ order, billed_in_part }: OrderDetail['answer']): string {
  // The same sign as in paymentSteps: null means that the bills stand for the whole, so the
  // statement no longer rests on an estimate.
  if (billed_in_part === null) return 'the statement has its bill';
  return `it is the statement’s ${isOfWine(order) ? 'bar' : 'provisions'} estimate until its invoice comes`;
}

/**
 * Takes the place of the real check when the charter is off, because the figures of an advance say
 * nothing useful then. The level 'over' makes it stand out.
 */
const CHARTER_CANCELLED = {
  label: 'Charter cancelled',
  level: 'over',
  note: 'Record what was delivered, or cancel the order',
};

type Trip = Pick<CharterDetail, 'period' | 'apa' | 'figures'>;

/** By the advance's figures or, where they aren't known, its payments. */
function paidInFor({ apa, figures }: Trip): number | null {
  // Known figures win even if they come to 0, which is then shown as received. With 20000 received
  // and 5000 in top-ups the result is 25000.
  if (figures) return figures.received_minor + figures.topups_minor;
  const received = apa?.received ?? [];
  // Without a first payment the result is null, not 0, so the row disappears. Top-ups by
  // themselves don't count as a known advance.
  return received.length > 0 ? sumBy([...received, ...(apa?.topups ?? [])], ({ minor }) => minor) : null;
}

/**
 * The charterer's advance, from which an order is paid; null for one that takes nothing of it. `trip` is the charter, where that is
 * known, and `currency` the budget's, in which the order is checked.
 */
export function apaWords({ answer }: OrderDetail, trip: Trip | null, currency: string): AdvanceCard | null {
  const { order, check, receipts, received } = answer;
  // Orders that ended take nothing more from the advance, and those on another funding never did.
  // Both get no card.
  if (order.funding !== 'apa' || isOneOf(order.state, ORDER_ENDS)) return null;
  const shownCheck =
    trip?.period.status === 'cancelled' ? CHARTER_CANCELLED : check && { ...check, note: shortNote(check) };
  const money = (minor: number) => money0(minor, currency);
  // Null both for an unknown trip and for unknown payments. The row below is dropped in either
  // case, while a known 0 is kept.
  const paidIn = trip && paidInFor(trip);
  const on = trip?.apa?.received?.[0]?.on;
  // The share from the trip's figures comes before the one agreed in the charter.
  const allowance = trip?.figures?.allowance_bp ?? trip?.period.charter?.allowance_bp;
  // Only a check of the kind 'apa' knows what is left and how much of the allowance is used.
  // Without it the last two rows are missing.
  const after = check?.kind === 'apa' ? check : null;
  // For an unnamed trip the label is cut after its last "·", because the pattern is greedy: "Trips
  // · May · Corsica" becomes "Corsica". A label without the dot stays as it is.
  const name = trip?.period.name || (order.for?.label || 'the trip').replace(/^.*·\s*/s, '');
  // Three currencies can meet here: payments are written in the advance's own, the order's
  // commitment in the order's, and the check's figures in the budget's. Null entries are filtered
  // out at the end.
  const rows: (AdvanceCard['rows'][number] | null)[] = [
    paidIn === null
      ? null
      : ['APA received', joinPresent([money0(paidIn, trip?.apa?.currency || currency), on && dayLong(on)], ' ')],
    ['Committed', `${money0(received?.committed_minor ?? order.est_minor, order.currency)} this order`],
    after && ['APA left', `${money(after.apa_left_after_minor)} after it`],
    after && [
      joinPresent(['Trip allowance', isPresent(allowance) && `${pct(allowance)} of the APA`]),
      `${money(after.allowance_used_after_minor)} used of ${money(after.allowance_minor)}`,
    ],
  ];
  // The check looks ahead to the order, so it is hidden as soon as anything has been received. The
  // rows remain.
  return {
    title: joinPresent([`Paid from the APA · ${name}`, trip?.period.source?.charter_no], ' '),
    check: receipts.length === 0 ? shownCheck : null,
    rows: rows.filter(isPresent),
    link: `Trips & APA · ${name}`,
    note: joinPresent(
      [
        `APA money is the charterer’s: this order never counts in the budget. At the close ${inStatement(answer)}.`,
        atRatesWords(trip?.apa?.currency || currency, currency),
      ],
      ' ',
    ),
  };
}

interface OrderStepWords {
  label: string;
  state: 'done' | 'now' | 'todo';
}

/** How far an order has come. One that was rejected or cancelled has no place among the steps. */
export function stepsOf(state: string): { title: string; steps: OrderStepWords[] } {
  // A state without a rank gets -1, below all the steps, so they all show as still to do instead
  // of raising an error.
  const rank = isKeyOf(state, RANK) ? RANK[state] : -1;
  // From 'billed' on everything is done, including the step that has the order's own rank and
  // would otherwise show as 'now'.
  const isBilled = rank >= RANK.billed;
  const steps = STEP_LIST.map(([step, label]): OrderStepWords => {
    if (RANK[step] < rank || isBilled) return { label, state: 'done' };
    return { label, state: RANK[step] === rank ? 'now' : 'todo' };
  });
  // Closing is no regular step: it is added at the end for a closed order alone. The push is on
  // the new array made by map, so STEP_LIST stays unchanged.
  if (state === 'closed') steps.push({ label: 'Paid · closed', state: 'done' });
  return { title: isBilled ? 'Steps · all done' : 'Steps', steps };
}
