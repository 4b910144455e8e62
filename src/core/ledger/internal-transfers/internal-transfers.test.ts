/*
 * Stores bank transactions on two connections, runs the pairing pass over them, and reads the
 * outcome back from the derived table, the invoices and the document links. Each test has a fresh
 * offline core with a payer and a payee, whose ids are shared through module variables. Rows have
 * to be stored before the pass, since it pairs what the ledger holds when it reads.
 */
import { beforeEach, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import type { BankTransaction } from '#shared/bank-records';
import { MINUTE_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, addLocalBank, column } from '#testing/fixtures/store';
import { upsertTransactions } from '../transactions';
import { saveWalletAccounts } from '../wallets';
import { kickInternalTransfers, pairInternalTransfers } from './index';
import { internalTransferFor, internalTransferStats } from './pairs';

let core: OfflineCore;
let payer: number;
let payee: number;

beforeEach(async () => {
  core = await startOfflineCore();
  payer = addBank('Holding');
  payee = addLocalBank('Yacht');
  // Stripped to its digits this is 50099887, just the eight that an account number needs, so a
  // `partnerAccount` can lead to the payee.
  saveWalletAccounts(payee, [walletAccount({ number: '5009 9887' })]);
});

type Fields = Partial<BankTransaction>;

function store(mcId: number, amount: number, ...rows: Fields[]): void {
  const txns = rows.map((row) => bankTransaction({ type: 'INTERNAL', amount, ...row }));
  upsertTransactions(mcId, txns);
}

// The fixture's row has the id t-1 and the day 2026-06-10. 120.004 rounds to 120 and an empty
// currency counts as EUR, so equal ids pair though the days lie a week apart, while 120.01 is
// another amount. Without equal ids the days may differ by one: 06-12 is too late, and the known
// account leaves the payment pending.
test.each<[Fields, Fields[], string, string]>([
  [{}, [{ date: '2026-06-17', amount: 120.004, currency: '' }], 'inter-company', 'bank-transfer-id'],
  [{}, [{ amount: 120.01 }], 'external', 'single-side'],
  [{}, [{ id: 'a' }], 'external', 'single-side'],
  [{}, [{ id: 'a' }, { id: 'b', date: '2026-06-11' }], 'external', 'ambiguous'],
  [
    { narrative: 'June  funding' },
    [{ id: 'a' }, { id: 'b', date: '2026-06-11', narrative: 'June funding' }],
    'inter-company',
    'amount+date+narrative',
  ],
  [{ partnerAccount: '5009-9887' }, [{ id: 'a', date: '2026-06-09' }], 'inter-company', 'amount+date+account'],
  [{ partnerAccount: '50099887' }, [{ id: 'a', date: '2026-06-12' }], 'pending', 'counterparty-account'],
])('%j paid against %j is %s by %s', async (paid, received, kind, matchedBy) => {
  store(payer, -120, paid);
  store(payee, 120, ...received);
  const { paired, logged } = await pairInternalTransfers();
  expect(internalTransferFor(payer, 't-1')).toMatchObject({ kind, matchedBy, side: 'payer' });
  // A pair is one logged movement with two sides, so adding the pairs gives the number of sides: 2
  // + 1 in the narrative case, 3 + 0 in the ambiguous one.
  expect(logged + paired).toBe(1 + received.length);
});

test('an id says nothing across two kinds of bank, and the first stored claim wins', async () => {
  const wise = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
  // Payment z is stored first and takes the only receipt by its narrative. The second one shares
  // the receipt's id, which doesn't count between different kinds of bank, and finds nothing free.
  store(payer, -120, { id: 'z', narrative: 'Top-up' }, { narrative: 'Top-up' });
  store(wise, 120, { narrative: 'Top-up' });
  await pairInternalTransfers();
  expect(internalTransferFor(wise, 't-1')).toMatchObject({ kind: 'own-bank', otherCompany: 'Own bank · Tolvik' });
  expect(internalTransferFor(payer, 't-1')?.kind).toBe('external');
});

test('one side’s invoice is copied to the other company once, and the stamp outlives a pass', async () => {
  store(payer, -120, {});
  store(payee, 120, {});
  const invoice = addDocument(payee);
  linkDocument(invoice, 't-1');
  // Two passes at once must still leave a single copy.
  const [first] = await Promise.all([pairInternalTransfers(), pairInternalTransfers()]);
  expect(first.documented).toBe(1);
  await backgroundIdle();
  expect(column('SELECT external_ref FROM parsed_invoices WHERE managed_client_id = ?', payer)).toEqual([
    `tolvik-pair:${invoice}`,
  ]);
  expect(internalTransferFor(payer, 't-1')).toMatchObject({ documentOn: 'both', otherCompany: 'Yacht' });
  // The id is the same, so 999 replaces 120 and the pair breaks. The payer's side then stands
  // alone, yet keeps its stamp.
  store(payee, 999, {});
  await pairInternalTransfers();
  expect(internalTransferStats(payer)).toMatchObject({ total: 1, paired: 0, documented: 1 });
});

test('an invoice that is linked to a payment to somebody else’s company is told of', async () => {
  store(payer, -120, {});
  linkDocument(addDocument(payer), 't-1');
  await pairInternalTransfers();
  expect(internalTransferFor(payer, 't-1')).toMatchObject({ kind: 'external', documentOn: 'here' });
});

test('another company’s bill of the same number documents nobody’s transfer', async () => {
  store(payer, -120, { narrative: 'Payment INV-2024-00017' });
  store(payee, 120, {});
  addDocument(addLocalBank('Stranger'), { invoice_number: 'INV-2024-00017', total: 120 });
  await pairInternalTransfers();
  // Without this wait, an empty result could merely mean that the linking had not run yet.
  await backgroundIdle();
  expect(column('SELECT role FROM document_links')).toEqual([]);
});

test('a pro forma found by the reference is linked to both sides, and the passes come to rest', async () => {
  // The reference is compared in capitals, and AB1 is too short to be taken for one.
  store(payer, -120, { narrative: 'Payment inv-2024-00017 ref AB1' });
  store(payee, 120, {});
  addDocument(payee, { invoice_number: 'INV 2024 00017', document_type: 'proforma', total: 120 });
  kickInternalTransfers();
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT role FROM document_links')).toEqual(['proforma', 'proforma']);
  expect(core.logText().match(/1 logged · 1 paired/g)).toHaveLength(2);
});
