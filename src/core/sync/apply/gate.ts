/**
 * Whether an entry may speak of its object at all. The service judges who may write a type. That the object is of this
 * type, and not one that its writer may not touch, is left to the devices.
 */
import { canonicalBody, type LogEntry } from '#core/network/entry';
import { recordIdOf, type SyncObjectRow } from '#core/sharing/objects';
import { storedRecord } from '#core/sharing/records/local/rows';
import { kindOfLogType, leapsTooFar, logTypeOfKind, mayBecome, typeOfObject } from '#shared/log-types';
import { isOneOf, isPresent, parseJson, record } from '#shared/values';
import { stateOf } from './result';

/** What a payment is, and whether the owner was asked, is settled when it begins. Later entries tell how it fares. */
const PAYMENT_TERMS = [
  'idempotency_key',
  'payment_type',
  'amount',
  'currency',
  'beneficiary_iban',
  'to_account',
  'to_card_id',
  'approval_request',
] as const;

/** A record can have come by another way than the log, and its id fits more than one object. */
function storedType({ object, type }: LogEntry): string | null {
  const stored = kindOfLogType(type) === null ? null : storedRecord(recordIdOf(object));
  // Older apps shared memberships as relations.
  return stored && logTypeOfKind(stored.kind === 'membership' ? 'relation' : stored.kind);
}

/** A yacht's positions may bear her id. */
function typeInId({ object, type }: LogEntry): string | null {
  const named = typeOfObject(object);
  return named && !type.startsWith(`${named}.`) ? named : null;
}

/** Why the entry may change nothing; null when it may. */
export function strayNote(entry: LogEntry, logged: SyncObjectRow | null): string | null {
  const { type, rev } = entry;
  const held = [typeInId(entry), logged?.type, storedType(entry)].filter(isPresent);
  const other = held.find((each) => !mayBecome(each, type));
  if (other) return `not of this type: the object is of type ${other}`;
  return leapsTooFar(rev, logged?.rev ?? 0) ? `rev ${rev} leaps too far` : null;
}

/** The entry, with the terms of a payment as the log has told them before. */
export function withSettledTerms(entry: LogEntry, logged: SyncObjectRow | null): LogEntry {
  const state = entry.type === 'pay' && logged?.state ? stateOf(entry) : null;
  if (!state) return entry;
  const told = Object.entries(record(parseJson(logged?.state)));
  const terms = Object.fromEntries(told.filter(([name]) => isOneOf(name, PAYMENT_TERMS)));
  return { ...entry, body: canonicalBody({ ...state, ...terms }) };
}
