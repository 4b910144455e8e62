/*
 * Checks how a company's banks are added up, disconnected and dated, from the stored rows up to
 * the calls on the bridge. Most tests start an offline core and write wallets, sync state and
 * network rows straight into the store, so every age they expect follows from times they set
 * themselves. Those on disconnecting and on roles need a signed-in core, because permissions and
 * the network's directory take part. Steps within a test build on each other: later expectations
 * rely on what was marked or listed before.
 */
import { expect, test } from 'vitest';
import { noteUnreadHistory, setSyncState } from '#core/ledger/history-state';
import { saveWalletAccounts, saveWalletCards } from '#core/ledger/wallets';
import { mintConnectionUid } from '#core/store/companies/connections';
import { markDisconnected } from '#core/store/companies/disconnected';
import { rememberNetworkBanks } from '#core/store/companies/network-banks';
import { getOrThrow, setConnectionUid } from '#core/store/managed-clients';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { startOfflineCore } from '#testing/core';
import { connectBank, signInToBank } from '#testing/fixtures/bank';
import { walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { portalRows } from '#testing/fixtures/portal';
import { addBank, addLocalBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { connectionUidOf, peekConnectionUid } from '../ownership/standing';
import { bankAnswered, oldestBankAnswered } from './answered';

const at = (time: string) => `2026-06-15T${time}:00.000Z`;

// The newest of the three times wins, and the flags tell whose it was. In the first row the copy
// of 10:00 only ties with the sync of 10:00, and the tie goes to this computer. In the second the
// accounts read at 10:05 beat the copy of 10:03, so both flags are false. In the third the copy of
// 10:10 is newest.
test.each([
  ['09:00', '10:00', { at: at('10:00'), here: true, network: false }],
  ['10:05', '10:03', { at: at('10:05'), here: false, network: false }],
  ['09:00', '10:10', { at: at('10:10'), here: false, network: true }],
])('synced at 10:00, with accounts read at %s and the network’s copy from %s', async (read, copied, answered) => {
  await startOfflineCore();
  const bank = addLocalBank();
  setSyncState(bank, 0);
  saveWalletAccounts(bank, [walletAccount({ readAt: at(read) })]);
  // This column holds a time with a space and no zone, while the answer is expected in ISO form
  // with a Z, so the two must be brought to one form before they are compared.
  insertRow('network_ledger_state', { managed_client_id: bank, network_updated_at: `2026-06-15 ${copied}:00` });
  expect(bankAnswered(bank)).toEqual(answered);
});

// In floating point 0.1 + 0.2 gives 0.30000000000000004, so the total of exactly 0.3 holds only if
// sums are rounded. The account with an empty currency must vanish from the list, which is why the
// first bank is expected with account 1 alone.
test('the overview sums a company’s banks, and is as old as the stalest', async () => {
  const { bridge } = await startOfflineCore();
  const first = addBank();
  const added = await bridge.bankAddConnection(first, 'corvane');
  const second = added.ok ? added.managedClientId : 0;
  saveWalletAccounts(first, [
    walletAccount({ amount: 0.1, readAt: at('10:00') }),
    walletAccount({ id: 2, currency: '' }),
  ]);
  saveWalletAccounts(second, [walletAccount({ amount: 0.2, readAt: at('09:00') })]);
  saveWalletCards(second, [walletCard({ shortNumber: '**** 1234' })]);
  // Asked through the second bank, the overview still covers the whole company and puts the first
  // bank on top.
  expect(await bridge.bankEntityOverview(second)).toMatchObject({
    totals: { EUR: 0.3 },
    asOf: at('09:00'),
    canAdd: true,
    connections: [
      { mcId: first, primary: true, state: 'signin', accounts: [{ id: '1' }] },
      { kind: 'corvane', holder: 'Sea Holly Ltd', cards: [{ last4: '1234', balance: null }] },
    ],
  });
  expect(await bridge.paymentSources(second)).toMatchObject([{ mcId: first, paymentAuth: 'otp' }, { mcId: second }]);
  // The kind "new" is unknown in both calls. The local bank is nevertheless refused for its UID,
  // because that check comes before the one on the kind.
  expect(await bridge.bankAddConnection(first, 'new')).toMatchObject({
    error: expect.stringContaining('update the app'),
  });
  expect(await bridge.bankAddConnection(addLocalBank(), 'new')).toMatchObject({
    error: expect.stringContaining('UID'),
  });
});

test('a bank without a uid does not take that of the company’s other bank', async () => {
  await startOfflineCore();
  const original = mintConnectionUid();
  const [first, second] = [addBank(), addBank()];
  setConnectionUid(first, null);
  rememberNetworkBanks(COMPANY_UID, [{ connection_uid: original, is_legacy_alias: true }]);
  // While no other bank has the company's legacy uid, the bank without one is taken to be its
  // owner. Peeking saves nothing, so the second bank can still be given that uid on the next line.
  expect(peekConnectionUid(first)).toBe(original);
  setConnectionUid(second, original);
  const own = connectionUidOf(first);
  // The row is read after the uid was asked for, so this also proves that the new uid was saved
  // and not merely returned.
  expect([getOrThrow(first).connection_uid, own === original]).toEqual([own, false]);
});

test('a disconnected bank keeps its rows, and is connected again by an accepted sign-in', async () => {
  const core = await startSignedIn();
  const { id, holder } = await connectBank(core, { rows: portalRows(3) });
  const summary = async () => (await core.bridge.bankEntityOverview(id)).connections[0];
  expect(await core.clock.run(core.bridge.bankDisconnectConnection(id))).toEqual({ ok: true });
  expect(await summary()).toMatchObject({ state: 'disconnected', transactions: 3, lease: 'released' });
  // The result of the disconnection can't show whether the network was told, since a failure there
  // is swallowed. The directory itself has to be looked at.
  expect(core.sandbox.network.directory.company(DEMO_COMPANIES.aurelia).bankConnections[0]?.status).toBe(
    'disconnected',
  );
  await signInToBank(core, core, id, holder);
  expect(await summary()).toMatchObject({ state: 'connected' });
});

test('a bank that was disconnected on purpose holds up no later period, on a colleague’s Mac neither', async () => {
  await startOfflineCore();
  const [current, ended] = [addBank(), addBank()];
  const readOn = (mcId: number, day: string) =>
    saveWalletAccounts(mcId, [{ ...walletAccount({}), readAt: `${day}T12:00:00.000Z` }]);
  readOn(current, '2026-06-14');
  readOn(ended, '2026-04-20');
  // Cuts the time to its day. An undefined answer stays undefined, so it can be told from a date
  // further down.
  const oldest = (from: string) => oldestBankAnswered([current, ended], from)?.slice(0, 10);
  expect(oldest('2026-05-01')).toBe('2026-04-20');

  const connection_uid = mintConnectionUid();
  setConnectionUid(ended, connection_uid);
  const listed = (status: string) => rememberNetworkBanks(COMPANY_UID, [{ connection_uid, status }]);
  listed('disconnected');
  // The ended bank last answered on 20 April. For a period from 1 May it is left out, but for one
  // from 1 April it still counts, because it answered within that period.
  expect([oldest('2026-05-01'), oldest('2026-04-01')]).toEqual(['2026-06-14', '2026-04-20']);
  // With no other bank to go by, a disconnected one still gives the date.
  expect(oldestBankAnswered([ended], '2026-05-01'), 'the only bank').toContain('2026-04-20');

  listed('active');
  // The network lists the bank as active again, so from here on only this computer's own mark
  // keeps it out.
  markDisconnected(ended);
  expect(oldest('2026-05-01')).toBe('2026-06-14');
  readOn(ended, '2026-06-16');
  expect(oldest('2026-06-17'), 'a colleague reads it again').toBe('2026-06-14');

  // The gap runs from 10 April to 10 May. A period from 1 June lies behind it and gets 14 June,
  // one from 1 May starts inside it and gets no date, and one from 1 April is covered up to 10
  // April, where the gap begins.
  noteUnreadHistory(current, { page: 2, lacks: { from: '2026-04-10', until: '2026-05-10' } });
  const brokeOff = [oldest('2026-06-01'), oldest('2026-05-01'), oldest('2026-04-01')];
  expect(brokeOff, 'the bank broke off').toEqual(['2026-06-14', undefined, '2026-04-10']);
  markDisconnected(current);
  // Once disconnected, the bank with the gap no longer blocks the period, and the other bank's
  // reading of 16 June is what remains.
  expect(oldest('2026-05-01'), 'and may never come back').toBe('2026-06-16');
});

test('someone who may not hold banks neither adds nor disconnects one', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'crew' });
  const refused = { ok: false, error: expect.stringContaining('Your role') };
  expect([await bridge.bankAddConnection(mcId, 'wise'), await bridge.bankDisconnectConnection(mcId)]).toEqual([
    refused,
    refused,
  ]);
});
