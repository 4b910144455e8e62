/** The states of a bill, and how its money, days, people and order are put into words. */

import { accountCaution, aiWarning, cautionsOf, paperCaution } from '#shared/bills/cautions';
import { type BillState, UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import { checkWords } from '#shared/budget/words/fill';
import { sumBy, unique } from '#shared/collections';
import { capitalize, joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf } from '#shared/zones';
import { CAME_BACK } from '../../words';
import type { Bill, Chip, Fact, Order, Seat } from './records';

const APPROVED: readonly BillState[] = ['approved', 'paying'];

type Words = Readonly<Partial<Record<string, string>>>;

const LEVELS: Partial<Record<string, Chip>> = {
  ok: { text: 'Within plan', tone: 'ok' },
  amber: { text: 'Near the plan', tone: 'warn' },
  over: { text: 'Over plan', tone: 'bad' },
  unbudgeted: { text: 'Unbudgeted', tone: 'line' },
  covered: { text: 'Adds nothing', tone: 'ok' },
};

export const ADDS_NOTHING: Chip = { text: 'Adds nothing', tone: 'line' };
export const SAID_PAID: Chip = { text: 'Supplier says paid', tone: 'warn' };
export const UNKNOWN_SENDER: Chip = { text: 'Unknown sender', tone: 'bad' };

const LANDED: Words = {
  freight: 'freight landed cost',
  duty: 'customs duty landed cost',
  import_vat: 'import VAT landed cost',
};

export const LANDED_SHORT: Words = { freight: 'freight', duty: 'duty', import_vat: 'import VAT' };

/** Beside what the page itself says of the bill's order and its issuer. */
export function warningWords(bill: Bill): string | null {
  const against = [paperCaution(bill), accountCaution(bill), aiWarning(bill)];
  return bill.moneyBack ?? (isOpen(bill) ? joinPresent(against) || null : null);
}

/** For whoever decides on the bill or pays it. */
export function cautionWords(bill: Bill): string | null {
  return joinPresent(cautionsOf(bill)) || null;
}

export function isToReview({ state }: Bill): boolean {
  return isOneOf(state, UNDECIDED_BILLS);
}

/** Nobody has read it yet: that waits until its sender is accepted. */
export function isUnknownMail({ mailTrust, payee }: Bill): boolean {
  return mailTrust === 'unknown' && !payee;
}

/** Also while its payment is under way, and again once the money came back. */
export function isApproved({ state, moneyBack }: Bill): boolean {
  return isOneOf(state, APPROVED) || Boolean(moneyBack);
}

export function isOpen(bill: Bill): boolean {
  return isToReview(bill) || isApproved(bill);
}

const PAID_ELSEWHERE: Words = { card: 'paid by card', cash: 'paid in cash', outside: 'paid outside Tolvik' };

/** How a bill was paid without the company's accounts; null for one that a bank paid. */
export function paidElsewhere({ paid }: Bill): string | null {
  return PAID_ELSEWHERE[paid?.with ?? ''] ?? null;
}

export function isPaid({ state }: Bill): boolean {
  return state === 'paid' || state === 'filed';
}

export function isApa({ kind }: Bill): boolean {
  return kind === 'apa_refund' || kind === 'apa_repay';
}

/** Its issuer has been paid already, as far as the issuer knows. */
export function isSaidPaid(bill: Bill): boolean {
  return bill.issuerStatus === 'paid' && isOpen(bill);
}

/** The order that a bill takes the place of: not one that is only proposed, nor one whose freight or duty it is. */
export function ownOrder({ order, landed }: Bill): Order | null {
  return order && !landed && order.link !== 'proposed' ? order : null;
}

export function landedWords({ landed }: Bill): string {
  return LANDED[landed ?? ''] ?? 'landed cost';
}

export function amountOf({ amountMinor, currency }: Bill): string {
  return money2(amountMinor, currency);
}

export function restWords({ restMinor, currency }: Bill): string | null {
  if (restMinor === 0) return 'paid, not marked as paid yet';
  return restMinor ? `${money2(restMinor, currency)} still owed` : null;
}

/** Null for a bill in whose file no amount has been read. */
export function knownAmount(bill: Bill): number | null {
  return isToReview(bill) && bill.amountMinor === 0 ? null : bill.amountMinor;
}

export function estimateOf(order: Order, bill: Bill): string | null {
  return order.estMinor ? money2(order.estMinor, order.currency || bill.currency) : null;
}

/** Whether the payee owes it, as far as its paper was read rightly. Not every credit note is printed with a minus. */
export function isOwedByPayee({ kind, amountMinor }: Bill): boolean {
  return kind === 'credit_note' || amountMinor < 0;
}

/** One sum for each currency: "€1,000.00 + US$250.00". Of what the payee owes nothing is to pay, unless somebody has paid it. */
export function sumWords(bills: readonly Bill[], currency: string): string {
  const currencies = currenciesOf(bills);
  const counted = bills.filter((bill) => isPaid(bill) || !isOwedByPayee(bill));
  const sumIn = (code: string) =>
    money2(
      sumBy(counted, (bill) => (bill.currency === code ? (bill.restMinor ?? bill.amountMinor) : 0)),
      code,
    );
  return (currencies.length > 0 ? currencies : [currency]).map(sumIn).join(' + ');
}

export function currenciesOf(bills: readonly Bill[]): string[] {
  return unique(bills.map((bill) => bill.currency));
}

/** A charterer's advance pays for its order, or for the bill itself, which never counts in the budget. */
export function isOnAdvance({ order, isCharterers }: Bill): boolean {
  return isCharterers === true || order?.funding === 'apa';
}

/** "P07 Galley food" */
export function lineWords(bill: Bill, separator = ' '): string | null {
  const line = isOnAdvance(bill) ? null : bill.line;
  return line && joinPresent([line.code, line.name], separator);
}

export function firstApproval({ approvals }: Bill) {
  return approvals.find(({ at }) => at) ?? approvals[0] ?? null;
}

/** "approved by you Mon 19 Oct 14:05" */
export function approvedWords({ isMe, by, at }: Bill['approvals'][number], seat: Seat): string {
  return joinPresent(['approved by', isMe ? 'you' : by, at && dayTime(at, seat.tz)], ' ');
}

/** What is approved would otherwise wait for good, as if somebody were to pay it. */
export const PAY_AT_BANK = 'Nobody here may pay: pay it at the bank itself, then choose “Already paid…”.';

export function payerOf({ payerName, hasNoPayer }: Seat, unnamed = 'the payer'): string {
  return payerName || (hasNoPayer ? 'nobody on Tolvik' : unnamed);
}

export function whoPaysFirst(seat: Seat): string {
  return seat.canPay ? 'You' : seat.payerName || capitalize(payerOf(seat));
}

/** "you pay" or "Marco Bellandi pays" */
export function paysWords(seat: Seat): string {
  return seat.canPay ? 'you pay' : `${payerOf(seat)} pays`;
}

export function accountWords({ company }: Seat, from: Bill['from'], currencies: string): string {
  return `${company} · ${from === 'apa' ? 'APA' : 'Operating'} (${currencies})`;
}

const UNNUMBERED = 'Bill';

export function billRef({ kind, invoice, order }: Bill): string {
  if (kind === 'apa_refund') return 'APA refund';
  return kind === 'apa_repay' ? 'APA repay' : invoice || order?.number || UNNUMBERED;
}

/** "Bill · KM-1", or "Bill" for one that has no number. */
export function billLabel(bill: Bill): string {
  const ref = billRef(bill);
  return ref === UNNUMBERED ? ref : `Bill · ${ref}`;
}

/** "KM-1" or "the bill", within a sentence. */
export function theBill(bill: Bill): string {
  const ref = billRef(bill);
  return ref === UNNUMBERED ? 'the bill' : ref;
}

export function billTitle(bill: Bill): string {
  const { kind, payee, reference, invoice, order, landed } = bill;
  if (kind === 'apa_refund') return joinPresent([payee || 'The charterer', reference]);
  if (kind === 'apa_repay') return 'The APA · quick spend';
  if (isUnknownMail(bill)) return 'A mail · unknown sender';
  if (!invoice && order?.number) return joinPresent(['Bill', order.number, amountOf(bill)]);
  return landed ? payee || 'A landed cost' : joinPresent([payee || 'A bill', invoice]);
}

export function todayOf({ now, tz }: Seat): string {
  return dayOf(now, tz);
}

/** The time is told on the day itself. */
function paidWhen({ paid }: Bill, seat: Seat): string | null {
  if (!paid?.on) return null;
  return paid.at && paid.on === todayOf(seat) ? dayTime(paid.at, seat.tz) : dayLong(paid.on);
}

export function stateChip(bill: Bill, seat: Seat): Chip {
  switch (bill.state) {
    case 'paid':
    case 'filed':
      if (bill.moneyBack) return CAME_BACK;
      return { text: joinPresent(['Paid', paidWhen(bill, seat)]), tone: 'ok' };
    case 'withdrawn':
      return { text: bill.withdrawnBy === 'tolvik' ? 'Withdrawn by Tolvik' : 'Withdrawn', tone: 'line' };
    case 'denied':
      return { text: 'Rejected', tone: 'bad' };
    case 'duplicate':
      return { text: 'Duplicate', tone: 'line' };
    case 'needs_info':
      return { text: 'Needs info', tone: 'warn' };
    case 'paying':
      return { text: 'Paying', tone: 'warn' };
    case 'approved':
      return {
        text: seat.canPay ? 'Approved' : `Approved · ${payerOf(seat)} pays`,
        tone: seat.hasNoPayer ? 'warn' : 'ok',
      };
    default:
      return { text: 'To review', tone: 'rose' };
  }
}

/** What the bill does to its budget line. */
export function checkSentence(bill: Bill): string | null {
  const { line, check, landed, order, currency } = bill;
  if (!line || typeof check?.pctAfter !== 'number' || isOnAdvance(bill)) return null;
  const { level, pctAfter: pct_after, overByMinor: over_by_minor } = check;
  const words = checkWords({ level, pct_after, over_by_minor }, line.name, check.currency ?? currency);
  return joinPresent([words, level !== 'over' && order && !landed && 'from its order']);
}

export function levelChip(bill: Bill): Chip | null {
  if (!bill.check || isOnAdvance(bill)) return null;
  return ownOrder(bill) && bill.check.addsMinor === 0 ? ADDS_NOTHING : (LEVELS[bill.check.level] ?? null);
}

/** How the bill stands to its order. */
export function linkWords(bill: Bill): string {
  const { order, landed, payee, onTolvik, mayBeFromOrder } = bill;
  if (!order) return mayBeFromOrder ? 'Perhaps from an order' : 'Not from an order';
  if (landed) return `${landedWords(bill)} of ${order.number ?? 'its order'}`;
  if (order.link === 'exact' && onTolvik) {
    return `From ${payee ?? 'the supplier'}’s invoice of ${order.number ?? 'its order'}`;
  }
  if (order.link === 'proposed') {
    return joinPresent([`From an order: ${order.number ?? 'an order'}`, estimateOf(order, bill)]);
  }
  return joinPresent(['matched to its order', order.number], ' ');
}

/** Leaves out what is not known. */
export function factsOf(
  ...pairs: (readonly [label: string, value: string | null | undefined | false, mono?: 'mono'])[]
) {
  return pairs.flatMap(([label, value, mono]): Fact[] =>
    value ? [{ label, value, ...(mono && { mono: true }) }] : [],
  );
}
