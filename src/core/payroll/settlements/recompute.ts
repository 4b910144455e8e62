/** What a run owes each provider: the cost of the payslips that go through it, less what they recover, and its fees. */
import { sql } from '#core/store/db';
import { indexBy, sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { ONE_OFF_DETAIL } from '#shared/payroll/pay-items';
import { periodLabel } from '#shared/payroll/periods';
import type { Payslip, Provider, Settlement, SettlementLine } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import { numberOr, parseJson, record, records, text } from '#shared/values';
import { fromCents } from '../computation/cents';
import { CONTRACT_DEDUCTIONS } from '../computation/records';
import { listProviders } from '../providers';
import { deleteRow, insertRow, updateRow } from '../rows';
import { settlementsForRun } from './store';

const TABLE = 'payroll_settlements';

interface OwedPayslip extends Pick<Payslip, 'id' | 'employeeName' | 'currency' | 'status' | 'providerId'> {
  role: string | null;
  costCents: number;
  computation: string;
}

/** Nobody is paid twice: a payslip that an issued settlement or a payment of its own covers is owed to no provider. */
function owedPayslips(runId: number): OwedPayslip[] {
  // A payslip without a document has to be let through by its own test, because in SQL a null NOT
  // IN a list is not true and the row would drop out. The inner NOTNULL is there for a similar
  // reason: one null among the listed ids would shut out the payslips that do have a document.
  // Payments that failed or were cancelled are not counted as cover.
  return sql<OwedPayslip>(
    `SELECT slip.id, employee_name AS employeeName, role, slip.currency, slip.status, provider_id AS providerId,
       employer_cost_cents AS costCents, computation_json AS computation
     FROM payroll_payslips AS slip JOIN payroll_contracts AS contract ON contract.id = slip.contract_id
     WHERE run_id = ? AND settlement_id ISNULL AND slip.status <> 'paid' AND (document_id ISNULL OR document_id NOT IN (
       SELECT source_invoice_id FROM outgoing_payments
       WHERE source_invoice_id NOTNULL AND status NOT IN ('failed', 'cancelled')))
     ORDER BY slip.id`,
  ).all(runId);
}

/** Why a provider's settlement cannot take a payslip. */
export function obstacleOf(
  { currency }: Pick<Payslip, 'currency'>,
  provider: Provider,
  settlement?: Settlement,
): string | null {
  // An issued settlement refuses the payslip whatever its currency, so it is looked at first.
  // Without a settlement the currency alone decides.
  if (settlement && settlement.status !== 'computed') {
    return `${provider.name}’s settlement for ${periodLabel(settlement.period)} is already issued — pay this contract directly, or add the amount to next month’s payslip.`;
  }
  if (currency === provider.currency) return null;
  return `${provider.name} is paid in ${provider.currency}; the contract is in ${currency}.`;
}

/**
 * The count is of payslips carried. The multiplication is done in cents to keep rounding errors
 * out: a fee of 12.35 for 3 payslips is 1235 × 3 = 3705 cents, so 37.05. A fee of zero gets no
 * line.
 */
function feeLines({ feePerEmployee, managementFee, otherFees }: Provider, count: number): SettlementLine[] {
  const perEmployee = {
    label: `Payroll fee — ${count} × ${feePerEmployee.toFixed(2)}`,
    amount: fromCents(toCents(feePerEmployee) * count),
  };
  return [
    ...(feePerEmployee ? [perEmployee] : []),
    ...(managementFee ? [{ label: 'Management fee', amount: managementFee }] : []),
    ...otherFees,
  ].map((fee) => ({ ...fee, kind: 'fee' }));
}

/** What the payslip itself takes off the employee never gets, so the provider is not paid it either. */
function recoveryLines(payslips: readonly OwedPayslip[]): SettlementLine[] {
  // The deductions are read back from the computation stored with each payslip. Their sign is
  // turned, so that the lines of a settlement add up to its total. A line without a usable amount
  // counts as 0.
  return payslips.flatMap(({ employeeName, computation }) =>
    records(record(parseJson(computation)).lines)
      .filter(({ code, detail }) => code === CONTRACT_DEDUCTIONS || detail === ONE_OFF_DETAIL.deduction)
      .map(({ label, amountCents }) => ({
        label: `Recovered from pay — ${employeeName} — ${text(label)}`,
        amount: -fromCents(numberOr(amountCents, 0)),
        kind: 'recovery' as const,
      })),
  );
}

function figuresOf(provider: Provider, payslips: readonly OwedPayslip[]) {
  const wages = payslips.map(({ employeeName, role, costCents }): SettlementLine => {
    return {
      label: joinPresent(['Payroll', employeeName, role], ' — '),
      amount: fromCents(costCents),
      kind: 'employee',
    };
  });
  const recoveries = recoveryLines(payslips);
  const fees = feeLines(provider, payslips.length);
  // This is the full employer cost. Recoveries lower the total but not this figure: 500000 of
  // cost, 15000 of fees and a recovery of −20000 give a total of 495000 cents.
  const payrollCents = sumBy(payslips, (payslip) => payslip.costCents);
  const feesCents = sumBy(fees, (fee) => toCents(fee.amount));
  return {
    currency: provider.currency,
    employees: payslips.length,
    payroll_cents: payrollCents,
    fees_cents: feesCents,
    total_cents: payrollCents + feesCents + sumBy(recoveries, ({ amount }) => toCents(amount)),
    lines_json: JSON.stringify([...wages, ...recoveries, ...fees]),
  };
}

/** Runs inside the run's computation. A payslip that its provider's settlement cannot take goes. */
export function recomputeSettlements(mcId: number, runId: number, period: string): void {
  // Payslips are let go from settlements that are still computed, while those on an issued one
  // stay tied to it. This has to come before owedPayslips, which reads just the payslips without a
  // settlement; otherwise a second computation would find nothing to carry.
  sql(
    `UPDATE payroll_payslips SET settlement_id = NULL WHERE run_id = @runId AND settlement_id NOT IN (
       SELECT id FROM payroll_settlements WHERE run_id = @runId AND status <> 'computed')`,
  ).run({ runId });
  const settlements = indexBy(settlementsForRun(mcId, runId), (settlement) => settlement.providerId);
  const providers = indexBy(listProviders(mcId), (provider) => provider.id);
  const kept = new Set<number>();

  for (const [providerId, group] of Map.groupBy(owedPayslips(runId), (payslip) => payslip.providerId)) {
    // Payslips without a provider form a group of their own under null. If no provider is found
    // for a group, its payslips are left as they are.
    const provider = providers.get(providerId ?? 0);
    if (!provider) continue;
    const standing = settlements.get(provider.id);
    const carried: OwedPayslip[] = [];
    for (const payslip of group) {
      // Of the payslips that meet an obstacle, those still computed are deleted. One in another
      // state stays, without a settlement.
      if (!obstacleOf(payslip, provider, standing)) carried.push(payslip);
      else if (payslip.status === 'computed') deleteRow('payroll_payslips', mcId, payslip.id);
    }
    // Leaving here keeps the settlement out of the kept set, so one that is still computed and has
    // lost its last payslip is deleted at the end.
    if (carried.length === 0) continue;

    // A standing settlement that gets this far is still computed, since an issued one refuses each
    // payslip and leaves nothing carried. Its row is reused, so its id survives a new computation.
    // A new row is inserted first because the payslips need its id.
    const id = standing?.id ?? insertRow(TABLE, mcId, { run_id: runId, provider_id: provider.id, period });
    updateRow(TABLE, mcId, id, figuresOf(provider, carried));
    for (const payslip of carried) updateRow('payroll_payslips', mcId, payslip.id, { settlement_id: id });
    kept.add(id);
  }
  // These are the settlements read before the loop, so rows inserted in it are not looked at.
  // Issued ones stay even when nothing was carried to them.
  for (const { id, status } of settlements.values()) {
    if (status === 'computed' && !kept.has(id)) deleteRow(TABLE, mcId, id);
  }
}
