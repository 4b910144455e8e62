/*
 * Checks the voyage features against a sandboxed service whose clock the tests move by hand. The
 * tests that need an account sign in first, advance the clock so that waiting work can run, and
 * then read the result through the bridge. Those that need her track on the service start with
 * startRecorded. The remaining tests call the naming, stop, zone and bank clock functions
 * directly, with positions built by fix where they need them.
 */
import { expect, test } from 'vitest';
import { buildLanternwickSnapshot } from '#core/archive/owner-view/snapshot';
import { atOnce } from '#core/base/steps';
import { upsertTransactions } from '#core/ledger/transactions';
import { pushLocalRecords } from '#core/sharing/records/local/sync';
import { sql } from '#core/store/db';
import { seedVoyage } from '#sandbox/demo/voyage';
import { YACHTS } from '#sandbox/model/samples/papers';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { addDays, DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import type { VesselPosition } from '#shared/vessel/track';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { rememberPlace } from '../places/cache';
import { nameFix } from '../places/words';
import { cleanPosition, isoOf, positionsBetween, storePositions } from '../track/positions';
import { downsample } from '../track/thinning';
import { wallToUtc, zoneForPlace } from '../zones';
import { offsetFromEvidence } from './bank-clock';
import { stopsOf } from './stops';

/**
 * Relative dates count from this day: daysAgo(3) is 2026-06-12, which the charter line below shows
 * as 12 Jun.
 */
const TODAY = '2026-06-15';
const ASKED = 'GET /vessel/positions';
const daysAgo = (count: number) => addDays(TODAY, -count);
/**
 * A negative count starts in the future, so since(-2) begins two days after TODAY. The end is read
 * at the call, so the clock has to be moved first.
 */
const since = (count: number, reason: 'user' | 'visible' = 'user') => ({ from: daysAgo(count), to: nowIso(), reason });

/**
 * The typed MMSI is pushed before this returns, because the service brings no track for a vessel
 * whose number it has not received.
 */
async function startRecorded() {
  const core = await startSignedIn();
  seedVoyage(core.sandbox);
  await core.bridge.vesselSaveTyped(core.mcId, { mmsi: YACHTS.aurelia.mmsi });
  await pushLocalRecords(core.mcId);
  return core;
}

/** So many minutes into the day, and so many miles south of Monaco. */
function fix(minutes: number, nm: number, fields: Partial<VesselPosition> = {}): VesselPosition {
  // A date without a time parses as midnight UTC, so fix(45, 0) is at 00:45 UTC whatever the zone
  // of the machine.
  const ts = isoOf(Date.parse(TODAY) + minutes * MINUTE_MS);
  // A nautical mile is a sixtieth of a degree of latitude, so 3 nm south gives 43.735 - 0.05 =
  // 43.685. The given fields come last and replace the defaults.
  return { ts, lat: 43.735 - nm / 60, lon: 7.425, sog: 0, cog: null, nav_status: 0, source: 'ais', ...fields };
}

test('an MMSI that reaches the service ends the back-off and brings her track by itself', async () => {
  const { bridge, mcId, clock, sandbox } = await startSignedIn();
  expect((await bridge.vesselRefresh(mcId, since(6))).error).toMatch(/does not record AIS for her yet/);
  await clock.advance(10 * MINUTE_MS);
  // Neither fetched nor failed: the back-off still holds after ten minutes, and the single request
  // counted below shows that nothing was sent.
  expect(await bridge.vesselRefresh(mcId, since(6))).toEqual({ fetched: 0, error: null });
  expect(sandbox.requests(ASKED)).toHaveLength(1);
  expect((await bridge.vesselProfile(mcId)).track.note).toMatch(/^Her MMSI is not on file/);

  await bridge.vesselSaveTyped(mcId, { mmsi: YACHTS.boreas.mmsi });
  await clock.run(bridge.syncLogNow(null));
  // No refresh is asked for after the MMSI is saved, so a track that is there after these 91
  // seconds was fetched unprompted.
  await clock.advance(91 * SECOND_MS);
  await clock.settle();
  expect((await bridge.vesselProfile(mcId)).track).toMatchObject({
    place: 'Palma, Spain',
    state: 'moored',
    note: null,
  });
});

test('an MMSI that a colleague typed ends the back-off too', async () => {
  const { bridge, mcId, clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  await bridge.vesselRefresh(mcId, since(6));
  const record_id = '11111111-1111-4111-8111-111111111111';
  const body = { mmsi: YACHTS.boreas.mmsi };
  const state = { record_id, kind: 'vessel_particulars', body, client_created_at: nowIso() };
  // The record is written straight into the sandbox's log, so it reaches this account only through
  // the sync that follows, as another person's entry would.
  sandbox.network.log.write(AURELIA, { type: 'rec.vessel_particulars', object: `qz:rec:${record_id}`, state });
  await clock.run(bridge.syncLogNow(null));
  // Ten minutes did not end the back-off in the test above, so a fetch after five shows that the
  // synced record ended it.
  await clock.advance(5 * MINUTE_MS);
  expect((await bridge.vesselRefresh(mcId, since(6, 'visible'))).fetched).toBeGreaterThan(0);
});

test('what lies between two fetches is fetched too, and a refusal covers nothing', async () => {
  const { bridge, mcId, clock, sandbox } = await startRecorded();
  // As text, "T24" sorts after every timestamp of the day, 23:59:59.999 included.
  const heardOn = (day: string) => positionsBetween(mcId, day, `${day}T24`).length > 0;
  await clock.advance(4.5 * MINUTE_MS);
  expect(await bridge.vesselRefresh(mcId, since(30))).toEqual({ fetched: 0, error: null });
  // At 4.5 minutes the refresh was answered without a fetch. One minute more lets a request go
  // out, and that one meets the 500.
  await clock.advance(MINUTE_MS);
  sandbox.failNext(ASKED, { status: 500 });
  expect((await bridge.vesselRefresh(mcId, since(30))).error).toMatch(/answered 500/);
  await clock.advance(MINUTE_MS);
  sandbox.network.ais.pageSize = 500;
  // Only the days from 50 to 45 ago are asked for, yet day 30 must be heard as well. The refused
  // request must not count as having covered it, and the gap up to the newer positions has to be
  // filled.
  await bridge.vesselRefresh(mcId, { ...since(50), to: daysAgo(45) });
  expect([50, 30, 10].map(daysAgo).map(heardOn)).toEqual([true, true, true]);

  await clock.jump(2 * DAY_MS);
  // The request starts at day +2, while the next line expects day +1: the gap is closed forwards
  // in time too.
  expect(await bridge.vesselRefresh(mcId, since(-2, 'visible'))).toMatchObject({ error: null });
  expect(heardOn(daysAgo(-1))).toBe(true);
});

test('the voyage tells heard, silent and estimated days, and the anchorage gains its name', async () => {
  const core = await startRecorded();
  const { bridge, mcId, clock } = core;
  const card = (id: string, ago: number, merchantCity: string, time = '10:00') =>
    bankTransaction({
      id,
      date: daysAgo(ago),
      time,
      direction: 'out',
      merchant: 'Shop',
      merchantCity,
      merchantCountry: 'FR',
      cardLast4: '4242',
    });
  const charter = {
    date: daysAgo(3),
    direction: 'in',
    amount: 1000,
    currency: 'EUR',
    narrative: 'CHARTER fee',
  } as const;
  // Two cards share day 65 so that the later one, at 18:00 in Saint-Tropez, has to win. The cards
  // on days 60 and 12 fall within the recorded period, where they must not replace what AIS says
  // or fails to say.
  upsertTransactions(mcId, [
    card('early', 65, 'CANNES'),
    card('later', 65, 'SAINT TROPEZ', '18:00'),
    card('silent', 12, 'CANNES'),
    card('heard', 60, 'CANNES'),
    bankTransaction({ id: 'charter', ...charter }),
  ]);
  await bridge.vesselRefresh(mcId, since(70));
  const range = { from: daysAgo(66), to: TODAY };
  const voyage = await bridge.vesselTrack(mcId, range);
  const placeOn = (ago: number) => voyage?.days.find(({ date }) => date === daysAgo(ago))?.place;
  // Day 66 has neither positions nor a card. Day 12 has a card but stays silent, because an
  // estimate is made only for days before recording began.
  expect([66, 65, 60, 12].map(placeOn)).toEqual([
    'Not recorded',
    'Saint-Tropez (approx.)',
    'Antibes, France',
    'No AIS that day',
  ]);
  expect(voyage?.days.at(-1)?.sourceLine).toBe('AIS · live');
  expect(voyage?.charter?.text).toMatch(/^Charter income received 12 Jun · €1,000.00 · the track/);
  expect(voyage?.ports[2]?.name).toBe('Off Saint-Raphaël, France');

  // The first read gave the third port as lying off Saint-Raphaël. These seconds let the reverse
  // lookup come back, after which the same range names it Agay.
  await clock.advance(3 * SECOND_MS);
  expect(core.events('vesselChanged')).toContainEqual([-1]);
  const named = await bridge.vesselTrack(mcId, range);
  expect(named?.ports.slice(0, 4).map(({ name }) => name.split(',')[0])).toEqual([
    'Antibes',
    'Cannes',
    'Agay',
    'Saint-Tropez',
  ]);
  // Both reads of the track together cost one lookup.
  expect(core.sandbox.requests('GET /reverse')).toHaveLength(1);

  const where = await Promise.all(['heard', 'early', 'silent'].map((id) => bridge.vesselWhereAt(mcId, id)));
  // The early card was used in Cannes at 10:00, yet the answer is Saint-Tropez: the estimate is
  // for the whole day, and the 18:00 card decides it.
  expect(where).toMatchObject([
    { place: 'Antibes, France — moored', detail: 'AIS 12:00 her time · 5.5 nm from the merchant' },
    { place: 'Saint-Tropez, France (approx.)', source: 'approx' },
    { place: 'No AIS position near that moment' },
  ]);
  // From 249 days ago up to today is 250 days, of which 200 come back.
  expect((await bridge.vesselTrack(mcId, { from: daysAgo(249), to: TODAY }))?.days).toHaveLength(200);
  const { vessel } = await buildLanternwickSnapshot(mcId, nowIso());
  expect(vessel?.track).toMatchObject({ mmsi: YACHTS.aurelia.mmsi, places: [{ name: 'Agay' }] });

  // Read anew each time, because going offline or freezing the account changes the line without
  // any new position.
  const today = async () => (await bridge.vesselTrack(mcId, range))?.days.at(-1)?.sourceLine;
  core.host.machine.online = false;
  expect(await today()).toMatch(/^AIS · \d+ positions? that day$/);
  core.host.machine.online = true;
  expect(await today()).toBe('AIS · live');
  // Nobody follows her in a copy that is only read.
  sql("UPDATE account_access SET state = 'frozen'").run();
  expect(await today()).toMatch(/^AIS · \d+ positions? that day$/);
});

test('over a season, every anchorage keeps its name', async () => {
  const { bridge, mcId } = await startSignedIn();
  // At latitude 36, 1.5 degrees of longitude are about 73 nm, far beyond the stop radius, so no
  // two bays can merge.
  const bays = range(30).map((index) => ({ name: `Bay ${index}`, country: 'PT', lat: 36, lon: -40 + index * 1.5 }));
  for (const bay of bays) rememberPlace(bay.name, bay);
  // Each bay gets two positions 24 hours apart, and the next bay starts 48 hours after the last.
  // The final one falls on day 59, just inside the 60 days asked for.
  const stays = bays.flatMap(({ lat, lon }, index) =>
    [0, 24].map((hours) => fix((index * 48 + hours) * 60, 0, { lat, lon })),
  );
  storePositions(mcId, YACHTS.aurelia.mmsi, stays);
  const voyage = await bridge.vesselTrack(mcId, { from: TODAY, to: addDays(TODAY, 60) });
  expect(voyage?.ports.map(({ name }) => name)).toEqual(bays.map(({ name }) => `${name}, Portugal`));
});

// Being moored outweighs distance: at 2.5 nm with status 5 she is still in Monaco, while at 2 nm
// without it she is already off Monaco. The last case has no speed at all and must not read as
// lying still.
test.each([
  [fix(0, 0.5, { sog: 0.2 }), 'Monaco, Monaco', 'in port'],
  [fix(0, 2, { sog: 0.2 }), 'Off Monaco, Monaco', 'at anchor'],
  [fix(0, 2.5, { nav_status: 5 }), 'Monaco, Monaco', 'moored'],
  [fix(0, 14, { sog: null }), 'At sea', 'under way'],
])('a fix in words %#', (position, place, state) => {
  expect(nameFix(position, [])).toEqual({ place, state });
});

test('stops, thinning and cleaning keep to their limits', () => {
  // One minute short of the 45 that make a stop.
  expect(stopsOf([fix(0, 0), fix(44, 0)])).toEqual([]);
  const shifted = [fix(0, 0), fix(45, 0), fix(50, 0.5, { sog: 4 }), fix(60, 1), fix(120, 1)];
  // The position at 50 minutes is under way and splits the run in two. The second run lies 1 nm
  // from the first, within 1.2 nm, so they merge: 2 + 2 positions, with the latitude of the first.
  expect(stopsOf(shifted)).toMatchObject([{ to: fix(120, 1).ts, positions: 4, lat: 43.735 }]);
  const jumping = [fix(0, 0, { sog: 9 }), fix(0.5, 3, { sog: 9 }), fix(2, 3, { sog: 9 }), fix(3, 3), fix(30, 3)];
  // The position half a minute after the first is dropped, and so is the last one, which shows her
  // still in the same spot 27 minutes later.
  expect(atOnce(downsample(jumping))).toEqual([jumping[0], jumping[2], jumping[3]]);
  // The fraction is cut off, not rounded: 5.7 must not become 6.
  expect(cleanPosition({ ...fix(0, 0), nav_status: 5.7 })?.nav_status).toBe(5);
  expect(cleanPosition({ ...fix(0, 0), lat: '' })).toBeNull();
});

test('zones follow the country, else the longitude', () => {
  // AU is in neither zone table, so longitude decides: -61.7 / 15 rounds to -4, 7.3 / 15 to 0 and
  // 179 / 15 to 12. The signs in the names are reversed.
  expect([-61.7, 7.3, 179].map((lon) => zoneForPlace('AU', lon))).toEqual(['Etc/GMT+4', 'Etc/UTC', 'Etc/GMT-12']);
  // Malta's clocks go forward on this day, so its midnight is still one hour ahead of UTC and its
  // last millisecond two. The lower-case code must be accepted as well.
  expect(isoOf(wallToUtc('2026-03-29', '00:00', zoneForPlace('mt', 0)))).toBe('2026-03-28T23:00:00.000Z');
  expect(isoOf(wallToUtc('2026-03-29', '23:59:59.999', 'Europe/Malta'))).toBe('2026-03-29T21:59:59.999Z');
});

// In the first case three of the four times lie 60 to 65 minutes ahead, and the stray 10:05 does
// not upset the answer. An even split between 60 and 120 gives none, nor do two times eight
// minutes apart.
test.each([
  [['11:00', '11:04:59', '11:02', '10:05'], 60],
  [['11:00', '11:00', '12:00', '12:00'], null],
  [['11:00', '11:08'], null],
])('bookings at %j of payments sent at 10:00 put the bank %s minutes ahead', (times, offset) => {
  expect(offsetFromEvidence(times.map((time) => ({ executed_at: `${TODAY} 10:00:00`, date: TODAY, time })))).toBe(
    offset,
  );
});
