/** Brings the months of pay in order once all that people typed is merged. */

import { isDeepStrictEqual } from 'node:util';
import { log } from '#core/base/log';
import { atOnce } from '#core/base/steps';
import { followAccount } from '#core/payroll/employees';
import { computeRun, lackedIn, payslipNow, runOfPeriod } from '#core/payroll/runs';
import { recomputeSettlements } from '#core/payroll/settlements/recompute';
import { tellLost } from '#core/sharing/lost-changes';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { periodLabel } from '#shared/payroll/periods';
import { idOf, isPresent, type JsonRecord, text, textOrNull } from '#shared/values';
import { agreedRow, shadowOf, shadowsOf, wasKept } from '../shadow';
import { specOf } from '../tables';
import type { TableSpec } from '../tables/specs';
import { crossedMonths, isIssued, PAY_TABLES, whosePay } from './closed-pay';
import { portableForm, tellLeftOut, write } from './entries';
import { toLocal } from './local-values';
import { type Merge, type Origin, originOf, type TouchedRecord } from './merge';
import { deleteRow, type LocalRow, rowsWhere } from './rows';
import { hasChanged, typedDifferences } from './typed-rows';

/** The fields of a contract from which pay is computed. */
const TERMS = /^(basis|monthly_amount|currency|start_date|end_date|status|allowances|deductions|rule_)/;

/** Puts the vault's row in place of ours, without which others closed the month's pay. */
function leaveOut(merge: Merge, origin: Origin, key: string, local: LocalRow | null, agreed: JsonRecord | null): void {
  const { spec } = origin;
  if (agreed) write(merge, origin, toLocal(merge, origin, agreed).values, local, agreed);
  else if (local) deleteRow(spec, local);
  const wished = local && portableForm(merge, spec, local, null);
  tellLeftOut(merge, spec, key, { row: agreed, wished });
}

function takeClosedPay(merge: Merge, spec: TableSpec): void {
  const origin = originOf(merge, spec, spec.table, null);
  if (!origin) return;
  const shadows = atOnce(shadowsOf(merge.ctx.uid, spec.table));
  const isTheirs = (row: JsonRecord | null) => whosePay(merge.closedPay, spec.table, row) === 'theirs';
  const present = new Set<string>();
  for (const local of rowsWhere(merge, spec, 'true', [])) {
    const key = text(local.row.vault_uid);
    present.add(key);
    const shadow = shadows.get(key) ?? null;
    const ours = portableForm(merge, spec, local, shadow);
    if (!ours || !isTheirs(ours) || isIssued(ours) || !hasChanged(spec.table, ours, shadow)) continue;
    if (wasKept(shadow)) leaveOut(merge, origin, key, local, agreedRow(shadow));
  }
  for (const shadow of shadows.values()) {
    const agreed = agreedRow(shadow);
    if (agreed && isTheirs(agreed) && !present.has(shadow.rkey)) leaveOut(merge, origin, shadow.rkey, null, agreed);
  }
}

/** A part that others did not change is not read, so our unsent changes for a closed month are still there. */
export function leaveOutOfClosedPay(merge: Merge): void {
  if (merge.closedPay.there.size === 0) return;
  for (const spec of PAY_TABLES.map(specOf).filter(isPresent)) takeClosedPay(merge, spec);
}

/** A contract that colleagues had not seen when they changed its employee's account still names the old one. */
export function payToNewAccounts({ ctx: { primaryId }, paidPeople }: Merge): void {
  for (const { before, after } of paidPeople) {
    const [old, current] = [before, after].map(({ iban, bic }) => ({
      id: idOf(before.id),
      iban: textOrNull(iban),
      bic: textOrNull(bic),
    }));
    if (old && current) followAccount(primaryId, old, current);
  }
}

function isOfMonth({ table, id }: TouchedRecord, period: string): boolean {
  if (!PAY_TABLES.includes(table)) return false;
  return sql(`SELECT 1 FROM ${table} WHERE id = ? AND period = ?`).get(id, period) !== undefined;
}

/** An approved run stays as it is, but for what a provider is owed for a payslip that was issued meanwhile. */
function computeMonth({ ctx: { primaryId }, toCompute }: Merge, period: string): void {
  const run = runOfPeriod(primaryId, period);
  if (run?.status === 'approved') recomputeSettlements(primaryId, run.id, period);
  else if (toCompute.has(period)) computeRun(primaryId, period);
}

export function computeAgain(merge: Merge): void {
  const { ctx, toCompute, closedPay, report } = merge;
  const drafts = [...toCompute].filter((period) => runOfPeriod(ctx.primaryId, period)?.status === 'draft');
  for (const period of unique([...drafts, ...crossedMonths(closedPay)])) {
    try {
      computeMonth(merge, period);
      // What was computed here has still to be shared as records.
      report.touchedRecords = report.touchedRecords.filter((touched) => !isOfMonth(touched, period));
    } catch (error) {
      log.warn(`[vault] ${ctx.uid}: the pay of ${period} was not computed again — ${errorText(error, 160)}`);
    }
  }
}

/**
 * Terms that were changed here, and are unsent, while others closed a month. It may be new here. Where others changed the
 * contract too, the difference may be theirs, for the months to come.
 */
function noteUnsentTerms(merge: Merge): void {
  const { ctx, closedPay, leftOut, theirContracts } = merge;
  const spec = specOf('payroll_contracts');
  if (!spec || closedPay.there.size === 0) return;
  const payslips = sql<JsonRecord>('SELECT vault_uid, period FROM payroll_payslips WHERE contract_id = ?');
  for (const local of rowsWhere(merge, spec, 'true', [])) {
    if (theirContracts.has(local.row.id)) continue;
    const contract_id = text(local.row.vault_uid);
    const shadow = shadowOf(ctx.uid, spec.table, contract_id);
    const [agreed, ours] = [agreedRow(shadow), portableForm(merge, spec, local, shadow)];
    if (!agreed || !typedDifferences(spec.table, agreed, ours).some(({ path }) => TERMS.test(path.join()))) continue;
    for (const { vault_uid, period } of payslips.all(local.row.id)) {
      const payslip = { period, contract_id };
      if (whosePay(closedPay, 'payroll_payslips', payslip) === 'theirs') leftOut.set(text(vault_uid), payslip);
    }
  }
}

/** A month that was closed without a raise, or the end of a contract, keeps its figures. */
function closedOtherwise(mcId: number, contractId: number, ours: JsonRecord) {
  const period = text(ours.period);
  try {
    const payslip = payslipNow(mcId, period, contractId);
    if (!payslip || isDeepStrictEqual(payslip.says, payslip.would)) return null;
    const { employee_name, says, would } = payslip;
    // Others may have changed the terms since, for the months to come.
    const { gross_cents, net_cents } = { ...would, ...ours };
    if (gross_cents !== would.gross_cents || net_cents !== would.net_cents) return null;
    const name = { employee_name: `${employee_name}, ${periodLabel(period)}` };
    return { stands: { ...name, ...says }, wished: { ...name, ...would } };
  } catch {
    // The terms of now give no payslip to hold it against.
    return null;
  }
}

/** Whoever made a payslip hears that its month was closed without it, and so pays somebody nothing, or another sum. */
export function tellOfUnpaid(merge: Merge): void {
  noteUnsentTerms(merge);
  const { ctx, maps, leftOut } = merge;
  for (const [object, payslip] of leftOut) {
    const contract = maps.idOf('payroll_contracts', payslip.contract_id) ?? 0;
    const unpaid = lackedIn(ctx.primaryId, text(payslip.period)).find(({ contractId }) => contractId === contract);
    const told = unpaid
      ? { stands: null, wished: { ...payslip, employee_name: unpaid.employeeName } }
      : closedOtherwise(ctx.primaryId, contract, payslip);
    if (told) tellLost({ companyUid: ctx.uid, kind: 'payroll_payslips', object, ...told });
  }
}
