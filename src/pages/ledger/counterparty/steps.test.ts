/*
 * Feeds small partial rows and answers to the step functions and checks the states and notes that
 * come back. The first table joins the key and state of each step into one string, so it also
 * fixes their order and which are absent. The other two compare the whole result, note included.
 */
import { expect, test } from 'vitest';
import { storedTransaction } from '#testing/fixtures/bank-records';
import { fetchedProgress, firstSteps, resolvedProgress } from './steps';

// “Coffee” contains the letters of “fee” but is no charge, so its bank detail counts as failed.
// The Spar row lists no `docs`, because a card row gets no such step.
test.each([
  [{ category: 'Banking fees' }, 'detail:skip uid:skip profile:skip'],
  [{ narrative: 'Monthly FEE' }, 'detail:skip uid:skip profile:skip'],
  [{ narrative: 'Coffee' }, 'detail:fail uid:pending profile:pending docs:pending hosted:pending'],
  [{ merchant: 'Spar' }, 'detail:done uid:pending profile:pending hosted:pending'],
  [
    { category: 'Internal transfer', type: 'internal', partnerName: 'Us' },
    'detail:done uid:skip profile:skip pair:pending',
  ],
])('the steps of %o', (fields, expected) => {
  const steps = firstSteps(storedTransaction(fields), true);
  expect(steps.map(({ key, state }) => `${key}:${state}`).join(' ')).toBe(expected);
});

test.each([
  [{}, 'done', 'none at the bank'],
  [{ attachments: 2 }, 'done', '2 already linked'],
  [{ attachments: 2, linked: 1, parsed: 1 }, 'done', '1 linked · 1 parsed'],
  [{ sessionDead: true }, 'fail', 'bank session ended — reconnect'],
  [{ stopped: true }, 'fail', 'the bank asked to slow down'],
  [{ error: 'Timed out' }, 'fail', 'Timed out'],
])('a bank that answers %o', (fields, state, note) => {
  // A live session with zero counts, so that a table row states just what it changes.
  const nothing = { sessionDead: false, attachments: 0, downloaded: 0, linked: 0, parsed: 0, names: [] };
  expect(fetchedProgress({ ...nothing, ...fields })).toEqual({ state, note });
});

test.each([
  ['Enter the passphrase', 'needs the network passphrase'],
  ['No ingest key', 'needs the ingest key'],
  [null, 'network not set up'],
])('a network that says %s', (error, note) => {
  expect(resolvedProgress({ state: 'needs-network', counterparty: null, error })).toEqual({ state: 'fail', note });
});
