/**
 * What the built-in tables say, beside where the law or the standard says it. Whoever renews a table for a new year
 * adds its rows here.
 */
import { expect, test } from 'vitest';
import { currencyDecimals } from '#shared/money';
import { payslipUnder } from '#testing/fixtures/payroll';
import { SEPA_IBAN_COUNTRIES } from './bank/api-connector/rows';
import { RULE_PACKS } from './payroll/rules/packs';
import { deductionRule } from './vat/law/deductions';
import { isRateValidOn } from './vat/law/rates';
import { refundRoute } from './vat/law/refund-routes';
import { receiptAboveLimit } from './vat/law/simplified-invoices';
import { zoneAt } from './vessel/zones';

/**
 * A season bonus of €500 beside the month's wage. On €2,000 a month SSC_EMP must stay at 200_00, a
 * tenth of the wage alone, so the row fails as soon as the extra is counted into the base.
 */
const BONUS = { oneOff: { taxableExtras: [{ label: 'Season', amount: 500 }], nonTaxableExtras: [], deductions: [] } };

/** One line of a month's payslip, in cents. */
function line(code: string, ...of: Parameters<typeof payslipUnder>): number | undefined {
  // A code that the payslip lacks gives undefined, which fails against the expected number instead
  // of passing as zero. The figures below set off the cents with an underscore: 216_67 is €216.67.
  return payslipUnder(...of).lines.find((each) => each.code === code)?.amountCents;
}

/**
 * The limit check returns null when nothing stands against the receipt, so null means allowed. The
 * total includes the VAT: for France 180 with 30 of VAT is 150 net and passes, while 181.20 with
 * 30.20 is 151 net and does not.
 */
function isAllowed(
  country: string,
  total: number,
  vatAmount: number,
  ...natures: ('restaurant' | 'passenger_transport' | 'fuel')[]
): boolean {
  return receiptAboveLimit(country, { total, vatAmount, currency: 'EUR' }, natures) === null;
}

/**
 * The zone comes from the position alone, and the moments passed in end in Z, so the machine's own
 * time zone cannot change the result. Noon UTC at the position in Bali reads 20:00.
 */
function hourIn(lat: number, lon: number, iso: string): string {
  return new Date(iso).toLocaleTimeString('en-GB', { timeZone: zoneAt({ lat, lon }, []), timeStyle: 'short' });
}

/**
 * These sources only go into the titles of the tests, so that a failing row tells where to look up
 * the right figure.
 */
const MALTA_TAX = 'Malta, Act III of 2026, art. 19';
const MALTA_BASIC_PAY = 'Malta, Social Security Act (Cap. 318), art. 2';
const ZAGREB = 'Croatia, NN 28/25';
const CROATIA_RELIEF = 'Croatia, Zakon o doprinosima, čl. 21.a';
const SPAIN_FOOD = 'Spain, RDL 4/2024';
const IANA = 'IANA time zone database';

// Each figure is a function, so that it is worked out inside its own test and an error there fails
// one row, not the whole table. The three rows of MIO_I belong together: 195_00 is 15% of the full
// 1,300, 127_50 is 15% of 850 and 60_00 is 15% of 400. The part left out thus shrinks from 300 at
// €700 to 150 at €1,000 and to nothing at €1,300.
test.each<[what: string, source: string, actual: () => unknown, expected: unknown]>([
  ['tax on €2,000 a month', MALTA_TAX, () => line('FSS', 'mt-2026', 2000), 216_67],
  ['tax on €6,000 a month', MALTA_TAX, () => line('FSS', 'mt-2026', 6000), 1316_67],
  [
    'highest social security, €55.93 a week',
    'Malta, CfR table of 2026',
    () => line('SSC_EMP', 'mt-2026', 6000),
    242_36,
  ],
  ['no social security on a bonus', MALTA_BASIC_PAY, () => line('SSC_EMP', 'mt-2026', 2000, BONUS), 200_00],
  ['tax on €3,000 a month', ZAGREB, () => line('INCOME_TAX', 'hr-2026', 3000), 414_00],
  ['tax above the threshold', ZAGREB, () => line('INCOME_TAX', 'hr-2026', 8000), 1150_00 + 264_00],
  ['highest pension base', 'Croatia, NN 150/25', () => line('MIO_II', 'hr-2026', 20_000), 597_90],
  ['pillar I up to €700', CROATIA_RELIEF, () => line('MIO_I', 'hr-2026', 700), 60_00],
  ['pillar I between €700 and €1,300', CROATIA_RELIEF, () => line('MIO_I', 'hr-2026', 1000), 127_50],
  ['pillar I from €1,300', CROATIA_RELIEF, () => line('MIO_I', 'hr-2026', 1300), 195_00],

  [
    'a yacht of mixed use is not halved',
    'Croatia, Zakon o PDV-u, čl. 61 st. 2; Decision (EU) 2018/1994',
    () => deductionRule('HR', 'pleasure_craft', { activity: 'mixed' }).deductible,
    'full',
  ],
  [
    'a taxi gives no deduction',
    'France, CGI ann. II, art. 206 IV-2-5°',
    () => deductionRule('FR', 'passenger_transport').deductible,
    'none',
  ],
  [
    'a taxi gives no deduction',
    'Italy, DPR 633/72, art. 19-bis1(1)(e)',
    () => deductionRule('IT', 'passenger_transport').deductible,
    'none',
  ],
  [
    'tolls and parking are halved like their car',
    'Spain, Ley 37/1992, art. 95.Cuatro',
    () => deductionRule('ES', 'road_use'),
    { deductible: 'partial', pct: 50, citation: 'Ley 37/1992 art. 95.Cuatro' },
  ],
  [
    'claims of non-EU companies end on 30 September',
    'Italy, DPR 633/72, art. 38-ter',
    () => refundRoute('IT', 'GB').deadlineFor('2026-03-10'),
    '2027-09-30',
  ],
  ['2% in October 2024', SPAIN_FOOD, () => isRateValidOn('ES', 2, '2024-10-01'), true],
  ['7.5% in December 2024', SPAIN_FOOD, () => isRateValidOn('ES', 7.5, '2024-12-31'), true],
  [
    'neither in January 2025',
    SPAIN_FOOD,
    () => [2, 7.5].some((rate) => isRateValidOn('ES', rate, '2025-01-01')),
    false,
  ],
  [
    '5% in Madeira until September 2024',
    'Portugal, CIVA, art. 18(3)',
    () => isRateValidOn('PT', 5, '2024-09-30'),
    true,
  ],
  ['no 5% in Madeira since', 'Portugal, CIVA, art. 18(3)', () => isRateValidOn('PT', 5, '2024-10-01'), false],
  ['5% in 2023 and 2024', 'Slovakia, zákon 222/2004, § 27', () => isRateValidOn('SK', 5, '2023-01-01'), true],
  [
    'a restaurant’s receipt of €2,900',
    'Spain, RD 1619/2012, art. 4.2',
    () => isAllowed('ES', 2900, 0, 'restaurant'),
    true,
  ],
  [
    'a taxi’s receipt of €2,900',
    'Spain, RD 1619/2012, art. 4.2',
    () => isAllowed('ES', 2900, 0, 'passenger_transport'),
    true,
  ],
  ['a fuel receipt of €2,900', 'Spain, RD 1619/2012, art. 4.1', () => isAllowed('ES', 2900, 0, 'fuel'), false],
  ['€150 without its VAT', 'France, CGI ann. II, art. 242 nonies A II', () => isAllowed('FR', 180, 30), true],
  ['€151 without its VAT', 'France, CGI ann. II, art. 242 nonies A II', () => isAllowed('FR', 181.2, 30.2), false],

  [
    'the digits of currencies',
    'ISO 4217, list one',
    () => 'XOF XAF GNF RWF PYG EUR HUF ALL IDR BHD IQD'.split(' ').map(currencyDecimals),
    [0, 0, 0, 0, 0, 2, 2, 2, 2, 3, 3],
  ],
  [
    'the newest members of SEPA',
    'European Payments Council, EPC409-09',
    () => ['AL', 'MD', 'ME', 'MK', 'RS'].filter((country) => !SEPA_IBAN_COUNTRIES.has(country)),
    [],
  ],
  ['noon UTC in Las Palmas', IANA, () => hourIn(28.128, -15.424, '2026-01-15T12:00Z'), '12:00'],
  ['noon UTC in Tenerife', IANA, () => hourIn(28.467, -16.243, '2026-07-15T12:00Z'), '13:00'],
  ['noon UTC in Bali', IANA, () => hourIn(-8.745, 115.212, '2026-01-15T12:00Z'), '20:00'],
  ['noon UTC in Miami in summer', IANA, () => hourIn(25.772, -80.14, '2026-07-15T12:00Z'), '08:00'],
  ['noon UTC in Fort Lauderdale in winter', IANA, () => hourIn(26.105, -80.118, '2026-01-15T12:00Z'), '07:00'],
  ['noon UTC in Newport in summer', IANA, () => hourIn(41.483, -71.32, '2026-07-15T12:00Z'), '08:00'],
])('%s (%s)', (_what, _source, actual, expected) => {
  // Some rows expect a list or a whole object, which toEqual compares by content. The Spanish toll
  // row therefore also pins the percentage and the citation.
  expect(actual()).toEqual(expected);
});

// The rows above test single wages; this walks through each whole euro from 400 to 13,000 in every
// pack, so a threshold entered wrongly shows up even where no row looks.
test.each(RULE_PACKS.map(({ id }) => id))('in %s, a euro more of pay never leaves less, nor jumps', (id) => {
  let before = payslipUnder(id, 400).netCents;
  for (let monthly = 401; monthly <= 13_000; monthly += 1) {
    const net = payslipUnder(id, monthly).netCents;
    // Net pay must rise by at least one cent with each euro. The message names the wage at which
    // it does not.
    expect(net - before, `at ${monthly}`).toBeGreaterThan(0);
    // A euro more may bring 102 cents at most, which leaves two cents of play. A larger step would
    // mean that a relief sets in all at once.
    expect(net - before, `at ${monthly}`).toBeLessThanOrEqual(1_02);
    before = net;
  }
});
