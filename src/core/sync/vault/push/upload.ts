/**
 * Uploads what the service lacks of a version. A manifest names a file only once the service holds it. Over a yacht's line one can
 * take an hour: the version, and what people typed, goes out without it, and the next one names it.
 */
import { readFile } from 'node:fs/promises';
import { leftToUploads } from '#core/archive/file-uploads';
import { background } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { VaultError } from '#core/network/vault/errors';
import type { Manifest } from '#core/network/vault/manifest';
import { isTransient } from '#core/network/vault/state';
import type { VaultTransport } from '#core/network/vault/transport';
import { primaryIdForUid } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights, withTimeout } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { unique } from '#shared/collections';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { BuiltFile, BuiltVersion } from '../build';
import { filesPerPass } from '../downloads';

export interface Upload {
  /** Ready to be committed. */
  manifest: Manifest;
  uploaded: { parts: number; files: number };
  /** Files of this device that another push would bring. */
  pending: number;
  /** Whether one is still on its way, or broke off, that only the vault carries, such as a contract's scan. */
  isCutOff: boolean;
}

/** The service will not take the file as it is. */
const REFUSED_FILE = [400, 413, 415, 422];

/** How long a version waits for its files. */
const FILES_MS = 10 * SECOND_MS;

interface SentFiles {
  sent: string[];
  hasFailed: boolean;
  /** More are on their way. */
  isLate: boolean;
}

const state = perRun(() => ({
  /** Until when a file is left alone that did not go up. Each try can take up a yacht's line for minutes. */
  postponed: new Map<string, number>(),
  /** By company. */
  sending: new SingleFlights<string, SentFiles>(),
}));

function isPostponed(sha256: string): boolean {
  return (state().postponed.get(sha256) ?? 0) > steadyNow();
}

/** Unlike a file that the service refuses, it is sent again. */
function isPutOff(sha256: string): boolean {
  return isPostponed(sha256) && state().postponed.get(sha256) !== Number.POSITIVE_INFINITY;
}

/** Null when the file has changed or gone since it was hashed. */
async function readUnchanged({ path, sha256 }: BuiltFile): Promise<Buffer | null> {
  const bytes = await readFile(path).catch(() => null);
  return bytes && sha256Hex(bytes) === sha256 ? bytes : null;
}

/** Answers how many. */
async function sendParts(transport: VaultTransport, { parts }: BuiltVersion, lacking: Set<string>): Promise<number> {
  let sent = 0;
  for (const { sha256, area, body } of parts) {
    if (!lacking.delete(sha256)) continue;
    await transport.put(sha256, 'part', area, body);
    sent += 1;
  }
  return sent;
}

/**
 * Leaves a file alone that did not go up, and answers whether the service refused it. A line that breaks on a large file may
 * well take the version, and what people typed goes with that. Any other failure is the push's own.
 */
function postpone(error: unknown, companyUid: string, sha256: string): boolean {
  const isRefused = error instanceof VaultError && REFUSED_FILE.includes(error.status);
  if (!isRefused && !isTransient(error)) throw error;
  log.warn(`[vault] ${companyUid}: file ${sha256.slice(0, 12)} not uploaded — ${errorText(error, 120)}`);
  state().postponed.set(sha256, isRefused ? Number.POSITIVE_INFINITY : steadyNow() + HOUR_MS);
  return isRefused;
}

/** One that is refused, or breaks off on its way, must not hold back the smaller files. Notes in `soFar` what it has done. */
async function sendFiles(transport: VaultTransport, companyUid: string, files: BuiltFile[], soFar: SentFiles) {
  for (const file of files.toSorted((left, right) => left.bytes - right.bytes)) {
    if (soFar.sent.length >= filesPerPass()) break;
    const bytes = isPostponed(file.sha256) ? null : await readUnchanged(file);
    if (!bytes) continue;
    try {
      await transport.put(file.sha256, 'file', file.area, bytes);
    } catch (error) {
      soFar.hasFailed = true;
      if (postpone(error, companyUid, file.sha256)) continue;
      break;
    }
    soFar.sent.push(file.sha256);
  }
  return soFar;
}

/** Those that take longer go on, and another push follows. */
function sendFirstFiles(transport: VaultTransport, companyUid: string, files: BuiltFile[]): Promise<SentFiles> {
  const soFar: SentFiles = { sent: [], hasFailed: false, isLate: false };
  const sending = state().sending.run(companyUid, () => sendFiles(transport, companyUid, files, soFar));
  return withTimeout(sending, FILES_MS, () => {
    background('[vault] files on their way up', async () => {
      await sending;
      const primaryId = primaryIdForUid(companyUid);
      if (primaryId !== null) signals().dataChanged(primaryId, 'documents');
    });
    return { ...soFar, isLate: true };
  });
}

export async function upload(transport: VaultTransport, built: BuiltVersion, draft: Manifest): Promise<Upload> {
  const digests = unique([...draft.parts, ...draft.files].map(({ sha256 }) => sha256));
  // Those of an earlier push may be up by the time that the service has answered, and would go up again.
  const isSending = state().sending.has(draft.company_uid);
  const lacking = new Set(await transport.have(digests));
  const parts = await sendParts(transport, built, lacking);
  const leftToLog = leftToUploads(draft.company_uid);
  const own = built.files.filter(({ sha256 }) => lacking.has(sha256) && !leftToLog.has(sha256));
  const { sent, hasFailed, isLate } = isSending
    ? { sent: [], hasFailed: false, isLate: true }
    : await sendFirstFiles(transport, draft.company_uid, own);
  for (const sha256 of sent) lacking.delete(sha256);

  const pending = new Set(built.files.map(({ sha256 }) => sha256)).intersection(lacking);
  const leftOut = draft.files
    .filter(({ sha256 }) => lacking.has(sha256))
    .map(({ area, sha256 }) => ({
      area,
      sha256,
      reason: pending.has(sha256) ? 'upload pending' : `not on this Mac or ${SERVICE_NAME}`,
    }));
  const files = draft.files.filter(({ sha256 }) => !lacking.has(sha256));
  const manifest = { ...draft, files, skipped: [...draft.skipped, ...leftOut] };
  const isWaiting = ({ sha256 }: BuiltFile) => pending.has(sha256) && (isLate || isPutOff(sha256));
  const due = [...pending].filter((sha256) => !isPostponed(sha256) && !leftToLog.has(sha256));
  const isInVain = hasFailed && sent.length === 0;
  return {
    manifest,
    uploaded: { parts, files: sent.length },
    pending: isLate || isInVain ? 0 : due.length,
    isCutOff: own.some(isWaiting),
  };
}
