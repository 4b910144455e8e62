/*
 * Statement pages are built here from fixtures and checked from the outside: as a printed PDF, as
 * a link that the sandbox verifier judges, and as the text of the payload. The print test follows
 * one link the whole way, from the page to the code scanned off the paper and on to the verifier.
 * The other tests stop at the page or its link, and most of them compare pieces of the payload
 * letter by letter, so that a moved key or a differently written figure fails.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { certifiedSigner } from '#core/identity/statement-keys';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { startCore, startOfflineCore } from '#testing/core';
import {
  cashBook,
  pageOf,
  SIGNING_PUBLIC_KEY,
  statementData,
  statementRequest,
  statementTxn,
} from '#testing/fixtures/statements';
import { readPdf } from '#testing/pdf';
import { startSignedIn } from '#testing/sign-in';
import { printPdf } from '../pdf';

/**
 * Printing forty rows and reading the PDF back can outlast Vitest's default of five seconds.
 */
const PRINT_TIMEOUT_MS = 90_000;

/**
 * Swaps one character inside the value of a link parameter. The key comes with its leading "?" or
 * "&", so "&k" finds "&k=" and not "&ks=". Counting 30 from the start of "?d=" lands on the 28th
 * character of the value. An "A" becomes "B" and all else becomes "A", so the result differs from
 * the link in exactly one place.
 */
function changeCharacter(link: string, key: string): string {
  const place = link.indexOf(`${key}=`) + 30;
  return link.slice(0, place) + (link[place] === 'A' ? 'B' : 'A') + link.slice(place + 1);
}

test('a printed statement is A4 with numbered pages, and its code verifies', {
  timeout: PRINT_TIMEOUT_MS,
}, async () => {
  const { mcId, sandbox, userData, host } = await startSignedIn({ companies: ['aurelia'] });
  // Each currency lengthens the link. With these the code is so dense that a module is thinner than a point.
  const currencies = ['EUR', 'GBP', 'USD', 'CHF', 'NOK', 'SEK', 'DKK', 'AED'];
  // The currencies go round in turn, so the forty rows hold five of each of the eight.
  const transactions = range(40).map((id) =>
    statementTxn(`t${id}`, -10_000.25 - id, { currency: currencies[id % 8], narrative: '<b>Šibenik</b>' }),
  );
  const certified = await certifiedSigner(mcId, 'Sea Holly Ltd');
  const page = await pageOf(statementRequest({ transactions }), statementData({ ...certified, signedAt: nowIso() }));
  const path = join(userData, 'statement.pdf');
  await printPdf(path, page);

  const { pages, sizeMm, scanned } = await readPdf(path);
  expect(sizeMm).toEqual([210, 297]);
  expect(host.shown.printed[0]?.html).toContain('<style data-fonts="brand">');
  // The tags must come out as readable words. Were the narrative put into the page as markup, the
  // PDF would hold only the name, in bold.
  expect(pages.join()).toContain('<b>Šibenik</b>');
  for (const [place, words] of pages.entries()) {
    expect(words).toContain('QZL-12-20250301-20250331');
    expect(words).toContain(`Page ${place + 1} of ${pages.length}`);
  }
  // Guards the premise of the test: a shorter link would print a coarser code, and the scan below
  // would no longer cover the dense one.
  expect(page.verifyUrl.length).toBeGreaterThan(1130);
  expect(scanned).toBe(page.verifyUrl);
  expect(sandbox.verifier.check(page.verifyUrl)).toMatchObject({ verdict: 'verified', summary: { h: page.hash } });
  // Each round starts again from the untouched link, so every one of the four parameters has to be
  // enough on its own to fail the check.
  for (const key of ['?d', '&s', '&k', '&ks']) {
    expect(sandbox.verifier.check(changeCharacter(page.verifyUrl, key)).verdict).toBe('failed');
  }
});

// The link is made once and fetched twice. Only the verifier's set of published keys changes in
// between, so the verdict depends on that and not on the document.
test('an installation’s key verifies only once it is published', async () => {
  const { sandbox } = await startCore();
  const { verifyUrl } = await pageOf(statementRequest());
  expect(await (await fetch(verifyUrl)).text()).toContain('Verification failed');
  sandbox.verifier.publishedKeys.add(SIGNING_PUBLIC_KEY);
  expect(await (await fetch(verifyUrl)).text()).toContain('Signature verified');
});

test('a key that cannot be read leaves the document unsigned, and it says so', async () => {
  const core = await startOfflineCore();
  const signer = {
    // A getter, so that the error comes when the key id is read and not when the signer is put
    // together.
    get kid(): string {
      throw new Error('The keychain is locked.');
    },
    sign: () => '',
  };
  const page = await pageOf(statementRequest(), statementData({ signer }));
  expect(page).toMatchObject({ payload: null, sig: null, verifyUrl: expect.stringContaining(`&h=${page.hash}`) });
  expect(page.words).toContain('This is not a cryptographic signature.');
  expect(page.words).not.toMatch(/Signing key|Ed25519/);
  expect(core.logText()).toContain('statement signing failed');
});

// Of the four transactions, "a" is an own transfer and "d" an exchange. Both count in "txn":4 but
// stay out of the totals, which leaves 12.5 in EUR and 1 under the dash that stands for no
// currency. The order differs by document: "doc" comes before "bk" for a company and after it for
// a cash book.
test('the signed summary keeps its keys in order', async () => {
  const transactions = [
    statementTxn('a', -40),
    statementTxn('b', 12.5),
    statementTxn('c', 1, { currency: '' }),
    statementTxn('d', -11_000, { isExchange: true }),
  ];
  const company = await pageOf(
    statementRequest({ docType: 'company_statement', banks: ['Tolvik', 'Wise'], transactions }),
    statementData({ ownTransfers: ['12:a'], delegation: { cert: '{}', sig: 'x' } }),
  );
  expect(company.payload).toContain(
    '"holder":"Sea Holly Ltd","at":"2025-12-21T18:16:03Z","acc":1,"txn":4,"tot":[{"c":"EUR","i":12.5,"o":0},{"c":"—","i":1,"o":0}],"bal":[{"c":"EUR","b":25000}],"doc":"co","bk":"Tolvik · Wise"}',
  );
  const cash = await pageOf(statementRequest({ cashBook: cashBook(), bankName: ' Book ', accounts: [] }));
  expect(cash.payload).toContain(
    '"holder":"Sea Holly Ltd","acc":0,"txn":0,"tot":[],"bal":[],"bk":"Book","doc":"cash","box":"Captain’s safe","op":[{"c":"EUR","b":500}]}',
  );
});

// One unknown balance spoils the sum of its currency: EUR holds 5 and an unknown, so it is left
// out altogether, as is GBP. Only USD, known in full, is sealed.
test('a balance that is not known is not sealed as zero', async () => {
  const balances = { EUR: [5, null], USD: [7], GBP: [null] };
  const accounts = Object.entries(balances).flatMap(([currency, held]) =>
    held.map((balance, place) => ({ number: `${currency}${place}`, name: 'Main', currency, balance })),
  );
  expect((await pageOf(statementRequest({ accounts }))).payload).toContain('"bal":[{"c":"USD","b":7}]');
});

// Each ending runs to the closing brace, so a key added at the end fails too. The account number
// and IBAN are sealed without spaces and the IBAN in capitals: "40 01" becomes "4001".
test.each([
  ['vat', '"acc":0,"txn":0,"tot":[],"bal":[],"doc":"vat","vat":[],"vnet":0}'],
  [
    'account_certificate',
    '"acc":1,"txn":0,"tot":[],"bal":[],"bk":"Wise","doc":"cert","addr":"","ac":[{"n":"4001","ib":"MT84MALT","bic":"","c":"EUR"}],"vatno":"MT1"}',
  ],
  [
    'payment_confirmation',
    '"acc":1,"txn":1,"tot":[],"bal":[],"bk":"Wise","doc":"pay","pay":{"amt":40,"ccy":"EUR","dt":"2025-03-14","dir":"out","party":"Marina","acct":"","ref":"Berth","br":"","st":"DONE"}}',
  ],
] as const)('%s seals its own facts and no totals', async (docType, ending) => {
  // All three kinds get the same request, with a balance of 5 and a payment of −40, so what is
  // left out follows from the kind alone. The payment is sealed as 40 with the direction "out".
  const facts = { date: '2025-03-14', partnerName: 'Marina', narrative: 'Berth', state: 'DONE' };
  const request = statementRequest({
    docType,
    bankName: 'Wise',
    accountHolder: { name: 'Sea Holly Ltd', companyName: 'Sea Holly Ltd', vatNumber: 'MT1' },
    accounts: [{ number: '40 01', name: 'Main', currency: 'EUR', balance: 5, iban: 'mt84 malt' }],
    transactions: [statementTxn('a', -40, facts)],
  });
  expect((await pageOf(request)).payload).toContain(`"holder":"Sea Holly Ltd",${ending}`);
});
