/** A pay run is one month of a company's payroll. A draft is computed as often as wanted; approval freezes it. */
import { withRecordEntries } from '#core/sharing/records';
import { databaseNow, sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { indexBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { round2 } from '#shared/money';
import { isPeriod } from '#shared/payroll/periods';
import type { BlockedContract, Contract, FinalPay, PayRun, Payslip, Settlement } from '#shared/payroll/records';
import { computeFor } from '../computation';
import type { Computation } from '../computation/records';
import { activeInPeriod, isFinalPeriod, listContracts } from '../contracts';
import { listPayslips, slipsForRun } from '../payslips/store';
import { insertRow, updateRow } from '../rows';
import { recomputeSettlements } from '../settlements/recompute';
import { listSettlements, settlementsForRun } from '../settlements/store';
import { finalPaySuggestions } from './final-pay';
import { storedItems } from './stored-items';

const TABLE = 'payroll_runs';

type RunRow = Pick<PayRun, 'id' | 'managedClientId' | 'period' | 'status' | 'createdAt' | 'approvedAt'>;

function runRows(mcId: number): RunRow[] {
  return sql<RunRow>(
    `SELECT id, managed_client_id AS managedClientId, period, status, created_at AS createdAt, approved_at AS approvedAt
     FROM payroll_runs WHERE managed_client_id = ? ORDER BY period DESC`,
  ).all(mcId);
}

function requireRun(mcId: number, id: number): RunRow {
  const run = runRows(mcId).find((row) => row.id === id);
  if (!run) throw new Error('Run not found');
  return run;
}

export function runOfPeriod(mcId: number, period: string): RunRow | null {
  return runRows(mcId).find((row) => row.period === period) ?? null;
}

export function requirePeriod(period: unknown): string {
  if (!isPeriod(period)) throw new Error('Period must be YYYY-MM');
  return period;
}

function totalsOf(payslips: readonly Payslip[]): PayRun['totals'] {
  const totals: PayRun['totals'] = {};
  for (const { currency, gross, net, employerCost } of payslips) {
    const sum = totals[currency] ?? { gross: 0, net: 0, employerCost: 0 };
    totals[currency] = {
      gross: round2(sum.gross + gross),
      net: round2(sum.net + net),
      employerCost: round2(sum.employerCost + employerCost),
    };
  }
  return totals;
}

type Contracts = ReadonlyMap<number, Contract>;

function contractsById(mcId: number): Contracts {
  return indexBy(listContracts(mcId), (contract) => contract.id);
}

function finalPayOf({ isFinal, contractId, period }: Payslip, contracts: Contracts): FinalPay[] {
  const contract = contracts.get(contractId);
  if (!isFinal || !contract?.endDate) return [];
  const { employeeName, endDate } = contract;
  return [{ contractId, employeeName, endDate, suggestions: finalPaySuggestions(contract, period) }];
}

function assembleRun(run: RunRow, payslips: Payslip[], settlements: Settlement[], contracts: Contracts): PayRun {
  const finalPay = payslips.flatMap((payslip) => finalPayOf(payslip, contracts));
  return { ...run, payslips, blocked: [], totals: totalsOf(payslips), settlements, finalPay };
}

function readRun(run: RunRow): PayRun {
  const { id, managedClientId: mcId } = run;
  return assembleRun(run, slipsForRun(mcId, id), settlementsForRun(mcId, id), contractsById(mcId));
}

/** The newest first. */
export function listRuns(mcId: number): PayRun[] {
  const payslips = Map.groupBy(listPayslips(mcId), (payslip) => payslip.runId);
  const settlements = Map.groupBy(listSettlements(mcId), (settlement) => settlement.runId);
  const contracts = contractsById(mcId);
  return runRows(mcId).map((run) =>
    assembleRun(run, payslips.get(run.id) ?? [], settlements.get(run.id) ?? [], contracts),
  );
}

function insertPayslip(run: RunRow, contract: Contract, computation: Computation): void {
  insertRow('payroll_payslips', run.managedClientId, {
    run_id: run.id,
    contract_id: contract.id,
    period: run.period,
    gross_cents: computation.grossCents,
    net_cents: computation.netCents,
    employer_cost_cents: computation.employerCostCents,
    currency: computation.currency,
    rule_pack: computation.packId,
    rule_version: computation.packVersion,
    computation_json: JSON.stringify(computation),
    is_final: Number(isFinalPeriod(contract, run.period)),
  });
}

/** Issued and paid payslips keep their figures. Answers the contracts that could not be computed. */
function replacePayslips(run: RunRow): BlockedContract[] {
  const { id: runId, managedClientId: mcId, period } = run;
  sql(`DELETE FROM payroll_payslips WHERE run_id = ? AND status = 'computed'`).run(runId);
  const issued = new Set(sql('SELECT contract_id FROM payroll_payslips WHERE run_id = ?').pluck().all(runId));
  const items = Map.groupBy(storedItems(mcId, period), (item) => item.contractId);
  const blocked: BlockedContract[] = [];
  for (const contract of listContracts(mcId)) {
    if (issued.has(contract.id) || !activeInPeriod(contract, period)) continue;
    try {
      insertPayslip(run, contract, computeFor(mcId, contract, period, items.get(contract.id)));
    } catch (error) {
      blocked.push({ contractId: contract.id, employeeName: contract.employeeName, reason: errorText(error) });
    }
  }
  return blocked;
}

function createRun(mcId: number, period: string): RunRow {
  return withRecordEntries(mcId, () => requireRun(mcId, insertRow(TABLE, mcId, { period })), TABLE);
}

export function computeRun(mcId: number, period: string): PayRun {
  const run = runOfPeriod(mcId, requirePeriod(period)) ?? createRun(mcId, period);
  if (run.status === 'approved') return readRun(run);
  const blocked = transaction(() => [...replacePayslips(run), ...recomputeSettlements(mcId, run.id, period)]);
  return { ...readRun(run), blocked };
}

export function approveRun(mcId: number, runId: number): PayRun {
  const run = requireRun(mcId, runId);
  const approval = { status: 'approved', approved_at: databaseNow() };
  withRecordEntries(mcId, () => updateRow(TABLE, mcId, runId, approval), TABLE);
  return readRun({ ...run, status: 'approved', approvedAt: nowIso() });
}
