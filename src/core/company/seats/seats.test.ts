/*
 * Checks what a seat shows and how badge counts are fetched, kept and parsed. The tests move a
 * fake clock across the one-minute limit, make single requests fail and restart the core, then
 * look at the number of requests, the events and the rows returned.
 */
import { expect, test } from 'vitest';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { SECOND_MS } from '#shared/days';
import { insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { parseBadges, readBadges } from './badges';
import { rememberInvoicesOff } from './index';

test('a seat has the person’s department, the badges, and whether invoices are on', async () => {
  const { bridge, mcId } = await startSignedIn({
    as: 'crew',
    // All three features are needed; with one missing, `invoices` would be false from the start.
    prepare: ({ network }) => {
      network.features.add('invoices').add('to_pay').add('qr_pay');
      network.badges.counters.push(() => ({ to_pay: 3 }));
    },
  });
  // The uid is in upper case on purpose: the membership must be found whatever its case.
  const body = {
    body: { person: `qz:person:${DEMO_PEOPLE.crew.uid.toUpperCase()}`, prov: { dept: 'interior', lead: true } },
  };
  insertRow('records', {
    record_id: 'm',
    managed_client_id: mcId,
    kind: 'membership',
    body: JSON.stringify(body),
    client_created_at: '2026-01-01',
  });
  expect(await bridge.seatsState()).toMatchObject({
    companies: { [mcId]: { dept: 'interior', lead: true, invoices: true } },
    badges: { [mcId]: { to_pay: 3 } },
    badgesServed: true,
  });
  rememberInvoicesOff(mcId, true);
  expect((await bridge.seatsState()).companies[mcId]?.invoices).toBe(false);
});

test('badges are asked for once a minute, and the kept counts stand when the service fails', async () => {
  const core = await startSignedIn({ as: 'captain' });
  const asked = () => core.sandbox.requests('GET /badges').length;
  const [first] = await Promise.all([readBadges(), readBadges()]);
  // At 59 seconds the copy is still recent; one more second reaches the limit, and the next read
  // asks again.
  await core.clock.jump(59 * SECOND_MS);
  await readBadges();
  expect(asked()).toBe(1);
  await core.clock.jump(SECOND_MS);
  expect(await readBadges()).toMatchObject({ notModified: true, rows: first.rows });
  // The one event comes from the first read. The 304 changed no rows and stays silent.
  expect(core.events('seatsChanged')).toHaveLength(1);

  // The restart empties memory, so after the 500 the rows can only come from the stored setting.
  await core.restart();
  core.sandbox.failNext('GET /badges', { status: 500 });
  expect(await readBadges(true)).toMatchObject({ served: true, rows: first.rows });
});

test('a service without the route is asked again only by force', async () => {
  const { sandbox } = await startSignedIn({ as: 'captain' });
  // An empty body carries no code, so this 404 marks the route as absent. Only the first request
  // fails: the second read gives false because it does not ask, and the forced third succeeds.
  sandbox.failNext('GET /badges', { status: 404, body: {} });
  expect([(await readBadges()).served, (await readBadges()).served, (await readBadges(true)).served]).toEqual([
    false,
    false,
    true,
  ]);
});

test('counts that are not whole numbers read as none', () => {
  const { uid } = DEMO_COMPANIES.aurelia;
  // The first two entries are dropped for lack of a valid uid. The third keeps its row, with 0 for
  // each count that is negative, broken or missing.
  const companies = [
    null,
    { uid: 'x' },
    { uid: ` ${uid.toUpperCase()} `, approvals: '4', to_pay: -1, provisioning: 2.5 },
  ];
  expect(parseBadges({ companies })).toEqual([{ uid, approvals: 4, to_pay: 0, provisioning: 0, needs_you: 0 }]);
});
