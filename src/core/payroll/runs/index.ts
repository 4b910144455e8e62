/** A pay run is one month of a company's payroll. A draft is computed as often as wanted; approval freezes it. */
import { log } from '#core/base/log';
import { withRecordEntries } from '#core/sharing/records';
import { databaseNow, sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { indexBy } from '#shared/collections';
import { monthOf } from '#shared/days';
import { errorText } from '#shared/errors';
import { round2 } from '#shared/money';
import { isRenewed, renewedTo } from '#shared/payroll/people';
import { isPeriod } from '#shared/payroll/periods';
import type { BlockedContract, Contract, FinalPay, PayRun, Payslip, Settlement } from '#shared/payroll/records';
import { computeFor } from '../computation';
import { type Computation, PayrollRulesError } from '../computation/records';
import { activeInPeriod, isFinalPeriod, listContracts } from '../contracts';
import { assertPayable, listPayslips, slipsForRun } from '../payslips/store';
import { getProvider } from '../providers';
import { deleteRow, insertRow, updateRow } from '../rows';
import { obstacleOf, recomputeSettlements } from '../settlements/recompute';
import { listSettlements, settlementsForRun } from '../settlements/store';
import { finalPaySuggestions } from './final-pay';
import { storedItems } from './stored-items';

const TABLE = 'payroll_runs';
const NOT_YET = 'Not in this run yet — add the payslip';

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

/**
 * Leave is due for all contracts that were renewed up to the last, but for those whose leave was paid out when they ended or, once
 * that month was approved, later.
 */
function withLeaveDue(last: Contract, contracts: Contracts): Contract[] {
  const served = renewedTo(last, [...contracts.values()]);
  const payouts = storedItems(last.managedClientId).filter(
    ({ kind, contractId }) => kind === 'leave_payout' && served.some(({ id }) => id === contractId),
  );
  const isPaidOut = (each: Contract) =>
    each !== last && payouts.some(({ period }) => each.endDate !== null && monthOf(each.endDate) <= period);
  return served.slice(served.findLastIndex(isPaidOut) + 1);
}

function finalPayOf({ isFinal, contractId, period }: Payslip, contracts: Contracts): FinalPay[] {
  const contract = contracts.get(contractId);
  if (!isFinal || !contract?.endDate) return [];
  const { employeeName, endDate } = contract;
  const suggestions = finalPaySuggestions(contract, withLeaveDue(contract, contracts), period);
  return [{ contractId, employeeName, endDate, suggestions }];
}

function computeNow(mcId: number, contract: Contract, period: string): Computation {
  const items = storedItems(mcId, period).filter(({ contractId }) => contractId === contract.id);
  return computeFor(mcId, contract, period, items);
}

/** Why the month has no payslip of somebody who is under contract in it; null when it can be made now. */
function whyLacking(run: RunRow, contract: Contract, settlements: readonly Settlement[]): string | null {
  const { managedClientId: mcId, period, status } = run;
  try {
    computeNow(mcId, contract, period);
  } catch (error) {
    return errorText(error);
  }
  // An approved run takes nobody into a settlement any more, and pays them directly.
  const provider = status === 'approved' ? null : getProvider(mcId, contract.providerId ?? 0);
  const settlement = settlements.find(({ providerId }) => providerId === provider?.id);
  return provider && obstacleOf(contract, provider, settlement);
}

function lackingOf(run: RunRow, payslips: readonly Payslip[], settlements: Settlement[], contracts: Contracts) {
  const paid = new Set(payslips.map(({ contractId }) => contractId));
  const lacking = [...contracts.values()].filter(({ id }) => !paid.has(id));
  return lacking
    .filter((contract) => activeInPeriod(contract, run.period))
    .map((contract): BlockedContract => {
      const { id: contractId, employeeName } = contract;
      const reason = whyLacking(run, contract, settlements);
      return { contractId, employeeName, reason: reason ?? NOT_YET, ...(reason === null && { isReady: true }) };
    });
}

function assembleRun(run: RunRow, payslips: Payslip[], settlements: Settlement[], contracts: Contracts): PayRun {
  const finalPay = payslips.flatMap((payslip) => finalPayOf(payslip, contracts));
  const blocked = lackingOf(run, payslips, settlements, contracts);
  return { ...run, payslips, blocked, totals: totalsOf(payslips), settlements, finalPay };
}

function readRun(run: RunRow): PayRun {
  const { id, managedClientId: mcId } = run;
  return assembleRun(run, slipsForRun(mcId, id), settlementsForRun(mcId, id), contractsById(mcId));
}

/** Who is under contract in the month, and has no payslip in its run. */
export function lackedIn(mcId: number, period: string): BlockedContract[] {
  const run = runOfPeriod(mcId, period);
  return run ? readRun(run).blocked : [];
}

/** What somebody's payslip says, and what it would by the terms as they are now. Null for who has none. */
export function payslipNow(mcId: number, period: string, contractId: number) {
  const says = sql<{ gross_cents: number; net_cents: number; currency: string }>(
    `SELECT gross_cents, net_cents, currency FROM payroll_payslips
     WHERE managed_client_id = ? AND period = ? AND contract_id = ?`,
  ).get(mcId, period, contractId);
  const contract = contractsById(mcId).get(contractId);
  if (!says || !contract) return null;
  const { employeeName: employee_name } = contract;
  if (!activeInPeriod(contract, period))
    return { employee_name, says, would: { ...says, gross_cents: 0, net_cents: 0 } };
  const { grossCents: gross_cents, netCents: net_cents, currency } = computeNow(mcId, contract, period);
  return { employee_name, says, would: { gross_cents, net_cents, currency } };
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

function payslipColumns(run: RunRow, contract: Contract, computation: Computation) {
  return {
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
  };
}

/**
 * A payslip keeps its row, by which other devices know it. Issued and paid ones keep their figures too, and so do all of
 * an approved run, which only takes those that it lacks, or the one that is asked for: whoever was left out on purpose would be
 * owed pay for good. Why somebody has none is told whenever the run is read.
 */
function computePayslips(run: RunRow, asked: number | null): void {
  const { id: runId, managedClientId: mcId, period } = run;
  const isOpen = (payslip?: Pick<Payslip, 'status'>) => payslip?.status === 'computed' && run.status !== 'approved';
  const ofRun = sql<Pick<Payslip, 'id' | 'contractId' | 'status'>>(
    'SELECT id, contract_id AS contractId, status FROM payroll_payslips WHERE run_id = ?',
  );
  const outdated = indexBy(ofRun.all(runId), ({ contractId }) => contractId);
  const items = Map.groupBy(storedItems(mcId, period), (item) => item.contractId);
  const isOthers = ({ id }: Contract) => run.status === 'approved' && asked !== null && id !== asked;
  const contracts = listContracts(mcId);
  for (const contract of contracts) {
    const payslip = outdated.get(contract.id);
    if ((payslip && !isOpen(payslip)) || isOthers(contract) || !activeInPeriod(contract, period)) continue;
    try {
      const computation = computeFor(mcId, contract, period, items.get(contract.id));
      const isFinal = isFinalPeriod(contract, period) && !isRenewed(contract, contracts);
      const columns = { ...payslipColumns(run, contract, computation), is_final: Number(isFinal) };
      if (payslip) updateRow('payroll_payslips', mcId, payslip.id, columns);
      else insertRow('payroll_payslips', mcId, columns);
      outdated.delete(contract.id);
    } catch (error) {
      if (!(error instanceof PayrollRulesError)) log.warn(`[payroll] ${period}: ${errorText(error, 160)}`);
    }
  }
  for (const payslip of outdated.values()) {
    if (isOpen(payslip)) deleteRow('payroll_payslips', mcId, payslip.id);
  }
}

function createRun(mcId: number, period: string): RunRow {
  return withRecordEntries(mcId, () => requireRun(mcId, insertRow(TABLE, mcId, { period })), TABLE);
}

export function computeRun(mcId: number, period: string, contractId: number | null = null): PayRun {
  const run = runOfPeriod(mcId, requirePeriod(period)) ?? createRun(mcId, period);
  transaction(() => {
    computePayslips(run, contractId);
    if (run.status !== 'approved') recomputeSettlements(mcId, run.id, period);
  });
  return readRun(run);
}

/** After a change of what the runs are computed from: a draft that kept its old figures would be approved with them. */
export function recomputeDrafts(mcId: number): void {
  for (const { status, period } of runRows(mcId)) if (status !== 'approved') computeRun(mcId, period);
}

export function approveRun(mcId: number, runId: number): PayRun {
  const run = requireRun(mcId, runId);
  // Afterwards its items are frozen, as those of an issued payslip are already.
  const changeable = slipsForRun(mcId, runId).filter(({ status }) => status === 'computed');
  if (run.status !== 'approved') changeable.forEach(assertPayable);
  const approval = { status: 'approved', approved_at: databaseNow() };
  withRecordEntries(mcId, () => updateRow(TABLE, mcId, runId, approval), TABLE);
  return readRun({ ...run, status: 'approved', approvedAt: nowIso() });
}
