/*
 * Pins the exact texts that the two budget word tables yield, through their formats, their
 * template filling and the helpers for states, ranges and people. The expected strings are
 * literal, so a changed word, rounding rule or separator fails here. The functions ending in 0250
 * read a second table with its own formats and error name, so both sides are exercised.
 */
import { expect, test } from 'vitest';
import { isRecord } from '#shared/values';
import { checkWords, fill, headName, keyWords, say, whatOf, word } from './fill';
import { format } from './formats';
import { fill0250, format0250, map0250, say0250, span0250, word0250 } from './screen-formats';
import { WORDS_0250 } from './screen-table';
import { stateWord, usualSide, usualWords, whoWords } from './states';
import { WORDS } from './table';

// Money is in minor units and halves round away from zero: −50 gives −€1, while −49 gives €0
// without a minus sign. Text that is no whole number counts as 0, so "12.50" becomes €0.00. Month
// numbers are held within 1 to 12, hence January for 0 and December for 13.
test.each<[string, unknown[], string]>([
  ['money0', [-49, -50, 250, 203_606_300], '€0 −€1 €3 €2,036,063'],
  ['money2', [-5, '1250', '12.50', 170_193_548], '−€0.05 €12.50 €0.00 €1,701,935.48'],
  ['signed0', [49, 50, -50, 0], '€0 +€1 −€1 €0'],
  ['rate', [2500, 152, -150, -500], '€25 €1.52 −€1.50 −€5'],
  ['int', [' 42 ', '1.5', true, -1234, Number.NaN, 5n], '42 0 1 -1,234 0 0'],
  ['dec', [5, 1_234_567, -500, 400_000, 45_200, 0], '0.005 1,234.567 −0.5 400 45.2 0'],
  ['pct', [-4, 5, -5, 1500, 1880], '0% 0.1% −0.1% 15% 18.8%'],
  ['pct_signed', [4, 646, -646], '0% +6.5% −6.5%'],
  ['month', [0, 3, 13], 'January March December'],
  ['mon', ['2026-03', '2026-10-02', '2026'], 'Mar Oct Jan'],
])('the format %s', (name, values, written) => {
  expect(values.map((value) => format(name, value)).join(' ')).toBe(written);
});

test('a currency has its sign, else its code', () => {
  expect(['usd', 'chf', 'NOK', '*'].map((code) => format('money0', 100, code))).toEqual([
    'US$1',
    'CHF 1',
    'NOK 1',
    '* 1',
  ]);
});

// An instant moves to the given zone, so 23:30 UTC on 31 December is already 1 January in Monaco.
// An unknown zone falls back to UTC. A bare date is never shifted, or 1 September would read as 31
// August in Antigua.
test.each([
  ['time', '2026-10-19T06:30:00Z', 'Europe/Monaco', '08:30'],
  ['time', '2026-10-19T00:05:00Z', 'Nowhere/Known', '00:05'],
  ['time', '2026-10-19', 'Europe/Monaco', '00:00'],
  ['date', '2026-12-31T23:30:00Z', 'Europe/Monaco', '1 Jan 2027'],
  ['day_long', '2026-10-19T00:10:00Z', 'America/Antigua', 'Sun 18 Oct'],
  ['date_long', '2026-09-01', 'America/Antigua', 'Tue 1 Sep 2026'],
  ['weekday_long', '2026-10-19', '', 'Monday'],
])('%s of %s in %j', (name, value, timeZone, written) => {
  expect(format0250(name, value, 'EUR', timeZone)).toBe(written);
});

// German has no layout of its own here: it keeps the English amounts and month names, but without
// the weekday.
test.each([
  ['en', '€−1,619.20 Fri 23 Oct 2026, Mon 14 Dec.'],
  ['fr', '−1\u202F619,20 € 23 oct. 2026, 14 déc.'],
  ['it', '−1.619,20 € 23 ott 2026, 14 dic.'],
  ['de', '€−1,619.20 23 Oct 2026, 14 Dec.'],
])('a document in %s', (language, written) => {
  const facts = { minor: -161_920, on: '2026-10-23', due: '2026-12-14' };
  expect(fill0250('{minor:money2_doc} {on:date_doc}, {due:day_doc}.', facts, 'EUR', 'UTC', language)).toBe(written);
});

test('a fact is put in as it is, and other braces stay', () => {
  // The replacer's result goes in literally and is not scanned again, so "$&" and "{a}" survive
  // inside a fact. A fact that is present but undefined renders as nothing; an absent one throws.
  expect(fill('{a} {B} {a-b} [{none}]', { a: '$& {a}', none: undefined })).toBe('$& {a} {B} {a-b} []');
});

// The lookup accepts own keys of objects, which stops it from reaching a string's length or an
// inherited constructor.
test('what is missing is an error that names it', () => {
  // @ts-expect-error The compiler knows the table too.
  expect(() => word('how.join.length')).toThrow('budget-words.json has no how.join.length');
  // @ts-expect-error
  expect(() => word('constructor')).toThrow('budget-words.json has no constructor');
  // @ts-expect-error
  expect(() => word0250('seasons.kinds')).toThrow('budget-words-0250.json: seasons.kinds is not a template');
  expect(() => fill('{a}', {})).toThrow('budget words: "{a}" needs a');
  expect(() => fill0250('{a}', {})).toThrow('budget words 0250: "{a}" needs a');
  expect(() => fill('{a:short}', { a: 1 })).toThrow('budget words: no format short');
  expect(() => format('day', 'soon')).toThrow(RangeError);
});

test('every template of both tables names only formats that its table has', () => {
  const templates = (node: unknown): string[] =>
    isRecord(node) ? Object.values(node).flatMap(templates) : [String(node)];
  // Takes the word between the colon and the closing brace: "{minor:money2_doc}" gives money2_doc,
  // and a plain "{a}" gives nothing.
  const formatsOf = (table: object) => templates(table).flatMap((template) => template.match(/(?<=:)\w+(?=\})/g) ?? []);
  // An unknown format throws and fails the test. The sample is a date because date formats reject
  // other text.
  for (const name of formatsOf({ ...WORDS, about: '' })) expect(format(name, '2026-10-19')).not.toBe('');
  for (const name of formatsOf(WORDS_0250)) expect(format0250(name, '2026-10-19')).not.toBe('');
});

// Parts that both ends share are written once. When the years differ, both are shown even without
// the year option.
test.each([
  ['2026-10-19', '2026-10-19', { year: true }, '19 Oct 2026'],
  ['2026-10-14', '2026-10-19', {}, '14–19 Oct'],
  ['2026-10-12', '2026-10-17', { weekdays: true, year: true }, 'Mon 12 – Sat 17 Oct 2026'],
  ['2026-10-26', '2026-11-01', {}, '26 Oct – 1 Nov'],
  ['2026-12-28', '2027-01-03', {}, '28 Dec 2026 – 3 Jan 2027'],
])('the span from %s to %s', (from, to, options, written) => {
  expect(span0250(from, to, options)).toBe(written);
});

test('a check is told by its level, else by what is checked', () => {
  expect(checkWords({ level: 'over', pct_after: 104, over_by_minor: 240_000 }, 'Fuel')).toBe(
    'Takes Fuel to 104% · €2,400.00 over',
  );
  expect(checkWords({ level: 'amber', pct_after: 95 }, 'Fuel', 'EUR', 'order')).toBe('Fuel at 95% after this order');
  expect(checkWords({ level: 'unbudgeted' }, null, 'EUR', 'bill_order')).toBe('Nothing is budgeted for this bill');
  // 646 basis points are 6.46%, rounded to 6.5%.
  expect(say('changes.title_bp', { against: 'v1', delta_minor: 12_916_200, delta_bp: 646 })).toBe(
    '+€129,162 (+6.5%) against v1',
  );
  expect(say0250('phase3.maint.hours', { hours: 1234 })).toBe('1,234 h');
});

test('what has no word of its own is said by its key', () => {
  expect(['crew_days', 'sea_miles', '*'].map(keyWords)).toEqual(['crew-days', 'sea miles', '*']);
  // The caller's names come first, then the table's, then the key itself.
  expect([headName('P08', { P08: 'Mortgage' }), headName('P08', ['x']), headName('X01')]).toEqual([
    'Mortgage',
    'Loan service',
    'X01',
  ]);
  expect([whatOf([' a ', 1, '', 'b'], '-'), whatOf([' ', null], '-')]).toEqual(['a · b', '-']);
  // An "on_plan" projection takes precedence over the state's own word.
  expect(
    [{ state: 'about' }, { state: 'over' }, { state: 'over', projection: { rule: 'on_plan' } }].map(stateWord),
  ).toEqual(['about', 'Over', 'On plan']);
  // An empty role counts as crew, so the department's lead word applies. The role "lead" must not
  // return the nested map of leads, which is split off before the lookup.
  expect([whoWords('', 'galley', true), whoWords('crew', 'galley'), whoWords('lead'), whoWords('shore_agent')]).toEqual(
    ['the chef', 'a crew member', 'the lead', 'the shore agent'],
  );
  expect(Object.keys(map0250('prov.allergen_tags'))).toHaveLength(14);
});

test('the bounds of the usual range are inside it', () => {
  const range = { min_bp: 2000, max_bp: 2800 };
  expect([1999, 2000, 2800, 2801].map((bp) => usualSide(bp, range))).toEqual(['below', 'inside', 'inside', 'above']);
  expect([usualWords('above', range), usualWords(null, range)]).toEqual(['above the usual 20–28%', null]);
});
