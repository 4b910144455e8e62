/**
 * An approved run and an issued payslip are closed: nothing that was typed elsewhere meanwhile counts for them. Of two
 * devices that each closed one, the first to reach the vault decides.
 */
import type { VaultContext } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { isOneOf, type JsonRecord, text } from '#shared/values';
import type { Maps } from '../maps';
import type { PartBody } from '../parts';
import { agreedRow, shadowOf, wasKept } from '../shadow';

/** What follows a run's approval, in the order of the tables' specs. */
export const PAY_TABLES: readonly string[] = ['payroll_pay_items', 'payroll_settlements', 'payroll_payslips'];

/** Of each month, or of one contract's payslip in it. */
export interface ClosedPay {
  here: Set<string>;
  there: Set<string>;
}

export function isIssued({ status }: JsonRecord): boolean {
  return isOneOf(status, ['issued', 'paid']);
}

function payslipScope({ period, contract_id }: JsonRecord): string {
  return `${text(period)}|${text(contract_id)}`;
}

/** What the portable row closes. */
function closedBy(table: string, row: JsonRecord): string | null {
  if (table === 'payroll_runs') return row.status === 'approved' ? text(row.period) : null;
  return table === 'payroll_payslips' && isIssued(row) ? payslipScope(row) : null;
}

function isNews(uid: string, table: string, key: string): boolean {
  const shadow = shadowOf(uid, table, key);
  const agreed = agreedRow(shadow);
  return wasKept(shadow) && (agreed === null || closedBy(table, agreed) === null);
}

function closedHere({ uid, primaryId }: VaultContext, maps: Maps): string[] {
  const runs = sql<string>("SELECT period FROM payroll_runs WHERE managed_client_id = ? AND status = 'approved'");
  const payslips = sql<JsonRecord>(
    "SELECT vault_uid, period, contract_id FROM payroll_payslips WHERE managed_client_id = ? AND status <> 'computed'",
  );
  return [
    ...runs
      .pluck()
      .all(primaryId)
      .filter((period) => isNews(uid, 'payroll_runs', period)),
    ...payslips
      .all(primaryId)
      .filter(({ vault_uid }) => isNews(uid, 'payroll_payslips', text(vault_uid)))
      .map((row) => payslipScope({ ...row, contract_id: maps.uidOf('payroll_contracts', row.contract_id) })),
  ];
}

/** What either side has closed since they last agreed. Call it before the merge. */
export function newlyClosed(ctx: VaultContext, maps: Maps, parts: readonly PartBody[]): ClosedPay {
  const payroll = parts.filter(({ area }) => area === 'payroll');
  if (payroll.length === 0) return { here: new Set(), there: new Set() };
  const there = payroll.flatMap(({ table, rows }) =>
    rows.flatMap(({ k, v }) => {
      const scope = v ? closedBy(table, v) : null;
      return scope && isNews(ctx.uid, table, k) ? scope : [];
    }),
  );
  return { here: new Set(closedHere(ctx, maps)), there: new Set(there) };
}

/** Whose pay items, payslips and settlements count; null where both sides' do. The row is a portable one. */
export function whosePay({ here, there }: ClosedPay, table: string, row: JsonRecord | null): 'ours' | 'theirs' | null {
  if (!row || !PAY_TABLES.includes(table)) return null;
  for (const scope of [payslipScope(row), text(row.period)]) {
    if (there.has(scope)) return 'theirs';
    if (here.has(scope)) return 'ours';
  }
  return null;
}

/** The months that one side approved while the other issued a payslip of theirs, which then stands. */
export function crossedMonths({ here, there }: ClosedPay): string[] {
  const monthOf = (scope: string) => scope.split('|', 1).join();
  const crossed = (issued: Set<string>, approved: Set<string>) =>
    [...issued].filter((scope) => scope.includes('|') && approved.has(monthOf(scope)));
  return unique([...crossed(here, there), ...crossed(there, here)].map(monthOf));
}
