/** What suppliers have credited, by which less is to be paid. */
import type { DocumentRow } from '#core/documents/rows';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { isVoidState } from '#shared/bank-records';
import { beginningsOf, sumBy } from '#shared/collections';
import { roundMoney, toCents } from '#shared/money';
import { bareBill } from '#shared/provisioning/ids';
import { parseStamp } from '#shared/stamps';
import { compareText, joinPresent } from '#shared/text';
import { text } from '#shared/values';
import { askedBy, billsOfDocuments, openBills } from '../../bills/filing/papers';
import { creditsOfRejected, takesBackRejected } from '../../bills/filing/rejected';
import { asPayment, COLUMNS, type LedgerRow, matchedTo } from '../ledger';
import type { Wanted } from '../owed';
import type { EarlierPayment } from '../payment';
import { restOf } from '../rest';
import { isLikelyPayee, isSameSum, type Paying } from '../same-invoice';
import { type Sent, toldSince } from '../sent';
import { isLive, type Recorded } from './own-payments';
import { wentTo } from './to-payee';

export interface Credit extends Paying {
  /** The id of its document or, without one, of its bill. */
  id: number | string;
  day: string | null;
}

interface OpenCredit extends Credit {
  /** When it came here, which may be long after its day. */
  arrived: string;
}

/** The credit notes that are matched to the same payment as one of these documents. They were taken off that payment. */
export function creditsWith(documentIds: readonly number[]): (Credit & { documentId: number })[] {
  return sql<Credit & { documentId: number }>(
    `SELECT DISTINCT document.id AS documentId, credit.id, abs(credit.total) AS amount, credit.currency, credit.issue_date AS day
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
     CROSS JOIN document_links AS beside ON beside.managed_client_id = link.managed_client_id
       AND beside.transfer_id = link.transfer_id AND beside.status = 'active' AND beside.invoice_id <> document.id
     CROSS JOIN parsed_invoices AS credit ON credit.id = beside.invoice_id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE credit.document_type = 'credit_note' AND credit.total AND credit.currency = document.currency
       AND coalesce(txn.amount, -1) < 0`,
  ).all(JSON.stringify(documentIds));
}

/** Whether the supplier has sent the money of a credit note back. Some do so before they write the note. */
function isRefunded(mcId: number, credit: Credit): boolean {
  const scope = scopeSql(mcId, 'txn.managed_client_id');
  const received = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM bank_transactions AS txn
     WHERE ${scope.sql} AND txn.direction = 'in' AND txn.currency = ? AND round(txn.amount, 2) = ?
       AND +txn.date >= date(?, '-1 month') AND NOT EXISTS (
         SELECT 1 FROM document_links AS link WHERE link.managed_client_id = txn.managed_client_id
           AND link.transfer_id = txn.transfer_id AND link.status = 'active' AND link.role = 'credit_note')`,
  ).all(...scope.args, credit.currency, credit.amount, credit.day);
  return received.map(asPayment).some((payment) => !isVoidState(payment.txn.state) && wentTo(credit, payment));
}

/** The credit notes that still wait in To Pay and are not in Records yet. */
function waiting(primary: number): OpenCredit[] {
  const filed = new Set(billsOfDocuments(primary).values());
  return openBills(primary).flatMap((bill) => {
    const id = bareBill(bill.object);
    const note = askedBy(bill);
    const { document_type: type, total, currency, issue_date: day, vendor_name: beneficiaryName } = note;
    if (type !== 'credit_note' || !total || !currency || text(day) < toldSince() || filed.has(id)) return [];
    if (takesBackRejected(primary, note)) return [];
    return [{ id, amount: Math.abs(total), currency, day, beneficiaryName, arrived: text(bill.state.created_at) }];
  });
}

const unmatched = untilWritten((primary: number): OpenCredit[] => {
  const scope = scopeSql(primary);
  const credits = sql<OpenCredit>(
    `SELECT id, abs(total) AS amount, currency, issue_date AS day, vendor_name AS beneficiaryName, datetime(parsed_at) AS arrived
     FROM parsed_invoices WHERE ${scope.sql} AND issue_date >= ? AND document_type = 'credit_note' AND total
       AND NOT EXISTS (SELECT 1 FROM document_links AS link WHERE link.invoice_id = parsed_invoices.id AND link.status = 'active')`,
  ).all(...scope.args, toldSince());
  // A rejected bill was never owed, so a credit note that takes it back lowers nothing else.
  const ofRejected = new Set<Credit['id']>(creditsOfRejected(credits.map(({ id }) => Number(id))));
  const open = [...credits, ...waiting(primary)].filter(
    (credit) => !ofRejected.has(credit.id) && !isRefunded(primary, credit),
  );
  return open.sort((one, other) => compareText(text(one.day), text(other.day)));
});

/** The payee's credit notes that, as far as is known, were neither taken off a payment nor refunded. */
function openCredits(mcId: number, payee: Paying): OpenCredit[] {
  return unmatched(primaryOf(mcId)).filter(
    (credit) => credit.currency === payee.currency && isLikelyPayee(payee, credit),
  );
}

export function ofCredit({ id, amount, currency, day }: Credit): EarlierPayment {
  return { id: `credit ${id}`, standing: 'paid', isCredit: true, amount, currency, day, how: null };
}

interface PaidLess {
  id: number;
  less: number;
}

/** The payee's invoices that were paid only in part, in the order of their last payments. */
function paidLess(mcId: number, payee: Paying): PaidLess[] {
  const scope = scopeSql(mcId);
  const invoices = sql<Paying & Pick<DocumentRow, 'id' | 'qzid'>>(
    `SELECT id, qzid, total AS amount, currency, vendor_name AS beneficiaryName FROM parsed_invoices
     WHERE ${scope.sql} AND issue_date >= ? AND document_type = 'invoice' AND currency = ?`,
  ).all(...scope.args, toldSince(), payee.currency);
  const theirs = invoices.filter((invoice) => isLikelyPayee(invoice, payee));
  const paymentsOf = Map.groupBy(matchedTo(theirs.map(({ id }) => id)), ({ documentId }) => documentId);
  const inPart = theirs.flatMap(({ id, qzid, amount, currency }) => {
    const payments = paymentsOf.get(id) ?? [];
    if (payments.length === 0 || payments.some((payment) => payment.currency !== currency)) return [];
    const paidAt = payments.map(({ day, txn }) => joinPresent([day, txn.time], ' ')).sort();
    const less = roundMoney(amount - sumBy(payments, (payment) => payment.amount), currency);
    return less > 0 ? { id, less, moment: `${paidAt.at(-1)} ${qzid}` } : [];
  });
  return inPart.sort((one, other) => compareText(one.moment, other.moment));
}

/** The credit notes that people may take off together: any single one, or all that had come by then. */
export function takenTogether<Item extends Credit>(credits: readonly Item[]): Item[][] {
  return [...credits.map((credit) => [credit]), ...beginningsOf(credits)];
}

function takenOffBy(sum: number, credits: readonly OpenCredit[]): readonly OpenCredit[] {
  return takenTogether(credits).find((some) => toCents(sumBy(some, ({ amount }) => amount)) === toCents(sum)) ?? [];
}

/** By credit note, the invoice that was paid less by it. */
function takersOf(credits: readonly OpenCredit[], invoices: readonly PaidLess[]): Map<OpenCredit, number> {
  const takers = new Map<OpenCredit, number>();
  for (const { id, less } of invoices) {
    const left = credits.filter((credit) => !takers.has(credit));
    for (const credit of takenOffBy(less, left)) takers.set(credit, id);
  }
  return takers;
}

/**
 * The payee's open credit notes that nobody has taken off an invoice yet. One that was taken off a copy of what is paid now is among them,
 * with that copy. Of several equal notes, it doesn't matter which was taken off.
 */
export function creditsLeft(payee: Paying & Pick<Wanted, 'mcId' | 'copies'>): (OpenCredit & Pick<Sent, 'copy'>)[] {
  const open = openCredits(payee.mcId, payee);
  const takers = open.length > 0 ? takersOf(open, paidLess(payee.mcId, payee)) : new Map();
  return open.flatMap((credit) => {
    const copy = payee.copies.find(({ id }) => id === takers.get(credit));
    return copy || !takers.has(credit) ? [{ ...credit, copy }] : [];
  });
}

/**
 * Whether somebody takes the credit note off right now: what is to be paid is lower by just that than its bill or its document. The
 * document doesn't change when people lower the bill.
 */
function isTakenOffNow(owed: Wanted, { amount }: Credit): boolean {
  const before = { ...owed, amount: owed.amount + amount };
  return [owed.whole, owed.document?.total].some((total) => total && isSameSum({ ...owed, amount: total }, before));
}

/** The payee's credit notes, told like money that they hold. One that is just being taken off is left out. */
export function creditedBy(owed: Wanted, own: readonly Recorded[]): Sent[] {
  if (owed.isPay) return [];
  // Somebody who has begun to pay an invoice since the note came was told of it, if it could be taken off that invoice.
  const begun = own.filter((row) => isLive(row) && row.sent.left === 0 && !row.sent.isElsewhere);
  const wasTold = ({ amount, arrived }: OpenCredit) =>
    begun.some(
      (row) => parseStamp(row.created_at) >= parseStamp(arrived) && (amount > owed.whole || amount <= row.amount),
    );
  const credits = creditsLeft(owed);
  const takenOff = credits.find((credit) => isTakenOffNow(owed, credit));
  return credits
    .filter((credit) => credit !== takenOff && credit.id !== owed.billId)
    .map(({ copy, ...credit }) => {
      return { ...ofCredit(credit), says: credit, left: credit.amount, wasTold: wasTold(credit), copy };
    });
}

/**
 * The credit notes that somebody must have taken off a document, since they come to just what its payments have left. Each counts for one
 * invoice only, the first that was paid less by it.
 */
export function creditTakenOff(
  mcId: number,
  document: Paying & { ids: readonly number[] },
  paid: readonly EarlierPayment[],
): EarlierPayment[] {
  const rest = paid.length > 0 && restOf(document.amount, document.currency, paid);
  if (!rest || typeof rest !== 'number') return [];
  const credits = openCredits(mcId, document);
  if (takenOffBy(rest, credits).length === 0) return [];
  const takers = takersOf(credits, paidLess(mcId, document));
  // A note without a taker counts, too, as the bank may not have listed this document's payment yet.
  const possible = credits.filter((credit) => {
    const taker = takers.get(credit);
    return taker === undefined || document.ids.includes(taker);
  });
  return takenOffBy(rest, possible).map(ofCredit);
}
