/** One entry of a company's sync log: its fields, the text that is signed, and its id. */

import type { KeyObject } from 'node:crypto';
import { sha256Hex } from '#core/base/hash';
import { now } from '#shared/clock';
import { LABELS } from '#shared/labels';
import { isoSecond } from '#shared/stamps';
import { canonicalJson } from './canonical-json';
import { signB64, verifyB64 } from './ed25519';

export const PERSON_UUID = /^qz:person:[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export type EntryOp = 'upsert' | 'delete';

/** What the writer of an entry decides. */
export interface EntryFields {
  /** The company: `qz:entity:<uid>`. */
  entity: string;
  /** The program id of the thing changed. */
  object: string;
  type: string;
  op: EntryOp;
  rev: number;
  /** The new state as canonical JSON; null for a delete and for a type without body. */
  body: string | null;
  /** The SHA-256 of a file that the entry refers to. */
  blob: string | null;
  at: string;
  /** The person: `qz:person:<uid>`. */
  actor: string;
  /** The signing device: `qz:device:<SHA-256 of its public key>`. */
  device: string;
}

export interface LogEntry extends EntryFields {
  body_sha: string;
  evt: string;
  sig: string;
  /** The place in the company's log, and the chain hash before it. Null until the service has accepted the entry. */
  seq: number | null;
  prev: string | null;
  /** The service's chain hash of a received entry. */
  hash?: string | null;
}

export type EntrySigner = (text: string) => string;

export function canonicalBody(state: unknown): string {
  return canonicalJson(state);
}

export function bodySha(body: string | null): string {
  return sha256Hex(body ?? '');
}

/** The text that the event id and the signature cover. For a received entry, pass its own `body_sha`. */
export function canonicalForm(entry: EntryFields, bodyShaHex = bodySha(entry.body)): string {
  const { entity, object, type, op, rev, blob, at, actor, device } = entry;
  const fields = [entity, object, type, op, Math.trunc(rev), bodyShaHex, blob ?? '-', at, actor, device];
  return [LABELS.logEntry, 'v1', ...fields].join('|');
}

function eventId(form: string): string {
  return `qz:evt:${sha256Hex(form)}`;
}

export function buildEntry(fields: EntryFields, sign: EntrySigner): LogEntry {
  const sha = bodySha(fields.body);
  const form = canonicalForm(fields, sha);
  return {
    ...fields,
    rev: Math.trunc(fields.rev),
    body_sha: sha,
    evt: eventId(form),
    sig: sign(form),
    seq: null,
    prev: null,
  };
}

/** An entry may arrive without its body, when the reader may not see it; the id then still holds. */
export function entryIdValid(entry: LogEntry): boolean {
  if (typeof entry.body === 'string' && bodySha(entry.body) !== entry.body_sha) return false;
  return entry.evt === eventId(canonicalForm(entry, entry.body_sha));
}

export function entrySigner(privateKey: KeyObject): EntrySigner {
  return (text) => signB64(privateKey, text);
}

export function entryVerifier(text: string, sig: string, publicKeyB64url: string): boolean {
  return verifyB64(text, sig, publicKeyB64url);
}

export function entrySigValid(entry: LogEntry, publicKeyB64url: string): boolean {
  return entryVerifier(canonicalForm(entry, entry.body_sha), entry.sig, publicKeyB64url);
}

/** An entry's time, which is signed in whole seconds. */
export function entryAt(ms = now()): string {
  return isoSecond(ms);
}
