/** Two people change one thing on two devices, and neither's work is lost or goes untold. */
import { expect, test } from 'vitest';
import { queueEntry } from '#core/sharing/outbox';
import { SYNC_TYPES, writeAbilities } from '#shared/log-types';
import { parseJson } from '#shared/values';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, FROM_COLLEAGUE } from '#testing/sync-log';

/** Only the service takes their steps, or it guards them by what else the company has. */
const GUARDED = ['rec.budget_version', 'rec.budget_move', 'rec.budget', 'apa.charter', 'prov.order'];
/** The vault tells of these. */
const TOLD_BY_VAULT = /payroll|beneficiary|crew/;

const TYPES = Object.keys(SYNC_TYPES).filter((type) => {
  const rules = SYNC_TYPES[type];
  return rules?.conflict === 'lww' && rules.tombstone && writeAbilities(rules).length > 0 && !GUARDED.includes(type);
});

/** The guests' sheets are not for the office. */
const ABOARD = /prefs|allergens/;

const start = (as: 'manager' | 'captain' = 'manager') => startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia'], as });

test.each(TYPES)('%s: both people’s fields stand, and whoever lost one is told', async (type) => {
  const { bridge, sandbox, mcId } = await start(ABOARD.test(type) ? 'captain' : 'manager');
  const object = `qz:rec:${type}`;
  const write = (state: object) =>
    sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type, object, state: { ...state } });
  const seen = { name: 'Stern', one: 1, two: 2, same: 0 };
  write(seen);
  await bridge.syncLogNow(null);

  write({ ...seen, one: 10, same: 1 });
  // Saved twice before it is sent, which must not count for more.
  for (const two of [19, 20]) queueEntry({ mcId, object, type, state: { ...seen, two, same: 2 } });
  await bridge.syncLogNow(null);
  await bridge.syncLogNow(null);
  const { pending, refused, lostEntries } = await bridge.syncLogStatus();
  expect(parseJson(sandbox.network.log.current(AURELIA, object)?.body)).toEqual({ ...seen, one: 10, two: 20, same: 1 });
  expect([pending, refused]).toEqual([0, 0]);
  const told = { type, name: 'Stern', fields: [{ path: ['same'], yours: 2, stands: 1 }] };
  expect(lostEntries).toMatchObject(TOLD_BY_VAULT.test(type) ? [] : [told]);
});
