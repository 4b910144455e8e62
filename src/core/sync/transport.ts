/** The four calls of the sync log. Every answer is read into a plain record with lower-case ids and safe defaults. */
import { base64url, fromBase64url } from '#core/base/hash';
import { inThisRun } from '#core/base/lifecycle';
import { personRequest } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import type { LogEntry } from '#core/network/entry';
import type { ServerDevice } from '#core/network/registry';
import type { Receipt } from '#core/sharing/outbox/receipts';
import { SECOND_MS } from '#shared/days';
import { REGISTRY_SHA256, REGISTRY_VERSION } from '#shared/log-types';
import {
  integerOrNull,
  isPresent,
  isRecord,
  type JsonRecord,
  list,
  numberOrNull,
  oneOf,
  parseJson,
  record,
  records,
  text,
  textOrNull,
} from '#shared/values';

const TIMEOUT_MS = 30 * SECOND_MS;
const RECEIPT_STATUSES = ['applied', 'duplicate', 'stale', 'refused'] as const;

/**
 * Only status 0 makes a call throw. Any other status is handed on, so look at `status` before
 * taking empty lists or records as the service's word.
 */
export interface Reply {
  status: number;
  code: number | null;
  message: string;
}

export interface Head {
  seq: number;
  hash: string;
}

export interface CompanyHead extends Head {
  paused: number | null;
}

/**
 * After a request with a known etag the status may be 304, which carries no content. `companies`
 * is then empty because nothing has changed, not because there are none.
 */
export interface HeadsReply extends Reply {
  etag: string | null;
  companies: Record<string, CompanyHead>;
  registry: { version: number; sha256: string } | null;
  serverTime: string | null;
}

export interface CompanyChanges {
  entries: LogEntry[];
  has_more: boolean;
  paused: number | null;
  denied: number | null;
  /** Entries that later ones replaced are left out. */
  snapshot: boolean;
}

/**
 * `cursor` is null when the answer has none, so a caller needs a position of its own to go on
 * from.
 */
export interface ChangesReply extends Reply {
  companies: Record<string, CompanyChanges>;
  cursor: string | null;
  serverTime: string | null;
}

export interface EntriesReply extends Reply {
  results: Receipt[];
  heads: Record<string, Head>;
}

interface RegistryReply extends Reply {
  version: number | null;
  sha256: string | null;
  serverDevice: ServerDevice | null;
}

/** Every call throws when no answer comes, and when nobody is signed in. */
export interface SyncTransport {
  heads(etag: string | null): Promise<HeadsReply>;
  changes(cursor: string, prefer: string | null, limit: number, opts: { snapshot: boolean }): Promise<ChangesReply>;
  entries(entries: readonly LogEntry[]): Promise<EntriesReply>;
  registry(): Promise<RegistryReply>;
}

/** Company uid to the last entry read. */
export type Positions = Record<string, number>;

/**
 * Sorting the uids and cutting the numbers gives equal positions one text: { b: 2.7, a: 1 } and {
 * a: 1, b: 2 } are encoded alike. The uids go in as they are; only `decodeCursor` lower-cases
 * them.
 */
export function encodeCursor(positions: Positions): string {
  const sorted = Object.entries(positions).sort(([one], [other]) => (one < other ? -1 : 1));
  return base64url(Buffer.from(JSON.stringify(Object.fromEntries(sorted.map(([uid, seq]) => [uid, Math.trunc(seq)])))));
}

/** A cursor that cannot be read names no company. */
export function decodeCursor(cursor: string | null): Positions {
  const positions: Positions = {};
  // No cursor, bad base64 and text that is not JSON all end as an empty record here, so the loop
  // has nothing to do.
  for (const [uid, seq] of Object.entries(record(parseJson(fromBase64url(cursor ?? '').toString())))) {
    // A company whose place is not a whole number is left out rather than rounded, since a wrong
    // place could skip entries.
    if (typeof seq === 'number' && Number.isInteger(seq)) positions[uid.toLowerCase()] = seq;
  }
  return positions;
}

function lower(value: unknown): string {
  return text(value).toLowerCase();
}

/**
 * Cuts towards zero, and gives 0 for what is no number. An entry's `seq` is read with
 * `integerOrNull` instead, so there 12.5 becomes null and not 12.
 */
function whole(value: unknown): number {
  return Math.trunc(numberOrNull(value) ?? 0);
}

/** The body's hash covers its exact text, so a text is never parsed and written again. */
function bodyOf(value: unknown): string | null {
  if (!isPresent(value)) return null;
  // Only a body that arrived as a parsed value is written out as text here.
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/**
 * Reads the shape only, and checks neither hash nor signature. Missing texts become empty, any
 * `op` other than 'delete' becomes 'upsert', and only a value that is no record gives null.
 */
export function entryOf(value: unknown): LogEntry | null {
  if (!isRecord(value)) return null;
  const entry: LogEntry = {
    evt: text(value.evt),
    entity: lower(value.entity),
    seq: integerOrNull(value.seq),
    prev: isPresent(value.prev) ? lower(value.prev) : null,
    object: text(value.object),
    type: text(value.type),
    op: value.op === 'delete' ? 'delete' : 'upsert',
    rev: whole(value.rev),
    actor: text(value.actor),
    device: text(value.device),
    at: text(value.at),
    body_sha: lower(value.body_sha),
    blob: lower(value.blob) || null,
    sig: text(value.sig),
    body: bodyOf(value.body),
  };
  // Set only when the answer has one, so that an absent hash stays absent instead of becoming an
  // empty text.
  if (typeof value.hash === 'string') entry.hash = value.hash.toLowerCase();
  return entry;
}

/**
 * Lower-case keys let the answers be looked up by the uids used here. Of two keys that differ only
 * in case, the later one stays. A member that is no record is read as an empty one, so its company
 * remains, with defaults.
 */
function byCompany<Value>(members: unknown, read: (member: JsonRecord) => Value): Record<string, Value> {
  return Object.fromEntries(
    Object.entries(record(members)).map(([uid, member]) => [uid.toLowerCase(), read(record(member))]),
  );
}

function headOf({ seq, hash }: JsonRecord): Head {
  return { seq: whole(seq), hash: lower(hash) };
}

function changesOf(company: JsonRecord): CompanyChanges {
  // Flags count only when they are literally true: 'yes' for `has_more` reads as false. Entries
  // that are no records are dropped, so the list may be shorter than the one sent.
  return {
    entries: list(company.entries).map(entryOf).filter(isPresent),
    has_more: company.has_more === true,
    paused: numberOrNull(company.paused),
    denied: numberOrNull(company.denied),
    snapshot: company.snapshot === true,
  };
}

/**
 * A status outside the known four becomes 'refused', so an unclear answer is never taken for an
 * applied entry.
 */
function receiptOf(result: JsonRecord): Receipt {
  return {
    evt: text(result.evt),
    status: oneOf(result.status, RECEIPT_STATUSES) ?? 'refused',
    seq: numberOrNull(result.seq),
    code: numberOrNull(result.code),
    message: textOrNull(result.message),
    current: entryOf(result.current),
  };
}

/**
 * `seq`, `prev` and `hash` stay behind. The fields are named one by one, so a new field of
 * `LogEntry` is not sent until it is added here.
 */
function sentForm({ evt, entity, object, type, op, rev, actor, device, at, body_sha, blob, sig, body }: LogEntry) {
  return { evt, entity, object, type, op, rev, actor, device, at, body_sha, blob, sig, body };
}

async function call(method: 'GET' | 'POST', path: string, payload?: unknown, headers?: Record<string, string>) {
  const answer = await inThisRun(
    personRequest(method, personUrl(path), null, payload, { headers, timeoutMs: TIMEOUT_MS }),
  );
  const { status, code, message, etag } = answer;
  // Status 0 means that no answer came. Throwing keeps it from being read as an answer without
  // companies.
  if (status === 0) throw new Error(message);
  // The content is taken from `data` if there is any, else from the whole body. Whatever is no
  // record becomes an empty one, so the four calls can read members without checking.
  return { reply: { status, code, message }, data: record(answer.data ?? answer.body), etag };
}

export function networkSyncTransport(): SyncTransport {
  return {
    async heads(knownEtag) {
      const { reply, data, etag } = await call('GET', 'heads', null, knownEtag ? { 'if-none-match': knownEtag } : {});
      const registry = record(data.registry);
      const version = integerOrNull(registry.version);
      // A registry without a whole-number version counts as absent, even if it has a hash.
      return {
        ...reply,
        etag,
        companies: byCompany(data.companies, (head) => ({ ...headOf(head), paused: numberOrNull(head.paused) })),
        registry: version === null ? null : { version, sha256: lower(registry.sha256) },
        serverTime: textOrNull(data.server_time),
      };
    },

    async changes(cursor, prefer, limit, { snapshot }) {
      // `URLSearchParams` escapes the values, so the cursor can go in as it is. `prefer` and
      // `snapshot` are left out when unset, not sent empty.
      const query = new URLSearchParams({ cursor, limit: String(limit) });
      if (prefer) query.set('prefer', prefer);
      if (snapshot) query.set('snapshot', '1');
      const { reply, data } = await call('GET', `changes?${query}`);
      return {
        ...reply,
        companies: byCompany(data.companies, changesOf),
        cursor: textOrNull(data.cursor),
        serverTime: textOrNull(data.server_time),
      };
    },

    async entries(entries) {
      // Every send names the type registry that this build knows, next to the entries.
      const registry = { version: REGISTRY_VERSION, sha256: REGISTRY_SHA256 };
      const { reply, data } = await call('POST', 'entries', { registry, entries: entries.map(sentForm) });
      return { ...reply, results: records(data.results).map(receiptOf), heads: byCompany(data.heads, headOf) };
    },

    async registry() {
      const { reply, data } = await call('GET', 'registry');
      // Both members must be texts. Half a device is given as null.
      const { qzid, pubkey } = record(data.server_device);
      return {
        ...reply,
        version: integerOrNull(data.version),
        sha256: textOrNull(data.sha256)?.toLowerCase() ?? null,
        serverDevice: typeof qzid === 'string' && typeof pubkey === 'string' ? { qzid, pubkey } : null,
      };
    },
  };
}
