/*
 * Checks what a screen may claim about the age of its data, and whether the service counts as
 * reachable. Both tables override a few fields of a log status and pass NOON as the present, so
 * the real clock plays no part.
 */
import { expect, test } from 'vitest';
import type { SyncLogStatus } from '#core/sync/status/record';
import { DAY_MS, HOUR_MS } from '#shared/days';
import { logStatus } from '#testing/fixtures/sync-records';
import { isAnswering, logFreshness } from './freshness';

/**
 * Built from local parts, with month 5 meaning June, so the clock reads 12:00 in whatever time
 * zone the tests run.
 */
const NOON = new Date(2026, 5, 15, 12).getTime();
const iso = (time: number) => new Date(time).toISOString();

test.each<[string, Partial<SyncLogStatus>, number | null, string | null]>([
  ['the service answers', { answeredAt: iso(NOON) }, NOON - DAY_MS, 'Up to date · 12:00'],
  ['it does not, on Wi-Fi', { answeredAt: null }, NOON - 3 * DAY_MS, 'As of 12 June 12:00'],
  ['there is no network', { online: false, answeredAt: iso(NOON) }, NOON - DAY_MS, 'Offline · as of 12:00'],
  ['the company is still arriving', { answeredAt: iso(NOON) }, null, null],
])('what is read from this Mac is as fresh as its log: %s', (_case, status, checkedAt, words) => {
  // A null checkedAt stays null here, which stands for a company still arriving: it gets no words
  // even though the service has just answered.
  const companies = [{ managedClientId: 7, checkedAt: checkedAt && iso(checkedAt) }];
  const log = { enabled: true, online: true, companies, ...status } as SyncLogStatus;
  expect(logFreshness(7, iso(NOON), log, NOON)).toBe(words);
});

test.each<[string, Partial<SyncLogStatus>, boolean]>([
  ['it has just answered', {}, true],
  ['there is no network', { online: false }, false],
  ['it has been silent for an hour', { answeredAt: iso(NOON - HOUR_MS) }, false],
  ['nobody asks it since the sign-in is over', { needsSignIn: true, answeredAt: iso(NOON - HOUR_MS) }, true],
  ['nobody asks it before the update', { state: 'update', answeredAt: iso(NOON - HOUR_MS) }, true],
  ['there is no network, and the sign-in is over', { online: false, needsSignIn: true }, false],
])('whoever signs out is told whether the service can be reached: %s', (_case, status, answers) => {
  expect(isAnswering(logStatus(status), NOON)).toBe(answers);
});
