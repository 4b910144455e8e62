/*
 * Puts a web page, or JSON of the wrong shape, in place of a service's answer and checks that it
 * counts as a failure, not as an empty list or a finished action. The bank tests begin with a
 * working connection from `BANKS`, spoil one request in the sandbox, then read again and compare
 * with what was stored.
 */
import { expect, test } from 'vitest';
import { blockCard, getAccounts, getCards } from '#core/bank/router';
import { loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { networkTransport } from '#core/network/vault/transport';
import { HOUR_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { answerWithPage } from '#testing/fixtures/stray-page';
import { startWithWise } from '#testing/fixtures/wise';
import { startSignedIn } from '#testing/sign-in';

/**
 * Each entry connects one bank and names the request that lists its accounts, as the path differs
 * from bank to bank. Revolut and Wise get one card before they connect; the portal's card test
 * brings its own.
 */
const BANKS = {
  async portal() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { id } = await connectBank(core);
    return { core, id, accounts: 'GET /customer_accounts' };
  },
  async Revolut() {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { business, euros } = addCompanyBusiness(core);
    business.addCard('Jonas', 'Lindqvist', '2958', euros);
    return { core, id: await connectRevolut(core, core.mcId, business), accounts: 'GET /accounts' };
  },
  async Wise() {
    const { core, profile, connect } = await startWithWise();
    profile.addCard('Jonas Lindqvist', '2958');
    return { core, id: await connect(), accounts: 'GET /balances' };
  },
};

test.each(['portal', 'Revolut', 'Wise'] as const)('what is no list does not empty %s’s accounts', async (bank) => {
  const { core, id, accounts } = await BANKS[bank]();
  const { clock, sandbox } = core;
  const stored = await clock.run(getAccounts(id));
  expect(stored).not.toEqual([]);
  answerWithPage(sandbox, accounts);
  expect(await clock.run(getAccounts(id))).toEqual(stored);
  // This body parses as JSON, so `isStrayText` lets it pass; it takes a look at its shape to see
  // that it holds no list.
  sandbox.failNext(accounts, { status: 200, body: { maintenance: true } });
  await clock.run(getAccounts(id));
  expect(loadWalletAccounts(id)).toHaveLength(stored.length);
  expect((await core.bridge.bankCacheStaleness(id)).lastError).toContain('does not read');
});

test.each(['Revolut', 'Wise'] as const)('a web page is not %s’s empty list of cards', async (bank) => {
  const { core, id } = await BANKS[bank]();
  await core.clock.jump(HOUR_MS);
  answerWithPage(core.sandbox, 'GET /cards');
  // The failure must reach the caller, because an empty list would say that the cards are gone.
  // The next read still gives the one card added in `BANKS`.
  await expect(core.clock.run(getCards(id))).rejects.toThrow('does not read');
  expect(await core.clock.run(getCards(id))).toHaveLength(1);
});

test('a web page neither blocks a portal’s card nor takes it away', async () => {
  const { core, id } = await BANKS.portal();
  const { clock, sandbox } = core;
  // `failNext` sets a successful answer here, so that a card is stored before the page arrives.
  sandbox.failNext('GET /cards/active', { status: 200, body: { records: [{ id: 7 }] } });
  await clock.run(getCards(id));
  answerWithPage(sandbox, 'GET /cards/active');
  await clock.run(getCards(id));
  expect(loadWalletCards(id)).toMatchObject([{ id: 7 }]);
  // Taken as a success, the page would report a block that the bank never made.
  answerWithPage(sandbox, 'PATCH /block');
  await expect(clock.run(blockCard(id, 7))).rejects.toThrow('does not read');
});

test('a web page is no empty board, and no vault that holds everything', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  answerWithPage(sandbox, 'GET /bills');
  expect(await bridge.billsList(mcId)).toMatchObject({ ok: false });
  sandbox.failNext('GET /bills', { status: 200, body: { maintenance: true } });
  expect(await bridge.billsList(mcId)).toMatchObject({ ok: false });

  const hash = 'a'.repeat(64);
  answerWithPage(sandbox, 'POST /vault/have');
  // The hash must come back as one that the vault lacks. An empty result would mean that nothing
  // is left to upload.
  expect(await clock.run(networkTransport(mcId).have([hash]))).toEqual([hash]);
});
