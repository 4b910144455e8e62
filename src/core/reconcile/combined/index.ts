/**
 * Payments whose amount is that of no single document: one for several invoices, several for one invoice, one with a tip, or one in
 * another currency. A link is made only if the supplier's open documents and payments can be read in no other way.
 */
import type { Steps } from '#core/base/steps';
import { linkDocument } from '#core/documents/links';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { maxBy, sumBy } from '#shared/collections';
import { NEVER_PAID } from '#shared/document-kinds';
import { roundMoney } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { type DocumentToMatch, isStillOpen } from '../documents';
import { centsOf } from '../near-sums';
import { creditedReadings, exactReadings } from './exact';
import { dealingsIn, paymentTests } from './gather';
import { nearReadings, partReadings } from './near';
import { type Bounds, type Party, type Payment, type Reading, undisputed } from './party';

const NOT_COMBINED = ['credit_note', 'payslip', ...NEVER_PAID] as const;

const isProforma = ({ documentType }: DocumentToMatch) => documentType === 'proforma';

function readingsOf(party: Party): Reading[] {
  const proformas = { ...party, documents: party.documents.filter(isProforma) };
  const invoices = { ...party, documents: party.documents.filter((document) => !isProforma(document)) };
  const readings = [...exactReadings(invoices), ...nearReadings(invoices)];
  const lessSure = [partReadings, creditedReadings].map((read) => read(invoices));
  lessSure.push(nearReadings(proformas));
  for (const others of lessSure) readings.push(...undisputed(others, readings));
  return readings;
}

/**
 * Links the documents and payments of a reading, each with its part of the sum, so that no pass takes one document for a copy of
 * the other. Answers how many documents it linked.
 */
function settle({ documents, payments, isPart, credited = 0 }: Reading): number {
  const [first] = documents;
  const [txn] = payments;
  if (!first || !txn) return 0;
  const isSplit = documents.length + payments.length > 2;
  // One document and one payment of the same amount are for the other passes to judge.
  if (!isSplit && centsOf(first.total) === centsOf(txn.amount)) return 0;
  const isFree = ({ bankMc, id }: Payment) => otherPrimaryOn(bankMc, String(id), first.id) === null;
  if (!documents.every(({ id }) => isStillOpen(id)) || !payments.every(isFree)) return 0;
  // What was credited is taken off the largest invoice alone. The credit note counts as used only if one invoice was paid less by
  // just that. Otherwise whoever pays the next bill would be told of it again.
  const larger = documents.filter(({ total }) => centsOf(total) > credited);
  const lowered = maxBy(larger, ({ total }) => centsOf(total));
  const askedBy = (document: DocumentToMatch) => centsOf(document.total) - (document === lowered ? credited : 0);
  const whole = sumBy(documents, askedBy);
  const linked = documents.filter((document) => {
    const links = payments.map(({ id, bankMc, amount, currency }) => {
      // Each invoice gets its share of the payment, so that they also share what the bank has taken for an exchange.
      const part = roundMoney((Math.abs(amount) * askedBy(document)) / whole, currency);
      const allocated = (isSplit || isPart || credited > 0) && { allocatedAmount: part, allocatedCurrency: currency };
      return linkDocument(document.id, String(id), { by: 'auto', force: true, txnMc: bankMc, ...allocated });
    });
    return links.every(({ ok }) => ok);
  });
  return linked.length;
}

export function* linkCombined(
  mcId: number,
  documents: readonly DocumentToMatch[],
  transactions: readonly Payment[],
  { claims, ...bounds }: Bounds & { claims: ReadonlyMap<string, number> },
): Steps<number> {
  const { isWanted, wasPaid } = bounds;
  // A pro forma need not be paid, so it takes part only if somebody has marked it as paid.
  const open = documents.filter(
    (document) =>
      document.total && !isOneOf(document.documentType, NOT_COMBINED) && (!isProforma(document) || wasPaid(document)),
  );
  const isFree = ({ bankMc, id }: Payment) => id !== null && !claims.has(txnKey(bankMc, id));
  const shownTo = transactions.reduce((latest, { date }) => (date && date > latest ? date : latest), '');
  const tests = paymentTests(mcId, bounds);
  let linked = 0;
  for (const dealings of dealingsIn(open, transactions, { isFree, wasPaid })) {
    const readings = readingsOf({ ...dealings, ...tests, shownTo });
    const certain = undisputed(readings).filter((reading) => reading.isCertain && reading.documents.every(isWanted));
    linked += sumBy(certain, settle);
    yield;
  }
  return linked;
}
