/** What the banks show as sent to a payee, and how much of it is for other papers than that which is paid now. */
import { isReceivedAs } from '#core/documents/as-paid';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { tellsInvoice } from '#shared/papers/invoice-numbers';
import { readName } from '#shared/supplier-names';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { asPayment, COLUMNS, hasStayed, type LedgerPayment, type LedgerRow, linesWhere, OF_SUM } from '../ledger';
import { leftOf, type Payee } from '../other-papers/matched';
import { isLikelyPayee, type Paying, payeeAccountOf } from '../same-invoice';
import { boughtSince } from '../sent';

export function payingOf({ amount, currency, txn }: LedgerPayment): Paying {
  return {
    amount,
    currency,
    reference: joinPresent([txn.narrative, txn.reference]),
    beneficiaryName: txn.partnerName || txn.merchant,
    beneficiaryIban: txn.partnerAccount,
  };
}

/** Has to be written just as in its index. SQLite then reads that, and not the long rows. */
const PAYEE = `iif(json_valid(data), json_extract(data, '$.partnerName', '$.merchant', '$.narrative', '$.partnerAccount'), '[]')`;

/**
 * The rows of what went to the payee since that day. SQL first drops what bears no word of the payee's name, as comparing names takes
 * longer. It keeps all with accents, which it can't compare, and lets "ue" stand for "u".
 */
function rowsTo(mcId: number, payee: Paying, since: string): number[] {
  const scope = scopeSql(mcId);
  const words = readName(text(payee.beneficiaryName)).words.filter((word) => word.length > 2);
  const rows = sql<{ id: number; payee: string }>(
    `SELECT id, payee FROM (
       SELECT rowid AS id, ${PAYEE} AS payee, replace(${PAYEE}, ' ', '') AS letters FROM bank_transactions
       WHERE ${scope.sql} AND direction = 'out' AND date >= ?
     ) WHERE instr(letters, ?) OR octet_length(payee) <> length(payee)${' OR letters LIKE ?'.repeat(words.length)}`,
  ).all(
    ...scope.args,
    since,
    payeeAccountOf(payee) || null,
    ...words.map((word) => `%${word.replace(/[adiou]/g, '$&%')}%`),
  );
  const isTheirs = ({ payee: facts }: (typeof rows)[number]) => {
    const [partnerName, merchant, narrative, beneficiaryIban] = JSON.parse(facts);
    const says = { amount: 0, currency: '', beneficiaryIban };
    return isLikelyPayee(payee, says, { partnerName, merchant, narrative });
  };
  return rows.filter(isTheirs).map(({ id }) => id);
}

function linesAt(rows: readonly number[]): LedgerPayment[] {
  return sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM json_each(?) AS wanted CROSS JOIN bank_transactions AS txn ON txn.rowid = wanted.value`,
  )
    .all(JSON.stringify(rows))
    .map(asPayment);
}

/** The bank from which the payee was last paid, since that day. */
export function lastBankOf(mcId: number, payee: Paying, since: string): number | undefined {
  return sql<number>(
    'SELECT managed_client_id FROM bank_transactions WHERE rowid IN (SELECT value FROM json_each(?)) ORDER BY date DESC LIMIT 1',
  )
    .pluck()
    .get(JSON.stringify(rowsTo(mcId, payee, since)));
}

export function wentTo(payee: Paying, payment: LedgerPayment): boolean {
  return isLikelyPayee(payee, payingOf(payment), payment.txn);
}

/** The payment as the payee got it, if that is the very sum that is to be paid now, but for the bank's exchange or fee. */
export function asReceived<Payment extends LedgerPayment>(payment: Payment, { amount, currency }: Paying): Payment {
  return isReceivedAs({ ...payment.txn, ...payment }, { amount, currency })
    ? { ...payment, amount, currency }
    : payment;
}

/** Payments in other currencies that came to the very sum or name the invoice, whoever got them. */
function exchangedFor(mcId: number, payee: Payee): LedgerPayment[] {
  if (!payee.issued) return [];
  const lines = linesWhere(mcId, 'txn.date >= ? AND txn.currency <> ?', boughtSince(payee.issued), payee.currency);
  return lines.filter(
    (line) =>
      isReceivedAs({ ...line.txn, ...line }, payee) || tellsInvoice(payingOf(line).reference, payee.invoiceNumber),
  );
}

/**
 * What went to the payee since that day, and also what went to anybody else if it is of the very sum. Each comes with what it says, and
 * with what is left of it by the invoices that are matched to it.
 */
export function sentTo(mcId: number, payee: Payee, since: string) {
  const lines = [
    ...linesAt(rowsTo(mcId, payee, since)),
    ...linesWhere(mcId, OF_SUM, payee.currency, -payee.amount, since),
    ...exchangedFor(mcId, payee),
  ];
  return uniqueBy(lines, ({ mcId: bank, key }) => txnKey(bank, key))
    .filter(hasStayed)
    .map((line) => {
      const payment = asReceived(line, payee);
      const says = payingOf(payment);
      return { ...payment, says, left: leftOf(payment, says, payee) };
    });
}
