/** Rows are signed only when they are sent, so changes can be made and merged while nobody is signed in. */
import { fromBase64url } from '#core/base/hash';
import { currentPersonUid, personSigner } from '#core/identity/session-store';
import { buildEntry, type EntrySigner, entrySigner, type LogEntry } from '#core/network/entry';
import { NotSignedIn } from '#core/network/errors';
import { sql, transaction } from '#core/store/db';
import { isOneOf } from '#shared/values';
import { deviceQzid, personQzid } from '../program-ids';
import type { OutboxRow } from './rows';

export interface EntryIdentity {
  actor: string;
  device: string;
  publicKey: string;
  sign: EntrySigner;
}

/** The signed-in person as entries name them. */
export function currentPersonSpid(): string | null {
  const personUid = currentPersonUid();
  return personUid ? personQzid(personUid) : null;
}

/**
 * Whether a person speaks for themselves in the entry. Signed by somebody else, a note would be that person's, and the service
 * refuses an order or a delivery.
 */
export function isOwnWords({ type }: Pick<OutboxRow, 'type'>): boolean {
  return isOneOf(type, ['rec.note', 'prov.order', 'prov.receipt']);
}

/** Whoever is signed in now can neither send it in their own name nor answer for it. */
export function isColleaguesWords(row: Pick<OutboxRow, 'type' | 'actor'>): boolean {
  return isOwnWords(row) && row.actor !== null && row.actor !== currentPersonSpid();
}

/** The person is about to sign out. Their unsent changes keep their name, for whoever is next may not write them. */
export function nameUnsentRows(): void {
  const actor = currentPersonSpid();
  if (actor) sql("UPDATE entries_outbox SET actor = ? WHERE status = 'queued' AND actor IS NULL").run(actor);
}

export function entryIdentity(): EntryIdentity | null {
  const signer = personSigner();
  if (!signer) return null;
  const actor = currentPersonSpid();
  const device = deviceQzid(fromBase64url(signer.publicKey));
  return actor && device ? { actor, device, publicKey: signer.publicKey, sign: entrySigner(signer.key) } : null;
}

/** Entries can be applied without a readable key: none of them is then taken for this Mac's own. */
export function identityIfReadable(): EntryIdentity | null {
  try {
    return entryIdentity();
  } catch {
    return null;
  }
}

function signRow(row: OutboxRow, identity: EntryIdentity): LogEntry {
  const { object, type, op, rev, body, body_sha, blob, at, actor, device, evt, sig } = row;
  const fields = { entity: `qz:entity:${row.company_uid}`, object, type, op, rev, body, blob, at };
  if (evt && sig && actor && device) return { ...fields, actor, device, body_sha, evt, sig, seq: null, prev: null };

  const entry = buildEntry({ ...fields, actor: identity.actor, device: identity.device }, identity.sign);
  const signature = { actor: entry.actor, device: entry.device, evt: entry.evt, sig: entry.sig };
  sql('UPDATE entries_outbox SET actor = @actor, device = @device, evt = @evt, sig = @sig WHERE id = @id').run({
    ...signature,
    id: row.id,
  });
  Object.assign(row, signature);
  return entry;
}

/**
 * The entries of a batch just taken, in its order. The given rows receive their signatures too, because
 * `applyReceipts` finds each answer's row by its `evt`.
 */
export function signRows(rows: readonly OutboxRow[], identity = entryIdentity()): LogEntry[] {
  if (!identity) throw new NotSignedIn('Sign in to Tolvik to share your changes — nothing is lost.');
  return transaction(() => rows.map((row) => signRow(row, identity)));
}
