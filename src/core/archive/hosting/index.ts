/** Publishes documents now, so that their QR links open. A failure is answered in words and kept with the document. */

import { readFileSync } from 'node:fs';
import { emit } from '#bridge/events';
import { background, backgroundAfter } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import {
  capabilityUrlFor,
  type DocHostStatus,
  ensureCapabilities,
  getDocHostStatus,
  hostStateOf,
} from '#core/documents/hosting';
import { type DocHostPatch, patchConfig, serveBase } from '#core/documents/hosting/config';
import { canUploadDirectly, uploadQueue } from '#core/documents/hosting/direct-upload';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { canAct, personModeFor } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { syncLogEnabled } from '#core/network/registry';
import { NOT_KEPT, notYet, once, type VaultContext, vaultCtx } from '#core/network/vault/state';
import type { HostFile } from '#core/network/vault/transport';
import { networkTransport } from '#core/network/vault/transport';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { companyUidOf } from '#core/store/managed-clients';
import { singleFlight } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isPresent } from '#shared/values';
import { pushPendingDocs } from '../file-uploads';
import { publishDocNow } from '../file-uploads/upload';
import { markHostFailed } from './marks';
import { askToHost, hostFailureWords, takeStatus, unpublishedDocuments } from './requests';
import {
  NO_COMPANY_UID,
  NO_DOCUMENT,
  NO_FILE_YET,
  NOT_ON_THIS_MAC,
  notPublished,
  PUBLISHED,
  type Publication,
} from './words';

/**
 * The most documents that one call of publishPendingNow takes up. Those beyond it keep uploaded =
 * 0 and are found by a later call.
 */
const BATCH_SIZE = 25;
/**
 * Gives documents that arrive close together time to share one flush.
 */
const FLUSH_DELAY_MS = 4 * SECOND_MS;
/** After one of these, the batch's other documents would fare no better. */
const ENDS_BATCH = /not accepting changes|could not be reached|next sync/;

/**
 * The single flight and the flag belong to one run of the core, so a new run starts with no flush
 * under way and none scheduled.
 */
const state = perRun(() => ({ flush: singleFlight(flush), isFlushScheduled: false }));

/**
 * Asks first whether the vault has the content and sends the bytes only when it is lacking, then
 * asks for the file to be served. The answer is undefined when the service says nothing of this
 * capability id.
 */
async function uploadAndHost(ctx: VaultContext, path: string, file: HostFile): Promise<string | undefined> {
  const transport = networkTransport(ctx.primaryId);
  const lacking = await transport.have([file.sha256]);
  if (lacking.includes(file.sha256)) {
    const bytes = readFileSync(path);
    // The digest was taken earlier, in publishThroughVault. The bytes read now must still match
    // it, or the vault would be given content under another file's hash.
    if (sha256Hex(bytes) !== file.sha256) throw new Error('the file changed while it was being read — try again');
    await transport.put(file.sha256, 'file', 'documents', bytes);
  }
  return (await askToHost(transport, [file])).get(file.capability_id);
}

/**
 * Turns each outcome into a Publication. A refusal by status is marked by takeStatus and a thrown
 * failure by the catch, so each failure is counted once in the document's attempts.
 */
async function publishInTurn(ctx: VaultContext, { id, file_path }: DocumentRow, file: HostFile): Promise<Publication> {
  let refusal: string | null;
  try {
    const status = await uploadAndHost(ctx, file_path, file);
    // Returns before any mark is made, so the stored status stays as it was. The words contain
    // "next sync", which also ends a batch.
    if (status === 'not_in_vault') return notPublished('pending', 'goes up with the next sync — a minute or two');
    refusal = takeStatus(id, file.sha256, status);
    if (refusal === null) log.info(`[vault] ${ctx.uid}: document ${id} published now for its QR`);
  } catch (error) {
    refusal = hostFailureWords(error);
    markHostFailed(id, refusal);
    log.warn(`[vault] ${ctx.uid}: document ${id} not published — ${refusal}`);
  }
  // Reached after success and after failure, since both changed the stored state. The early return
  // above changed nothing and so tells nobody.
  emit('docHostChanged');
  return refusal === null ? PUBLISHED : notPublished('failed', refusal);
}

/**
 * Goes through the conditions before any upload. Those that may change by themselves, such as the
 * role or the company's uid, answer pending and leave the row alone; a file that cannot be hashed
 * is marked as failed.
 */
async function publishThroughVault(document: DocumentRow, capabilityId: string): Promise<Publication> {
  const ctx = vaultCtx(document.managed_client_id, false);
  if (!ctx) return notPublished('pending', NO_COMPANY_UID);
  if (!canAct(ctx.primaryId, 'docs.add')) return notPublished('pending', 'Your role does not add documents');
  if (notYet(ctx.uid)) return notPublished('pending', NOT_KEPT);
  const hash = hashFile(document.file_path);
  if (!hash) {
    markHostFailed(document.id, NOT_ON_THIS_MAC);
    return notPublished('failed', NOT_ON_THIS_MAC);
  }
  const file = { sha256: hash.sha256, capability_id: capabilityId, mime: document.mime_type, name: document.file_name };
  return once(ctx.uid, () => publishInTurn(ctx, document, file));
}

async function publishWithCompanyKey(invoiceId: number): Promise<Publication> {
  // Without the older keys a flush can send nothing for this company, and may be the very call that waits for us.
  if (legacyKeysAllowed()) await flushDocHost();
  // The flush does not report on single documents, so the result is read back from this document's
  // stored state.
  const { status, error } = hostStateOf(invoiceId);
  return { ok: status === 'uploaded', status, error };
}

/**
 * Picks one of three routes: the sync log when it is on, the company's key when there is no person
 * mode for the company, and otherwise the vault.
 */
export async function publishDocumentNow(invoiceId: number): Promise<Publication> {
  const mcId = documentRow(invoiceId)?.managed_client_id;
  if (mcId === undefined) return notPublished('none', NO_DOCUMENT);
  // Must come before the row is read again below, since this call can give the document the
  // capability id that the second read looks for.
  ensureCapabilities(mcId);
  if (syncLogEnabled()) return publishDocNow(invoiceId);

  const document = documentRow(invoiceId);
  if (!document?.capability_id) return notPublished('none', NO_FILE_YET);
  if (!personModeFor(primaryOf(mcId))) return publishWithCompanyKey(invoiceId);
  return publishThroughVault(document, document.capability_id);
}

/** Of one company, or of all. */
export async function publishPendingNow(mcId: number | null = null): Promise<{ published: number; failed: number }> {
  if (syncLogEnabled()) {
    const { sent, failed } = await pushPendingDocs(mcId === null ? null : companyUidOf(mcId));
    return { published: sent, failed };
  }
  const counts = { published: 0, failed: 0 };
  // Documents go one after another, so that the words of one can stop the rest. Failed ones still
  // have uploaded = 0 and come up again in later calls.
  for (const { id } of unpublishedDocuments(mcId === null ? null : entityMcIds(mcId), BATCH_SIZE)) {
    const { ok, status, error } = await publishDocumentNow(id);
    if (ok) counts.published += 1;
    else if (status === 'failed') counts.failed += 1;
    // Tests pending answers as well as failures. STORAGE_FULL matches by "not accepting changes",
    // while "the file is not on this Mac" does not match, so one missing file does not hold up the
    // others. A pending document is in neither count.
    if (ENDS_BATCH.test(error ?? '')) break;
  }
  return counts;
}

/**
 * Without the older keys it publishes one by one through publishPendingNow; with them it works off
 * the direct upload queue and reports a change only when something was sent.
 */
async function flush(): Promise<void> {
  ensureCapabilities();
  if (!legacyKeysAllowed()) {
    // The failure is logged and goes no further, so callers who share this run do not get a
    // rejection from it.
    await publishPendingNow().catch((error: unknown) => log.warn(`[docHost] publish now — ${errorText(error, 120)}`));
    return;
  }
  if (canUploadDirectly() && (await uploadQueue()) > 0) emit('docHostChanged');
}

/** Publishes what waits. A call while that runs shares the run. */
export function flushDocHost(): Promise<void> {
  return state().flush();
}

/** Has new documents published soon. It never fails its caller. */
export function scheduleDocHostFlush(): void {
  // With the sync log on nothing is uploaded from here: the documents get their capability ids,
  // and the signal tells the listeners that files wait.
  if (syncLogEnabled()) {
    background('[docHost] hand-over', () => {
      ensureCapabilities();
      signals().filesWaiting();
    });
  } else if (!state().isFlushScheduled) {
    state().isFlushScheduled = true;
    backgroundAfter(FLUSH_DELAY_MS, '[docHost] flush', () => {
      // Cleared before the flush starts, so that a call made while it runs can schedule another
      // one, for documents that this run may have missed.
      state().isFlushScheduled = false;
      return flushDocHost();
    });
  }
}

/** A new serve base moves every link; the capability ids never change. */
export function setDocHostConfig(patch: DocHostPatch): DocHostStatus {
  patchConfig(patch);
  if (isPresent(patch.serveBase)) {
    // patchConfig has already run, so serveBase() gives the new base. The prefix is built once and
    // SQL adds each row's own id, which works because the id ends the address.
    const prefix = capabilityUrlFor(serveBase(), '');
    sql('UPDATE parsed_invoices SET capability_url = ? || capability_id WHERE capability_id IS NOT NULL').run(prefix);
  }
  // Runs in the background, so the status below is returned without waiting for uploads.
  background('[docHost] flush', flushDocHost);
  return getDocHostStatus();
}
