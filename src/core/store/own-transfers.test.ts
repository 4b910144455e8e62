import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { addBank, insertRow } from '#testing/fixtures/store';
import { crossBankOwnTransfers, type Move, matchOwnTransfers, normCompanyName } from './own-transfers';

const NAMES = ['ABC Yachting Ltd', 'TO Ltd'];
const amount = { cents: 80_000, currency: 'EUR' };
const out: Move = { ...amount, mc: 1, id: 'out', direction: 'out', date: '2026-03-03', party: 'TO ABC YACHTING' };
const arrival: Move = { ...amount, mc: 2, id: 'in', direction: 'in', date: '2026-03-05', party: '' };

test('a name loses its legal form before its punctuation', () => {
  expect(normCompanyName('Côte  Holdings, Ltd. (S.A.)')).toBe('C TE S A');
});

test.each<[string, Partial<Move>, Partial<Move>, boolean]>([
  ['five days later', {}, { date: '2026-03-08T23:59:00' }, true],
  ['only the arrival names the company', { party: '' }, { party: 'ABC YACHTING' }, true],
  ['six days later', {}, { date: '2026-03-09' }, false],
  ['the day before', {}, { date: '2026-03-02' }, false],
  ['at the same bank', {}, { mc: 1 }, false],
  ['in another currency', {}, { currency: 'USD' }, false],
  ['only a name that is too short appears', { party: 'TO A SUPPLIER' }, {}, false],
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
  const moves = [
    { ...out, id: 'third', date: '2026-03-05' },
    { ...out, id: 'second', date: '2026-03-04' },
    { ...arrival, id: 'far', date: '2026-03-06' },
    { ...arrival, id: 'near', date: '2026-03-04' },
    out,
  ];
  expect([...matchOwnTransfers(moves, NAMES)]).toEqual(['1:out', '2:near', '1:second', '2:far']);
});

test('stored transactions pair across the end of the period', async () => {
  await startOfflineCore();
  const [payer, payee] = [addBank('Aurora · Tolvik'), addBank('Wise float')];
  const book = (bank: number, direction: string, amount: number, date: string, data: string) =>
    insertRow('bank_transactions', { managed_client_id: bank, transfer_id: 't', direction, amount, date, data });
  book(payer, 'out', -99.999, '2026-03-31', '{"partnerName":"Aurora Ltd"}');
  book(payee, 'in', 100, '2026-04-05', 'unreadable');

  expect([...crossBankOwnTransfers(payee, '2026-03-01', '2026-03-31')]).toEqual([`${payer}:t`, `${payee}:t`]);
  expect(crossBankOwnTransfers(payee, '0000-01-01', '9999-12-31').size).toBe(2);
  expect(crossBankOwnTransfers(payee, '2026-03-01', '2026-03-30').size).toBe(0);
});

test('a transfer that nobody has paid in Wise is no half of a pair', async () => {
  await startOfflineCore();
  const [payee, payer, wise] = [addBank('Aurora'), addBank('Aurora · Revolut'), addBank('W', { bank_kind: 'wise' })];
  const book = (managed_client_id: number, direction: string, amount: number, date: string, state: string) => {
    const data = JSON.stringify({ partnerName: 'Aurora Ltd', state });
    insertRow('bank_transactions', { managed_client_id, transfer_id: 't', direction, amount, date, data });
  };
  book(wise, 'out', -100, '2026-03-09', 'INCOMING_PAYMENT_WAITING');
  book(payer, 'out', -100, '2026-03-10', 'COMPLETED');
  book(payee, 'in', 100, '2026-03-10', 'COMPLETED');
  expect([...crossBankOwnTransfers(payee)]).toEqual([`${payer}:t`, `${payee}:t`]);
});
