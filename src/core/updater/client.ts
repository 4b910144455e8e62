/**
 * Reads the maker's download feed, fetches a release and starts its installer.
 *
 * Each edition and processor has a file `latest.json` with `version`, `url`, `size`, `sha256` (hexadecimal) and
 * `signature`: Ed25519, as base64url, over "<label>|<edition>|<channel>|<version>|<url>|<size>|<sha256>". The edition
 * and channel are signed so that a genuine release of one cannot be served as another's.
 */

import { createPublicKey, verify } from 'node:crypto';
import { chmodSync, createWriteStream, existsSync, readdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ensureDir, removePath, safeFileName, userDataPath } from '#core/base/files';
import { fromBase64url, sha256Hex } from '#core/base/hash';
import { host } from '#core/base/host';
import { jsonAnswer } from '#core/base/stray-page';
import { DOWNLOADS_URL } from '#shared/addresses';
import { sleepUnlessAborted, withAbortAfter } from '#shared/async';
import { DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { appFlavor } from '#shared/edition';
import { errorText, isOfDisk } from '#shared/errors';
import { LABELS } from '#shared/labels';
import { numberOr, record, text } from '#shared/values';
import { machine } from './machine';
import { compareVersions } from './versions';

const FEED_TIMEOUT_MS = 30 * SECOND_MS;
/** A yacht's satellite link can need hours. One that stalls is given up by `fetch` itself, after five minutes. */
const DOWNLOAD_TIMEOUT_MS = DAY_MS;
/** How long a download waits after its line has broken. */
const GO_ON_AFTER_MS = MINUTE_MS;
const PARTIAL_CONTENT = 206;
const UNFINISHED = 'updates-unfinished';
const OWNER_MAY_RUN = 0o700;
const NOT_THE_SIGNED_FILE = 'The downloaded update is not the file that Tolvik signed, so it was refused.';
const SENT_ONLY_WHOLE = 'The download broke off, and its server sends it only from the beginning.';

export interface Release {
  version: string;
  url: string;
  size: number;
  sha256: string;
}

export interface DownloadedUpdate extends Release {
  file: string;
}

export function feedUrl(): string {
  return `${DOWNLOADS_URL}/${appFlavor()}/${channel()}`;
}

/** The feed's release, its signature verified, when it is later than this version; otherwise null. */
export async function findRelease(): Promise<Release | null> {
  const feed = await withAbortAfter(FEED_TIMEOUT_MS, async (signal) => {
    const response = await get(`${feedUrl()}/latest.json`, signal);
    return record(jsonAnswer(response.status, await response.text()));
  });
  const release = {
    version: text(feed.version),
    url: text(feed.url),
    size: numberOr(feed.size, 0),
    sha256: text(feed.sha256),
  };
  if (!isSigned(release, text(feed.signature)))
    throw new Error('The update is not signed by Tolvik, so it was refused.');
  return compareVersions(release.version, host().app.version) > 0 ? release : null;
}

/**
 * Keeps the release only when it is the signed file. It then takes the place of the one that was fetched before. Nothing is
 * fetched twice: a download that ended early leaves what it has to the next.
 */
export async function downloadRelease(release: Release): Promise<DownloadedUpdate> {
  const name = safeFileName(basename(new URL(release.url).pathname), 'update');
  const finished = userDataPath('updates');
  const update = { ...release, file: join(finished, name) };
  if (isIntact(update)) return update;
  const folder = unfinishedFolder(release);
  const file = join(folder, name);
  try {
    await withAbortAfter(DOWNLOAD_TIMEOUT_MS, (signal) => fetchWhole(release, file, signal));
    if (!isIntact({ ...release, file })) throw new Error(NOT_THE_SIGNED_FILE);
  } catch (error) {
    const why = errorText(error);
    if ([NOT_THE_SIGNED_FILE, SENT_ONLY_WHOLE].includes(why) || isOfDisk(why)) discardUnfinished();
    throw error;
  }
  removePath(finished);
  renameSync(folder, finished);
  discardUnfinished();
  return update;
}

export function isDownloadUnfinished(): boolean {
  return existsSync(userDataPath(UNFINISHED));
}

export function discardUnfinished(): void {
  removePath(userDataPath(UNFINISHED));
}

/**
 * Hands the download to the system: on macOS an archive for the person to install from, elsewhere an installer.
 * The file has lain on disk since it was checked, so it is checked again. The caller ends the app.
 */
export function startInstaller(update: DownloadedUpdate, { relaunch }: { relaunch: boolean }): void {
  if (!isIntact(update)) throw new Error(NOT_THE_SIGNED_FILE);
  if (host().app.platform === 'darwin') {
    machine().start('/usr/bin/open', [update.file]);
    return;
  }
  chmodSync(update.file, OWNER_MAY_RUN);
  machine().start(update.file, relaunch ? ['--update', '--relaunch'] : ['--update']);
}

/** Whether the file on disk is the one that was signed. */
export function isIntact({ file, sha256 }: DownloadedUpdate): boolean {
  return existsSync(file) && sha256Hex(readFileSync(file)) === sha256;
}

function channel(): string {
  if (host().app.platform === 'win32') return 'win';
  return process.arch === 'arm64' ? 'arm64' : 'x64';
}

function isSigned({ version, url, size, sha256 }: Release, signature: string): boolean {
  const publicKey = process.env.TOLVIK_UPDATE_KEY;
  if (!publicKey) throw new Error('This build has no key to check updates with.');
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x: publicKey } });
  const message = [LABELS.updateFeed, appFlavor(), channel(), version, url, size, sha256].join('|');
  return verify(null, Buffer.from(message), key, fromBase64url(signature));
}

/** Of other releases nothing stays. */
function unfinishedFolder({ sha256 }: Release): string {
  const own = safeFileName(sha256);
  const folder = ensureDir(userDataPath(UNFINISHED));
  for (const name of readdirSync(folder)) if (name !== own) removePath(join(folder, name));
  return ensureDir(join(folder, own));
}

/** Over a yacht's line a download may break off many times, and each time goes on where it stopped. */
async function fetchWhole(release: Release, file: string, signal: AbortSignal): Promise<void> {
  for (;;) {
    try {
      return await fetchRest(release, file, signal);
    } catch (error) {
      // That is what `fetch` throws when the line breaks, before the answer or within it.
      if (!(error instanceof TypeError) || !(await sleepUnlessAborted(GO_ON_AFTER_MS, signal))) throw error;
    }
  }
}

async function fetchRest({ url, size }: Release, file: string, signal: AbortSignal): Promise<void> {
  const held = existsSync(file) ? statSync(file).size : 0;
  if (held >= size) return;
  const response = await get(url, signal, held > 0 ? { range: `bytes=${held}-` } : {});
  const isRest = response.status === PARTIAL_CONTENT;
  const pieces = atMost(isRest ? size - held : size, response);
  const written = pipeline(pieces, createWriteStream(file, { flags: isRest ? 'a' : 'w' }));
  await written.catch((error: unknown) => {
    // Each further try would cost the yacht's line the whole file again.
    throw held > 0 && !isRest && error instanceof TypeError ? new Error(SENT_ONLY_WHOLE) : error;
  });
}

async function get(url: string, signal: AbortSignal, headers: Record<string, string> = {}): Promise<Response> {
  const response = await fetch(url, { signal, headers });
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`The download server answered with status ${response.status}.`);
}

/** Stops a server that sends more than was signed before it fills the disk. */
async function* atMost(size: number, response: Response): AsyncGenerator<Uint8Array> {
  let received = 0;
  for await (const piece of response.body ?? []) {
    received += piece.length;
    if (received > size) throw new Error(NOT_THE_SIGNED_FILE);
    yield piece;
  }
}
