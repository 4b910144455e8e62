/*
 * Checks which answers of the two look-up services are remembered, by counting the requests that
 * reach a sandbox in their place.
 */
import { expect, test } from 'vitest';
import { now } from '#shared/clock';
import { startCore } from '#testing/core';
import { geocode, viesLookup } from './lookups';

test('VIES is asked once for each number that it can know, and again after an outage', async () => {
  const { sandbox } = await startCore();
  sandbox.vies.setOutage(true);
  // The outage yields null but is not cached, so the same number is asked for again below.
  expect(await viesLookup('GR 801.234-561')).toBeNull();
  sandbox.vies.setOutage(false);
  const greek = { vatId: 'EL801234561', valid: true, address: 'AKTI MOUTSOPOULOU 40, 18536 PIRAEUS' };
  expect(await viesLookup('GR 801.234-561')).toMatchObject(greek);
  // The fallback country is GR too, which becomes EL, so this finds the cached answer.
  expect(await viesLookup('801234561', 'gr')).toMatchObject(greek);
  expect(await viesLookup('XI123456789')).toMatchObject({ valid: false, name: null });
  expect([await viesLookup('801234561'), await viesLookup('GB123456789')]).toEqual([null, null]);
  // One request fell into the outage, one was for the Greek number and one for XI. An id without a
  // country, or with GB, is turned down before any request.
  expect(sandbox.requests('/vies/')).toHaveLength(3);
});

test('places are asked for one at a time, and only a definite answer is kept', async () => {
  const { sandbox, clock } = await startCore();
  sandbox.failNext('/search', { status: 503 });
  const startedAt = now();
  const hits = await clock.run(Promise.all(['Antibes', 'Antibes', 'Atlantis'].map(geocode)));
  expect(hits).toEqual([null, { lat: 43.5869, lon: 7.1284, label: '06600 Antibes, FR' }, null]);
  // Three requests with a pause of 1100 ms after each, the failed one included. The second Antibes
  // has to ask again, as the 503 left nothing in the cache.
  expect(now() - startedAt).toBe(3300);
  expect([await geocode('ANTIBES'), await geocode('Atlantis')]).toEqual(hits.slice(1));
  expect(sandbox.requests('/search')).toHaveLength(3);
});

test.each([{}, { isValid: 'false' }])('%j from VIES is no answer, and is not kept', async (body) => {
  const { sandbox } = await startCore();
  sandbox.failNext('/vies/', { status: 200, body });
  expect(await viesLookup('EL801234561')).toBeNull();
  expect(await viesLookup('EL801234561')).toMatchObject({ valid: true });
});
