/*
 * Checks the words and sums shown for charters and their advances, from the choice of the charter
 * to show to the costs that can still be charged. Two builders feed the tests: `charter` makes a
 * card as it comes with the year, and `after` runs a whole charter detail through `apaAfter`,
 * whose result goes on to the banner, the cell, the rows and the refund's days. Amounts are in
 * minor units, so 455_000 reads €4,550.00. The current day is passed in as a constant, and
 * instants are written in UTC but read in one fixed zone.
 */
import { expect, test } from 'vitest';
import type { CharterCard } from '#core/budget/service/charters';
import { addDays } from '#shared/days';
import type { Advance, CharterDetail, Statement } from '#shared/provisioning/charter';
import { apaAfter, heldFor } from './advance/after';
import { apaBanner, apaCell, refundDays, statementRows } from './advance/after-words';
import { apaState, paidInWords, pct1 } from './advance/week-words';
import { changeableCosts } from './weeks/costs-sheet';
import { defaultCharter, refundsWords, topUpsWords } from './weeks/model';
import { feeOf } from './weeks/table';

const TODAY = '2025-08-20';
/**
 * Two hours ahead of UTC in August, so 07:00Z is expected as 09:00 and 13:10Z as 15:10.
 */
const ZONE = 'Europe/Monaco';
const NOTHING_PAID = { received_minor: 0, topups_minor: 0, refund: null, second_refund_minor: 0 };

/**
 * `endedAgo` counts back from TODAY, and a negative number lies ahead: -9 ends on 29 August and
 * starts on 22 August, while -1 ends tomorrow and is under way.
 */
function charter(name: string, endedAgo: number, status = 'confirmed', costs_minor = 0): CharterCard {
  const ends_on = addDays(TODAY, -endedAgo);
  const period = { qzid: name, ref: null, name, status, starts_on: addDays(ends_on, -7), ends_on, guests: 8, crew: 9 };
  const terms = { fee_minor: null, currency: null, terms: 'myba_wmt', broker: { name: null }, crew_food: null };
  const result = { fee_minor: 1, commission_minor: 0, commission_bp: 1500, result_minor: 1, owner_cost_bp: 1500 };
  const usual = { in_usual: false, usual: null, usual_side: null, usual_words: null };
  return {
    period: { ...period, charter: terms, source: { charter_no: null } },
    apa: { state: 'acknowledged', currency: 'EUR', ...NOTHING_PAID },
    week: { ...result, ...usual, costs_minor, costs: [] },
    guest_day: null,
    refund: null,
  };
}

test('the charter that ended lately is shown, else the dearest that is over, else the next', () => {
  const shown = (charters: CharterCard[], isOwner = false) => defaultCharter(charters, TODAY, isOwner)?.period.name;
  const [dear, dearest] = [charter('dear', 60, 'closed', 5), charter('dearest', 40, 'closed', 9)];
  // Fourteen days is the last distance at which `endedLately` holds. `today` ends on TODAY itself,
  // so it is not yet over, but being closed it is not open either.
  const [lately, earlier, today] = [charter('lately', 3), charter('earlier', 14), charter('today', 0, 'closed')];
  // Both `lately` and `earlier` are within the two weeks; the one that ended first is expected,
  // though it stands later in the list.
  expect(shown([dear, lately, earlier, charter('next', -9)])).toBe('earlier');
  // Fifteen days is one too many, so none has ended lately and the costs decide: 9 against 5 and
  // 0.
  expect(shown([dear, dearest, charter('long ago', 15)])).toBe('dearest');
  // The same two charters give a different answer for an owner, who is shown the one ending today.
  expect(shown([dearest, today])).toBe('dearest');
  expect(shown([dearest, today], true)).toBe('today');
  expect(shown([charter('next', -9), charter('later', -30)])).toBe('next');
  expect(shown([])).toBeUndefined();
});

test('an advance is open for as long as its charter is, and then tells of its settlement', () => {
  const refund = { kind: 'top_up', minor: 90_000, state: 'received', on: null, matched_on: null, bill: null } as const;
  const topup = { number: null, reference: null, on: null };
  // The charter ends tomorrow, so the advance is open and its refund goes unmentioned.
  expect(apaState({ ...charter('now', -1), refund: { ...refund, topup } }, TODAY).words).toBe('Open');
  // "received" is one of the states repeated as they are; others outside that list would read
  // "due". The tone stays "warn" because only a matched refund, or a settled or closed advance
  // without one, is "ok".
  expect(apaState({ ...charter('over', 20), refund: { ...refund, topup } }, TODAY)).toEqual({
    word: 'Acknowledged',
    tone: 'warn',
    words: 'Acknowledged · top-up €900.00 received',
  });
  expect(pct1(2000)).toBe('20.0%');
});

test('what charterers paid in, and got back, is one sum for each currency, on whichever screen', () => {
  const advance = (currency: string, received_minor: number) => {
    return { ...charter('week', 30), apa: { state: 'open', currency, ...NOTHING_PAID, received_minor } };
  };
  // The report's total is in the plan's currency. It differs on purpose from what the two mixed
  // advances hold, which shows which source the words came from.
  const totals = { apa: { received_minor: 900_000, topups_minor: 0 } };
  const words = (...charters: CharterCard[]) =>
    paidInWords({ charters }, { plan: { currency: 'EUR' }, totals }, 'received_minor');
  expect(words(advance('EUR', 900_000))).toBe('€9,000');
  // One advance in another currency is enough to pass over the report's total and add up the
  // cards, each currency by itself.
  expect(words(advance('EUR', 500_000), advance('USD', 460_000))).toBe('€5,000 and US$4,600');

  // Only the two fields that these words need are given, hence the cast.
  const none = { charters: { charters: [] }, ccy: () => 'USD' } as unknown as Parameters<typeof topUpsWords>[0];
  // With no charters there is no amount to take a currency from, so the context's own is used for
  // the zero.
  expect(topUpsWords(none)).toBe('top-ups US$0');

  const first = { kind: 'refund', minor: 181_065, state: 'matched', on: null, matched_on: null, bill: null } as const;
  const topup = { number: null, reference: null, on: null };
  const paidBack = advance('EUR', 0);
  // The second refund counts too: 181,065 and 148,200 make 329,265, or €3,292.65, shown in whole
  // euros as €3,293.
  const settled = { ...paidBack, refund: { ...first, topup }, apa: { ...paidBack.apa, second_refund_minor: 148_200 } };
  const ctx = { charters: { charters: [settled] }, ccy: () => 'EUR' } as unknown as Parameters<typeof refundsWords>[0];
  expect(refundsWords(ctx)).toBe('refunds €3,293');

  const { period, ...known } = charter('no rate yet', -9);
  const terms = { ...period.charter, fee_minor: 9_000_000, currency: 'USD' };
  const unconverted = { ...known, week: null, period: { ...period, charter: terms } };
  // Without the week's figures there is no converted fee, so the fee agreed in dollars is
  // expected, although euros were asked for.
  expect(feeOf(unconverted, 'EUR')).toEqual({ minor: 9_000_000, currency: 'USD' });
});

/**
 * The figures fit together: 2,000,000 less 1,500,000 is 500,000, and less the 45,000 held back is
 * 455,000. The note has the form that `heldFor` reads, and the line is marked as an estimate,
 * which is how the order behind the held money is found. A test that overrides one figure must
 * override those that depend on it.
 */
const STATEMENT: Statement = {
  ...{ v: 1, period: 'trip', seq: 1, currency: 'EUR', guest_days: 56, by_group_minor: {}, leftovers_minor: 0 },
  ...{ received_minor: 2_000_000, crew_food_minor: 0, spent_minor: 1_500_000, estimated_minor: 45_000 },
  ...{ due_back_minor: 500_000, holdback_minor: 45_000, refund_now_minor: 455_000, top_up_due_minor: 0 },
  food_bar_per_guest_day_minor: null,
  note: 'The wine invoice is to come.',
  lines: [
    {
      ...{ alloc: 'a', on: null, what: 'AUR-INT-0001 · Cellar', group: 'bar', amount_minor: 45_000 },
      ...{ original: null, evidence: 'estimate', doc: null },
    },
  ],
};

function after(apa: Partial<Advance>, statement: Partial<Statement> = {}) {
  const sent = { at: '2025-08-05T07:00:00Z', email: 'broker@example.com' };
  const figures = { received_minor: 0, topups_minor: 0, spent_minor: 0, committed_minor: 0, balance_minor: 0 };
  const allowance = { allowance_bp: 0, allowance_minor: 0, allowance_used_minor: 0, low: false, low_bp: 0 };
  const evidence = { receipts: 0, notes: 0, estimates: 1, bank_lines: 0, without: [] };
  const items = {
    ...{ evidence: true, high_value_count: true, cash_box_counted: true, leftovers: true },
    ...{ crew_food: true, fx_lines: true, gratuity_apart: true },
  };
  const shown = { ...STATEMENT, ...statement };
  // `orders` is empty, so the order's number comes from the line's text before the dot, and its id
  // from the line that shares `alloc` "a". With a single statement, only `true_ups` can mark the
  // late bill as settled.
  const detail: CharterDetail = {
    period: { qzid: 'trip', starts_on: '2025-07-28', ends_on: '2025-08-04' },
    apa: { period: 'trip', state: 'acknowledged', sent, ...apa },
    lines: [{ alloc: 'a', target: 'order' }],
    open_orders: [],
    orders: [],
    figures: { ...figures, ...allowance },
    refund: null,
    statement: shown,
    statements: [shown],
    draft: null,
    checklist: { items, done: 7, of: 7, missing: [], evidence, open_orders: 0 },
  };
  const found = apaAfter(detail, ZONE, { supplierOf: (order) => (order === 'order' ? 'The Cellar' : null) });
  // `apaAfter` gives null when there is no statement; throwing here spares each test that check.
  if (!found) throw new Error('The advance has a statement.');
  return found;
}

const ACK = { at: '2025-08-05T13:10:00Z', by: 'Ann Lee, Azure Coast', how: 'esign' } as const;

test('an acknowledged statement waits for its refund, and says when that falls due', () => {
  // No refund exists yet, so its due day is counted from the acknowledgement: 5 August and three
  // days make 8 August.
  const waiting = after({ ack: ACK });
  expect(waiting).toMatchObject({
    word: 'Acknowledged',
    sentWords: 'sent Tue 5 Aug 09:00 · acknowledged 15:10 by Ann Lee, Azure Coast',
    held: { order: 'AUR-INT-0001', supplier: 'The Cellar' },
    dueOn: '2025-08-08',
  });
  // The cell names the full day of the acknowledgement, while `sentWords` gives the time alone
  // because both fell on one day.
  expect(apaCell(waiting, 'EUR').sub).toBe(
    'statement 1 acknowledged Tue 5 Aug 15:10 · refund €4,550.00 due Fri 8 Aug · €450.00 held back',
  );
  expect(refundDays(null, ZONE, waiting.dueOn)).toBe('due Fri 8 Aug');
  // The banner needs a refund as well as an acknowledgement.
  expect(apaBanner('Lee', '28 Jul – 4 Aug', waiting, 'EUR')).toBeNull();
  expect(statementRows(waiting.statement).slice(-2)).toEqual([
    ['Held back · the wine invoice to come', -45_000],
    ['Refund now', 455_000],
  ]);
});

test('a late bill leads until a second statement has settled it', () => {
  const order = { order: 'order', number: 'AUR-INT-0001' };
  const bill = {
    bill: 'b',
    minor: 52_000,
    number: 'CG-1',
    payee: 'The Cellar',
    on: null,
    arrived_on: '2025-08-12',
    order,
  };
  const due = { actual_minor: 52_000, estimate_minor: 45_000, refund_minor: 38_000, due_from_charterer_minor: 0 };
  const refund = {
    kind: 'refund',
    minor: 455_000,
    state: 'matched',
    on: '2025-08-07',
    matched_on: '2025-08-08',
  } as const;
  // The first refund is already matched, yet the bill must still lead in both the banner and the
  // cell.
  const late = { ack: ACK, refund: { ...refund, bill: null }, late_bills: [bill], true_up_due: due };
  expect(apaBanner('Lee', '', after(late), 'EUR')).toEqual({
    act: 'true_up',
    title: 'Lee: the wine invoice arrived',
    sub: 'The Cellar CG-1 €520.00 for AUR-INT-0001, €70.00 above the €450.00 estimate held back: refund €380.00 on statement 2. Nothing is due from the charterer.',
  });
  // Without an order there was no estimate.
  const unordered = after({
    ...late,
    late_bills: [{ ...bill, order: null }],
    true_up_due: { ...due, estimate_minor: 0 },
  });
  expect(apaBanner('Lee', '', unordered, 'EUR')?.sub).toMatch(
    /^The Cellar CG-1 €520\.00, against the €\d+\.00 held back: /,
  );
  expect(apaCell(after(late), 'EUR')).toEqual({
    chip: 'Settled · refund €4,550.00 matched',
    sub: '€450.00 held back · late bill CG-1 €520.00 arrived Tue 12 Aug',
  });
  const sent = { at: '2025-08-13T07:00:00Z', email: '' };
  // A second settlement is enough to mark the bill as settled, though the detail still has one
  // statement.
  const trued = { ...late, true_ups: [{ ...due, seq: 2, sent }] };
  const settled = after(trued);
  expect(settled).toMatchObject({ word: 'Settled', trued: true });
  // Settling the bill does not clear the held sum from the cell; only the closed state below
  // brings it to zero.
  expect(apaCell(settled, 'EUR').sub).toBe('€450.00 held back');
  expect(apaCell(after({ ...trued, state: 'closed' }), 'EUR').sub).toBe('');
  // A bill without the figures of what it leaves is not counted as late.
  expect(after({ ...late, true_up_due: null }).late).toBeNull();
});

test('a charter that spent more than it had speaks of its top-up, never of a refund of nothing', () => {
  const refund = { kind: 'top_up', minor: 80_000, state: 'due', on: null, matched_on: null, bill: null } as const;
  const owed = { top_up_due_minor: 80_000, refund_now_minor: 0, holdback_minor: 0, note: null };
  // A top-up that is merely due is not matched, so the banner still appears. Nothing is held back,
  // which is why its sentence ends right after the amount.
  const overspent = after({ ack: ACK, refund }, owed);
  expect(apaCell(overspent, 'EUR').sub).toContain('top-up €800.00 due');
  expect(apaBanner('Lee', '28 Jul – 4 Aug', overspent, 'EUR')?.sub).toMatch(/: top-up due €800\.00\.$/);
  expect(statementRows(overspent.statement).at(-1)).toEqual(['Top-up due', 80_000]);
  const even = after({ ack: ACK, refund: null }, { ...owed, top_up_due_minor: 0 });
  expect(apaCell(even, 'EUR').sub).toContain('nothing to refund now');
  // A closed advance reads "Settled" even without a refund, because that is checked before the
  // acknowledgement.
  expect(after({ ack: ACK, state: 'closed' }).word).toBe('Settled');
});

// `test.for` hands over each row as one array, so the callback takes it apart itself. Case and the
// final full stop do not matter, but the note must begin with "the".
test.for([
  ['The fuel invoice is to come.', 'fuel invoice'],
  ['the crew drinks are to come', 'crew drinks'],
  ['Wait for the fuel invoice.', null],
  [null, null],
])('%s holds money back for: %s', ([note, thing]) => {
  expect(heldFor(note)).toBe(thing);
});

test('once a statement is sent, only invoices that it holds money back for can still be charged, or taken off again', () => {
  const cost = (target: string, charged: boolean) => ({
    target,
    charged,
    on: TODAY,
    what: target,
    amount_minor: 1,
    currency: 'EUR',
    original: null,
  });
  // Covers each pairing: payments and bills, charged or not, with the laundry the one charged bill
  // that came late.
  const fuel = [cost('qz:txn:taxi', true), cost('qz:txn:yard', false), cost('qz:bill:fuel', true)];
  const costs = [...fuel, cost('qz:bill:laundry', true), cost('qz:bill:diver', false)];
  const late = { minor: 1, number: null, payee: null, on: null, arrived_on: TODAY, order: null };
  const apa: Advance = { period: 'trip', state: 'settled', late_bills: [{ ...late, bill: 'laundry' }] };
  // Cuts off the leading "qz:" to keep the expected lists short.
  const offered = (...statements: Statement[]) =>
    changeableCosts(costs, { apa, statements }).map(({ target }) => target.slice(3));
  expect(offered()).toHaveLength(costs.length);
  // Both payments drop out, and so does the fuel bill, charged but not among the late ones. The
  // late laundry can be taken off again and the diver can still be added.
  expect(offered(STATEMENT)).toEqual(['bill:laundry', 'bill:diver']);
  expect(offered({ ...STATEMENT, holdback_minor: 0 })).toEqual([]);
  // A second statement ends all changes, even with money held back on both.
  expect(offered(STATEMENT, STATEMENT)).toEqual([]);
});
