/*
 * Checks the words shown for an order: a page is built with `orderPage`, handed to a word
 * function, in many cases along with a reader, and the result is compared with literal text. Each
 * case passes the parts of the page it turns on and leaves the rest to the fixture's defaults, so
 * several expected amounts rest on those defaults too. The two readers share one zone, one set of
 * rules and one fixed moment; what differs between them is who "you" is. The tests assign nothing
 * to the shared constants, so they do not depend on the order in which they run.
 */
import { expect, test } from 'vitest';
import { rulesOf } from '#shared/budget/rules/approvals';
import type { ReceiptBody, ReceiptLine } from '#shared/provisioning/records';
import { orderPage } from '#testing/fixtures/order-pages';
import type { WordsContext } from './context';
import { decisionWords } from './decision';
import { orderFacts, overPlanBanner, readinessWords } from './facts';
import { happened } from './history';
import { orderLead } from './lead';
import { moveLineWords } from './move';
import { apaWords, nextWords, stepsOf } from './next';
import { receivedWords } from './received';

/**
 * In Monaco, two hours ahead of UTC in June, this is Monday 12:00, which is why cases stamped with
 * TODAY expect "Mon 15 Jun 12:00". Moving it would also break the cases that rest on the delivery
 * being today.
 */
const TODAY = '2026-06-15T10:00:00Z';
/**
 * The limits come from `rulesOf()` without arguments. Where an approval carries no `limit_minor`
 * of its own, the expected €5,000 has to come from these rules.
 */
const CHEF: WordsContext = { tz: 'Europe/Monaco', me: 'chef', rules: rulesOf(), now: TODAY };
const CAPTAIN = { ...CHEF, me: 'captain' };

/**
 * Makes a receipt that says everything came as ordered, signed by the chef at 08:05Z, which reads
 * 10:05 in Monaco. `sums` is spread last, so it can replace the stamp's `at` as well as the
 * amounts. The amounts stay zero unless given: a case that expects a credit without passing one
 * shows that the words work it out from the lines.
 */
function receipt(lines: ReceiptLine[], sums: Partial<ReceiptBody> = {}): ReceiptBody & { receipt: string } {
  const stamp = { receipt: 'qz:prov:receipt', order: 'qz:prov:order', by: 'chef', at: '2026-06-15T08:05:00Z' };
  return {
    ...stamp,
    lines,
    rest: 'as_ordered',
    credit_minor: 0,
    to_follow_minor: 0,
    committed_after_minor: 0,
    ...sums,
  };
}

/**
 * Each row holds the name of the case, the page, the reader, and the whole title and text. Amounts
 * are in minor units and quantities in thousandths. In the paid case 10 at €17.00 were billed and
 * 8 came, so 2 × €17.00 = €34.00 is to be claimed. In the short delivery 900 of 1000 thousandths
 * of a €1,000.00 line came, which leaves €900.00 and a credit of €100.00. After a deposit of
 * €300.00 the same delivery goes from €700.00 to €600.00, because what is already billed no longer
 * counts as committed.
 */
const leads: [
  what: string,
  page: Parameters<typeof orderPage>[0],
  context: WordsContext,
  title: string,
  text: string,
][] = [
  [
    'one’s own draft that one may approve',
    { order: { state: 'draft' }, approver: { needs: 'self', limit_minor: 50_000 }, send_on_approve: true },
    CHEF,
    'Your draft · not submitted yet',
    'Within your own limit of €500, it is approved and sent to Marché as soon as you submit it (send as soon as it is approved: on).',
  ],
  [
    'an order that was paid before something of it came damaged or not at all',
    {
      order: { state: 'closed' },
      lines: [{ qty_milli: 10_000, price_minor: 1700, est_minor: 17_000 }],
      receipts: [receipt([{ n: 1, outcome: 'short', received_milli: 8000 }])],
      bills: [{ bill: 'qz:bill:1', state: 'paid', amount_minor: 17_000, currency: 'EUR' }],
    },
    CHEF,
    'Paid · closed',
    '€34.00 was paid for what didn’t come as ordered: ask Marché for a credit note, unless it has come.',
  ],
  [
    'a cancelled order with a deposit',
    {
      order: { state: 'cancelled', cancelled: { by: 'captain', at: TODAY, reason: 'Too late' } },
      bills: [{ bill: 'deposit', amount_minor: 3400, currency: 'EUR', state: 'paid' }],
    },
    CHEF,
    'Cancelled · Mon 15 Jun 12:00',
    '“Too late” · €34.00 was paid for it: ask Marché for the money back, unless it has come.',
  ],
  [
    'a cancelled order whose bill somebody may still pay',
    {
      order: { state: 'cancelled', cancelled: { by: 'captain', at: TODAY, reason: 'Too late' } },
      bills: [{ bill: 'proforma', amount_minor: 3400, currency: 'EUR', state: 'approved' }],
    },
    CHEF,
    'Cancelled · Mon 15 Jun 12:00',
    '“Too late” · Its bill still waits in To Pay: reject it there.',
  ],
  [
    'an approved order that cannot be sent by e-mail',
    {
      order: { state: 'approved', approvals: [{ rule: 'hod', at: TODAY, by: 'chef', limit_minor: 50_000 }] },
      supplier: { email: null, whatsapp: '+33 6' },
      send_on_approve: true,
    },
    CHEF,
    'Submitted and approved · 12:00',
    'Approved at once, within your own limit of €500. No e-mail address of the supplier is known: you send it to Marché yourself, by WhatsApp.',
  ],
  [
    'a draft that the trip’s allowance covers, and no limit',
    { order: { state: 'draft', funding: 'apa' }, lines: 900_000, approver: { needs: 'self' } },
    CAPTAIN,
    'Ana Costa’s draft · not submitted yet',
    'Only Ana can change or submit it. Paid from the APA, it is approved as soon as they submit it.',
  ],
  [
    'one’s own draft that the captain approves',
    { order: { state: 'draft' }, approver: {} },
    CHEF,
    'Your draft · not submitted yet',
    'Submit it for approval when it is ready; the check follows its total.',
  ],
  [
    'one’s own draft that needs a reason',
    { order: { state: 'draft' }, approver: { needs: 'self', limit_minor: 1_500_000, needs_reason: true } },
    CHEF,
    'Your draft · not submitted yet',
    'Submit it for approval when it is ready; the check follows its total.',
  ],
  [
    'a draft that its reader takes over',
    { order: { state: 'quoting', made: { by: 'gone' } }, taken_over: true, approver: {} },
    CAPTAIN,
    'The draft of somebody who has left · not submitted yet',
    'Submit it for approval when it is ready; the check follows its total.',
  ],
  [
    'a draft of somebody without a name',
    { order: { state: 'draft', made: { by: 'nobody' } }, approver: {} },
    CHEF,
    'Its author’s draft · not submitted yet',
    'Only its author can change or submit it.',
  ],
  [
    'a delivery today that is somebody else’s to receive',
    {
      order: {
        state: 'sent',
        deliver: { from: '2026-06-15T11:00:00Z', to: '2026-06-15T13:00:00Z', berth: 'Quay 4', contact: 'chef' },
      },
    },
    CAPTAIN,
    'Delivery today 13:00–15:00 · Quay 4',
    'Marché · 1 line · contact on board Ana Costa',
  ],
  [
    'a short delivery',
    {
      order: { state: 'received' },
      receipts: [receipt([{ n: 1, outcome: 'short', received_milli: 900 }])],
    },
    CAPTAIN,
    'Received by Ana Costa · Mon 15 Jun 10:05 · 1 line differs',
    'Credit of €100.00 asked for on the bill · committed €1,000.00 → €900.00. The bill from Marché should be €900.00.',
  ],
  [
    'a short delivery after a deposit',
    {
      order: { state: 'received' },
      receipts: [receipt([{ n: 1, outcome: 'short', received_milli: 900 }])],
      billed_in_part: 30_000,
    },
    CAPTAIN,
    'Received by Ana Costa · Mon 15 Jun 10:05 · 1 line differs',
    'Credit of €100.00 asked for on the bill · committed €700.00 → €600.00. What Marché still bills should be €600.00.',
  ],
  [
    'a full delivery on a charterer’s advance',
    { order: { state: 'received', funding: 'apa' }, receipts: [receipt([])] },
    CHEF,
    'Received by you · Mon 15 Jun 10:05 · all 1 line as ordered',
    'Nothing short, no credit. The APA keeps €1,000.00 committed until Marché’s invoice comes.',
  ],
  [
    'an order that the service sent when it was approved',
    {
      order: {
        state: 'sent',
        submitted: { by: 'chef', at: '2026-06-15T06:00:00Z' },
        approvals: [{ by: 'captain', at: '2026-06-15T07:12:00Z', received_at: '2026-06-15T07:40:00Z' }],
        send: { by: 'tolvik', at: '2026-06-15T07:12:00Z', via: ['email', 'pdf'] },
      },
    },
    CAPTAIN,
    'Approved by you · 09:12 · sent by e-mail with the PDF',
    'Queued offline, synced 09:40. Sent to Marché, orders@marche.example, as soon as it was approved. Ana Costa is told.',
  ],
];

// The first element of a row fills `%s`, so a failure names its case. The lead is compared as a
// whole object, which means a change of punctuation in either sentence fails here, too.
test.each(leads)('%s leads the page', (_what, page, context, title, text) => {
  expect(orderLead(orderPage(page), context)).toEqual({ title, text });
});

// The receipt is dated the day before the reader's now. For a billed order that gives no lead at
// all, so callers of `orderLead` must cope with null.
test('a billed order no longer tells of a delivery of another day', () => {
  const yesterday = receipt([], { at: '2026-06-14T08:00:00Z' });
  expect(orderLead(orderPage({ order: { state: 'billed' }, receipts: [yesterday] }), CHEF)).toBeNull();
});

/**
 * A budget move of €300 that the manager has already applied. The decision carries two times that
 * contradict each other: 09:00Z by the deciding device and 08:30Z on arrival. The expected words
 * use 10:30 Monaco time, the arrival, since a decision cannot be made after it was received.
 */
const MOVE = {
  qzid: 'qz:rec:move',
  from: 'qz:rec:crew',
  from_name: 'Crew',
  from_head: 'P01',
  amount_minor: 30_000,
  state: 'applied' as const,
  reason: 'Worn linen',
  at: '2026-06-15T06:00:00Z',
  by: 'captain',
  // It was decided offline, on a computer whose clock runs ahead.
  decided: { at: '2026-06-15T09:00:00Z', received_at: '2026-06-15T08:30:00Z', by: 'manager' },
};

// The order keeps the check as it read at its approval, over at 104%, while the page carries the
// check as it reads after the move, amber at 98%. The words need both: if one replaced the other,
// the story of the line before and after the move could not be told.
test('a move behind an approval is told with its decision, and with what it did to the line', () => {
  const check = { kind: 'line', level: 'over', label: 'Over plan', note: '', at: '', line: 'l', head: 'O06' } as const;
  const line = { ...check, line_name: 'Linen', lines: [], pct_after: 104, over_by_minor: 24_000 };
  // The approval points to the move by its `qzid`, and the same move is listed in `moves_asked`.
  // This link is what ties the lead's sentence to the right request.
  const page = orderPage({
    order: {
      state: 'approved',
      check: line,
      approvals: [{ by: 'captain', at: '2026-06-15T07:00:00Z', move: MOVE.qzid }],
    },
    check: { ...line, level: 'amber', label: 'Near the plan', pct_after: 98, over_by_minor: 0 },
    detail: {
      moves_asked: [MOVE],
      line: {
        qzid: 'l',
        name: 'Linen',
        head: 'O06',
        budget_minor: 630_000,
        paid_minor: 1,
        committed_minor: 1,
        left_minor: 1,
      },
    },
  });
  // The approval at 07:00Z gives 09:00 in the title, the request at 06:00Z gives 08:00, and the
  // wait ends at 10:30. The manager is told by name, although the move holds no more than the id.
  expect(orderLead(page, CHEF)).toEqual({
    title: 'Approved with the move · Mon 15 Jun 09:00',
    text: '€300 from P01 Crew, asked of the manager Mon 15 Jun 08:00 (“Worn linen”), waited for Mia Borg until 10:30, when they applied it.',
  });
  // The two rows split the time at the decision without overlapping: the first ends at 10:29, one
  // minute before the second begins at 10:30. The excess of 24,000 minor units reads €240.00, and
  // the €6,300 is the line's budget with the move already in it.
  expect(moveLineWords(page, CHEF)?.rows).toEqual([
    {
      label: 'Over plan',
      text: '09:00 → 10:29 · Linen at 104% after this order · €240.00 over · until the move',
      tone: 'over',
    },
    {
      label: 'Near the plan',
      text: 'from 10:30 · Linen at 98% · the line’s budget €6,300 after the move',
      tone: 'amber',
    },
  ]);
});

test('the differences of a delivery are listed with their credits', () => {
  // The last line is empty and has no entry in the receipt. It falls under "as ordered", so it
  // counts among the 5 lines but not among the 4 that differ, and its row shows a dash for the
  // credit.
  const lines = [{ text: 'Flour' }, { text: 'Eggs', unit: 'pc' }, { text: 'Bass' }, { text: 'Figs' }, {}];
  const came: ReceiptLine[] = [
    { n: 1, outcome: 'short', received_milli: 7000 },
    { n: 2, outcome: 'to_follow', received_milli: 6000 },
    { n: 3, outcome: 'substituted', sub: { text: 'Bream', qty_milli: 8000, price_minor: 150 } },
    { n: 4, outcome: 'damaged', received_milli: 8000, refused_milli: 2000, note: 'crushed' },
  ];
  const sums = { credit_minor: 1800, committed_after_minor: 8200, to_follow_at: '2026-06-18T07:00:00Z' };
  const words = receivedWords(orderPage({ lines, receipts: [receipt(came, sums)] }), 'Europe/Monaco');
  expect(words?.title).toBe('Received · 5 lines · 4 differ');
  // The substitute is valued as a whole: 8 × €1.50 = €12.00 against the ordered €20.00, hence a
  // credit of €8.00. What is to follow gets no credit, since the supplier still owes the goods and
  // their amount stays committed.
  expect(words?.rows.map(({ what, credit }) => [what, credit])).toEqual([
    ['7 kilos of 10 kilos · short 3 kilos', '€6.00'],
    ['6 pieces of 10 pieces · 4 pieces to follow · stays committed', 'stays committed · €8.00'],
    ['10 kilos → Bream 8 kilos substituted · €12.00 instead of €20.00', '€8.00'],
    ['8 kilos of 10 kilos · 2 refused, crushed', '€4.00'],
    ['', '—'],
  ]);
  // The date to follow, 07:00Z, must come out as 09:00, in the zone that was passed in. The other
  // facts are left open here.
  expect(words?.facts).toContainEqual([
    'Still to come',
    'Eggs 4 pieces · €8.00 stays committed · to follow Thu 18 Jun 09:00',
  ]);
});

// Three lines of €20.00 make €60.00. The first delivery takes €6.00 off for the flour, and leaves
// 4 of the 10 eggs to come. The second must be measured against those 4 and not against the
// ordered 10.
test('a second delivery is told by what was still to come', () => {
  const lines = [{ text: 'Flour' }, { text: 'Eggs', unit: 'pc' }, { text: 'Bass' }];
  const first = receipt(
    [
      { n: 1, outcome: 'short', received_milli: 7000 },
      { n: 2, outcome: 'to_follow', received_milli: 6000 },
    ],
    { at: '2026-06-14T08:00:00Z', credit_minor: 600, committed_after_minor: 5400 },
  );
  // The first receipt stays the same and comes first in the list; each case below varies the
  // second one alone.
  const pageWith = (last: ReceiptBody & { receipt: string }) =>
    orderPage({ lines, order: { state: 'received' }, receipts: [first, last] });

  const short = [{ n: 2, outcome: 'short', received_milli: 3000 }];
  // Of the 4 eggs still due 3 came, so 1 is short at €2.00, and the committed amount goes from
  // €54.00 to €52.00. The title counts 1 line because the flour and the bass were settled with the
  // first delivery.
  const words = receivedWords(pageWith(receipt(short, { credit_minor: 200, committed_after_minor: 5200 })), 'UTC');
  expect(words?.title).toBe('Received · 1 line · 1 differs');
  expect(words?.rows).toMatchObject([{ what: '3 pieces of 4 pieces · short 1 piece', credit: '€2.00' }]);

  // A colleague on another Mac has noted the others of the same line.
  const others = receivedWords(pageWith(receipt([{ n: 2, outcome: 'to_follow', received_milli: 4000 }])), 'UTC');
  // The outcome says "to follow", yet the 4 received are all that was left. The quantity decides
  // over the outcome: the row reads as received, and no fact may promise more to come.
  expect(others?.rows).toMatchObject([{ what: 'all of it has come', state: 'Received', credit: '—' }]);
  expect(others?.facts.map(([label]) => label)).not.toContain('Still to come');

  // An empty second receipt means that the rest came as ordered. The credit for the flour must
  // survive it: the lead still tells of €6.00, although the newest receipt has zero in its own
  // sums.
  const rest = pageWith(receipt([]));
  const text =
    'Credit of €6.00 asked for on the bill · committed €60.00 → €54.00. The bill from Marché should be €54.00.';
  const title = 'Received by you · Mon 15 Jun 10:05 · the rest as ordered';
  expect(orderLead(rest, CHEF)).toEqual({ title, text });
  // What two people noted, each without the other, is asked for once.
  const again = receipt([{ n: 1, outcome: 'short', received_milli: 7000 }], { credit_minor: 600 });
  // The second receipt repeats the flour's shortage of the first. Adding up the two would claim
  // €12.00 and expect a bill of €48.00; the text has to stay the same as with one claim.
  expect(orderLead(pageWith(again), CHEF)?.text).toBe(text);
  expect(happened(rest, CHEF).at(-1)?.words).toBe('Received by you · the rest as ordered');
});

// The parts are expected on 20 November and need 10 days, so approval has to come before 10
// November, which leaves 4 days until the service on the 24th. `approve_by` is null throughout, so
// the date in the note has to be worked out from the other fields.
test('parts say by when they must be approved, and never that late ones come in time', () => {
  const order = { state: 'approved', kind: 'parts', for: { label: 'Watermaker service due 24 Nov' }, approvals: [{}] };
  const readiness = { due_on: '2026-11-24', eta: '2026-11-20', days_before: 4, lead_days: 10, approve_by: null };
  const noteFor = (changes: object) =>
    readinessWords(orderPage({ order, readiness: { ...readiness, ...changes } }))?.note;
  expect(noteFor({})).toBe('Approved before Tue 10 Nov, so the parts arrive in time for the service.');
  // Without a lead time no date can be counted back, so the note names none. With `days_before`
  // below zero the parts come after the service and there is no note, even though `eta` is left
  // unchanged here. A rejected order gets no readiness words at all.
  expect(noteFor({ lead_days: null })).toBe('Approved in time, so the parts arrive before the service.');
  expect(noteFor({ days_before: -2 })).toBeNull();
  expect(readinessWords(orderPage({ order: { ...order, state: 'rejected' }, readiness }))).toBeNull();
});

// Sulphites as the sole allergen mark a line as wine here. One line without them is enough to move
// the order from the bar estimate to the provisions estimate.
test('an order of wines alone is on the bar’s account at the close of a charter', () => {
  const wine = { allergens: ['sulphites'] };
  const noteOf = (lines: object[]) => apaWords(orderPage({ lines, order: { funding: 'apa' } }), null, 'EUR')?.note;
  expect(noteOf([wine, wine])).toContain('the statement’s bar estimate');
  expect(noteOf([wine, {}])).toContain('the statement’s provisions estimate');
  // Null in `billed_in_part` stands for an order whose bill is there in full, as opposed to zero,
  // where none has come yet. The note then speaks of the bill and no longer of an estimate.
  const billed = orderPage({ order: { funding: 'apa' }, billed_in_part: null });
  expect(apaWords(billed, null, 'EUR')?.note).toContain('the statement has its bill.');
  expect(apaWords(orderPage(), null, 'EUR')).toBeNull();
});

// Half of a €20.00 line came, so €10 is committed. The receipt's own `committed_after_minor` is
// zero, and the row must not show that.
test('after a short delivery an order takes less of the advance', () => {
  const short = receipt([{ n: 1, outcome: 'short', received_milli: 5000 }]);
  const page = orderPage({ lines: [{}], order: { state: 'received', funding: 'apa' }, receipts: [short] });
  expect(apaWords(page, null, 'EUR')?.rows).toContainEqual(['Committed', '€10 this order']);
});

// €17,400 received and €5,000 of top-ups make the €22,400 of the first row. The date beside it is
// that of the one payment listed, as the top-ups bring none of their own.
test('a top-up is part of the advance that an order is paid from', () => {
  const period = { qzid: 'trip', name: 'Lee', starts_on: '2026-06-20', ends_on: '2026-06-27' };
  const sums = { received_minor: 1_740_000, topups_minor: 500_000, committed_minor: 0, spent_minor: 0 };
  const allowance = { allowance_bp: 6000, allowance_minor: 0, allowance_used_minor: 0, low: false, low_bp: 0 };
  const received = [{ minor: 1_740_000, on: '2026-06-10' }];
  const trip = {
    period,
    apa: { period: 'trip', state: 'open' as const, received },
    figures: { ...sums, ...allowance, balance_minor: 2_240_000 },
  };
  const rows = apaWords(orderPage({ order: { funding: 'apa' } }), trip, 'EUR')?.rows;
  expect(rows?.[0]).toEqual(['APA received', '€22,400 Wed 10 Jun']);

  // The sentence about the charterer's currency appears when the advance has another currency than
  // the one passed in. An advance that names no currency counts as being in that one.
  const inDollars = { ...trip, apa: { ...trip.apa, currency: 'USD' } };
  const notes = [trip, inDollars].map((each) => apaWords(orderPage({ order: { funding: 'apa' } }), each, 'EUR')?.note);
  expect(notes.map((note) => note?.includes('The charterer paid in USD'))).toEqual([false, true]);
});

// The charter has no advance, so `apa` is null, and the warning has to come from the status of the
// period. Once the order itself is cancelled there is nothing left to do, and the words vanish
// altogether.
test('an order for a charter that was cancelled says so until it is cancelled, too', () => {
  const period = { qzid: 'trip', name: 'Lee', status: 'cancelled', starts_on: '2026-06-20', ends_on: '2026-06-27' };
  const figures = { received_minor: 0, topups_minor: 0, committed_minor: 0, spent_minor: 0, balance_minor: 0 };
  const allowance = { allowance_bp: 6000, allowance_minor: 0, allowance_used_minor: 0, low: false, low_bp: 0 };
  const trip = { period, apa: null, figures: { ...figures, ...allowance } };
  const words = (state: 'sent' | 'cancelled') => apaWords(orderPage({ order: { funding: 'apa', state } }), trip, 'EUR');
  expect(words('sent')?.check).toMatchObject({ label: 'Charter cancelled' });
  expect(words('cancelled')).toBeNull();
});

// The order's amount is in its own currency, US$1,000, while the advance and the allowance stay in
// the currency passed in. One currency for all three rows would put a wrong sign on two of them.
test('an order in dollars leaves the advance in its own money', () => {
  const after = { apa_left_after_minor: 900_000, allowance_minor: 600_000, allowance_used_after_minor: 92_000 };
  const check = {
    kind: 'apa',
    apa: '',
    period: 'trip',
    level: 'ok',
    label: '',
    note: '',
    at: TODAY,
    ...after,
  } as const;
  const page = orderPage({ order: { funding: 'apa', currency: 'USD' }, check });
  expect(apaWords(page, null, 'EUR')?.rows).toEqual([
    ['Committed', 'US$1,000 this order'],
    ['APA left', '€9,000 after it'],
    ['Trip allowance', '€920 used of €6,000'],
  ]);
});

// The steps are written as one string, so their number counts as well as their order: a closed
// order has seven, the others six. A cancelled order shows its steps as all still to do, with no
// current one.
test.each([
  ['quoting', 'Steps', 'now todo todo todo todo todo'],
  ['part_received', 'Steps', 'done done done done now todo'],
  ['billed', 'Steps · all done', 'done done done done done done'],
  ['closed', 'Steps · all done', 'done done done done done done done'],
  ['cancelled', 'Steps', 'todo todo todo todo todo todo'],
])('an order that is %s shows its steps', (state, title, states) => {
  const { title: shown, steps } = stepsOf(state);
  expect([shown, steps.map((step) => step.state).join(' ')]).toEqual([title, states]);
});

// The captain is known by name, the manager here is not, so one is called James Reed and the other
// by role. Once the captain has approved, the manager's part counts as done and the second
// approver is left.
test('who waits for whom is said by name where that is known', () => {
  const submitted = { state: 'submitted', submitted: { by: 'chef' } };
  const waiting = (needs: 'captain' | 'manager+second', approved_by: string[] = []) =>
    decisionWords(orderPage({ order: submitted, approver: { needs, approved_by } }), CHEF, false).waiting;
  expect(waiting('captain')).toEqual({
    title: 'Waiting for James Reed',
    text: 'James approves it, sends it back to you or rejects it.',
  });
  expect(waiting('manager+second')?.title).toBe('Waiting for the manager and a second approver');
  expect(waiting('manager+second', ['captain'])?.title).toBe('Waiting for a second approver');
  // An order that was already sent and now asks for approval again can be approved or sent back.
  // The text leaves out rejecting, unlike that of a first submission.
  const raised = { ...submitted, state: 'sent', reapproval: { state: 'asked' } };
  const anew = decisionWords(orderPage({ order: raised, approver: {} }), CHEF, false).waiting;
  expect(anew?.text).toBe('James approves it or sends it back to you.');
  // When the order needs no more than the author's own approval, somebody waits for the budget and
  // not for a person. If the reader can decide at once, nothing is waiting and the result is null.
  const own = (can_decide: boolean) =>
    decisionWords(orderPage({ order: submitted, approver: { needs: 'self', can_decide } }), CHEF, false).waiting;
  expect(own(false)?.title).toBe('Approved at once if the budget has room for it');
  expect(own(true)).toBeNull();
});

// The delivery at 09:00+02:00 is 07:00Z and so comes before the sending at 07:30Z; comparing the
// strings would turn them round. The supplier's reply and the bill have no time and go last. The
// bill has no currency either and is shown in euros like the order.
test('the history runs by time, whatever the offset, and ends with what has none', () => {
  const page = orderPage({
    order: {
      state: 'sent',
      made: { by: 'chef', at: '2026-06-14T08:00:00Z' },
      submitted: { by: 'chef', at: '2026-06-14T09:00:00Z' },
      approvals: [
        {
          by: 'captain',
          at: '2026-06-14T10:00:00Z',
          role: 'captain',
          rule: 'captain',
          limit_minor: 1_500_000,
          over_plan: true,
          reason: 'Guests',
        },
      ],
      send: { by: 'chef', at: '2026-06-15T07:30:00Z', via: ['phone'] },
      deliver: { from: '2026-06-15T09:00:00+02:00', place: 'quay' },
      supplier_changes: [{ before_minor: 100_000, after_minor: 110_000, note: 'Bream' }],
    },
    bills: [{ bill: 'qz:bill:1', state: 'to_review', amount_minor: 95_000, currency: null }],
  });
  expect(happened(page, CHEF).map(({ words }) => words)).toEqual([
    'You made the order',
    'Submitted by you',
    'Approved by James Reed over plan · Captain limit €15,000 · “Guests”',
    'Delivery · quay',
    'Sent to Marché by phone',
    'The supplier replied: €1,000.00 → €1,100.00 · “Bream”',
    'Bill in To Pay · €950.00 · to review',
  ]);

  // This approval carries no limit, so the words end with the role alone and must not make up a
  // figure.
  const approval = { by: 'captain', at: TODAY, role: 'captain', rule: 'apa.captain' };
  const onAdvance = orderPage({
    lines: 2_000_000,
    order: { state: 'approved', funding: 'apa', approvals: [approval] },
  });
  expect(happened(onAdvance, CHEF)[0]?.words).toBe('Approved by James Reed · the captain');
});

// The approval has no `limit_minor`, so the €5,000 comes from the rules in the context. The chef
// reads "your limit", the captain the name of its owner.
test('an author reads how an approved order goes on, and what was asked for it', () => {
  const page = orderPage({
    order: { state: 'approved', approvals: [{ rule: 'hod', at: TODAY, by: 'chef' }] },
    supplier: { whatsapp: '+33 6' },
  });
  expect(nextWords(page, CHEF)?.rows.slice(0, 2)).toEqual([
    ['Submitted and approved', 'Mon 15 Jun 12:00 · within your €5,000 limit'],
    ['You send it to Marché, by WhatsApp', null],
  ]);
  // With an address and sending on approval switched on, the same order goes out by itself. The
  // row changes from a task for the author to something that just happens.
  const answer = { ...page.answer, send_on_approve: true, supplier: { ...page.answer.supplier, email: 'a@b.example' } };
  expect(nextWords({ ...page, answer } as typeof page, CHEF)?.rows[1]?.[0]).toBe(
    'It goes to Marché by e-mail with the PDF',
  );
  expect(nextWords(page, CAPTAIN)).toBeNull();
  // Looks at the third row, the step after sending. An order on account waits for an invoice and a
  // cash order for payment, but with its bill in full it goes straight on to "Received".
  const awaits = (pay_by: string, billed_in_part: number | null) => {
    const order = { ...page.answer.order, pay_by };
    return nextWords({ ...page, answer: { ...page.answer, order, billed_in_part } }, CHEF)?.rows[2]?.[0];
  };
  expect([awaits('on_account', 0), awaits('cash', 0), awaits('on_account', null)]).toEqual([
    'Waiting for the supplier’s invoice',
    'It is paid in cash',
    'Received',
  ]);
  const sent = orderPage({ order: { state: 'sent', pay_by: 'cash', send: { at: TODAY } } });
  expect(nextWords(sent, CAPTAIN)?.rows.at(-1)?.[0]).toBe('It is paid in cash');
  expect(orderFacts(page, CAPTAIN)).toContainEqual({
    label: 'Approved',
    value: 'Mon 15 Jun 12:00 · within Ana Costa’s own limit of €5,000',
  });
  // The captain approved under the rule of the head of department. The chef's page must not claim
  // "Submitted and approved" for that, and the fact names whose limit it was instead of calling it
  // the captain's own.
  const byCaptain = orderPage({
    order: { state: 'approved', approvals: [{ rule: 'hod', at: TODAY, by: 'captain', role: 'captain' }] },
  });
  expect([page, byCaptain].map((each) => orderLead(each, CHEF)?.title)).toEqual([
    'Submitted and approved · 12:00',
    undefined,
  ]);
  expect(orderFacts(byCaptain, CAPTAIN).find(({ label }) => label === 'Approved')?.value).toBe(
    'Mon 15 Jun 12:00 · within the head of department’s own limit of €5,000',
  );
});

// The rule's text may already ask for a reason. The addition about the reason is made when the
// text lacks it, so that the banner does not ask twice.
test('the head of an order over plan asks for its reason once', () => {
  const check = { kind: 'line', level: 'over', line_name: 'Bar', pct_after: 453, over_by_minor: 388_326 };
  const subOf = (rule: string) => {
    const approver = { rule, needs_reason: true };
    const page = orderPage({ order: { state: 'submitted' }, check: check as never, approver });
    return overPlanBanner(page, CAPTAIN)?.sub;
  };
  expect(subOf('Up to €15,000; this one needs a reason')).toBe('Up to €15,000; this one needs a reason');
  expect(subOf('Above €15,000 two approve')).toBe('Above €15,000 two approve · over plan needs a reason');
});

// The middle supplier has a `counterparty` but no company to show for it. Its link is known, so
// the words give the name alone and claim neither of the two.
test('a supplier who is linked to a company is never called "not on Tolvik", as while the service cannot name it', () => {
  const company = { uid: 'abc', name: 'Marché SA' };
  const told = [{}, { counterparty: 'abc' }, { counterparty: 'abc', on_tolvik: company }].map(
    (supplier) => orderFacts(orderPage({ supplier }), CHEF).find(({ label }) => label === 'Supplier')?.value,
  );
  expect(told).toEqual(['Marché · not on Tolvik', 'Marché', 'Marché · on Tolvik']);
});
