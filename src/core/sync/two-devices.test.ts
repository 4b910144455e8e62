import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { portalRows } from '#testing/fixtures/portal';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { installBankHooks } from './bank-entries';

async function startPair() {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'manager');
  const other = { ...device, mcId };
  async function share(from: { bridge: Bridge }, to: { bridge: Bridge }): Promise<void> {
    for (const { bridge } of [from, to])
      expect(await bridge.syncLogNow(null)).toMatchObject({ pending: 0, refused: 0 });
  }
  return { core, other, share };
}

async function ledgerOf({ bridge, mcId }: { bridge: Bridge; mcId: number }) {
  const { transfers } = await bridge.bankStoredTransactions(mcId, {});
  return {
    transactions: transfers.map(({ id, date, amount, category }) => ({ id, date, amount, category })),
    accounts: (await bridge.bankStoredAccounts(mcId)).map(({ number, amount }) => [number, amount]).sort(),
    cards: (await bridge.bankStoredCards(mcId)).map(({ shortNumber }) => shortNumber).sort(),
  };
}

test('the lease holder’s bank reaches a colleague, and the colleague’s category comes back', async () => {
  const { core, other, share } = await startPair();
  installBankHooks();
  await connectBank(core, { rows: portalRows(5) });
  await share(core, other);
  const ledger = await ledgerOf(other);
  expect(ledger).toEqual(await ledgerOf(core));
  expect(ledger.transactions).toHaveLength(5);
  expect(Math.min(ledger.accounts.length, ledger.cards.length)).toBeGreaterThan(0);

  await other.bridge.bankSetCategory(other.mcId, ledger.transactions[0]?.id ?? '', 'Insurance');
  await share(other, core);
  expect((await ledgerOf(core)).transactions[0]?.category).toBe('Insurance');
});

test('a note written on one device shows once on the other, which sends nothing back', async () => {
  const { core, other, share } = await startPair();
  await core.bridge.notesAdd(core.mcId, 't-1', 'Ask the yard for the invoice');
  await share(core, other);
  await share(other, core);
  expect(await other.bridge.notesList(other.mcId, 't-1')).toMatchObject([{ body: 'Ask the yard for the invoice' }]);
  expect(core.sandbox.network.log.entries(AURELIA).filter(({ type }) => type === 'rec.note')).toHaveLength(1);
});
