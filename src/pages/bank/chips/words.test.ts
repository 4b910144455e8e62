/*
 * Follows a bank summary through toConn, bankChips and chipWords to the words on its chip. Both
 * tests start from UNFINISHED and override only the fields that a case is about. The first looks
 * at droppable alone, the second at the finished words.
 */
import { expect, test } from 'vitest';
import type { BankConnectionSummary } from '#core/bank/entity';
import { bankChips } from './model';
import { chipWords, toConn } from './words';

/**
 * Meets each condition for being droppable, so one change is enough to break it. Its lease puts
 * "connected on another Mac" in a title unless a case frees it.
 */
const UNFINISHED: BankConnectionSummary = {
  mcId: 2,
  connectionUid: null,
  kind: 'revolut',
  bankName: 'Revolut Business',
  label: 'Aurora · Revolut',
  primary: false,
  holder: null,
  state: 'setup',
  source: 'none',
  ledgerAt: null,
  accounts: [],
  cards: [],
  totals: {},
  transactions: 0,
  lease: 'held-elsewhere',
  beta: true,
  ownership: null,
  savedLogin: null,
  inUse: false,
};

test('only a Revolut connection that nothing has filled may be removed', () => {
  expect(toConn(UNFINISHED, true).droppable).toBe(true);
  expect(toConn(UNFINISHED, false).droppable).toBe(false);
  // Each change breaks a single condition, so a condition lost from toConn makes its own case
  // fail.
  for (const change of [
    { primary: true },
    { transactions: 1 },
    { ledgerAt: '2026-06-01 10:00:00' },
    { kind: 'wise' },
  ]) {
    expect(toConn({ ...UNFINISHED, ...change }, true).droppable).toBe(false);
  }
});

// Every case is late, yet only the connected bank turns to "Not live" for it; the others keep the
// words of their state.
test.each<[Partial<BankConnectionSummary>, boolean, object]>([
  [{ state: 'connected' }, true, { dot: 'warn', state: 'Not live' }],
  [{ state: 'setup' }, true, { dot: 'off', state: 'Not connected' }],
  [{ state: 'signin', savedLogin: 'active' }, true, { state: '', offersCode: true }],
  [
    { state: 'signin', lease: 'free' },
    false,
    { state: '', title: 'Revolut · Not live · view only · from Tolvik Online — click to show only this bank' },
  ],
  [
    { state: 'disconnected' },
    false,
    {
      state: '',
      title:
        'Revolut · Disconnected · view only · from Tolvik Online · connected on another Mac — click to show only this bank',
    },
  ],
])('the chip of a late bank with %o', (change, mayHold, words) => {
  const chips = bankChips([toConn({ ...UNFINISHED, ...change }, true)], { lit: null, mayHold, readOnly: false });
  const facts = { ledgerAt: null, wasLate: true, readOnly: false, supportEmail: 'help@example.com' };
  expect(chips.map((chip) => chipWords(chip, facts))).toMatchObject([words]);
});
