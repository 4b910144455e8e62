/*
 * Drives the Wise read end to end against a sandboxed Wise: each test shapes a profile there,
 * connects it, then compares rows, stored columns or the status line. The SCA key decides which
 * source a read uses. With it the statements answer, while without it, or once the token's public
 * key is set to null, they are refused and the feed and the list of transfers fill in. Several
 * tests switch between the two on one connection, because rows from different sources must meet
 * under the same id.
 */
import { expect, test } from 'vitest';
import { lackedDays } from '#core/ledger/history-state';
import { countStored, getStored } from '#core/ledger/transaction-lists';
import { clearStored } from '#core/ledger/transactions';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { seedWise } from '#sandbox/demo/wise';
import { range } from '#shared/collections';
import { addDays, DAY_MS, utcDay } from '#shared/days';
import { addWise } from '#testing/demo/wise';
import { column } from '#testing/fixtures/store';
import { registerScaKey, startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { startSignedIn } from '#testing/sign-in';
import { getAllTransactions, getCards, getCardTransactions } from '../../router';

/**
 * Payee and sender share this account. Its leading DE is where the partner's country comes from,
 * since a deposit's statement line gives no country that the row would take.
 */
const IBAN = 'DE89370400440532013000';

/**
 * Seeds four movements and connects, with or without the key: a card payment, a deposit, a paid
 * transfer and a cancelled one. Tests count on these four rows coming first.
 */
async function withHistory(sca: boolean) {
  const wise = await startWithWise();
  const { core, profile, euros } = wise;
  const recipient = profile.addRecipient('Riviera Bunkers', 'EUR', { IBAN });
  // Adds a transfer without paying it: money leaves a balance only through profile.fund. Without a
  // status the key is left out altogether, so the sandbox sets its own.
  const transfer = (status?: string) =>
    profile.addTransfer({
      quote: profile.addQuote(100, 'EUR'),
      recipient,
      reference: 'Fuel',
      ...(status && { status }),
    });
  profile.addEntry(euros, { type: 'CARD', amount: -1234.5, partner: 'Rope & Co', cardLast4: '2958' });
  profile.addEntry(euros, { type: 'DEPOSIT', amount: 500, partner: 'Halcyon', details: { senderAccount: IBAN } });
  profile.fund(transfer().id, euros);
  // Never funded, so no balance has a line for it. It reaches the ledger through the list of
  // transfers alone, as a neutral row of 0.
  transfer('cancelled');
  const id = await wise.connect({ sca });
  // Turned round, the rows come in the order in which they were added above, so tests can pick
  // them by index.
  const read = async () => (await core.clock.run(getAllTransactions(id))).toReversed();
  const detail = async () => (await core.bridge.bankConnectorStatus(id)).detail;
  return { ...wise, id, transfer, read, detail };
}

test('without its key the feed gives the card payments, and with it no row comes twice', async () => {
  const { core, token, id, read, detail } = await withHistory(false);
  const { bridge, clock } = core;
  // The feed accounts for two of the four rows, the card payment and the deposit. The two
  // transfers come from the list.
  expect(await detail()).toContain(
    'no SCA key · Wise: statements refused (SCA) · card payments and deposits from activities (2 rows, every line read)',
  );
  const fromFeed = await read();
  expect(fromFeed).toMatchObject([
    { typeLabel: 'Card payment', amount: -1234.5, merchant: 'Rope & Co', cardLast4: '2958' },
    { typeLabel: 'Transfer in', amount: 500 },
    { typeLabel: 'Transfer out', state: 'COMPLETED', amount: -100, narrative: 'Transfer to Riviera Bunkers' },
    { direction: 'neutral', amount: 0, narrative: 'Transfer cancelled — no funds left the balance' },
  ]);

  // From here on the statements answer. The count must stay at 4: a fifth row would mean that a
  // movement was stored again under a new id.
  await clock.run(bridge.bankConnectorConfigure(id, { scaPrivateKeyPem: registerScaKey(token) }));
  expect(await clock.run(bridge.bankSyncHistory(id))).toEqual({ count: 4 });
  const fromStatements = await read();
  // Ids are built from balance and reference whichever source tells of the row, so the statement's
  // rows replace those of the feed one for one.
  expect(fromStatements.map((row) => row.id)).toEqual(fromFeed.map((row) => row.id));
  // The deposit and the paid transfer are the rows that a statement improves. The list gave -100,
  // the bare source value; the statement's line has the fee in it, 100 + 0.61.
  expect(fromStatements.slice(1, 3)).toMatchObject([
    { typeLabel: 'Money received', partnerName: 'Halcyon', partnerCountryCode: 'DE' },
    { amount: -100.61, fee: { amount: 0.61 }, partnerAccount: IBAN, reference: 'Fuel' },
  ]);
  // One request for the payee's account served all the reads so far.
  expect(core.sandbox.requests('GET /v2/accounts/')).toHaveLength(1);

  // Now the statements are refused again. The first read logs a new line; the second makes the
  // same line within five minutes, which #logRead drops, hence a single match.
  token.publicKeyPem = null;
  await read();
  await read();
  expect(core.logText().match(/statements HTTP 403 \(SCA_REJECTED\)/g)).toHaveLength(1);
});

test('a transfer on its way shows once, whichever balance paid it', async () => {
  const { core, profile, id, transfer, read } = await withHistory(true);
  const jar = profile.addBalance({ currency: 'EUR', value: 500, name: 'Refit' });
  await core.clock.run(core.bridge.bankAccounts(id));
  // Paid from the jar but still processing, so the jar's statement and the list of transfers both
  // know it. The transfer after it is never funded and stands in the list alone.
  profile.fund(transfer().id, jar, 'processing');
  transfer();
  // Past the four seeded rows exactly two may follow. The jar's line keeps the listed transfer
  // from adding a row, and only the unfunded one is provisional.
  expect((await read()).slice(4)).toMatchObject([
    { typeLabel: 'Transfer out (pending)', raw: { provisional: true } },
    { accountType: 'JAR', state: 'COMPLETED' },
  ]);
});

test('a payment that the feed put on the wrong balance counts once when the statements come, and when they end', async () => {
  const { core, profile, euros, token, connect } = await startWithWise();
  const { bridge, clock } = core;
  profile.addBalance({ currency: 'USD', value: 5 });
  // Paid in dollars, taken from the euro balance. The feed tells of 14.00 USD, and as a dollar
  // balance exists, the row lands there first.
  profile.addEntry(euros, { type: 'CARD', amount: -12.9, partner: 'Chandlery', charged: '14.00 USD' });
  const id = await connect({ sca: false });
  const stored = () => column("SELECT amount || ' ' || currency FROM bank_transactions");
  expect(stored()).toEqual(['-14.0 USD']);

  await clock.run(bridge.bankConnectorConfigure(id, { scaPrivateKeyPem: registerScaKey(token) }));
  await clock.run(bridge.bankSyncHistory(id));
  // The statement has the movement under the euro balance. storedMovement finds the dollar row by
  // the same reference, and the new row takes over its id, so one row remains with the true
  // amount.
  expect(stored()).toEqual(['-12.9 EUR']);

  token.publicKeyPem = null;
  await clock.run(bridge.bankSyncHistory(id));
  // The feed guesses dollars again, but the stored row has another currency and is not pending, so
  // underStoredIds keeps what the statement said.
  expect(stored()).toEqual(['-12.9 EUR']);
});

test('a refund under its payment’s reference is a row of its own, also when the payment is only stored', async () => {
  const { core, profile, connect, euros } = await startWithWise();
  const entry = { type: 'TRANSFER', partner: 'Riviera Bunkers' } as const;
  const paid = profile.addEntry(euros, { ...entry, amount: -100, at: '2026-05-01T09:00:00.000Z' });
  const id = await connect();
  await core.clock.run(core.bridge.bankSyncHistory(id));
  // Reusing the payment's id gives the refund the same reference, and so the very row id that the
  // payment is stored under.
  profile.addEntry(euros, { ...entry, amount: 100, id: paid.id });
  await core.clock.run(core.bridge.bankSyncHistory(id));
  const stored = column('SELECT transfer_id FROM bank_transactions ORDER BY amount');
  expect(stored).toEqual([`${euros.id}:TRANSFER-${paid.id}`, expect.any(String)]);

  // With nothing stored, the payment can only be recognised among the rows of the same read. The
  // refund must still get the id it had before, or a fresh history would differ from a grown one.
  clearStored(id);
  expect((await core.clock.run(getAllTransactions(id))).map((row) => row.id).toReversed()).toEqual(stored);
});

test.each([false, true])(
  'a transfer that came back is no income weeks later, also where the statements come then (%s)',
  async (statementsCome) => {
    const { core, profile, euros, token, connect } = await startWithWise();
    const { bridge, clock } = core;
    const id = await connect({ sca: false });
    const recipient = profile.addRecipient('Riviera Bunkers', 'EUR', { IBAN });
    profile.fund(profile.addTransfer({ quote: profile.addQuote(100, 'EUR'), recipient }).id, euros);
    // Moves the clock on, syncs, and gives the amounts of all stored rows. With 0 days it just
    // reads again at the present moment.
    const readAfter = async (days: number) => {
      await clock.jump(days * DAY_MS);
      await clock.run(bridge.companiesRefresh());
      await clock.run(bridge.bankSyncHistory(id));
      return column('SELECT amount FROM bank_transactions');
    };
    expect(await readAfter(0)).toEqual([-100]);
    await clock.jump(4 * DAY_MS);
    profile.endTransfer('funds_refunded');
    // The list now says that the money never left, so the row goes from -100 to 0. A second row of
    // 100 would be the refund counted as income.
    expect(await readAfter(0)).toEqual([0]);
    await readAfter(12);
    // Only one of the two runs gets the key, so the late read meets the refund once from the feed
    // and once from a statement. A refund read without its payment gives way to the stored row
    // that came back.
    if (statementsCome) await clock.run(bridge.bankConnectorConfigure(id, { scaPrivateKeyPem: registerScaKey(token) }));
    expect(await readAfter(3)).toEqual([0]);
  },
);

test('a transfer that came back stays beside its refund when the statements end', async () => {
  const { core, profile, euros, token, connect } = await startWithWise();
  const id = await connect();
  const recipient = profile.addRecipient('Riviera Bunkers', 'EUR', { IBAN });
  profile.fund(profile.addTransfer({ quote: profile.addQuote(100, 'EUR'), recipient }).id, euros);
  profile.endTransfer('funds_refunded');
  const read = async () => {
    await core.clock.run(core.bridge.bankSyncHistory(id));
    return column('SELECT amount FROM bank_transactions ORDER BY amount');
  };
  // Statements show both sides, and they cancel out: -100.61 with its fee, and 100.61 back.
  expect(await read()).toEqual([-100.61, 100.61]);
  token.publicKeyPem = null;
  // The list alone would turn the payment into a neutral 0 and leave 100.61 as income.
  // paidBesideRefund sees the stored refund next to it and keeps the payment as stored.
  expect(await read()).toEqual([-100.61, 100.61]);
});

test.each([true, false])(
  'alike refunds of a card payment each count, with the statements (%s) or without',
  async (sca) => {
    const { core, profile, connect, euros } = await startWithWise();
    const entry = { type: 'CARD', partner: 'Bakery' } as const;
    const paid = profile.addEntry(euros, { ...entry, amount: -100, at: '2026-06-10T09:00:00.000Z' });
    // Same payment, amount and day, so both refunds build the id ending in
    // ":refund:2026-06-11:20". Only the time tells them apart.
    const refund = (at: string) => profile.addEntry(euros, { ...entry, amount: 20, id: paid.id, at });
    refund('2026-06-11T09:00:00.000Z');
    const id = await connect({ sca });
    const stored = () => column('SELECT transfer_id FROM bank_transactions ORDER BY amount, transfer_id');
    const first = stored();
    expect(first).toHaveLength(2);
    refund('2026-06-11T10:00:00.000Z');
    await core.clock.run(core.bridge.bankSyncHistory(id));
    // The earlier refund keeps the plain id and the later one gets ":2" at its end, which also
    // sorts it last. Were the order by time lost, the stored refund could change its id.
    expect(stored()).toEqual([...first, expect.any(String)]);
  },
);

test('what an unnamed card has paid is the only card’s; of several, nobody can say', async () => {
  const { core, profile, euros, connect } = await startWithWise();
  profile.addEntry(euros, { type: 'CARD', amount: -5, partner: 'Bakery' });
  const id = await connect();
  const card = { id: 'a', last4: '2958' };
  const statsOf = async (...cards: object[]) => (await core.bridge.bankWalletStats(id, { cards: cards as [] })).cards;
  // The payment names no card. With one card given it must be that card's; with two, both are
  // marked instead of one being credited.
  expect(await statsOf(card)).toEqual([expect.objectContaining({ countMonth: 1, spentByCurrency: { EUR: 5 } })]);
  expect(await statsOf(card, { id: 'b', last4: '1111' })).toMatchObject([{ isUntold: true }, { isUntold: true }]);
});

test('lost answers cost a payment neither its payee’s account nor its own', async () => {
  const { core, profile, euros, connect } = await startWithWise();
  const recipient = profile.addRecipient('Riviera Bunkers', 'EUR', { IBAN });
  profile.fund(profile.addTransfer({ quote: profile.addQuote(100, 'EUR'), recipient }).id, euros);
  // Each lookup fails once while connecting. The rows are taken from the store straight
  // afterwards, with no further sync by the test.
  core.sandbox.failNext('GET /v2/accounts/', { status: 503 });
  core.sandbox.failNext('/account-details', { status: 503 });
  expect(getStored(await connect()).transfers).toMatchObject([
    { partnerAccount: IBAN, walletLabel: `${WISE_IBAN} - EUR` },
  ]);
});

test.each(['/activities', 'GET /v1/transfers'])('a history that lacks %s is read again as a whole', async (source) => {
  const { core, profile, euros, connect } = await startWithWise();
  const at = '2026-03-01T09:00:00.000Z';
  profile.addEntry(euros, { type: 'CARD', amount: -20, partner: 'Bakery', at });
  const recipient = profile.addRecipient('Riviera Bunkers', 'EUR', { IBAN });
  profile.fund(profile.addTransfer({ quote: profile.addQuote(100, 'EUR'), recipient, at }).id, euros);
  core.sandbox.failNext(source, { status: 503 });
  const id = await connect({ sca: false });
  // Each source brings one of the two rows, the feed the card payment and the list the transfer,
  // so one is stored whichever fails. The days up to yesterday stay marked as lacking until a
  // complete read.
  expect([countStored(id), lackedDays(id)]).toEqual([1, { from: '', until: addDays(utcDay(), -1) }]);
  await core.clock.run(core.bridge.bankSyncHistory(id));
  expect([countStored(id), lackedDays(id)]).toEqual([2, null]);
});

test('every card is read, beyond the first page', async () => {
  const { core, profile, connect } = await startWithWise();
  for (const count of range(101)) profile.addCard(`Holder ${count}`, String(1000 + count));
  const cards = await core.clock.run(getCards(await connect()));
  expect(cards).toHaveLength(101);
  expect(cards[100]).toMatchObject({ name: 'Holder 100', activated: true, cardTypeId: 2, expiry: '04/31' });
});

test('only a failed statement fails the read; the other sources say what they missed', async () => {
  const { core, profile, euros, read, detail } = await withHistory(false);
  const { sandbox } = core;
  for (const count of range(120)) profile.addEntry(euros, { type: 'CARD', amount: -1 - count, partner: 'Bakery' });
  // 120 more card payments beside the four seeded rows.
  expect(await read()).toHaveLength(124);

  sandbox.failNext('statement.json', { status: 500 });
  // Only a 403 lets the read go on to the feed. A 500 is thrown on by statementRefusal, so no
  // partial ledger comes out.
  await expect(read()).rejects.toThrow('Wise: ');
  sandbox.failNext('/activities', { status: 401 });
  // Without the feed only the paid and the cancelled transfer are left.
  expect(await read()).toHaveLength(2);
  expect(await detail()).toContain('activities refused (HTTP 401) — transfers only');
  sandbox.failNext('GET /v1/transfers', { status: 503 });
  // Without the list those two are missing instead: 124 - 2 = 122.
  expect(await read()).toHaveLength(122);
  expect(await detail()).toContain('transfers list not read (HTTP 503)');
});

test('a long period is asked for in windows of 400 days', async () => {
  const { core, id } = await withHistory(true);
  await core.clock.run(getAllTransactions(id, { periodFrom: '2024-01-01', periodTo: '2026-03-10' }));
  const answered = core.sandbox.requests('statement.json').filter(({ status }) => status === 200);
  // The first answered request belongs to the connect. The period is exactly 800 days, so two full
  // windows cover it: 2024-01-01 plus 399 days is 2025-02-03, and the next starts a day later. A
  // slip by one would show as a gap, an overlap or a third window.
  expect(answered.slice(1).map(({ query }) => `${query.intervalStart} ${query.intervalEnd}`)).toEqual([
    '2024-01-01T00:00:00.000Z 2025-02-03T23:59:59.999Z',
    '2025-02-04T00:00:00.000Z 2026-03-10T23:59:59.999Z',
  ]);
});

test('one of several cards has rows only while every payment names its card', async () => {
  const { core, profile, euros, id } = await withHistory(false);
  const cards = [profile.addCard('Jonas', '2958'), profile.addCard('Mira', '1111')];
  const rowsOf = async (card = '') => (await core.clock.run(getCardTransactions(id, card))).total;
  // A card can be asked for by its id or by its last four digits.
  expect([await rowsOf(cards[0]), await rowsOf(cards[1]), await rowsOf('2958')]).toEqual([1, 0, 1]);
  profile.addEntry(euros, { type: 'CARD', amount: -5, partner: 'Bakery' });
  // One payment without a card is enough to refuse: it may belong to either card, and a list that
  // silently left it out would look complete.
  await expect(rowsOf(cards[0])).rejects.toMatchObject({ code: 'NOT_SUPPORTED' });
});

test('the demo’s bank connects with its history', async () => {
  const core = await startSignedIn({ as: 'manager', prepare: (sandbox) => void seedWise(sandbox) });
  await addWise(core);
  const banks = await core.bridge.listManagedClients();
  const bank = banks.find(({ bank_kind }) => bank_kind === 'wise');
  // The optional chaining lets a bank that is not there fail as a plain mismatch of values, not as
  // a TypeError.
  expect([bank?.tolvik_uid, bank && countStored(bank.id)]).toEqual([DEMO_COMPANIES.boreas.uid, 8]);
});
