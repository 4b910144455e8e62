import { expect, test } from 'vitest';
import { HOUR_MS } from '#shared/days';
import { beforeNoon, logStatus, NOON, overviewOf, syncAccount } from '#testing/fixtures/sync-records';
import { Arrivals, type VaultReport } from '../arrivals';
import { lineText } from '../status-words';
import { bottomLine } from '../status-words/rules';
import { arrivalProgress, type LineFacts, stateOf } from './model';

const PAUSED = { relevant: true, state: 'paused', until: null, companies: 2, resumed: null, busy: false } as const;
const LOG_OFF = logStatus({ enabled: false, state: 'off' });

function said(changes: Partial<LineFacts>): string {
  const facts: LineFacts = {
    overview: overviewOf([syncAccount(1)]),
    log: logStatus(),
    roster: [{ id: 1, label: 'Aurelia · Wise', bank_kind: 'wise' }],
    session: 'active',
    stepUp: null,
    stepUpVerb: 'Enter code',
    online: true,
    setup: new Arrivals().state(),
    arrival: null,
    syncAll: null,
    activity: null,
    ...changes,
  };
  return lineText(bottomLine(stateOf(facts, NOON), NOON));
}

function vault(managedClientId: number, changes: Partial<VaultReport>): VaultReport {
  return {
    managedClientId,
    phase: 'ledger',
    partsDone: 0,
    partsTotal: 10,
    filesDone: 0,
    filesTotal: 0,
    transactions: 0,
    ...changes,
  };
}

test.each<[Partial<LineFacts>, string]>([
  [{ session: 'signed-out' }, 'Everything is shared · 12:00'],
  [{ log: logStatus({ needsSignIn: true }) }, 'Sign in again to share your changes — nothing is lost'],
  [{ online: false }, 'Offline — you can keep working'],
  [{ stepUp: { ...PAUSED, names: [] } }, 'Sync paused for 2 companies — needs your code'],
  [{ stepUp: { ...PAUSED, names: [], busy: true } }, 'Resuming sync for 2 companies…'],
  [{ syncAll: { running: true, done: 3, total: 3, banks: false } }, 'Sharing 3 of 3 companies…'],
  [{ activity: { key: 'vat', label: 'Reading…', current: 0, total: 0, more: 2 } }, 'Reading… · +2 more'],
  [
    { log: LOG_OFF, overview: overviewOf([syncAccount(1, { teamSharedAt: beforeNoon(3 * HOUR_MS) })]) },
    'Everything is shared · 09:00',
  ],
  [{ log: LOG_OFF, overview: overviewOf([syncAccount(1, { onNetwork: false })]) }, 'Checking with Tolvik Online…'],
])('what the page knows becomes one sentence: %#', (facts, sentence) => {
  expect(said(facts)).toBe(sentence);
});

test('a routine refresh of a known company is no arrival', () => {
  const arrivals = new Arrivals();
  arrivals.noteVault(vault(1, {}), true);
  arrivals.noteVault(vault(2, { transactions: 5 }), false);
  arrivals.noteVault(vault(3, { phase: 'empty' }), false);
  expect(arrivals.state()).toMatchObject({ active: false, total: 2, doneAt: null });
});

test('an arrival names its one company, never moves back when another joins, and ends', () => {
  const arrivals = new Arrivals();
  arrivals.noteVault(vault(1, { partsDone: 5 }), false);
  const first = arrivalProgress(null, arrivals.state(), null);
  expect(first?.frac).toBeCloseTo(0.175);
  expect(said({ setup: arrivals.state(), arrival: first })).toBe('Bringing Aurelia to this Mac');

  arrivals.noteRestore(2, 'restoring');
  const second = arrivalProgress(first, arrivals.state(), null);
  expect(second).toEqual({ done: 0, total: 2, frac: first?.frac });

  arrivals.noteRestore(2, 'failed');
  expect(arrivals.state()).toMatchObject({ ready: 1, frac: expect.closeTo(0.5875) });
  arrivals.noteVault(vault(1, { phase: 'done' }), false);
  expect(arrivalProgress(second, arrivals.state(), null)).toBeNull();
  expect(arrivals.state().doneAt).not.toBeNull();
  arrivals.clearFinishedRound();
  expect(arrivals.state()).toMatchObject({ doneAt: null, only: null });
});
