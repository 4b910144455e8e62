/** Brings a paper's facts, or typed ones, into a vessel's particulars. A paper always wins over typing. */
import { getSingleton } from '#core/sharing/records/local';
import { MARINE_TRAFFIC_URL } from '#shared/addresses';
import { type JsonRecord, record, text } from '#shared/values';
import {
  conflictsOf,
  FACT_KEYS,
  type FactConflict,
  type FactKey,
  type FactOrigin,
  factValue,
  normalizeFact,
  originOf,
  type PaperOrigin,
  type RawFacts,
  type SourcedValue,
  same,
  UNKNOWN_TYPIST,
} from '#shared/vessel/facts';
import type { PaperKind } from '#shared/vessel/papers';

export const PARTICULARS_KIND = 'vessel_particulars';

const MAX_CONFLICTS = 40;
const PROVING: readonly PaperKind[] = ['registry', 'radio', 'tonnage', 'class', 'builder', 'commercial'];
const NAMING_FACTS: readonly FactKey[] = ['name', 'imo', 'mmsi', 'officialNo', 'callSign'];

export interface Merge {
  body: JsonRecord;
  /** The facts whose value or source changed. */
  changed: FactKey[];
  /** The conflicts that this merge added. */
  flagged: FactConflict[];
}

/** The particulars while a merge works on them. */
interface Draft {
  facts: JsonRecord;
  sources: JsonRecord;
  conflicts: FactConflict[];
  changed: FactKey[];
}

/** What a paper does to one fact: the value to hold from now on, if that changes, and the one that lost. */
interface Ruling {
  take?: SourcedValue;
  lost?: SourcedValue;
}

export function particulars(mcId: number): JsonRecord | null {
  return getSingleton(mcId, PARTICULARS_KIND)?.body ?? null;
}

function draftOf(current: JsonRecord | null): Draft {
  const { sources, conflicts: _conflicts, ...facts } = current ?? {};
  return { facts, sources: { ...record(sources) }, conflicts: conflictsOf(current), changed: [] };
}

function bodyOf({ facts, sources, conflicts }: Draft): JsonRecord {
  return { ...facts, sources, ...(conflicts.length > 0 && { conflicts }) };
}

function hold(draft: Draft, key: FactKey, { value, origin }: SourcedValue): void {
  draft.facts[key] = value;
  draft.sources[key] = origin;
  draft.changed.push(key);
}

function clear(draft: Draft, key: FactKey): void {
  delete draft.facts[key];
  delete draft.sources[key];
  draft.conflicts = draft.conflicts.filter(({ field }) => field !== key);
  draft.changed.push(key);
}

function sameReading(a: PaperOrigin, b: PaperOrigin): boolean {
  return a.sha256 === b.sha256 && a.title === b.title && a.date === b.date && a.ref === b.ref;
}

/** The day that a paper speaks for. */
function docWhen({ date, readAt }: PaperOrigin): string {
  return date ?? readAt?.slice(0, 10) ?? '';
}

function conflictKey({ field, other: { value, origin } }: FactConflict): string {
  return [field, value.toLowerCase(), origin.kind === 'document' ? origin.sha256 : 'typed'].join('|');
}

export function isKnownConflict(body: JsonRecord | null, conflict: FactConflict): boolean {
  return conflictsOf(body).some((each) => conflictKey(each) === conflictKey(conflict));
}

/** A disagreement that is found again replaces its earlier entry. */
function withConflict(list: FactConflict[], conflict: FactConflict): FactConflict[] {
  return [...list.filter((each) => conflictKey(each) !== conflictKey(conflict)), conflict].slice(-MAX_CONFLICTS);
}

function rule(key: FactKey, held: SourcedValue, read: { value: string; origin: PaperOrigin }): Ruling {
  const agrees = same(key, held.value, read.value);
  if (held.origin.kind !== 'document') return agrees ? { take: read } : { take: read, lost: held };
  if (held.origin.sha256 === read.origin.sha256) {
    // An undated paper that was once taken for a later one goes back to its own day.
    const isLater = docWhen(held.origin) > docWhen(read.origin);
    return held.value === read.value && sameReading(held.origin, read.origin) && !isLater ? {} : { take: read };
  }
  const isNewer = docWhen(read.origin) > docWhen(held.origin);
  if (agrees) return isNewer ? { take: { value: held.value, origin: read.origin } } : {};
  return isNewer ? { take: read, lost: held } : { lost: read };
}

export function applyDocumentFacts(
  current: JsonRecord | null,
  facts: RawFacts,
  origin: PaperOrigin,
  now: string,
): Merge {
  const draft = draftOf(current);
  const flagged: FactConflict[] = [];
  for (const key of FACT_KEYS) {
    const value = normalizeFact(key, facts[key]);
    if (value === null) continue;
    const heldValue = factValue(current, key);
    if (heldValue === null) {
      hold(draft, key, { value, origin });
      continue;
    }
    const held = { value: heldValue, origin: originOf(draft.sources[key]) ?? UNKNOWN_TYPIST };
    const { take, lost } = rule(key, held, { value, origin });
    if (take) hold(draft, key, take);
    if (lost) flagged.push({ field: key, kept: take ?? held, other: lost, at: now });
  }
  const isSettled = ({ field, other }: FactConflict) =>
    draft.changed.includes(field) && same(field, other.value, text(draft.facts[field]));
  draft.conflicts = flagged.reduce(withConflict, draft.conflicts).filter((conflict) => !isSettled(conflict));
  return { body: bodyOf(draft), changed: draft.changed, flagged };
}

/**
 * A blank clears a typed fact. What a paper holds, and what says nothing usable, is refused. Over a typed fact, any other
 * spelling is a correction.
 */
export function applyTypedFacts(
  current: JsonRecord | null,
  typed: RawFacts,
  by: string | null,
  now: string,
): Merge & { refused: FactKey[] } {
  const draft = draftOf(current);
  const origin: FactOrigin = { kind: 'operator', by, at: now };
  const refused: FactKey[] = [];
  for (const key of FACT_KEYS.filter((each) => Object.hasOwn(typed, each))) {
    const value = normalizeFact(key, typed[key]);
    const held = factValue(current, key);
    const heldOrigin = originOf(draft.sources[key]);
    if (held !== null && heldOrigin?.kind === 'document') {
      if (value === null || !same(key, value, held)) refused.push(key);
    } else if (value !== null) {
      if (value !== held || !heldOrigin) hold(draft, key, { value, origin });
    } else if (text(typed[key]).trim()) refused.push(key);
    else if (held !== null) clear(draft, key);
  }
  return { body: bodyOf(draft), changed: draft.changed, flagged: [], refused };
}

/** Her tenders have papers of their own, often newer ones. On one that bears her name, or on an earlier one, the length was misread. */
export function isOfTender(current: JsonRecord | null, { loa, name }: RawFacts): boolean {
  const length = Number(normalizeFact('loa', loa));
  const isShorter = length > 0 && 2 * length < Number(factValue(current, 'loa'));
  return isShorter && !same('name', text(name), text(factValue(current, 'name')));
}

/** Whether such a paper shows that the company is a vessel. */
export function provesVessel(kind: PaperKind, facts: RawFacts): boolean {
  return PROVING.includes(kind) && NAMING_FACTS.some((key) => normalizeFact(key, facts[key]) !== null);
}

export function marineTrafficUrl(body: JsonRecord | null): string | null {
  const mmsi = factValue(body, 'mmsi') ?? '';
  const imo = factValue(body, 'imo') ?? '';
  if (/^\d{9}$/.test(mmsi)) return `${MARINE_TRAFFIC_URL}/en/ais/details/ships/mmsi:${mmsi}`;
  return /^\d{7}$/.test(imo) ? `${MARINE_TRAFFIC_URL}/en/ais/details/ships/imo:${imo}` : null;
}
