/** Works through the transfers that the bank has still to be asked about, a batch at a time. */
import { type CoreEvents, emit } from '#bridge/events';
import { sql } from '#core/store/db';
import { clamp } from '#shared/values';
import { fetchTransferDocuments, type Interruption, type TransferFetch } from './fetch';

const MAX_ERRORS_IN_A_ROW = 3;

const PROBE = `SELECT 1 FROM bank_attachment_probes AS probe
  WHERE probe.managed_client_id = txn.managed_client_id AND probe.transfer_id = txn.transfer_id`;
const IS_RECENT = "probe.probed_at > datetime(CURRENT_TIMESTAMP, '-14 days')";

/** Never asked, or found empty a while ago and young enough for someone to attach a file still. */
const DUE = `NOT EXISTS (${PROBE}
  AND (probe.count > 0 OR ${IS_RECENT} OR txn.date < date(CURRENT_TIMESTAMP, '-60 days')))`;

const UNDOCUMENTED = `wallet_kind = 'account' AND direction = 'out' AND NOT EXISTS (${PROBE} AND ${IS_RECENT})
  AND NOT EXISTS (
    SELECT 1 FROM document_links AS link
    WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id AND link.status = 'active'
  )`;

export interface Sweep extends Interruption {
  probed: number;
  withDocs: number;
  linked: number;
  remaining: number;
}

function countWhere(condition: string, mcId: number): number {
  const query = `SELECT count(*) FROM bank_transactions AS txn WHERE managed_client_id = ? AND ${condition}`;
  return sql<number>(query).pluck().get(mcId) ?? 0;
}

function newestWhere(condition: string, mcId: number, limit: number): string[] {
  const query = `SELECT transfer_id FROM bank_transactions AS txn WHERE managed_client_id = ? AND ${condition}
    ORDER BY date DESC, time DESC LIMIT ?`;
  return sql<string>(query).pluck().all(mcId, Math.trunc(limit));
}

export function pendingBankSweepCount(mcId: number): number {
  return countWhere(DUE, mcId);
}

export function undocumentedTransferCount(mcId: number): number {
  return countWhere(UNDOCUMENTED, mcId);
}

function newSweep(): Sweep {
  return { probed: 0, withDocs: 0, linked: 0, remaining: 0, sessionDead: false };
}

function count(sweep: Sweep, fetched: TransferFetch): void {
  sweep.probed++;
  if (fetched.attachments > 0) sweep.withDocs++;
  sweep.linked += fetched.linked;
}

export async function sweepBankDocuments(mcId: number, max = 25): Promise<Sweep> {
  const transferIds = newestWhere(DUE, mcId, clamp(max, 1, 100));
  const sweep = newSweep();
  let index = 0;
  let errorsInARow = 0;
  function tell(phase: CoreEvents['bankSweepProgress'][0]['phase'], transferId: string | null): void {
    const { withDocs, linked } = sweep;
    const total = transferIds.length;
    emit('bankSweepProgress', { managedClientId: mcId, index, total, transferId, withDocs, linked, phase });
  }

  for (const transferId of transferIds) {
    index++;
    tell('asking', transferId);
    const fetched = await fetchTransferDocuments(mcId, transferId);
    errorsInARow = fetched.error ? errorsInARow + 1 : 0;
    if (fetched.sessionDead) sweep.sessionDead = true;
    else if (fetched.stopped)
      Object.assign(sweep, { stopped: true, error: fetched.error ?? 'the bank asked Tolvik to stop' });
    else if (errorsInARow >= MAX_ERRORS_IN_A_ROW) sweep.error = fetched.error;
    if (sweep.sessionDead || sweep.error) break;
    if (fetched.error) continue;
    count(sweep, fetched);
    tell(fetched.attachments > 0 ? 'found' : 'empty', transferId);
  }
  sweep.remaining = pendingBankSweepCount(mcId);
  tell('batch-done', null);
  return sweep;
}

/** Asks only about outgoing account payments that have no document. */
export async function fetchDocumentsForUndocumented(mcId: number, max = 20): Promise<Sweep> {
  const sweep = newSweep();
  for (const transferId of newestWhere(UNDOCUMENTED, mcId, clamp(max, 1, 50))) {
    const fetched = await fetchTransferDocuments(mcId, transferId);
    if (fetched.sessionDead) sweep.sessionDead = true;
    if (fetched.stopped) sweep.stopped = true;
    if (sweep.sessionDead || sweep.stopped) break;
    count(sweep, fetched);
  }
  return { ...sweep, remaining: undocumentedTransferCount(mcId) };
}
