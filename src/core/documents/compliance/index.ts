/** Keeps the documentation status of every transaction current. A status that a person set is left alone. */
import { emit } from '#bridge/events';
import { backgroundAfter } from '#core/app/background';
import { perRun } from '#core/app/lifecycle';
import { log } from '#core/app/log';
import { parseStoredOrNull, type TransactionRow } from '#core/ledger/transactions';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { databaseNow, sql, transaction } from '#core/store/db';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import type { ComplianceStatus } from '#shared/bank-records';
import type { Cancel } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { parseJson, records } from '#shared/values';
import { setLinksChangedListener } from '../links/notices';
import { type VerdictColumns, verdictOfRow } from '../links/verdict';
import type { DocumentRow, LinkRow } from '../rows';
import { type Case, type Cover, decide, isOverAllocated } from './decide';
import { buildOwnFundsCtx } from './own-funds';
import { getTxnCompliance, type TxnCompliance } from './reports';

const RECOMPUTE_DELAY_MS = 500;

type CoverRow = VerdictColumns &
  Pick<LinkRow, 'transfer_id' | 'invoice_id' | 'role' | 'allocated_amount' | 'verify_status'> &
  Pick<DocumentRow, 'total' | 'fiscal_flags' | 'ai_discrepancies'>;

type JudgedRow = Case['row'] & Pick<TransactionRow, 'transfer_id' | 'data' | 'compliance_status' | 'compliance_detail'>;

/** The waiting recomputation of each company, by its primary managed client. */
const timers = perRun(() => new Map<number, Cancel>());

export function installCompliance(): void {
  setLinksChangedListener(scheduleComplianceRecompute);
}

function findOverAllocatedInvoices(mcId: number): Set<number> {
  const documents = sql<{ id: number; total: number; allocated: number }>(`
    SELECT doc.id, doc.total, sum(abs(link.allocated_amount)) AS allocated
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    WHERE link.managed_client_id = ? AND link.status = 'active'
      AND link.allocated_amount IS NOT NULL AND doc.total IS NOT NULL
    GROUP BY doc.id
  `).all(mcId);
  return new Set(documents.filter(({ allocated, total }) => isOverAllocated(allocated, total)).map(({ id }) => id));
}

function loadActiveLinks(mcId: number): Map<string, Cover[]> {
  const overAllocated = findOverAllocatedInvoices(mcId);
  const rows = sql<CoverRow>(`
    SELECT link.transfer_id, link.invoice_id, link.role, link.allocated_amount, link.verify_status,
      doc.total, doc.document_type, doc.fiscal_valid, doc.fiscal_verdict, doc.fiscal_flags,
      doc.supplier_vat_id, doc.invoice_number, doc.ai_discrepancies
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    WHERE link.managed_client_id = ? AND link.status = 'active'
  `).all(mcId);
  const byTransfer = new Map<string, Cover[]>();
  for (const row of rows) {
    getOrCreate(byTransfer, row.transfer_id, () => []).push({
      role: row.role,
      allocated: row.allocated_amount,
      total: row.total,
      verdict: verdictOfRow(row, row.fiscal_flags),
      failed: row.verify_status === 'failed' || overAllocated.has(row.invoice_id),
      hasHighDiscrepancy: records(parseJson(row.ai_discrepancies)).some(({ severity }) => severity === 'high'),
    });
  }
  return byTransfer;
}

/** Decides every transaction of one bank, writes those that came out differently and answers how many they were. */
export function recomputeCompliance(mcId: number): number {
  const own = buildOwnFundsCtx(mcId);
  const covers = loadActiveLinks(mcId);
  const ownBankTransfers = crossBankOwnTransfers(mcId);
  const rows = sql<JudgedRow & { rowid: number }>(`
    SELECT rowid AS rowid, transfer_id, amount, direction, wallet_kind, category, category_source, data,
      compliance_status, compliance_detail
    FROM bank_transactions WHERE managed_client_id = ? AND compliance_source IS NOT 'manual'
  `);

  const changes: [status: ComplianceStatus, detail: string, rowid: number][] = [];
  for (const row of rows.iterate(mcId)) {
    const facts: Case = {
      row,
      txn: parseStoredOrNull(row.data),
      covers: covers.get(row.transfer_id) ?? [],
      isOwnBankTransfer: ownBankTransfers.has(txnKey(mcId, row.transfer_id)),
    };
    const { status, detail } = decide(facts, own);
    const json = JSON.stringify(detail);
    if (status !== row.compliance_status || json !== row.compliance_detail) changes.push([status, json, row.rowid]);
  }

  const store = sql(`
    UPDATE bank_transactions
    SET compliance_computed_at = ?, compliance_source = 'auto', compliance_status = ?, compliance_detail = ?
    WHERE rowid = ?
  `);
  const at = databaseNow();
  transaction(() => {
    for (const change of changes) store.run(at, ...change);
  });
  // Whoever recomputes first has to say so: a scheduled run after it finds nothing left to report.
  if (changes.length > 0) emit('complianceChanged', mcId);
  return changes.length;
}

function recomputeCompany(primaryId: number): void {
  timers().delete(primaryId);
  for (const mcId of entityMcIds(primaryId)) {
    try {
      recomputeCompliance(mcId);
    } catch (error) {
      log.error('[compliance] recompute failed', error);
    }
  }
}

/** Recomputes the whole company once the requests for it have paused. */
export function scheduleComplianceRecompute(mcId: number): void {
  const primaryId = primaryOf(mcId);
  timers().get(primaryId)?.();
  const timer = backgroundAfter(RECOMPUTE_DELAY_MS, '[compliance] recompute', () => recomputeCompany(primaryId));
  timers().set(primaryId, timer);
}

/** Sets a status by hand or, without one, hands the transaction back to the rules. */
export function setComplianceOverride(
  mcId: number,
  transferId: string,
  status: ComplianceStatus | null,
): TxnCompliance {
  const oneRow = 'managed_client_id = ? AND transfer_id = ?';
  if (status) {
    sql(`
      UPDATE bank_transactions SET compliance_status = ?, compliance_source = 'manual',
        compliance_detail = '{"rule":"manual"}', compliance_computed_at = CURRENT_TIMESTAMP
      WHERE ${oneRow}
    `).run(status, mcId, transferId);
  } else {
    sql(`UPDATE bank_transactions SET compliance_source = NULL WHERE ${oneRow}`).run(mcId, transferId);
    recomputeCompliance(mcId);
  }
  emit('complianceChanged', mcId);
  return getTxnCompliance(mcId, transferId);
}
