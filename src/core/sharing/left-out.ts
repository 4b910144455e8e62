/**
 * The service leaves out of a company's log what the signed-in person may not see, and the cursor passes over it. When
 * the role is raised, or somebody with more rights signs in, the log is read again from where that began.
 */
import { rowOfCompany } from '#core/identity/access-rows';
import { GENESIS_HASH } from '#core/network/chain';
import { minBy } from '#shared/collections';
import { integerOrNull, isRecord, parseJson, record, text, texts } from '#shared/values';
import { markUnreadAfter } from './arrival';
import { allCursors, type Cursor, cursorOf, lastReadUpTo, saveCursor } from './cursors';
import { memory } from './memory';
import { syncState } from './state';

type Place = Pick<Cursor, 'seq' | 'hash'>;

interface Reading {
  /** The abilities with which the log is read now. */
  abilities: string[];
  /** How far the log was read when the service last named these abilities. */
  known: unknown;
  /** For each ability that was lost, how far the log had surely been read with it. */
  places: Map<string, unknown>;
}

function readingState(uid: string) {
  return syncState(`read-with:${uid}`);
}

/** Null before anybody was given access here. */
function readingOf(uid: string): Reading | null {
  const stored = parseJson(readingState(uid).get());
  if (isRecord(stored)) {
    const { abilities, known, places } = stored;
    return { abilities: texts(abilities), known, places: new Map(Object.entries(record(places))) };
  }
  const row = rowOfCompany(uid);
  return row && { abilities: texts(parseJson(row.abilities)), known: null, places: new Map() };
}

function placeFrom(stored: unknown): Place {
  const { seq, hash } = record(stored);
  return { seq: integerOrNull(seq) ?? 0, hash: text(hash) || GENESIS_HASH };
}

function earliest(places: readonly Place[]): Place | null {
  return minBy(places, ({ seq }) => seq);
}

/**
 * From now on the company's log is read with these abilities. Call it before the new access is stored. The service leaves
 * entries out from the moment an ability is lost, and the log may have been read since, before this Mac heard of it.
 */
export function readWith(uid: string, abilities: readonly string[]): void {
  const reading = readingOf(uid);
  if (!reading) return;
  const { abilities: before, known, places } = reading;
  const { seq, hash } = cursorOf(uid);
  const gained = abilities.filter((ability) => !before.includes(ability));
  const from = earliest([{ seq, hash }, ...gained.map((ability) => placeFrom(places.get(ability)))]);
  const surelyRead = earliest([{ seq, hash }, placeFrom(known)]);
  for (const ability of gained) places.delete(ability);
  for (const ability of before) {
    if (!abilities.includes(ability)) places.set(ability, surelyRead);
  }
  readingState(uid).set(JSON.stringify({ abilities, known: from, places: Object.fromEntries(places) }));
  if (!from || from.seq >= seq) return;
  // Earlier versions could note a wrong hash with a place.
  const read = lastReadUpTo(uid, from.seq);
  saveCursor(uid, read.seq === from.seq ? read : from);
  // What came since the person last read it here is news to them, whoever else was signed in meanwhile. Where that place isn't
  // known, all that anybody has read here is backlog.
  markUnreadAfter(uid, from.seq || seq);
  memory().pulledAt.delete(uid);
}

/** The person is leaving. What is read before the next one's access is known counts as read by nobody. */
export function endReading(): void {
  for (const { company_uid } of allCursors()) readWith(company_uid, []);
}

/** The company's log is about to be read from its first entry. */
export function forgetReading(uid: string): void {
  readingState(uid).clear();
}
