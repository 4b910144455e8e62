/*
 * Checks how facts are normalised and how papers and typing compete for a vessel's particulars.
 * Most tests build a body step by step, feeding the result of one merge into the next through the
 * helpers read and type. They then look at the held values, the refused keys and the recorded
 * conflicts. The clock is a fixed constant, so the outcome does not depend on the day of the run.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { conflictsOf, type FactKey, normalizeFact, type PaperOrigin, type RawFacts } from '#shared/vessel/facts';
import { applyDocumentFacts, applyTypedFacts, marineTrafficUrl, provesVessel } from './particulars';

const NOW = '2026-06-15T10:00:00.000Z';

/**
 * The hash doubles as the title, so 'a' and 'b' are two different papers. They share a date unless
 * one is given; with null, the paper counts from the day it was read, 2026-06-15.
 */
function read(body: JsonRecord | null, facts: RawFacts, sha256: string, date: string | null = '2025-01-01') {
  const origin: PaperOrigin = { kind: 'document', sha256, title: sha256, date, readAt: NOW };
  return applyDocumentFacts(body, facts, origin, NOW);
}

function type(body: JsonRecord | null, typed: RawFacts) {
  return applyTypedFacts(body, typed, 'Marco', NOW);
}

/**
 * Puts each conflict as the winning value over the losing one, "52.6 over 50".
 */
function disagreements(body: JsonRecord): string[] {
  return conflictsOf(body).map(({ kept, other }) => `${kept.value} over ${other.value}`);
}

test.each<[FactKey, unknown, string | null]>([
  ['imo', 'IMO No. 998 7421', '9987421'],
  ['imo', '9987422', null],
  ['imo', 'IMO: 9987421', null],
  ['mmsi', '256 987 421', '256987421'],
  ['mmsi', '2569874210', null],
  ['loa', '52,60 m', '52.6'],
  ['loa', '52,625', '52.625'],
  ['loa', 0, null],
  ['gt', '1,250', '1250'],
  ['gt', '1.250,50', '1250.5'],
  ['gt', '1,250.50 GT', '1250.5'],
  ['nt', '149,75', '149.75'],
  ['guests', '012 persons', '12'],
  ['crew', 0, '0'],
  ['yearBuilt', '1750, refit 2019/2021', '2019'],
  ['type', 'motor sailer', 'Sailing yacht'],
  ['type', 'S/Y catamaran', 'Sailing catamaran'],
  ['type', 'Catamaran', 'Motor catamaran'],
  ['type', 'Pleasure yacht', 'Motor yacht'],
  ['type', 'TUG BOAT', 'Tug boat'],
  ['use', 'private and commercial', 'Private & commercial'],
  ['use', 'fishing', null],
  ['name', ' M/Y \n Aurelia ', 'M/Y Aurelia'],
  ['flag', 'N/A', null],
  ['flag', '--', null],
])('%s written %j is stored as %j', (key, raw, stored) => {
  expect(normalizeFact(key, raw)).toBe(stored);
});

// The length 52.6 differs from the typed 50, so it is taken and flagged. The name differs only in
// its spelling, so the paper's form is taken without a conflict.
test('a paper replaces what was typed, flags it once, and cannot be typed over', () => {
  const typed = type({ note: 'kept' }, { loa: '50', name: 'MY Aurelia' }).body;
  const first = read(typed, { loa: '52.6', name: 'M/Y Aurelia' }, 'a');
  expect(first).toMatchObject({ changed: ['name', 'loa'], body: { loa: '52.6', note: 'kept' } });
  expect(disagreements(first.body)).toEqual(['52.6 over 50']);
  // Reading the same paper again with the same value and origin must leave everything as it was.
  expect(read(first.body, { loa: '52.6' }, 'a')).toEqual({ body: first.body, changed: [], flagged: [] });

  // 52.62 counts as the same length as 52.6, so it is neither refused nor written over the paper's
  // value. A real difference, or a blank, is refused.
  expect(type(first.body, { loa: '52,62 m' })).toMatchObject({ changed: [], refused: [] });
  expect(type(first.body, { loa: '51', name: '' })).toEqual({
    ...first,
    changed: [],
    flagged: [],
    refused: ['name', 'loa'],
  });
});

// Papers a and b bear the same date, and only a strictly later one wins, so 398 stays and 392 is
// recorded as the loser. Reading b again replaces that entry and does not add a second.
test('of two papers the newer wins, and a conflict ends when its value comes to be held', () => {
  const { body } = read(null, { gt: '398', name: 'M/Y Aurelia' }, 'a');
  const sameDay = read(body, { gt: '392' }, 'b');
  expect([sameDay.changed, disagreements(sameDay.body)]).toEqual([[], ['398 over 392']]);
  expect(disagreements(read(sameDay.body, { gt: '392' }, 'b').body)).toHaveLength(1);

  // The undated paper c counts as the newest. Its 392 replaces 398, which settles the old conflict
  // and opens the reverse one. The name agrees, so its held spelling stays and only its source
  // moves to c.
  const newer = read(sameDay.body, { gt: '392', name: 'MY AURELIA' }, 'c', null).body;
  expect(newer).toMatchObject({ gt: '392', name: 'M/Y Aurelia', sources: { name: { sha256: 'c' } } });
  expect(disagreements(newer)).toEqual(['392 over 398']);
});

// The 41 papers have the date of the first, so crew 100 is held throughout and each adds a
// conflict. The oldest, with crew 0, falls out, leaving 1 to 40.
test('only the last 40 conflicts are kept', () => {
  const start = read(null, { crew: '100' }, 'first').body;
  const body = range(41).reduce((held, crew) => read(held, { crew }, `paper ${crew}`).body, start);
  expect(conflictsOf(body).map(({ other }) => Number(other.value))).toEqual(range(41).slice(1));
});

// The typed '52.60' becomes '52.6', equal to the held number, so it changes nothing. The refused
// keys come in the order of FACT_KEYS, not in that of the typing.
test('typing refuses what says nothing, and a blank clears a fact with its source and conflicts', () => {
  const held = { loa: 52.6, sources: { loa: 'operator' }, conflicts: [{ field: 'loa' }] };
  expect(type(held, { imo: '9987422', flag: 'n/a', loa: '52.60' })).toMatchObject({
    changed: [],
    refused: ['flag', 'imo'],
  });
  // Once the last conflict is gone, the conflicts key is left out of the body altogether.
  expect(type(held, { loa: ' ' }).body).toEqual({ sources: {} });
});

// Over a typed fact the exact text is compared, so 52.62 replaces 52.6 here although a paper's
// value would count them as the same.
test('a person corrects their own spelling, and names in another script are told apart', () => {
  const { body } = type(null, { name: 'm/y aurelia', loa: '52.6' });
  expect(type(body, { name: 'M/Y Aurelia', loa: '52.62' }).body).toMatchObject({ name: 'M/Y Aurelia', loa: '52.62' });
  // A comparison that kept only Latin letters would reduce both names to nothing and find them
  // equal.
  const papered = read(type(null, { name: 'Μαρία' }).body, { name: 'Ελπίδα' }, 'a').body;
  expect(disagreements(papered)).toEqual(['Ελπίδα over Μαρία']);
  expect(type(papered, { name: 'Μαρία' }).refused).toEqual(['name']);
});

// Both conditions are needed: a proving kind of paper and a usable naming fact. A length names
// nobody, '123' is no valid IMO number, and a survey is not a proving kind even with a name on it.
test('a proving paper must name her, and her page is found by MMSI before IMO', () => {
  expect(provesVessel('registry', { callSign: '9HB7421' })).toBe(true);
  expect(provesVessel('registry', { loa: '42', imo: '123' })).toBe(false);
  expect(provesVessel('survey', { name: 'Aurelia' })).toBe(false);
  // The MMSI is held as a number here and must still be matched as nine digits of text.
  expect(marineTrafficUrl({ imo: '9987421', mmsi: 256987421 })).toMatch(/ships\/mmsi:256987421$/);
  expect(marineTrafficUrl({ imo: '9987421' })).toMatch(/ships\/imo:9987421$/);
  expect(marineTrafficUrl(null)).toBeNull();
});
