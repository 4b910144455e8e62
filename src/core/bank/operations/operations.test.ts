/*
 * Runs the bank operations end to end: a started core, a sandbox portal in the bank's place and a
 * clock that the test moves by hand. Each test begins with `withHistory`, which leaves one
 * connected bank with three stored rows, so that there is a copy to fall back on. The tests then
 * delay, fail or sign out of the bank, or spend its request budget, and look at the answer, the
 * events sent and the requests that reached the sandbox. Calls that wait on time go through
 * `clock.run`.
 */
import { expect, test } from 'vitest';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { connectPortal, EUR_ACCOUNT, portalRows } from '#testing/fixtures/portal';
import { NOT_LIVE_MESSAGE, withBankDeadline } from '../deadline';
import { bankBudget, bankRequestsLeft, budgetHost } from '../request-budget';
import { BUDGET } from '../request-budget/refusals';

/**
 * The sync comes after the connection and is run to its end here; without it the stored copy that
 * the fallbacks answer from would be missing.
 */
async function withHistory() {
  const core = await startCore();
  const { id, holder } = await connectPortal(core, { rows: portalRows(3) });
  await core.clock.run(core.bridge.bankSyncHistory(id));
  return { core, id, holder, bridge: core.bridge, clock: core.clock };
}

// The fourth row exists at the bank alone when the sync begins. The bank needs 25 seconds and the
// deadline falls at 20, so the caller gets the stored count of 3, not 4.
test('a late bank is answered from the copy at 20 seconds, and its answer clears the mark', async () => {
  const { core, id, holder, bridge, clock } = await withHistory();
  holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-06-15', amount: -7 }]);
  core.sandbox.delay('transactions/v2', 25 * SECOND_MS);
  const startedAt = now();
  expect(await clock.run(bridge.bankSyncHistory(id))).toEqual({ count: 3 });
  expect(now() - startedAt).toBe(20 * SECOND_MS);
  expect(core.events('bankNotLive')).toEqual([[id, 'history']]);
  expect(await bridge.bankCacheStaleness(id)).toMatchObject({ lastError: NOT_LIVE_MESSAGE });

  // The late answer was due 5 seconds after the deadline, well within these 60. It is still taken
  // in: the error goes and the stored total rises from 3 to 4.
  await clock.advance(60 * SECOND_MS);
  expect(await bridge.bankCacheStaleness(id)).toMatchObject({ lastError: null });
  expect(await bridge.bankStoredTransactions(id)).toMatchObject({ total: 4 });
});

test('a failure in time is passed on, and a late read without a copy times out', async () => {
  const { core, id, clock } = await withHistory();
  // This read has a fallback, an empty list, yet its own error comes through, because it failed
  // before the deadline.
  await expect(withBankDeadline(id, 'cards', Promise.reject(new Error('No')), () => [])).rejects.toThrow('No');
  expect(core.events('bankNotLive')).toEqual([]);
  // The promise never settles, so the deadline alone can end it. The fallback throws while
  // parsing, and that counts as having no copy.
  const late = withBankDeadline(id, 'cards', new Promise(() => {}), () => JSON.parse('damaged'));
  await expect(clock.run(late)).rejects.toMatchObject({ code: 'TIMEOUT', status: 0 });
});

test('without a session there is no holder, and a detail is the stored row', async () => {
  const { id, holder, bridge, clock } = await withHistory();
  await clock.run(bridge.bankLogout(id));
  expect(await clock.run(bridge.bankHolderIdentity(id))).toBeNull();
  expect(await clock.run(bridge.bankTransactionDetail(id, holder.state.rows[0]?.id ?? 0))).toMatchObject({
    amount: -100,
  });
  // With no session and no stored row under this id, there is nothing to answer with, so the error
  // is passed on.
  await expect(clock.run(bridge.bankTransactionDetail(id, 'unknown'))).rejects.toThrow();
});

test('how an account is paid into is asked once, and its papers know it also without a session', async () => {
  const { core, id, bridge, clock } = await withHistory();
  await clock.run(bridge.bankAccounts(id));
  // Reading the accounts does not bring the IBAN; it appears in the statements after the bank was
  // asked for funding instructions.
  expect((await bridge.statementsAccounts(id))[0]?.iban).toBeUndefined();
  const ask = (options?: { anew?: boolean; strict?: boolean }) =>
    clock.run(bridge.bankFundingInstructions(id, EUR_ACCOUNT.number, options));
  const [told] = await ask();
  await clock.run(bridge.bankLogout(id));
  // Without a session even `anew` gives what was told before, whereas `strict` gives an empty list
  // rather than an old answer.
  for (const options of [undefined, { anew: true }]) expect(await ask(options)).toMatchObject([{ iban: told?.iban }]);
  expect(await ask({ strict: true }), 'a certificate’s question').toEqual([]);
  // Five calls were made in this test's life, and the first one alone reached the bank.
  expect(core.sandbox.requests('funding_instructions')).toHaveLength(1);
  expect(await bridge.statementsAccounts(id)).toMatchObject([
    { iban: told?.iban, bic: told?.bic, balance: 250_000 },
    {},
  ]);
});

test('near the hourly limit a person still gets what has no copy, and whoever pays hears that the bank was not asked', async () => {
  const { core, id, holder, bridge, clock } = await withHistory();
  // Spends the budget without calling the bank: each `admit` counts as one request, until no more
  // than `rest` are left.
  const useUpTo = (rest: number) => {
    while (bankRequestsLeft(id) > rest) bankBudget().admit(budgetHost(id), id);
  };
  useUpTo(BUDGET.keptForPaying);
  // Attachments have no stored copy and are refused at this level, while the funding instructions
  // and the card's status below are still answered.
  await expect(clock.run(bridge.bankTransferAttachments(id, '1'))).rejects.toThrow(/copy until \d\d:\d\d\.$/);
  expect(core.events('bankBudget')).toMatchObject([[{ code: 'KEPT_FOR_PAYING' }]]);
  expect(await clock.run(bridge.bankFundingInstructions(id, EUR_ACCOUNT.number))).toHaveLength(1);
  expect(await clock.run(bridge.bankCardStatus(id, holder.state.cards[0]?.id ?? 0))).toMatchObject({ blocked: false });

  await clock.advance(11 * MINUTE_MS);
  useUpTo(BUDGET.perPayment);
  expect(await clock.run(bridge.paymentUnreadBanks(id))).toMatch(/^Tolvik was last read at \d\d:\d\d\. What was paid/);
});

test('a card’s PIN is shown after its challenge', async () => {
  const { core, id, holder, bridge, clock } = await withHistory();
  // The challenge has a fixed order: start, send the code, confirm it. Confirming gives the token
  // with which the PIN is read.
  const { id: cardId = 0, pin } = holder.state.cards[0] ?? {};
  const challenge = await clock.run(bridge.bankCardChallengeStart(id, cardId, 'pin'));
  await clock.run(bridge.bankCardChallengeSendOtp(id, challenge, 'sms'));
  const token = await clock.run(bridge.bankCardChallengeConfirm(id, challenge, PORTAL_CODE));
  expect(await clock.run(bridge.bankCardPin(id, cardId, token))).toBe(pin);

  core.sandbox.failNext('/api/client/', { status: 0 });
  await expect(clock.run(bridge.bankCardStatus(id, cardId))).rejects.toThrow(/^The bank did not answer\.$/);
});
