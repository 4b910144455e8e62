/*
 * Runs the VAT engine on small made-up documents and compares part of its answer. A case starts as
 * a few facts, is completed by `inputOf`, goes through `determineVat`, and comes back with a
 * status, lines and totals. The default is a Maltese company that buys a berth in Croatia for
 * 1,000 at 25%, so a case spells out what differs from that; an expected 250 or 180 is that sum at
 * the Croatian or the Maltese rate. Purchases come before the table of sales, which depend on
 * `issuedByCompany: true`. The last two tests go round `determineVat`: one compares fingerprints,
 * the other calls the deduction step by itself.
 */
import { expect, test } from 'vitest';
import type { Category } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER, vatReading } from '#testing/fixtures/vat';
import { type DeterminationInput, inputsHash } from './determinations';
import { determineVat } from './determine';
import { buildLines } from './lines/build';
import { withNatures } from './lines/nature';
import { vatSystemOf } from './parties';
import { clean } from './profile/clean';
import type { VatProfileInput } from './profile/record';
import { activeRegistrations } from './profile/registrations';
import { deduct } from './recovery';
import { vatFactsOf } from './stored-reading';
import { type LineContext, openLine } from './treatment/line';

/**
 * Taken from the parameter of `vatReading`, so a fact that the fixture does not accept fails the
 * type check here. A table whose test reads members of it directly wraps it in `NonNullable`
 * first.
 */
type Facts = Parameters<typeof vatReading>[0];

/**
 * Completes a case from partial layers. The profile is merged one level deep over the Maltese
 * charter company and then cleaned, so a `registrations` array given here replaces the default
 * list rather than adding to it. `rest` is spread last and replaces whole members: a `profile` in
 * it would discard the merged one, and `fiscal` or `overrides` must be given complete.
 */
function inputOf(
  facts: Facts,
  profile: VatProfileInput = {},
  rest: Partial<DeterminationInput> = {},
): DeterminationInput {
  // The defaults describe a purchase that raises no doubt by itself: a valid invoice, not issued
  // by the company but addressed to it, with no bank transaction, no VIES proof and nothing said
  // by a person. A test about a paper in another's name sets `addressedToCompany: false`, and adds
  // `bankDirection: 'out'` where the company is to have paid it.
  return {
    invoiceId: 1,
    mcId: 1,
    doc: vatFactsOf({ ...vatReading(facts) }),
    fiscal: { verdict: 'valid', notRead: false, reasons: [] },
    bankDirection: null,
    paymentCategory: null,
    profile: clean({ ...MALTESE_CHARTER, ...profile }, 1),
    issuedByCompany: false,
    addressedToCompany: true,
    addressedToGroup: null,
    supplierVies: null,
    customerVies: null,
    overrides: null,
    supplierRule: null,
    depositInvoice: null,
    ...rest,
  };
}

/**
 * Takes the same three arguments as `inputOf`, so a profile must be passed, if only as an empty
 * object, before anything can be given in `rest`.
 */
const determine = (...args: Parameters<typeof inputOf>) => determineVat(inputOf(...args));
/**
 * A party with a country but no VAT number. Tests in which the number decides, such as those on a
 * Cayman company with a Croatian number, write the party out instead.
 */
const from = (countryCode: string) => ({ name: 'Acme', countryCode });
/**
 * Names Malta again because the array replaces the company's own registrations. Without it the
 * company would be registered in the other state alone, and a service bought from abroad could no
 * longer be declared in a Maltese return.
 */
const registeredIn = (country: string): VatProfileInput => ({ registrations: [{ country: 'MT' }, { country }] });
const HIRED_CAR: Facts = { line: 'Car hire' };
/**
 * The country code is that of Finland, so the address has to tell that this is Åland. The two
 * cases with it differ: VAT on a berth comes back from Finland, 25.5% of 1,000 being 255, while
 * goods from there count as an import, because the islands lie outside the EU's VAT territory.
 */
const ALAND = { name: 'Sjökvarteret Ab', countryCode: 'FI', address: '22100 Mariehamn' };
const PARIS: Facts = { vendor: { name: 'Taxis Rive Gauche', countryCode: 'FR' } };
/** Under reverse charge, of €1,000. */
const CHARGED = { treatment: 'reverse_charge', selfAssessed: 180, recoverable: 180 };
/**
 * Leaves out `proRataPct`, which the rows add, so that one profile serves both a share above one
 * half and a share below it. Croatia is among the registrations, so what can be deducted is
 * claimed in a return and not refunded.
 */
const MIXED_USE: VatProfileInput = { ...registeredIn('HR'), activity: 'mixed', deduction: 'pro_rata' };

// A row gives a name, the facts and profile that differ from the default, the status, and part of
// the expected line. A share is taken of the VAT charged: at a pro rata of 40, 40% of 250 is 100.
// For a hired car the lower of one half and the pro rata counts, not their product, so 40 gives
// 100 and 80 gives 125. Under reverse charge the rate of the place of supply is put on the net:
// 1,000 gives 180 in Malta, 250 in Croatia and 50 in the Emirates.
test.each<[string, Facts, VatProfileInput, string, object]>([
  [
    'a berth abroad',
    {},
    {},
    'refund',
    { placeOfSupply: 'HR', placeRule: 'art. 47', recovery: 'refund-8th', recoverable: 250 },
  ],
  ['a credit note for it', { documentType: 'credit_note' }, {}, 'refund', { recoverable: -250 }],
  ['a berth on Åland', { vendor: ALAND, rate: 25.5 }, {}, 'refund', { recoveryCountry: 'FI', recoverable: 255 }],
  ['parts from there', { vendor: ALAND, line: 'Spare parts', rate: 0 }, {}, 'none', { treatment: 'import' }],
  [
    'a berth at home, on a paper that names no state',
    { vendor: { name: 'Amarres Ibiza S.A.', vatId: 'A57012344' }, rate: 21 },
    { establishment: 'ES', registrations: [{ country: 'ES' }] },
    'claimable',
    { placeOfSupply: 'ES', recovery: 'return', recoverable: 210 },
  ],
  [
    'a berth in another state, likewise',
    { vendor: { name: 'Marina Frapa d.d.', vatId: '69435151530' } },
    { registrations: [{ country: 'FR' }, { country: 'HR' }] },
    'claimable',
    { placeOfSupply: 'HR', recoveryCountry: 'HR' },
  ],
  ['a berth where registered', {}, registeredIn('HR'), 'claimable', { recovery: 'return', recoveryCountry: 'HR' }],
  ['after the registration ended', {}, { registrations: [{ country: 'HR', validTo: '2026-04-30' }] }, 'refund', {}],
  [
    'a berth where a one-stop shop declares the sales',
    {},
    { registrations: [{ country: 'MT' }, { country: 'HR', kind: 'oss' }] },
    'refund',
    { recovery: 'refund-8th', recoverable: 250 },
  ],
  [
    'a berth in a state whose VAT is declared under the number of another',
    {},
    { registrations: [{ country: 'MT' }, { country: 'HR', vatNumber: CHARTER_COMPANY.vatId }] },
    'refund',
    { recovery: 'refund-8th', recoverable: 250 },
  ],
  [
    'a berth where the registration’s number only begins like one of another state',
    {},
    { registrations: [{ country: 'MT' }, { country: 'HR', vatNumber: 'SIB-4417' }] },
    'claimable',
    { recoveryCountry: 'HR' },
  ],
  [
    'a berth at home, by whose one-stop shop sales abroad are declared',
    { vendor: from('MT'), rate: 18 },
    { registrations: [{ country: 'MT', kind: 'oss' }] },
    'claimable',
    { recoveryCountry: 'MT' },
  ],
  ['without any registration', {}, { registrations: [] }, 'not-recoverable', { recovery: 'none' }],
  ['private use', {}, { activity: 'private_use' }, 'not-recoverable', { deductiblePct: 0 }],
  ['pro rata', {}, { deduction: 'pro_rata', proRataPct: 40 }, 'refund', { recoverable: 100 }],
  [
    'thousandths of a dinar',
    { currency: 'TND', net: 10.1 },
    { deduction: 'pro_rata', proRataPct: 50 },
    'refund',
    { recoverable: 1.265 },
  ],
  ['a yacht of mixed use', {}, { ...MIXED_USE, proRataPct: 80 }, 'claimable', { recoverable: 200 }],
  ['half of a car above the pro rata', HIRED_CAR, { ...MIXED_USE, proRataPct: 40 }, 'claimable', { recoverable: 100 }],
  ['half of a car below the pro rata', HIRED_CAR, { ...MIXED_USE, proRataPct: 80 }, 'claimable', { recoverable: 125 }],
  [
    'a berth for a yacht of mixed use, whose home allows nothing',
    { vendor: from('IT'), rate: 22 },
    { activity: 'mixed', deduction: 'pro_rata', proRataPct: 60 },
    'not-recoverable',
    { deductiblePct: 0 },
  ],
  [
    'a yacht of mixed use, whose home allows nothing',
    { vendor: from('MT'), line: 'M/Y Aurora, hull 612', rate: 18 },
    { activity: 'mixed', deduction: 'pro_rata', proRataPct: 60 },
    'not-recoverable',
    { deductiblePct: 0 },
  ],
  [
    'a laptop for its office',
    { vendor: from('MT'), line: 'Laptop', rate: 18 },
    { activity: 'mixed', deduction: 'pro_rata', proRataPct: 60 },
    'claimable',
    { recoverable: 108 },
  ],
  [
    'a repair for which insurance pays',
    {
      vendor: from('MT'),
      rate: 18,
      lineItems: [{ description: 'Hull, insurance claim 114', total: 1000, category: 'Maintenance & repairs' }],
    },
    {},
    'claimable',
    { recoverable: 180 },
  ],
  [
    'a crew that a company at home hires out',
    { vendor: from('MT'), line: 'Crew salaries, April', rate: 18 },
    {},
    'claimable',
    { treatment: 'taxable', recoverable: 180 },
  ],
  ['a crew that a company abroad hires out', { ...LEGAL_FEES, line: 'Crew salaries, April' }, {}, 'claimable', CHARGED],
  ['duties that an agent abroad has paid', { ...LEGAL_FEES, line: 'Customs duties' }, {}, 'none', { selfAssessed: 0 }],
  [
    'a taxi in Paris',
    { ...PARIS, line: 'Taxi', rate: 10 },
    {},
    'not-recoverable',
    { recovery: 'none', deductiblePct: 0 },
  ],
  ['pro rata without a share', {}, { deduction: 'pro_rata' }, 'review', { recovery: 'none', recoverable: 0 }],
  ['VAT that was not due', { ...LEGAL_FEES, rate: 19 }, {}, 'review', { vatCorrect: 'no', recoverable: 0 }],
  ['an illegal rate', { rate: 24.9 }, {}, 'review', { vatCorrect: 'unknown' }],
  [
    'no amount of VAT, and a total that its items do not come to',
    {
      vendor: from('MT'),
      subtotal: null,
      vatAmount: null,
      total: 500,
      lineItems: [{ description: 'Berth', total: 1000, vatRate: 18 }],
    },
    {},
    'review',
    {},
  ],
  ['a computed rate', { rate: 24.6, vatRate: null, lineItems: [], rawText: 'Berth' }, {}, 'refund', { rate: 25 }],
  [
    'a lawyer abroad',
    LEGAL_FEES,
    {},
    'claimable',
    { treatment: 'reverse_charge', selfAssessed: 180, recoverable: 180 },
  ],
  [
    'its credit note',
    { ...LEGAL_FEES, documentType: 'credit_note' },
    {},
    'claimable',
    { net: -1000, selfAssessed: -180 },
  ],
  ['the lawyer with German VAT', { ...LEGAL_FEES, rate: 19 }, {}, 'review', { vatCorrect: 'no', recovery: 'none' }],
  [
    'the lawyer of a private yacht whose company gave its VAT number',
    LEGAL_FEES,
    { activity: 'private_use' },
    'claimable',
    { selfAssessed: 180, recoverable: 0 },
  ],
  [
    'the lawyer who says so in Slovene',
    { ...LEGAL_FEES, exemptionNotes: ['Obrnjena davčna obveznost'], vatScheme: 'reverse_charge' },
    { activity: 'private_use' },
    'claimable',
    { selfAssessed: 180 },
  ],
  [
    'the lawyer of a private yacht without one',
    { ...LEGAL_FEES, buyer: from('MT') },
    { activity: 'private_use', registrations: [] },
    'none',
    {},
  ],
  [
    'the lawyer of a Cayman company whose number is not in its profile',
    LEGAL_FEES,
    { establishment: 'KY', registrations: [] },
    'review',
    { placeOfSupply: 'MT' },
  ],
  [
    'the lawyer of a Cayman company that gave its Maltese number',
    LEGAL_FEES,
    { establishment: 'KY' },
    'claimable',
    { placeOfSupply: 'MT', selfAssessed: 180 },
  ],
  [
    'the lawyer of an American company with a tax number at home',
    { ...LEGAL_FEES, buyer: { ...from('US'), vatId: '98-1234567' } },
    { establishment: 'US', registrations: [{ country: 'US', vatNumber: '981234567' }] },
    'none',
    { treatment: 'outside_scope' },
  ],
  [
    'the lawyer of a company in Dubai',
    { ...LEGAL_FEES, buyer: { ...from('AE'), vatId: '100234567890003' } },
    { establishment: 'AE', registrations: [{ country: 'AE' }] },
    'claimable',
    { placeOfSupply: 'AE', selfAssessed: 50 },
  ],
  [
    'a crew agency for a Cayman company',
    { vendor: from('GB'), line: 'Crew placement', rate: 0 },
    { establishment: 'KY' },
    'none',
    { treatment: 'outside_scope', liable: 'none' },
  ],
  [
    'the lawyer of a Cayman company that gave its Croatian number',
    { ...LEGAL_FEES, buyer: { name: 'Aurora Yachting', vatId: 'HR94577403194' } },
    { ...registeredIn('HR'), establishment: 'KY' },
    'claimable',
    { placeOfSupply: 'HR', selfAssessed: 250 },
  ],
  [
    'a Croatian lawyer who was given the Croatian number of a Cayman company',
    { ...LEGAL_FEES, vendor: from('HR'), buyer: { name: 'Aurora Yachting', vatId: 'HR94577403194' } },
    { ...registeredIn('HR'), establishment: 'KY' },
    'none',
    { treatment: 'outside_scope' },
  ],
  [
    'parts from Germany for a British company that gave its Croatian number',
    {
      ...{ vendor: from('DE'), line: 'Spare parts', rate: 0, exemptionNotes: ['Innergemeinschaftliche Lieferung'] },
      buyer: { name: 'Aurora Yachting', vatId: 'HR94577403194' },
    },
    { establishment: 'GB', registrations: [{ country: 'GB' }, { country: 'MT' }, { country: 'HR' }] },
    'claimable',
    { treatment: 'intra_eu_acquisition', placeOfSupply: 'HR', selfAssessed: 250 },
  ],
  [
    'parts from Italy for a Maltese company that gave its Croatian number',
    {
      ...{ vendor: from('IT'), line: 'Spare parts', rate: 0, exemptionNotes: ['Cessione intracomunitaria'] },
      buyer: { name: 'Aurora Yachting', vatId: 'HR94577403194' },
    },
    registeredIn('HR'),
    'claimable',
    { placeOfSupply: 'HR', selfAssessed: 250 },
  ],
  [
    'what is called a repair but was sent from a member state, for a private yacht whose company gave its VAT number',
    { vendor: from('DE'), line: 'Antifouling', rate: 0, exemptionNotes: ['Intra-community supply'] },
    { activity: 'private_use' },
    'claimable',
    { treatment: 'intra_eu_acquisition', selfAssessed: 180, recoverable: 0 },
  ],
  [
    'mooring lines that were sent from a member state, and are no berth',
    { vendor: from('DE'), line: 'Mooring lines', rate: 0, exemptionNotes: ['Intra-community supply'] },
    {},
    'claimable',
    { treatment: 'intra_eu_acquisition', selfAssessed: 180 },
  ],
  [
    'goods that were sent, as only the reader understands',
    { vendor: from('SI'), line: 'Spare parts', rate: 0, exemptionNotes: ['46. člen'], vatScheme: 'reverse_charge' },
    {},
    'claimable',
    { treatment: 'intra_eu_acquisition', selfAssessed: 180 },
  ],
  [
    'a fiscal representative, who entertains nobody',
    { ...LEGAL_FEES, line: 'Fiscal representation in France' },
    {},
    'claimable',
    { selfAssessed: 180 },
  ],
  [
    'a yacht that was shipped, filed as travel',
    {
      ...{ vendor: from('NL'), net: 90000, rate: 0, vatAmount: 0, exemptionNotes: ['Reverse charge'] },
      lineItems: [
        { description: 'Transport of M/Y Aurora, Genoa to Palma', total: 90000, category: 'Travel & transport' },
      ],
    },
    {},
    'claimable',
    { nature: 'goods_transport', selfAssessed: 16200 },
  ],
  [
    'a yacht’s transport, as only the reverse charge tells',
    {
      ...{ vendor: from('NL'), net: 9800, rate: 0, vatAmount: 0, exemptionNotes: ['Btw verlegd, art. 196'] },
      lineItems: [
        { description: 'Transport zeiljacht Palma - Zeebrugge', total: 9800, category: 'Travel & transport' },
      ],
    },
    {},
    'claimable',
    { treatment: 'reverse_charge', selfAssessed: 1764 },
  ],
  [
    'what an agent paid',
    { vendor: from('DE'), line: 'Disbursements (at cost)', rate: 0 },
    {},
    'none',
    { treatment: 'outside_scope' },
  ],
  [
    'what an agent paid, with the fee',
    { vendor: from('DE'), line: 'Agency fee and disbursements', rate: 0 },
    {},
    'claimable',
    { selfAssessed: 180 },
  ],
  [
    'disbursements under reverse charge',
    { ...LEGAL_FEES, line: 'Disbursements' },
    {},
    'claimable',
    { selfAssessed: 180 },
  ],
  [
    'fuel for an unconfirmed vessel',
    { line: 'Diesel', rate: 0, exemptionNotes: ['high seas'] },
    {},
    'review',
    { placeRule: 'art. 148' },
  ],
  [
    'goods from a member state',
    { line: 'Diesel', rate: 0, exemptionNotes: ['Intra-community supply'] },
    {},
    'claimable',
    { treatment: 'intra_eu_acquisition', placeOfSupply: 'MT', selfAssessed: 180 },
  ],
  [
    'duty-free fuel in Montenegro for a yacht that does not qualify in the EU',
    { vendor: from('ME'), line: 'Eurodiesel', rate: 0, exemptionNotes: ['Duty-free fuel'] },
    { vesselQualifiesArt148: false },
    'none',
    { treatment: 'import' },
  ],
  [
    'import VAT',
    { line: 'Customs duty' },
    registeredIn('HR'),
    'claimable',
    { treatment: 'import', liable: 'importer' },
  ],
  [
    'a meal that Malta blocks',
    { line: 'Restaurant', vendor: from('FR'), rate: 10 },
    {},
    'not-recoverable',
    { deductiblePct: 0 },
  ],
  [
    'a meal in France for a Turkish company, whose own rules on meals do not bind France',
    { line: 'Restaurant', vendor: from('FR'), rate: 10 },
    { establishment: 'TR' },
    'refund',
    { recovery: 'refund-13th', recoverable: 100 },
  ],
  [
    'a meal in Switzerland for a Maltese company',
    { line: 'Restaurant', vendor: from('CH'), rate: 8.1 },
    {},
    'refund',
    { recovery: 'national-refund', recoverable: 81 },
  ],
  [
    'a meal in an Italian return',
    { line: 'Restaurant', vendor: from('IT'), rate: 10 },
    registeredIn('IT'),
    'claimable',
    { recoverable: 100 },
  ],
])('a purchase: %s', (_name, facts, profile, status, line) => {
  // Wrapping the line in an array also fixes the number of lines, since `toMatchObject` compares
  // the length of arrays while it ignores members that an expected object leaves out. A row with
  // an empty object therefore still demands exactly one line. Amounts are compared exactly: in
  // dinars, half of 2.53 is expected as 1.265, which rounding to cents would turn into 1.27.
  expect(determine(facts, profile)).toMatchObject({ status, lines: [line] });
});

/**
 * The rate comes last and may be left out, which counts as 0. That suits papers under reverse
 * charge, where the items bear no VAT and the company accounts for it.
 */
type Sold = [description: string, total: number, category: Category, vatRate?: number];

/** What a Maltese company is charged abroad. */
function itemsFrom(countryCode: string, items: Sold[], facts: Facts = {}, deductiblePct: number | null = null) {
  // Items carry their own rate and VAT, so the engine need not infer which part of the sum was
  // taxed. An item of 900 at 25% gets 225.
  const lineItems = items.map(([description, total, category, vatRate = 0]) => ({
    ...{ description, total, category, vatRate },
    vatAmount: (total * vatRate) / 100,
  }));
  // The sums are added up from the items, so that the document agrees with its lines and no
  // question arises from a total that they do not come to.
  const vatAmount = sumBy(lineItems, (item) => item.vatAmount);
  const subtotal = sumBy(lineItems, (item) => item.total);
  // No rate is given for the document as a whole, because its items may bear different ones, as
  // bottles at 0 do beside coffee at 25. A single rate here would contradict some of the lines.
  const sums = { subtotal, vatAmount, vatRate: null, total: subtotal + vatAmount };
  // Passed even when no share is set. `isShareSet` asks for a number, so null leaves the decision
  // to the engine, while 0 is a person's answer that nothing can be deducted.
  const overrides = { deductiblePct, reason: null };
  // `facts` is spread last and may replace the seller, the sums or the items. The empty profile
  // keeps the company registered as the fixture has it, which is what makes these purchases
  // foreign ones.
  return determine({ vendor: from(countryCode), ...sums, lineItems, ...facts }, {}, { overrides });
}

// Alone, parts from abroad without VAT may have been handed over on the spot or sent to Malta, and
// the paper does not tell which. Beside a yard's labour there is no such question: they share the
// treatment of the service they belong to.
test('parts that a yard abroad fits and its berth go with its labour, and others wait until a person says whether they were sent', () => {
  const parts: Sold = ['Spare parts', 8000, 'Maintenance & repairs'];
  const labour: Sold = ['Labour, 400 h', 30_000, 'Maintenance & repairs'];
  const berth: Sold = ['Hard standing, 4 weeks', 2000, 'Berthing & port'];
  // The wording “Autoliquidation” covers the whole refit, so the VAT is of all three items: 30,000
  // + 8,000 + 2,000 is 40,000, and 18% of it is 7,200. It is both owed and deducted, which leaves
  // nothing to pay.
  const refit = itemsFrom('FR', [labour, parts, berth], { exemptionNotes: ['Autoliquidation'] });
  expect(refit).toMatchObject({ status: 'claimable', totals: { selfAssessedOutput: 7200, selfAssessedInput: 7200 } });
  // The same parts under three answers. With null the engine asks and accounts for nothing yet;
  // with 100 they count as sent, and 18% of 8,000 is 1,440 on both sides; with 0 they count as not
  // sent, so nothing is owed either.
  const sold = [null, 100, 0].map((share) => itemsFrom('FR', [parts], {}, share));
  expect(sold.map(({ status, totals }) => [status, totals.selfAssessedOutput, totals.selfAssessedInput])).toEqual([
    ['review', 0, 0],
    ['claimable', 1440, 1440],
    ['none', 0, 0],
  ]);
});

// A berth, wages or fuel listed beside an agent's fee may be costs passed on, so the reverse
// charge must not spread to them as it does to the parts in a yard's refit. Where crew are
// themselves what is sold, their wages are the price of the service.
test('an agent’s reverse charge is of its fee, and not of the berth, the wages and the fuel that it lists, but hired crew are a service', () => {
  // Puts a fee of 500 in front of one other item. 18% of the fee is 90; had the berth of 2,000
  // been drawn in as well, the result would be 450.
  const withFee = (...item: Sold) =>
    itemsFrom('FR', [['Agency fee', 500, 'Agency & management'], item], { exemptionNotes: ['Autoliquidation'] });
  expect(withFee('Berth, 3 nights', 2000, 'Berthing & port').totals.selfAssessedOutput).toBe(90);
  expect(withFee('Crew salaries, April', 9000, 'Payroll & crew').totals.selfAssessedOutput).toBe(90);
  // Fuel is treated more carefully than the berth and the wages: it may be goods on which
  // something is owed, so it ends in a question and not in a figure.
  expect(withFee('Diesel', 12_000, 'Fuel & bunkering').status).toBe('review');
  const crew: Sold[] = [
    ['Crew salaries, April', 9000, 'Payroll & crew'],
    ['Social security', 1000, 'Payroll & crew'],
    ['Flights', 500, 'Travel & transport'],
  ];
  // Wages and social security make 10,000, of which 18% is 1,800. The flights of 500 add nothing;
  // with them the sum would be 1,890.
  const hired = itemsFrom('FR', crew, { exemptionNotes: ['Autoliquidation'] });
  expect(hired.totals.selfAssessedOutput).toBe(1800);
});

// The number is the VAT expected back. Small extras at the same rate follow the main purchase: the
// marina's four items make 1,000, and 25% of that is 250. Items without VAT must neither add to
// the sum nor raise a question: the supermarket gives 25% of 20 + 60, which is 20, and the deposit
// of 3 and the rounding of 0.4 leave the results as they are.
test.each<[string, number, Sold[]]>([
  [
    'a marina with its power, water and rubbish',
    250,
    [
      ['Berth', 900, 'Berthing & port', 25],
      ['Shore power', 60, 'Utilities & telecom', 25],
      ['Water', 20, 'Utilities & telecom', 25],
      ['Garbage', 20, 'Berthing & port', 25],
    ],
  ],
  [
    'a supermarket with its coffee, cleaning products and deposits on bottles',
    20,
    [
      ['Café', 20, 'Provisions & supplies', 25],
      ['Cleaning products', 60, 'Provisions & supplies', 25],
      ['Bottle deposit', 3, 'Provisions & supplies'],
    ],
  ],
  [
    'a berth whose total is rounded to whole coins',
    250,
    [
      ['Berth', 1000, 'Berthing & port', 25],
      ['Avrundning', 0.4, 'Other'],
    ],
  ],
])('VAT is reclaimed from abroad of %s', (_name, refundable, items) => {
  // The company has no Croatian registration here, so the VAT is expected in `refundable`; the
  // status also shows that no item of the list sent the whole document to review.
  expect(itemsFrom('HR', items)).toMatchObject({ status: 'refund', totals: { refundable } });
});

// The nature is set by a person, by line index, which turns the default berth into a car and
// brings in the cut. Of 250 one half is deducted and the other lost, so the two totals must add up
// to the VAT charged.
test('a national cut applies unless a person sets the share', () => {
  const car = { lineNature: { 0: 'passenger_car' }, deductiblePct: null, reason: null } as const;
  expect(determine({}, registeredIn('HR'), { overrides: car }).totals).toMatchObject({
    deductibleInReturn: 125,
    notRecoverable: 125,
  });
  // Keeps the nature and adds a share, to show that a share outranks the cut that the nature alone
  // would cause: 80% of 250 is 200, not 125. The reason given is repeated in the note, so that the
  // answer tells where the figure came from.
  const [line] = determine({}, registeredIn('HR'), {
    overrides: { ...car, deductiblePct: 80, reason: 'logbook' },
  }).lines;
  expect(line).toMatchObject({ recoverable: 200, notes: ['Deduction set by a person: 80% — logbook.'] });
});

// A share of 0 answers the question how much comes back. It does not answer whether the company
// owes VAT, and treating the two alike would hide a debt. The cases here are therefore paired: the
// same document without the share and with it.
test('a person who deducts nothing settles what was asked about the VAT charged, and nothing that may be owed', () => {
  const overrides = { deductiblePct: 0, reason: null };
  const german = { ...LEGAL_FEES, rate: 19 };
  expect(determine(german).status).toBe('review');
  // 19% of 1,000 is 190. The document leaves review, but the finding that this VAT was charged
  // wrongly moves into the summary as the reason for the loss, so it is not dropped.
  expect(determine(german, {}, { overrides })).toMatchObject({
    status: 'not-recoverable',
    summary: expect.stringMatching(/^€190.00 of VAT cannot be recovered: DE VAT charged on a service/),
  });
  // No VAT was charged on this fuel, and whether the exemption holds for the vessel is still open.
  // If it does not, VAT may be owed, so giving up the deduction cannot close the question.
  expect(determine({ line: 'Diesel', rate: 0, exemptionNotes: ['high seas'] }, {}, { overrides }).status).toBe(
    'review',
  );
  // Below a threshold, which the profile does not tell.
  const britishWith = (deductiblePct: number | null) =>
    determine(
      LEGAL_FEES,
      { ...registeredIn('HR'), establishment: 'GB' },
      { overrides: { deductiblePct, reason: null } },
    );
  // The expected array holds a single matcher, so this is also a check that no second question is
  // asked.
  expect(britishWith(null).review).toEqual([expect.stringMatching(/^The company must account for GB VAT/)]);
  // Here 0 does settle what may be owed, unlike for the fuel above: it is taken as the answer that
  // the company need not account for this VAT, and the self-assessed output stays 0.
  expect(britishWith(0)).toMatchObject({ status: 'none', totals: { selfAssessedOutput: 0 } });
  // Of a shop that charges no VAT, which only the person knows to have handed them over on the spot.
  const parts = { line: 'Spare parts', rate: 0 };
  // The question itself tells the person which answer to give. The next expectation gives that
  // answer and checks that it works, so the wording and the effect of a share of 0 have to change
  // together.
  expect(determine(parts).review).toEqual([expect.stringMatching(/If they were not, set that none can be deducted.$/)]);
  expect(determine(parts, {}, { overrides }).status).toBe('none');
});

// Two rates are printed but not which item bears which. If all items are deducted alike, the split
// does not matter and the whole 120.20 can be claimed; wine beside parts makes it matter.
test('a receipt that does not tell the rates of its items is asked about only if some are deducted otherwise', () => {
  const vatLines = [
    { rate: 18, taxable: 540, tax: 97.2 },
    { rate: 5, taxable: 460, tax: 23 },
  ];
  const receiptOf = (...descriptions: string[]) => {
    // The items cost just what the two VAT lines tax, 540 and 460, so that amounts agree: 97.20
    // and 23.00 make 120.20, and 1,000 with it is 1,120.20. A third description would get a total
    // of 0.
    const lineItems = descriptions.map((description, index) => ({ description, total: [540, 460][index] ?? 0 }));
    return { vendor: from('MT'), vatRate: null, vatAmount: 120.2, total: 1120.2, vatLines, lineItems };
  };
  const deducted = { status: 'claimable', totals: { deductibleInReturn: 120.2 } };
  expect(determine(receiptOf('Spare parts', 'Diesel'))).toMatchObject(deducted);
  const withWine = receiptOf('Spare parts', 'Wine');
  // The quoted percentage is an average over the whole receipt: 120.20 of 1,000 is 12.02%. It is
  // no rate of any line, which is why the engine asks before it treats the wine apart from the
  // parts.
  expect(determine(withWine).review).toEqual([expect.stringContaining('12.02% of its amount')]);
  const overrides = { deductiblePct: 100, reason: null };
  expect(determine(withWine, {}, { overrides })).toMatchObject(deducted);
});

// Draws the line between doubts that a person's share settles and defects that it cannot mend. A
// verdict of `review` gives way to a share; `invalid` does not where VAT charged on the paper is
// to be deducted.
test('a person who has set a share settles what was to be looked at, but makes no VAT invoice of a paper that is none', () => {
  const repair = { vendor: from('MT'), line: 'Engine repair', rate: 18 };
  // The annotation keeps `verdict` from widening to a plain string, and serves again below, where
  // `typeof doubt` types the variant whose verdict is `invalid`.
  const doubt: DeterminationInput['fiscal'] = { verdict: 'review', notRead: false, reasons: ['amounts unclear'] };
  const overrides = { deductiblePct: 100, reason: null };
  expect(determine(repair, {}, { fiscal: doubt }).status).toBe('review');
  expect(determine(repair, {}, { fiscal: doubt, overrides })).toMatchObject({
    status: 'claimable',
    totals: { deductibleInReturn: 180 },
  });
  // Where VAT is printed in one sum, a part may seem to be on what bears none.
  const lineItems = [
    { description: 'Engine repair', total: 900 },
    { description: 'Insurance', total: 100 },
  ];
  // 162 is 18% of the repair's 900 alone, so the insurance of 100 bears none, but with one sum for
  // both the engine cannot see that and asks. Once a person sets 100, the full 162 is deducted.
  const inOneSum = { ...repair, vatRate: null, vatAmount: 162, total: 1162, lineItems };
  expect(determine(inOneSum).review).toContainEqual(expect.stringMatching(/^VAT charged on insurance/));
  expect(determine(inOneSum, {}, { overrides })).toMatchObject({
    status: 'claimable',
    totals: { deductibleInReturn: 162 },
  });
  // A tax on the premium is no VAT.
  expect(determine({ ...inOneSum, lineItems: lineItems.slice(1) }, {}, { overrides }).status).toBe('review');
  // Of a misread amount, all is no answer.
  expect(determine({ ...repair, vatAmount: 1800 }, {}, { fiscal: doubt, overrides }).status).toBe('review');
  const fiscal: typeof doubt = { ...doubt, verdict: 'invalid' };
  // A paper that fails as a VAT invoice stays in review even at 100%. The lawyer's bill in the
  // next expectation passes with the same verdict, because the VAT there is the company's own to
  // declare and does not rest on what the seller charged.
  expect(determine(repair, {}, { fiscal, overrides }).status).toBe('review');
  expect(determine(LEGAL_FEES, {}, { fiscal, overrides }).status).toBe('claimable');
  const addressedToCompany = false;
  // The share also does not settle whose purchase it was. The paper names somebody else while the
  // company's bank account paid, and that question outlives the answer on the amount.
  expect(determine(repair, {}, { fiscal: doubt, overrides, addressedToCompany, bankDirection: 'out' }).status).toBe(
    'review',
  );
});

// Two reasons lower the deduction at once: a pro rata of 80 and a rule that allows nothing on
// meals. The stricter one decides the result, so it has to be the one that the summary names;
// quoting 80% would suggest that something comes back.
test('a meal that national law blocks gives that as the reason, not the pro rata', () => {
  const meal = { line: 'Restaurant', vendor: from('FR'), rate: 10 };
  expect(determine(meal, { deduction: 'pro_rata', proRataPct: 80 }).summary).toMatch(/MT does not allow .*restaurant/);
});

// A category is chosen for bookkeeping and can be broad: “Travel & transport” holds tolls as well
// as taxis. Where it alone points to a blocked purchase the engine asks, and it decides by itself
// once the seller's name or a person confirms it.
test('a ledger category alone does not decide that VAT is lost', () => {
  const tollIn = (countryCode: string) => ({ line: 'A8, Nice', vendor: from(countryCode), rate: 20 });
  const filed = { paymentCategory: 'Travel & transport' };
  const asked = 'This may come under “passenger transport”, on which FR may not allow';
  // The category comes from the bank transaction here. The expected text names both the suspected
  // nature and the state whose rule would block it, which is what a person needs to answer.
  expect(determine(tollIn('FR'), registeredIn('FR'), filed)).toMatchObject({
    status: 'review',
    review: [expect.stringContaining(asked)],
  });
  // The same category, now on the line item instead of the payment. Where it was recorded makes no
  // difference to its weight, so this must end in review too.
  const { rate, vendor, line: description } = tollIn('FR');
  const lineItems = [{ description, total: 1000, vatRate: rate, category: filed.paymentCategory }];
  expect(determine({ rate, vendor, lineItems }, registeredIn('FR')).status).toBe('review');
  expect(
    determine({ line: 'Stores', rate: 18, vendor: from('MT') }, {}, { paymentCategory: 'Food & dining' }).status,
  ).toBe('review');

  // A word of the description hints at a meal while the category says repairs. Neither is strong
  // enough against the other, so the claim waits for a person instead of being lost or granted.
  const table = { description: 'Café table', total: 1000, vatRate: 18, category: 'Maintenance & repairs' };
  expect(determine({ rate: 18, vendor: from('MT'), lineItems: [table] }).status).toBe('review');

  // The seller's name says that it was a taxi.
  const taxi = { rate, lineItems, vendor: { ...vendor, name: 'Riviera Taxi Service' } };
  expect(determine(taxi, registeredIn('FR')).status).toBe('not-recoverable');

  // Spreads `filed` first, so the misleading category stays in place while a person names the
  // nature. With a berth, 20% of 1,000 is deducted, 200; with passenger transport nothing is,
  // although the category is the same both times.
  const said = (nature: 'passenger_transport' | 'berth') => ({
    ...filed,
    overrides: { lineNature: { 0: nature }, deductiblePct: null, reason: null },
  });
  expect(determine(tollIn('FR'), registeredIn('FR'), said('passenger_transport')).status).toBe('not-recoverable');
  expect(determine(tollIn('FR'), registeredIn('FR'), said('berth')).totals.deductibleInReturn).toBe(200);
  // The question depends on the state: in Croatia the same toll and category raise none, since no
  // rule there turns on the doubt.
  expect(determine({ ...tollIn('HR'), rate: 25 }, registeredIn('HR'), filed).status).toBe('claimable');
});

// Questions about the invoice are worth asking only if VAT hangs on them. The verdict is invalid
// and the paper is in another's name throughout, so the line's text and rate alone decide between
// silence and review.
test('of a flight or a fee without VAT nobody asks whether it is the company’s VAT invoice, but of customs’ paper', () => {
  const paidFor = (line: string, rate = 0) => {
    const fiscal: DeterminationInput['fiscal'] = { verdict: 'invalid', notRead: false, reasons: ['no VAT number'] };
    // `as const` keeps `'out'` a literal, which the union type of `bankDirection` demands. The
    // `fiscal` object keeps its declared type, so its array of reasons stays mutable, as the input
    // wants it.
    const rest = { fiscal, addressedToCompany: false, bankDirection: 'out' } as const;
    return determine({ line, rate }, {}, rest).status;
  };
  expect([paidFor('Flight LCA–ATH'), paidFor('Port dues')]).toEqual(['none', 'none']);
  // Three ways in which VAT may be at stake: a flight that does charge 13%, a line about import
  // VAT that bears none itself, and a repair without VAT, on which the company may owe it. The
  // bare flight and the port dues have none of these.
  expect([paidFor('Flight LCA–ATH', 13), paidFor('Import VAT'), paidFor('Engine repair')]).toEqual([
    'review',
    'review',
    'review',
  ]);
});

test('where no VAT would come back, nobody is asked whose name a paper bears, or for a full invoice', () => {
  const fiscal: DeterminationInput['fiscal'] = { verdict: 'invalid', notRead: false, reasons: ['no VAT number'] };
  // Both registration and establishment are moved to France, so French rules alone decide on the
  // 10% charged. The name and the category vary, and everything else about the invoice stays
  // equally doubtful.
  const inFrance = (name: string, category: Category) => {
    const lineItems = [{ description: '2 nights', total: 1000, vatRate: 10, category }];
    const facts = { vendor: { ...from('FR'), name }, rate: 10, lineItems };
    const rest = { fiscal, addressedToCompany: false, bankDirection: 'out' } as const;
    return determine(facts, { ...registeredIn('FR'), establishment: 'FR' }, rest).status;
  };
  // On the hotel nothing would come back even from a perfect invoice, so its defects are passed
  // over. On the berth the VAT could be deducted, so the same defects are worth a question.
  expect(inFrance('Hôtel du Port', 'Travel & transport')).toBe('not-recoverable');
  expect(inFrance('Port Vauban', 'Berthing & port')).toBe('review');
  const dinner = { documentType: 'receipt', vendor: from('MT'), line: 'Dinner', rate: 18 };
  expect(determine(dinner).status).toBe('not-recoverable');
  // Covers a seller who says that it is outside VAT. At home that ends the matter, but on the bill
  // from France something may still be owed by the company, so it remains a question.
  const ofSmallBusiness = (countryCode: string) => {
    const facts = { vendor: from(countryCode), line: 'Electrical repair', rate: 0, vatScheme: 'not_subject' };
    return determine(facts, {}, { fiscal }).status;
  };
  expect([ofSmallBusiness('MT'), ofSmallBusiness('FR')]).toEqual(['none', 'review']);
});

/** As tills print them. */
const UNNAMED = { addressedToCompany: null };

// 210.08 at 19% bears 39.92 of VAT and makes 250.00, exactly the limit, which is still allowed.
// One cent more and the VAT is lost, with the limit given in the summary. A buyer's name on the
// same large receipt lifts this bar.
test('a German receipt is too large to deduct on only above 250 euros, unless it names the company', () => {
  const facts = { documentType: 'receipt', vendor: LAW_FIRM, buyer: null, line: 'Diesel', net: 210.08, rate: 19 };
  expect(determine({ ...facts, total: 250 }, {}, UNNAMED).status).toBe('refund');
  const large = { ...facts, total: 250.01 };
  expect(determine(large, {}, UNNAMED)).toMatchObject({
    status: 'not-recoverable',
    summary: expect.stringContaining('above DE’s limit of 250 EUR'),
    totals: { notRecoverable: 39.92 },
  });
  expect(determine({ ...large, buyer: CHARTER_COMPANY }).status).toBe('refund');
  // Of a large sum an invoice is worth asking for.
  expect(determine({ ...large, total: 400.01 }, {}, UNNAMED).status).toBe('review');
});

// 22% of 100 is 22. The amount is small, so it is the missing number and not a limit that stops
// the deduction. A person's share of 100 stands in for that number, and the VAT then goes into the
// refund.
test('where a state wants the company’s VAT number on a receipt, one without it deducts nothing until a person has seen it', () => {
  const facts = { documentType: 'receipt', vendor: from('IT'), buyer: null, line: 'Spare parts', net: 100, rate: 22 };
  expect(determine(facts, {}, UNNAMED)).toMatchObject({ status: 'not-recoverable', totals: { notRecoverable: 22 } });
  expect(determine({ ...facts, buyer: CHARTER_COMPANY }).status).toBe('refund');
  const overrides = { deductiblePct: 100, reason: null };
  expect(determine(facts, {}, { ...UNNAMED, overrides }).totals.refundable).toBe(22);
});

// The receipts are of 40 in total before VAT, and what is expected back is small: 25% of it is 10
// on the shackle, and 5 on the toll, of which one half counts. The others give 0, and yet none may
// leave a question behind.
test.each<[string, NonNullable<Facts>, Category, string, number]>([
  ['a market without VAT', { vendor: from('MT'), line: 'Fruit', rate: 0 }, 'Provisions & supplies', 'none', 0],
  ['a market abroad', { line: 'Fruit', rate: 0 }, 'Provisions & supplies', 'none', 0],
  ['a card slip from abroad', { line: 'Card payment', rate: 0 }, 'Other', 'none', 0],
  [
    'a subscription that charges VAT',
    { line: 'Premium Family', rate: 25 },
    'Subscriptions & software',
    'not-recoverable',
    0,
  ],
  ['a chandler abroad', { line: 'Shackle 8 mm', rate: 25 }, 'Maintenance & repairs', 'refund', 10],
  ['a toll', { line: 'Cestarina', rate: 25 }, 'Travel & transport', 'refund', 5],
])('nobody is asked about a small receipt: %s', (_name, facts, category, status, refundable) => {
  const lineItems = [{ description: facts.line, total: 40, vatRate: facts.rate, category }];
  // A till slip without VAT usually lacks what a VAT invoice needs, so those rows get an invalid
  // verdict. The rest take the valid default from `inputOf`, so that an outcome of 0 there is due
  // to the purchase and not to the paper.
  const fiscal: DeterminationInput['fiscal'] =
    facts.rate === 0 ? { verdict: 'invalid', notRead: false, reasons: ['no VAT number'] } : inputOf({}).fiscal;
  // `facts` is spread after the defaults and could replace them, but the line items come last and
  // win, since they carry the category under test.
  const receipt = { documentType: 'receipt', buyer: null, net: 40, ...facts, lineItems };
  // The empty `review` is the point of the table: a status alone would not show that no question
  // was attached to it.
  expect(determine(receipt, {}, { ...UNNAMED, fiscal })).toMatchObject({ status, review: [], totals: { refundable } });
});

// The last two numbers of a row are gathered into `nets`: one amount that counts as small and one
// ten times as large. The crowns must be converted before they are measured, or 5,000 Icelandic
// ones would seem a large purchase.
test.each([
  ['IS', 24, 'ISK', 5000, 50_000],
  ['SE', 25, 'SEK', 1500, 15_000],
])('in any currency a receipt is small up to what is small in euros: %s', (country, rate, currency, ...nets) => {
  const facts = { documentType: 'receipt', vendor: from(country), buyer: null, line: 'Diesel', rate, currency };
  const fiscal: DeterminationInput['fiscal'] = { verdict: 'invalid', notRead: false, reasons: ['no VAT number'] };
  const statusOf = (net: number) => determine({ ...facts, net }, {}, { ...UNNAMED, fiscal }).status;
  // Both amounts have the same defects. On the small one the VAT is given up without a word; on
  // the large one it is worth asking for a proper invoice.
  expect(nets.map(statusOf)).toEqual(['not-recoverable', 'review']);
});

// The slip has a size but no telling text, the course has text but a total of null. An unknown
// total must not pass for a small one, or a purchase of 8,000 would be written off in silence.
test('what spares questions about small receipts decides nothing about large ones, nor about those without a total', () => {
  const slip = { documentType: 'receipt', vendor: from('FR'), buyer: null, line: 'Card payment', net: 8000, rate: 0 };
  const course = { vendor: from('FR'), buyer: null, line: 'Software', net: 8000, rate: 20, total: null };
  for (const facts of [slip, course]) expect(determine(facts, {}, UNNAMED).status).toBe('review');
  const named = { documentType: 'receipt', vendor: from('FR'), line: 'Diesel', net: 8000, rate: 20 };
  // Naming the company is not enough at this size: the receipt is asked about, and the single
  // expected question says what to obtain.
  expect(determine(named).review).toEqual([expect.stringContaining('a full VAT invoice is needed')]);
});

// The Italian seller charged nothing, so the receipt's missing VAT number does no harm. The
// company declares 18% of 200, which is 36, and deducts the same 36; requiring an invoice would
// leave it with the debt alone.
test('what a receipt leaves to the company to declare is deducted without an invoice, too', () => {
  const buyer = { ...CHARTER_COMPANY, vatId: null };
  const facts = { documentType: 'receipt', vendor: from('IT'), buyer, line: 'Software', net: 200, rate: 0 };
  expect(determine(facts).totals).toMatchObject({ selfAssessedOutput: 36, selfAssessedInput: 36 });
});

// For Malta the engine knows no limit and says so, and a person's answer is then enough. For
// Germany the limit is known, and 1,000 with its 19% lies far above it, so the same answer does
// not settle the matter.
test('where a state’s limit for receipts is not known, a person who has set a share settles it', () => {
  const receipt = { documentType: 'receipt', vendor: from('MT'), buyer: null, line: 'Provisions', rate: 18 };
  expect(determine(receipt, {}, UNNAMED).summary).toContain('check whether a full VAT invoice is needed');
  const settled = { ...UNNAMED, overrides: { deductiblePct: 100, reason: null } };
  expect(determine(receipt, {}, settled).status).toBe('claimable');
  expect(determine({ ...receipt, vendor: from('DE'), rate: 19 }, {}, settled).status).toBe('review');
});

// The route is kept so that the answer still tells how the VAT would come back once a proper
// invoice is there. `notRecoverable` is 0 as well: the amount is pending, and counting it as lost
// would be premature.
test('an invalid invoice keeps its route but recovers nothing', () => {
  const answer = determine(
    {},
    {},
    { fiscal: { verdict: 'invalid', notRead: false, reasons: ['no issue date', 'no invoice number'] } },
  );
  // The reasons are joined with a semicolon in the order given, so a change in their order or
  // separator shows up here.
  expect(answer.summary).toContain('To check: Not a valid VAT invoice (no issue date; no invoice number)');
  expect(answer).toMatchObject({
    lines: [{ recovery: 'refund-8th', recoverable: 0 }],
    totals: { refundable: 0, notRecoverable: 0 },
  });
});

test('import VAT that customs leave to the company’s return is declared there, too', () => {
  const vendor = { name: 'Douanes françaises', countryCode: 'FR' };
  // The share defaults to 100, because a declaration waits for a person otherwise. Passing null
  // does not trigger that default: it means that no share is set, which the case with `deduction:
  // 'none'` relies on.
  const paper = (facts: Facts = {}, deductiblePct: number | null = 100, profile = registeredIn('FR')) =>
    determine({ documentType: 'other', vendor, line: 'M/Y Aurora', rate: 20, ...facts }, profile, {
      overrides: { deductiblePct, reason: null },
    }).totals;
  // The two shapes that the results are held against. Left to the return, 20% of 1,000 counts as
  // owed and deducted by the company and not as VAT charged, so `vat` is 0; paid at customs, it is
  // VAT charged and nothing is self-assessed.
  const inReturn = { vat: 0, selfAssessedOutput: 200, selfAssessedInput: 200 };
  const paid = { vat: 200, selfAssessedOutput: 0 };
  expect(paper()).toMatchObject(inReturn);
  // What the company owes does not depend on what it may deduct. Without a right to deduct, the
  // 200 stays as output and the input falls to 0.
  expect(paper({}, null, { ...registeredIn('FR'), deduction: 'none' })).toMatchObject({
    ...inReturn,
    selfAssessedInput: 0,
  });
  // Another paper of the import is counted.
  expect(paper({}, 0)).toMatchObject({ selfAssessedOutput: 0, deductibleInReturn: 0 });
  // Three ways back to VAT that was paid at customs: no French registration and so no return to
  // put it in, a receipt, which shows a payment, and a Maltese office. In Malta the paper has to
  // state that accounting is postponed before the result changes.
  expect(paper({}, 100, {})).toMatchObject(paid);
  expect(paper({ documentType: 'receipt' }, null)).toMatchObject(paid);
  const maltese = { vendor: { name: 'Malta Customs Department', countryCode: 'MT' } };
  expect(paper(maltese)).toMatchObject(paid);
  expect(paper({ ...maltese, exemptionNotes: ['Postponed VAT accounting'] })).toMatchObject(inReturn);
});

test('no VAT is owed or deducted on what a dealer abroad sells second-hand under the margin scheme', () => {
  const facts = { vendor: from('FR'), vatScheme: 'margin_scheme', rate: 0 } as const;
  // The category must not matter: whether the yacht is filed as shopping or as something else, the
  // scheme's wording keeps it from being taken for an acquisition, on which 18% would be owed.
  for (const category of ['Other', 'Shopping & retail']) {
    const lineItems = [{ description: 'M/Y Aurora, 2018', total: 1000, vatRate: 0, category }];
    expect(determine({ ...facts, lineItems })).toMatchObject({ status: 'none', totals: { selfAssessedOutput: 0 } });
  }
});

test('import VAT is deducted on customs’ own paper, whatever it lists, and on a declaration once a person says so', () => {
  // By default an unnamed type of paper, on which the office's name alone lets `isCustomsPaper`
  // recognise it. It bears 18% of 1,000, which is the 180 expected below.
  const paper = (name: string, facts: Facts = {}, deductiblePct: number | null = null, profile = {}) =>
    determine(
      { documentType: 'other', vendor: { name, countryCode: 'MT' }, line: 'Spare parts', rate: 18, ...facts },
      profile,
      { overrides: { deductiblePct, reason: null } },
    );
  const deducted = { status: 'claimable', lines: [{ treatment: 'import' }], totals: { deductibleInReturn: 180 } };
  // Receipts and invoices are taken at once, with no share set. `isCustomsDeclaration` excludes
  // both types, which is the difference from the `other` paper checked next.
  for (const documentType of ['receipt', 'invoice'])
    expect(paper('Malta Customs Department', { documentType })).toMatchObject(deducted);
  // Customs' receipt may be counted beside its declaration.
  expect(paper('Malta Customs Department').review).toEqual([expect.stringMatching(/^A customs declaration/)]);
  expect(paper('Malta Customs Department', {}, 100)).toMatchObject(deducted);
  expect(paper('Malta Customs Department', {}, null, { deduction: 'none' }).status).toBe('not-recoverable');
  // Without an amount of VAT `chargesVat` is false, and `statement` in the next line is not among
  // the types that `isCustomsPaper` accepts. Both papers fall out of its rule although the
  // office's name fits.
  expect(paper('Malta Customs Department', { rate: 0 }).status).toBe('none');
  expect(paper('Malta Customs Department', { documentType: 'statement' }).status).toBe('none');
  // Some customs offices also take the company's own VAT, and write a receipt for it.
  const receipt = (line: string, share: number | null = null) =>
    paper('Malta Tax and Customs Administration', { documentType: 'receipt', line }, share);
  expect(receipt('VAT return, 2nd quarter').review).toEqual([expect.stringMatching(/none if it is of a return/)]);
  // The whole total of 1,077 is printed as VAT and is made up of a return's 1,000 and interest of
  // 77. Such a receipt must not be deducted as import VAT, so it ends in review.
  const charged = { vatAmount: 1077, total: 1077, vatRate: null };
  const lineItems = ['VAT return, 2nd quarter', 'Interest'].map((description, at) => ({
    description,
    total: at ? 77 : 1000,
  }));
  expect(paper('Malta Tax and Customs Administration', { documentType: 'receipt', ...charged, lineItems }).status).toBe(
    'review',
  );
  expect(receipt('VAT return, 2nd quarter', 0).status).toBe('not-recoverable');
  for (const line of ['Import VAT', 'Spare parts']) expect(receipt(line)).toMatchObject(deducted);
  // The direction shows whether a name was recognised. `vatPaperType` gives `invoice` for an
  // office's paper and leaves `other` for the rest, and a paper of type `other` is no purchase.
  const directionOf = (name: string) => paper(name).direction;
  const offices = ['Carinska uprava', 'Uprava carina Crne Gore', 'Hauptzollamt Hamburg', 'HM Revenue & Customs'];
  expect([...offices, 'Antalya Gümrük Müdürlüğü', 'Δ΄ Τελωνείο Πειραιά'].map(directionOf)).toEqual(
    Array(6).fill('purchase'),
  );
  // Forwarders and brokers have customs in their names, too, but the VAT on import is deducted on
  // the office's paper and not on theirs. Other names merely contain the letters, as “Zollinger”
  // begins with the German word, or share a word, as “Carina” does.
  const others = [
    'Grand Harbour Forwarding',
    'Customs Clearance Services Ltd',
    'Malta Customs Brokers',
    'Dogan Marine',
  ];
  const brokers = ['Ege Gümrük Müşavirliği', 'Τελωνειακός Αντιπρόσωπος'];
  expect([...others, 'Zollinger & Söhne', 'Carina Shipping', ...brokers].map(directionOf)).toEqual(
    Array(8).fill('none'),
  );
});

// A wrong charge is normally put right by a corrected invoice. A credit note is that correction
// already, so asking for another would lead in a circle; what remains open is whether the VAT had
// been deducted before.
test('nobody is asked to correct a credit note that takes back wrongly charged VAT', () => {
  const charged = { vendor: LAW_FIRM, line: 'Legal fees', rate: 19 };
  expect(determine(charged).review).toEqual([expect.stringContaining('ask the supplier for a corrected invoice')]);
  const credit = (deductiblePct: number | null) =>
    determine({ ...charged, documentType: 'credit_note' }, {}, { overrides: { deductiblePct, reason: null } });
  // The pattern checks both ends of the question: what the note does, and the answer that settles
  // it if nothing had been deducted. The next expectation then gives that answer.
  expect(credit(null).review).toEqual([
    expect.stringMatching(/^It takes back DE VAT .* set that none can be deducted/),
  ]);
  expect(credit(0)).toMatchObject({
    status: 'not-recoverable',
    totals: { deductibleInReturn: 0, refundable: 0 },
    summary: expect.stringMatching(/cannot be recovered: It takes back DE VAT that was not due.*art\. 44\)\.$/),
  });
});

// By default no bank transaction is linked, so the invoice is simply not the company's and needs
// no attention. Money that left its account is what turns the same paper into a question.
test('another company’s invoice matters only when this one paid it', () => {
  const theirs = { addressedToCompany: false, addressedToGroup: 'Boreas Ltd' };
  expect(determine({}, {}, theirs)).toMatchObject({ direction: 'none', summary: 'No VAT.' });
  const fiscal = { verdict: 'review', notRead: false, reasons: [] } as const;
  // `reasons` is written again because `as const` made the array above it read-only, and the
  // input's type wants one that can be changed.
  const paid = determine({}, {}, { ...theirs, fiscal: { ...fiscal, reasons: [] }, bankDirection: 'out' });
  expect(paid.review).toEqual([expect.stringMatching(/^Addressed to Boreas Ltd/)]);
});

test.each<[string, Facts, object]>([
  ['a charter at home', { line: 'Yacht charter', rate: 18 }, { summary: 'Output VAT 180.00 EUR in the MT return.' }],
  [
    'a charter from a state where the company is not registered',
    { line: 'Yacht charter', rate: 20 },
    { review: [expect.stringMatching(/^20% is not a VAT rate of MT .* add the company’s registration there/)] },
  ],
  [
    'goods to an EU business',
    { line: 'Diesel', rate: 0 },
    { status: 'output', ecSale: { country: 'DE', net: 1000, kind: 'goods' } },
  ],
  [
    'a service without the wording',
    { line: 'Legal fees', rate: 0 },
    { status: 'review', ecSale: { kind: 'services' } },
  ],
  [
    'interest on a loan to a sister company abroad, which has no VAT',
    { line: 'Interest on the loan', rate: 0 },
    { status: 'output', lines: [{ treatment: 'exempt' }], ecSale: null },
  ],
  [
    'a service from outside the EU, which bears no such wording and is in no EC sales list',
    { vendor: { name: 'Aurora Yachting', countryCode: 'GB' }, line: 'Yacht management', rate: 0 },
    { status: 'output', lines: [{ treatment: 'outside_scope' }], ecSale: null },
  ],
  [
    'a fee, and what was paid for the client',
    {
      exemptionNotes: ['Reverse charge'],
      vatAmount: 0,
      lineItems: [
        { description: 'Management fee', total: 600, vatRate: 0 },
        { description: 'Berth', total: 400, vatRate: 0, exemptionReason: 'Disbursement at cost · no VAT' },
      ],
    },
    { status: 'output', ecSale: { net: 600 } },
  ],
  [
    'a charter with the advance for its costs',
    {
      buyer: from('DE'),
      vatAmount: 108,
      lineItems: [
        { description: 'Yacht charter', total: 600, vatRate: 18 },
        { description: 'Provisión de fondos (A.P.A.), M/Y Aurora', total: 400, vatRate: 0 },
      ],
    },
    { status: 'output', totals: { outputVat: 108 } },
  ],
  [
    'a charter that lists its VAT among the items, and leaves the advance out of the subtotal',
    {
      buyer: from('US'),
      ...{ subtotal: 600, vatAmount: 108, total: 1108 },
      lineItems: [
        { description: 'Yacht charter', total: 600, vatRate: 18 },
        { description: 'VAT 18%', total: 108 },
        { description: 'APA', total: 400 },
      ],
    },
    { status: 'output', lines: [{ net: 600, vat: 108 }, { vat: 0 }, { net: 400 }] },
  ],
  [
    'a charter sold to an agency abroad, with a tourist tax and stamp duty, which nobody taxes',
    {
      buyer: LAW_FIRM,
      vatAmount: 180,
      lineItems: [
        { description: 'Yacht charter', total: 1000, vatRate: 18 },
        { description: 'Boravišna pristojba, 8 osoba', total: 112, vatRate: 0 },
        { description: 'Imposta di bollo', total: 2, vatRate: 0, category: 'Taxes & duties' },
      ],
    },
    { status: 'output', totals: { outputVat: 180 } },
  ],
  [
    'a manager’s fee, and costs that one sentence calls disbursements',
    {
      buyer: from('MT'),
      vatAmount: 180,
      exemptionNotes: ['Costs are disbursements, outside the scope of VAT'],
      lineItems: [
        { description: 'Yacht management', total: 1000, vatRate: 18 },
        { description: 'Crew wages', total: 9000, vatRate: 0 },
        { description: 'Fuel', total: 3000, vatRate: 0 },
      ],
    },
    { status: 'output', totals: { outputVat: 180 } },
  ],
  [
    'a total that is rounded to whole coins',
    {
      buyer: from('MT'),
      vatAmount: 180,
      lineItems: [
        { description: 'Yacht management', total: 1000, vatRate: 18 },
        { description: 'Öresavrundning', total: 0.4, vatRate: 0 },
      ],
    },
    { status: 'output', totals: { outputVat: 180 } },
  ],
  [
    'the same in forints, whose smallest coin is of five',
    {
      buyer: from('MT'),
      vatAmount: 180,
      currency: 'HUF',
      lineItems: [
        { description: 'Yacht management', total: 1000, vatRate: 18 },
        { description: 'Kerekítés', total: 2, vatRate: 0 },
      ],
    },
    { status: 'output', totals: { outputVat: 180 } },
  ],
  [
    'a credit note, of which a part gives no reason for having no VAT',
    {
      documentType: 'credit_note',
      buyer: from('MT'),
      vatAmount: 180,
      lineItems: [
        { description: 'Yacht management', total: 1000, vatRate: 18 },
        { description: 'Yacht management', total: 2000, vatRate: 0 },
      ],
    },
    { review: ['No VAT charged and no exemption or reverse charge stated.'] },
  ],
  [
    'a tender sent to another member state, which no word calls goods',
    { buyer: LAW_FIRM, exemptionNotes: ['Intra-Community supply'], line: 'Williams 565, used', rate: 0 },
    { status: 'output', ecSale: { kind: 'goods' } },
  ],
  [
    'services that their invoice calls an intra-Community supply, too',
    { buyer: LAW_FIRM, exemptionNotes: ['Intra-Community supply, reverse charge'], line: 'DPA, 2nd quarter', rate: 0 },
    { status: 'output', ecSale: { kind: 'services' } },
  ],
  [
    'a charter without VAT, of which only the advance is said to be free of it',
    {
      buyer: from('DE'),
      exemptionNotes: ['The APA is held for the charterer and outside the scope of VAT'],
      lineItems: [
        { description: 'Yacht charter', total: 600 },
        { description: 'APA', total: 400 },
      ],
      rate: 0,
    },
    { review: ['No VAT charged and no exemption or reverse charge stated.'] },
  ],
  [
    'crew without VAT, who may be hired out',
    { buyer: from('MT'), line: 'Crew wages, July', rate: 0 },
    { review: ['No VAT charged and no exemption or reverse charge stated.'] },
  ],
  ['the advance alone', { buyer: from('MT'), line: 'APA (30% of the charter fee)', rate: 0 }, { status: 'output' }],
  [
    'a charter without VAT, the advance included',
    { buyer: from('MT'), line: 'Charter fee incl. APA', rate: 0 },
    { review: ['No VAT charged and no exemption or reverse charge stated.'] },
  ],
  [
    'a service outside the EU',
    { line: 'Legal fees', rate: 0, buyer: from('US') },
    { lines: [{ treatment: 'outside_scope' }], ecSale: null },
  ],
  [
    'the balance of a charter with its advance, where only the totals print a rate',
    {
      ...{ net: 40_000, vatAmount: 3000, vatRate: 12, total: 43_000 },
      lineItems: [
        { description: 'Charter fee, 50%', total: 25_000 },
        { description: 'APA', total: 15_000 },
      ],
    },
    {
      status: 'output',
      lines: [
        { net: 25_000, vat: 3000, rate: 12 },
        { net: 15_000, vat: 0 },
      ],
    },
  ],
  [
    'a charter and something untaxed that no word tells, whose average comes near another rate than the printed one',
    {
      ...{ net: 40_000, vatAmount: 3000, vatRate: 12, total: 43_000 },
      lineItems: [
        { description: 'Charter fee, 50%', total: 25_000 },
        { description: 'Extras', total: 15_000 },
      ],
    },
    { status: 'review' },
  ],
])('a sale: %s', (_name, facts, expected) => {
  // The seller and the buyer come first so that a row can replace either of them.
  // `issuedByCompany: true` is what makes the document a sale; the company's name as the seller
  // does not do so by itself. A row's expected part is held against the whole answer and not just
  // one line, so it can also test totals and the EC sales entry. In the charter of 40,000 the
  // 3,000 is exactly 12% of 25,000, whereas over both items it averages 7.5%.
  expect(
    determine({ vendor: CHARTER_COMPANY, buyer: LAW_FIRM, ...facts }, {}, { issuedByCompany: true }),
  ).toMatchObject(expected);
});

// A rate can belong to several states in which the company is registered, and the right return has
// to be picked. A rate that holds in just a part of a state, as 13% does in Corsica, must not win
// over one that fits the state as a whole. The number printed on the invoice can help, and its
// prefix may differ from the country code: Greek numbers begin with EL, while the registration
// says GR.
test.each([
  ['Corsica has, too', CHARTER_COMPANY.vatId, ['FR', 'HR'], 13, 'HR'],
  ['Corsica has, too, though it bears a French number', 'FR40303265045', ['FR', 'HR'], 13, 'HR'],
  ['Madeira has, too', CHARTER_COMPANY.vatId, ['PT', 'IT'], 22, 'IT'],
  ['Malta has, too, but which bears a Greek number', 'EL094259216', ['GR'], 12, 'GR'],
  ['Greece has, too, but which bears a Croatian number', 'HR94577403194', ['GR', 'HR'], 13, 'HR'],
])('a charter at a rate that %s', (_name, vatId, states, rate, country) => {
  // Malta goes first in the list although no row expects it, so an answer that merely took the
  // first registration would fail.
  const registrations = ['MT', ...states].map((state) => ({ country: state }));
  const facts = { vendor: { ...CHARTER_COMPANY, vatId }, buyer: from('DE'), line: 'Yacht charter', rate };
  const { status, registration } = determine(facts, { registrations }, { issuedByCompany: true });
  expect({ status, country: registration?.country }).toEqual({ status: 'output', country });
});

// With no right to deduct, an invalid verdict costs nothing and is not worth a question. Doubts
// about what the company owes are untouched by that, and setting a share of 100 contradicts the
// profile, which brings the questions about the paper back.
test('who deducts nothing, as a private owner, is asked only about what may be owed', () => {
  const fiscal: DeterminationInput['fiscal'] = { verdict: 'invalid', notRead: false, reasons: ['no supplier number'] };
  const asked = (facts: Facts, rest: Partial<DeterminationInput> = {}) =>
    determine(facts, { activity: 'private_use' }, { fiscal, ...rest }).status;
  const dockage = { vendor: from('HR'), line: 'Dockage', rate: 7 };
  expect([asked({}), asked(dockage)]).toEqual(['not-recoverable', 'not-recoverable']);
  expect(asked(dockage, { overrides: { deductiblePct: 100, reason: null } })).toBe('review');
  // It may have paid this for another company.
  expect(asked(LEGAL_FEES, { addressedToCompany: false, bankDirection: 'out' })).toBe('review');
  const taxed = { description: 'Dockage', total: 1000, vatRate: 18, vatAmount: 180 };
  // The second item bears no VAT beside one that bears 180, and the sums agree: 1,000 + 100 + 180
  // is 1,280. A part without VAT on a domestic bill gives rise to no debt, so the list of
  // questions must be empty.
  const lineItems = [taxed, { description: 'Papers', total: 100, vatRate: 0, vatAmount: 0 }];
  const partlyTaxed = { vendor: from('MT'), subtotal: 1100, vatAmount: 180, total: 1280, lineItems };
  expect(determine(partlyTaxed, { deduction: 'none' }, { fiscal }).review).toEqual([]);
});

// Without a table of rates the engine cannot tell whether 10% is right. On a purchase it therefore
// asks for a share, while on a sale what was charged is owed in any case, so 10% of 1,000 is
// declared at once.
test('VAT of a state whose rates are not known is owed on sales, and deducted once a person has said how much', () => {
  const berth = (rest: Partial<DeterminationInput> = {}) =>
    determine({ vendor: from('AU'), rate: 10 }, { establishment: 'AU', registrations: [{ country: 'AU' }] }, rest);
  expect(berth().review).toEqual(['Tolvik does not know the VAT rates of AU — set what can be deducted.']);
  const overrides = { deductiblePct: 100, reason: null };
  expect(berth({ overrides }).summary).toBe('100.00 EUR deductible in the AU return.');
  const charter = { vendor: from('AU'), buyer: from('CA'), line: 'Yacht charter', rate: 10 };
  const sale = (registrations: VatProfileInput['registrations']) =>
    determine(charter, { establishment: 'AU', registrations }, { issuedByCompany: true });
  // A missing registration is a different matter from an unknown rate: VAT was charged and there
  // is no return to declare it in, so the second sale must raise a question.
  expect(sale([{ country: 'AU' }]).summary).toBe('Output VAT 100.00 EUR in the AU return.');
  expect(sale([]).review).toEqual([expect.stringContaining('has no VAT registration in AU')]);
});

// The rate is checked against the day of issue, though the work was done earlier. A person's share
// settles it, and the amount is taken as printed: 19% of 1,000 is 190, not recomputed at the newer
// rate.
test('a rate that changed before the invoice was issued counts once a person has said how much can be deducted', () => {
  const facts: Facts = { vendor: from('RO'), line: 'July’s repairs', rate: 19, issueDate: '2025-08-04' };
  const repairs = (rest: Partial<DeterminationInput> = {}) =>
    determine(facts, { establishment: 'RO', registrations: [{ country: 'RO' }] }, rest);
  expect(repairs().review).toEqual(['19% is not a VAT rate of RO on 2025-08-04 — check the invoice.']);
  const overrides = { deductiblePct: 100, reason: null };
  expect(repairs({ overrides }).summary).toBe('190.00 EUR deductible in the RO return.');
});

// The counterpart of the purchases above, where a one-stop shop gives no return to deduct in. For
// a sale such a registration does count, and the 20% that was charged leads to the French entry,
// not the Maltese one.
test('a charter abroad is declared by a one-stop shop', () => {
  const registrations: VatProfileInput['registrations'] = [{ country: 'MT' }, { country: 'FR', kind: 'oss' }];
  const charter = { vendor: CHARTER_COMPANY, buyer: from('DE'), line: 'Yacht charter', rate: 20 };
  const { summary } = determine(charter, { registrations }, { issuedByCompany: true });
  expect(summary).toBe('Output VAT 200.00 EUR in the FR return.');
});

// The text “Week 28” tells nothing. Hire of a vessel should bear VAT, so naming it leaves the
// question open; a public fee bears none, and naming that closes it.
test('a sale without VAT is asked about until a person says that it is something without VAT', () => {
  const statusAs = (nature: 'vessel_hire' | 'public_fee') => {
    const overrides = { lineNature: { 0: nature }, deductiblePct: null, reason: null };
    return determine({ buyer: from('MT'), line: 'Week 28', rate: 0 }, {}, { issuedByCompany: true, overrides }).status;
  };
  expect([statusAs('vessel_hire'), statusAs('public_fee')]).toEqual(['review', 'output']);
});

test('what a manager passes on abroad was sent as goods if a person says so', () => {
  const lineItems = ['Yacht management', 'Spare parts'].map((description) => ({ description, total: 500 }));
  const facts: Facts = { buyer: LAW_FIRM, exemptionNotes: ['Reverse charge'], rate: 0, lineItems };
  // Returns the rule found for each line. The nature is keyed by index, so 1 changes the spare
  // parts alone and the management fee must keep its rule for services.
  const rulesWith = (lineNature: Record<number, 'goods'>) => {
    const overrides = { lineNature, deductiblePct: null, reason: null };
    return determine(facts, {}, { issuedByCompany: true, overrides }).lines.map(({ placeRule }) => placeRule);
  };
  expect([rulesWith({}), rulesWith({ 1: 'goods' })]).toEqual([
    ['art. 44', 'art. 44'],
    ['art. 44', 'art. 138'],
  ]);
});

test('goods sent abroad stay goods once their payment is filed as revenue', () => {
  const sold = (buyer: ReturnType<typeof from>, exemptionNotes: string[]) => {
    const tender = { buyer, exemptionNotes, line: 'Williams 565, used', rate: 0 };
    const { lines } = determine(tender, {}, { issuedByCompany: true, paymentCategory: 'Charter & revenue' });
    // Puts the questions after the rule in one array, so the expected arrays of a single element
    // show both that the right article was found and that nothing is left to ask.
    return lines.map(({ placeRule, review }) => [placeRule, ...review]);
  };
  expect([sold(LAW_FIRM, ['Intra-Community supply']), sold(from('GB'), ['Export'])]).toEqual([
    [['art. 138']],
    [['art. 146']],
  ]);
});

// The day decides which rates and registrations apply. For a sale an invoice issued before the
// supply fixes it, for a purchase the later supply does, and an earlier supply counts as it
// stands.
test('what is paid ahead of a charter is due with its invoice, and what the company pays ahead is deducted later', () => {
  const dayWith = (supplyDate: string | null, issuedByCompany = true, registrations = MALTESE_CHARTER.registrations) =>
    determine({ line: 'Yacht charter', supplyDate }, { registrations }, { issuedByCompany }).date;
  // The arrow passes the day alone. Handing `dayWith` to `map` directly would also give it the
  // index as `issuedByCompany` and the array as `registrations`.
  expect([null, '2026-03-31', '2026-07-10'].map((day) => dayWith(day))).toEqual([
    '2026-05-12',
    '2026-03-31',
    '2026-05-12',
  ]);
  expect(dayWith('2026-07-10', false)).toBe('2026-07-10');
  // The company's registration starts after the issue and before the supply. On the day of issue
  // there was no return to put the VAT in, so the day of the supply is used instead.
  expect(dayWith('2026-07-10', true, [{ country: 'MT', validFrom: '2026-07-01' }])).toBe('2026-07-10');
  // A credit note is judged by its own date even where it names an earlier supply, so it does not
  // follow the rule for invoices above.
  const credited = determine({ documentType: 'credit_note', line: 'Yacht charter', supplyDate: '2026-03-31' });
  expect(credited.date).toBe('2026-05-12');
});

test('the fingerprint follows the facts, not the order of keys or who saved the profile', () => {
  // Taking `invoiceId` out and putting it back moves the key from the front of the object to its
  // end, with the same value. `sortedJson` orders the keys before hashing, so the two texts are
  // identical.
  const { invoiceId, ...rest } = inputOf({});
  const hash = inputsHash(inputOf({}));
  expect(inputsHash({ ...rest, invoiceId })).toBe(hash);
  // `profileText` sets both members to undefined, and absent members are left out, so saving a
  // profile without changing it does not make stored answers look outdated. The next two cases
  // make sure that a real change in the profile or the document does alter the hash.
  expect(inputsHash(inputOf({}, { updatedBy: 'Ana', updatedAt: '2026-01-01' }))).toBe(hash);
  expect(inputsHash(inputOf({}, { vesselQualifiesArt148: true }))).not.toBe(hash);
  expect(inputsHash(inputOf({ net: 1001 }))).not.toBe(hash);
});

// No treatment names a country for VAT that it finds undue, so only the step by itself shows that it would not be deducted.
test.each([
  ['yes', 250],
  ['no', 0],
] as const)('where the VAT being due is "%s", %d is recovered', (vatCorrect, recoverable) => {
  // Croatia is registered so that the VAT has a return to go into. Otherwise a result of 0 could
  // come from the missing registration and would prove nothing about `vatCorrect`.
  const input = inputOf({}, registeredIn('HR'));
  const { doc, profile } = input;
  // Gives the search for a nature nothing to go by beyond the lines themselves, so no rule of a
  // person or supplier can change what is deducted.
  const natures = { overrides: undefined, supplierRule: null, documentText: '', paymentCategory: null };
  const lines = withNatures(buildLines(doc), natures).map((built) => {
    // Fills in by hand what the steps before would have found. The wordings are empty because no
    // exemption is at issue; the date serves both as the day of the document and for choosing the
    // active registrations.
    const context: LineContext = {
      input,
      sign: 1,
      date: doc.issueDate,
      supplier: vatSystemOf(doc.vendor),
      customer: vatSystemOf(doc.buyer),
      establishment: 'MT',
      registrations: activeRegistrations(profile, doc.issueDate),
      exemptionWording: '',
      documentText: '',
    };
    const purchase = openLine(built, context, [built]);
    // Set after the line is opened and before it is deducted, since `deduct` is to act on this
    // value. The two runs differ in nothing else.
    purchase.line.vatCorrect = vatCorrect;
    // The spread makes a new outer object but shares the same `line`, so what `deduct` writes
    // there is visible through `purchase.line` in the return below. Copying the line as well would
    // lose the result. `deductIn` names the state, which keeps an amount of 0 from being due to a
    // missing one.
    deduct({ ...purchase, deductIn: 'HR' });
    return purchase.line;
  });
  expect(lines).toMatchObject([{ recoverable }]);
});
