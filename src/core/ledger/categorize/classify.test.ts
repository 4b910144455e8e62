/*
 * Runs passes against the sandbox's model and checks both what is stored and how often the model
 * was asked. A scripted answer can also act while the request is open: it files a row, adds
 * payments or cuts the connection. Most cases depend on several calls for one bank, since failed
 * merchants are remembered from one pass to the next.
 */
import { beforeEach, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { merchantsAnswer } from '#sandbox/model/answers/merchants';
import { range } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore, type TestCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { countStored, getStored, getStoredOne } from '../transaction-lists';
import { setCategory, upsertTransactions } from '../transactions';
import { categorizeStored, pendingMerchantCount } from './index';
import { recheckCategories } from './recheck';

/**
 * Set anew before each test, so no learnt merchant, failure or request count carries over.
 */
let core: TestCore;
let bank: number;

beforeEach(async () => {
  core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  bank = addLocalBank('Sea Holly Ltd');
});

/**
 * Read again at each call, because the list grows with every pass.
 */
const requests = () => core.sandbox.model.calls.filter(({ name }) => name === 'merchants');

/** A merchant key has no digits, so each marina is told apart by letters. */
function marinaPayments(count: number) {
  // Turns each digit into a letter, so that 0 gives 'A' and 12 gives 'BC'.
  const letters = (index: number) => String(index).replace(/\d/g, (digit) => 'ABCDEFGHIJ'.charAt(Number(digit)));
  return range(count).map((index) => bankTransaction({ id: index, partnerName: `Marina ${letters(index)}` }));
}

// A request takes up to 40 merchants, so 90 need three. The fee and the station are filed by rule,
// which makes 92 rows without a further request.
test('90 new merchants take three requests, and serve every company afterwards', async () => {
  upsertTransactions(bank, [
    ...marinaPayments(90),
    bankTransaction({ id: 'fee', type: 'FEE' }),
    bankTransaction({ id: 'station', merchant: 'INA Hvar' }),
  ]);
  expect(await categorizeStored(bank)).toEqual({ classified: 92 });
  expect(countStored(bank, { category: 'Berthing & port' })).toBe(90);
  expect(requests()[0]?.prompt.system).toContain('"Sea Holly Ltd"');

  // Another company meets the first marina and finds it in the cache, so the count of requests
  // stays at three.
  const other = addLocalBank();
  upsertTransactions(other, marinaPayments(1));
  await categorizeStored(other);
  expect(getStoredOne(other, 0)).toMatchObject({ category: 'Berthing & port', categorySource: 'cache' });
  expect(requests()).toHaveLength(3);
});

test("a person's choice survives a pass and a re-check, even when made while the model is asked", async () => {
  // The choice is made inside the answer, after the question has gone out and before the result is
  // stored. The answer still names all three marinas, so only the source of the row can hold it
  // back.
  const chooseAndAnswer = (key: string, category: string) => () => {
    setCategory(bank, key, 'Insurance', 'manual');
    return JSON.stringify(['A', 'B', 'C'].map((letter) => ({ key: `MARINA ${letter}`, category })));
  };
  upsertTransactions(bank, marinaPayments(3));
  core.sandbox.model.script('merchants', chooseAndAnswer('0', 'Other'));
  expect(await categorizeStored(bank)).toEqual({ classified: 2 });

  core.sandbox.model.script('merchants', chooseAndAnswer('1', 'Travel & transport'));
  // Row 0 is manual and is not asked about, which leaves two merchants. Row 1 is chosen during the
  // request, so only row 2 changes.
  expect(await recheckCategories(bank)).toEqual({ merchants: 2, changed: 1 });
  expect(range(3).map((key) => getStoredOne(bank, key)?.category)).toEqual([
    'Insurance',
    'Insurance',
    'Travel & transport',
  ]);
});

test('what an invoice says of a payment stands, also after its merchant was filed anew', async () => {
  upsertTransactions(bank, marinaPayments(1));
  const berth = JSON.stringify({ lineItems: [{ description: 'Berth', total: 100 }] });
  linkDocument(addDocument(bank, { vendor_name: 'Marina A', total: 100, parsed_json: berth }), '0');
  await categorizeStored(bank);
  // The invoice is read on a timer, so the clock must move before the re-check and again after it.
  await core.clock.advance(2 * SECOND_MS);
  core.sandbox.model.script('merchants', () => JSON.stringify([{ key: 'MARINA A', category: 'Insurance' }]));
  await recheckCategories(bank);
  await core.clock.advance(2 * SECOND_MS);
  expect(getStoredOne(bank, '0')).toMatchObject({ category: 'Berthing & port', categorySource: 'invoice' });
});

// The first two passes each ask about the same 250 marinas, in seven requests of up to 40, which
// makes 14. The script answers only for 'Late', so every marina fails twice. The third pass skips
// them and has room for 'Late' with one request more. They still count as pending.
test('merchants that failed twice are not asked again, and make room for the 251st', async () => {
  upsertTransactions(bank, marinaPayments(250));
  upsertTransactions(bank, [bankTransaction({ id: 'late', date: '2026-06-11', partnerName: 'Late' })]);
  core.sandbox.model.script('merchants', () => '[{"key": "LATE", "category": "Insurance"}]');
  expect([await categorizeStored(bank), await categorizeStored(bank)]).toEqual([{ classified: 0 }, { classified: 0 }]);
  expect(requests()).toHaveLength(14);

  expect(await categorizeStored(bank)).toEqual({ classified: 1 });
  expect([requests().length, pendingMerchantCount(bank)]).toEqual([15, 250]);
});

// The first request holds 40 marinas: one is answered and 39 have failed. The other 260 were not
// asked about, since the connection was gone, and must not be counted as failed.
test('merchants about whom no model could be asked are asked about later, unlike one that has failed', async () => {
  core.sandbox.model.script('merchants', () => {
    core.sandbox.setOffline(true);
    return '[{"key": "MARINA A", "category": "Insurance"}]';
  });
  upsertTransactions(bank, marinaPayments(300));
  expect(await categorizeStored(bank)).toEqual({ classified: 1 });
  expect(await categorizeStored(bank)).toEqual({ classified: 0 });

  core.sandbox.setOffline(false);
  core.sandbox.model.script('merchants', merchantsAnswer.answer);
  await core.clock.advance(10 * MINUTE_MS);
  // The 260 come first, by the timer alone. The 39 that failed once get their second try in the
  // next pass.
  expect(countStored(bank, { category: 'Berthing & port' })).toBe(260);
  expect(await categorizeStored(bank)).toEqual({ classified: 39 });
});

test('what a bank brings while the model is asked is filed too, and no merchant is asked about twice for it', async () => {
  // The inner call must return without waiting for the outer pass, which is itself waiting for
  // this answer. The outer one then files both new rows: the fee by rule and 'Late' with a second
  // request. The marina got no answer and is not asked about again.
  core.sandbox.model.script('merchants', async () => {
    upsertTransactions(bank, [bankTransaction({ id: 'fee', type: 'FEE' }), bankTransaction({ partnerName: 'Late' })]);
    await categorizeStored(bank);
    return '[{"key": "LATE", "category": "Insurance"}]';
  });
  upsertTransactions(bank, marinaPayments(1));
  expect(await categorizeStored(bank)).toEqual({ classified: 2 });
  expect([requests().length, pendingMerchantCount(bank)]).toEqual([2, 1]);
});

test('a top-up from the owner is funding, also one that was read before she had first signed in', async () => {
  const from = (partnerName: string, narrative = 'QZ-905082') =>
    bankTransaction({ id: `${partnerName} ${narrative}`, partnerName, narrative, amount: 20_000 });
  // Read while no owner is known. The later pass must take these rows up again once the membership
  // is there.
  upsertTransactions(bank, [from('VOSS HELENA'), from('MR PETER OR MRS HELENA VOSS')]);
  await categorizeStored(bank);
  const member = { body: { person: 'qz:person:owner', role: 'owner', name: 'Helena Voss' } };
  const ids = { record_id: 'member', managed_client_id: bank, client_created_at: '2026-01-01' };
  insertRow('records', { ...ids, kind: 'membership', body: JSON.stringify(member) });
  // Her name alone does not make funding: words about a charter or a loan count for more.
  const others = ['Charter in July', 'Week 30', 'Loan 2'].map((words) => from('VOSS HELENA', words));
  upsertTransactions(bank, [from('Helena Voss'), from('Hugo Weiss'), ...others]);
  // A document of the company's own as vendor means that she paid a bill, so 'Week 30' is not
  // funding.
  linkDocument(addDocument(bank, { vendor_name: 'Sea Holly Ltd', total: 20_000 }), 'VOSS HELENA Week 30');
  await categorizeStored(bank);
  expect(requests().at(-1)?.prompt.system).toContain('"Helena Voss"');
  // The owner is found with her names in either order and within a joint account. Hugo Weiss sends
  // the same amount with the same reference, but is no member.
  expect(Object.fromEntries(getStored(bank).transfers.map(({ id, category }) => [id, category]))).toEqual({
    'VOSS HELENA QZ-905082': 'Owner funding',
    'MR PETER OR MRS HELENA VOSS QZ-905082': 'Owner funding',
    'Helena Voss QZ-905082': 'Owner funding',
    'VOSS HELENA Charter in July': 'Other',
    'VOSS HELENA Week 30': 'Other',
    'VOSS HELENA Loan 2': 'Shareholder loan',
    'Hugo Weiss QZ-905082': 'Other',
  });
});
