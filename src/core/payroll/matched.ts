/** Payslips and settlements that were paid outside the app: their documents were matched to the bank's lines. */
import { matchedTo, withoutOwn } from '#core/payments/earlier/ledger';
import { namesNumber } from '#core/payments/earlier/same-invoice';
import type { PaymentRow } from '#core/payments/records';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { isUnfunded, isVoidState } from '#shared/bank-records';
import { nameKey } from '#shared/budget/rules/default-placement';
import { sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { compactIban, hasIbanShape } from '#shared/iban';
import { toCents } from '#shared/money';
import { compareText, joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { numberOr, parseJson, record, text } from '#shared/values';
import {
  markAndShare,
  markOwed,
  markPaidByDocuments,
  markPayslipPaid,
  markSettlementPaid,
  OWED_CENTS,
  reopenUnpaid,
  type Table,
} from './paid';

interface MatchedPay {
  table: Table;
  id: number;
  period: string;
  ref: string | null;
  documentId: number;
  cents: number;
  currency: string;
  payee: string | null;
  iban: string | null;
  /** Only the match of its document says so. */
  isPaid: number;
  /** Null for a line that is not here. */
  paidBy: string | null;
}

/** What is issued, or was paid outside the app. A payslip that a settlement carries is paid through that. */
function matchablePay(table: Table, mcId: number): MatchedPay[] {
  const carried = table === 'payroll_payslips' ? 'AND settlement_id ISNULL' : '';
  const banks = scopeSql(mcId, 'txn.managed_client_id');
  return sql<MatchedPay>(
    `SELECT '${table}' AS "table", pay.id, period, ref, document_id AS documentId, ${OWED_CENTS[table]} AS cents, pay.currency,
       iif(json_valid(parsed_json), parsed_json ->> '$.vendor.name', NULL) AS payee,
       iif(json_valid(parsed_json), parsed_json ->> '$.vendor.iban', NULL) AS iban, status = 'paid' AS isPaid,
       (SELECT transfer_id FROM bank_transactions AS txn WHERE txn.transfer_id = pay.transfer_id AND ${banks.sql}) AS paidBy
     FROM ${table} AS pay JOIN parsed_invoices AS document ON document.id = document_id
     WHERE pay.managed_client_id = ? ${carried} AND (status = 'issued' OR status = 'paid' AND payment_id ISNULL
       AND NOT EXISTS (
         SELECT 1 FROM outgoing_payments WHERE source_invoice_id = document_id AND status NOT IN ('failed', 'cancelled')))`,
  ).all(...banks.args, mcId);
}

type Match = ReturnType<typeof matchedTo>[number];

const keyOf = ({ mcId, key }: Match) => txnKey(mcId, key);
const lineCents = ({ txn, amount }: Match) => toCents(Math.abs(numberOr(txn.amount, amount)));

/** Whoever matched it may have picked the wrong line. What names another payee pays nobody here. */
function isWith({ payee, iban }: MatchedPay, { partnerAccount, partnerName }: Match['txn']): boolean {
  const [wanted, account] = [compactIban(iban), compactIban(partnerAccount)];
  const [name, partner] = [payee, partnerName].map((each) => nameKey(text(each)));
  return hasIbanShape(wanted) && hasIbanShape(account) ? wanted === account : name !== '' && name === partner;
}

/** To a pass, one month's pay looks like another's, or like a thirteenth. So a person says which it is, or its number. */
function isToldApart({ ref }: MatchedPay, { isPersons, txn }: Match): boolean {
  return isPersons === 1 || namesNumber(joinPresent([txn.narrative, txn.reference]), ref);
}

/** Later than this, what came back may be of the next month's pay. */
const RETURNED_WITHIN_DAYS = 25;

/** A payment also stands in the ledger when its money has not left or, less a fee, came back. */
function hasStayedPaid(pay: MatchedPay, match: Match): boolean {
  const { mcId, day, currency, txn } = match;
  if (isVoidState(txn.state) || isUnfunded(txn.state)) return false;
  const back = sql<string>(
    `SELECT data FROM bank_transactions
     WHERE managed_client_id = @mcId AND direction = 'in' AND date BETWEEN @day AND @until AND currency = @currency
       AND amount * 200 > @cents AND (date > @day OR coalesce(time, '24') >= @time)`,
  ).pluck();
  const until = day && addDays(day, RETURNED_WITHIN_DAYS);
  const paid = { mcId, day, until, currency, cents: lineCents(match), time: text(txn.time) };
  return !back.all(paid).some((data) => {
    const incoming: Match['txn'] = record(parseJson(data));
    return isWith(pay, incoming) || (txn.bankReference && incoming.bankReference === txn.bankReference);
  });
}

/** The lines that pay it, as far as they have not paid something else; none while they don't cover it. */
function paying(pay: MatchedPay, matches: readonly Match[], used: Map<string, number>): Match[] {
  const taken = new Map<Match, number>();
  let owed = pay.cents;
  for (const match of matches) {
    const left = lineCents(match) - (used.get(keyOf(match)) ?? 0);
    const cents = Math.min(owed, left, toCents(match.amount));
    if (cents <= 0) continue;
    taken.set(match, cents);
    owed -= cents;
  }
  if (owed > 0) return [];
  for (const [match, cents] of taken) used.set(keyOf(match), (used.get(keyOf(match)) ?? 0) + cents);
  return [...taken.keys()];
}

/** One transfer may pay several people, and then it names none of them, but has just their sum. */
function jointLines(pay: readonly MatchedPay[], matches: readonly Match[]): Set<string> {
  const owed = new Map(pay.map(({ documentId, cents }) => [documentId, cents]));
  const byLine = Map.groupBy(matches, keyOf);
  const isJoint = (of: readonly Match[]) =>
    of.length > 1 && sumBy(of, ({ documentId }) => owed.get(documentId) ?? 0) === Math.max(...of.map(lineCents));
  return new Set([...byLine].flatMap(([line, of]) => (isJoint(of) ? line : [])));
}

/** Of the lines that are matched to the pay, those that the app paid for a document are that document's alone. */
function linesFor(mcId: number, pay: readonly MatchedPay[]) {
  const banks = scopeSql(mcId);
  const own = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE ${banks.sql} AND source_invoice_id NOTNULL`);
  const matched = matchedTo(pay.map(({ documentId }) => documentId));
  const outside = withoutOwn(matched, own.all(...banks.args));
  const joint = jointLines(pay, outside);
  const isPay = (each: MatchedPay, match: Match) =>
    text(match.day) >= each.period && isToldApart(each, match) && (joint.has(keyOf(match)) || isWith(each, match.txn));
  // What another device took for its payment stays that, also where the app's own payment has not arrived yet.
  const isPaying = (each: MatchedPay, match: Match) =>
    match.documentId === each.documentId &&
    match.currency === each.currency &&
    (match.key === each.paidBy || isPay(each, match)) &&
    hasStayedPaid(each, match);
  return {
    payingLines: (each: MatchedPay) => outside.filter((match) => isPaying(each, match)),
    isAllKnown: (each: MatchedPay) =>
      matched.every(
        (match) => match.documentId !== each.documentId || (match.isHere && match.currency === each.currency),
      ),
  };
}

/**
 * What its lines cover is paid. It is owed again once those that are left don't cover it, unless there may be others that
 * this device doesn't know. A line that several are matched to pays the same one on every device.
 */
function followMatches(mcId: number): boolean {
  const pay = [...matchablePay('payroll_settlements', mcId), ...matchablePay('payroll_payslips', mcId)].sort(
    (one, other) => compareText(one.period, other.period) || compareText(text(one.ref), text(other.ref)),
  );
  if (pay.length === 0) return false;
  const { payingLines, isAllKnown } = linesFor(mcId, pay);
  const used = new Map<string, number>();
  const changed = pay.filter((each) => {
    const { table, id, isPaid, paidBy } = each;
    const line = paying(each, payingLines(each), used).at(-1);
    if (line) {
      if (isPaid) return false;
      const markPaid = table === 'payroll_settlements' ? markSettlementPaid : markPayslipPaid;
      markPaid(mcId, id, { paymentId: null, transferId: line.key });
      return true;
    }
    if (!isPaid || paidBy === null || !isAllKnown(each)) return false;
    markOwed(table, mcId, id);
    return true;
  });
  return changed.length > 0;
}

/** After news of payments, or of the documents that are matched to them. */
export function followPayments(payerId: number): void {
  reopenUnpaid(payerId);
  markPaidByDocuments(payerId);
  markAndShare(payerId, followMatches);
}
