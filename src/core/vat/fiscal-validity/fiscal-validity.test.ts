/*
 * Feeds variations of one valid Italian invoice to `assessFiscalInvoice` and compares the verdict,
 * the flags and the wording of the checks. A helper lays each change over the base invoice, so a
 * case shows only what differs from it. The large table covers one rule or edge per row; the tests
 * after it cover VIES, the addressee read back from stored checks, unread documents and the words
 * for exemptions. Since the details are compared literally, a changed wording in the checks needs
 * a change here too.
 */
import { expect, test } from 'vitest';
import { records } from '#shared/values';
import type { FiscalDocument } from '../document';
import { statedExemption } from '../fiscal-rules';
import { assessFiscalInvoice } from './index';
import { addressedOf, type FiscalContext } from './record';

/**
 * The figures agree with each other: 22% of 100 is 22, which makes 122. A case that changes one of
 * them has to change the others as well, or it fails the sums too.
 */
const invoice: FiscalDocument = {
  documentType: 'invoice',
  invoiceNumber: '17/A',
  issueDate: '2024-05-10',
  subtotal: 100,
  vatAmount: 22,
  vatRate: 22,
  total: 122,
  vendor: { name: 'Cantiere Sole Srl', vatId: '12345678903', countryCode: 'IT' },
  buyer: { name: 'Blue Horizon Marine Ltd' },
};

/**
 * The changes replace whole fields, so a new `vendor` keeps nothing of the old one. The context
 * comes last and can replace the day or the company.
 */
function assess(changes: FiscalDocument, context?: FiscalContext) {
  const company = { names: ['Blue Horizon Marine Ltd'], vatIds: ['MT12345678'] };
  return assessFiscalInvoice({ ...invoice, ...changes }, { today: '2024-05-10', company, ...context });
}

/**
 * Returns a partial document rather than a tier, so that it can be spread among other changes.
 */
function tier(taxable: number, tax: number, rate = 22): FiscalDocument {
  return { vatLines: [{ taxable, tax, rate }] };
}

test('a complete invoice passes every check, in order', () => {
  // The invoice prints the number without a prefix. The lookup knows it only with IT in front, so
  // this also proves that the completed number is the one asked about.
  const viesOf = (vatId: string) => ({ valid: vatId === 'IT12345678903', checkedAt: '2024-04-01 08:00:00' });
  const { checks, ...rest } = assess({}, { viesOf });
  expect(rest).toMatchObject({ verdict: 'valid', flags: [], supplierVatId: 'IT12345678903', supplierCountry: 'IT' });
  // The list is exact, so it also shows what is left out: without a part free of VAT and without
  // reverse charge, the checks for an exemption and for the customer's number are not made.
  expect(checks.map(({ code, detail }) => `${code}: ${detail}`)).toEqual([
    'tax-document: invoice',
    'invoice-number: number 17/A',
    'issue-date: dated 2024-05-10',
    'issue-date-plausible: date plausible',
    'supplier-name: Cantiere Sole Srl',
    'supplier-tax-number: IT12345678903 (Italy, check digit ok)',
    'supplier-tax-number-valid: IT12345678903 (Italy, check digit ok)',
    'supplier-vies: IT12345678903 registered in VIES (checked 2024-04-01)',
    'customer-named: Blue Horizon Marine Ltd',
    'customer-is-company: addressed to Blue Horizon Marine Ltd',
    'amounts-add-up: amounts add up',
    'rates-of-country: 22% (IT)',
  ]);
});

/**
 * The whole 122 stands at 0% with no reason given. That passes for a supplier outside the EU and
 * fails for one in Italy.
 */
const ABROAD: FiscalDocument = { ...tier(122, 0, 0), subtotal: 122, vatAmount: 0, vatRate: 0 };
/** Of goods worth 5,150, on which VAT and a duty are paid. */
const CUSTOMS: FiscalDocument = {
  vendor: { name: 'Malta Customs Department', countryCode: 'MT' },
  ...{ subtotal: 5150, vatRate: 18, vatAmount: 927, total: 1077 },
};
/**
 * Without the slashes it has 11 digits, within the 10 to 13 that are accepted for a German
 * supplier. The same number from a Portuguese one counts as missing.
 */
const STEUERNUMMER = { scheme: 'TIN', value: '143/150/12345' };
/** Whose food is taxed at 0%. */
const MALTESE_GROCER = { name: 'Borg Provisions', vatId: 'MT16171823' };
/**
 * Added on top of the taxed sums: 122 and 12 make the 134 that passes below, while 140 leaves 6
 * unexplained.
 */
const TOURIST_TAX = { description: 'Tassa di soggiorno', total: 12, vatRate: 0 };
/**
 * As an invoice the sums fail, since 5150 and 927 make 6077. As customs' own paper they are not
 * checked, because the total of 1077 holds only the VAT and 150 of duty.
 */
const SUMS = 'subtotal 5150.00 + VAT 927.00 ≠ total 1077.00';
/** Of which the customer pays 20 % of the first item to the tax office. */
const FEE: FiscalDocument = {
  ...{ subtotal: 1560, vatAmount: 343.2, total: 1603.2 },
  lineItems: [
    { description: 'Assistenza fiscale', total: 1500, vatRate: 22 },
    { description: 'Contributo cassa previdenza 4%', total: 60, vatRate: 22 },
  ],
};
/**
 * In the order in which the checks are made. The first is also used alone, for suppliers who lack
 * a number but show no unexplained part without VAT.
 */
const LACKING = ['no supplier VAT / tax number', 'a 0% / exempt part with no stated exemption'] as const;

test.each<[FiscalDocument, string, ...string[]]>([
  [{ documentType: 'proforma' }, 'invalid', 'a pro-forma is a payment request, not a VAT invoice'],
  [{ documentType: 'payment_proof' }, 'invalid', 'a payment proof is not a VAT invoice'],
  [{ invoiceNumber: ' ', issueDate: '10.5.2024' }, 'invalid', 'no invoice number', 'no issue date'],
  [{ documentType: 'receipt', invoiceNumber: null, buyer: null }, 'valid'],
  [{ issueDate: '2024-05-11' }, 'valid'],
  [{ issueDate: '2024-05-12' }, 'review', 'dated in the future (2024-05-12)'],
  [{ issueDate: '1999-12-31' }, 'review', 'implausible date 1999-12-31'],
  [{ vendor: null }, 'invalid', 'no supplier name', 'no supplier VAT / tax number'],
  [{ buyer: { name: 'Red Sky Ltd' } }, 'review', 'addressed to “Red Sky Ltd”, not Blue Horizon Marine Ltd'],
  [{ total: null }, 'review', 'no total'],
  [{ total: 122.02 }, 'valid'],
  [{ total: 122.03 }, 'review', 'subtotal 100.00 + VAT 22.00 ≠ total 122.03'],
  // What is asked for is rounded to whole coins.
  [{ ...tier(100.4, 22.09), subtotal: 100.4, vatAmount: 22.09, total: 122 }, 'valid'],
  [{ ...tier(100.42, 22.09), subtotal: 100.42, vatAmount: 22.09, total: 123 }, 'valid'],
  [{ ...tier(437, 22, 5), currency: 'HUF', subtotal: 437, vatAmount: 22, vatRate: 5, total: 460 }, 'valid'],
  [{ ...tier(100, 22.2), vatAmount: 22.2, total: 122.2 }, 'review', '22% of 100.00 is not 22.20'],
  [{ ...tier(-100, -22.1), subtotal: -100, vatAmount: -22.1, total: -122.1 }, 'valid'],
  [tier(200, 44), 'review', 'VAT lines 44.00 ≠ VAT 22.00; VAT lines 244.00 exceed the total 122.00'],
  [{ ...tier(100, 22), subtotal: null, total: 150 }, 'review', 'VAT lines 122.00 ≠ total 150.00'],
  [{ ...tier(100, 22), subtotal: 128, total: 150 }, 'review', 'a 0% / exempt part with no stated exemption'],
  [{ ...tier(100, 22), subtotal: 128, total: 150, lineItems: [{ exemptionReason: 'Esente IVA' }] }, 'valid'],
  [{ ...tier(100, 22), subtotal: 128, total: 150, documentType: 'receipt' }, 'valid'],
  [{ ...tier(100, 18, 18), vatAmount: 18, vatRate: 18, subtotal: 140, total: 158, vendor: MALTESE_GROCER }, 'valid'],
  [{ ...tier(100, 22), total: 134, lineItems: [TOURIST_TAX] }, 'valid'],
  [{ ...tier(100, 22), subtotal: null, total: 134, documentType: 'receipt', lineItems: [TOURIST_TAX] }, 'valid'],
  [{ total: 140, lineItems: [TOURIST_TAX] }, 'review', 'subtotal 100.00 + VAT 22.00 ≠ total 140.00'],
  [FEE, 'valid'],
  [{ ...FEE, ...tier(1560, 343.2) }, 'valid'],
  [{ ...FEE, total: 1615.2, lineItems: [...(FEE.lineItems ?? []), TOURIST_TAX] }, 'valid'],
  [{ vatAmount: 24, vatRate: 24, total: 104, vendor: { name: 'Nautikos E.E.', vatId: 'EL094259216' } }, 'valid'],
  [{ ...FEE, total: 1693.2 }, 'review', 'subtotal 1560.00 + VAT 343.20 ≠ total 1693.20'],
  [{ ...FEE, vatAmount: 0, total: 1260 }, 'review', 'subtotal 1560.00 + VAT 0.00 ≠ total 1260.00'],
  [{ vatRate: 25, supplyDate: '2024-04-30' }, 'review', '25% is not a IT VAT rate on 2024-04-30'],
  [
    { vendor: { name: 'Coral Slipways', vatId: '51824753556', countryCode: 'AU' } },
    'review',
    'the VAT rates of AU are not known',
  ],
  [
    { vatScheme: 'reverse_charge', exemptionNotes: ['Art. 196'] },
    'review',
    'reverse charge without the customer’s VAT number',
  ],
  // The reader also knows it in languages that the words lack.
  [
    {
      ...ABROAD,
      vatScheme: 'reverse_charge',
      exemptionNotes: ['Odwrotne obciążenie'],
      buyer: { name: 'Blue Horizon Marine Ltd', vatId: 'MT12345678' },
    },
    'valid',
  ],
  // German invoices may bear another tax number.
  [{ vatRate: 19, vendor: { name: 'Segel Kiel', countryCode: 'DE', taxIds: [STEUERNUMMER] } }, 'valid'],
  [{ vendor: { name: 'Velas do Sol', countryCode: 'PT', taxIds: [STEUERNUMMER] } }, 'invalid', LACKING[0]],
  // Suppliers outside the EU who charge no VAT write their invoices by other rules.
  [{ ...ABROAD, vendor: { name: 'Blue Reef Charts Inc.', countryCode: 'US' } }, 'valid'],
  [{ ...ABROAD, vendor: { name: 'Solent Rigging Ltd', countryCode: 'GB', vatId: 'GB123456789' } }, 'valid'],
  [{ ...ABROAD, vendor: { name: 'Cantiere Sole Srl', countryCode: 'IT' } }, 'invalid', ...LACKING],
  [{ vatRate: 20, vendor: { name: 'Solent Rigging Ltd', countryCode: 'GB' } }, 'invalid', LACKING[0]],
  // A small invoice may print no more than the rate.
  [
    { vatRate: 20, subtotal: null, vatAmount: null, vendor: { name: 'Solent Rigging Ltd', countryCode: 'GB' } },
    'invalid',
    LACKING[0],
  ],
  // Customs' own paper is no invoice.
  [{ ...CUSTOMS, documentType: 'other' }, 'valid'],
  [{ ...CUSTOMS, documentType: 'receipt', buyer: null }, 'review', 'the customer is not named'],
  [{ ...CUSTOMS, buyer: { name: 'Red Sky Ltd' } }, 'review', 'addressed to “Red Sky Ltd”, not Blue Horizon Marine Ltd'],
  [{ ...CUSTOMS, documentType: 'statement' }, 'invalid', 'a statement is not a VAT invoice', LACKING[0], SUMS],
  [{ ...CUSTOMS, vendor: { name: 'Malta Customs Brokers', countryCode: 'MT' } }, 'invalid', LACKING[0], SUMS],
])('%j is %s', (changes, verdict, ...failures) => {
  const result = assess(changes);
  // Comparing the full list makes a row fail on an unexpected extra failure too, not just on a
  // missing one.
  expect([result.verdict, ...result.checks.filter(({ ok }) => !ok).map(({ detail }) => detail)]).toEqual([
    verdict,
    ...failures,
  ]);
});

test('VIES counts only for a well-formed number, and under reverse charge', () => {
  // The same negative answer is used three times; what it leads to depends on the scheme and on
  // the number.
  const unregistered = { vies: { valid: false } };
  expect(assess({ vatScheme: 'reverse_charge' }, unregistered).flags).toContain('supplier-vies');
  // Without reverse charge the failed check is only informative, so it touches neither the flags
  // nor the verdict.
  expect(assess({}, unregistered).verdict).toBe('valid');
  // The last digit is changed from 3 to 4, which breaks the check digit. No valid number is left
  // to ask about, so the VIES check is not made and only the number itself is flagged.
  expect(assess({ vendor: { name: 'Sole', vatId: 'IT12345678904' } }, unregistered)).toMatchObject({
    flags: ['supplier-tax-number-valid'],
    supplierVatId: null,
  });
});

test('the stored checks tell whom a document is addressed to, unless the company issued it', () => {
  // `addressedOf` works on checks as they are stored, so the fresh ones are turned into plain
  // records first.
  const stored = (changes: FiscalDocument) => records(assess(changes).checks);
  // Pins the stored form itself: the code directly followed by its outcome.
  expect(JSON.stringify(stored({}))).toContain('"code":"customer-is-company","ok":true');
  expect(addressedOf(stored({}))).toBe(true);
  // The name fits but the VAT number does not, and that counts as not addressed to the company.
  expect(addressedOf(stored({ buyer: { name: 'Blue Horizon Marine', vatId: 'MT99999999' } }))).toBe(false);
  // Here the company is the supplier. Even a match with a differing number is enough to skip the
  // check, so the answer is null and not false.
  expect(addressedOf(stored({ vendor: { name: 'Blue Horizon Marine', vatId: 'MT99999999' } }))).toBeNull();
  expect(addressedOf([])).toBeNull();
});

test('a document that is not read gets that one check', () => {
  // The base invoice prints a valid supplier number, but the assessment stops before looking at
  // it, hence the null.
  expect(assess({}, { read: false })).toMatchObject({
    verdict: 'review',
    checks: [{ code: 'not-read' }],
    supplierVatId: null,
  });
});

test('an exemption is found however it is worded, and no ordinary rate passes for one', () => {
  const found = [
    'Article 148',
    'čl. 25',
    'art.262',
    '0% VAT',
    '0,00 % PDV',
    'Reverse-charge',
    'tax-free',
    'Oslobođeno',
    'Steuerschuldnerschaft des Leistungsempfängers',
    'Inversión del sujeto pasivo',
    'btw verlegd',
    'Cessione intracomunitaria',
    'Isento',
    'Vrijgesteld van btw',
    'Exento de IVA',
    'Suplidos',
    'Fuori campo IVA',
    'Non soumis à la TVA',
    'Durchlaufende Posten',
    'Χωρίς ΦΠΑ – άρθρο 27',
    'ΑΝΤΙΣΤΡΟΦΗ ΕΠΙΒΑΡΥΝΣΗ',
    'Taxe de séjour',
  ];
  // The first has "art" and a digit, but inside another word. The others have a zero right before
  // the percent sign that belongs to a larger rate, as in 20% or 7,00 %.
  const missed = ['Spare part 5', '20% VAT', '10 % PDV', '21.0% VAT', '7,00 % MwSt'];
  // One comparison covers both directions: a phrase that is not recognised shortens the result,
  // and an ordinary rate taken for an exemption lengthens it.
  expect([...found, ...missed].filter(statedExemption)).toEqual(found);
});
