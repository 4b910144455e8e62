/**
 * Publishes a company's owner view to the encrypted store, under its sync passphrase. This is the way of the older
 * keys; with a sign-in the view travels in the vault.
 */
import { type CoreEvents, emit } from '#bridge/events';
import { attempt, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { canAct, personModeFor } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import {
  deriveKey,
  deriveSigningKeyFromKey,
  encryptJsonWithKey,
  locator,
  passphraseSigner,
  type SigningKey,
} from '#core/network/keys';
import { primaryOf } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { type Cancel, nowIso } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { getEncBlob, putBlob, putBlobRecovering } from '../../encrypted-store';
import {
  companyPassphrase,
  setLanternwickPassphrase,
  setRotation,
  stagedRotation,
} from '../../encrypted-store/passphrases';
import { openEnvelope, uploadIndexLocator } from '../format';
import { buildLanternwickSnapshot, type LanternwickSnapshot } from '../snapshot';
import { collectLanternwickDocuments } from '../snapshot/files';
import { pollLanternwickUploads } from '../uploads';
import { type DocumentCounts, publishDocuments } from './documents';
import { recordPublished, recordPublishFailure } from './state';

const PUBLISH_DEBOUNCE_MS = MINUTE_MS;

const REFUSALS = {
  unknown: 'Unknown managed client',
  noUid: 'Set the Tolvik UID for this client first',
  inVault: 'The owner’s view travels in the Tolvik vault with your sign-in — there is no passphrase to publish with.',
  role: 'Your role does not publish the Lanternwick view for this company.',
  noPassphrase: 'Set a passphrase for this client first',
  running: 'A publish for this client is already running',
};

export interface PublishOptions {
  /** Used, and kept as the company's. */
  passphrase?: string | null;
  /** Keeps the run out of the activity centre. By default a run is silent unless it asks the bank. */
  silent?: boolean;
  /** Reads balances, profile and funding details from the bank. */
  liveRefresh?: boolean;
}

export type PublishResult =
  | { ok: true; locator: string; bytes: number; counts: LanternwickSnapshot['counts'] & DocumentCounts }
  /** A refusal before the run has no `locator`. */
  | { ok: false; error: string; locator?: string };

interface Run {
  companyId: number;
  uid: string;
  passphrase: string;
  silent: boolean;
  liveRefresh: boolean;
}

type Phase = CoreEvents['lanternwickPublishProgress'][0]['phase'];

const state = perRun(() => ({ inFlight: new Set<number>(), timers: new Map<number, Cancel>() }));

function emitPublish({ companyId, silent }: Run, phase: Phase, pct: number, message: string): void {
  emit('lanternwickPublishProgress', { managedClientId: companyId, phase, pct, message, silent });
}

function roleMayPublish(companyId: number): boolean {
  return !personModeFor(companyId) || canAct(companyId, 'bank.hold');
}

/** Hands the upload index to the new key, emptied: what it listed was sealed under the old one. Answers whether it did. */
async function rotateUploadIndex(
  uid: string,
  key: Buffer,
  signer: SigningKey,
  oldSigner: SigningKey,
): Promise<boolean> {
  const place = uploadIndexLocator(uid);
  // An earlier run has moved it, and the owner may have listed new uploads since.
  if (openEnvelope(key, await getEncBlob(place))) return true;
  const emptied = { v: 1, kind: 'upload-index', tolvikUid: uid, updatedAt: nowIso(), uploads: [] };
  try {
    await putBlob(place, encryptJsonWithKey(key, emptied), signer, oldSigner);
    return true;
  } catch (error) {
    log.warn('[lanternwickPublish] upload-index rotation failed (will retry next publish):', error);
    return false;
  }
}

async function publish(run: Run): Promise<PublishResult> {
  const { companyId, uid, passphrase, liveRefresh } = run;
  await attempt('[lanternwickPublish] polling the uploads', () => pollLanternwickUploads(companyId));
  emitPublish(run, 'snapshot', 5, 'Building snapshot…');
  const key = deriveKey(uid, passphrase);
  const signer = deriveSigningKeyFromKey(key);
  const previous = stagedRotation(companyId);
  const staged = previous && previous !== passphrase ? passphraseSigner(uid, previous) : undefined;

  const files = await collectLanternwickDocuments(companyId, uid);
  const snapshot = await buildLanternwickSnapshot(companyId, nowIso(), files, { liveRefresh });
  const envelope = encryptJsonWithKey(key, snapshot);
  const place = locator(uid);
  const oldSigner = await putBlobRecovering(companyId, uid, place, envelope, signer, staged);

  emitPublish(run, 'documents', 40, 'Uploading documents…');
  const sent = await publishDocuments(companyId, key, files, signer, oldSigner, (index, total) =>
    emitPublish(run, 'documents', Math.round(40 + (55 * index) / total), `Uploading documents… ${index}/${total}`),
  );
  const indexMoved = oldSigner && (await rotateUploadIndex(uid, key, signer, oldSigner));
  // The locator of a document that failed is still the old key's, so its next try needs that key again.
  if (indexMoved && sent.docsFailed === 0) setRotation(companyId, null);

  const bytes = JSON.stringify(envelope).length;
  recordPublished(companyId, place, bytes);
  emitPublish(run, 'done', 100, 'Mirrored to server');
  return { ok: true, locator: place, bytes, counts: { ...snapshot.counts, ...sent } };
}

async function runOnce(run: Run): Promise<PublishResult> {
  const { inFlight } = state();
  if (inFlight.has(run.companyId)) return { ok: false, error: REFUSALS.running };
  inFlight.add(run.companyId);
  try {
    return await publish(run);
  } catch (failure) {
    const error = errorText(failure);
    emitPublish(run, 'error', 100, error);
    recordPublishFailure(run.companyId, locator(run.uid), error);
    return { ok: false, error, locator: locator(run.uid) };
  } finally {
    inFlight.delete(run.companyId);
  }
}

/** `mcId` is any of the company's banks. */
export async function publishLanternwickSnapshot(mcId: number, options: PublishOptions = {}): Promise<PublishResult> {
  const companyId = primaryOf(mcId);
  const client = managed.get(companyId);
  if (!client) return { ok: false, error: REFUSALS.unknown };
  const uid = client.tolvik_uid?.trim();
  if (!uid) return { ok: false, error: REFUSALS.noUid };
  if (!legacyKeysAllowed()) return { ok: false, error: REFUSALS.inVault };
  if (!roleMayPublish(companyId)) return { ok: false, error: REFUSALS.role };
  const passphrase = options.passphrase ?? companyPassphrase(companyId);
  if (!passphrase) return { ok: false, error: REFUSALS.noPassphrase };
  if (options.passphrase) setLanternwickPassphrase(companyId, passphrase);
  const { liveRefresh = false, silent = !liveRefresh } = options;
  return runOnce({ companyId, uid, passphrase, silent, liveRefresh });
}

/** Publishes silently once the company's changes have paused. */
export function schedulePublishDebounced(mcId: number): void {
  const companyId = primaryOf(mcId);
  if (!companyPassphrase(companyId) || !roleMayPublish(companyId)) return;
  const { timers, inFlight } = state();
  timers.get(companyId)?.();
  const timer = backgroundAfter(PUBLISH_DEBOUNCE_MS, '[lanternwickPublish] scheduled publish', () => {
    timers.delete(companyId);
    return inFlight.has(companyId) ? schedulePublishDebounced(companyId) : publishLanternwickSnapshot(companyId);
  });
  timers.set(companyId, timer);
}
