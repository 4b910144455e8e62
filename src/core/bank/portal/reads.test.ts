/*
 * Reads accounts, movements and cards through the router against a sandboxed portal, and checks
 * both the answers and what they cost in requests. A test gets its core and connected bank from
 * setUp, shapes the bank's side through holder, and hands the promises of router calls to the
 * clock's run. The results are then compared with what the ledger has stored, with the staleness
 * shown to the user, and often with the sandbox's record of requests. Since time is simulated, a
 * jump of an hour also ends the session, and a test that still needs the bank afterwards must call
 * signInAgain first.
 */
import { describe, expect, test } from 'vitest';
import { chartFactsOf } from '#core/company/overview/chart-facts';
import { flowSince } from '#core/ledger/figures';
import { getSyncState, lackedDays } from '#core/ledger/history-state';
import { balanceAtEndOf } from '#core/ledger/past-balances';
import { countStored, getStoredOne } from '#core/ledger/transaction-lists';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { getOrThrow } from '#core/store/managed-clients';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { cashSeries } from '#shared/chart-series/cash';
import { range } from '#shared/collections';
import { addDays, DAY_MS, HOUR_MS, MINUTE_MS, utcDay } from '#shared/days';
import { atOnce } from '#shared/steps';
import { startCore } from '#testing/core';
import { connectPortal, EUR_ACCOUNT, portalRows, USD_ACCOUNT } from '#testing/fixtures/portal';
import { getStaleness } from '../read-cache';
import { bankBudget, bankRequestsToSpare, budgetHost } from '../request-budget';
import * as router from '../router';
import { primeAccounts } from './accounts';
import { partitionOf, TOKEN_COOKIE } from './token';

/**
 * Part of the path of the movement list. The same fragment picks the requests to count and the
 * next one to fail.
 */
const LIST = 'transactions/v2';
/**
 * Its balance equals the one transfer that it receives below, so before that transfer it must come
 * out at exactly 0.
 */
const RESERVE = { number: '40030033', name: 'Reserve EUR', currency: 'EUR', amount: 50_000 };
/**
 * Late on its day, so that these rows stand above the others in the list, which runs from the
 * newest down. Tests override the time where a new row has to stand below a known one.
 */
const EVENING = { account: EUR_ACCOUNT.number, date: '2026-06-15', time: '22:00' };

/**
 * Starts a core of its own for each test, so no ledger, session or request count carries over from
 * one test to the next.
 */
async function setUp(options?: Parameters<typeof connectPortal>[1]) {
  const core = await startCore();
  const { id, holder } = await connectPortal(core, options);
  // The clock's run is bound because it is handed out by itself and would otherwise lose its
  // clock.
  return { core, id, holder, cardId: holder.state.cards[0]?.id ?? 0, run: core.clock.run.bind(core.clock) };
}

/**
 * Puts a new token straight into the cookie store of the client's partition, without going through
 * a sign-in. It is needed after a jump of an hour, or the next read fails for want of a session.
 */
async function signInAgain(id: number, holder: Awaited<ReturnType<typeof setUp>>['holder']) {
  const client = getOrThrow(id);
  await partitionOf(client).setCookie(client.bank_url, { name: TOKEN_COOKIE, value: holder.openSession() });
}

describe('accounts', () => {
  test('are read live, then from a copy once the session has ended, also after a restart', async () => {
    // The dollar account is flagged as master here, and still the euro account is expected to be
    // the master below.
    const { core, id, holder, run } = await setUp({ accounts: [EUR_ACCOUNT, { ...USD_ACCOUNT, master: true }] });
    const expected = [
      { number: EUR_ACCOUNT.number, amount: 250_000, master: true },
      { currency: 'USD', master: false },
    ];
    expect(await run(router.getAccounts(id))).toMatchObject(expected);
    expect(getStaleness(id).lastError).toBeNull();

    // With strict the caller gets the 401 itself. Without it, the same figures come from the copy,
    // and only lastError tells that they are not live.
    holder.endSessions();
    await expect(run(router.getAccounts(id, { strict: true }))).rejects.toMatchObject({ status: 401 });
    await core.restart();
    expect(await run(router.getAccounts(id))).toMatchObject(expected);
    expect(getStaleness(id).lastError).toContain('session expired');
  });

  test('a transfer between two of them moves both, though the portal lists it twice under one id', async () => {
    const { id, holder, run } = await setUp({ accounts: [EUR_ACCOUNT, RESERVE] });
    // The euro account holds 250,000 today. Taking back the 50,000 that left it in June gives
    // 300,000 for the end of May, which this row accounts for.
    holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-03-02', amount: 300_000 }]);
    const transfer = { id: 7001, date: '2026-06-10', type: 'INTERNAL' };
    // Both halves carry the id 7001 and differ only in account, sign and partner. A ledger that
    // kept one row per id would lose one half, and one of the two past balances would be off by
    // 50,000.
    holder.addRows([
      { ...transfer, account: RESERVE.number, amount: 50_000, partnerAccount: EUR_ACCOUNT.number },
      { ...transfer, account: EUR_ACCOUNT.number, amount: -50_000, partnerAccount: RESERVE.number },
    ]);
    // Past balances are worked out backwards from today's, so the accounts have to be read before
    // the end of May can be told.
    await run(router.getAccounts(id));
    const endOfMay = () => loadWalletAccounts(id)?.map((account) => balanceAtEndOf(id, account, '2026-05-31'));
    await run(router.syncBankHistory(id));
    expect(endOfMay()).toEqual([300_000, 0]);

    // The newest page ends between the two.
    holder.addRows(range(199).map(() => ({ ...EVENING, amount: -1 })));
    // A page holds 200 rows, so 199 new ones leave room for just one half of the transfer. Seen
    // alone, that half must not take the other's place: 7001 stays the outgoing −50,000, and the
    // incoming half keeps the id 7001:in.
    await run(router.syncBankHistory(id, { latest: true }));
    expect(getStoredOne(id, '7001')).toMatchObject({ amount: -50_000 });
    expect(await run(router.getTransactionDetail(id, '7001:in'))).toMatchObject({ amount: 50_000 });
  });

  test('a past day keeps its balance, whichever of a new balance and its movement is read first', async () => {
    const { core, id, holder, run } = await setUp();
    const euros = holder.account(EUR_ACCOUNT.number);
    holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-05-20', amount: 400 }]);
    await run(router.getAccounts(id));
    await run(router.syncBankHistory(id));
    // Tells the same day twice, once from the account's past balance and once from the cash chart,
    // as the two must agree. A missing account list or chart fails the test instead of passing as
    // undefined.
    const told = () => {
      const [account] = loadWalletAccounts(id) ?? expect.unreachable();
      const charts = atOnce(chartFactsOf(id)) ?? expect.unreachable();
      const [endOfMay] = cashSeries(charts, 'EUR', '2026-05-31', '2026-05-31').values;
      return [account && balanceAtEndOf(id, account, '2026-05-31'), endOfMay];
    };
    // Adds the movement and raises the balance together, as a bank does. Which of the two the
    // ledger learns first depends on the call that follows.
    const receive = (amount: number) => {
      holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-06-15', amount }]);
      euros.amount += amount;
    };
    expect(told()).toEqual([250_000, 250_000]);

    // As when somebody opens the payment sheet, and leaves it.
    receive(50_000);
    // Only the balance is read here. The ledger now sees 300,000 without the 50,000 that explains
    // it, and simply counting back would give 300,000 for the end of May.
    await run(router.getAccounts(id));
    expect(told()).toEqual([250_000, 250_000]);
    await core.restart();
    expect(told()).toEqual([250_000, 250_000]);

    receive(7000);
    // This time the movement is asked for first. Taking both receipts, 57,000, from the earlier
    // balance of 300,000 would give 243,000.
    await run(router.syncBankHistory(id));
    expect(told()).toEqual([250_000, 250_000]);
  });

  test('a primed list is used once, and only within a minute', async () => {
    const { core, id, run } = await setUp();
    // An empty list can't be mistaken for the bank's answer, which has two accounts: length 0
    // means the primed list was used, and 2 that the bank was asked.
    primeAccounts(id, []);
    expect(await run(router.getAccounts(id))).toHaveLength(0);
    expect(await run(router.getAccounts(id))).toHaveLength(2);
    primeAccounts(id, []);
    // One second past the minute, so the list lapses although nobody has used it.
    await core.clock.advance(61_000);
    expect(await run(router.getAccounts(id))).toHaveLength(2);
  });

  test('the holder, funding details and card balances', async () => {
    const { core, id, holder, cardId, run } = await setUp();
    expect(await run(router.getHolderIdentity(id))).toMatchObject({ companyName: 'Aurora Yachting Ltd' });
    expect(await run(router.getFundingInstructions(id, USD_ACCOUNT.number))).toMatchObject([
      { intermediaryBic: 'NRTHGB2L' },
    ]);
    expect(await run(router.getFundingInstructions(id, 'none'))).toEqual([]);
    // The holder's identity and both questions about funding share a single request for the
    // profile.
    expect(core.sandbox.requests('v3/profile')).toHaveLength(1);

    // This card has no balance of its own. That is an answer and not a failure, so null must leave
    // lastError empty.
    expect(await run(router.getCardBalance(id, cardId))).toBeNull();
    expect(getStaleness(id).lastError).toBeNull();
    const prepaid = holder.addCard({ name: 'Sofia Marin', last4: '9021', currency: 'EUR', balance: 410.5 });
    expect(await run(router.getCardBalance(id, prepaid.id))).toEqual({ amount: 410.5, currency: 'EUR' });
  });
});

describe('history', () => {
  test('a payment that was refused or came back is not money out', async () => {
    const { id, holder, run } = await setUp();
    const row = { account: EUR_ACCOUNT.number, date: '2026-06-03' };
    // A payment whose money came back in a row of its own keeps its amount, since both rows count
    // and cancel out. That row is found by the bank reference (3 and 4), or else by partner and
    // sum (5 and 6). A rejected payment without such a row becomes 0.
    holder.addRows([
      { ...row, id: 1, amount: -4000, balanceAfter: 246_000, raw: { payment_state: 'REJECTED' } },
      { ...row, id: 2, amount: -500 },
      // What came back has a row of its own.
      { ...row, id: 3, amount: -70, raw: { payment_state: 'RETURNED', bank_reference: 'R-3' } },
      { ...row, id: 4, amount: 70, raw: { bank_reference: 'R-3' } },
      { ...row, id: 5, amount: -30, partnerName: 'Yard', raw: { payment_state: 'RETURNED' } },
      { ...row, id: 6, amount: 30, partnerName: 'Yard', date: '2026-06-05' },
      { ...row, id: 7, amount: -90, raw: { payment_state: 'PARTIALLY_REFUNDED' } },
      // What came back is of the later payment alone.
      { ...row, id: 8, amount: -30, partnerName: 'Yard', date: '2026-06-02', raw: { payment_state: 'REJECTED' } },
    ]);
    await run(router.syncBankHistory(id));
    // Out are 500 + 70 + 30 + 90 = 690, the partly refunded payment counting in full. In are the
    // 70 and 30 that came back. Rows 1 and 8 were rejected and add nothing.
    expect(atOnce(flowSince([id], '2026-06-01'))).toEqual({ inByCcy: { EUR: 100 }, outByCcy: { EUR: 690 } });
    // The row stays in the ledger, but without its balance of 246,000, which would not fit an
    // amount of 0.
    expect(getStoredOne(id, 1)).toMatchObject({
      ...{ amount: 0, balanceAfter: null, narrative: 'rejected, no money moved' },
    });
  });

  test('450 rows arrive in three pages, in one sync however many ask', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(449));
    holder.addRows([{ id: 7, account: EUR_ACCOUNT.number, date: '2026-06-01', amount: -82.4, card: '4417' }]);
    // Both callers get the result of the same sync. The 450 rows make pages of 200, 200 and 50,
    // and each page is asked for once.
    expect(await run(Promise.all([router.syncBankHistory(id), router.syncBankHistory(id)]))).toEqual([
      { count: 450 },
      { count: 450 },
    ]);
    expect(core.sandbox.requests(LIST).map(({ query }) => query.page)).toEqual(['1', '2', '3']);
    // The row itself brings only the last four digits. The label and the card's type come from the
    // list of cards.
    expect(getStoredOne(id, 7)).toMatchObject({
      amount: -82.4,
      walletLabel: 'Debit Visa · 4111 **** 4417',
      cardTypeLocator: 'Visa',
    });
    // Requests are few, and cards change seldom.
    await run(router.syncBankHistory(id));
    expect(core.sandbox.requests('cards/active')).toHaveLength(1);

    // Once this one is replaced, the bank no longer lists it. Its last payment is read only then.
    holder.state.cards.length = 0;
    const last = { account: EUR_ACCOUNT.number, date: '2026-06-02', amount: -5, card: '4417' };
    // Row 9 has no last four digits of its own, so its card has to be recognised from the account
    // name.
    holder.addRows([
      { ...last, id: 8 },
      { ...last, id: 9, raw: { card_l4d: null, account_name: '4111 **** 4417' } },
    ]);
    // Reads a list of cards that is now empty. The card must still be known from before, or
    // payments 8 and 9 would be stored without a label.
    await run(router.getCards(id));
    await run(router.syncBankHistory(id));
    for (const payment of [7, 8, 9]) {
      const card = { walletLabel: 'Debit Visa · 4111 **** 4417', cardSettlement: 'debit', paymentCardTypeId: 2 };
      expect(getStoredOne(id, payment)).toMatchObject(card);
    }
  });

  test('the latest movements take one request where the ledger reaches them, and else as many as all', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(450));
    // Returns the result together with the number of list pages that the work asked for.
    const requests = async (work: () => Promise<unknown>) => {
      const before = core.sandbox.requests(LIST).length;
      return [await run(work()), core.sandbox.requests(LIST).length - before];
    };
    // The ledger is empty, so the newest page reaches nothing known. That one request and the
    // three pages of the whole history make 4.
    expect(await requests(() => router.syncBankHistory(id, { latest: true }))).toEqual([{ count: 450 }, 4]);
    holder.addRows([{ ...EVENING, amount: -5 }, ...portalRows(1)]);
    expect(await requests(() => router.syncBankHistory(id, { latest: true }))).toEqual([{ count: 452 }, 1]);
    // One that the ledger has stands above more new ones than a page holds.
    holder.addRows(range(230).map((index) => ({ ...EVENING, time: '20:00', amount: -index - 1 })));
    // The evening row is known and stands on top, but the 230 new ones run on past the first page.
    // Stopping at the first known row would miss them. The 682 rows take four pages, and with the
    // first look that makes 5.
    expect(await requests(() => router.syncBankHistory(id, { latest: true }))).toEqual([{ count: 682 }, 5]);
  });

  test('what is shown is no copy any more once the bank has answered again', async () => {
    const { core, id, run } = await setUp();
    await run(router.getAccounts(id));
    await run(router.syncBankHistory(id));
    core.sandbox.failNext(LIST, { status: 0 });
    const look = () => run(router.syncBankHistory(id, { latest: true }));
    // A failed look at the latest movements rejects, whereas a whole sync that fails for the same
    // reason resolves with the number of rows it has.
    await expect(look()).rejects.toThrow('network error');
    expect(getStaleness(id).lastError).toBe('The bank did not answer.');
    await look();
    expect(getStaleness(id).lastError).toBeNull();
  });

  test('the latest movements do not wait for a whole history that is being read', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(1000));
    // At the first sign-in there is nothing that they could reach.
    await run(Promise.all([router.syncBankHistory(id), router.syncBankHistory(id, { latest: true })]));
    // A thousand rows are five pages. Had each call read them all, there would be ten requests.
    expect(core.sandbox.requests(LIST).length).toBeLessThan(8);

    let isWhole = false;
    // The promise is kept and not awaited, so that the flag can show whether the whole history was
    // still under way when the latest movements arrived.
    const whole = router.syncBankHistory(id).then(() => {
      isWhole = true;
    });
    holder.addRows(portalRows(1));
    expect(await run(router.syncBankHistory(id, { latest: true }))).toEqual({ count: 1001 });
    expect(isWhole).toBe(false);
    await run(whole);
  });

  test('a history that breaks off counts as read only once the rest has come, also after a restart', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(450));
    core.sandbox.failNext(LIST, { status: 0 });
    expect(await run(router.syncBankHistory(id))).toEqual({ count: 0 });
    expect(getStaleness(id).lastError).toBe('The bank did not answer.');
    await core.clock.jump(MINUTE_MS);
    core.sandbox.failNext((request) => request.query.page === '3');
    // Two pages of 200 came before the third failed. They are kept, but there is no sync time yet,
    // and the empty start of the lacking days means that no earliest day is known.
    expect(await run(router.syncBankHistory(id))).toEqual({ count: 400 });
    expect(getSyncState(id).syncedAt).toBeNull();
    expect(lackedDays(id)).toMatchObject({ from: '' });

    await core.clock.jump(HOUR_MS);
    // The look at the latest movements succeeds and reaches known rows. It still must not set the
    // sync time, as the last 50 rows have never been read.
    await signInAgain(id, holder);
    // What is newer than a payment is no sign that all older ones are here.
    await run(router.syncBankHistory(id, { latest: true }));
    expect(getSyncState(id).syncedAt).toBeNull();
    await core.restart();
    await signInAgain(id, holder);
    expect(await run(router.syncBankHistory(id))).toEqual({ count: 450 });
    expect([getSyncState(id).syncedAt, lackedDays(id)]).toEqual([expect.any(String), null]);
  });

  test('a session that has ended leaves the sync time; one that breaks off below what is known does not', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(450));
    await run(router.syncBankHistory(id));
    const synced = getSyncState(id);
    await core.clock.jump(HOUR_MS);
    // The session is over, so the bank tells nothing new, and the whole sync state has to stay as
    // it was.
    await run(router.syncBankHistory(id));
    expect(getSyncState(id)).toEqual(synced);

    await signInAgain(id, holder);
    // Page 1 already reaches rows that the ledger has, so everything new has arrived by the time
    // page 2 fails. That is enough for a new sync time.
    core.sandbox.failNext((request) => request.query.page === '2');
    await run(router.syncBankHistory(id));
    expect(getSyncState(id).syncedAt).not.toBe(synced.syncedAt);
  });

  test('after a long absence only the days since are lacking, and no longer than until they were read', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(450));
    await run(router.syncBankHistory(id));
    // Breaks off one sync at the given page and returns the days that the ledger then lacks.
    const syncWithout = async (page: number) => {
      core.sandbox.failNext((request) => request.query.page === `${page}`);
      await run(router.syncBankHistory(id));
      await core.clock.jump(MINUTE_MS);
      return lackedDays(id);
    };
    // Taken before the clock jumps, because the gap begins on the last day that was synced.
    const lastDay = utcDay();
    await core.clock.jump(60 * DAY_MS);
    await signInAgain(id, holder);
    holder.addRows(portalRows(250));
    // Page 1 brings 200 of the 250 new rows, which reach back 39 days. What lies between there and
    // the last synced day is lacking.
    expect(await syncWithout(2)).toEqual({ from: lastDay, until: addDays(utcDay(), -39) });
    // Page 2 brings the other 50 and then known rows. The gap is closed, so the failure of page 3
    // no longer matters.
    expect(await syncWithout(3)).toBeNull();
    expect(countStored(id)).toBe(700);
  });

  test('a long history goes on near where it broke off, since an hour allows only so many pages', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(2898));
    // It came back on the third page, and was sent on the fourth.
    const returned = { account: EUR_ACCOUNT.number, raw: { payment_state: 'RETURNED', bank_reference: 'R-3' } };
    // The payment stands on page 4 and its return on page 3. A sync that goes on from page 4 does
    // not read the return again, and must find it in the ledger, or the payment would turn into 0.
    holder.addRows([
      { ...returned, id: 3, amount: -70, date: addDays(utcDay(), -122) },
      { account: EUR_ACCOUNT.number, amount: 70, date: addDays(utcDay(), -118), raw: { bank_reference: 'R-3' } },
    ]);
    core.sandbox.failNext((request) => request.query.page === '14');
    // Thirteen pages of 200 rows arrive before page 14 fails.
    expect(await run(router.syncBankHistory(id))).toEqual({ count: 2600 });
    await core.clock.jump(MINUTE_MS);
    holder.addRows([{ ...EVENING, amount: -5 }]);
    const before = core.sandbox.requests(LIST).length;
    // The newest page holds a payment that is new, and reaches those that are known.
    expect(await run(router.syncBankHistory(id))).toEqual({ count: 2901 });
    expect(getStoredOne(id, 3)).toMatchObject({ amount: -70 });
    const asked = core.sandbox.requests(LIST).slice(before);
    // After page 1, for what is new, reading goes on from page 4, ten before the one that failed,
    // to page 15, the last of 2,901 rows. Pages 2 and 3 are spared.
    expect(asked.map(({ query }) => Number(query.page))).toEqual([1, ...range(12).map((index) => index + 4)]);
  });

  test('what is stored is compared with the bank only while enough requests are left for payments', async () => {
    const { core, id, holder, run } = await setUp();
    holder.addRows(portalRows(1000));
    await run(router.syncBankHistory(id));
    // Uses up the hour's requests until only two can be spared beyond those kept for payments.
    while (bankRequestsToSpare(id) > 2) bankBudget().admit(budgetHost(id), id);
    const pagesOfNext = async () => {
      const before = core.sandbox.requests(LIST).length;
      holder.addRows([{ ...EVENING, amount: -5 }]);
      await run(router.syncBankHistory(id));
      return core.sandbox
        .requests(LIST)
        .slice(before)
        .map(({ query }) => query.page);
    };
    // The first sync spends both: page 1 for the new row, page 2 to compare what is stored. The
    // second still reads page 1, so new movements keep arriving, but compares nothing more.
    expect([await pagesOfNext(), await pagesOfNext()]).toEqual([['1', '2'], ['1']]);
    // Leaving out the comparison is no gap in the history, so no days are lacking.
    expect([countStored(id), lackedDays(id)]).toEqual([1002, null]);
  });

  test('the combined list holds a row once, newest first, and its later pages cost no request', async () => {
    const { core, id, holder, run } = await setUp();
    const row = { account: EUR_ACCOUNT.number, date: '2026-06-10', amount: -5 };
    // Row 1 has the later time, but its raw creation time holds only a day, so it comes after row
    // 2. Row 2 is listed twice and counts once, hence a total of 3.
    holder.addRows([
      { ...row, id: 1, time: '23:00', raw: { create_time: '10.06.2026' } },
      { ...row, id: 2, time: '09:00' },
      { ...row, id: 2, time: '09:00' },
      { ...row, id: 3, date: '2026-06-11' },
    ]);
    expect(await run(router.getCombinedTransactions(id, { limit: 2 }))).toMatchObject({
      transfers: [{ id: 3 }, { id: 2 }],
      total: 3,
    });
    expect(await run(router.getCombinedTransactions(id, { limit: 2, page: 2 }))).toMatchObject({
      transfers: [{ id: 1 }],
      records: 1,
    });
    expect(core.sandbox.requests(LIST)).toHaveLength(1);

    const period = { periodFrom: '2026-06-11', periodTo: '2026-06-12' };
    expect(await run(router.getAccountTransactions(id, EUR_ACCOUNT.number, period))).toMatchObject({
      transfers: [{ id: 3 }],
    });
    // Asked for by number and then by text, the same movement costs one request.
    await run(router.getTransactionDetail(id, 3));
    expect(await run(router.getTransactionDetail(id, '3'))).toMatchObject({ date: '2026-06-11' });
    expect(core.sandbox.requests('transactions/3')).toHaveLength(1);
  });

  test('a card’s default window moves a day back when the bank refuses it; a chosen period does not', async () => {
    const { core, id, holder, cardId, run } = await setUp();
    holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-06-01', amount: -9, card: '4417' }]);
    core.sandbox.failNext('/transfers', { status: 400, body: { message: 'Wrong DateRange' } });
    expect(await run(router.getCardTransactions(id, cardId))).toMatchObject({ records: 1, total: 1 });
    const future = { periodFrom: '2026-06-01', periodTo: '2026-07-01' };
    await expect(run(router.getCardTransactions(id, cardId, future))).rejects.toThrow('future');
    // The default window takes two, the refused one and the one moved back. The chosen period
    // takes one, since its refusal goes straight to the caller.
    expect(core.sandbox.requests('/transfers')).toHaveLength(3);
  });
});

describe('cards', () => {
  test('a confirmed code allows the one action that it was asked for', async () => {
    const { id, cardId, run } = await setUp();
    // Goes through the three steps in order: a challenge for the action, a code sent by the chosen
    // channel, and the code exchanged for a token.
    async function tokenFor(action: string) {
      const challenge = await run(router.startCardChallenge(id, cardId, action));
      await run(router.sendCardChallengeOtp(id, challenge, 'sms'));
      return run(router.confirmCardChallengeOtp(id, challenge, PORTAL_CODE));
    }
    const forChange = await tokenFor('pin/change');
    await run(router.changeCardPinAuthorised(id, cardId, forChange, '0077'));
    // The token that was good for changing the PIN does not show it. Reading it takes a new one,
    // asked for under its own action.
    await expect(run(router.getCardPinAuthorised(id, cardId, forChange))).rejects.toMatchObject({
      code: 'NOT_VERIFIED',
    });
    expect(await run(router.getCardPinAuthorised(id, cardId, await tokenFor('pin')))).toBe('0077');

    // Blocking needs no token, while unblocking does.
    await run(router.blockCard(id, cardId));
    expect(await run(router.getCardStatus(id, cardId))).toMatchObject({ blocked: true });
    await run(router.unblockCardAuthorised(id, cardId, await tokenFor('unblock')));
    expect(await run(router.getCardStatus(id, cardId))).toMatchObject({ status: 'ACTIVE', blocked: false });
  });

  test('without two-factor sign-in there is no channel, and the details need no token', async () => {
    const { id, holder, cardId, run } = await setUp();
    holder.state.twoFactor = false;
    await expect(run(router.startCardChallenge(id, cardId, 'details'))).rejects.toMatchObject({ code: 'NO_CHANNEL' });
    expect(await run(router.getCardDetailsAuthorised(id, cardId, ''))).toMatchObject({
      cvc: '317',
      cardholder: 'CALLUM REID',
    });
  });

  test('accounts are linked, made the default and unlinked', async () => {
    const { id, holder, cardId, run } = await setUp();
    const [euros, dollars] = [holder.account(EUR_ACCOUNT.number).id, holder.account(USD_ACCOUNT.number).id];
    // The euro account is linked already, so only dollars are on offer.
    expect(await run(router.getCardAvailableCurrenciesToLink(id, cardId))).toEqual(['USD']);
    await run(router.linkAccountsToCard(id, cardId, [dollars]));
    // A blank id is refused at once, before the default account is changed.
    await expect(router.setCardDefaultAccount(id, cardId, ' ')).rejects.toMatchObject({ code: 'NO_ACCOUNT_ID' });
    await run(router.setCardDefaultAccount(id, cardId, dollars));
    // Dollars are linked and made the default before euros go, so the card ends up with one
    // account, and that one is its default.
    await run(router.unlinkAccountFromCard(id, cardId, euros));
    expect(await run(router.getCardLinkedAccounts(id, cardId))).toMatchObject([
      { id: dollars, amount: 80_000, isDefault: true },
    ]);
  });

  test('no id or action leads to another route', async () => {
    const { core, id, cardId, run } = await setUp();
    // Steps up the path are refused before anything is sent. A slash or question mark inside an id
    // is encoded instead, so the bank looks for a card of that odd name and answers 404.
    await expect(router.startCardChallenge(id, cardId, '../../logout')).rejects.toMatchObject({ code: 'BAD_PATH' });
    await expect(router.blockCard(id, '..')).rejects.toMatchObject({ code: 'BAD_PATH' });
    await expect(run(router.getCardStatus(id, '1/pin?x='))).rejects.toMatchObject({ status: 404 });
    // The one request on record shows that neither refused call reached the bank.
    expect(core.sandbox.requests('/api/client').map(({ path }) => path)).toEqual([
      '/api/client/cards/1%2Fpin%3Fx%3D/status',
    ]);
  });
});
