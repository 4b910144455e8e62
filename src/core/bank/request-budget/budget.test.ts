/*
 * Checks when `BankBudget` lets a request go, what it answers otherwise and which notices the
 * person gets. Time, idleness and the service's pause come from a plain `world` object that a test
 * changes by hand, so hours and days pass without waiting. Requests are counted by `admit`, the
 * bank's answers are fed in through `settle`, and `resume` or `signedIn` lift what those answers
 * caused. Each `setUp` starts a separate budget, but within a test the state adds up, so the order
 * of the steps matters.
 */
import { describe, expect, test } from 'vitest';
import { range } from '#shared/collections';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { BankBudget } from './budget';
import type { BudgetNotice } from './refusals';

const HOST = 'portal.example';
const START = Date.parse('2026-06-15T10:00:00Z');

function setUp(stored: unknown = null) {
  const world = { now: START, idleSeconds: 0, serverStop: '' };
  const notices: BudgetNotice[] = [];
  const budget = new BankBudget({
    now: () => world.now,
    // The middle of the range makes the backoff factor 0.8 + 0.4 × 0.5 = 1, so the waits come out
    // as exact doublings.
    random: () => 0.5,
    idleSeconds: () => world.idleSeconds,
    serverStop: () => world.serverStop,
    load: () => stored,
    save: () => undefined,
    notify: (notice) => notices.push(notice),
  });
  // Every "sent" counts against the caps, even when it is asked for only inside an `expect`.
  const ask = (mcId = 1, request: Parameters<BankBudget['admit']>[2] = {}) =>
    budget.admit(HOST, mcId, request)?.code ?? 'sent';
  return { world, budget, ask, told: () => notices.map(({ code }) => code) };
}

describe('the request budget', () => {
  test('admits 120 an hour and 600 a day for the whole host, and says so once', () => {
    const { world, budget, ask, told } = setUp();
    for (const hour of range(5)) {
      world.now = START + hour * HOUR_MS;
      // Clients 0 and 1 take turns and client 3 is then refused, which shows that the cap belongs
      // to the host.
      expect(new Set(range(120).map((index) => ask(index % 2)))).toEqual(new Set(['sent']));
      expect(budget.admit(HOST, 3)).toMatchObject({ code: 'CAP_HOUR', status: 429, until: world.now + HOUR_MS });
    }
    world.now += HOUR_MS;
    // The last batch is exactly an hour old and has left the hourly count, so only the 600 of the
    // day stand in the way.
    expect(budget.admit(HOST, 1)).toMatchObject({ code: 'CAP_DAY', until: START + DAY_MS });
    // The first 120 requests have to expire for 120 places, and the 121st waits for the batch sent
    // an hour after `START`.
    expect(budget.roomAt(HOST, 121)).toBe(START + DAY_MS + HOUR_MS);
    world.now = START + DAY_MS;
    expect(ask()).toBe('sent');
    // Five hourly refusals make one notice, because nothing here forgets the episode.
    expect(told()).toEqual(['CAP_HOUR', 'CAP_DAY']);
  });

  test('a reading leaves requests for payments, and says once from when it can go on', () => {
    const { world, budget, ask, told } = setUp();
    for (const _ of range(100)) ask();
    world.now += MINUTE_MS;
    // Needs room for itself and 20 more: 100 sent plus 21 is one over 120, so the oldest request
    // must expire first.
    const reading = () => budget.admit(HOST, 1, { leaving: 20 });
    expect([reading(), reading()]).toMatchObject([{ until: START + HOUR_MS }, { message: /copy until \d\d:\d\d\.$/ }]);
    expect([ask(), told()]).toEqual(['sent', ['KEPT_FOR_PAYING']]);
    world.now = START + HOUR_MS;
    expect(reading()).toBeNull();
  });

  test('knows when there is room for several requests', () => {
    const { world, budget, ask } = setUp();
    for (const second of range(118)) {
      world.now = START + second * SECOND_MS;
      ask();
    }
    // With 118 sent, two more fit. Three need the first request to expire, and five need the first
    // three, the last of which was sent at second 2.
    expect([2, 3, 5].map((count) => budget.roomAt(HOST, count))).toEqual([
      null,
      START + HOUR_MS,
      START + HOUR_MS + 2 * SECOND_MS,
    ]);
  });

  // The wait is held between 15 minutes and a day: 10 seconds are raised, two days are cut, and a
  // date in the past counts as no wait. The dated case of 12:00 lies two hours after `START`.
  test.each([
    ['10', 15 * MINUTE_MS],
    ['3600', HOUR_MS],
    ['172800', DAY_MS],
    ['Mon, 15 Jun 2026 12:00:00 GMT', 2 * HOUR_MS],
    ['Mon, 01 Jun 2026 12:00:00 GMT', 15 * MINUTE_MS],
    [null, 15 * MINUTE_MS],
  ])('a stop with Retry-After %s ends only by Try again after its wait', (retryAfter, wait) => {
    const { world, budget, ask, told } = setUp();
    budget.settle(HOST, 1, 429, retryAfter);
    expect(budget.resume(HOST, 1)).toMatchObject({ code: 'BANK_STOPPED', until: START + wait });
    world.now += wait;
    // The end of the wait does not lift the stop by itself; it only changes the message. A
    // `resume` from then on clears it, for every client of the host.
    expect(budget.admit(HOST, 2)?.message).toMatch(/press Try again\.$/);
    expect(budget.resume(HOST, 1)).toBeNull();
    expect(ask(2)).toBe('sent');
    expect(told()).toEqual(['BANK_STOPPED', 'RESUMED']);
  });

  test('a refused session stops that client alone, until it signs in', () => {
    const { budget, ask, told } = setUp();
    budget.settle(HOST, 1, 401);
    // A login is let through despite the refused session, since it is the way out of it.
    expect([ask(1), ask(2), ask(1, { kind: 'login' })]).toEqual(['NEEDS_USER', 'sent', 'sent']);
    budget.signedIn(HOST, 1);
    expect(ask(1)).toBe('sent');
    budget.settle(HOST, 1, 403);
    // Signing in forgets the first episode, so the 403 is told anew.
    expect(told()).toEqual(['NEEDS_USER', 'NEEDS_USER']);
  });

  test('backs off longer with each failure, and not at all after a good answer', () => {
    const { budget, ask } = setUp();
    // The clock stands still, so each value is that failure's own wait and not a sum. The seventh
    // would be 32 minutes and is cut to 30.
    const waits = [0, 500, 503, 0, 0, 0, 0].map((status) => {
      budget.settle(HOST, 1, status);
      return (budget.status(HOST, 1).coolUntil - START) / MINUTE_MS;
    });
    expect(waits).toEqual([0.5, 1, 2, 4, 8, 16, 30]);
    // A 404 is neither a failure nor a good answer, so it leaves the running wait as it is.
    budget.settle(HOST, 1, 404);
    expect(ask()).toBe('BACKOFF');
    budget.settle(HOST, 1, 200);
    expect(ask()).toBe('sent');
  });

  test('background work gets 30 requests in 2 minutes, every 15 minutes', () => {
    const { world, ask, told } = setUp();
    const inBackground = () => ask(1, { origin: 'background' });
    // Index 30 is the 31st request, the first one over the window's 30.
    expect(range(31).map(inBackground).indexOf('BACKGROUND_WAIT')).toBe(30);
    world.now += 15 * MINUTE_MS;
    expect(inBackground()).toBe('sent');
    // Only one request of the new window is used, but its 2 minutes are over, so background work
    // waits for the next one. A request of the person is not held by the window.
    world.now += 3 * MINUTE_MS;
    expect([inBackground(), ask()]).toEqual(['BACKGROUND_WAIT', 'sent']);
    expect(told()).toEqual([]);
  });

  test('a clock that was a year ahead leaves no wait longer than its own, once it is put right', () => {
    const { world, budget, ask } = setUp();
    world.now += 365 * DAY_MS;
    // Fills the hourly cap and the background window together, so that both have to recover after
    // the clock is put right.
    for (const index of range(120)) ask(1, { origin: index < 30 ? 'background' : 'user' });
    budget.settle(HOST, 1, 500);
    budget.settle(HOST, 1, 429);
    world.now = START;
    expect(budget.resume(HOST, 1)?.until).toBe(START + 15 * MINUTE_MS);
    world.now += HOUR_MS;
    expect(budget.resume(HOST, 1)).toBeNull();
    expect(ask(1, { origin: 'background' })).toBe('sent');
  });

  test('sends nothing while the computer is idle or the service has paused it', () => {
    const { world, budget, ask } = setUp();
    world.idleSeconds = 300;
    // A request without an origin counts as background once the computer is idle, which is why the
    // login is refused as automatic.
    expect([ask(), ask(1, { kind: 'login' })]).toEqual(['IDLE', 'NO_AUTO_LOGIN']);
    world.serverStop = 'Paused.';
    expect(ask(1, { origin: 'user' })).toBe('SERVER_STOP');
    // Refused requests leave no stamp.
    expect(budget.status(HOST, 1).lastDay).toBe(0);
  });

  test.each([
    ['nonsense', 0],
    [{ stamps: [START, 'late', null], sessions: { 1: 7 } }, 1],
  ])('makes the best of a damaged stored budget', (stored, lastDay) => {
    const { budget, ask } = setUp(stored);
    expect(budget.status(HOST, 1)).toMatchObject({ lastDay, stopped: null, needsUser: null });
    expect(ask()).toBe('sent');
  });
});
