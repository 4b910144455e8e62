/*
 * Checks the words and figures that the cash page, the funding requests and the ATM sheet give for
 * fixed records. `answerWith` builds a forecast and `callOf` a request; both go through the core
 * parsers, and the results are handed to the page functions, whose returned models are compared
 * without drawing anything. The clock is the fixed `now` and the zone is `tz`, so a run does not
 * depend on the day or the machine. The tests share the same top-ups and payroll, so a change to
 * one of those amounts or dates changes expected strings in many places.
 */
import { describe, expect, test } from 'vitest';
import { parseCashAnswer, parseCashCall } from '#core/cash/forecast/records';
import type { CashAnswer, CashCall, CashSeat } from '#shared/cash/forecast';
import { addDays } from '#shared/days';
import { atmSheet } from './atm-words';
import { type CashPageInput, cashPage } from './forecast/model';
import { timelineOf } from './funding/card-model';
import { requestPage } from './funding/request-page';
import { requestsPage } from './funding/requests-page';
import { cancelConfirm, draftSheet } from './funding/sheet-models';
import { workingView } from './funding/working';
import { isoWeekOf } from './words';

const tz = 'Europe/Monaco';
/**
 * This is 08:30 in Monaco, which is two hours ahead of UTC in early October. The expected strings
 * with 08:30 come from here.
 */
const now = '2026-10-05T06:30:00Z';
const PEOPLE = { read: true, manager: 'Marco Bellandi', owner: 'Helena Voss', yacht: 'Aurelia', readOnly: false };
const MANAGER: CashSeat = { ...PEOPLE, role: 'manager', prepare: true, rules: true };
const OWNER: CashSeat = { ...PEOPLE, role: 'owner', prepare: false, rules: false };

/**
 * Its `ask_by` is three days before `now`, which is why the page says "ask today" for it. SECOND
 * can still wait until 9 October.
 */
const FIRST = { due_on: '2026-10-12', ask_by: '2026-10-02', amount_minor: 5_000_000 };
const SECOND = { due_on: '2026-10-19', ask_by: '2026-10-09', amount_minor: 2_000_000 };
const PAYROLL = { on: '2026-10-15', minor: 4_000_000, class: 'firm', group: 'payroll', what: 'Crew' };

/**
 * Three weeks starting on 5, 12 and 19 October, with balances of €100,000, €60,000 and €60,000.
 * The €40,000 payroll falls in the second and takes the balance under the €100,000 floor.
 * `changes` is spread last and replaces whole fields, so a test that passes `topups` gets only its
 * own.
 */
function answerWith(changes: object = {}): CashAnswer {
  const periods = [10_000_000, 6_000_000, 6_000_000].map((balance_minor, index) => {
    const starts = addDays('2026-10-05', 7 * index);
    return { starts, ends: addDays(starts, 6), balance_minor, items: index === 1 ? [PAYROLL] : [] };
  });
  // Periods are numbered from 1 and the first top-up falls in week 2, hence index + 2: the two
  // cover weeks 2 and 3, each for seven days.
  const topups = [FIRST, SECOND].map((topup, index) => ({
    ...topup,
    covers: { first: index + 2, last: index + 2, from: topup.due_on, to: addDays(topup.due_on, 6) },
  }));
  const head = { as_of: '2026-10-05', inputs_sha: 'a', time_zone: tz, floor_minor: 10_000_000, first_below: 2 };
  return parseCashAnswer({ ...head, periods, topups, ...changes }) as CashAnswer;
}

/**
 * The state doubles as the id, so an expected `call: 'sent'` means the request built with that
 * state. A test with two requests in one state has to pass its own ids. Anything but a draft gets
 * a reference, a sent time and the full amount still to come.
 */
function callOf(state: string, changes: object = {}): CashCall {
  const sent = state === 'drafted' ? {} : { reference: 'QZ-1', sent: { at: now }, left_minor: FIRST.amount_minor };
  return parseCashCall({ id: state, state, ...FIRST, drafted: { at: now }, ...sent, ...changes }) as CashCall;
}

function page(changes: Partial<CashPageInput> = {}) {
  return cashPage({ answer: answerWith(), calls: [], seat: MANAGER, now, zoom: 'week', readAt: null, ...changes });
}

describe('the cash page', () => {
  test('names the week and the payment that break the floor; a balance at the floor is not below it', () => {
    const { banner, belowShort, cards, table } = page();
    expect(belowShort).toBe('Below the €100,000 floor in week 2 without it (the October payroll on Thu 15 Oct).');
    expect(banner?.body).toContain('The October payroll €40,000.00 goes out on Thu 15 Oct: €60,000.00 is left on');
    expect(cards.slice(3)).toMatchObject([
      { sub: 'by Sun 18 Oct 2026', tone: 'bad' },
      { value: '€50,000', sub: 'due Mon 12 Oct · ask today', act: { kind: 'prepare', ref: FIRST.due_on } },
    ]);
    // Indexes from 0: the first week ends exactly at the €100,000 floor and is not in the list,
    // while the two weeks at €60,000 are.
    expect(table.below).toEqual([1, 2]);

    // Overdue wages leave today, whichever month they are of.
    const late = page({ answer: answerWith({ as_of: PAYROLL.on }) });
    expect(late.belowShort).toContain('(the payroll on Thu 15 Oct)');
    expect(late.banner?.body).toMatch(/^The payroll €40,000.00 goes out/);
  });

  test('a sent request takes the place of its top-up; a draft or a cancelled one does not', () => {
    const rowsWith = (state: string, seat = MANAGER) => page({ calls: [callOf(state)], seat }).topups;
    // The sent request has the due date of the first top-up and takes its row, without a number.
    // The second top-up keeps the number 2 and is not renumbered.
    expect(rowsWith('sent')).toMatchObject({
      rows: [
        { n: null, call: 'sent', line: 'due Mon 12 Oct · sent 08:30 · QZ-1' },
        { n: 2, act: null },
      ],
      after: 'Nothing to ask today: the next one is asked by Fri 9 Oct.',
    });
    // The weeks of a request that was drafted earlier have other numbers by now.
    const covers = { first: 3, last: 6, from: '2026-10-12', to: '2026-11-08' };
    // In this forecast 12 October begins week 2, while the request still says week 3. Both the
    // page and the request card must therefore give the dates and no week number.
    const early = callOf('sent', { covers });
    expect(page({ calls: [early] }).topups?.rows[0]?.line).toContain('covers 12 Oct – 8 Nov');
    const { cards } = requestsPage([early], { tz, seat: MANAGER, now });
    expect(cards[0]?.facts).toContainEqual({ k: 'Covers', v: '12 Oct – 8 Nov' });
    expect(rowsWith('drafted', OWNER)?.rows[0]?.act).toMatchObject({ kind: 'open', hint: 'Marco Bellandi’s step' });
    expect(rowsWith('cancelled', OWNER)?.rows[0]).toMatchObject({ call: null, note: expect.stringContaining('08:30') });
  });

  test('a request that is overdue still comes in: it stays in the list and in what is said of the money', () => {
    const due_on = '2026-09-28';
    // Both were due a week before `now`. The part-paid one still has €30,000 to come, while the
    // received one has nothing left to wait for and must not be listed.
    const [late, paid] = [callOf('part_paid', { due_on, left_minor: 3_000_000 }), callOf('received', { due_on })];
    expect(page({ calls: [late, paid] }).topups?.rows.map(({ call }) => call)).toEqual([late.id, null, null]);
    // Without proposed top-ups the card has only the asked money to tell of, and it must say the
    // same at the zooms on either side of the week.
    const answer = answerWith({ topups: [] });
    for (const zoom of ['day', 'month'] as const) {
      const { sub } = page({ answer, zoom, calls: [late, paid] }).cards[3] ?? {};
      expect(sub).toBe('none proposed · €30,000 already asked');
    }
    const { note, after } = requestPage(late, [late, paid], { tz, seat: MANAGER, now, answer: answerWith() });
    expect(note).toContain('It was due on Mon 28 Sep and counts today instead, in every zoom, until it is received.');
    expect(after).toMatch(/^The next top-up, €50,000 /);
    const { forecast } = requestPage(late, [late], { tz, seat: MANAGER, now, answer: answerWith() });
    expect(forecast?.chart?.sentence).toBe(
      'The €30,000 was due on Mon 28 Sep and counts today instead, as money coming in.',
    );
  });

  test('without a floor it asks for one at every zoom, but only of those who may set it', () => {
    const answer = answerWith({ floor_minor: null });
    expect(page({ answer, zoom: 'month' }).banner).toMatchObject({ tone: 'info', acts: [{ kind: 'rules' }] });
    // The owner's seat has `rules: false`, so the banner stays but offers no act.
    const { banner, cards, lines, topups } = page({ answer, seat: OWNER });
    expect(topups?.none).toBe('No top-up is proposed until a floor is set.');
    expect([banner?.acts, cards[1]?.value, lines[0]]).toEqual([[], 'Not set', 'Rules: no floor set yet']);
  });

  test('weeks are numbered across the turn of the year', () => {
    // 2026 begins on a Thursday and so has 53 ISO weeks. Friday 1 January 2027 still belongs to
    // the last of them, and W01 starts on Monday the 4th.
    expect(['2026-12-31', '2027-01-01', '2027-01-04'].map(isoWeekOf)).toEqual(['W53', 'W53', 'W01']);
  });
});

describe('funding requests', () => {
  const context = { tz, seat: MANAGER, now };
  const receipt = (minor: number, on = '2026-10-10') => ({ minor, on });

  test('a cancelled one says "part paid" only when money came, and that this money stays', () => {
    // Received and left always add up to the €50,000 asked. With 0 there is no receipt at all, so
    // the title must not say "part paid"; with €20,000 received, €30,000 is no longer asked.
    const cancelledWith = (minor: number) => {
      const cancelled = { at: now, received_minor: minor, left_minor: FIRST.amount_minor - minor };
      const call = callOf('cancelled', { cancelled, received: minor ? [receipt(minor)] : [] });
      return requestsPage([call], { ...context, focus: call.id });
    };
    expect(cancelledWith(0).banner?.title).toBe('QZ-1 cancelled · €50,000.00 request');
    const { banner, summary, cards } = cancelledWith(2_000_000);
    expect(banner).toMatchObject({ title: expect.stringMatching(/, part paid$/), body: cards[0]?.note });
    expect(summary.map(({ label }) => label)).toEqual(['Received', 'To come', 'No longer asked', 'Drafted, not sent']);
    const cancelled = { at: now, received_minor: 0, left_minor: FIRST.amount_minor };
    // Separate ids, since `callOf` would otherwise give both the id 'cancelled'. Nothing came in
    // on either, so the summary adds 2 × €50,000.
    const two = ['a', 'b'].map((id) => callOf('cancelled', { id, cancelled }));
    expect(requestsPage(two, context).summary).toContainEqual(
      expect.objectContaining({ label: 'No longer asked', value: '€100,000', sub: 'two requests cancelled' }),
    );
    expect(cards[0]?.facts.slice(-2)).toEqual([
      { k: 'Received', v: '€20,000.00 · Sat 10 Oct · stays' },
      { k: 'No longer asked', v: '€30,000.00' },
    ]);
  });

  test.each([
    [{ pay: { declined: true } }, /^Declined by /],
    [{ unnamed: { minor: 4_998_500, on: '2026-10-09' } }, /^€49,985\.00 came in on Fri 9 Oct without /],
    [
      { unnamed: { minor: 5_000_000, on: '2026-10-09', parts: 4 } },
      /^€50,000\.00 came in by Fri 9 Oct, in 4 payments without /,
    ],
  ])('of %j is told for as long as the forecast counts the request', (more, expected) => {
    const notes = ['sent', 'cancelled', 'received'].map((state) => {
      // The extra fields are set again after parsing, so they reach the page whatever the parser
      // does with them.
      const call = { ...callOf(state, more), ...more } as CashCall;
      return requestsPage([call], { ...context, focus: call.id }).cards[0]?.note;
    });
    // Only the sent request is still waited for, so it alone carries the note. Once cancelled or
    // received, the same fields must give null.
    expect(notes).toEqual([expect.stringMatching(expected), null, null]);
  });

  test('receipts are told with their running total, and an early payment is noted', () => {
    // €20,000 and €30,000 make up the full €50,000, so the second receipt is told as the one that
    // completes it. Both came on 10 October, two days before the due date.
    const call = callOf('received', { received_minor: 5_000_000, received: [receipt(2_000_000), receipt(3_000_000)] });
    expect(timelineOf(call, tz).slice(2)).toMatchObject([
      { text: 'Part paid · €20,000.00 received, matched by its reference' },
      { text: 'Received in full · €30,000.00 more' },
    ]);
    const { note, forecast } = requestPage(call, [call], { ...context, answer: answerWith() });
    expect(note).toContain('Paid in full two days before its due date');
    // Two numberings side by side: week 2 counts from the start of the forecast, W42 is the ISO
    // week of the calendar.
    expect(forecast?.counted?.kvs[0]?.v).toBe('Week 2 · W42 · 12–18 Oct');
  });

  test('what was asked in another currency or another year is not added to this year’s', () => {
    const last = callOf('received', { currency: 'USD', received_minor: FIRST.amount_minor, sent: { at: now } });
    // Sent a year earlier, in euros. If it were counted, the euros asked this year would read
    // €100,000 instead of €50,000.
    const old = callOf('received', { id: 'old', sent: { at: '2025-10-05T06:30:00Z' } });
    const calls = [callOf('sent'), last, old];
    expect(requestsPage(calls.slice(0, 2), context).summary[0]).toMatchObject({
      value: '€50,000 + US$50,000',
      sub: '€50,000 + US$50,000',
    });
    const { others } = requestPage(callOf('sent'), calls, { ...context, answer: null });
    expect(others?.total).toBe('asked this year €50,000 + US$50,000');
    expect(others?.title).toContain('US$50,000 received');
  });

  test('one that went by e-mail is nowhere said to be in a To pay', () => {
    const to = { name: 'Helena Voss', email: 'helena@voss.example', linked: false };
    const cancelled = { at: now, received_minor: 2_000_000, left_minor: 3_000_000 };
    for (const call of [callOf('drafted', { to }), callOf('sent', { to }), callOf('cancelled', { to, cancelled })]) {
      const list = requestsPage([call], { ...context, focus: call.id });
      const one = requestPage(call, [call], { ...context, answer: null });
      // The models are searched as one string, so a wrong phrase is found in whichever field it
      // turns up.
      expect(JSON.stringify([list, one.banner, one.card, cancelConfirm(call, context)])).not.toMatch(/To pay|push/);
    }
  });

  test('the working of a request in dollars speaks of no euros', () => {
    const covers = { unit: 'week', first: 2, last: 3, from: '2026-10-12', to: '2026-10-25' };
    const draft = callOf('drafted', { currency: 'USD', covers, working: { floor_minor: 0 } });
    for (const style of ['draft', 'drafted', 'asdrafted'] as const) {
      const working = workingView(draft, 'USD', { first: true, style });
      // The pattern runs to the end of the text, so no euro sign may follow the words on rounding.
      // It also fails on a null view, which has no such words.
      expect(JSON.stringify(working)).toMatch(/Rounded up to [^€]*$/);
    }
  });

  test('a draft is worded by its age, in the yacht’s own day', () => {
    const draft = callOf('drafted');
    const sheetAt = (at: string) =>
      draftSheet(draft, { ...context, now: at, accountName: null, topup: null, first: true });
    // 21:59 UTC is 23:59 in Monaco, still the day of the draft. One minute later it is 6 October
    // there, although the UTC date is the same, and the wording changes to that of an older draft.
    expect(sheetAt('2026-10-05T21:59:00Z').saved).toBe('Draft saved 08:30 by you');
    expect(sheetAt('2026-10-05T22:00:00Z').saved).toBe('as drafted Mon 5 Oct, 08:30');
    expect(cancelConfirm(draft, context).kvs).toEqual([{ k: 'Reference', v: 'none yet (a draft)' }]);
  });
});

test.each([
  [{ receipt: null, line: null }, 'Add the receipts first'],
  [{ amount_minor: null }, 'Choose a line and an amount for each'],
  [{ amount_minor: 60_001 }, 'Split €1,500.00 exactly'],
  [{}, undefined],
])('ATM cash with the share %o cannot be saved because: %s', (changes, hint) => {
  const share = { amount_minor: 90_000, line: 'Spares', receipt: 'a.pdf' };
  // Only the second share takes the changes. Unchanged, 90,000 + 60,000 is exactly the 150,000
  // withdrawn; one cent more has to block saving.
  const rows = [share, { ...share, amount_minor: 60_000, ...changes }];
  const { acts } = atmSheet({ yacht: 'Aurelia', waitingMinor: 300_000, withdrawalMinor: 150_000, ccy: 'EUR', rows });
  // Without a hint `hint && true` is undefined, so the test expects `disabled` to be left
  // undefined rather than set to false.
  expect([acts[1].hint, acts[1].disabled]).toEqual([hint, hint && true]);
});
