/*
 * Checks the assembled market set against figures written out by hand, then the functions that
 * read it. The first tests cover the set itself: its size, its weights, its sources, and whether
 * the cells agree with the totals stored in the bands. The later ones run previews, yearly use
 * defaults and unit rates for sample yachts. The expected numbers follow from the tables of bands
 * and modifiers, so an intended change to those tables means working them out again here.
 */
import { expect, test } from 'vitest';
import { marketRatesOf } from '#shared/budget/report/market-rates';
import { sum, sumBy } from '#shared/collections';
import { bandOf, bandWords } from './bands';
import { MARKET_USES } from './modifiers';
import { daysInFiscalYear, marketPreview, rateMinor, useDefaults } from './preview';
import { MARKET, marketCurrent } from './table';

const SMALL = { band: '20-24', use: 'private', programme: 'med_single', hull: 'motor', age: '6-10' };

test('the set is whole, and cites only sources that it lists', () => {
  // 2016 cells are 7 bands × 3 uses × 4 programmes × 24 heads. Heads without a share still have
  // their cells, filled with 0.
  expect([MARKET.cells, MARKET.unit_rates, MARKET.sources].map((rows) => rows.length)).toEqual([2016, 48, 28]);
  const weights = [
    ...MARKET.bands.map((band) => Object.values(band.shares_bp.value)),
    ...Object.values(MARKET.phasing_bp).map((curve) => curve.value),
  ];
  // Collecting the sums in a set checks every curve and column at once: a single one that misses
  // 10,000 adds a second member.
  expect(new Set(weights.map(sum))).toEqual(new Set([10_000]));
  const cited = [...MARKET.unit_rates, ...MARKET.cells, ...MARKET.bands.flatMap((band) => band.checkpoints)].flatMap(
    (row) => row.src,
  );
  // Checks one direction only: a listed source that nobody cites does not fail.
  expect(cited.filter((id) => !MARKET.sources.some((source) => source.id === id))).toEqual([]);
});

// For P01 the private weights add up to about 10,295.45, so the share is 3800 / 10,295.45 × 13/14
// ≈ 0.3427. Of 300,000 that is about 102,819, rounded to 102,800. P02 has no share in any band,
// hence the zeros.
test.each([
  ['med_single', 'P01', 61_700, 102_800, 171_400],
  ['med_single', 'O06', 900, 1600, 2600],
  ['med_single', 'P02', 0, 0, 0],
  ['two_seasons', 'O01', 36_400, 60_600, 101_000],
  ['caribbean', 'P03', 9100, 15_200, 25_400],
  ['laid_up', 'O03', 500, 800, 1400],
])('the cell of a small private yacht, %s, %s', (programme, head, min, typ, max) => {
  const cell = MARKET.cells.find((found) => found.programme === programme && found.head === head);
  expect(cell).toMatchObject({ band: '20-24', use: 'private', min, typ, max, seeded: typ > 0 });
});

test('the cells add up to the stored split of every band and use', () => {
  for (const { band, split_med_single } of MARKET.bands) {
    for (const use of MARKET_USES) {
      // med_single has no programme factors, so these cells show the division by use alone.
      const cells = MARKET.cells.filter(
        (cell) => cell.band === band && cell.use === use && cell.programme === 'med_single',
      );
      const total = sumBy(cells, (cell) => cell.typ);
      const share = (bucket: string) =>
        Math.round((sumBy(cells, (cell) => (cell.bucket === bucket ? cell.typ : 0)) * 10_000) / total);
      expect({ owner_paid_typ: total, planned_bp: share('planned'), operational_bp: share('operational') }).toEqual(
        split_med_single[use],
      );
    }
  }
});

test('a bound belongs to the band above it, and the review day is past the set', () => {
  // Lengths are in centimetres. 2399 and 2400 stand on either side of a bound, and 1500 is shorter
  // than any band.
  expect([null, 0, -1, 1500, 2399, 2400, 8000].map(bandOf)).toEqual([
    null,
    null,
    null,
    '20-24',
    '20-24',
    '24-30',
    '80+',
  ]);
  expect(['20-24', '80+'].map(bandWords)).toEqual(['20–24 m', '80 m and over']);
  expect([
    marketCurrent(MARKET, '2027-09-30'),
    marketCurrent(MARKET, '2027-10-01'),
    marketCurrent({}, '2099-01-01'),
  ]).toEqual([true, false, true]);
});

test('a preview divides the year between the owner, the charterers and the reserve', () => {
  // The three parts make up the whole: 278,571 + 21,000 + 429 = 300,000. The minor amounts are
  // cents and come from the rounded cells, so they add up to €278,600 and not to owner_paid.
  expect(marketPreview(MARKET, SMALL)).toMatchObject({
    owner_fraction: '13/14',
    owner_paid: 278_571,
    reserve: 21_000,
    apa: 429,
    planned_minor: 19_370_000,
    operational_minor: 8_490_000,
    planned_bp: 6953,
  });
  expect(marketPreview(MARKET, { ...SMALL, band: '40-50', use: 'charter_and_owner' })).toMatchObject({
    total: { typ: 2_800_000 },
    owner_paid: 2_000_000,
    apa: 604_000,
    reserve: 196_000,
  });
  // The factors work on the rounded cell: O01 is 37,900, half is 18,950, and that rounds up to
  // 19,000 euros. Starting from the unrounded 37,881 would give 18,900.
  expect(marketPreview(MARKET, { ...SMALL, hull: 'sail', age: '20+' })?.heads).toMatchObject({
    O01: { annual_minor: 1_900_000 },
    P09: { annual_minor: 4_620_000 },
  });
  // An unlisted use still gives a preview, with the whole total on the owner and no cells to plan
  // from. An unlisted band gives null.
  expect(marketPreview(MARKET, { ...SMALL, use: 'racing' })).toMatchObject({
    owner_paid: 300_000,
    apa: 0,
    planned_minor: 0,
  });
  for (const lacking of [{ band: '90+' }, { use: '' }, { programme: null }])
    expect(marketPreview(MARKET, { ...SMALL, ...lacking })).toBeNull();
});

// The 4015 is the band's crew of 11 × 365 days. The last row gives a crew of 0, which must stand
// and not fall back to 11.
test.each([
  [{ use: 'private' }, [60, 6, 360, 0, 0, 350, 0, 2000, 0, 60, 4015]],
  [{ use: 'charter_and_owner' }, [25, 6, 150, 10, 10, 200, 480, 1920, 1580, 40, 4015]],
  [{ use: 'charter_only' }, [0, 0, 0, 10, 10, 100, 480, 1920, 1580, 40, 4015]],
  [{ use: 'charter_only', programme: 'laid_up', crew_on_paper: 0 }, [0, 0, 0, 10, 10, 20, 480, 0, 1580, 0, 0]],
])('the use that a year starts from, %j', (profile, figures) => {
  // Object.values compares by position, so the order of the returned keys matters here.
  expect(Object.values(useDefaults(MARKET, { band: '40-50', ...profile }, 2027))).toEqual([...figures, null, null]);
});

test('a fiscal year has the leap day that falls in it', () => {
  // The year that starts in March 2027 runs through February 2028 and so has 366 days. The one
  // that starts in March 2028 begins after the leap day.
  expect([daysInFiscalYear(2028, 1), daysInFiscalYear(2027, 3), daysInFiscalYear(2028, 3)]).toEqual([366, 366, 365]);
});

test('a line gets the unit rates that suit the yacht', () => {
  const keys = (head: string, profile: object | null) =>
    marketRatesOf(head, { profile }, MARKET.unit_rates).map((rate) => rate.key);
  expect(keys('O01', null)).toEqual(['fuel.mgo_med_duty_paid', 'main_engines_lph.40m', 'generator_lph']);
  expect(keys('O03', { band: '80+' })).toEqual(['guest_food.uhnw', 'guest_bar.uhnw']);
  expect([...keys('P12', { programme: 'caribbean' }), ...keys('P03', {})]).toEqual(['crew_mess.remote']);
  // The 7 is the fallback, returned for a key that no rate has.
  expect(
    ['fuel.mgo_med_duty_paid', 'contract_berth.lav_per_m', 'none'].map((key) => rateMinor(MARKET, key, 7)),
  ).toEqual([140, 161_700, 7]);
});
