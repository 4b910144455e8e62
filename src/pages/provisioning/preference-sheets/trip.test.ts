/*
 * Checks where tripOf finds a trip and what sheetsIn counts against. The charter is only in
 * `next_trip` and the owner's trip only in the list, so each lookup is seen on its own. A period
 * found in neither still gives a trip, with a bare label and its own id as the file.
 */
import { expect, test } from 'vitest';
import type { ProvContext } from '../frame/context';
import { sheetsIn, tripOf } from './trip';

const NEXT = { period: 'qz:rec:next', kind: 'charter', name: 'Aurora', starts_on: '2026-07-03', ends_on: '2026-07-10' };
const FACTS = { guests: 8, crew: 9, crew_food: 'crew food in the fee', apa: null, words: 'Charter from Fri 3 Jul' };
const OWNERS = { qzid: 'qz:rec:own', kind: 'owner_trip', label: 'Owner trip', ends_on: '2026-08-02', guests: null };
/**
 * The cast lets the fixture hold only the fields that tripOf reads.
 */
const home = { next_trip: { ...NEXT, ...FACTS }, trips: [OWNERS] } as unknown as ProvContext['home'];

test('the sheets are those of the trip that was opened, or else of the next', () => {
  expect(tripOf({ home: null, openPeriod: null })).toBeNull();
  expect(tripOf({ home, openPeriod: null })).toMatchObject({
    label: 'Charter 3–10 · Aurora',
    sub: '8 guests · 9 crew · crew food in the fee',
    file: 'qz:rec:next',
  });
  expect(tripOf({ home, openPeriod: 'qz:rec:own' })).toMatchObject({ label: 'Owner trip', sub: null, file: 'owner' });
  expect(tripOf({ home, openPeriod: 'qz:rec:gone' })).toMatchObject({ label: 'This trip', file: 'qz:rec:gone' });
  expect([sheetsIn({ guests: 8 }, [1, 2, 3]), sheetsIn({ guests: null }, [1])]).toEqual(['3 of 8 in', '1 of 1 in']);
});
