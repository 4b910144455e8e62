/*
 * Checks the sentences and figures of the owner's home by calling the functions that make them,
 * without drawing a page. Small builders make transactions and company facts with plain defaults,
 * and the tests override just the fields they are about. Time is passed in as a fixed moment,
 * mostly one Wednesday in June 2026, so the real date plays no part. The shared constants are
 * spread into new objects and never changed, so the tests do not depend on their order.
 */
import { expect, test } from 'vitest';
import type { HomeExtra, HomeTxn, OwnerCompanyFacts, VatGlance } from '#core/homes/records';
import { addDays } from '#shared/days';
import { fleetCompare } from './comparison';
import { cashAcross, cashAsOfWords } from './words/cash';
import { destinationWords, ownerLead } from './words/decide';
import { monthBefore, monthLetter } from './words/letter';
import { vatSentence } from './words/vat';
import { companySentence, inWords, sinceMonday, spendSentence } from './words/week';

/**
 * A date and time without a zone is read as local time, and noon keeps it on the named day
 * wherever the tests run.
 */
const at = (day: string) => new Date(`${day}T12:00`).getTime();
const WEDNESDAY = at('2026-06-17');

/**
 * A quarter with nothing to tell: the first row of the VAT table expects null for it unchanged.
 */
const VAT: VatGlance = {
  period: 'Q1 2026',
  from: '2026-01-01',
  to: '2026-03-31',
  toCheck: 0,
  prepared: false,
  kept: false,
  signed: false,
  returns: [],
  refunds: [],
};

/**
 * Amounts are positive and dir holds the direction. The default date is the Tuesday before
 * WEDNESDAY, inside its week.
 */
function txn(a: number, changes: Partial<HomeTxn> = {}): HomeTxn {
  return { d: '2026-06-16', a, c: 'EUR', dir: 'out', cat: 'Fuel & bunkering', p: null, ...changes };
}

/**
 * The id is the code of the label's first letter, so companies in one test need different
 * initials. The ledger starts early enough to cover the year before, unless a test changes that.
 */
function company(label: string, txns: HomeTxn[], changes: Partial<OwnerCompanyFacts> = {}): OwnerCompanyFacts {
  return {
    mcId: label.charCodeAt(0),
    label,
    cash: null,
    bankAt: null,
    ledgerFrom: '2024-01-01',
    txns,
    vat: VAT,
    bankWaits: [],
    budgetWaits: 0,
    ...changes,
  };
}

const receipt = (a: number, changes: Partial<HomeTxn> = {}) =>
  txn(a, { dir: 'in', cat: 'Charter & revenue', ...changes });

test('the week runs from Monday, and on a Monday from the one before', () => {
  // On Monday 15 June the window reaches back to the 8th and includes both Mondays. The year
  // before is shifted by 364 days, exactly 52 weeks, so it starts on a Monday too: 9 June 2025.
  expect(sinceMonday(at('2026-06-15'))).toEqual({
    label: 'Since last Monday',
    window: { from: '2026-06-08', to: '2026-06-15' },
    lastYear: { from: '2025-06-09', to: '2025-06-16' },
  });
  // Sunday still belongs to the week that began six days earlier.
  expect(sinceMonday(at('2026-06-21'))).toMatchObject({ label: 'Since Monday', window: { from: '2026-06-15' } });
});

test('a company’s week tells of the crew and of the two largest receipts', () => {
  const { window } = sinceMonday(WEDNESDAY);
  const sentence = (...txns: HomeTxn[]) => companySentence({ label: 'Aurelia', txns }, window);
  const crew = txn(900, { cat: 'Payroll & crew' });
  // Pay in two currencies is listed apart, with the larger number first and nothing converted.
  expect(sentence(crew, { ...crew, a: 1200, c: 'USD' })).toBe('Aurelia paid the crew (US$1,200 and €900).');
  // The 8,000 comes first though it was given second, and the 5,000 is dropped as the third. A
  // receipt without a payer is told by its amount alone.
  expect(sentence(receipt(6000, { p: 'Kestrel' }), receipt(8000), receipt(5000))).toBe(
    'Aurelia received €8,000 and €6,000 from Kestrel.',
  );
  // Funding without a named payer is said to come from the owner; the next case shows that a name
  // takes precedence.
  expect(sentence(receipt(8000), receipt(6000, { cat: 'Owner funding' }), crew)).toBe(
    'Aurelia paid the crew (€900) and received €8,000 and €6,000 from the owner.',
  );
  expect(sentence(receipt(20_000, { cat: 'Owner funding', p: 'Boreas' }))).toBe(
    'Aurelia received €20,000 from Boreas.',
  );
  // The first is too small to be told. The two of 9,000 are left out for what they are, a move
  // between own accounts and a currency exchange, since 8,000 was told above.
  expect(sentence(receipt(4999.99), receipt(9000, { own: true }), receipt(9000, { cat: 'FX' }))).toBeNull();
});

test('the largest spending stands beside the same weeks a year before, where the ledger reaches that far', () => {
  const week = sinceMonday(WEDNESDAY);
  // Going back 364 days from 16 June 2026 gives 17 June 2025, also a Tuesday and inside last
  // year's window.
  const before = (a: number) => txn(a, { d: addDays('2026-06-16', -364) });
  const sentence = (now: number, then: number) => spendSentence([company('Aurelia', [txn(now), before(then)])], week);
  const since = 'the same weeks last year.';
  // These four cases fix the border: 24 over and 25 under 1,000 are about the same, while 25 over
  // and 26 under read as 3%. Exactly 2.5% thus differs by direction, just as Math.round takes 2.5
  // to 3 but -2.5 to -2.
  expect(sentence(1024, 1000)).toBe(`Aurelia’s fuel & bunkering came to €1,024 — about the same as ${since}`);
  expect(sentence(975, 1000)).toMatch(/about the same/);
  expect(sentence(1025, 1000)).toMatch(`— 3% over ${since}`);
  expect(sentence(974, 1000)).toMatch(`— 3% under ${since}`);
  // This ledger begins after last year's weeks. The two are still summed, 500 + 300 = 800, but the
  // comparison is dropped, because the year before is known for one of them only.
  const young = company('Boreas', [txn(300)], { ledgerFrom: '2026-01-01' });
  expect(spendSentence([company('Aurelia', [txn(500), before(100)]), young], week)).toBe(
    'Fuel & bunkering across Aurelia and Boreas came to €800.',
  );
  // Here the ledger does reach back, so finding nothing means that there was none.
  expect(spendSentence([company('Aurelia', [txn(500)])], week)).toMatch(/— none in the same weeks last year\.$/);
  // Money going out under a revenue category is a refund, not spending, so 500 of fuel stays the
  // largest although 20,000 left the bank.
  const refundedAdvance = txn(20_000, { cat: 'Charter & revenue' });
  expect(spendSentence([company('Aurelia', [txn(500), refundedAdvance])], week)).toMatch(/^Aurelia’s fuel/);
});

test('three companies are told of, the busiest first, and a quiet week says so', () => {
  const crewOf = (label: string, amount: number) => company(label, [txn(amount, { cat: 'Payroll & crew' })]);
  // Of four companies the smallest, A with 10, is left out. Taking the first character of each
  // sentence is enough, as the labels are single letters.
  const told = inWords([crewOf('A', 10), crewOf('B', 40), crewOf('C', 30), crewOf('D', 20)], WEDNESDAY);
  expect(told.map(([first]) => first)).toEqual(['B', 'C', 'D']);
  // Told on Monday 15 June, so the window is 8 to 15 June and the words say "last Monday".
  const quiet = (...txns: HomeTxn[]) => inWords([company('A', txns)], at('2026-06-15'));
  expect(quiet(txn(9000, { own: true }))).toEqual(['Nothing moved in your companies’ banks since last Monday.']);
  expect(quiet(txn(10, { cat: 'Other', d: '2026-06-12' }), receipt(20, { d: '2026-06-12' }))).toEqual([
    '1 payment went out and 1 came in since last Monday — none of them large.',
  ]);
  const uncategorised = { cat: null, d: '2026-06-12' };
  // A payment without a category cannot be told under one, so a large one is named by its amount
  // and payee instead.
  expect(quiet(txn(10, uncategorised), txn(92_000, { ...uncategorised, p: 'Yard' }))).toEqual([
    '2 payments went out and 0 came in since last Monday — the largest was €92,000 to Yard.',
  ]);
  // A null ledger start means never read, which must not be told as a quiet week.
  const unread = company('A', [], { ledgerFrom: null });
  expect(inWords([unread], WEDNESDAY)).toEqual(['No bank of your companies has been read yet.']);
  // While a company arrives, silence from the others proves nothing, so the answer is that it is
  // not known yet. As soon as one has something to tell, that is told.
  const arriving = company('Boreas', [], { isArriving: true });
  expect(inWords([company('A', []), arriving], WEDNESDAY)).toEqual([expect.stringContaining('is not known yet')]);
  expect(inWords([crewOf('A', 10), arriving], WEDNESDAY)[0]).toMatch(/^A paid the crew/);
});

test.for<[words: string | null, vat: Partial<VatGlance>]>([
  [null, {}],
  [null, { to: '2026-06-17', kept: true }],
  ['The Q1 VAT run is kept and signed — nothing to pay or claim.', { kept: true, signed: true }],
  ['The Q1 VAT run has 1 document to check before it is ready.', { toCheck: 1 }],
  [
    'The Q1 VAT return is ready: €120.50 to pay in Malta, €30.00 to get back from France (filed monthly), €75 to claim back from Italy and Spain.',
    {
      returns: [
        { country: 'MT', currency: 'EUR', netDue: 120.5 },
        { country: 'FR', currency: 'EUR', netDue: -30, otherFiling: 'monthly' },
      ],
      refunds: [
        { country: 'IT', currency: 'EUR', vat: 50 },
        { country: 'ES', currency: 'EUR', vat: 25 },
      ],
    },
  ],
])('the VAT of a quarter: %s', ([words, vat]) => {
  // test.for passes a row as one argument, so it is taken apart here.
  expect(vatSentence(null, { ...VAT, ...vat }, '2026-06-17')).toBe(words);
});

test('the money across the companies says which bank was read longest ago', () => {
  // The extra dollar gives every company a second currency, which shows that the totals stay
  // separate.
  const read = (label: string, eur: number, asOf: string | null) =>
    company(label, [], { cash: { byCurrency: { EUR: eur, USD: 1 }, asOf } });
  const fresh = read('Aurelia', 100, new Date(WEDNESDAY).toISOString());
  expect(cashAsOfWords(cashAcross([fresh], WEDNESDAY), WEDNESDAY)).toBe('each bank as last read today');
  const old = read('Boreas', -900, new Date(at('2026-06-16')).toISOString());
  const arriving = company('Draco', [], { isArriving: true });
  // Euros add up to 100 - 900 = -800 and dollars to 1 + 1 = 2. Only the bank read yesterday counts
  // as stale; companies without a balance carry words but are not counted.
  const across = cashAcross([company('Cetus', []), fresh, old, arriving], WEDNESDAY);
  expect(across).toMatchObject({ totals: { EUR: -800, USD: 2 }, staleCount: 1 });
  // Lines go by size without the sign, so -900 stands before 100, and those without an amount come
  // last.
  expect(across.lines.map(({ label, amount, stale }) => [label, amount, stale])).toEqual([
    ['Boreas', -900, 'bank read yesterday'],
    ['Aurelia', 100, null],
    ['Cetus', null, 'no bank copy yet'],
    ['Draco', null, 'still arriving'],
  ]);
  // A balance without a time of reading counts as older than one with a known date.
  expect(cashAsOfWords(cashAcross([fresh, old, read('Draco', 5, null)], WEDNESDAY), WEDNESDAY)).toBe(
    'each bank as last read — the oldest, Draco, at an unknown time',
  );
});

test('the lead and the line under a payment say what an owner asks first', () => {
  expect(ownerLead(0, [])).toBe('Nothing waits for you. Everything else is in order.');
  const none = { approvals: 0, toPay: 0, budgets: 0 };
  expect(ownerLead(0, [], { ...none, approvals: 1 })).toBe('One decision waits in Approvals.');
  expect(ownerLead(0, [], { ...none, toPay: 2 })).toBe('Two bills wait in To Pay.');
  expect(ownerLead(0, [], { ...none, toPay: 1, toPayOf: 'Cetus' })).toBe('One bill waits in Cetus’s To Pay.');
  expect(ownerLead(0, [], { ...none, budgets: 1, budgetsOf: 'Cetus' })).toBe('One budget waits in Cetus’s Budget.');
  // Small counts are written as words and 17 in digits. One unread bank is named, while two are
  // only counted, as the last case shows.
  expect(ownerLead(2, ['Aurelia'], { ...none, approvals: 17 })).toBe(
    'Two payments wait for you. 17 decisions wait in Approvals. Aurelia’s bank was not read today.',
  );
  expect(ownerLead(1, ['Boreas'])).toBe('One payment waits for you. Boreas’s bank was not read today.');
  expect(ownerLead(3, ['A', 'B'])).toBe('Three payments wait for you. Two banks were not read today.');
});

test('the owner reads where the money goes, and the history of that account only', () => {
  // The same IBAN stands in the facts and in the first payment, so the history in the facts
  // belongs to the account being paid.
  const IBAN = 'MT84 MALT 0110 0001 2345 MTLC AST0 01S';
  const facts = {
    invoiceNumber: 'F-12',
    invoiceChecked: false,
    budget: { category: 'Fuel & bunkering', used: 1.064 },
    iban: IBAN,
    ibanSeen: 1,
  };
  const asked = { beneficiaryName: 'Zammit', beneficiaryIban: IBAN, toAccount: null, reference: null } as const;
  const bill = 'Invoice F-12 read · not checked yet · over the fuel & bunkering budget (106% used)';
  // The known IBAN is shortened inside the history and account stays null, so it is not shown
  // twice. A budget use of 1.064 reads as 106%.
  expect(destinationWords({ ...asked, paymentType: 'sepa' }, facts)).toEqual({
    payee: 'Zammit',
    account: null,
    known: `${bill} · IBAN MT84 MALT … 001S paid once before`,
  });
  // The history is about another IBAN, so it is left out and the new one is given in full.
  const elsewhere = { ...asked, paymentType: 'sepa', beneficiaryIban: 'DE89370400440532013000' } as const;
  expect(destinationWords(elsewhere, facts)).toMatchObject({ account: 'DE89 3704 0044 0532 0130 00', known: bill });
  // A transfer inside the bank goes by its account number, even though the beneficiary's IBAN
  // still matches the facts.
  expect(destinationWords({ ...asked, paymentType: 'internal', toAccount: '77' }, facts)).toEqual({
    payee: 'Transfer within the bank',
    account: 'Account 77',
    known: bill,
  });
  expect(destinationWords({ ...asked, paymentType: 'sepa' }, undefined).known).toBe('');
});

test('the letter sums up the month before', () => {
  const may = (entry: HomeTxn): HomeTxn => ({ ...entry, d: '2026-05-20' });
  // Paid out is 500 + 700 + 90 + 2,000 = 3,290. The split payment adds 60 to fuel (560) and 30 to
  // berthing (730). One complete and one missing document make "1 of 2"; the other payments do not
  // count there. The last entry falls in June and is ignored.
  const txns = [
    may(txn(500, { doc: 'complete' })),
    may(txn(700, { cat: 'Berthing & port', doc: 'missing' })),
    may(
      txn(90, {
        parts: [
          { category: 'Fuel & bunkering', amount: 60 },
          { category: 'Berthing & port', amount: 30 },
        ],
      }),
    ),
    may(txn(2000, { cat: 'Payroll & crew', doc: 'not_required' })),
    may(receipt(9000, { p: 'Kestrel' })),
    txn(1),
  ];
  // One ledger starts after May. The other bank was last read on 21 May, so the rest of its month
  // is missing and the letter must say so.
  const later = company('Boreas', [], { ledgerFrom: '2026-06-02', bankAt: new Date(at('2026-06-01')).toISOString() });
  const unread = company('Cetus', [may(txn(50))], { bankAt: new Date(at('2026-05-21')).toISOString() });
  const companies = [company('Aurelia', txns), later, unread];
  const letter = monthLetter(companies, monthBefore(WEDNESDAY), 'Helena Voss', WEDNESDAY);
  expect(letter).toMatchObject({ title: 'May 2026', dateLine: '17 June 2026', salutation: 'Dear Helena,' });
  expect(letter.paragraphs).toEqual([
    'In May, Aurelia received €9,000 and paid out €3,290. The crew cost €2,000. The largest costs were berthing & port (€730) and fuel & bunkering (€560). The largest receipt was €9,000 from Kestrel. 1 of 2 payments that need a document have one.',
    'Boreas: no bank movements are stored for May — its ledger starts later.',
    expect.stringMatching(/ What moved after 21 May 2026 is missing, as the bank was last read then\.$/),
  ]);
  // Gives 92,000 without a category, 126,000 back to charterers and 160,000 of owner funding. They
  // are told apart from the costs, largest first, and do not push fuel and berthing out of the
  // largest costs.
  const others = ([null, 'Charter & revenue', 'Owner funding'] as const).map((cat, index) =>
    may(txn(92_000 + index * 34_000, { cat })),
  );
  expect(
    monthLetter([company('Aurelia', [...others, ...txns])], monthBefore(WEDNESDAY), null, WEDNESDAY).paragraphs,
  ).toEqual([
    expect.stringContaining(
      'fuel & bunkering (€560). Another €160,000 was owner funding, €126,000 went back to charterers and €92,000 is in no particular category.',
    ),
  ]);
  // Without a name or a company the letter still has a salutation and one paragraph.
  expect(monthLetter([], monthBefore(WEDNESDAY), null, WEDNESDAY)).toMatchObject({
    salutation: 'Dear owner,',
    paragraphs: ['No company here has bank movements stored for May.'],
  });
});

test('balances are compared by day, in one currency at a time', () => {
  const days = ['2026-06-15', '2026-06-16', '2026-06-17'];
  // Each company brings its own days, and its cash is the last balance per currency, 0 where that
  // is null. The cast is needed because only the series is filled in.
  const withSeries = (label: string, own: string[], balance: Record<string, (number | null)[]>) => {
    const series = { days: own, balance, flowDays: [], flow: {}, historyFrom: null };
    const byCurrency = Object.fromEntries(Object.keys(balance).map((code) => [code, balance[code]?.at(-1) ?? 0]));
    return company(label, [], {
      cash: { byCurrency, asOf: null },
      extra: { series } as Partial<HomeExtra> as HomeExtra,
    });
  };
  const companies = [
    withSeries('Boreas', days.slice(1), { USD: [7, 8] }),
    withSeries('Aurelia', days, { USD: [1, 2, 3], EUR: [null, 5, 6], GBP: [null, null, null] }),
    company('Cetus', []),
  ];
  // EUR leads with a total of 6 against 11 in USD, because the main currency goes before size. GBP
  // has nothing but nulls and is not offered.
  expect(fleetCompare(companies, null)).toMatchObject({ currencies: ['EUR', 'USD'], ccy: 'EUR', days });
  expect(fleetCompare(companies, 'GBP')?.ccy).toBe('EUR');
  const rows = fleetCompare(companies, 'USD')?.rows;
  // The company that starts a day later gets null for the 15th instead of having its line moved,
  // and the one without a series keeps its row.
  expect(rows?.map(({ label, values, today, hasBalance }) => [label, values, today, hasBalance])).toEqual([
    ['Aurelia', [1, 2, 3], 3, true],
    ['Boreas', [null, 7, 8], 8, true],
    ['Cetus', null, null, false],
  ]);
  // Without a single series there are no days to draw, so the whole comparison is null and not an
  // empty one.
  expect(fleetCompare([company('Cetus', [])], null)).toBeNull();
});
