/*
 * Checks the rules behind the Statements screens without drawing any of them: how days are worded,
 * which document is offered, when a draft may be signed, what the findings warn of, and how
 * exports choose their range. Small builders make the facts and records, and each test overrides
 * just the fields it is about. Most tests pass a fixed day as today, which keeps their dates
 * stable; the one about an unseen payment needs the real clock. The detail requests run against a
 * scripted bank that can fail, stop or run out of asks.
 */
import { expect, test } from 'vitest';
import type { IssuedDocument } from '#core/archive/statements';
import type { BankTransaction } from '#shared/bank-records';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { localDay } from '#shared/days';
import { statementTxn } from '#testing/fixtures/statements';
import type { DocumentKind } from './documents';
import { firstChoices, presets, refusalOf, resolveRange } from './export-window/model';
import { askDetails, type RunStep } from './issue/details';
import { statementRequest } from './issue/request';
import { doesWithoutIbans } from './missing-ibans';
import type { StatementBank, StatementFacts } from './records';
import { issuedByline, issuedTitle, readyNow } from './screen/model';
import { answerOf, newDraft, pickMonth, signing } from './steps/draft';
import { bankFindings, documentsFinding, emptyFinding, identityFindings, packFindings } from './steps/findings';
import { rangeWords } from './words';

/**
 * In the middle of June, so the last full month is May and the last full quarter is the first of
 * the year.
 */
const TODAY = '2026-06-15';
const ACCOUNT = { number: '40012345', name: 'Main', currency: 'EUR', balance: 900 };
const FIRST_QUARTER = { from: '2026-01-01', to: '2026-03-31' };

/**
 * Each given date becomes a stored day with one movement. No accounts and a null bankAt are the
 * defaults, so a test about the age of the data must pass a reading.
 */
function bank(id: number, name: string, days: string[], bankAt: string | null = null): StatementBank {
  return {
    mc: { id, label: name, bank_kind: 'tolvik' },
    name,
    days: days.map((date) => ({ date, count: 1 })),
    accounts: [],
    bankAt,
    paidSince: false,
  };
}

/**
 * The company has id 1, the same as the bank that the tests list first, as it is for a company
 * that is itself a client.
 */
function company(...banks: StatementBank[]): StatementFacts {
  return { companyId: 1, companyLabel: 'Aurelia', holder: { name: 'Aurelia Ltd' }, banks, mayIssue: true };
}

/**
 * The given fields are spread last and so override everything, including the days of the first
 * quarter that each record gets by default.
 */
function issued(fields: Partial<IssuedDocument>): IssuedDocument {
  const nothing = {
    label: null,
    issuedBy: null,
    savedTo: null,
    verifyUrl: null,
    holder: null,
    accounts: null,
    movements: null,
  };
  const flags = { fileThere: false, signed: true, onNetwork: false };
  const named = { hash: 'h', ref: 'R', issuedAt: '2026-04-02', format: 'pdf', files: [] };
  return { ...nothing, ...flags, ...named, ...FIRST_QUARTER, docType: 'bank', ...fields };
}

// From the narrowest case to the widest: a shared month and year are written once, a single day
// has no dash, and different years are both written out.
test.each([
  ['2026-10-03', '2026-10-19', '3 – 19 October 2026'],
  ['2026-10-03', '2026-10-03', '3 October 2026'],
  ['2026-09-03', '2026-10-19', '3 September – 19 October 2026'],
  ['2025-12-03', '2026-01-19', '3 December 2025 – 19 January 2026'],
])('the days %s to %s name what they share once', (from, to, words) => {
  expect(rangeWords({ from, to })).toBe(words);
});

// The rows stand on both sides of each limit. On 2 May the first quarter is 31 whole days past and
// still offered; on 3 May it gives way to April. On 12 May April is 11 whole days past, over its
// limit of 10, so nothing is offered. A cash book for April does not count as its statement,
// whereas a VAT statement for the quarter ends the pack and lets March through.
test.each([
  ['2026-04-01', [], 'Q1 2026 ended 1 day ago — make the close pack'],
  ['2026-05-02', [], 'Q1 2026 ended 32 days ago — make the close pack'],
  ['2026-05-03', [], 'April 2026 has closed — issue its statement'],
  ['2026-05-12', [], undefined],
  [
    '2026-05-03',
    [issued({ docType: 'cash_book', from: '2026-04-01', to: '2026-04-30' })],
    'April 2026 has closed — issue its statement',
  ],
  ['2026-04-01', [issued({ docType: 'vat' })], 'March 2026 has closed — issue its statement'],
  ['2026-01-02', [], 'Q4 2025 ended 2 days ago — make the close pack'],
])('what is ready on %s', (today, records, title) => {
  // One movement each in December, March and April, so that every period the table expects to be
  // offered has something in it.
  const rows = ['2025-12-05', '2026-03-10', '2026-04-10'].map((date) => ({ date, count: 1 }));
  expect(readyNow(rows, records, today)?.title).toBe(title);
});

test('an issued record without a label is named by its type and its period, if it has one', () => {
  expect(issuedTitle(issued({}))).toBe('Bank statement · 1 January 2026 – 31 March 2026');
  // The builder gives this record a from and a to as well, so the bare name shows that the kind
  // decides, not missing days.
  expect(issuedTitle(issued({ docType: 'account_card' }))).toBe('Account card');
  expect(issuedByline(issued({ files: ['a.pdf', 'a.XLSX', 'b.pdf'] }), TODAY)).toBe('2 Apr · PDF · Excel');
  // The year is written once the issuing day lies in another year than today.
  expect(issuedByline(issued({}), '2027-04-05')).toMatch(/^2 Apr 2026 · /);
});

test('a draft opens answered on its last question, and cannot be signed from an earlier one', () => {
  // The third bank has no stored days, which is why the combined statement names only the other
  // two and a finding says that it is left out.
  const facts = company(bank(1, 'Tolvik', ['2026-05-04']), bank(2, 'Wise', ['2026-05-05']), bank(3, 'Revolut', []));
  const draft = newDraft(facts, 'bank', 1, TODAY);
  expect([draft.steps[draft.at], draft.period.label]).toEqual(['Check', 'May 2026']);
  expect(answerOf(draft, 'Accounts')).toBe('One statement · Tolvik and Wise');
  expect(bankFindings(draft, TODAY).at(-1)?.sub).toContain('It is left out of the statement');
  expect(signing(draft).refusal).toBeUndefined();
  // Moves the same draft back to an earlier step. The refusal depends on where the draft stands,
  // even though its answers are unchanged.
  expect(signing({ ...draft, at: 2 }).refusal).toBe('Answer the questions on the left first');
  expect(signing({ ...draft, facts: { ...facts, mayIssue: false } }).refusal).toContain('Your role');
  expect(newDraft(facts, 'vat', 3, TODAY).period.label).toBe('2026 so far');

  for (const kind of ['cert', 'pack'] as const) {
    // "Account holder" is a general word and not a name, so neither a certificate nor a pack can
    // be signed with it.
    const nameless = newDraft({ ...facts, holder: { name: 'Account holder' } }, kind, 2, TODAY);
    expect(signing(nameless).refusal).toContain('legal name');
  }
  // A certificate speaks of one day, so its request starts today and is labelled "as of".
  const certificate = statementRequest(newDraft(facts, 'cert', 2, TODAY), { transactions: [] }, TODAY);
  expect(certificate).toMatchObject({ managedClientId: 2, from: TODAY, rangeLabel: 'as of 15 June 2026' });
});

// The first press holds a month and a later one closes the range, after which nothing is held.
// Pressing a month before the held one starts over from the pressed month. The current month ends
// today and not on its last day.
test.each([
  ['2026-05-01', '2026-03-01', { from: '2026-03-01', to: '2026-03-31', label: 'March 2026' }, '2026-03-01'],
  ['2026-03-01', '2026-05-01', { from: '2026-03-01', to: '2026-05-31', label: 'Mar – May 2026' }, null],
  ['2025-03-01', '2026-05-01', { from: '2025-03-01', to: '2026-05-31', label: 'Mar 2025 – May 2026' }, null],
  [null, '2026-06-01', { from: '2026-06-01', to: TODAY, label: 'June 2026' }, '2026-06-01'],
])('holding %s and pressing %s', (held, month, period, pickFrom) => {
  expect(pickMonth(held, month, TODAY)).toEqual({ period, pickFrom });
});

// With a movement in January and today in June the draft opens on the first quarter. Data read on
// 10 February can shorten it to that day, so there are two remedies. A reading before the quarter,
// or on its very last day, leaves one, because there is nothing to shorten. From 1 April the data
// covers the period and no remedy is given.
test('"Up to" is offered only for a day inside the period, and a failed check is no good news', () => {
  const remedies = (bankAt: string) =>
    bankFindings(newDraft(company(bank(1, 'Tolvik', ['2026-01-05'], bankAt)), 'bank', 1, TODAY), TODAY)[0]?.remedies;
  expect(remedies('2026-02-10')?.[1]).toMatchObject({ period: { to: '2026-02-10', label: 'Q1 2026 (to 10 Feb)' } });
  expect(remedies('2025-12-10')).toHaveLength(1);
  expect(remedies('2026-03-31')).toHaveLength(1);
  expect(remedies('2026-04-01')).toBeUndefined();
  // Null stands for a check that gave no count, and must not read as zero payments without a
  // document.
  expect(documentsFinding(null, 4).state).toBe('warn');
  // The first four findings are skipped, so that the comparison looks only at what follows them.
  const pack = (bankAt: string) =>
    packFindings(newDraft(company(bank(1, 'Tolvik', ['2026-01-05'], bankAt)), 'pack', 1, TODAY), TODAY).slice(4);
  expect(pack('2026-04-01').map(({ title }) => title)).toEqual(['The IBANs']);
  expect(pack('2026-03-30')[0]).toMatchObject({ state: 'warn', title: expect.stringContaining('last answered on') });
});

test('whoever signs reads first that a payment is not in the bank data yet', () => {
  // The reading below is stamped by the real clock, so the drafts must use the real day too; the
  // fixed one would not match it.
  const today = localDay();
  const paid = { ...bank(1, 'Tolvik', ['2026-01-05'], nowIso()), paidSince: true };
  // Builds a draft of the kind with the given end, runs the findings that belong to it, and tells
  // whether the warning is among them.
  const told = (kind: DocumentKind, to: string) => {
    const draft = newDraft(company({ ...paid, accounts: [ACCOUNT] }), kind, 1, today, {
      ...FIRST_QUARTER,
      label: '',
      to,
    });
    const findings = {
      bank: bankFindings,
      pack: packFindings,
      cert: identityFindings,
      card: identityFindings,
      // Present so that the table can be indexed by every kind; the cases below do not ask about
      // it.
      vat: () => [],
    };
    return findings[kind](draft, today).some(({ title }) => title === 'Tolvik was read before its last payment');
  };
  const pastEnd = FIRST_QUARTER.to;
  // A statement warns when its period reaches today, but not when it ended with the quarter. The
  // pack warns even then, and so does the certificate, while the account card does not.
  expect([told('bank', today), told('pack', pastEnd), told('cert', today)]).toEqual([true, true, true]);
  expect([told('bank', pastEnd), told('card', today)]).toEqual([false, false]);
});

test('a period without movements is said to have none, with the balances that its statement has', () => {
  const draft = newDraft(company(bank(1, 'Tolvik', [])), 'bank', 1, TODAY, { ...FIRST_QUARTER, label: 'Q1 2026' });
  expect(emptyFinding(draft, TODAY)).toMatchObject({ title: 'No movements in Q1 2026' });
  expect(emptyFinding(draft, TODAY)?.sub).toContain('balances at the end of the period');
  // The same draft with its end moved to today: the balances are then those of the day of issue,
  // not of the end of the period.
  expect(emptyFinding({ ...draft, period: { ...draft.period, to: TODAY } }, TODAY)?.sub).toContain('the day you issue');
});

// Six transfers each time. A stop during the third request still keeps that answer, so three
// remain. A 401 at the fifth ends the run with four, while the other error at the second skips
// just that transfer and leaves five. An allowance of four requests ends the run after four.
test.each([
  [{ stopDuring: 3 }, 3, 'Stopped after 3 of 6 transfer details'],
  [{ failAt: 5, error: 'HTTP 401' }, 4, 'Stopped after 4 of 6 transfer details — the bank signed you out'],
  [{ failAt: 2, error: 'code 14012' }, 5, 'Added the details of 5 of 6 transfers'],
  [{ left: 4 }, 4, 'Stopped after 4 of 6 transfer details'],
  [{}, 6, 'Added the details of 6 transfers'],
])(
  'asking for details: %o',
  async (script: { stopDuring?: number; failAt?: number; error?: string; left?: number }, kept, title) => {
    const steps: RunStep[] = [];
    let asks = 0;
    const ask = async (): Promise<BankTransaction> => {
      asks += 1;
      if (asks === script.failAt) throw new Error(script.error);
      // The amount and the missing partner differ from the stored rows on purpose: the merge must
      // take the added bank code without letting the answer overwrite what was already known.
      return statementTxn('told', 999, { bankSwift: 'NRTHGB2L', partnerName: null });
    };
    const rows = range(6).map((id) => statementTxn(String(id), -5, { partnerName: 'Marina' }));
    const isStopped = () => asks === script.stopDuring;
    // Counts down from the scripted allowance, or from 60, which six requests cannot use up.
    const asksLeft = async () => (script.left ?? 60) - asks;
    const report = (step: RunStep) => steps.push(step);
    const merged = await askDetails(rows, { bankName: 'Tolvik', ask, isStopped, asksLeft, report });
    expect([merged.size, steps.at(-1)?.title]).toEqual([kept, title]);
    expect([...merged.values()][0]).toMatchObject({ amount: -5, bankSwift: 'NRTHGB2L', partnerName: 'Marina' });
  },
);

// Today is 10 February here, passed apart from the choices. The current quarter stops at that day,
// while the year runs to its end. With no rows loaded, "all-loaded" shrinks to today, and an
// unknown preset gives the 30 days up to and including today.
test.each([
  ['last-q', '2025-10-01', '2025-12-31'],
  ['this-q', '2026-01-01', '2026-02-10'],
  ['this-year', '2026-01-01', '2026-12-31'],
  ['all-loaded', '2026-02-10', '2026-02-10'],
  ['q2-2025', '2025-04-01', '2025-06-30'],
  ['unknown', '2026-01-12', '2026-02-10'],
])('the export preset %s', (preset, from, to) => {
  expect(resolveRange({ ...firstChoices(TODAY), preset }, [], '2026-02-10')).toMatchObject({ from, to });
});

test('an export needs a sound range, and rows only where it lists them', () => {
  const choices = firstChoices(TODAY);
  const days = { ...FIRST_QUARTER, label: '' };
  // The refusals from here on follow the order of the checks: a missing end, a start after the
  // end, then no rows. The certificate passes with the same empty list, because it shows no
  // transactions.
  expect(refusalOf([], choices, { ...days, to: '' })).toBe('Pick a valid date range');
  expect(refusalOf([], choices, { ...days, from: TODAY })).toBe('Start date is after end date');
  expect(refusalOf([], choices, days)).toBe('No loaded transactions fall in this range');
  expect(refusalOf([], { ...choices, docType: 'account_certificate' }, days)).toBeNull();
  expect(presets(TODAY).map(({ key }) => key)).not.toContain('q4-2025');
});

test('nobody is asked about an account whose number is its IBAN', async () => {
  // The shared account has a plain number, so it is replaced here by one in the form of an IBAN.
  expect(await doesWithoutIbans([{ ...ACCOUNT, number: 'LT353250012345678901' }])).toBe(true);
});
