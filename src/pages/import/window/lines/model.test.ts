/*
 * Pins down the rules by which a line gets its first payment, its decision, the action for Enter
 * and the line that follows. The helpers build small views and states with harmless defaults, and
 * each test overrides just the facts it is about. No page or bridge is needed, as the functions
 * tested take plain values.
 */
import { describe, expect, test } from 'vitest';
import type { Duplicate, LineView, PaymentCandidate } from '#shared/import/sessions';
import { decisionFor, entered, firstChoice, lineAfter } from './model';

/**
 * By default a free but weak payment that is not exact; the given facts are spread last and win.
 */
function payment(key: string, facts: Partial<PaymentCandidate> = {}): PaymentCandidate {
  const free = { documented: false, claimedBy: null, exact: false, score: 0.5, strength: 'weak' } as const;
  return {
    key,
    label: 'Kalkara',
    date: '2026-06-10',
    amount: 5,
    currency: 'EUR',
    direction: 'out',
    bankName: null,
    words: [],
    ...free,
    ...facts,
  };
}

function held(invoiceId: number, strength: Duplicate['strength'], adds: string[]): Duplicate {
  return { invoiceId, strength, adds, rule: 'content', words: '', label: '', source: null };
}

/**
 * The cast allows a view with only some of its fields, so a test of a function that reads others
 * must pass them in.
 */
function viewWith(found: Partial<LineView>): LineView {
  const nothing = { candidates: [], duplicates: [], bills: [], decision: null, clear: null, suggested: 'no-payment' };
  return { ...nothing, ...found } as unknown as LineView;
}

/**
 * With found as null, no search is under way and the payments are the view's candidates.
 */
const stateOf = (found: Partial<LineView>, chosen = 0, chosenByHand = false) => ({
  view: viewWith(found),
  found: null,
  chosen,
  chosenByHand,
});

describe('the payment of a decision', () => {
  const taken = payment('a', { claimedBy: 3 });
  const weak = payment('b');
  const exact = payment('c', { exact: true });

  test('a line starts with its decided, its clear or else its first free payment', () => {
    // Place 0 is claimed, so the first free one is 1. A clear match moves the start to 2, and a
    // decided payment beats both, even a claimed one. With nothing free the start is 0.
    const candidates = [taken, weak, exact];
    expect(firstChoice(viewWith({ candidates }))).toBe(1);
    expect(firstChoice(viewWith({ candidates, clear: 'c' }))).toBe(2);
    expect(firstChoice(viewWith({ candidates, clear: 'c', decision: { action: 'match', transferKey: 'a' } }))).toBe(0);
    expect(firstChoice(viewWith({ candidates: [taken] }))).toBe(0);
  });

  test('a match needs a free one, and Enter takes one that was not suggested only once it is chosen', () => {
    const candidates = [taken, weak];
    expect(decisionFor(stateOf({ candidates }), 'match')).toBeNull();
    const match = { action: 'match', transferKey: 'b', transferLabel: '2026-06-10 · Kalkara' };
    expect(decisionFor(stateOf({ candidates }, 1), 'match')).toEqual(match);
    // Place 1 is free, but nobody chose it, so the suggestion stands. A claimed payment chosen by
    // hand does not change that either, nor does a choice override suggested cash.
    expect(entered(stateOf({ candidates }, 1))).toBe('no-payment');
    expect(entered(stateOf({ candidates }, 1, true))).toBe('match');
    expect(entered(stateOf({ candidates }, 0, true))).toBe('no-payment');
    expect(entered(stateOf({ candidates, suggested: 'cash' }, 1, true))).toBe('cash');
  });

  test('a held document gets the exact payment or the one chosen by hand, never just the best of some weak ones', () => {
    // Only document 8 gains something, so enrich goes to it, while duplicate goes to 7, which
    // gains nothing.
    const duplicates = [held(7, 'same', []), held(8, 'same', ['picture'])];
    const enrich = { action: 'enrich', invoiceId: 8 };
    expect(decisionFor(stateOf({ duplicates, candidates: [weak] }), 'enrich')).toEqual(enrich);
    expect(decisionFor(stateOf({ duplicates, candidates: [weak] }, 0, true), 'enrich')?.transferKey).toBe('b');
    expect(decisionFor(stateOf({ duplicates, candidates: [exact] }), 'enrich')?.transferKey).toBe('c');
    // The payment of an earlier decision is kept, although it is weak and was not chosen by hand
    // this time.
    const decision = { action: 'enrich', transferKey: 'b' } as const;
    expect(decisionFor(stateOf({ duplicates, candidates: [weak], decision }), 'enrich')?.transferKey).toBe('b');
    expect(decisionFor(stateOf({ duplicates, candidates: [exact] }), 'duplicate')).toEqual({
      action: 'duplicate',
      invoiceId: 7,
    });
    expect(decisionFor(stateOf({}), 'enrich')).toBeNull();
  });
});

test.each([
  ['in the middle, with an earlier line undecided', 0, 2, 3],
  ['in the middle', 4, 2, 4],
  ['on the last line', 1, 4, 1],
])('%s the walk goes on in the order of the file', (_where, next, current, expected) => {
  expect(lineAfter(next, current, 5)).toBe(expected);
});
