/** Payslips and settlements that were paid outside the app: their documents were matched to the bank's lines. */
import { totalAsPaid } from '#core/documents/as-paid';
import { type LedgerPayment, matchedTo, withoutOwn } from '#core/payments/earlier/ledger';
import { namesNumber } from '#core/payments/earlier/same-invoice';
import type { PaymentRow } from '#core/payments/records';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hasComeBack, isUnfunded } from '#shared/bank-records';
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
const lineCents = ({ txn, amount }: LedgerPayment) => toCents(Math.abs(numberOr(txn.amount, amount)));

/** The sum in the line's currency: the line's own where that nearly makes it, and null without a rate. */
export function asPaidBy(
  { cents, currency }: Pick<MatchedPay, 'cents' | 'currency'>,
  line: LedgerPayment,
): number | null {
  const paid = lineCents(line) / 100;
  return totalAsPaid({ total: cents / 100, currency, paid, paid_in: line.currency, paid_on: line.day });
}

type Payee = Pick<MatchedPay, 'payee' | 'iban'>;

/** Whoever matched it may have picked the wrong line. What names another payee pays nobody here. */
export function isWith({ payee, iban }: Payee, { partnerAccount, partnerName }: LedgerPayment['txn']): boolean {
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

/**
 * A payment also stands in the ledger when its money has not left or, less a fee, came back. What came back is of the
 * payment that it names, of one that the bank calls returned, or else of the last before it: somebody may have been paid
 * twice.
 */
export function hasStayedPaid(pay: Payee, line: LedgerPayment): boolean {
  const { mcId, key, day, currency, txn } = line;
  if (isUnfunded(txn.state)) return false;
  if (!day) return true;
  const moves = sql<{ key: string; direction: string; cents: number; data: string }>(
    `SELECT transfer_id AS key, direction, round(abs(amount) * 100) AS cents, data FROM bank_transactions
     WHERE managed_client_id = @mcId AND date BETWEEN @since AND @until AND currency = @currency
       AND direction IN ('in', 'out') AND abs(amount) * 200 > @cents AND abs(amount) * 50 < @cents
     ORDER BY date, coalesce(time, iif(direction = 'in', '24', '')), direction = 'in', transfer_id`,
  ).all({
    ...{ mcId, currency, cents: lineCents(line) },
    since: addDays(day, -RETURNED_WITHIN_DAYS),
    until: addDays(day, RETURNED_WITHIN_DAYS),
  });
  if (!moves.some(({ direction }) => direction === 'in')) return true;

  const payees = [pay, { payee: text(txn.partnerName), iban: text(txn.partnerAccount) }];
  const stayed: { key: string; cents: number; told: typeof txn }[] = [];
  for (const { data, direction, ...move } of moves) {
    const told = record(parseJson(data)) as typeof txn;
    const isTheirs = move.key === key || payees.some((payee) => isWith(payee, told));
    if (direction === 'out') {
      if (isTheirs) stayed.push({ ...move, told });
      continue;
    }
    const { bankReference } = told;
    const fitting = stayed.filter(({ cents }) => isTheirs && move.cents <= cents && cents < move.cents * 2);
    const returned =
      stayed.find((payment) => bankReference && payment.told.bankReference === bankReference) ??
      fitting.findLast((payment) => hasComeBack(payment.told.state)) ??
      fitting.at(-1);
    if (returned) stayed.splice(stayed.indexOf(returned), 1);
  }
  return stayed.some((payment) => payment.key === key);
}

/** The lines that pay it, as far as they have not paid something else; none while they don't cover it. */
function paying(pay: MatchedPay, matches: readonly Match[], used: Map<string, number>): Match[] {
  const taken = new Map<Match, number>();
  let owed = pay.cents;
  for (const match of matches) {
    const left = lineCents(match) - (used.get(keyOf(match)) ?? 0);
    // One in another currency pays it whole or not at all.
    const isExchanged = match.currency !== pay.currency;
    const cents = isExchanged ? left : Math.min(owed, left, toCents(match.amount));
    if (owed === 0 || cents <= 0) continue;
    taken.set(match, cents);
    owed = isExchanged ? 0 : owed - cents;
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
    (match.currency === each.currency || toCents(asPaidBy(each, match) ?? 0) === lineCents(match)) &&
    (match.key === each.paidBy || isPay(each, match)) &&
    hasStayedPaid(each, match);
  return {
    payingLines: (each: MatchedPay) => outside.filter((match) => isPaying(each, match)),
    isAllKnown: (each: MatchedPay) =>
      matched.every(
        (match) => match.documentId !== each.documentId || (match.isHere && asPaidBy(each, match) !== null),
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
