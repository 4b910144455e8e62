/**
 * Marked bills of one payee and sum, such as a berth's each month. Only their order tells which payment is whose, as people mark them
 * whenever they like. So their payments are dealt out anew until none is left over beside a bill without one.
 */
import type { Steps } from '#core/base/steps';
import { linkDocument, unlinkDocument } from '#core/documents/links';
import { isKeptOff } from '#core/documents/links/decisions';
import type { LinkRow } from '#core/documents/rows';
import { isStillOpen } from '#core/reconcile/documents';
import { guessedLinks } from '#core/reconcile/near-links';
import { loadClaims } from '#core/reconcile/strict/payments';
import { isPossibleDay, quotesAnother } from '#core/reconcile/timing';
import { minBy } from '#shared/collections';
import { addDays, daysBetween, utcDay } from '#shared/days';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { isSameSum } from '../../../earlier/same-invoice';
import { sentTo, wentTo } from '../../../earlier/sources/to-payee';
import { billsPaidOutside } from '../../told';
import { documentsOfBills } from '../papers';
import { isOfPayee, type MarkedBill, tiedPayments } from './bills';
import { isNamedBy, PAID_AHEAD_WITHIN } from './payments';

/** Days. Until then, a bill's own payment may still come. */
const PAID_WITHIN = 31;

type Payment = ReturnType<typeof sentTo>[number];

interface Billed {
  bill: string;
  documentId: number;
  issued: string;
  invoiceNumber: string | null;
  /** What a pass has matched to it, and may match otherwise. */
  guess?: Guess;
}

interface Guess {
  link: LinkRow;
  payment: Payment;
}

const byDay = (one: Payment, other: Payment) => compareText(text(one.day), text(other.day));

/** The payee's marked bills of the very sum, this one among them. */
function likeBills(primary: number, bill: MarkedBill): Billed[] {
  const documents = documentsOfBills(primary);
  return billsPaidOutside(primary)
    .filter((other) => !other.isProforma && isSameSum(bill, other) && isOfPayee(bill, other))
    .flatMap(({ bill: id, issueDate, invoiceNumber }) => {
      // Copies of one paper may not be folded into one yet.
      const own = documents.get(id) ?? [];
      const document = own.find((each) => !isStillOpen(each.id)) ?? own[0];
      return document && issueDate ? [{ bill: id, documentId: document.id, issued: issueDate, invoiceNumber }] : [];
    });
}

function guessOf(bill: Billed, payments: readonly Payment[]): Guess | undefined {
  const [link] = guessedLinks(bill.documentId);
  const payment = payments.find(({ mcId, key }) => mcId === link?.managed_client_id && key === link.transfer_id);
  return link && payment && { link, payment };
}

function mayPay({ mcId, key, day, txn }: Payment, bill: Billed, alike: readonly Billed[]): boolean {
  const { documentId, issued: issueDate, invoiceNumber } = bill;
  const paid = { ...txn, date: day };
  const document = { documentType: 'invoice', issueDate, dueDate: null, invoiceNumber } as const;
  if (!isPossibleDay(document, paid) || isKeptOff(documentId, mcId, key)) return false;
  const isNamed = alike.some((each) => isNamedBy(paid, each));
  return isNamed ? isNamedBy(paid, bill) : !quotesAnother(paid, invoiceNumber);
}

/** The first payment for the first bill, and so on, among all that lie between this bill and the free payment. */
function dealOut(bill: Billed, free: Payment, alike: readonly Billed[]): [Billed, Payment][] {
  const isBetween = ({ issued, guess }: Billed) =>
    guess && (issued < bill.issued ? byDay(guess.payment, free) >= 0 : byDay(guess.payment, free) <= 0);
  const between = alike.filter(isBetween);
  const payments = [free, ...between.flatMap(({ guess }) => guess?.payment ?? [])].sort(byDay);
  const bills = [bill, ...between].sort((one, other) => compareText(one.issued, other.issued));
  return bills.flatMap((each, index) => (payments[index] ? [[each, payments[index]]] : []));
}

/** What nothing else explains. The payee's bills that nobody has marked yet have the last of it. */
function freePayments(primary: number, bill: MarkedBill, alike: readonly Billed[], payments: readonly Payment[]) {
  const [claims, tied] = [loadClaims(primary), tiedPayments(primary)];
  const free = payments.filter((payment) => {
    const key = txnKey(payment.mcId, payment.key);
    const owner = tied.get(key);
    return !claims.has(key) && (!owner || alike.some((each) => each.bill === owner.bill));
  });
  const waiting = bill.waiting.filter((other) => isSameSum(bill, other));
  return free.slice(0, Math.max(0, free.length - waiting.length));
}

function matchAnew(dealt: readonly [Billed, Payment][]): void {
  const changed = dealt.filter(([{ guess }, payment]) => guess?.payment !== payment);
  for (const [{ guess }] of changed) if (guess) unlinkDocument(guess.link.id, 'auto');
  for (const [{ documentId }, { mcId, key }] of changed) linkDocument(documentId, key, { by: 'auto', txnMc: mcId });
}

function closeGap(primary: number, bill: MarkedBill, row: readonly Billed[]): void {
  const own = row.find((each) => each.bill === bill.bill);
  const [first] = row.map(({ issued }) => issued).sort();
  if (!own || !first || !isStillOpen(own.documentId)) return;
  const owed = { ...bill, paperType: 'invoice', issued: own.issued };
  const payments = sentTo(primary, owed, addDays(first, -PAID_WITHIN))
    .filter((payment) => isSameSum(owed, payment) && wentTo(owed, payment))
    .sort(byDay);
  const alike = row.map((each) => ({ ...each, guess: guessOf(each, payments) }));
  const since = utcDay() <= addDays(own.issued, PAID_WITHIN) ? addDays(own.issued, -PAID_AHEAD_WITHIN) : '';
  const possible = freePayments(primary, bill, alike, payments)
    .filter(({ day }) => text(day) >= since)
    .map((free) => ({ free, dealt: dealOut(own, free, alike) }))
    .filter(({ dealt }) => dealt.every(([each, payment]) => mayPay(payment, each, alike)));
  const nearest = minBy(possible, ({ free }) => Math.abs(daysBetween(own.issued, text(free.day))));
  if (nearest) matchAnew(nearest.dealt);
}

export function* matchInOrder(primary: number, marked: ReadonlyMap<number, MarkedBill>): Steps {
  const oldestFirst = [...marked.values()].sort((one, other) =>
    compareText(text(one.issueDate), text(other.issueDate)),
  );
  for (const bill of oldestFirst) {
    const alike = bill.isProforma ? [] : likeBills(primary, bill);
    if (alike.length > 1) closeGap(primary, bill, alike);
    yield;
  }
}
