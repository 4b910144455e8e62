/** What the banks show as sent to a payee, and how much of it is for other papers than that which is paid now. */
import { isSha } from '#core/base/hash';
import { isReceivedAs } from '#core/documents/as-paid';
import {
  namesNumber,
  namesSibling,
  normInvoiceNo,
  TELLING_NUMBER,
  tellsInvoice,
} from '#core/documents/invoice-numbers';
import { type DocumentRow, documentRow, type LinkRow } from '#core/documents/rows';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { otherAddressee } from '#core/vat/company-identity';
import { uniqueBy } from '#shared/collections';
import { NEVER_PAID } from '#shared/document-kinds';
import { joinPresent, oneSpelling, stripAccents } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, text } from '#shared/values';
import { billsOfDocuments } from '../../bills/filing/papers';
import { billsPaidOutside } from '../../bills/told';
import { asPayment, COLUMNS, hasStayed, type LedgerPayment, type LedgerRow, linesWhere, OF_SUM } from '../ledger';
import { comeTo, restToPay } from '../rest';
import { isLikelyPayee, type Paying, payeeAccountOf } from '../same-invoice';
import { boughtSince } from '../sent';

type PaperType = string | null | undefined;
type Payee = Paying & { paperType: PaperType; issued?: string | null };
type MatchedPaper = Pick<LedgerPayment, 'amount' | 'currency'> &
  Pick<DocumentRow, 'id' | 'document_type' | 'invoice_number' | 'content_sha256' | 'file_hash'> &
  Pick<LinkRow, 'created_by'>;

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

/** The line of an imported list, whose own invoice may come later. Many lists number their lines. */
function isMereLine(paper: MatchedPaper): boolean {
  return !isSha(docKeyOf(paper)) && normInvoiceNo(paper.invoice_number).length < TELLING_NUMBER;
}

/**
 * Whether a payment may have been for what is paid now, although it is matched to another paper: it is of the very sum, and its words
 * name no other invoice.
 */
function mayBeForThis({ mcId, day }: LedgerPayment, says: Paying, paper: MatchedPaper, wanted: Payee): boolean {
  if (!comeTo(wanted.amount, wanted.currency, [{ ...says, day }])) return false;
  const words = text(says.reference);
  if (namesNumber(words, paper.invoice_number) || namesSibling(words, wanted.invoiceNumber)) return false;
  if (isMereLine(paper)) return text(wanted.issued) <= text(day);
  if (paper.created_by !== 'auto') return false;
  // A pass takes what looks alike. Its paper may have been paid in cash, as somebody has marked its bill, or by its real addressee.
  const primary = primaryOf(mcId);
  const own = billsOfDocuments(primary).get(paper.id);
  if (billsPaidOutside(primary).some(({ bill }) => bill === own)) return true;
  const document = documentRow(paper.id);
  return document !== null && otherAddressee(document) !== null;
}

/** What the papers that are matched to a payment leave of it for the one that is to be paid now. */
function leftOf(payment: LedgerPayment, says: Paying, wanted: Payee): number {
  const { mcId, key, amount, currency, day } = payment;
  const papers = sql<MatchedPaper>(
    `SELECT document.id, coalesce(allocated_amount, total, ?) AS amount, coalesce(allocated_currency, currency) AS currency,
       document_type, invoice_number, content_sha256, file_hash, created_by
     FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
     WHERE link.managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt')`,
  ).all(amount, mcId, key);
  const others = papers.filter(
    (paper) => isOfAnother(paper.document_type, wanted.paperType) && !mayBeForThis(payment, says, paper, wanted),
  );
  const dated = others.map((paper) => ({ ...paper, day }));
  return dated.length > 0 ? restToPay(amount, currency, dated) : amount;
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

/**
 * The rows of what went to the payee since that day. Names with accents are all compared here, as SQL can't, and others may have
 * "ue" for "u".
 */
function rowsTo(mcId: number, payee: Paying, since: string): number[] {
  const scope = scopeSql(mcId);
  const [word] = oneSpelling(stripAccents(text(payee.beneficiaryName))).match(/[a-z0-9]{3,}/i) ?? [];
  const rows = sql<{ id: number; payee: string }>(
    `SELECT rowid AS id, ${PAYEE} AS payee FROM bank_transactions
     WHERE ${scope.sql} AND direction = 'out' AND date >= ?
       AND (instr(replace(${PAYEE}, ' ', ''), ?) OR ${PAYEE} LIKE ? OR octet_length(${PAYEE}) <> length(${PAYEE}))`,
  ).all(...scope.args, since, payeeAccountOf(payee) || null, word ? `%${word.replace(/[adiou]/gi, '$&%')}%` : null);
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

/** What the payee got, where only the bank's exchange or fee sets a payment apart from the sum that is to be paid now. */
export function asReceived<Payment extends LedgerPayment>(payment: Payment, { amount, currency }: Paying): Payment {
  return isReceivedAs({ ...payment.txn, ...payment }, { amount, currency })
    ? { ...payment, amount, currency }
    : payment;
}

/** What was exchanged for it, and came to its very sum or names it, whoever got it. */
function exchangedFor(mcId: number, payee: Payee): LedgerPayment[] {
  if (!payee.issued) return [];
  const lines = linesWhere(mcId, 'txn.date >= ? AND txn.currency <> ?', boughtSince(payee.issued), payee.currency);
  return lines.filter(
    (line) =>
      isReceivedAs({ ...line.txn, ...line }, payee) || tellsInvoice(payingOf(line).reference, payee.invoiceNumber),
  );
}

/**
 * What went to the payee since that day, and what is of the very sum, whoever got it: with what it says, and what the invoices
 * that are matched to it leave of it.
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
