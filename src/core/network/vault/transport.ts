/** The client of the service's vault routes. Requests are paced over the whole app and tried again when it is busy. */

import { isSha, sha256Hex } from '#core/base/hash';
import { inThisRun, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { jsonAnswer, refuseWebPage } from '#core/base/stray-page';
import { personModeFor } from '#core/identity/access';
import { withAbortAfter } from '#shared/async';
import { now, sleep, steadyNow } from '#shared/clock';
import { chunk } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { joinPresent } from '#shared/text';
import {
  clamp,
  type JsonRecord,
  numberOr,
  parseJson,
  record,
  recordOrNull,
  records,
  text,
  textOrNull,
  texts,
} from '#shared/values';
import { innerCode, observePersonResponse, observeServerTime } from '../answers';
import { ensureKeyRegistered, signedHeaders, uidOf } from '../company-calls';
import { companyUrl } from '../endpoint';
import { isCredentialGap } from '../errors';
import { readWatched, watchedBody } from '../slow-lines';
import { BrokenOff, DamagedBlob, isNotFound, VaultError } from './errors';
import { type Manifest, readManifest, type StoredManifest } from './manifest';

export const TRANSIENT: ReadonlySet<number> = new Set([429, 502, 503, 504]);
/** Counted from when something last moved. */
const TIMEOUT_MS = 2 * MINUTE_MS;
const RETRY_WAITS_MS = [4, 12, 30].map((seconds) => seconds * SECOND_MS);
const LONGEST_WAIT_MS = MINUTE_MS;
const MIN_GAP_MS = 1500;
const HASHES_PER_REQUEST = 2000;
const STORED = [200, 201];

/** What one answer with many blobs should come to: a line that breaks has to bring all of it again, and other requests wait. */
const MOST_BLOBS = 40;
const BATCH_BYTES = 64 * 1024 * 1024;
const BATCH_MS = 10 * SECOND_MS;
const LINE_FEED = 10;

export interface Latest {
  /** Null while the company has no version. */
  version: { version_id: string; created_at: string | null } | null;
  manifest: StoredManifest | null;
  limits: JsonRecord;
  /** The areas that this person may read and write. */
  access?: { read: string[]; write: string[] };
}

export type CommitResult =
  | { ok: true; version_id: string; carried: string[]; view_kept: boolean; unchanged: boolean }
  | { ok: false; status: number; code: number | null; latest: string | null; missing: string[]; error: string };

/** A hash that is in neither is to be asked for again. */
export interface FetchedBlobs {
  got: Map<string, Buffer>;
  missing: Set<string>;
}

export interface HostFile {
  sha256: string;
  capability_id: string;
  mime: string | null;
  name: string | null;
}

export interface HostResult {
  capability_id: string;
  /** "hosted" and "already" mean that the document is served. */
  status: string;
}

export interface VaultTransport {
  latest(): Promise<Latest>;
  /** Answers the hashes that the service lacks. */
  have(hashes: readonly string[]): Promise<string[]>;
  put(sha: string, kind: 'part' | 'file', area: string, bytes: Uint8Array): Promise<void>;
  /** A refusal is answered, not thrown. */
  commit(manifest: Manifest): Promise<CommitResult>;
  get(sha: string): Promise<Buffer>;
  /** Asks for as many of them as the line and their size allow. Throws `BrokenOff` when not even one came. */
  getMany(shas: readonly string[]): Promise<FetchedBlobs>;
  host(files: readonly HostFile[]): Promise<HostResult[]>;
}

interface VaultRequest {
  method: 'GET' | 'POST' | 'PUT';
  /** What follows "vault/". Without the query it is also the label that a company key signs. */
  path: string;
  query?: Record<string, string>;
  /** A text is JSON. */
  body?: string | Uint8Array;
  /** The caller asks for less when the answer does not come whole. */
  isDivisible?: boolean;
}

interface VaultAnswer {
  status: number;
  bytes: Buffer;
  json: JsonRecord | null;
  retryAfterMs: number | null;
}

const pacing = perRun(() => ({ turns: Promise.resolve(), lastStart: -Infinity, gapMs: MIN_GAP_MS }));
const batches = perRun(() => ({ blobs: MOST_BLOBS }));

/** For the last requests before a person leaves, which would not be done in time with the usual gap between them. */
export async function withoutPacing(work: () => Promise<void>): Promise<void> {
  pacing().gapMs = 0;
  try {
    await work();
  } finally {
    pacing().gapMs = MIN_GAP_MS;
  }
}

function waitForTurn(): Promise<void> {
  const pace = pacing();
  pace.turns = pace.turns.then(async () => {
    // Never longer than the gap itself, also when the computer's clock was set back.
    const wait = Math.min(pace.lastStart + pace.gapMs - now(), pace.gapMs);
    if (wait > 0) await sleep(wait);
    pace.lastStart = now();
  });
  return pace.turns;
}

async function readAnswer(response: Response, moved: () => void): Promise<VaultAnswer> {
  const bytes = await readWatched(response, moved);
  refuseWebPage(response, bytes);
  const isJson = response.headers.get('content-type')?.includes('json');
  const retryAfter = numberOr(response.headers.get('retry-after'), 0);
  return {
    status: response.status,
    bytes,
    json: isJson ? recordOrNull(parseJson(bytes.toString())) : null,
    retryAfterMs: retryAfter > 0 ? retryAfter * SECOND_MS : null,
  };
}

async function sendOnce(mcId: number, uid: string, request: VaultRequest): Promise<VaultAnswer> {
  const { method, path, query, body = '' } = request;
  await waitForTurn();
  await ensureKeyRegistered(mcId, uid);
  const url = companyUrl(uid, `vault/${path}${query ? `?${new URLSearchParams(query)}` : ''}`);
  const asPerson = personModeFor(mcId);
  const headers = new Headers(signedHeaders(mcId, uid, method, `vault/${path}`, body, { url }));
  headers.set('content-type', typeof body === 'string' ? 'application/json' : 'application/octet-stream');
  if (method === 'GET') headers.set('accept', 'application/octet-stream, application/json');

  const exchange = withAbortAfter(TIMEOUT_MS, async (signal, moved) => {
    const sent = method === 'GET' ? null : watchedBody(Buffer.from(body), moved);
    const response = await fetch(url, { method, headers, signal, body: sent });
    observeServerTime(response);
    return readAnswer(response, moved);
  });
  const answer = await inThisRun(exchange);
  if (asPerson && answer.json) observePersonResponse(answer.status, answer.json, url, headers);
  return answer;
}

async function call(mcId: number, uid: string, request: VaultRequest): Promise<VaultAnswer> {
  for (const wait of RETRY_WAITS_MS) {
    const answer = await sendOnce(mcId, uid, request).catch((error: unknown) => {
      // No wait signs the person in.
      if (isCredentialGap(error) || request.isDivisible) throw error;
      return null;
    });
    if (answer && !TRANSIENT.has(answer.status)) return answer;
    await sleep(Math.min(answer?.retryAfterMs ?? wait, LONGEST_WAIT_MS));
  }
  return sendOnce(mcId, uid, request);
}

/** Throws for a success that is not JSON, which would otherwise say that there is no version, or that ours was taken. */
function dataOf({ status, bytes, json }: VaultAnswer): JsonRecord {
  const body = json ?? record(jsonAnswer(status, bytes.toString()));
  return record(body.data ?? body);
}

function fail(mcId: number, label: string, { status, json }: VaultAnswer): never {
  const code = innerCode(json);
  const message = text(json?.message) || text(record(json?.error).message);
  const details = `${code === null ? '' : ` code ${code}`}${message && ` — ${message.slice(0, 120)}`}`;
  log.warn(`[vault] mc=${mcId}: ${label} answered HTTP ${status}${details}`);
  throw new VaultError(joinPresent([`${label}: HTTP ${status}`, message], ' '), status, code);
}

function readLatest(data: JsonRecord): Latest {
  const version = recordOrNull(data.version);
  const manifest = recordOrNull(data.manifest);
  const access = recordOrNull(data.access);
  return {
    version: version && { version_id: text(version.version_id), created_at: textOrNull(version.created_at) },
    manifest: manifest && readManifest(manifest),
    limits: record(data.limits),
    ...(access && { access: { read: texts(access.read), write: texts(access.write) } }),
  };
}

function readCommit(answer: VaultAnswer, manifest: Manifest): CommitResult {
  const { status, json } = answer;
  const data = dataOf(answer);
  if (STORED.includes(status)) {
    return {
      ok: true,
      version_id: text(data.version_id) || manifest.version_id,
      carried: texts(data.carried),
      view_kept: data.view_kept === true,
      unchanged: data.unchanged === true,
    };
  }
  const inner = record(record(json?.error).innererror);
  return {
    ok: false,
    status,
    code: innerCode(json),
    latest: textOrNull(inner.latest_version_id ?? data.latest_version_id),
    missing: texts(inner.missing ?? data.missing),
    error: `vault commit: HTTP ${status}`,
  };
}

/** A batch is a run of records: the line "<sha> <length> <status>", then that many bytes. */
function readBatch(stream: Buffer): FetchedBlobs {
  const blobs: FetchedBlobs = { got: new Map(), missing: new Set() };
  let position = 0;
  for (let end = stream.indexOf(LINE_FEED); end >= 0; end = stream.indexOf(LINE_FEED, position)) {
    const [sha, length = '', status] = stream.toString('ascii', position, end).split(' ');
    if (!isSha(sha) || !/^\d+$/.test(length)) throw new Error('vault fetch: unreadable answer');
    position = Math.min(end + 1 + Number(length), stream.length);
    const bytes = stream.subarray(end + 1, position);
    if (status === 'ok' && sha256Hex(bytes) === sha) blobs.got.set(sha, bytes);
    else if (status === 'missing' || status === 'denied') blobs.missing.add(sha);
  }
  return blobs;
}

function post(path: string, payload: unknown): VaultRequest {
  return { method: 'POST', path, body: JSON.stringify(payload) };
}

/** After a failure batches begin small again. */
function sizeNextBatch(blobs: number, bytes: number, ms: number): void {
  const growth = Math.min(2, BATCH_BYTES / Math.max(1, bytes), BATCH_MS / Math.max(1, ms));
  batches().blobs = clamp(Math.floor(blobs * growth), 1, MOST_BLOBS);
}

/** The vault of a managed client's company. */
export function networkTransport(mcId: number): VaultTransport {
  const uid = uidOf(mcId);
  if (!uid) throw new Error('This account has no Tolvik UID yet.');

  const ask = async (label: string, request: VaultRequest, success = [200]): Promise<VaultAnswer> => {
    const answer = await call(mcId, uid, request);
    return success.includes(answer.status) ? answer : fail(mcId, label, answer);
  };

  async function fetchMany(hashes: readonly string[]): Promise<FetchedBlobs> {
    const some = hashes.slice(0, batches().blobs);
    const isDivisible = some.length > 1;
    const startedAt = steadyNow();
    let bytes: Buffer;
    try {
      ({ bytes } = await ask('vault fetch', { ...post('fetch', { hashes: some }), isDivisible }));
    } catch (error) {
      if (error instanceof VaultError || isCredentialGap(error)) throw error;
      if (!isDivisible) throw new BrokenOff(text(some[0]), error);
      batches().blobs = 1;
      return fetchMany(hashes);
    }
    sizeNextBatch(some.length, bytes.length, steadyNow() - startedAt);
    const blobs = readBatch(bytes);
    // Some that keep arriving damaged must not hold up those behind them.
    const isInVain = blobs.got.size + blobs.missing.size === 0 && some.length < hashes.length;
    return isInVain ? fetchMany(hashes.slice(some.length)) : blobs;
  }

  const askLatest = () => ask('vault latest', { method: 'GET', path: 'latest' });

  return {
    async latest() {
      // That there is no vault is believed for hours, and so not after a single answer.
      const answer = await askLatest().catch((error) => (isNotFound(error) ? askLatest() : Promise.reject(error)));
      return readLatest(dataOf(answer));
    },
    commit: async (manifest) => readCommit(await call(mcId, uid, post('versions', manifest)), manifest),
    getMany: fetchMany,

    async have(all) {
      const missing = new Set<string>();
      for (const hashes of chunk(all, HASHES_PER_REQUEST)) {
        const answer = await ask('vault have', post('have', { hashes }));
        for (const hash of texts(dataOf(answer).missing)) missing.add(hash);
      }
      return [...missing];
    },

    async put(sha, kind, area, bytes) {
      if (sha256Hex(bytes) !== sha) throw new Error('vault put: bytes do not match their sha256');
      const request: VaultRequest = { method: 'PUT', path: `blobs/${sha}`, query: { kind, area }, body: bytes };
      await ask(`vault put ${kind}`, request, STORED);
    },

    async get(sha) {
      const { bytes } = await ask('vault get', { method: 'GET', path: `blobs/${encodeURIComponent(sha)}` });
      if (sha256Hex(bytes) !== sha) throw new DamagedBlob('vault get: the bytes do not match their sha256');
      return bytes;
    },

    async host(files) {
      const { results } = dataOf(await ask('vault host', post('host', { files })));
      return records(results).map((line) => ({ capability_id: text(line.capability_id), status: text(line.status) }));
    },
  };
}
