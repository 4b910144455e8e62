/*
 * Exercises the pairing of departures and arrivals at two levels. The first tests hand `Move`
 * objects straight to the matching, where date, amount, bank and likeness decide; the later ones
 * put rows into the database and let `crossBankOwnTransfers` read, filter and pair them. Likeness
 * runs through both: 2 for the company itself, 1 for a name that holds the company's, 0.5 for no
 * name, 0 for somebody else, and a pair needs a sum of at least 2.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { startOfflineCore } from '#testing/core';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { sql } from './db';
import { crossBankOwnTransfers, likenessTest, type Move, matchOwnTransfers } from './own-transfers';

const NAMES = ['ABC Yachting Ltd', 'TO Ltd'];
const LONGER = { partnerName: 'ABC Yachting Services' };
const CHARTERER = { partnerName: 'Pelican Bay LLC' };
/**
 * Its legal form is none of those in `NAMES`, which keeps it below 2.
 */
const SISTER = { partnerName: 'ABC Yachting d.o.o.' };
const amount = { cents: 80_000, currency: 'EUR' };
/**
 * With no partner name the narrative decides, and it names the company: likeness 2. With
 * `arrival`, which says nothing (0.5), that makes 2.5, so the two pair as they stand and a case
 * changes just what it is about.
 */
const out: Move = {
  ...amount,
  mc: 1,
  id: 'out',
  direction: 'out',
  date: '2026-03-03',
  party: { narrative: 'TO ABC YACHTING' },
};
const arrival: Move = { ...amount, mc: 2, id: 'in', direction: 'in', date: '2026-03-05', party: {} };

test('a short name is found in no other, however it is spelled', () => {
  const likenessOf = likenessTest(['Gael Ltd', 'Zoe Ltd']);
  const named = ['ZOE LIMITED', 'Zoe Co. Ltd', 'Zoe'].map((partnerName) => ({ partnerName }));
  const parties = [...named, { narrative: 'To Gael' }, { narrative: 'Marina Portugal, Amazon' }];
  expect(parties.map(likenessOf)).toEqual([2, 2, 2, 2, 0.5]);
});

// The fields are laid over `out` and `arrival`. From 3 March the window reaches to the end of 8
// March, so 23:59 that day still fits and 9 March does not. Names add up: 1 + 1 pairs, 1 + 0 does
// not. An unreadable date gives no day to search, and a departure of zero cents is dropped.
test.each<[string, Partial<Move>, Partial<Move>, boolean]>([
  ['five days later', {}, { date: '2026-03-08T23:59:00' }, true],
  ['only the arrival names the company', { party: {} }, { party: { partnerName: 'ABC YACHTING LIMITED' } }, true],
  ['a longer name at both banks', { party: LONGER }, { party: LONGER }, true],
  ['a supplier with the company’s name in theirs, and a charterer', { party: LONGER }, { party: CHARTERER }, false],
  ['a supplier, and a charterer with the company’s name in theirs', { party: CHARTERER }, { party: LONGER }, false],
  [
    'a supplier, and the company’s holding',
    { party: CHARTERER },
    { party: { partnerName: 'ABC Yachting Holding' } },
    false,
  ],
  ['a sister of another legal form, and a charterer', { party: SISTER }, { party: CHARTERER }, false],
  ['six days later', {}, { date: '2026-03-09' }, false],
  ['the day before', {}, { date: '2026-03-02' }, false],
  ['at the same bank', {}, { mc: 1 }, false],
  ['in another currency', {}, { currency: 'USD' }, false],
  ['only a name that is too short appears', { party: { partnerName: 'TO A SUPPLIER' } }, {}, false],
  ['of no amount', { cents: 0 }, { cents: 0 }, false],
  ['without a readable date', { date: 'soon' }, { date: 'soon' }, false],
])('two moves: %s', (_case, outFields, inFields, pair) => {
  const moves = [
    { ...out, ...outFields },
    { ...arrival, ...inFields },
  ];
  expect([...matchOwnTransfers(moves, NAMES)]).toEqual(pair ? ['1:out', '2:in'] : []);
});

test('the earliest departure takes the nearest arrival, and each arrival pairs once', () => {
  // Departures are sorted by date first, whatever their order here. `out` (3 March) takes `near`
  // (4 March), `second` finds only `far` left on 6 March, and `third` gets nothing.
  const moves = [
    { ...out, id: 'third', date: '2026-03-05' },
    { ...out, id: 'second', date: '2026-03-04' },
    { ...arrival, id: 'far', date: '2026-03-06' },
    { ...arrival, id: 'near', date: '2026-03-04' },
    out,
  ];
  expect([...matchOwnTransfers(moves, NAMES)]).toEqual(['1:out', '2:near', '1:second', '2:far']);
});

test.each([
  ['the company', LONGER],
  ['nobody', {}],
])('an arrival that names %s comes before a charterer’s of the same sum', (_case, party) => {
  // The charter comes a day sooner, but with likeness 0 it is open only to the last round, and by
  // then `out` has been paired in the round for 1 or for 0.5.
  const charter = { ...arrival, id: 'charter', date: '2026-03-04', party: CHARTERER };
  expect([...matchOwnTransfers([out, charter, { ...arrival, party }], NAMES)]).toEqual(['1:out', '2:in']);
});

test('what the holding sends does not take the place of the company’s own transfer of the same sum', () => {
  const named = { partnerName: 'ABC Yachting Ltd' };
  // Nearer in time than the real arrival, yet below 2, so the first round, which asks for 2 on
  // both sides, passes it over.
  const funding = { ...arrival, id: 'funding', date: '2026-03-04', party: { partnerName: 'ABC Yachting Holding' } };
  const moves = [{ ...out, party: named }, funding, { ...arrival, party: named }];
  expect([...matchOwnTransfers(moves, NAMES)]).toEqual(['1:out', '2:in']);
});

test('a supplier of the same sum does not take the arrival from the transfer', () => {
  // The earliest departure, and 0 + 2 would be enough for a pair. It has to wait for the round for
  // 0, while `LONGER` takes the arrival in the round for 1.
  const supplier = { ...out, id: 'supplier', date: '2026-03-02', party: CHARTERER };
  const moves = [supplier, { ...out, party: LONGER }, { ...arrival, party: { partnerName: 'ABC Yachting Ltd' } }];
  expect([...matchOwnTransfers(moves, NAMES)]).toEqual(['1:out', '2:in']);
});

test('stored transactions pair across the end of the period', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora · Tolvik'), addBank('Wise float')];
  const book = (bank: number, direction: string, amount: number, date: string, data: string) =>
    insertRow('bank_transactions', { managed_client_id: bank, transfer_id: 't', direction, amount, date, data });
  // Rounds to 10000 cents, the same as the arrival's 100. The arrival's unreadable data leaves it
  // without a name, at 0.5.
  book(payer, 'out', -99.999, '2026-03-31', '{"partnerName":"Aurora Ltd"}');
  book(payee, 'in', 100, '2026-04-05', 'unreadable');

  // The end is widened by five days to 5 April, the very day of the arrival.
  expect([...crossBankOwnTransfers(payee, '2026-03-01', '2026-03-31')]).toEqual([`${payer}:t`, `${payee}:t`]);
  // Years this far out are taken as open ends rather than shifted by days.
  expect(crossBankOwnTransfers(payee, '0000-01-01', '9999-12-31').size).toBe(2);
  // Widened to 4 April, the period misses the arrival, and a departure alone is no pair.
  expect(crossBankOwnTransfers(payee, '2026-03-01', '2026-03-30').size).toBe(0);
});

test('the account of another own bank tells a transfer, whatever the banks still call a renamed company', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora'), addBank('Aurora · Revolut')];
  // Portals list an account without its IBAN.
  saveWalletAccounts(payer, [walletAccount({ number: '40010017' })]);
  saveWalletAccounts(payee, [walletAccount({ number: 'LT353250012345678901' })]);
  const book = (managed_client_id: number, transfer_id: string, amount: number, partnerAccount?: string) => {
    const data = JSON.stringify({ partnerName: 'Pelican Ltd', partnerAccount });
    const line = { managed_client_id, transfer_id, amount, date: '2026-03-10', data };
    insertRow('bank_transactions', { ...line, direction: amount < 0 ? 'out' : 'in' });
  };
  // Spaces are taken out before the other bank's number is looked for, so the account alone lifts
  // this side to 2; the arrival's 0 for `Pelican Ltd` then suffices.
  book(payer, 'moved', -500, 'LT35 3250 0123 4567 8901');
  book(payer, 'paid', -80, 'MT84MALT011000012345MTLCAST001S');
  for (const amount of [500, 80]) book(payee, `in ${amount}`, amount);
  // Ends in 40010017, the bare number kept for `payer`.
  book(payee, 'back', -300, 'MT31MALT01100000000000040010017');
  book(payer, 'in 300', 300);
  const pairs = [`${payer}:moved`, `${payee}:in 500`, `${payee}:back`, `${payer}:in 300`];
  expect(crossBankOwnTransfers(payer)).toEqual(new Set(pairs));
});

test('of two equal transfers, each device takes the same one', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora'), addBank('Aurora · Wise')];
  const line = { amount: 100, date: '2026-03-10', data: '{"partnerName":"Aurora Ltd"}' };
  // Stored with `second` ahead, but moves are sorted by id and the sort by date keeps that order
  // within a day, so `first` gets the one arrival.
  for (const transfer_id of ['second', 'first'])
    insertRow('bank_transactions', { ...line, managed_client_id: payer, transfer_id, direction: 'out' });
  insertRow('bank_transactions', { ...line, managed_client_id: payee, transfer_id: 'in', direction: 'in' });
  expect([...crossBankOwnTransfers(payer)]).toEqual([`${payer}:first`, `${payee}:in`]);
});

test('a payer and a payee who only write of the company are no own transfer', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora · Tolvik'), addBank('Aurora · Wise')];
  const book = (managed_client_id: number, direction: string, partnerName: string, reference: string) => {
    const data = JSON.stringify({ partnerName, reference });
    const line = { managed_client_id, transfer_id: 't', direction, amount: 10_000, date: '2026-03-10', data };
    insertRow('bank_transactions', line);
  };
  // A partner name is given, so the reference is not consulted: both sides are 0.
  book(payer, 'out', 'Shipyard', 'Refit of Aurora');
  book(payee, 'in', 'Pelican Bay LLC', 'Charter Aurora, 12 to 19 June');
  expect(crossBankOwnTransfers(payer).size).toBe(0);
});

test('what a person has filed as income or a cost is no own transfer', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora · Tolvik'), addBank('Aurora · Wise')];
  const line = { transfer_id: 't', amount: 10_000, date: '2026-03-10' };
  const data = '{"partnerName":"Aurora Ltd"}';
  insertRow('bank_transactions', { ...line, managed_client_id: payer, direction: 'out', data });
  insertRow('bank_transactions', { ...line, managed_client_id: payee, direction: 'in', data: '{}' });
  const pairs = (category: string) => {
    // Rewrites the same arrival for each category. Filed by hand, it stays a candidate only under
    // a category for own moves. The size is halved because a pair has two keys.
    sql("UPDATE bank_transactions SET category = ?, category_source = 'manual' WHERE direction = 'in'").run(category);
    return crossBankOwnTransfers(payer).size / 2;
  };
  expect(['Internal transfer', 'Charter & revenue'].map(pairs)).toEqual([1, 0]);
});

test('what was paid for an invoice is no own transfer', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora · Tolvik'), addBank('Aurora · Wise')];
  const line = { transfer_id: 't', amount: 10_000, date: '2026-03-10' };
  const toYard = { direction: 'out', data: '{"partnerName":"Shipyard"}' };
  insertRow('bank_transactions', { ...line, ...toYard, managed_client_id: payer });
  const fromElsewhere = { direction: 'in', data: '{"partnerName":"Aurora Ltd"}' };
  insertRow('bank_transactions', { ...line, ...fromElsewhere, managed_client_id: payee });
  // Without a paper, 0 for the shipyard and 2 for the arrival make a pair. The link then rules the
  // departure out, as its likeness is not 2.
  expect(crossBankOwnTransfers(payer).size).toBe(2);
  linkDocument(addDocument(payer, { total: 10_000 }), 't');
  expect(crossBankOwnTransfers(payer).size).toBe(0);
});

test('a transfer that nobody has paid in Wise is no half of a pair', async () => {
  await startOfflineCore();
  const [payee, payer, wise] = [addBank('Aurora'), addBank('Aurora · Revolut'), addBank('W', { bank_kind: 'wise' })];
  const book = (managed_client_id: number, direction: string, amount: number, date: string, state: string) => {
    const data = JSON.stringify({ partnerName: 'Aurora Ltd', state });
    insertRow('bank_transactions', { managed_client_id, transfer_id: 't', direction, amount, date, data });
  };
  // A day earlier than the real departure, it would take the arrival if it were read as a move;
  // its state keeps it out.
  book(wise, 'out', -100, '2026-03-09', 'INCOMING_PAYMENT_WAITING');
  book(payer, 'out', -100, '2026-03-10', 'COMPLETED');
  book(payee, 'in', 100, '2026-03-10', 'COMPLETED');
  expect([...crossBankOwnTransfers(payee)]).toEqual([`${payer}:t`, `${payee}:t`]);
});
