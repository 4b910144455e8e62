/** How bills stand to their orders: the chooser of another order, every link at a glance, and the bills of one order. */

import { firstName } from '#pages/budget/words/people';
import { SAYS_PAID } from '#shared/bills/cautions';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { joinPresent } from '#shared/text';
import { dayLong, dayTime, nearTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { roleWords } from '../../../approvals/model/words';
import { asOfWords } from './list';
import type { Bill, Order, Seat } from './records';
import { rowOf, type ToPayRow } from './row';
import {
  ADDS_NOTHING,
  amountOf,
  approvedWords,
  billRef,
  billTitle,
  checkSentence,
  estimateOf,
  firstApproval,
  isApa,
  isPaid,
  isSaidPaid,
  isToReview,
  knownAmount,
  LANDED_SHORT,
  landedWords,
  levelChip,
  lineWords,
  linkWords,
  stateChip,
  sumWords,
} from './words';

/**
 * Builds the words for three views of how a bill relates to its order; it reads records and
 * returns plain models, changing nothing. The chooser splits the candidate orders by whether their
 * supplier may be the bill's payee and turns each into a choice. The glance view gives each bill
 * one link kind through a chain of tests whose order matters, then fills an unset state from the
 * bill's state chip. The view of one order starts from the ordinary To Pay rows and replaces their
 * title, sub and chips. The seat supplies the time zone, the current time and what the reader may
 * do.
 */
export interface OrderChoice {
  /** Null for no order. */
  order: string | null;
  title: string;
  sub: string;
  /**
   * Either "Proposed" or null; the group of other suppliers' orders does not use it.
   */
  chip: string | null;
}

/**
 * One bill in the glance view: link names the kind of link, words explains it, and state says
 * where the bill stands.
 */
interface LinkRow {
  bill: string;
  title: string;
  sub: string;
  link: string;
  words: string;
  state: string;
  /** Null while none is known. */
  amountMinor: number | null;
  currency: string;
}

/**
 * The null order sets this choice apart from those built by choiceOf, which carry the order's own
 * key.
 */
const NO_ORDER: OrderChoice = {
  order: null,
  title: 'No order',
  sub: 'Not from an order · The bill counts on its own budget line when it is approved',
  chip: null,
};

/**
 * Under the payee's own heading the supplier's name would repeat, so isTheirs leaves it out and
 * gives the receipt with its time; other orders show their supplier and the day alone.
 */
function choiceOf(order: Order, bill: Bill, seat: Seat, isTheirs: boolean): OrderChoice {
  const { number, supplier, title, forLabel, receivedAt, approvedAt } = order;
  const received =
    receivedAt && (isTheirs ? `received ${dayTime(receivedAt, seat.tz)}` : `delivered ${dayLong(receivedAt, seat.tz)}`);
  // Receipt wins over approval, so an order that was approved and then received shows the receipt;
  // with neither, this piece is empty.
  const when = received || (approvedAt && `approved ${dayLong(approvedAt, seat.tz)}`);
  return {
    order: order.order,
    title: joinPresent([number ?? 'An order', !isTheirs && supplier]),
    sub: joinPresent([title ?? forLabel, estimateOf(order, bill), when, order.billed && 'billed']),
    chip: isTheirs && order.link === 'proposed' ? 'Proposed' : null,
  };
}

/**
 * Both lists use the same supplier test, once negated, so an order lands in exactly one group, and
 * a group without choices is dropped. The note depends on review: a bill still to review touches
 * the budget at approval, an approved one at once.
 */
export function chooserModel(bill: Bill, seat: Seat, orders: readonly Order[]) {
  const { payee } = bill;
  const isTheirs = ({ supplier }: Order) => mayBeOneSupplier(supplier, payee);
  // A number instead of a boolean, so that the sort can subtract. For a bill without an order this
  // is 0 for every order.
  const isCurrent = ({ order }: Order) => Number(order === bill.order?.order);
  // The current order comes first: compared with another it gives 0 − 1 = −1. The rest tie at 0
  // and keep their given order, because the sort is stable.
  const theirs = orders.filter(isTheirs).toSorted((one, other) => isCurrent(other) - isCurrent(one));
  const others = orders.filter((order) => !isTheirs(order));
  const groups = [
    { title: `${payee || 'The supplier'}’s orders`, choices: theirs.map((each) => choiceOf(each, bill, seat, true)) },
    { title: 'Other orders not yet billed', choices: others.map((each) => choiceOf(each, bill, seat, false)) },
  ];
  const approved = seat.canApprove ? 'you approve the bill' : 'the bill is approved';
  return {
    label: bill.order ? 'Another order…' : 'From an order…',
    title: `${bill.order ? 'Another order' : 'The order'} for ${joinPresent([payee || 'this bill', billRef(bill), amountOf(bill)])}`,
    groups: groups.filter(({ choices }) => choices.length > 0),
    none: NO_ORDER,
    note: isToReview(bill)
      ? `Linking changes nothing in the budget until ${approved}.`
      : 'The bill is approved, so the budget changes at once.',
    linked: isToReview(bill) ? 'Linked — approve the bill to count it from its order' : 'Linked',
    cancel: 'Cancel',
    go: 'Link',
  };
}

/**
 * A missing or false state means the kind of link has nothing special to say, and linkRow then
 * shows the state chip's text.
 */
type Link = Pick<LinkRow, 'link' | 'words'> & { state?: string | false };

/**
 * A matched payment gives the state for both kinds. Without one, a repayment under review reads
 * "Drafted", while a refund leaves the state to linkRow.
 */
function apaLink(bill: Bill, { tz }: Seat): Link {
  const { kind, state, paid } = bill;
  const matched = isPaid(bill) && paid?.matchedOn && `Paid · matched ${dayLong(paid.matchedOn, tz)}`;
  if (kind === 'apa_refund') {
    const words = 'APA refund · client account · the charterer’s money, never in the budget';
    return { link: 'APA refund', words, state: matched || undefined };
  }
  const drafted = state === 'to_review' && 'Drafted';
  return { link: 'The APA', words: 'The yacht repays the APA', state: matched || drafted };
}

function landedLink(bill: Bill, { landedMinor, currency }: Order): Link {
  // Compared with null rather than tested for truth, so a landed cost of zero is still written.
  const cost = landedMinor !== null && `landed cost ${money2(landedMinor, currency)}`;
  return { link: 'Landed cost', words: joinPresent([checkSentence(bill) ?? bill.line?.name, cost]) };
}

/**
 * For an order whose tolerance result is "reapprove". The check sentence is added only at level
 * "over", and "Back to review" only while the bill is to review.
 */
function aboveLink(bill: Bill, tolerance: string): Link {
  // Cuts only a closing phrase: "5% over · needs approving again" becomes "5% over". The state
  // column already says that the bill is back.
  const words = tolerance.replace(/ · needs approving again$/, '');
  const over = bill.check?.level === 'over' && checkSentence(bill);
  return { link: 'Above its order', words: joinPresent([words, over]), state: isToReview(bill) && 'Back to review' };
}

/**
 * The chip is recognised by its text, so the ending follows whatever wording ADDS_NOTHING carries.
 */
function exactLink(bill: Bill): Link {
  const ending = levelChip(bill)?.text === ADDS_NOTHING.text ? ' — Adds nothing' : '';
  return { link: 'Exact', words: joinPresent([linkWords(bill), checkSentence(bill)]) + ending };
}

/**
 * The first match wins. APA, withdrawn and said-paid bills come before the order is looked at, so
 * a withdrawn bill with an exact order still reads "Withdrawn". Landed comes before tolerance and
 * credit because a landed bill has an order too. Whatever is left is either proposed or exact.
 */
function linkOf(bill: Bill, seat: Seat): Link {
  const { order, withdrawnBy, landed, line } = bill;
  if (isApa(bill)) return apaLink(bill, seat);
  if (withdrawnBy === 'tolvik') return { link: 'Withdrawn', words: 'The supplier cancelled this invoice' };
  if (isSaidPaid(bill)) {
    return { link: 'Supplier says paid', words: SAYS_PAID, state: 'Stop at Pay' };
  }
  if (!order) return { link: 'No order', words: joinPresent([linkWords(bill), line?.name]) };
  if (landed) return landedLink(bill, order);
  if (order.tolerance?.result === 'reapprove') return aboveLink(bill, order.tolerance.words);
  if (order.creditWords) return { link: 'Credit asked', words: order.creditWords };
  return order.link === 'proposed' ? { link: 'Proposed', words: linkWords(bill) } : exactLink(bill);
}

/**
 * Approval and payment are separate pieces, so a bill that is approved but unpaid shows only the
 * first. The approval is a moment and needs the seat's zone; the payment day is written without
 * one.
 */
function apaSub(bill: Bill, seat: Seat): string {
  const { paid } = bill;
  const approval = firstApproval(bill);
  const approver = approval && (approval.isMe ? 'you' : firstName(approval.by));
  // A missing or empty name ends as "the payer", so the sentence never closes on a bare "by".
  const payer = paid?.byMe ? 'you' : firstName(paid?.byName ?? '') || 'the payer';
  return joinPresent([
    approval && joinPresent(['approved', approval.at && dayLong(approval.at, seat.tz), `by ${approver}`], ' '),
    isPaid(bill) && joinPresent(['paid', paid?.on && dayLong(paid.on), `by ${payer}`], ' '),
  ]);
}

/**
 * A bill on Tolvik shows its due date whatever its state. A mail-in under review shows its arrival
 * and no due date; other bills drop the due date once paid.
 */
function subOf(bill: Bill, seat: Seat): string {
  const { onTolvik, due, channel, receivedAt } = bill;
  const dueWords = due && `due ${dayLong(due)}`;
  if (isApa(bill)) return apaSub(bill, seat);
  if (onTolvik) return joinPresent(['on Tolvik', dueWords]);
  if (isToReview(bill) && channel === 'mail') {
    const arrived = joinPresent(['by mail-in', receivedAt && dayTime(receivedAt, seat.tz)], ' ');
    return joinPresent([arrived, 'not on Tolvik']);
  }
  const approval = firstApproval(bill);
  return joinPresent([approval && approvedWords(approval, seat), !isPaid(bill) && dueWords]);
}

export function linkRow(bill: Bill, seat: Seat): LinkRow {
  const { order, landed, currency } = bill;
  const { link, words, state } = linkOf(bill, seat);
  // The short landed wording goes into the title only for a view-only seat, and only if the bill
  // has both an order and a landed kind.
  const short = seat.lanternwick && order && landed && LANDED_SHORT[landed];
  return {
    bill: bill.bill,
    title: short ? joinPresent([billTitle(bill), short, order.number ?? 'its order']) : billTitle(bill),
    sub: subOf(bill, seat),
    link,
    words,
    state: state || stateChip(bill, seat).text,
    amountMinor: knownAmount(bill),
    currency,
  };
}

/**
 * The right to pay is mentioned only to someone who cannot approve.
 */
export function linkContext(seat: Seat): string {
  const { company, canApprove, canPay, approverName } = seat;
  const confirms = canApprove
    ? 'you confirm links as the person who approves payments on this yacht'
    : `${approverName || 'the approver'} confirms links as the person who approves bills on this yacht${canPay ? '; you pay the approved ones' : ''}`;
  return joinPresent([asOfWords(seat), company, 'the order-link state of every kind of bill', confirms]);
}

/**
 * A landed bill falls back to its check sentence when it has no approval. The order's own invoice
 * reads "proposed" until approved; an approval without a time is written as of the seat's current
 * time.
 */
function orderBillSub(bill: Bill, seat: Seat): string {
  const { landed, due } = bill;
  const approval = firstApproval(bill);
  if (landed) {
    const approved =
      approval &&
      joinPresent(
        ['approved', approval.at && dayTime(approval.at, seat.tz), !approval.isMe && `by ${approval.by}`],
        ' ',
      );
    return joinPresent([landedWords(bill), approved ?? checkSentence(bill)]);
  }
  return joinPresent([
    'the order’s own invoice',
    approval ? `linked exact ${nearTime(approval.at ?? seat.now, seat.tz, seat.now)}` : 'proposed',
    approval && 'approved from its order',
    due && `due ${dayLong(due)}`,
  ]);
}

/**
 * Null without an approval, which leaves the page without a lead, since nobody has confirmed the
 * link yet.
 */
function confirmedWords(bill: Bill, order: Order, seat: Seat): string | null {
  const approval = firstApproval(bill);
  if (!approval) return null;
  const by = joinPresent([approval.isMe ? 'you' : approval.by, approval.at && dayTime(approval.at, seat.tz)]);
  const counted = `${order.number ?? 'the order'} already counts it on ${lineWords(bill, ' · ') ?? 'its line'}`;
  return `Confirmed by ${by}. ${bill.invoice || 'The bill'} adds nothing to the budget: ${counted}.`;
}

/**
 * The rows and the count in the title cover all the bills passed in, landed ones included; the
 * lead and the heading follow the focused invoice alone.
 */
export function orderBillsModel(order: Order, bills: readonly Bill[], seat: Seat, focus: string | null) {
  // A landed cost adds to the budget, so the page always speaks of the order's own invoice.
  const own = bills.filter(({ landed }) => !landed);
  // A focus that is null, unknown or a landed bill falls back to the first own invoice. With no
  // own invoice this is undefined, and the later lines allow for that.
  const focused = own.find(({ bill }) => bill === focus) ?? own[0];
  const currency = focused?.currency ?? (order.currency || 'EUR');
  const number = order.number ?? 'its order';
  const { company, me } = seat;
  const landedBills = bills.filter(({ landed }) => landed);
  // The foot is written only when both the landed cost and a positive estimate are known. Its
  // amounts are not worked out from one another: two come with the order and the third is summed
  // from the landed bills here, so bills must hold all of them for the line to add up.
  const landedCost = order.landedMinor !== null && order.estMinor > 0 && money2(order.landedMinor, currency);
  // The spread has to come first so that the order's own title, sub and single chip replace those
  // of rowOf.
  const rows = bills.map(
    (bill): ToPayRow => ({
      ...rowOf(bill, seat),
      title: joinPresent([bill.payee || 'The payee', !bill.landed && bill.invoice]),
      sub: orderBillSub(bill, seat),
      chips: [stateChip(bill, seat)],
    }),
  );
  return {
    chip: 'Linked · exact',
    context: joinPresent([asOfWords(seat), company, `${me.name}, ${roleWords(me.role, me.dept, me.lead)}`]),
    head: joinPresent([`Linked to ${number}`, 'exact', focused && firstApproval(focused) && 'approved from its order']),
    lead: focused ? confirmedWords(focused, order, seat) : null,
    title: `The bills of ${number} · ${bills.length}`,
    rows,
    foot: landedCost
      ? `Landed cost of ${number} ${landedCost} = the order ${money2(order.estMinor, currency)} + freight, duty and import VAT ${sumWords(landedBills, currency)}. A landed cost never proposes or closes the order.`
      : null,
  };
}
