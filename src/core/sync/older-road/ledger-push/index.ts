/** Sends a bank connection's ledger to the network service, from whose copy other devices pull it. */

import { emit } from '#bridge/events';
import { schedulePublishDebounced } from '#core/archive/owner-view/publish';
import { fetchRealBalances, lastKnownBalances } from '#core/bank/balances';
import { supportEmail } from '#core/bank/ownership/banking';
import { markForRecheck } from '#core/bank/ownership/check';
import {
  ownershipRefusal,
  pushEvidence,
  pushStopKind,
  pushStopSentence,
  refusedPushSentence,
  stopBankPush,
} from '#core/bank/ownership/standing';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { denyReason, personModeFor } from '#core/identity/access';
import { legacyKeysAllowed, SIGN_IN_TO_SHARE } from '#core/identity/one-sign-in';
import { kick } from '#core/ledger/counterparties/resolve';
import { countStored } from '#core/ledger/transaction-lists';
import { snapshotWallets } from '#core/ledger/wallets';
import { getToken, recordState, type SentCounts } from '#core/network/endpoint';
import { employeesForSync } from '#core/payroll/employees';
import { type DedupeReport, resolveDuplicateLinks } from '#core/reconcile/duplicate-links';
import { adoptConnectionUid, connectionDescriptor } from '#core/store/companies/connections';
import { orElse } from '#core/store/guarded';
import * as managed from '#core/store/managed-clients';
import { recomputeClaimable } from '#core/vat/assess';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { record } from '#shared/values';
import { assembleSnapshot } from '../snapshot';
import { markNetworkMergesSent, pendingNetworkMerges } from '../snapshot/merges';
import type { ReconcileSnapshot } from '../snapshot/records';
import { cutIntoChunks, type SnapshotChunk } from './chunks';
import { BankPushRefused, postChunk } from './post';

export const NEEDS_UID = 'Set this account’s Tolvik UID first (Edit account).';
const NOTHING_SENT: SentCounts = { bankAccounts: 0, transactions: 0, expenses: 0 };

export interface ReconcileRunOptions {
  /** Settle duplicate links before the snapshot reads them. On unless it is false. */
  applyDedupe?: boolean;
  /** Ask the service to drop what the snapshot no longer holds. */
  fullMirror?: boolean;
  /** Do not ask the bank for balances, and keep the progress quiet. */
  background?: boolean;
}

/**
 * `ok` can be true with nothing sent, when there was nothing to send. `warning` comes only with a
 * successful run.
 */
export interface ReconcileRunResult {
  ok: boolean;
  dedupe: DedupeReport;
  sent: SentCounts;
  chunks: number;
  warning?: string;
  error?: string;
}

interface Run extends Required<ReconcileRunOptions> {
  client: ManagedClient;
  uid: string;
  asPerson: boolean;
}

type Phase = 'dedupe' | 'assembling' | 'uploading' | 'done' | 'error';

/**
 * Ids of the clients with a push under way. runReconcileSync adds an id before the push and
 * removes it when the push settles.
 */
const inFlight = perRun(() => new Set<number>());

function companyLabel(client: ManagedClient): string {
  // A legal name of nothing but spaces falls back to the label too.
  return client.legal_name?.trim() || client.label;
}

function blankDedupe(managedClientId: number): DedupeReport {
  return { managedClientId, contestedTransfers: 0, invoicesUnlinked: 0, actions: [] };
}

function nothingSent(mcId: number, error?: string): ReconcileRunResult {
  // Without an error this is a success that had nothing to send; with one it is a failure.
  return { ok: error === undefined, dedupe: blankDedupe(mcId), sent: NOTHING_SENT, chunks: 0, ...(error && { error }) };
}

function report(run: Run, phase: Phase, pct: number, message: string): void {
  // A background run stays quiet in every phase but the upload, and that includes its error.
  const silent = run.background && phase !== 'uploading';
  emit('syncReconcileProgress', { managedClientId: run.client.id, phase, pct, message, ...(silent && { silent }) });
}

/**
 * An ownership stop comes first because it holds in both modes. A signed-in person is then judged
 * by access alone and needs no ingest key; the token matters only for the older keys.
 */
function refusalOf(client: ManagedClient, asPerson: boolean): string | null {
  const stop = ownershipRefusal(client.id);
  if (stop) return refusedPushSentence(stop.refused, stop.code, companyLabel(client), supportEmail());
  if (asPerson) return denyReason(client.id, 'bank.hold');
  if (getToken()) return null;
  return legacyKeysAllowed() ? 'Set the Tolvik ingest key in Settings first.' : SIGN_IN_TO_SHARE;
}

/** A full mirror deletes at the service, so it is asked for only when one request holds a whole ledger. */
function mirrorsFully({ client, fullMirror, asPerson }: Run, snapshot: ReconcileSnapshot, chunks: number): boolean {
  if (!fullMirror) return false;
  // Only transactions and expenses count here. A snapshot with nothing but documents is still
  // empty for this purpose.
  const isEmpty = snapshot.transactions.length + snapshot.expenses.length === 0;
  // With 400 rows to a chunk, 401 transactions make two chunks, and neither holds the whole
  // ledger, so mirroring either would drop the other's rows. A person's push never mirrors, even
  // in one chunk.
  if (chunks === 1 && !isEmpty) return !asPerson;
  const why = isEmpty ? 'the snapshot is empty, and the service’s copy is never wiped' : `it takes ${chunks} chunks`;
  log.info(`[reconcileSync] mc=${client.id}: full mirror off for this run — ${why}`);
  return false;
}

/** Read for each chunk, because the answer to the one before may have renamed the connection. */
function connectionBlock(mcId: number): SnapshotChunk['connection'] {
  const descriptor = connectionDescriptor(mcId);
  return descriptor ? { ...descriptor, ...pushEvidence(mcId) } : undefined;
}

/** Answers the number of chunks. */
async function upload(run: Run, snapshot: ReconcileSnapshot): Promise<number> {
  const { id: mcId, label } = run.client;
  const chunks = cutIntoChunks(snapshot);
  const total = chunks.length;
  // Read once, and the same list is marked at the end, so a merge recorded during the upload is
  // not taken for sent.
  const merges = pendingNetworkMerges(mcId);
  const mergeEntries = merges
    .filter(({ from }) => from)
    .map(({ from, into, reason }) => ({ from_ref: from, into_ref: into, reason }));
  // Built once, so every chunk of a run carries the same snapshot time and the same mirror
  // decision.
  const heading = {
    schema: 'quendrill-reconcile-sync/v2',
    source: 'quendrill',
    tolvik_uid: run.uid,
    managed_client_label: label,
    snapshot_at: nowIso(),
    full_mirror: mirrorsFully(run, snapshot, total),
  } as const;

  let mergesAcknowledged = false;
  for (const [index, rows] of chunks.entries()) {
    const message = total > 1 ? `Uploading chunk ${index + 1}/${total}…` : 'Uploading snapshot…';
    // The upload fills the bar from 35 towards 95: three chunks report 35, 55 and 75.
    report(run, 'uploading', 35 + Math.round((60 * index) / total), message);
    const chunk: SnapshotChunk = {
      ...heading,
      connection: connectionBlock(mcId),
      chunk: { index, total },
      ...rows,
      employees: index === 0 ? orElse([], () => employeesForSync(mcId)) : [],
      document_merges: index === 0 ? mergeEntries : [],
    };
    // Chunks go strictly one at a time. If one throws, the rest are not sent, and those already
    // answered are not taken back.
    const answer = await postChunk(chunk, run.asPerson);
    // Must happen before the next turn of the loop, where connectionBlock reads the descriptor
    // again.
    adoptConnectionUid(mcId, record(answer.connection).connection_uid);
    // A service that does not know merges yet says nothing of them. Null counts as an answer.
    if (index === 0) mergesAcknowledged = typeof answer.document_merges === 'object';
  }
  // Reached only when every chunk was answered. A failure in a later chunk leaves the merges
  // pending for the next run, even though the first chunk carried them.
  if (mergesAcknowledged) markNetworkMergesSent(merges);
  return total;
}

/**
 * The order matters: links are settled, balances obtained and VAT claims recomputed before
 * assembleSnapshot runs. An error from the upload is left to runReconcileSync, which records it.
 */
async function push(run: Run): Promise<ReconcileRunResult> {
  const mcId = run.client.id;
  report(run, 'dedupe', 5, 'Resolving duplicate receipts…');
  const dedupe = resolveDuplicateLinks(mcId, { apply: run.applyDedupe });
  report(run, 'assembling', 18, run.background ? 'Reading cached balances…' : 'Fetching real balances…');
  const balances = run.background ? lastKnownBalances(mcId) : await fetchRealBalances(mcId);
  await attempt('[reconcileSync] VAT claims', () => recomputeClaimable(mcId));
  report(run, 'assembling', 28, 'Assembling snapshot…');
  const snapshot = assembleSnapshot(mcId, balances);
  const chunks = await upload(run, snapshot);

  const { bankAccounts, transactions, expenses, fallbackAccounts } = snapshot;
  const sent = { bankAccounts: bankAccounts.length, transactions: transactions.length, expenses: expenses.length };
  // Success is recorded only once the last chunk has been answered.
  recordState(mcId, true, sent, null);
  report(run, 'done', 100, 'Sync complete');
  // Neither follow-up is awaited, so the result does not wait for them.
  background('[reconcileSync] counterparties', () => kick(mcId));
  background('[reconcileSync] owner view', () => schedulePublishDebounced(mcId));
  const warning = `${fallbackAccounts} account(s) used a transaction-sum balance — connect the bank (the “Not live” pill) and re-sync for exact balances.`;
  return { ok: true, dedupe, sent, chunks, ...(fallbackAccounts > 0 && { warning }) };
}

/** Stops every later push of the bank, and answers the sentence that says why. */
function stopPushing({ client, uid }: Run, { code }: BankPushRefused): string {
  // The client is read again because an earlier chunk's answer may have changed the connection uid
  // since the run began.
  stopBankPush(client.id, code, { uid, conn: managed.get(client.id)?.connection_uid });
  const kind = pushStopKind(code);
  if (kind === 'unchecked') markForRecheck(client.id);
  const until = `the bank is signed in again${kind === 'review' ? ' or Tolvik confirms the holder' : ''}`;
  log.warn(
    `[reconcileSync] mc=${client.id}: the service refused the bank’s data (409 ${code}) — stopped until ${until}`,
  );
  return pushStopSentence(code, companyLabel(client), supportEmail());
}

/**
 * Checks come first, cheapest refusals before the push, and each of them returns without recording
 * a state or reporting progress. Once the push has started, a failure is turned into a result, not
 * thrown to the caller.
 */
export async function runReconcileSync(mcId: number, options: ReconcileRunOptions = {}): Promise<ReconcileRunResult> {
  const running = inFlight();
  // Nothing is awaited between this check and the add below, so two calls for one client can't
  // both get through.
  if (running.has(mcId)) return nothingSent(mcId, 'A sync is already running for this client');
  const client = managed.get(mcId);
  if (!client) return nothingSent(mcId, 'Unknown client');
  const uid = client.tolvik_uid?.trim();
  if (!uid) return nothingSent(mcId, NEEDS_UID);
  const asPerson = personModeFor(mcId);
  const refusal = refusalOf(client, asPerson);
  if (refusal) return nothingSent(mcId, refusal);
  // A person's bank with neither transactions nor wallets has nothing to share, which is a success
  // and not an error.
  if (asPerson && countStored(mcId) === 0 && !snapshotWallets(mcId)) return nothingSent(mcId);

  const { applyDedupe = true, fullMirror = false } = options;
  const run = { client, uid, asPerson, applyDedupe, fullMirror, background: options.background === true };
  running.add(mcId);
  try {
    // The await is needed here. With a bare return, the finally would free the client while the
    // push was still running, and the catch would miss its rejection.
    return await push(run);
  } catch (error) {
    // A refusal of the bank's data also blocks later pushes. Any other error only fails this run,
    // and the next may try again.
    const sentence = error instanceof BankPushRefused ? stopPushing(run, error) : errorText(error, 400);
    recordState(mcId, false, NOTHING_SENT, sentence);
    report(run, 'error', 100, sentence);
    return nothingSent(mcId, sentence);
  } finally {
    running.delete(mcId);
  }
}

/**
 * Makes the same report as the first step of a push, but with apply off.
 */
export function previewDedupe(mcId: number): DedupeReport {
  return resolveDuplicateLinks(mcId, { apply: false });
}
