/** What the crew costs: the pay that is approved and not yet paid, and a year of the roster. */
import { isKeptOff } from '#core/documents/links/decisions';
import { canBePaidBy, ledgerIdsOf, transferOfRow } from '#core/payments/booked';
import { restOf } from '#core/payments/earlier/find';
import { type LedgerPayment, matchedTo, paymentsWhere } from '#core/payments/earlier/ledger';
import { asPaidBy, hasStayedPaid, isWith } from '#core/payroll/matched';
import { qzid } from '#core/sharing/program-ids';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { dayOf } from '#shared/budget/engine/calendar';
import { q, rhu } from '#shared/budget/engine/exact';
import type { MoneyItem } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { minBy, sumBy } from '#shared/collections';
import { addMonths, dayParts, endOfMonth, isDay, localDay, monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import { isPresent, numberOr, text } from '#shared/values';
import { inPlan, toPlan } from '../network/rates';
import type { MoneyWindow } from './money';

/** Wages that are paid later than this count in the year in which they are paid. */
const PAID_WITHIN_MONTHS = 3;

interface OwedPay {
  period: string;
  currency: string;
  cents: number;
  documentId: number | null;
  payee: string | null;
  iban: string | null;
}

/** A payroll company is paid its settlement, with taxes and fees, and not its people's net pay. */
function notYetPaid(primary: number): OwedPay[] {
  const owed = sql<OwedPay>(`
    SELECT run.period, upper(owed.currency) AS currency, cents, document_id AS documentId, payee, iban
    FROM payroll_runs AS run JOIN (
      SELECT run_id, net_cents AS cents, slip.currency, slip.status, transfer_id, document_id, employee_name AS payee,
        employee_iban AS iban
      FROM payroll_payslips AS slip LEFT JOIN payroll_contracts AS contract ON contract.id = contract_id
      WHERE settlement_id ISNULL OR settlement_id NOT IN (SELECT id FROM payroll_settlements)
      UNION ALL
      SELECT run_id, total_cents, owed.currency, status, transfer_id, document_id, name, iban
      FROM payroll_settlements AS owed LEFT JOIN payroll_providers AS provider ON provider.id = provider_id
    ) AS owed ON owed.run_id = run.id
    WHERE run.managed_client_id = ? AND run.status = 'approved' AND owed.status <> 'paid' AND coalesce(transfer_id, '') = ''
    ORDER BY run.period, currency
  `).all(primary);
  return owed.filter(({ period }) => isDay(`${period}-01`));
}

/** A bank's confirmation that is on a payment says nothing of whom it paid. */
const UNMATCHED_WAGES = `txn.date >= ? AND txn.category = 'Payroll & crew' AND NOT EXISTS (
  SELECT 1 FROM document_links AS link WHERE link.managed_client_id = txn.managed_client_id
    AND link.transfer_id = txn.transfer_id AND link.status = 'active' AND link.role <> 'payment_proof')`;

/** Whether the line is of the pay's sum, be it with the bank's fee or in another currency. */
function isOfSum(pay: OwedPay, line: LedgerPayment): boolean {
  const { amount, currency, txn } = line;
  const total = asPaidBy(pay, line);
  const booked = { fee: null, partnerAccount: null, state: null, ...txn, amount: -amount, currency };
  return total !== null && canBePaidBy({ amount: total, currency, beneficiaryIban: pay.iban }, booked);
}

/** In the nearest month, since each may be of the same sum. A person may have said that one does not pay it. */
function lineOf(pay: OwedPay, lines: Iterable<LedgerPayment>): LedgerPayment[] {
  const { period, documentId } = pay;
  const due = endOfMonth(period);
  const until = addMonths(due, PAID_WITHIN_MONTHS);
  const fits = [...lines].filter(
    (line) =>
      period <= text(line.day) &&
      text(line.day) <= until &&
      isOfSum(pay, line) &&
      isWith(pay, line.txn) &&
      hasStayedPaid(pay, line) &&
      !(documentId && isKeptOff(documentId, line.mcId, line.key)),
  );
  return [minBy(fits, ({ day }) => Math.abs(dayOf(text(day)) - dayOf(due)))].filter(isPresent);
}

/**
 * Pay that was sent outside the app is in the bank before a person says which line paid it. So that it counts once, it is
 * paid by the lines that a pass has matched to its paper or, without any, by one of its sum to its payee.
 */
function owedAndSent(primary: number): { owed: OwedPay[]; sent: [string, string][] } {
  const pay = notYetPaid(primary);
  const [first] = pay;
  if (!first) return { owed: [], sent: [] };
  const known = knownWages(primary);
  const takenOf = ({ key }: LedgerPayment) => (known.get(key) ?? known.get(transferOfRow(key)))?.cents ?? 0;
  const matched = matchedTo(pay.flatMap(({ documentId }) => documentId ?? []));
  const byDocument = Map.groupBy(matched, ({ documentId }) => documentId);
  const unmatched = paymentsWhere(primary, UNMATCHED_WAGES, `${first.period}-01`);
  const free = new Set(unmatched.filter((line) => takenOf(line) === 0));
  const sent: [string, string][] = [];
  const owed = pay.map((each) => {
    const own = (byDocument.get(each.documentId ?? 0) ?? []).filter((line) => {
      // One transfer may pay several people, of whom a person has confirmed some.
      const isLeft = takenOf(line) === 0 || toCents(line.amount) - takenOf(line) >= each.cents;
      return line.isHere && isLeft && hasStayedPaid(each, line);
    });
    const lines = own.length > 0 ? own : lineOf(each, free);
    for (const line of lines) {
      free.delete(line);
      sent.push([line.key, endOfMonth(each.period)]);
    }
    const paid = lines.map((line) => {
      const [cents] = toPlan(toCents(line.amount), line.currency, each.currency, text(line.day)) ?? [];
      return cents === undefined ? line : { amount: cents / 100, currency: each.currency };
    });
    return { ...each, cents: toCents(restOf(each.cents / 100, each.currency, paid)) };
  });
  return { owed, sent };
}

/**
 * What will leave the bank. What has been paid counts through its bank line instead. A month has one item for each
 * currency that it pays in.
 */
export function payrollRunsOf(primary: number, { from, to, currency: planCurrency }: MoneyWindow): MoneyItem[] {
  const { owed } = owedAndSent(primary);
  const ofWindow = owed.filter(({ period, cents }) => monthOf(from) <= period && period <= monthOf(to) && cents > 0);
  const runs = Map.groupBy(ofWindow, ({ period, currency }) => `${period} ${currency}`);
  return [...runs].map(([run, pay]) => {
    const [period = '', currency = ''] = run.split(' ');
    const date = endOfMonth(period);
    const { month, year } = dayParts(date);
    const ownMoney = currency === planCurrency.toUpperCase() ? [] : [currency];
    const item: MoneyItem = {
      kind: 'payroll_run',
      type: 'payroll',
      target: qzid('rec', [`payroll-run:${primary}`, period, ...ownMoney]),
      date,
      for_date: date,
      amount_minor: sumBy(pay, ({ cents }) => cents),
      category: 'Payroll & crew',
      what: say('movements.payroll', { month, year }),
      text: 'payroll run',
    };
    // The running month's last day has no rate yet.
    const converted = inPlan(item, currency, planCurrency, [date, localDay()].sort()[0]);
    return { ...converted, total: converted.amount_minor };
  });
}

/**
 * The payslip's or the settlement's number, with its month, stands in the payment's reference. So whoever may not see the
 * payroll counts its payments in the same year.
 */
function marked(primary: number, { from, to }: MoneyWindow): [string, string][] {
  const ids = scopeIds(primary);
  const rows = sql<{ transfer: string; data: string }>(`
    SELECT transfer_id AS transfer, data FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(ids)}) AND date BETWEEN ? AND ? AND category = 'Payroll & crew'
      AND data LIKE '%QZ_-%'
  `).all(...ids, from, addMonths(to, PAID_WITHIN_MONTHS));
  return rows.flatMap(({ transfer, data }) => {
    const [, year, month] = /\bQZ[SY]-\w+-(\d{4})(\d{2})-/.exec(data) ?? [];
    const period = `${year}-${month}`;
    return isDay(`${period}-01`) ? [[transfer, endOfMonth(period)]] : [];
  });
}

/**
 * By the names that banks give the transfer, the wages that it is known to have paid, with the last day of their month. Of
 * a payroll company's, the settlement comes last, which has them all.
 */
function knownWages(primary: number): Map<string, { day: string; cents: number }> {
  const paid = sql<{ transfer: string; period: string; cents: number }>(`
    SELECT transfer_id AS transfer, max(period) AS period, sum(net_cents) AS cents FROM payroll_payslips
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> '' GROUP BY transfer_id
    UNION ALL SELECT transfer_id, max(period), sum(total_cents) FROM payroll_settlements
    WHERE managed_client_id = @primary AND coalesce(transfer_id, '') <> '' GROUP BY transfer_id
  `).all({ primary });
  const known = paid.filter(({ period }) => isDay(`${period}-01`));
  return new Map(
    known.flatMap(({ transfer, period, cents }) =>
      ledgerIdsOf(transfer).map((id) => [id, { day: endOfMonth(period), cents }] as const),
    ),
  );
}

/** The last day of the month for which each transfer paid wages, as far as anybody knows. */
export function wageDays(primary: number, window: MoneyWindow): Map<string, string> {
  const known = [...knownWages(primary)].map(([id, { day }]): [string, string] => [id, day]);
  return new Map([...marked(primary, window), ...owedAndSent(primary).sent, ...known]);
}

/** Twelve months of the running gross contracts in euros, in cents; null without any. */
export function payrollYear(primary: number): number | null {
  const amounts = sql<unknown>(`
    SELECT monthly_amount FROM payroll_contracts
    WHERE managed_client_id = ? AND status = 'active' AND basis = 'gross' AND upper(currency) = 'EUR'
      AND (coalesce(end_date, '') = '' OR end_date >= ?)
  `)
    .pluck()
    .all(primary, localDay());
  const monthly = sumBy(amounts, (amount) => Math.max(0, rhu(q(numberOr(amount, 0)).mul(100))));
  return monthly > 0 ? monthly * 12 : null;
}
