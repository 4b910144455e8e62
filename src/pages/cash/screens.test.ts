/*
 * Checks the wording and choices of the cash screens through their model functions, with no page
 * drawn. Requests go through the real `parseCashCall`, so the fixtures have the shape the views
 * get in use, and the results are compared as finished text. The clock and zone are passed in as
 * constants wherever a view shows a time, which keeps the expected dates stable. The cases sit
 * mostly on edges: a minute's age, a zero floor, a day past due, two currencies.
 */
import { describe, expect, test } from 'vitest';
import { parseCashCall } from '#core/cash/forecast/records';
import type { CashCall, OperatingNow } from '#shared/cash/forecast';
import { CASH_DEFAULTS } from '#shared/company/rules';
import { keptLine, placeNow, screenNow, sentToday } from './forecast/held';
import { dueDaysLine, lwCashOpening, operatingNowView } from './owner/card-models';
import { fundingBillView } from './owner/funding-bill';
import { moneyOutView } from './owner/money-out';
import { ownerRequestsView } from './owner/requests';
import { readRules, ruleFields } from './rules/changes';
import { rulesSheet } from './rules/model';

/**
 * 08:30 UTC is 10:30 in Monaco on this date, in summer time. The two hours between them show
 * whether a view has applied the reader's zone.
 */
const NOW = '2026-10-19T08:30:00.000Z';
const READER = { yacht: 'Aurelia', tz: 'Europe/Monaco', now: NOW };
/**
 * Amounts are in minor units, and the last group of digits holds the cents: `100_000_00` is
 * 100,000.00.
 */
const OPENING = { minor: 100_000_00, accounts: [], at: NOW, stale: false, operating: null, since_read_minor: 0 };

/**
 * Overrides are spread last, so a test states just what matters to it. A record the parser rejects
 * throws here, which keeps a bad fixture from looking like a fault of the view.
 */
function request(fields: object): CashCall {
  const call = parseCashCall({ id: 'one', state: 'sent', amount_minor: 50_000_00, due_on: '2026-10-26', ...fields });
  if (!call) throw new Error('Not a funding request');
  return call;
}

/**
 * The parts must add up to the 50,000.00 that `request` uses by default: 30,000.00 received and
 * 20,000.00 left.
 */
const PART_PAID = {
  state: 'part_paid',
  reference: 'QZ-7',
  received_minor: 30_000_00,
  left_minor: 20_000_00,
  received: [{ minor: 30_000_00, on: '2026-10-16' }],
};

describe('the Cash tab', () => {
  test('takes its time from a read that is less than a minute old', () => {
    // At 59 seconds the time of the read is kept as it is; at 61 seconds the clock's own time is
    // used, 08:31:01.
    expect(screenNow(NOW, Date.parse(NOW) + 59_000)).toBe(NOW);
    expect(screenNow(NOW, Date.parse(NOW) + 61_000)).toBe('2026-10-19T08:31:01.000Z');
  });

  test('puts forward the request that was sent last today', () => {
    // Each id doubles as the day and hour of sending, so the expected id shows which time won. The
    // newest comes first in the list.
    const calls = ['19T08:00', '19T07:00', '18T23:00'].map((id) => request({ id, sent: { at: `2026-10-${id}:00Z` } }));
    expect(sentToday(calls, NOW)?.id).toBe('19T08:00');
    // What remains was sent at 23:00 UTC on the 18th. That is already the 19th in Monaco, but
    // `sentToday` is given no zone and does not count it.
    expect(sentToday(calls.slice(2), NOW)).toBeUndefined();
  });

  test('leaves the page of a request that a colleague cancelled meanwhile', () => {
    const placeWith = (state: string) => placeNow({ kind: 'request', id: 'one' }, [request({ state })]);
    // An open request keeps its page, a cancelled one leads to the list with that request in
    // focus, and a draft leads back to the tab's start.
    expect(['sent', 'cancelled', 'drafted'].map(placeWith)).toEqual([
      { kind: 'request', id: 'one' },
      { kind: 'requests', focus: 'one' },
      { kind: 'cash' },
    ]);
  });

  test('says when a kept copy was read, and what waits to be sent', () => {
    // Two of the three requests passed below carry the `queued` flag, so the expected count of 2
    // shows that the plain one is left out.
    const queued = { ...request({}), queued: true } as const;
    expect(keptLine({ at: Date.parse(NOW), error: 'Offline.' }, [queued, queued, request({})], READER.tz)).toEqual({
      lead: 'Cash as read Mon 19 Oct 10:30. ',
      words: 'Offline. Sends when online · 2 queued.',
    });
    // With no time of reading there is nothing to format, and the sentence says "earlier".
    expect(keptLine({ at: null, error: null }, [], 'UTC').lead).toBe('Cash as read earlier. ');
  });
});

describe('the rules sheet', () => {
  test('speaks of one day as one, and of APA money as kept apart only where it is', () => {
    // One day is the value at which the plural would show if the number were simply put before
    // "days".
    const cash = { ...CASH_DEFAULTS, lead_days: 1, terms_days: 1 };
    const facts = { yacht: 'Aurelia', apaNames: [], operatingName: null, reserve: null, canEdit: true, ccy: 'EUR' };
    expect(rulesSheet({ ...facts, cash })).toMatchObject({
      askAhead: 'Ask the owner 1 day before the due date',
      terms: 'Count them 1 day after the bill’s date',
      apaHint: expect.stringContaining('kept apart'),
    });
    expect(rulesSheet({ ...facts, cash: { ...cash, apa_in_operating: true } })).toMatchObject({
      apa: 'APA money is counted in the operating account',
      apaHint: null,
    });
  });

  // The 50 cents matter: the field shows the floor in whole units, so reading the untouched text
  // back would give 80,000.00 and a false change.
  const rules = { ...CASH_DEFAULTS, floor_minor: 80_000_50 };
  const read = (typed: object) => readRules({ ...ruleFields(rules, 'EUR'), ...typed }, rules, 'EUR');

  // The first two rows show that an untouched or blank floor changes nothing, while "0" is a real
  // floor of zero. The last row changes two rules in one reading.
  test.each([
    [{}, {}],
    [{ floor_minor: ' ' }, {}],
    [{ floor_minor: '100,000.00' }, { floor_minor: 100_000_00 }],
    [{ floor_minor: '€120,000' }, { floor_minor: 120_000_00 }],
    [{ floor_minor: '0' }, { floor_minor: 0 }],
    [
      { lead_days: '0', cadence: 'quarterly' },
      { lead_days: 0, cadence: 'quarterly' },
    ],
  ])('%o changes %o', (typed, changes) => expect(read(typed)).toEqual({ changes, fault: null }));

  // "100.000" is refused rather than guessed at, since it could mean a hundred or a hundred
  // thousand. An empty day count is a fault, unlike an empty floor, and 61 is one above the limit
  // for `lead_days`.
  test.each([
    ['floor_minor', '100k'],
    ['floor_minor', '100.000'],
    ['floor_minor', '-5'],
    ['lead_days', ''],
    ['lead_days', '61'],
    ['terms_days', '1.5'],
  ])('refuses %s "%s"', (rule, typed) => expect(read({ [rule]: typed }).fault?.rule).toBe(rule));
});

describe('the owner’s views', () => {
  test('name no day that is over as one on which a top-up will count', () => {
    // Seen from 15 October, the top-up due on the 12th is over and must drop out of the sentence.
    const rows = ['2026-10-12', '2026-10-19'].map((due) => ({ amount: '€50,000', due }));
    expect(dueDaysLine(rows, '2026-10-15')).toBe('Each top-up counts on its due date: +€50,000 on Mon 19 Oct.');
  });

  test('count what is asked, and tell each request’s story', () => {
    // Two receipts that together make up the full 50,000.00, so the first must read as a part and
    // the second as the end.
    const inTwo = [...PART_PAID.received, { minor: 20_000_00, on: '2026-10-17' }];
    // The requests are passed in nearly the reverse of the order in which they should appear, so
    // the cards below also prove the sorting.
    const { summary, banner, cards } = ownerRequestsView(
      [
        request({ ...PART_PAID, state: 'cancelled', cancelled: { received_minor: 30_000_00, left_minor: 20_000_00 } }),
        request({ state: 'received', received_minor: 50_000_00, received: inTwo }),
        request({ state: 'drafted' }),
        request(PART_PAID),
      ],
      READER,
    );
    // The cancelled request counts in none of these figures. Asked is the received 50,000 plus the
    // part-paid 50,000; Received is 50,000 plus 30,000, without the 30,000 that the cancelled one
    // kept.
    expect(summary.map(({ value, sub }) => `${value} ${sub}`)).toEqual([
      '€100,000 two requests sent',
      '€80,000 €50,000 + €30,000',
      '€20,000 on QZ-7 · due Mon 26 Oct',
      '€50,000 not sent yet',
    ]);
    expect(banner?.title).toBe('€30,000 of your €50,000 funding request received');
    // Names the cards by their expected places; a change to the card order would make the checks
    // below look at the wrong card.
    const [partPaid, draft, received, cancelled] = cards;
    expect(partPaid?.timeline.at(-1)?.text).toBe('Part paid · €30,000.00 received · €20,000.00 to come');
    expect(draft?.facts[0]?.v).toBe('given when it is sent');
    // This request has no drafted, sent or paid time, so its timeline holds the two receipts
    // alone. The first no longer says what is to come, because the rest has since arrived.
    expect(received?.timeline.map(({ text }) => text)).toEqual([
      'Part paid · €30,000.00 received',
      'Received in full · €20,000.00 more',
    ]);
    // Skips the Reference and Due rows that every card starts with.
    expect(cancelled?.facts.slice(2).map(({ v }) => v)).toEqual(['€30,000.00 · stays', '€20,000.00']);
    const stepsWith = (changes: object) =>
      ownerRequestsView([request({ state: 'cancelled', ...changes })], READER).cards[0]?.steps.map(({ text }) => text);
    // A draft cancelled before sending was not in the owner's To pay, so that step must be absent;
    // with a sent time it is there.
    expect(stepsWith({ sent: null })).toEqual(['Drafted', 'Cancelled']);
    expect(stepsWith({ sent: { at: READER.now } })).toEqual(['Drafted', 'In your To pay', 'Cancelled']);
  });

  test('show a request as a bill for what is left', () => {
    expect(fundingBillView(request(PART_PAID), READER).row.sub).toBe('€20,000.00 · due Mon 26 Oct · QZ-7');
    // A floor of zero must be shown as €0 and not treated as if no floor were set.
    const fresh = request({ sent: { at: NOW }, floor_minor: 0 });
    const bill = fundingBillView(fresh, READER);
    expect(bill.row.chip?.text).toBe('New · Mon 19 Oct 10:30');
    expect(bill.balance).toBe('floor €0 · rounded up to €10,000 steps.');
    expect(bill.pay.at(-1)).toMatch(/uses your personal account\.$/);
    // The same request without its "New" chip once the owner has seen it.
    expect(fundingBillView(fresh, { ...READER, seen: true }).row.chip).toBeNull();
  });

  test('say where the forecast starts', () => {
    const line = (since_read_minor: number, time_zone: string) => {
      const opening = { ...OPENING, since_read_minor };
      return lwCashOpening({ opening, as_of_at: null, time_zone, currency: 'EUR', rules: CASH_DEFAULTS });
    };
    // `1234_00` is 1,234.00 in minor units, and the time is that of `OPENING`, written in Monaco
    // time.
    expect(line(1234_00, READER.tz)).toContain('as read Mon 19 Oct, 10:30 with +€1,234.00 recorded since');
    // "Nowhere" is no time zone, so the line has to manage without a time of reading; a zero since
    // then adds no words either.
    expect(line(0, 'Nowhere')).toBe('opening €100,000.00 in the operating account · charter APA money is kept apart');
  });

  test('list the last four movements after the balance before them', () => {
    // Seven payments of 1.00 from a balance of 10.00: the balance after day n is 1000 - 100n,
    // which ends at 300.
    const movements = [1, 2, 3, 4, 5, 6, 7].map((day): OperatingNow['movements'][number] => ({
      at: `2026-10-0${day}T08:00:00Z`,
      what: `Riviera Fuel RF-${day}`,
      ref: null,
      amount_minor: -100,
      balance_after_minor: 1000 - day * 100,
      kind: 'bill',
      object: null,
    }));
    const account = { ref: 'op', name: 'Operating', read: { minor: 1000, at: null }, balance_minor: 300, at: null };
    const view = operatingNowView(
      { ...account, movements },
      { ...READER, ccy: 'EUR', floor_minor: 300, read_on: null },
    );
    // Four movements and, before them, the balance they start from. Days 4 to 7 are the movements,
    // so the first row is the balance after RF-3: 1000 - 300 = 700, or €7.00.
    expect(view.rows).toHaveLength(5);
    expect(view.rows[0]).toEqual({ k: 'Sat 3 Oct, 10:00 · after RF-3 was paid', v: '€7.00' });
    // The balance of 300 equals the floor, and that still counts as above it.
    expect(view.chip?.text).toBe('Above the floor');
  });

  test('name the bills paid early, and add no currencies together', () => {
    const answer = { opening: OPENING, as_of_at: null, as_of: '2026-10-19', time_zone: 'UTC', operating_now: null };
    // Each bill is due on 21 October, so the payment day alone decides whether it was early, on
    // time or late.
    const paid = (number: string, paid_on: string, currency = 'EUR') => {
      return {
        bill: number,
        number,
        payee: 'Port',
        due: '2026-10-21',
        paid_on,
        amount_minor: 100,
        currency,
        state: '',
      };
    };
    // A is paid on its due date in dollars and B a day early in euros, so one call covers both the
    // note on early bills and the total in two currencies.
    const view = moneyOutView({ paid: [paid('A', '2026-10-21', 'USD'), paid('B', '2026-10-20')], still: [] }, answer);
    expect(view?.note).toBe('Each other bill was paid on its due date; B on Tue 20 Oct, before its due date.');
    expect(moneyOutView({ paid: [paid('B', '2026-10-20')], still: [] }, answer)?.note).toContain('paid before its due');
    // B comes first because it was paid first, though it was passed second. The last row is the
    // total, where the two currencies stand side by side instead of being summed.
    expect(view?.paid?.rows.map(([name]) => name)).toEqual(['Port B', 'Port A', '2 bills']);
    expect(view?.paid?.rows.at(-1)?.[2]).toMatch(/\$1\.00 \+ €1\.00$/);
    // Paid a day after it was due: the note speaks of bills paid early or on time, so there is
    // none here.
    expect(moneyOutView({ paid: [paid('C', '2026-10-22')], still: [] }, answer)?.note).toBeNull();
  });
});
