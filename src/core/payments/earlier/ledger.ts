/** What the banks show as paid for an invoice, by this app or by hand. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { normInvoiceNo } from '#core/documents/consolidate/keys';
import type { DocumentRow } from '#core/documents/rows';
import { type Return, returnOf, type Sent } from '#core/ledger/returned';
import { NEVER_PAID } from '#core/reconcile/documents';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { type BankTransaction, isVoidState } from '#shared/bank-records';
import { sumBy, unique, uniqueBy } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { compareText, joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, isPresent, parseJson, record, text } from '#shared/values';
import { ledgerIdsOf } from '../booked';
import { type PaymentRow, wasReturned } from '../records';
import { NEGLIGIBLE_REST, restToPay } from './rest';
import { isLikelyPayee, type Paying, payeeAccountOf } from './same-invoice';

const ROWS_PER_STEP = 250;

interface LedgerRow {
  mcId: number;
  key: string;
  /** Positive, though the money went out. */
  amount: number;
  currency: string;
  day: string | null;
  data: string;
}

export type LedgerPayment = Omit<LedgerRow, 'data'> & { txn: Partial<BankTransaction> };
type MatchedPayment = LedgerPayment & { documentId: number; isHere: boolean; isPersons: number };
/** With its invoice's sum, where that is what the payment is for, number, and id on every device. */
type LinkedPayment = MatchedPayment & { total: number | null; number: string | null; qzid: string | null };

const COLUMNS = `txn.managed_client_id AS mcId, txn.transfer_id AS key, -txn.amount AS amount, txn.currency,
  txn.date AS day, txn.data`;

function asPayment<Row extends LedgerRow>({ data, ...row }: Row) {
  return { ...row, txn: record(parseJson(data)) as Partial<BankTransaction> };
}

/** Whether its bank made it, and the money did not come back. */
const hasStayed = (payment: LedgerPayment) =>
  payment.amount > 0 && !isVoidState(payment.txn.state) && returnOf(payment) === null;

function linkedTo(documentIds: readonly number[]): LinkedPayment[] {
  const rows = sql<LedgerRow & Omit<LinkedPayment, keyof LedgerPayment | 'isHere'> & { isHere: number }>(
    `SELECT document.id AS documentId, txn.transfer_id NOTNULL AS isHere, link.created_by = 'manual' AS isPersons,
       link.managed_client_id AS mcId, link.transfer_id AS key,
       coalesce(min(link.allocated_amount, -txn.amount), link.allocated_amount, -txn.amount, document.total, 0) AS amount,
       coalesce(txn.currency, document.currency, '') AS currency, txn.date AS day, coalesce(txn.data, '{}') AS data,
       iif(document_type = 'invoice' AND allocated_amount ISNULL AND document.currency = txn.currency, document.total, NULL) AS total,
       document.invoice_number AS number, document.qzid
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     JOIN document_links AS link ON link.invoice_id = document.id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE link.status = 'active' AND link.role <> 'payment_proof' AND (coalesce(txn.amount, -1) < 0 OR txn.direction = 'neutral')`,
  ).all(JSON.stringify(documentIds));
  return rows.map((row) => ({ ...asPayment(row), isHere: row.isHere === 1 }));
}

/** The invoices that lie with one of these at the same payment. */
function besides(documentIds: readonly number[]): number[] {
  return sql<number>(
    `SELECT DISTINCT beside.invoice_id FROM json_each(?) AS wanted
     CROSS JOIN document_links AS link ON link.invoice_id = wanted.value AND link.status = 'active' AND link.role = 'invoice'
     CROSS JOIN document_links AS beside ON beside.managed_client_id = link.managed_client_id
       AND beside.transfer_id = link.transfer_id AND beside.status = 'active' AND beside.role = 'invoice'
       AND beside.invoice_id <> link.invoice_id`,
  )
    .pluck()
    .all(JSON.stringify(documentIds));
}

const numberOf = ({ number, qzid, documentId }: LinkedPayment) => normInvoiceNo(number) || (qzid ?? `${documentId}`);

/**
 * Two papers with one number at one payment are one invoice, here known by the first. Elsewhere it may be another supplier's
 * number, or another year's.
 */
function invoicesOn(lines: readonly LinkedPayment[][]): (payment: LinkedPayment) => number {
  const invoices = new Map<number, number>();
  const invoiceOf = ({ documentId }: LinkedPayment) => invoices.get(documentId) ?? documentId;
  for (const papers of lines.flatMap((of) => [...Map.groupBy(of, numberOf).values()])) {
    const invoice = Math.min(...papers.map(invoiceOf));
    for (const { documentId } of papers) invoices.set(documentId, invoice);
  }
  return invoiceOf;
}

/**
 * One transfer pays several invoices in their order, as far as it goes and nothing else has paid them. The order is the same on
 * every device: two people would otherwise each pay the rest of another one.
 */
function shareOut(payments: readonly LinkedPayment[]): void {
  const byLine = [...Map.groupBy(payments, ({ mcId, key }) => txnKey(mcId, key)).values()];
  const invoiceOf = invoicesOn(byLine);
  const owed = new Map(payments.map((payment) => [invoiceOf(payment), payment.total]));
  const isJoint = (of: readonly LinkedPayment[]) =>
    of.every(({ total }) => total) && unique(of.map(invoiceOf)).length > 1;
  const [joint, single] = [byLine.filter(isJoint), byLine.filter((of) => !isJoint(of))];
  const take = (payment: LinkedPayment, amount: number) => {
    const invoice = invoiceOf(payment);
    owed.set(invoice, Math.max(0, roundMoney((owed.get(invoice) ?? 0) - amount, payment.currency)));
  };
  for (const payment of single.flatMap((of) => uniqueBy(of, invoiceOf))) take(payment, payment.amount);
  const momentOf = ([payment]: readonly LinkedPayment[]) => joinPresent([payment?.day, payment?.key]);
  for (const of of joint.sort((one, other) => compareText(momentOf(one), momentOf(other)))) {
    let left = of[0]?.amount ?? 0;
    const inOrder = of.toSorted((one, other) => compareText(numberOf(one), numberOf(other)));
    const byInvoice = Map.groupBy(inOrder, invoiceOf);
    const total = sumBy([...byInvoice.keys()], (invoice) => owed.get(invoice) ?? 0);
    if (left >= total * (1 - NEGLIGIBLE_REST)) left = total;
    for (const [invoice, papers] of byInvoice) {
      const part = Math.min(left, owed.get(invoice) ?? 0);
      left = roundMoney(left - part, papers[0]?.currency);
      for (const paper of papers) paper.amount = part;
      if (papers[0]) take(papers[0], part);
    }
  }
}

/**
 * What was matched to each document, by a person or by the app, and has stayed paid. Of a payment that this device does not
 * have, it is only known that it pays the document.
 */
export function matchedTo(documentIds: readonly number[]): MatchedPayment[] {
  const together = besides(documentIds);
  if (together.length === 0) return linkedTo(documentIds).filter(hasStayed);
  const payments = linkedTo(unique([...documentIds, ...together])).filter(hasStayed);
  shareOut(payments);
  const wanted = new Set(documentIds);
  return payments.filter(({ documentId, amount }) => wanted.has(documentId) && amount > 0);
}

/** What was matched to each document, and came back. */
export function returnedFor(documentIds: readonly number[]): MatchedPayment[] {
  return linkedTo(documentIds).filter((payment) => isVoidState(payment.txn.state) || returnOf(payment) !== null);
}

function linesWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  const scope = scopeSql(mcId, 'txn.managed_client_id');
  const rows = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM bank_transactions AS txn WHERE ${scope.sql} AND txn.direction = 'out' AND ${condition}`,
  ).all(...scope.args, ...args);
  return rows.map(asPayment);
}

/** Of a currency, a sum below zero, and since a day. The plus sends it to the index of sums. */
export const OF_SUM = 'txn.currency = ? AND round(txn.amount, 2) = ? AND +txn.date >= ?';

/** A company's payments out that meet a condition on `txn`, and have stayed paid. */
export function paymentsWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  return linesWhere(mcId, condition, ...args).filter(hasStayed);
}

type PaperType = string | null | undefined;

/**
 * The type of a `document`. A settlement is our own statement of what a payroll company is owed, for which that may send an
 * invoice, too.
 */
export const PAPER_TYPE = `iif(document.id IN (SELECT document_id FROM payroll_settlements), 'statement', document_type)`;

function isInvoice(type: PaperType): boolean {
  return !isOneOf(type, ['receipt', 'proforma', ...NEVER_PAID]);
}

/**
 * Whether what was paid for one paper is not for the other, which is to be paid now. A slip, a pro forma, a contract or a supplier's
 * statement may be of the same purchase as an invoice. But a pro forma asks for a purchase before all others do.
 */
export function isOfAnother(type: PaperType, wanted: PaperType): boolean {
  return wanted === 'proforma' || isInvoice(type) === isInvoice(wanted);
}

/** What the papers that are matched to a payment leave of it for the one that is to be paid now. */
function leftOf({ mcId, key, amount, currency }: LedgerPayment, wanted: PaperType): number {
  const papers = sql<Pick<LedgerPayment, 'amount' | 'currency'> & Pick<DocumentRow, 'document_type'>>(
    `SELECT coalesce(allocated_amount, total, ?) AS amount, currency, document_type
     FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
     WHERE link.managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt')`,
  ).all(amount, mcId, key);
  const others = papers.filter(({ document_type: type }) => isOfAnother(type, wanted));
  return others.length > 0 ? restToPay(amount, currency, others) : amount;
}

export function payingOf({ amount, currency, txn }: LedgerPayment): Paying {
  return {
    amount,
    currency,
    reference: joinPresent([txn.narrative, txn.reference]),
    beneficiaryName: txn.partnerName || txn.merchant,
    beneficiaryIban: txn.partnerAccount,
  };
}

/** Written as in its index, which spares reading the long rows. */
const PAYEE = `iif(json_valid(data), json_extract(data, '$.partnerName', '$.merchant', '$.narrative', '$.partnerAccount'), '[]')`;

/** The rows of what went to the payee since that day. Names with accents are all compared here, as SQL can't. */
function rowsTo(mcId: number, payee: Paying, since: string): number[] {
  const scope = scopeSql(mcId);
  const [word] = text(payee.beneficiaryName).match(/[a-z0-9]{3,}/i) ?? [];
  const rows = sql<{ id: number; payee: string }>(
    `SELECT rowid AS id, ${PAYEE} AS payee FROM bank_transactions
     WHERE ${scope.sql} AND direction = 'out' AND date >= ?
       AND (instr(replace(${PAYEE}, ' ', ''), ?) OR ${PAYEE} LIKE ? OR octet_length(${PAYEE}) <> length(${PAYEE}))`,
  ).all(...scope.args, since, payeeAccountOf(payee) || null, word ? `%${word}%` : null);
  const isTheirs = ({ payee: facts }: (typeof rows)[number]) => {
    const [partnerName, merchant, narrative, beneficiaryIban] = JSON.parse(facts);
    const says = { amount: 0, currency: '', beneficiaryIban };
    return isLikelyPayee(payee, says, { partnerName, merchant, narrative });
  };
  return rows.filter(isTheirs).map(({ id }) => id);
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

/**
 * What went to the payee since that day, and what is of the very sum, whoever got it: with what it says, and what the invoices
 * that are matched to it leave of it.
 */
export function sentTo(mcId: number, payee: Paying & { paperType: PaperType }, since: string) {
  const theirs = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM json_each(?) AS wanted CROSS JOIN bank_transactions AS txn ON txn.rowid = wanted.value`,
  ).all(JSON.stringify(rowsTo(mcId, payee, since)));
  const lines = [...theirs.map(asPayment), ...linesWhere(mcId, OF_SUM, payee.currency, -payee.amount, since)];
  return uniqueBy(lines, ({ mcId: bank, key }) => txnKey(bank, key))
    .filter(hasStayed)
    .map((payment) => ({ ...payment, says: payingOf(payment), left: leftOf(payment, payee.paperType) }));
}

/** Whether the money of a credit note came back. Some suppliers write the note only after they have sent it. */
export function isRefunded(mcId: number, credit: Paying & { day: string | null }): boolean {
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

export type BankIds = Pick<PaymentRow, 'bank_transfer_id' | 'bank_ref'>;

/** An API bank's rows have ids of our making. */
export function bankIdsOf({ bank_transfer_id, bank_ref }: BankIds): string[] {
  return [bank_transfer_id, bank_ref].filter(isPresent).flatMap(ledgerIdsOf);
}

/**
 * Those that none of the app's own payments has made. Such a one is matched before the bank lists it, and stays in the
 * ledger when the bank has given it back. `undone` are those of which only the transfer itself is passed over.
 */
export function withoutOwn<Payment extends LedgerPayment & { isHere?: boolean }>(
  paid: readonly Payment[],
  own: readonly BankIds[],
  undone: readonly BankIds[] = [],
): Payment[] {
  const ownIds = new Set([...own, ...undone].flatMap(bankIdsOf));
  const isOwn = ({ key, txn, isHere = true }: Payment) =>
    ownIds.has(key) || ownIds.has(text(txn.bankReference)) || (!isHere && own.length > 0);
  return paid.filter((each) => !isOwn(each));
}

/**
 * Of the company's payments that are wages, have a paper or were sent from here, those that came back. Any other settles
 * nothing, and costs nothing beside its refund.
 */
export function* returnsOf(mcId: number): Steps<Return[]> {
  const banks = scopeSql(mcId);
  const returns: Return[] = [];
  const take = (payment: Sent) => {
    const cameBack = returnOf(payment);
    if (cameBack) returns.push(cameBack);
  };
  const matched = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM (
       SELECT managed_client_id, transfer_id FROM document_links
       WHERE ${banks.sql} AND status = 'active' AND role <> 'payment_proof'
       UNION ALL SELECT managed_client_id, transfer_id FROM bank_transactions
       WHERE ${banks.sql} AND category = 'Payroll & crew'
     ) JOIN bank_transactions AS txn USING (managed_client_id, transfer_id) WHERE txn.direction = 'out'`,
  );
  yield* eachInSteps(matched.iterate(...banks.args, ...banks.args), ROWS_PER_STEP, (row) => take(asPayment(row)));
  const own = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE status = 'failed' AND ${banks.sql}`);
  for (const row of own.all(...banks.args).filter(wasReturned)) {
    const { managed_client_id, amount, currency, created_at, beneficiary_name, beneficiary_iban } = row;
    const txn = { partnerName: beneficiary_name, partnerAccount: beneficiary_iban, state: 'returned' };
    const key = row.bank_transfer_id ?? row.bank_ref;
    if (key) take({ mcId: managed_client_id, key, amount, currency, day: created_at.slice(0, 10), txn });
  }
  return uniqueBy(returns, ({ payment }) => payment);
}
