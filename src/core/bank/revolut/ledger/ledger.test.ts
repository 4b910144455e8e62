/*
 * Runs the Revolut ledger against a simulated business. Each test fills the business with pockets,
 * cards, payees or payments, connects it, and then reads either through the router or from the
 * rows that a history sync has stored. The simulated clock drives the asynchronous calls, so they
 * are passed to core.clock.run. Between them the tests cover the mapping of each kind of row,
 * reads that fail once, fee rows, and a refused card list.
 */
import { expect, test } from 'vitest';
import { getStored } from '#core/ledger/transaction-lists';
import { sql } from '#core/store/db';
import { DAY_MS } from '#shared/days';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startSignedIn } from '#testing/sign-in';
import * as router from '../../router';

test('pockets, cards and each kind of transaction become the ledger’s records', async () => {
  const core = await startSignedIn();
  const { business, euros } = addCompanyBusiness(core);
  // The same IBAN goes to several pockets on purpose, so that the choice of a number for each one
  // is put to the test.
  const later = { balance: 5, iban: REVOLUT_IBAN, created_at: '2026-06-15T11:00:00.000Z' };
  const reserve = business.addPocket({ name: 'Reserve', currency: 'EUR', ...later });
  const pounds = business.addPocket({ name: 'Sterling', currency: 'GBP', ...later });
  // The index keeps active accounts only, so a leg on this pocket becomes no row.
  const closed = business.addPocket({ name: 'Old', currency: 'EUR', ...later, state: 'inactive' });
  const card = business.addCard('Callum', 'Reid', '7730', euros);
  const leg = (amount: number, more = {}, { id, currency } = euros) => ({ account_id: id, amount, currency, ...more });
  const merchant = { name: 'Chandler', city: 'Cowes', country: 'GBR' };
  const purchase = { type: 'card_payment', card, merchant };
  // The euro leg's rate is the other leg over its own: 85.5 / 100 = 0.855.
  business.addTransaction({ id: 'fx', type: 'exchange', legs: [leg(-100), leg(85.5, {}, pounds)] });
  // Only the euro leg gives a row. It still counts as a move between own pockets because there are
  // two legs, but the closed one cannot be named.
  business.addTransaction({ id: 'old', type: 'transfer', legs: [leg(-7, {}, closed), leg(7)] });
  business.addTransaction({ id: 'in', type: 'topup', legs: [leg(50, { description: 'Payment from Halcyon' })] });
  // Billed in another currency, so the row has a rate, 11 / 10 = 1.1, without being an exchange.
  business.addTransaction({ id: 'buy', ...purchase, legs: [leg(-10, { bill_amount: -11, bill_currency: 'USD' })] });
  // The sum, fee and balance are all filled in to show that a declined payment drops every one of
  // them.
  business.addTransaction({ id: 'no', ...purchase, state: 'declined', legs: [leg(-12.5, { fee: 1, balance: 900 })] });
  // The fee of 5 becomes a second row, "swift:fee", and the payment itself stays at -800.
  business.addTransaction({ id: 'swift', type: 'transfer', legs: [leg(-800, { fee: 5, description: 'To Yard' })] });
  const id = await connectRevolut(core, core.mcId, business);
  const run = <Result>(call: Promise<Result>) => core.clock.run(call);

  const accounts = await run(router.getAccounts(id));
  // Reserve has the same currency and IBAN as the euro pocket, so it falls back to its id.
  // Sterling may show the IBAN again, since a number has to be unique only within its currency.
  expect(accounts.map(({ number }) => number)).toEqual([REVOLUT_IBAN, reserve.id, REVOLUT_IBAN]);
  // Two pockets show this IBAN, and the currency at the end of the label picks the sterling one.
  expect(await run(router.getFundingInstructions(id, `${REVOLUT_IBAN} - GBP`))).toMatchObject([
    { currency: 'GBP', beneficiaryName: business.state.name, fundingHint: 'Schemes: swift' },
  ]);
  expect(await run(router.getCards(id))).toMatchObject([{ name: 'Callum Reid', currency: 'EUR', expiry: '09/31' }]);

  const rows = await run(router.getAllTransactions(id));
  // Two rows each from "fx" and "swift", and one each from "old", "in", "buy" and "no".
  expect(rows).toHaveLength(8);
  // Keyed by row id, so the order of the rows does not matter. With two legs the id carries the
  // account, as in "fx:" and the pocket's id.
  expect(Object.fromEntries(rows.map((row) => [row.id, row]))).toMatchObject({
    [`fx:${euros.id}`]: { amount: -100, rate: 0.855, isExchange: true, partnerName: 'Sterling (own account)' },
    [`fx:${pounds.id}`]: { direction: 'in', sameProfile: true, walletLabel: `${REVOLUT_IBAN} - GBP` },
    [`old:${euros.id}`]: { sameProfile: true, partnerName: null, partnerAccount: null },
    in: { role: 'RECIPIENT', partnerName: 'Halcyon', sameProfile: false },
    buy: { rate: 1.1, isExchange: false, cardLast4: '7730', paymentCardTypeId: 2, merchantCountry: 'GB' },
    swift: { amount: -800, fee: { amount: 5 }, partnerName: 'Yard' },
    'swift:fee': {
      amount: -5,
      fee: null,
      type: 'FEE',
      feeName: 'Fee · Transfer',
      partnerName: null,
      bankReference: null,
    },
    no: { amount: 0, role: null, fee: null, balanceAfter: null, narrative: 'Card Payment — declined, no money moved' },
  });
});

// A 503 is not a refusal like 403 or 404, so the counterparty read throws in place of giving an
// empty index, and no row is mapped without its payee in the meantime.
test('a read that fails on the way leaves no row without its account or its payee', async () => {
  const core = await startSignedIn();
  const { business, euros } = addCompanyBusiness(core);
  const { id: payeeId, accounts } = business.addCounterparty('Riviera Bunkers', { iban: 'DE89370400440532013000' });
  const counterparty = { id: payeeId, account_id: accounts[0]?.id ?? '', account_type: 'external' } as const;
  business.addTransaction({
    type: 'transfer',
    created_at: '2026-03-01T09:00:00.000Z',
    legs: [{ account_id: euros.id, amount: -500, currency: 'EUR', counterparty }],
  });
  // Both failures are set before the connection is made, so that they are waiting when the first
  // reads come.
  core.sandbox.failNext('/bank-details', { status: 503 });
  core.sandbox.failNext('GET /api/1.0/counterparties', { status: 503 });
  const id = await connectRevolut(core, core.mcId, business);
  await core.clock.run(core.bridge.bankSyncHistory(id));
  expect(getStored(id).transfers).toMatchObject([
    { walletLabel: `${REVOLUT_IBAN} - EUR`, partnerName: 'Riviera Bunkers', partnerAccount: 'DE89370400440532013000' },
  ]);
});

test('a fee that an earlier version read without a row of its own gets one, and none is left of a payment that came back', async () => {
  const core = await startSignedIn();
  const { business, euros } = addCompanyBusiness(core);
  // Without a third argument the payment completes at the moment it is created.
  const pay = (created_at: string, fee: number, completed_at = created_at) =>
    business.addTransaction({
      type: 'transfer',
      created_at,
      completed_at,
      legs: [{ account_id: euros.id, amount: -800, currency: 'EUR', fee }],
    });
  // Over a week-end.
  pay('2026-01-30T09:00:00.000Z', 5, '2026-02-02T09:00:00.000Z');
  // Kept in a variable because its state is changed between the two syncs.
  const bounced = pay('2026-06-10T09:00:00.000Z', 7);
  const id = await connectRevolut(core, core.mcId, business);
  // Each call syncs again before it reads the stored fee rows, so the two expectations below show
  // the ledger before and after the change.
  const fees = async () => {
    await core.clock.run(core.bridge.bankSyncHistory(id));
    return getStored(id).transfers.flatMap(({ type, amount }) => (type === 'FEE' ? [amount] : []));
  };
  expect(await fees()).toEqual([-7, -5]);
  // Leaves the payments stored without their fee rows, the state that the next sync has to mend.
  sql("DELETE FROM bank_transactions WHERE transfer_id LIKE '%:fee'").run();
  bounced.state = 'reverted';
  await core.clock.jump(DAY_MS);
  // The January fee is back in full. The reverted payment has its fee row too, but with 0 in it,
  // since no money counts as moved.
  expect(await fees()).toEqual([0, -5]);
});

test('a consent without cards shows none, and says why', async () => {
  const core = await startSignedIn();
  const { business } = addCompanyBusiness(core);
  // With null the card list is refused, not merely empty: the note expected below is the one that
  // the ledger keeps for a 403.
  business.state.cards = null;
  const id = await connectRevolut(core, core.mcId, business);
  expect(await core.clock.run(router.getCards(id))).toEqual([]);
  expect((await router.connectorStatus(id)).detail).toMatch(/production · Cards: this consent does not include cards$/);
});
