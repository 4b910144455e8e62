/** What the issued payslips of a period withheld and contributed under each jurisdiction's rules. */
import { sql } from '#core/store/db';
import { getOrCreate, sumBy } from '#shared/collections';
import { monthOf } from '#shared/days';
import { round2 } from '#shared/money';
import { ONE_OFF_DETAIL } from '#shared/payroll/pay-items';
import { type JsonRecord, numberOr, oneOf, parseJson, recordOrNull, records, text, textOrNull } from '#shared/values';
import { isoOrNull } from './countries';
import type { PayrollTotals, StatutoryLine, TaxPackPayroll } from './records';

/** Agreed in the contract, not owed to a state. */
const NOT_STATUTORY = ['CONTRACT_DED', 'ALLOWANCE'];

interface PayslipRow {
  gross_cents: number | null;
  net_cents: number | null;
  employer_cost_cents: number | null;
  currency: string | null;
  computation_json: string | null;
}

/**
 * `country` has passed isoOrNull, so payrollFor can compare it directly with the pack's codes.
 */
export interface Payslip extends PayslipRow {
  country: string;
  lines: JsonRecord[];
}

/** A payslip under the international rules, or whose computation cannot be read, belongs to no country. */
export function payslipsOf(primaryId: number, from: string, to: string): Payslip[] {
  // Payslips are chosen by month, with both ends included: a period that begins or ends within a
  // month takes that month's payslips whole.
  const rows = sql<PayslipRow>(`
    SELECT gross_cents, net_cents, employer_cost_cents, currency, computation_json FROM payroll_payslips
    WHERE managed_client_id = ? AND status IN ('issued', 'paid') AND period BETWEEN ? AND ? ORDER BY id
  `).all(primaryId, monthOf(from), monthOf(to));
  return rows.flatMap((row) => {
    const computation = recordOrNull(parseJson(row.computation_json));
    const country = isoOrNull(textOrNull(computation?.jurisdiction));
    return country ? [{ ...row, country, lines: records(computation?.lines) }] : [];
  });
}

/**
 * Cents are added first and rounded once after the division. A null amount counts as 0, and
 * without payslips the currency is null.
 */
function totalsOf(payslips: readonly Payslip[]): PayrollTotals {
  const total = (column: 'gross_cents' | 'net_cents' | 'employer_cost_cents') =>
    round2(sumBy(payslips, (payslip) => payslip[column] ?? 0) / 100);
  return {
    gross: total('gross_cents'),
    net: total('net_cents'),
    employerCost: total('employer_cost_cents'),
    currency: payslips[0]?.currency ?? null,
  };
}

/**
 * Adds up equal codes over all payslips, but separately for each currency: 825 EUR and 412.50 USD
 * of one code remain two lines.
 */
function statutoryLines(payslips: readonly Payslip[]): StatutoryLine[] {
  const summed = new Map<string, StatutoryLine>();
  for (const { lines, currency } of payslips) {
    for (const line of lines) {
      const code = text(line.code);
      const side = oneOf(line.side, ['employee', 'employer']);
      // Leaves out lines that name neither side, those agreed by contract, and one-off deductions.
      if (!side || NOT_STATUTORY.includes(code) || line.detail === ONE_OFF_DETAIL.deduction) continue;
      // Label, side and reference come from the first line met with this code and currency. Later
      // ones add only their amount.
      const first = { code, label: text(line.label), side, amount: 0, currency, ref: textOrNull(line.ref) };
      // The sum is kept on the object in the map, which starts at 0, so the first line is added in
      // the same way as the others.
      getOrCreate(summed, `${code}|${currency}`, () => first).amount += numberOr(line.amountCents, 0) / 100;
    }
  }
  // Rounded only at the end, so that the small errors of adding fractions do not pile up.
  return [...summed.values()].map((line) => ({ ...line, amount: round2(line.amount) }));
}

/**
 * A country without payslips still gets a full record, with zeros, a null currency and empty
 * lists. The groups by currency stand in the order in which each was first met.
 */
export function payrollFor(all: readonly Payslip[], country: string): TaxPackPayroll {
  const payslips = all.filter((payslip) => payslip.country === country);
  return {
    payslips: payslips.length,
    ...totalsOf(payslips),
    byCurrency: [...Map.groupBy(payslips, (payslip) => payslip.currency).values()].map(totalsOf),
    lines: statutoryLines(payslips),
  };
}
