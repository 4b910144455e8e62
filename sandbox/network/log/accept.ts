/** What the service answers to one entry that a device sends. */
import { leapsTooFar, mayBecome, type SyncType, syncType, typeOfObject, type Writer } from '#shared/log-types';
import { machineStep } from '#shared/payment-states';
import { integerOrNull, type JsonRecord, text, textOrNull } from '#shared/values';
import { hashHex, isSignedBy } from '../crypto';
import type { CompanyCall } from '../network';
import { type ChainedEntry, deviceId, entryId, type SignedEntry, signedText, stateOf } from './format';
import type { EntryRefusal, Logs } from './logs';

/**
 * Decides whether one entry from a device joins its company's log. `readEntry` gives the raw JSON
 * a fixed shape, and `acceptEntry` then checks the ids, the signature, the writer's role, the
 * object and the guards of other families, in that order. The first refusal ends it. What is left
 * is compared with the object's current entry, and only an entry without a conflict is appended
 * and announced to the listeners.
 */
const MAX_BODY_BYTES = 64 * 1024;

export const REFUSALS = {
  wrongId: { code: 2170, message: 'The entry’s id does not match its content.' },
  badSignature: { code: 2171, message: 'The entry’s signature is not valid.' },
  unknownDevice: { code: 2172, message: 'The entry was not signed by this device.' },
  immutable: { code: 2174, message: 'Another version of this object is already held.' },
  stateOrder: { code: 2175, message: 'A later step of this object is already held.' },
  notLeaseHolder: { code: 2176, message: 'Another device holds this bank’s lease.' },
  tooLarge: { code: 2177, message: 'The entry’s body is too large.' },
  tooMany: { code: 2178, message: 'Too much in one call.' },
  notAllowed: { code: 2179, message: 'Your role may not write this type.' },
  otherObject: { code: 2179, message: 'This entry does not fit its object.' },
  unknownType: { code: 2180, message: 'This kind of entry is not taken.' },
} satisfies Record<string, EntryRefusal>;

type Verdict =
  | { status: 'applied' | 'duplicate'; seq: number }
  | { status: 'stale'; code: number; current: ChainedEntry }
  | ({ status: 'refused' } & EntryRefusal);

export function refused(refusal: EntryRefusal): Verdict {
  return { status: 'refused', ...refusal };
}

/**
 * Odd input is given defaults here, not refused: a missing `rev` becomes 0, and any `op` but
 * "delete" becomes "upsert". The id is later computed from these values, so an entry that was
 * hashed with other ones fails as `wrongId`.
 */
export function readEntry(sent: JsonRecord): SignedEntry {
  return {
    evt: text(sent.evt),
    entity: text(sent.entity),
    object: text(sent.object),
    type: text(sent.type),
    op: sent.op === 'delete' ? 'delete' : 'upsert',
    rev: integerOrNull(sent.rev) ?? 0,
    actor: text(sent.actor),
    device: text(sent.device),
    at: text(sent.at),
    body_sha: text(sent.body_sha),
    blob: textOrNull(sent.blob),
    sig: text(sent.sig),
    body: textOrNull(sent.body),
  };
}

function signatureRefusal(entry: SignedEntry, { person, device }: CompanyCall): EntryRefusal | null {
  // Both names must be the caller's own, so a device cannot pass on an entry that another device
  // or person signed.
  const isCallers = entry.device === deviceId(device.publicKey) && entry.actor === `qz:person:${person.uid}`;
  if (!isCallers) return REFUSALS.unknownDevice;
  return isSignedBy(device.publicKey, signedText(entry), entry.sig) ? null : REFUSALS.badSignature;
}

function isWriter(writer: Writer, entry: SignedEntry, call: CompanyCall): boolean {
  // Types with this writer come from the service itself, whose entries do not pass through here.
  if (writer === 'server') return false;
  if (writer !== 'self') return call.can(writer);
  return [entry.actor, entry.device].includes(entry.object) || (entry.body ?? '').includes(call.person.uid);
}

function typeRefusal(entry: SignedEntry, rules: SyncType, call: CompanyCall): EntryRefusal | null {
  if (entry.op === 'delete' && !rules.tombstone) return REFUSALS.unknownType;
  // Counted in bytes, not characters: 65,536 bytes still pass, and a letter such as "é" takes two.
  if (Buffer.byteLength(entry.body ?? '') > MAX_BODY_BYTES) return REFUSALS.tooLarge;
  // One matching writer is enough.
  return rules.write.some((writer) => isWriter(writer, entry, call)) ? null : REFUSALS.notAllowed;
}

/** Else whoever may write any type could write every object, or end it with the largest revision. */
function objectRefusal({ object, type, rev }: SignedEntry, current: ChainedEntry | null): EntryRefusal | null {
  // For a new object the id itself tells the type. When it tells none, `held` is null and the type
  // is not compared.
  const held = current?.type ?? typeOfObject(object);
  const isOther = held !== null && !mayBecome(held, type);
  return isOther || leapsTooFar(rev, current?.rev ?? 0) ? REFUSALS.otherObject : null;
}

/** Null when the entry may follow the object's current one. */
function conflict(entry: SignedEntry, current: ChainedEntry | null, rules: SyncType): Verdict | null {
  // `from` is null when the object has no entry yet, so the state machine also judges the first
  // step.
  const [from, to] = [current, entry].map((each) => each && textOrNull(stateOf(each).state));
  if (rules.conflict === 'state-machine') {
    if (!machineStep(rules.states ?? [], from, to, rules.terminal).ok) return refused(REFUSALS.stateOrder);
    // A permitted change of state is taken whatever its revision. With the state unchanged, the
    // revision rules below decide.
    if (from !== to) return null;
  }
  if (!current || rules.conflict === 'append') return null;

  // A document's file never changes, but what is known about it may.
  const isFixed = rules.conflict === 'immutable' && entry.type !== 'doc';
  // With revision 3 held, 4 passes here, while 3 or 2 goes on to the comparison of contents.
  if (!isFixed && entry.rev > current.rev) return null;
  // The id may differ, for example through a later time, while the content is the same. The sender
  // then gets the position of the entry that is held.
  if (entry.body_sha === current.body_sha && entry.blob === current.blob) {
    return { status: 'duplicate', seq: current.seq };
  }
  // A stale answer carries the current entry, so the device can see what its own one lost to.
  return isFixed ? refused(REFUSALS.immutable) : { status: 'stale', code: 2173, current };
}

export function acceptEntry(logs: Logs, entry: SignedEntry, call: CompanyCall): Verdict {
  const { uid } = call.company;
  // The id covers `body_sha`, and `body_sha` covers the body, so both comparisons are needed to
  // tie the body to the id.
  if (entry.evt !== entryId(entry) || entry.body_sha !== hashHex(entry.body ?? '')) return refused(REFUSALS.wrongId);
  // An entry that is sent again is answered here, before the signature and the role are looked at,
  // and is not appended twice.
  const held = logs.find(uid, entry.evt);
  if (held) return { status: 'duplicate', seq: held.seq };
  const rules = syncType(entry.type);
  if (!rules) return refused(REFUSALS.unknownType);

  const state = stateOf(entry);
  const current = logs.current(uid, entry.object);
  let refusal = signatureRefusal(entry, call) ?? typeRefusal(entry, rules, call) ?? objectRefusal(entry, current);
  // `??=` does not call a guard once there is a refusal, so guards see only entries that passed
  // everything before them.
  for (const guard of logs.guards) refusal ??= guard({ entry, state, call });
  const verdict = refusal ? refused(refusal) : conflict(entry, current, rules);
  if (verdict) return verdict;

  const accepted = logs.append(uid, entry);
  // Listeners run after the append, so they find the entry in the log and get its `seq` and
  // `hash`.
  for (const listener of logs.listeners) listener({ entry: accepted, state, call });
  return { status: 'applied', seq: accepted.seq };
}
