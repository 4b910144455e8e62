import { sql } from '#core/store/db';
import type { Settlement, SettlementLine } from '#shared/payroll/records';
import { numberOr, oneOf, parseJson, records, text } from '#shared/values';
import { notYetSent } from '../left-to-pay';

function linesOf(json: string | null): SettlementLine[] {
  return records(parseJson(json)).map(({ label, amount, kind }) => ({
    label: text(label),
    amount: numberOr(amount, 0),
    kind: oneOf(kind, ['fee', 'recovery']) ?? 'employee',
  }));
}

/** Of every run, by provider name. One whose provider was deleted since is still shown. */
export function listSettlements(mcId: number): Settlement[] {
  return sql<Omit<Settlement, 'lines' | 'toPay'> & { lines: string | null }>(
    `SELECT settlement.id, run_id AS runId, provider_id AS providerId,
       coalesce(provider.name, 'Payroll company') AS providerName, period, settlement.currency, employees,
       payroll_cents / 100.0 AS payroll, fees_cents / 100.0 AS fees, total_cents / 100.0 AS total, lines_json AS lines,
       ref, pdf_path AS pdfPath, document_id AS documentId, payment_id AS paymentId, transfer_id AS transferId, status
     FROM payroll_settlements AS settlement LEFT JOIN payroll_providers AS provider ON provider.id = provider_id
     WHERE settlement.managed_client_id = ? ORDER BY providerName, settlement.id`,
  )
    .all(mcId)
    .map((row) => {
      const toPay = row.status === 'issued' ? notYetSent(row.documentId) : null;
      return { ...row, lines: linesOf(row.lines), toPay: toPay ?? row.total };
    });
}

export function settlementsForRun(mcId: number, runId: number): Settlement[] {
  return listSettlements(mcId).filter((settlement) => settlement.runId === runId);
}

export function getSettlement(mcId: number, id: number): Settlement | null {
  return listSettlements(mcId).find((settlement) => settlement.id === id) ?? null;
}
