/*
 * Checks the pure parts of the transaction facts: wording of ages, choice of panes, summing of
 * VAT, guessing of a country, and the order in which a line's VAT is decided. The cases begin from
 * a complete record or document and override just the fields that matter. Those on VAT feed the
 * result of `buildVatByTransfer` into `lineVatOf`, so the two are also tested together. The age
 * cases take their stamps from the test clock, which has to be started first.
 */
import { expect, test } from 'vitest';
import { now } from '#shared/clock';
import { startClock } from '#testing/clock';
import { storedTransaction } from '#testing/fixtures/bank-records';
import { fmtAgo, fmtAgoShort } from './ago';
import { buildVatByTransfer, inferTxnCountry, lineVatOf, type VatDocument } from './line-vat';
import { txnPanes } from './panes';

/**
 * A document linked to transfer 't' of client 1 with 10 EUR of VAT. It has no claim and no country
 * unless `fields` says so.
 */
function linked(fields: Partial<VatDocument>): VatDocument {
  return {
    managedClientId: 1,
    linkedTransferId: 't',
    linkedTransferMc: null,
    vatAmount: 10,
    vatClaimStatus: null,
    vatClaimable: null,
    vatClaimReason: null,
    currency: 'EUR',
    vendor: { countryCode: null },
    ...fields,
  };
}

// 3580 seconds round to 60 minutes, which the long form turns into an hour while the short form
// keeps minutes. A stamp in the future gives a negative count and reads as 'just now'.
test.each([
  [3580, '1h ago', '60 min ago'],
  [90, '2m ago', '2 min ago'],
  [-500, 'just now', 'just now'],
  [8 * 86_400, expect.stringMatching(/^\d Jun 2026$/), '8 d ago'],
])('%i seconds ago, as the database writes it', (seconds, long, short) => {
  startClock();
  // Cuts the milliseconds and the 'Z' and puts a space for the 'T', which leaves a stamp without a
  // zone.
  const stamp = new Date(now() - seconds * 1000).toISOString().slice(0, 19).replace('T', ' ');
  expect([fmtAgo(stamp), fmtAgoShort(stamp)]).toEqual([long, short]);
});

test('the facts repeat nothing, and name a fee of nothing only once the bank has reported it', () => {
  // The narrative equals the partner name once trimmed, so no description appears. The partner
  // equals the merchant, so no counterparty line appears either.
  const txn = storedTransaction({ merchant: 'Spar', partnerName: 'Spar', narrative: ' Spar ', cardLast4: '4417' });
  const [transaction, merchant, ...rest] = txnPanes(txn, false);
  expect(merchant).toEqual({
    label: 'Merchant',
    facts: [
      ['Merchant', 'Spar'],
      ['Card', '•• 4417'],
    ],
  });
  expect(rest).toEqual([]);
  expect(transaction?.facts.filter(([label]) => /Description|Fee/.test(label))).toEqual([]);
  expect(txnPanes(txn, true)[0]?.facts).toContainEqual(['Fee / commission', '€0.00']);
});

test('documents add their VAT per currency, under the bank of the link, and the strongest claim holds', () => {
  // The first two add up to 15.1 EUR. The second has no status but a claimable amount, so it
  // counts as 'claimable' and outranks 'pending'; having no reason, it leaves 'waiting' in place.
  // The USD document ranks lower and changes only the other currencies. Zero VAT still makes an
  // entry, under bank 2, while null VAT makes none.
  const byTransfer = buildVatByTransfer([
    linked({ vatClaimStatus: 'pending', vatClaimReason: 'waiting' }),
    linked({ vatAmount: 5.1, vatClaimable: 5.1, vendor: { countryCode: 'mt' } }),
    linked({ vatAmount: 7, currency: 'USD', vatClaimStatus: 'none', vatClaimReason: 'foreign' }),
    linked({ vatAmount: 0, linkedTransferMc: 2 }),
    linked({ vatAmount: null, linkedTransferId: 'u' }),
  ]);
  expect([...byTransfer.keys()]).toEqual(['1:t', '2:t']);
  expect(byTransfer.get('1:t')).toEqual({
    amount: 15.1,
    currency: 'EUR',
    otherCurrencies: { USD: 7 },
    status: 'claimable',
    country: 'MT',
    reason: 'waiting',
  });
});

// The cases follow the order of the sources. 'FRANCE' is found through its first three letters,
// and 'QQ12' has the shape of an IBAN head but names no country.
test.each([
  [{ merchantCountry: 'ITA', partnerCountryCode: 'DE' }, 'IT'],
  [{ narrative: 'Berth in FRANCE' }, 'FR'],
  [{ narrative: 'Berth', partnerAccount: ' mt84 MALT' }, 'MT'],
  [{ narrative: 'QQ12 no such place' }, null],
])('the country of %o is %s', (fields, country) => {
  expect(inferTxnCountry(storedTransaction(fields))).toBe(country);
});

test('a line is exempt first, then follows its documents, then the standard rate', () => {
  // With 18 percent included, 118 holds 118 × 18 / 118 = 18 of VAT.
  const txn = storedTransaction({ amount: -118, partnerCountryCode: 'MT' });
  const documents = buildVatByTransfer([linked({})]).get('1:t');
  const sources = { status: undefined, documents: undefined, rates: { MT: 18 } };
  expect(lineVatOf({ ...txn, category: 'FX' }, { ...sources, documents }).source).toBe('exempt');
  expect(lineVatOf(txn, { ...sources, status: 'exempt_own_funds' }).source).toBe('exempt');
  expect(lineVatOf(txn, { ...sources, documents })).toMatchObject({ source: 'invoice', vat: 10, country: 'MT' });
  expect(lineVatOf(txn, sources)).toMatchObject({ source: 'estimate', vat: 18, rate: 18 });
  expect(lineVatOf(txn, { ...sources, rates: {} })).toMatchObject({ source: 'none', country: 'MT' });
});
