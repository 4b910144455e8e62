/*
 * Reads a client's payroll settlements and turns each row into a record with parsed lines and the
 * amount left to pay. One query serves the list, the run and the single settlement: the last two
 * filter the full list, so each call reads all of the client's settlements.
 */
import { sql } from '#core/store/db';
import type { IssueState, Settlement, SettlementLine } from '#shared/payroll/records';
import { numberOr, oneOf, parseJson, records, text } from '#shared/values';
import { notYetSent } from '../left-to-pay';
import { openPay, sentPay } from '../sent';

function linesOf(json: string | null): SettlementLine[] {
  // A kind other than fee or recovery, or none, is read as an employee's line.
  return records(parseJson(json)).map(({ label, amount, kind }) => ({
    label: text(label),
    amount: numberOr(amount, 0),
    kind: oneOf(kind, ['fee', 'recovery']) ?? 'employee',
  }));
}

/** Of every run, by provider name. One whose provider was deleted since is still shown. */
export function listSettlements(mcId: number): Settlement[] {
  // Dividing by 100.0 keeps the cents, where SQLite would cut them off between integers: 12345 /
  // 100 is 123, not 123.45.
  const settlements = sql<Omit<Settlement, 'lines' | 'toPay'> & { lines: string | null }>(
    `SELECT settlement.id, run_id AS runId, provider_id AS providerId,
       coalesce(provider.name, 'Payroll company') AS providerName, period, settlement.currency, employees,
       payroll_cents / 100.0 AS payroll, fees_cents / 100.0 AS fees, total_cents / 100.0 AS total, lines_json AS lines,
       ref, pdf_path AS pdfPath, document_id AS documentId, payment_id AS paymentId, transfer_id AS transferId, status
     FROM payroll_settlements AS settlement LEFT JOIN payroll_providers AS provider ON provider.id = provider_id
     WHERE settlement.managed_client_id = ? ORDER BY providerName, settlement.id`,
  ).all(mcId);
  const isOwed = ({ status }: IssueState) => status === 'issued';
  // Payments are read once for the whole list, and not at all when no settlement is issued.
  const pay = settlements.some(isOwed) ? sentPay(mcId) : [];
  const leftOf = (row: (typeof settlements)[number]) =>
    openPay(pay, { ...row, table: 'payroll_settlements' }, notYetSent(row.documentId));
  return settlements.map((row) => ({
    ...row,
    lines: linesOf(row.lines),
    toPay: isOwed(row) ? leftOf(row) : row.total,
  }));
}

export function settlementsForRun(mcId: number, runId: number): Settlement[] {
  return listSettlements(mcId).filter((settlement) => settlement.runId === runId);
}

export function getSettlement(mcId: number, id: number): Settlement | null {
  return listSettlements(mcId).find((settlement) => settlement.id === id) ?? null;
}
