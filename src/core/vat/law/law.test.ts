/*
 * Checks the VAT rules by tables of cases: country codes and addresses go in, and the territory,
 * rates, receipt limit, refund route, deduction rule or text marker comes out. The cases sit close
 * to a boundary on both sides, such as the last day of a rate and the day after, so a shifted
 * comparison fails here. Expected values are written out as literals, so a change in the law's
 * tables has to be repeated here. The cases share no mutable state and can run in any order.
 */
import { describe, expect, test } from 'vitest';
import { C } from './citations';
import { EU, isRecognizedVatRate, standardRates, VAT_KB } from './countries';
import { deductionRule } from './deductions';
import { ALCOHOL, ARTICLE, AT_COST, CUSTOMS, EXEMPT_138, EXEMPT_148, EXPORT, PREPAYMENT, REVERSE } from './markers';
import { isRateValidOn, ratesOn, standardRateOn } from './rates';
import { refundRoute } from './refund-routes';
import { receiptAboveLimit, simplifiedInvoiceLimit } from './simplified-invoices';
import { isEuVatArea, vatTerritoryOf } from './territories';

test('the knowledge base holds the member states and ten other countries, each with a zero rate', () => {
  expect(EU.size).toBe(27);
  // The order counts as well: toEqual compares arrays by position, so the table has to list these
  // ten in alphabetical order among themselves.
  expect(Object.keys(VAT_KB).filter((code) => !EU.has(code))).toEqual([
    'AE',
    'AL',
    'CH',
    'GB',
    'IS',
    'LI',
    'ME',
    'NO',
    'RU',
    'TR',
  ]);
  for (const code of Object.keys(VAT_KB)) expect(isRecognizedVatRate(code, 0)).toBe(true);
  // toMatchObject looks only at the entries named here, so other countries may change freely.
  // Greece is filed under GR, not EL.
  expect(standardRates()).toMatchObject({ rates: { MT: 18, HR: 25 }, names: { GR: 'Greece' } });
});

describe('territories', () => {
  // Codes are trimmed and upper-cased before they are looked up, and aliases collapse: EL to GR,
  // UK and XI to GB. Country and area are separate answers: AX is under FI and yet outside the EU
  // area, while MC is under FR and inside it. A code that the rate tables lack, such as US, still
  // gives a territory.
  test.each([
    [' el ', 'GR', 'EU'],
    ['uk', 'GB', 'third'],
    ['XI', 'GB', 'third'],
    ['MC', 'FR', 'EU'],
    ['AX', 'FI', 'third'],
    ['LI', 'CH', 'EEA'],
    ['IS', 'IS', 'EEA'],
    ['GI', 'GI', 'third'],
    ['US', 'US', 'third'],
  ])('%s is under %s, area %s', (code, country, area) => {
    expect(vatTerritoryOf(code)).toMatchObject({ country, area });
    // The EEA does not count as the EU VAT area, so LI and IS must give false here.
    expect(isEuVatArea(code)).toBe(area === 'EU');
  });

  // Hints can move an address out of the VAT area of its country. The Canary Islands get a code of
  // their own, IC, while Åland and Livigno keep FI and IT. The last two rows guard against false
  // hits: the telephone number 971350012 contains 35001, and 35400 begins like a Canary postcode
  // but lies in France.
  test.each([
    ['ES', { postcode: '35001' }, 'IC', 'Canary Islands'],
    ['ES', { text: 'Muelle 3, Santa Cruz de TENERIFE' }, 'IC', 'Canary Islands'],
    ['FI', { text: 'Hamngatan 2, Åland' }, 'FI', 'Åland Islands'],
    ['IT', { postcode: '23041' }, 'IT', 'Livigno'],
    ['ES', { text: '07012 Palma de Mallorca, tel. 971350012' }, 'ES', undefined],
    ['FR', { text: '35400 Saint-Malo' }, 'FR', undefined],
  ])('an address in %s, %j', (code, hints, country, excluded) => {
    // toEqual treats a missing key and an undefined one alike, so the rows without an exclusion
    // pass either way.
    expect(vatTerritoryOf(code, hints)).toEqual({ country, excluded, area: excluded ? 'third' : 'EU' });
  });

  test('an empty code is no territory', () => {
    expect(vatTerritoryOf(' ')).toBeNull();
  });
});

describe('rates', () => {
  // The source tells the three outcomes apart. DE in August 2020 falls in a stored period;
  // 2021-01-01 is the day after its last one, so today's rates apply; 2017 lies before the first,
  // so they are only assumed. A date in another format counts as no date. LI reads the history of
  // CH, and MT, which has none, is known from 2018-01-01 itself.
  test.each([
    ['DE', '2020-08-15T10:00:00Z', 16, 'history'],
    ['DE', '2021-01-01', 19, 'kb'],
    ['DE', '2017-05-01', 19, 'kb-assumed'],
    ['DE', '15.08.2020', 19, 'kb'],
    ['GB', '2019-06-01', 20, 'kb-assumed'],
    ['FI', '2024-08-31', 24, 'history'],
    ['FI', '2024-09-01', 25.5, 'history'],
    ['LI', '2023-12-31', 7.7, 'history'],
    ['MT', '2018-01-01', 18, 'kb'],
  ])('%s on %s charges %d, from %s', (country, day, standard, source) => {
    expect(ratesOn(country, day)).toMatchObject({ standard, source });
  });

  test('a past period has its own list of valid rates', () => {
    // The parking rate repeats the reduced 13.5, and the list must hold it once. The zero rate is
    // added although the period does not name it.
    expect(ratesOn('IE', '2020-09-01')?.all).toEqual([0, 4.8, 9, 13.5, 21]);
    expect(standardRateOn('IC', '2024-01-01')).toBeNull();
  });

  // The default tolerance accepts 13.45 for 13.5, a gap of 0.05, but not 13.4. The GB and RO rows
  // test the last valid day and the day after. Without a date Romania's transitional 9% still
  // counts, and a country without rates accepts nothing, not even 0.
  test.each([
    ['IE', 13.45, '2020-10-01', true],
    ['IE', 13.4, '2020-10-01', false],
    ['GB', 12.5, '2022-03-31', true],
    ['GB', 12.5, '2022-04-01', false],
    ['RO', 9, '2026-07-31', true],
    ['RO', 9, '2026-08-01', false],
    ['RO', 9, null, true],
    ['DE', Number.NaN, null, false],
    ['DE', null, null, false],
    ['US', 0, null, false],
  ])('%s, %d%% on %s: %s', (country, rate, day, valid) => {
    expect(isRateValidOn(country, rate, day)).toBe(valid);
  });
});

describe('simplified invoices', () => {
  test('the national limit, else the EU default, else none', () => {
    // Monaco takes the limit of France. Belgium has no confirmed limit of its own, so the default
    // of 100 comes back marked as unconfirmed.
    expect(simplifiedInvoiceLimit('MC')).toMatchObject({ amount: 150, confirmed: true });
    expect(simplifiedInvoiceLimit('BE')).toMatchObject({ amount: 100, confirmed: false });
    expect(simplifiedInvoiceLimit('IC')).toBeNull();
  });

  test('a receipt is too large only above the limit, and in its currency', () => {
    // A total equal to the limit is still allowed; one cent more, below, is not.
    expect(receiptAboveLimit('DE', { total: 250, currency: 'EUR' })).toBeNull();
    // Amounts in another currency are not converted, so no verdict is given even though 500 is a
    // larger number than the limit.
    expect(receiptAboveLimit('IT', { total: 500, currency: 'USD' })).toBeNull();
    expect(receiptAboveLimit('DE', { total: 250.01, currency: 'EUR' })?.reason).toBe(
      'A simplified invoice (receipt) of 250.01 EUR is above DE’s limit of 250 EUR (§ 33 UStDV (Kleinbetragsrechnung)): a full VAT invoice is needed to deduct.',
    );
    // The size of the total counts and not its sign, so -101 exceeds 100. A missing currency does
    // not stop the comparison.
    expect(receiptAboveLimit('BE', { total: -101 })?.citation).toBe(C.art220a);
  });
});

// The GB rows straddle the end of a claim year: 30 June 2024 is due that December, 1 July a year
// later. LI uses the Swiss scheme even without a known home. An unreadable day loses the deadline
// but keeps the route. US and TR differ because only TR is in the VAT tables.
test.each([
  ['HR', 'MT', '2024-03-10', 'refund-8th', '2025-09-30'],
  ['DE', 'GB', '2024-03-10', 'refund-13th', '2025-06-30'],
  ['GB', 'MT', '2024-06-30', 'national-refund', '2024-12-31'],
  ['GB', 'MT', '2024-07-01', 'national-refund', '2025-12-31'],
  ['LI', null, '2024-07-01', 'national-refund', '2025-06-30'],
  ['HR', 'MT', 'soon', 'refund-8th', null],
  ['MC', 'FR', '2024-03-10', 'none', null],
  ['US', 'MT', '2024-03-10', 'none', null],
  ['DE', null, '2024-03-10', 'unknown', null],
  ['TR', 'MT', '2024-03-10', 'unknown', null],
  [null, 'MT', '2024-03-10', 'unknown', null],
])('VAT of %s paid from %s on %s: %s by %s', (country, home, day, route, deadline) => {
  const found = refundRoute(country, home);
  expect([found.route, found.deadlineFor(day)]).toEqual([route, deadline]);
});

describe('deduction rules', () => {
  test('are found under the country whose VAT system applies', () => {
    expect(deductionRule('MC', 'car_fuel')).toEqual({ deductible: 'partial', pct: 80, citation: 'CGI art. 298-4 D' });
    expect(deductionRule('el', 'entertainment').deductible).toBe('none');
    // A missing rule and a missing country give the same answer, unknown, and never a guess at
    // full or none.
    for (const country of ['IT', 'PT', null]) {
      expect(deductionRule(country, 'tobacco_alcohol')).toEqual({
        deductible: 'unknown',
        citation: 'Dir. 2006/112/EC art. 176',
      });
    }
  });

  // The exception needs both the charter activity and the pleasure craft category: a mixed
  // activity keeps the block, and so does a restaurant bill of a charter business.
  test('chartering lifts the block on pleasure craft, and no other', () => {
    const charter = { activity: 'commercial_charter' } as const;
    expect(deductionRule('DE', 'pleasure_craft', { activity: 'mixed' }).deductible).toBe('none');
    expect(deductionRule('DE', 'pleasure_craft', charter)).toEqual({
      deductible: 'full',
      condition: 'Used for chartering (the business’s taxed activity).',
      citation: 'UStG § 15 Abs. 1a; EStG § 4 Abs. 5 Nr. 4',
    });
    expect(deductionRule('MT', 'restaurant', charter).deductible).toBe('none');
  });
});

test.each([
  [
    'article 148',
    ARTICLE(148),
    ['Art.148(d)', 'Article 148', 'ČL. 148', 'članak 148', '§ 148', 'artículo 148'],
    ['part 148', 'art. 1480'],
  ],
  [
    'high seas',
    EXEMPT_148,
    ['bunkers for ships', 'High\nSeas', 'art. 8-bis', 'art8bis', 'opskrba brodova', 'art. 262-II-2° du CGI'],
    ['bunkering', '18 bis'],
  ],
  [
    'intra-EU',
    EXEMPT_138,
    [
      'intra-community supply',
      'Intra EU delivery',
      'Isento artigo 14.º do RITI',
      'art. 41, comma 1, D.L. 331/93',
      'isporuka u EU',
      'Oslobođeno PDV-a, čl. 41. st. 1',
      'ΕΝΔΟΚΟΙΝΟΤΙΚΗ ΠΑΡΑΔΟΣΗ',
      'art. 262 ter I',
    ],
    ['art. 41', 'art. 50-bis D.L. 331/93'],
  ],
  [
    'reverse charge',
    REVERSE,
    [
      'Reverse-charge',
      'autoliquidación',
      'autoliquidação',
      'btw verlegd',
      'Verlegging van heffing',
      'Αντίστροφη επιβάρυνση',
      'art 196',
    ],
    ['reversed charge'],
  ],
  [
    'export',
    EXPORT,
    ['Steuerfreie Ausfuhrlieferung', 'EXPORTACIÓN', 'Exonération TVA, art. 262 I du CGI', 'article 262-I-1°'],
    ['exports', 'exporté', 'art. 262 II', 'art. 262 ter I'],
  ],
  ['customs', CUSTOMS, ['Carinarnica', 'ZOLLAMT', 'Alfândega de Lisboa', 'import VAT'], ['customer']],
  [
    'a deposit',
    PREPAYMENT,
    ['Ennakkolasku 12', 'Zálohová faktura', 'Predplačilo'],
    ['Ennakkoperintärekisteri', 'Zálohování dat', 'Predplačniški paket'],
  ],
  ['at cost', AT_COST, ['Escluso art. 15', 'Art.15 c.1 n.3 D.P.R. 633/72'], ['Art. 7-ter DPR 633/72', 'art. 15']],
  ['alcohol', ALCOHOL, ['Gin', 'Vin rouge'], ['ginger', 'vinegar']],
])('the marker for %s', (_name, marker, found, missed) => {
  // One comparison covers both lists: a text not found is absent from the result, and a near miss
  // that matches appears at its end.
  expect([...found, ...missed].filter((text) => marker.test(text))).toEqual(found);
});

// Austria's last stored period ends on 2026-06-30, so 4.9 is valid only from the next day.
// Montenegro's 15 likewise starts after 2024-12-31. Albania has no history, so today's rates
// answer directly.
test.each([
  ['AT', 4.9, '2026-07-01', true],
  ['AT', 4.9, '2026-06-30', false],
  ['AT', 4.9, '2019-06-30', false],
  ['ME', 15, '2026-05-01', true],
  ['ME', 15, '2024-12-31', false],
  ['AL', 6, '2026-05-01', true],
])('%s has a rate of %d on %s: %s', (country, rate, day, isValid) => {
  expect(isRateValidOn(country, rate, day)).toBe(isValid);
});
