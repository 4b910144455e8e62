/** The service's own reading of the entry format. It shares no code with the app, so that each checks the other. */
import { LABELS } from '#shared/labels';
import { isRecord, type JsonRecord, parseJson, record } from '#shared/values';
import { hashHex } from '../crypto';

/**
 * Defines the texts that are hashed and signed for a log entry. `signedText` is the base: the
 * signature is made over it and `entryId` hashes it. `chained` then adds the position and ties the
 * entry to the hash before it, starting from `GENESIS`. A change to any of these texts makes ids,
 * signatures or hashes differ from those already made.
 */
export const GENESIS = '0'.repeat(64);

/** What a signature covers. */
export interface EntryContent {
  entity: string;
  object: string;
  type: string;
  op: 'upsert' | 'delete';
  rev: number;
  body_sha: string;
  blob: string | null;
  at: string;
  actor: string;
  device: string;
}

export interface SignedEntry extends EntryContent {
  evt: string;
  sig: string;
  body: string | null;
}

export interface ChainedEntry extends SignedEntry {
  seq: number;
  prev: string;
  hash: string;
}

/**
 * Sorts the keys at every depth, so equal records give equal text. Arrays keep their order.
 */
export function sortedJson(value: unknown): string {
  return JSON.stringify(value, (_key, member: unknown) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([one], [other]) => (one < other ? -1 : 1)))
      : member,
  );
}

export function signedText({ entity, object, type, op, rev, body_sha, blob, at, actor, device }: EntryContent): string {
  // The order of the fields is part of the format. A missing blob is written as "-".
  return [LABELS.logEntry, 'v1', entity, object, type, op, rev, body_sha, blob ?? '-', at, actor, device].join('|');
}

export function entryId(content: EntryContent): string {
  return `qz:evt:${hashHex(signedText(content))}`;
}

export function deviceId(publicKey: string): string {
  return `qz:device:${hashHex(Buffer.from(publicKey, 'base64url'))}`;
}

export function chained(entry: SignedEntry, seq: number, prev: string): ChainedEntry {
  // The body is left out of the chain's hash and counts only through `body_sha`; the entity
  // returns below as `company`.
  const { entity, body: _body, ...fields } = entry;
  const covered = {
    ...fields,
    seq,
    company: entity,
    action: `entry.${entry.type}`,
    objects: [entry.object],
    person: entry.actor.startsWith('qz:person:') ? entry.actor : null,
    proof: null,
  };
  return { ...entry, seq, prev, hash: hashHex(`${prev}|${sortedJson(covered)}`) };
}

/** The entry's body as a record; empty for a delete. */
export function stateOf(entry: SignedEntry): JsonRecord {
  return record(parseJson(entry.body));
}
