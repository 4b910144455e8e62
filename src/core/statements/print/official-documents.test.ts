import { expect, test } from 'vitest';
import { pageOf, statementData, statementRequest, statementTxn } from '#testing/fixtures/statements';
import type { StatementTransaction } from '../records';

async function confirmationOf(amount: number, fields: Partial<StatementTransaction>) {
  const transactions = [statementTxn('7', amount, fields)];
  return pageOf(statementRequest({ docType: 'payment_confirmation', transactions }));
}

test.each([
  ['EXECUTED', 'Completed'],
  ['paid_out', 'Completed'],
  ['processing complete', 'Completed'],
  ['On hold', 'Pending'],
  ['processing', 'Pending'],
  ['awaiting settlement', 'Pending'],
  ['unpaid', 'unpaid'],
  ['Unsuccessful', 'Unsuccessful'],
  ['incomplete', 'incomplete'],
  ['NOT_EXECUTED', 'NOT_EXECUTED'],
  ['settlement failed', 'settlement failed'],
  ['abandoned', 'abandoned'],
  [null, 'Recorded'],
])('a payment in the state %s is confirmed as %s', async (state, status) => {
  expect((await confirmationOf(-250, { state })).words).toContain(`Status ${status} Payment confirmation`);
});

test('a confirmation names the sum and the other party, as text', async () => {
  const paid = await confirmationOf(-1250, { partnerName: '<b>Marina</b>', fee: { amount: 0, currency: 'EUR' } });
  expect(paid.words).toContain('above — −1,250.00 EUR to &lt;b&gt;Marina&lt;/b&gt; — as recorded');
  expect(paid.words).toContain('Fee 0.00 EUR');
  const byCard = await confirmationOf(-9, { partnerName: null, merchant: 'Riviera Taxi' });
  expect(byCard.words).toContain('Beneficiary Riviera Taxi');
  expect(byCard.payload).toContain('"party":"Riviera Taxi"');
  const received = await confirmationOf(40, { partnerName: null });
  expect(received.words).toContain('above — +40.00 EUR — as recorded');
  expect(received.words).not.toContain('Fee');
});

test('a payment that is confirmed anew once it is completed gets a fingerprint of its own', async () => {
  const hashOf = async (state: string) => (await confirmationOf(-250, { state })).hash;
  expect(await hashOf('completed')).toBe(await hashOf('completed'));
  expect(await hashOf('completed')).not.toBe(await hashOf('pending'));
});

test.each([
  ['vat', 'VAT No VAT data is available for this period.'],
  ['vat_return', 'VAT return No VAT data is available for this period.'],
  ['account_certificate', 'the account holder holds the 0 accounts listed above'],
  ['account_card', 'Sea Holly Ltd Receiving accounts No IBANs available.'],
  ['payment_confirmation', '+0.00 Recorded Direction Transfer Date — Payer — Reference —'],
] as const)('%s prints without data or a key, and does not claim to be signed', async (docType, sentence) => {
  const request = statementRequest({ docType, accounts: [], accountHolder: null });
  const { words } = await pageOf(request, statementData({ signer: null }));
  expect(words).toContain(sentence);
  expect(words).not.toMatch(/digitally signed|Signing key|Signed —/);
});

test('a card tells of paying by the UID only when there is one', async () => {
  const cardOf = async (tolvikUid: string | null) =>
    (await pageOf(statementRequest({ docType: 'account_card', accountHolder: { name: 'Sea Holly Ltd', tolvikUid } })))
      .words;
  expect(await cardOf('c1')).toContain('entering the Tolvik UID');
  expect(await cardOf(null)).not.toContain('UID');
});

test('a certificate confirms no IBANs where it shows none', async () => {
  const confirmed = async (iban?: string) => {
    const accounts = [{ number: '40012345', name: 'Business', currency: 'EUR', balance: 0, iban }];
    const { words } = await pageOf(statementRequest({ docType: 'account_certificate', accounts }));
    return /and that the (.*?) shown/.exec(words)?.[1];
  };
  expect(await confirmed()).toBe('internal numbers');
  expect(await confirmed('MT84MALT011000012345')).toBe('internal numbers, IBANs and BICs');
});

test('a certificate counts distinct currencies, and a card groups the numbers in fours', async () => {
  const accounts = ['EUR', 'EUR', 'USD', ''].map((currency, place) => ({
    number: `4001234${place}`,
    name: 'Business',
    currency,
    balance: 0,
    iban: place === 0 ? 'MT84M ALT0110 00012345' : null,
  }));
  const certificate = await pageOf(statementRequest({ docType: 'account_certificate', accounts }));
  expect(certificate.words).toContain('Accounts 4 Currencies 2');
  const card = await pageOf(statementRequest({ docType: 'account_card', accounts, bankName: 'Wise' }));
  expect(card.words).toContain('MT84 MALT 0110 0001 2345 Wise · EUR 4001 2341 Wise · EUR');
});
