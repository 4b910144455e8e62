/**
 * Stored payslips, each with its contract's name and provider and the month's pay items. An approved run takes nobody
 * into a settlement any more, so there a provider pays only for the payslips that its settlement holds.
 */
import { sql } from '#core/store/db';
import type { PayItem, Payslip } from '#shared/payroll/records';
import { isRecord, parseJson } from '#shared/values';
import { formatAmount } from '#shared/written-money';
import { itemsIn } from '../computation';
import { type Computation, toLines } from '../computation/records';
import { storedItems } from '../runs/stored-items';

type Derived = 'daysWorked' | 'daysInPeriod' | 'lines' | 'notes' | 'isFinal' | 'items';
type PayslipRow = Omit<Payslip, Derived> & { computation: string | null; isFinal: number };
type Stored = Pick<Computation, 'daysWorked' | 'daysInPeriod' | 'lines' | 'notes'>;

const UNREADABLE: Stored = { daysWorked: 0, daysInPeriod: 0, lines: [], notes: [] };

function isComputation(value: unknown): value is Stored {
  return isRecord(value) && Array.isArray(value.lines) && value.lines.every(isRecord) && Array.isArray(value.notes);
}

/** Once the run is approved, what no settlement carries is paid directly. */
const PAYING_PROVIDER = `iif(settlement_id ISNULL
  AND (SELECT status FROM payroll_runs AS run WHERE run.id = run_id) = 'approved', NULL, provider_id)`;

export const PAID_BY_PROVIDER =
  'This employee is paid through the payroll company — pay the provider settlement instead';

function itemKey({ contractId, period }: Pick<Payslip, 'contractId' | 'period'>): string {
  return `${contractId}|${period}`;
}

/** A closed payslip lists what it says, also where colleagues who closed it at once had typed other items. */
function itemsSaid({ contractId, period }: Pick<Payslip, 'contractId' | 'period'>, stored: Stored): PayItem[] {
  return itemsIn(stored).map((item) => ({ ...item, contractId, period, notes: null }));
}

function payslipsWhere(column: 'managed_client_id' | 'run_id' | 'settlement_id' | 'id', value: number, mcId: number) {
  const items = Map.groupBy(storedItems(mcId), itemKey);
  const rows = sql<PayslipRow>(
    `SELECT slip.id, run_id AS runId, contract_id AS contractId, employee_id AS employeeId, employee_name AS employeeName,
       start_date AS startDate, end_date AS endDate, period, slip.currency,
       gross_cents / 100.0 AS gross, net_cents / 100.0 AS net, employer_cost_cents / 100.0 AS employerCost,
       slip.rule_pack AS rulePack, slip.rule_version AS ruleVersion, computation_json AS computation, ref,
       pdf_path AS pdfPath, document_id AS documentId, payment_id AS paymentId, transfer_id AS transferId, slip.status,
       is_final AS isFinal, settlement_id AS settlementId,
       ${PAYING_PROVIDER} AS providerId
     FROM payroll_payslips AS slip JOIN payroll_contracts AS contract ON contract.id = slip.contract_id
     WHERE slip.managed_client_id = ? AND slip.${column} = ? ORDER BY employee_name COLLATE NOCASE, slip.id`,
  ).all(mcId, value);
  return rows.map(({ computation, ...row }): Payslip => {
    const parsed = parseJson(computation);
    const stored = isComputation(parsed) ? parsed : UNREADABLE;
    return Object.assign(row, {
      daysWorked: stored.daysWorked,
      daysInPeriod: stored.daysInPeriod,
      lines: toLines(stored),
      notes: stored.notes,
      isFinal: Boolean(row.isFinal),
      items: row.status === 'computed' ? (items.get(itemKey(row)) ?? []) : itemsSaid(row, stored),
    });
  });
}

/** The payslips of those whom a payroll company pays, whomever their contracts name by now. */
export const PROVIDERS_PAYSLIPS = `
  SELECT document_id FROM payroll_payslips AS slip JOIN payroll_contracts AS contract ON contract.id = slip.contract_id
  WHERE document_id NOTNULL AND coalesce(settlement_id, ${PAYING_PROVIDER}) NOTNULL`;

export function isPaidByProvider(documentId: number | null | undefined): boolean {
  return sql(`${PROVIDERS_PAYSLIPS} AND document_id = ?`).get(documentId ?? null) !== undefined;
}

/** Of every run, by employee name. */
export function listPayslips(mcId: number): Payslip[] {
  return payslipsWhere('managed_client_id', mcId, mcId);
}

export function slipsForRun(mcId: number, runId: number): Payslip[] {
  return payslipsWhere('run_id', runId, mcId);
}

/** In the order of the settlement's lines. */
export function slipsForSettlement(mcId: number, settlementId: number): Payslip[] {
  return payslipsWhere('settlement_id', settlementId, mcId).sort((one, other) => one.id - other.id);
}

export function getPayslip(mcId: number, id: number): Payslip | null {
  return payslipsWhere('id', id, mcId)[0] ?? null;
}

export function requirePayslip(mcId: number, id: number): Payslip {
  const payslip = getPayslip(mcId, id);
  if (!payslip) throw new Error('Payslip not found');
  return payslip;
}

/** Nobody is paid less than nothing. In a settlement, what one person owes would be missing from the others' pay. */
export function assertPayable({ employeeName, net, currency }: Payslip): void {
  if (net >= 0) return;
  throw new Error(
    `More is taken off ${employeeName}’s pay than there is, by ${formatAmount(-net, currency)} — take off less, and the rest from a later pay`,
  );
}
