/*
 * Checks how company facts become the words, tones, order and links of the home pages: cards, the
 * day's list, the matrix, budget bars and the timeline. Cases that depend on time run at one fixed
 * moment, the afternoon of 15 June 2026, and give their dates as days from it. Small builders
 * supply a quiet company, payroll, VAT quarter or budget line, and a case overrides just the
 * fields it is about. The helpers day and cells run dayItems and matrixRow and shorten the
 * results, so that an expectation reads as the words on the page.
 */
import { expect, test } from 'vitest';
import type { BudgetLineUse, HomeExtra, PayrollGlance, VatGlance } from '#core/homes/records';
import { addDays } from '#shared/days';
import { budgetBars } from './budget-bars';
import { timelineEvents } from './calendar';
import { type CardSignals, cardAction, cardChip, orderFleet } from './cards';
import { dayItems, leadPhrases, nextPayDay, nextToPayCrew, nextVat } from './day';
import { type GlanceCompany, matrixRow } from './glance';

const TODAY = '2026-06-15';
/**
 * Months count from 0, so 5 is June. It is built from local parts and so falls on TODAY in
 * whatever time zone the tests run. TODAY, NOW and the date inside atNoon have to be changed
 * together.
 */
const NOW = new Date(2026, 5, 15, 14, 30).getTime();

const inDays = (days: number) => addDays(TODAY, days);
/**
 * Date carries days past either end of the month, so any offset works. Noon is local and is only
 * written out as UTC, which is why it reads back as 12:00.
 */
const atNoon = (days: number) => new Date(2026, 5, 15 + days, 12).toISOString();

/**
 * The given fields are spread last, so they win over the quiet ones. Each company gets the same
 * mcId, so a test with several has to tell them apart by label.
 */
function signals(label: string, fields: Partial<CardSignals> = {}): CardSignals {
  const quiet = {
    toPay: 0,
    toCheck: 0,
    toMatch: 0,
    bankStale: false,
    noPosition: false,
    vessel: false,
    hasMmsi: false,
  };
  return { mcId: 1, label, ...quiet, ...fields };
}

/**
 * payDay is a day of the month in June: 14 was yesterday, 22 is a week ahead. toPay counts who is
 * still to be paid, and makes the difference between an approved payroll that is late and one that
 * is merely not marked as paid.
 */
function payroll(payDay: number | null, run: PayrollGlance['run'] = 'none', toPay = 0): PayrollGlance {
  return { period: '2026-06', payDay, crew: 4, run, toPay };
}

/**
 * By default a quarter that has ended, with nothing to check and nothing done about it yet, so it
 * is ready to keep.
 */
function vat(fields: Partial<VatGlance> = {}): VatGlance {
  const state = { prepared: false, kept: false, signed: false, returns: [], refunds: [] };
  return { period: 'Q1 2026', from: '2026-01-01', to: '2026-03-31', toCheck: 0, ...state, ...fields };
}

/**
 * By default spent exactly as expected, so a case changes one amount to push the line over or
 * under.
 */
function budget(fields: Partial<BudgetLineUse> = {}): BudgetLineUse {
  return { category: 'Fuel', currency: 'EUR', actualCents: 100, expectedCents: 100, annualCents: 1200, ...fields };
}

/**
 * Has no extra at all, which is a case of its own: the documents cell then says that they are not
 * on this Mac.
 */
function company(fields: Partial<GlanceCompany> = {}): GlanceCompany {
  return { cash: null, bankAt: null, waitingOwner: [], budgets: [], payroll: null, vat: null, ...fields };
}

// The rows go down the order of precedence: pay, ask, check, match, then the MMSI and the bank.
// Most rows also carry a signal of lower rank, which must not win. The last two differ only in
// hasMmsi, and show that the offered action changes while the chip keeps talking about the bank.
test.each([
  [{ toPay: 2, lateDays: 1, toAsk: 1 }, 'pay', '2 to pay · 1 to ask · 1 day late', 'warn'],
  [{ toAsk: 1, askKind: 'payee', toCheck: 3 }, 'ask', 'New supplier · ask the owner', 'rose'],
  [{ toAsk: 1, askKind: 'amount' }, 'ask', 'New amount · ask the owner', 'rose'],
  [{ toCheck: 3, toMatch: 1 }, 'check', '3 to check', 'warn'],
  [{ toMatch: 1, vessel: true }, 'match', '1 receipt to match', 'warn'],
  [{ vessel: true, bankStale: true }, 'mmsi', 'Bank not read today', 'warn'],
  [{ vessel: true, hasMmsi: true, bankStale: true }, 'bank', 'Bank not read today', 'warn'],
] as const)('a company with %j offers "%s"', (fields, action, text, tone) => {
  expect(cardAction(signals('A', fields))).toBe(action);
  expect(cardChip(signals('A', fields))).toEqual({ text, tone });
});

test('a company with nothing to do is only opened', () => {
  expect(cardAction(signals('A'))).toBe('open');
  expect(cardChip(signals('A'))).toBeNull();
});

test('the fleet begins with what is late', () => {
  // Given nearly backwards, so that a sort that does nothing would fail. Being late outranks the
  // count, as 2 to pay with 3 days late comes before 5 to pay; within one kind the higher count
  // leads. Calm and Quiet have equal signals and come out in the order of their labels.
  const ordered = orderFleet([
    signals('Quiet'),
    signals('Calm'),
    signals('Lost', { noPosition: true }),
    signals('Stale', { bankStale: true }),
    signals('Check 4', { toCheck: 4 }),
    signals('Check 9', { toCheck: 9 }),
    signals('Pays 5', { toPay: 5 }),
    signals('Late', { toPay: 2, lateDays: 3 }),
  ]);
  expect(ordered.map(({ label }) => label)).toEqual([
    'Late',
    'Pays 5',
    'Check 9',
    'Check 4',
    'Stale',
    'Lost',
    'Calm',
    'Quiet',
  ]);
  // Each company with some signal asks for attention, even one that merely lacks a position. Only
  // the two quiet ones do not.
  expect(ordered.map(({ attention }) => attention)).toEqual([true, true, true, true, true, true, false, false]);
});

test('the lead names what is late', () => {
  const day = { toPay: 2, firstDue: inDays(-1), crew: 3, toMatch: 0, vat: { quarter: 'Q1', toCheck: 1 }, now: NOW };
  expect(leadPhrases({ ...day, payrollDue: inDays(-2) })).toEqual([
    { text: '2 to pay', warn: 'the first is 1 day late' },
    { text: '3 receipts from the crew, all matched' },
    { text: 'Q1 VAT: 1 document to check' },
    { text: 'payroll', warn: '2 days late' },
  ]);
  // Payroll 8 days ahead is not worth a phrase, nor are an absent VAT quarter or a crew count of
  // 0. 'Nothing to pay' is the one phrase that stays.
  expect(leadPhrases({ ...day, toPay: 0, crew: 0, vat: null, payrollDue: inDays(8) })).toEqual([
    { text: 'Nothing to pay' },
  ]);
  // As long as To Pay has not been read, a count of 0 proves nothing, so the lead must not claim
  // that there is nothing to pay. Known bills are counted instead.
  const unread = { ...day, toPay: 0, crew: 0, vat: null, payrollDue: null, isUnread: true };
  expect(leadPhrases(unread)).toEqual([{ text: 'To Pay not read yet' }]);
  expect(leadPhrases({ ...unread, bills: 2 })).toEqual([{ text: '2 bills in To Pay' }]);
});

/**
 * Runs dayItems on companies that state only what matters, and returns title, detail and action
 * under each item's key. Tests can then pick one item, but the order of the items is lost and so
 * is not checked here.
 */
function day(fields: Partial<Parameters<typeof dayItems>[0][number]>[], toPay = {}) {
  const quiet = { label: 'A', cash: null, bankAt: null, crew: [], payroll: null, vat: null };
  const companies = fields.map((one) => ({ ...quiet, ...one }));
  const items = dayItems(companies, { count: 0, byCurrency: {}, approved: 0, firstDue: null, ...toPay }, NOW);
  return Object.fromEntries(items.map(({ key, title, detail, action }) => [key, [title, detail, action]]));
}

// The bank is the only item with an action here, as connecting one is the only thing a new company
// can do from this list.
test('an empty day is clear but for the bank', () => {
  expect(day([{}])).toEqual({
    pay: ['Nothing to pay', 'No invoice due within 45 days', undefined],
    crew: ['No new receipts', 'Nothing new from the crew this week', undefined],
    bank: ['No bank connected yet', 'Connect one and its cash shows here', 'Connect'],
    payroll: ['No payroll due', 'No payroll set up here', undefined],
    vat: ['VAT', 'Nothing to keep this quarter', undefined],
  });
});

test('the day’s payments tell what presses most', () => {
  // The amounts are whole units rather than cents: 1200 reads €1,200. USD is put first on purpose,
  // since the title is expected to begin with EUR.
  const sums = { byCurrency: { USD: 10, EUR: 1200 } };
  const pay = (fields: object) => day([], { count: 3, ...sums, ...fields }).pay;
  // Three details compete for one line. A late payment beats an approved one that waits, and that
  // one beats a due date still to come.
  expect(pay({ firstDue: inDays(-2), approved: 1 })).toEqual([
    '3 to pay · €1,200 + US$10',
    'The first was due 13 Jun — 2 days late',
    'Pay',
  ]);
  expect(pay({ firstDue: inDays(2), approved: 1 })?.[1]).toBe('One the owner approved waits to be sent');
  expect(pay({ approved: 2 })?.[1]).toBe('2 the owner approved wait to be sent');
  expect(pay({ firstDue: inDays(2) })?.[1]).toBe('The first is due 17 Jun');
});

test('the banks that were not read today are named', () => {
  // Three stale banks beside one read today: the title counts just the stale ones, and the detail
  // names two and sums up the rest as +1.
  const stale = ['A', 'B', 'C'].map((label) => ({ label, bankAt: atNoon(-1) }));
  expect(day([{ bankAt: atNoon(0) }, ...stale]).bank).toEqual([
    '3 companies not read today',
    'A · B · +1',
    'Open Banking',
  ]);
  expect(day([{ bankAt: atNoon(0) }]).bank).toEqual(['Every bank read today', '1 company', undefined]);
});

// The first three rows share a pay day that has passed: a payroll not yet run and an approved one
// with somebody left to pay are both late, while one approved with nobody left merely lacks its
// mark as paid. The next three test the limit for preparing: 7 days ahead is inside it and 8 is
// not, and approval takes a payroll out of it.
test.each([
  [payroll(14), 'June payroll is 1 day late', '4 crew · was due 14 Jun'],
  [payroll(14, 'approved', 1), 'June payroll is 1 day late', '4 crew · was due 14 Jun'],
  [payroll(14, 'approved'), 'June payroll is not marked as paid', '4 crew · was due 14 Jun'],
  [payroll(22, 'draft'), 'June payroll to prepare', '4 crew · in 7 days'],
  [payroll(22, 'approved'), 'June payroll on track', '4 crew · in 7 days'],
  [payroll(23, 'draft'), 'June payroll on track', '4 crew · in 8 days'],
  [payroll(null), 'June payroll on track', '4 crew · no pay day set'],
  [payroll(14, 'paid'), 'No payroll due', 'This month’s is paid'],
])('the day with the payroll %j', (own, title, detail) => {
  // The second, empty company has no payroll, and must not change the words about the first.
  expect(day([{ payroll: own }, {}]).payroll?.slice(0, 2)).toEqual([title, detail]);
});

test('documents of a kept quarter are checked as well', () => {
  // The kept quarter's document joins the count because another company's quarter is still open,
  // hence 2. On its own, in the last line of this test, the same quarter just reads as kept.
  const kept = vat({ kept: true, toCheck: 1 });
  expect(day([{ vat: kept }, { vat: vat({ toCheck: 1 }) }]).vat).toEqual([
    'Q1 VAT',
    '2 documents to check before it can be kept',
    'Check',
  ]);
  // The second quarter ends today and so is not over yet, which leaves 1 account ready out of two
  // companies.
  expect(day([{ vat: vat() }, { vat: vat({ to: TODAY }) }]).vat?.[1]).toBe('Ready to keep · 1 account');
  // The cast stands in for a whole HomeExtra with the one field this case needs. Should the model
  // come to read another field, it would find undefined here without a type error.
  const extra = { setup: [{ key: 'vat', done: false }] } as Partial<HomeExtra> as HomeExtra;
  expect(day([{ vat: vat(), extra }]).vat?.[1]).toBe('Confirm the VAT profile before it is kept');
  expect(day([{ vat: kept }]).vat?.[0]).toBe('Q1 VAT kept');
});

test('a quarter that is done is said to be as far as it is', () => {
  // The same three states go through the day's list and through the matrix, which must agree on
  // how far a quarter is. The third state sets all flags at once, so being kept has to win over
  // being prepared.
  const words = [{ prepared: true }, { kept: true }, { kept: true, signed: true, prepared: true }].map((state) => [
    day([{ vat: vat(state) }]).vat?.slice(0, 2),
    cells({ vat: vat(state) })[3],
  ]);
  expect(words).toEqual([
    [['Q1 VAT prepared', 'In the accountant’s papers, not kept yet'], 'ok: Q1 prepared, not kept yet'],
    [['Q1 VAT kept', 'Its figures are kept'], 'ok: Q1 kept, kept'],
    [['Q1 VAT kept', 'Signed and with the accountant’s papers'], 'ok: Q1 kept, signed'],
  ]);
});

test('the day’s links open the company that its words are about', () => {
  // The words and the link's target come from different functions, so both are asked about the
  // same companies. 'Prepared' stands first to show that being first is not enough: its pay day is
  // later, and its VAT is already done.
  const companies = [
    { label: 'Prepared', payroll: payroll(25), vat: vat({ prepared: true }) },
    { label: 'Ready', payroll: payroll(14), vat: vat() },
    { label: 'To check', payroll: payroll(null), vat: vat({ toCheck: 2 }) },
  ];
  expect(day(companies).payroll?.[0]).toBe('June payroll is 1 day late');
  expect(nextToPayCrew(companies, NOW)?.label).toBe('Ready');
  expect(nextVat(companies, NOW)?.label).toBe('To check');
  // Without the company that has documents to check, the one still to be kept comes next, ahead of
  // the one already prepared.
  expect(nextVat(companies.slice(0, 2), NOW)?.label).toBe('Ready');
});

// The columns are the approved pay day, the other company's pay day, the expected title and the
// expected next pay day. In the row 15 and 20 the last two are about different companies: the
// title speaks of the one to prepare by the 20th, while the next pay day is the approved one,
// today. An approved pay day that has passed, the 10th, is never the next one.
test.each([
  [10, 14, 'June payroll is 1 day late', 14],
  [10, 20, 'June payroll to prepare', 20],
  [15, 20, 'June payroll to prepare', 15],
  [20, 20, 'June payroll to prepare', 20],
  [10, 28, 'June payroll is not marked as paid', 28],
  [20, 28, 'June payroll on track', 20],
])('pay approved for the %i. hides no other company’s that is due on the %i.', (approved, other, title, next) => {
  const companies = [{ payroll: payroll(approved, 'approved') }, { payroll: payroll(other) }];
  expect(day(companies).payroll?.[0]).toBe(title);
  expect(nextPayDay(companies, NOW)).toBe(`2026-06-${next}`);
});

/**
 * Flattens each cell to 'tone: word, sub' and keeps the order of the columns, so a test can take
 * one column by its index.
 */
const cells = (fields: Partial<GlanceCompany>) =>
  matrixRow(company(fields), NOW).map(({ tone, word, sub }) => `${tone}: ${word}, ${sub}`);

test('a new company has nothing yet in any column', () => {
  expect(cells({})).toEqual([
    'ghost: Not connected, connect a bank',
    'none: —, not on this Mac',
    'ok: None, —',
    'none: —, VAT profile',
    'ghost: No crew yet, add payroll people',
    'ghost: Not set, set a budget',
  ]);
});

test('a working company has a word in every column', () => {
  const docs = { quarter: 'Q2 2026', filed: 18, toCheck: 2, total: 20, readThisWeek: 0 };
  const asked = {
    amount: 1,
    currency: 'EUR',
    beneficiaryName: null,
    reference: null,
    askNote: null,
    firstToPayee: false,
  };
  expect(
    cells({
      bankAt: atNoon(-1),
      extra: { docs } as Partial<HomeExtra> as HomeExtra,
      waitingOwner: [0, -3].map((days) => ({ ...asked, askedAt: atNoon(days) })),
      vat: vat({ toCheck: 2 }),
      payroll: payroll(22, 'draft'),
      budgets: [
        budget({ actualCents: 1000, expectedCents: 1060 }),
        budget({ category: 'FX', actualCents: 0, expectedCents: 0 }),
      ],
    }),
  ).toEqual([
    'ok: Yesterday, 12:00',
    'warn: 90%, 2 to check',
    'warn: 2 waiting, 3 days',
    'warn: Q1 · 2 to check, before it is kept',
    'warn: To approve, pay day 22 Jun',
    'ok: Under plan, −6%',
  ]);
  // What is approved is not paid yet, or is paid outside the app.
  const words = [payroll(14, 'approved', 1), payroll(14, 'approved'), payroll(22, 'approved', 4)].map(
    (own) => cells({ payroll: own })[4],
  );
  expect(words).toEqual(['warn: Late, pay day 14 Jun', 'ok: Approved, pay day 14 Jun', 'ok: Approved, pay day 22 Jun']);
  // Nothing was expected on the second line, so it has no percentage of its own and is not the
  // worst line. It still counts in the sum: 13,000 spent of 10,000 expected is +30%.
  const evenly = budget({ actualCents: 10_000, expectedCents: 10_000 });
  expect(cells({ bankAt: atNoon(-1), budgets: [evenly, budget({ actualCents: 3000, expectedCents: 0 })] })[5]).toBe(
    'ok: Ahead of plan, +30%',
  );
  expect(cells({ budgets: [budget({ actualCents: 150 }), budget({ actualCents: 110 })] })[5]).toBe(
    'warn: Fuel +50%, over plan',
  );
});

test('the budget bars keep to the currency of most lines', () => {
  // Three of the four lines are in EUR, so the USD line is left out. Fuel adds up to 16,000 cents
  // of 12,000 expected, which is 160 and 33% over. Crew is 500 cents past what was expected but
  // has 9,000,000 for the year, and is not called over.
  const fuel = budget({ actualCents: 8_000, expectedCents: 6_000 });
  const crew = budget({ category: 'Crew', actualCents: 10_500, expectedCents: 10_000, annualCents: 9_000_000 });
  const bars = budgetBars([
    company({ budgets: [fuel, crew] }),
    company({ budgets: [fuel, budget({ currency: 'USD' })] }),
  ]);
  expect(bars.map(({ category, actual, over }) => [category, actual, over])).toEqual([
    ['Crew', 105, null],
    ['Fuel', 160, 33],
  ]);
  expect(budgetBars([])).toEqual([]);
});

test('a budget bar says what the budget says of its lines', () => {
  // Crew alone is 4.9% over, shown as 5. Together with spare it is 11,490 of 11,000 expected,
  // within the 20,000 of the year, and the bar no longer says over.
  const crew = budget({ state: 'over', actualCents: 10_490, expectedCents: 10_000, annualCents: 10_000 });
  const spare = budget({ state: 'on_track', actualCents: 1_000, expectedCents: 1_000, annualCents: 10_000 });
  // A month's pay is owed as soon as its payroll is approved.
  const pay = budget({ state: 'watch', actualCents: 1_315, expectedCents: 100, annualCents: 15_780 });
  const verdictOf = (...budgets: BudgetLineUse[]) => {
    const [bar] = budgetBars([company({ budgets })]);
    return [bar?.over, bar?.ahead];
  };
  expect(verdictOf(crew)).toEqual([5, 0]);
  expect(verdictOf(spare)).toEqual([null, 0]);
  expect(verdictOf(crew, spare)).toEqual([null, 0]);
  // 1,315 spent of 100 expected is 1215% ahead, though only a twelfth of the year's 15,780. The
  // next case has the same amounts and differs only in its state, which is enough to silence the
  // warning.
  expect(verdictOf(pay)).toEqual([null, 1215]);
  expect(verdictOf({ ...pay, state: 'on_track' })).toEqual([null, 0]);
});

test('in the first days of a year nothing is under plan', () => {
  // Nothing spent of 59 expected would read as −100% and under plan, but 59 out of 1200 for the
  // year is too little to judge by.
  const early = budget({ actualCents: 0, expectedCents: 59 });
  expect(cells({ budgets: [early], bankAt: atNoon(0) })[5]).toBe('ok: Set, too early to tell');
});

test('without a bank nobody knows whether a budget is under plan', () => {
  // 10 spent of 100 expected would look like far under plan, when in truth the spending has not
  // been read.
  const budgets = [budget({ actualCents: 10 })];
  expect(cells({ budgets })[5]).toBe('ghost: Set, no bank connected yet');
  expect(budgetBars([company({ budgets })])[0]).toMatchObject({ over: null, isUnread: true });
  // One company with a bank is enough for the shared bar to count as read.
  expect(budgetBars([company({ budgets }), company({ budgets, bankAt: atNoon(0) })])[0]).toMatchObject({
    isUnread: false,
  });
});

const renewal = (name: string, days: number) => ({ name, expiresOn: inDays(days) });
/**
 * No payroll and no VAT, so that only the events a test adds itself can appear on the timeline.
 */
const dated = { payroll: null, vat: null };

test('events too near to each other share a box', () => {
  // Given out of order. A ended 2 days ago and is held at day 0, B and C are 2 days apart and
  // share B's box as 'more: 1', D stands far enough away for its own, and E at 31 days does not
  // appear. The boxes alternate between up and down.
  const renewals = [renewal('D', 7), renewal('A', -2), renewal('B', 2), renewal('C', 4), renewal('E', 31)];
  const events = timelineEvents({ now: NOW, several: false, companies: [{ ...dated, label: 'One', renewals }] });
  expect(events).toEqual([
    { d: 0, company: null, title: 'A', when: 'ended 2 days ago', tone: 'warn', slot: 'up' },
    { d: 2, company: null, title: 'B', when: 'in 2 days', tone: 'warn', slot: 'dn', more: 1 },
    { d: 7, company: null, title: 'D', when: 'in 7 days', tone: 'warn', slot: 'up' },
  ]);
});

test('what several companies have in common is one event', () => {
  const one = { ...dated, renewals: [], payroll: payroll(25) };
  // Passed in twice, as the next due of company Two and in the list of invoices, yet it must give
  // a single event.
  const invoice = { company: 'Two', supplier: 'Yard', amount: 900, currency: 'EUR', dueDate: inDays(3) };
  const events = timelineEvents({
    now: NOW,
    several: true,
    companies: [
      { ...one, label: 'One' },
      { ...one, label: 'Two', waiting: 1, nextDue: invoice },
    ],
    invoices: [invoice],
  });
  // company is renamed because the builder of that name is already in scope. Payrolls of the same
  // day merge under a count of companies, while an event of one company keeps its name in
  // capitals.
  expect(events.map(({ company: who, title, when }) => [who, title, when])).toEqual([
    ['TWO', '1 owner decision', 'waiting'],
    ['TWO', 'Yard', '18 Jun · €900'],
    ['2 COMPANIES', 'June payroll · 4 crew', '25 Jun'],
  ]);
});
