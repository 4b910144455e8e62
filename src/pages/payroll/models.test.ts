import { expect, test } from 'vitest';
import { contractStatus } from '#shared/payroll/people';
import type { Contract, PayRun, Payslip, RulePackInfo } from '#shared/payroll/records';
import { alsoPaid, confMark, type GateTerms, gateOf, leftOutText, savedText } from './contracts/model';
import { certificateState, certSummary } from './crew/words';
import { numberIn } from './panel/forms';
import { approvalQuestion, issueQuestion, runFigures } from './runs/model';

const TODAY = '2026-06-15';

test.for([
  ['2026-06-14', 'bad', 'Expired 1 day ago'],
  ['2026-06-15', 'warn', 'Expires today'],
  ['2026-09-13', 'warn', 'Expires in 90 days'],
  ['2026-09-14', 'ok', 'Valid'],
  ['next spring', 'neutral', 'No expiry on file'],
])('a certificate that expires %s is %s', ([expiry = '', tone, text]) => {
  expect(certificateState(expiry, TODAY)).toEqual({ tone, text });
});

test('a pending certificate only waits, a rejected one leaves its type missing, and a renewed one has not expired', () => {
  const chips = certSummary(
    [
      { type: 'medical', name: 'medical', status: 'confirmed', expiresOn: '2026-06-01' },
      { type: 'seamans_book', name: 'book', status: 'confirmed', expiresOn: '2026-06-01' },
      { type: 'seamans_book', name: 'book', status: 'confirmed', expiresOn: '2031-06-01' },
      { type: 'visa', name: 'visa', status: 'pending', expiresOn: '2028-01-01' },
      { type: 'passport', name: 'passport', status: 'rejected', expiresOn: '2028-01-01' },
    ],
    TODAY,
  );
  expect(chips.map(({ text }) => text)).toEqual(['1 expired', '1 valid', '1 to confirm', '3 not on file']);
  expect(chips.at(-1)?.title).toContain('Passport');
});

test('a confidence mark takes its tone before it is rounded', () => {
  expect([0.85, 0.849, 0.3, undefined].map(confMark)).toMatchObject([
    { text: '85%', tone: 'neutral' },
    { text: '85%', tone: 'warn' },
    { text: '30%', tone: 'bad' },
    null,
  ]);
});

test('only what is missing keeps a contract from being activated', () => {
  const pack = { title: 'Croatia', version: '2026-01', requiresVerification: false, verified: null } as RulePackInfo;
  const provider = { name: 'Crew Pay', iban: 'DE89' };
  const terms = {
    employeeName: 'Ana',
    monthlyAmount: 1,
    typedAmount: '1',
    startDate: TODAY,
    employeeIban: '',
    pack,
    provider,
  };
  const gate = (changes: Partial<GateTerms>) => {
    const { mayActivate, lines } = gateOf({ ...terms, ...changes });
    return [mayActivate, ...lines.map(({ text }) => text)];
  };
  expect(gate({})).toEqual([true, 'Ready — payslips compute with Croatia 2026-01, settled via Crew Pay.']);
  expect(gate({ employeeName: ' ', pack: undefined })).toEqual([false, 'To activate, fill in: full name, rule pack.']);
  const unread = 'To activate, fill in: monthly amount: write 3,100.00.';
  expect(gate({ monthlyAmount: 0, typedAmount: '3.100,00' })).toEqual([false, unread]);
  expect(gate({ pack: { ...pack, requiresVerification: true }, provider: undefined })).toEqual([
    true,
    expect.stringContaining('is unverified'),
    expect.stringContaining('No IBAN'),
  ]);
  const paidHere = { provider: undefined, employeeIban: 'HR12 1001 0051 8630 0016 0' };
  expect(gate(paidHere)).toEqual([true, 'Ready — payslips compute with Croatia 2026-01.']);
  const warned = ['HR12 1001 0051 8630 0061 0', '026 009 593'].map((employeeIban) =>
    gate({ ...paidHere, employeeIban }),
  );
  expect(warned).toEqual([
    [true, expect.stringContaining('mistyped')],
    [true, expect.stringContaining('not a valid IBAN')],
  ]);
});

test('a contract counts as active up to its last day', () => {
  const on = (today: string) => contractStatus({ status: 'active', endDate: '2026-06-14' }, today);
  expect([on('2026-06-14'), on('2026-06-15')]).toEqual(['active', 'ended']);
  expect(contractStatus({ status: 'draft', endDate: '2026-06-14' }, TODAY)).toBe('draft');
});

test('a contract that is renewed without an end to the old one is paid twice, which is said', () => {
  const old = { id: 1, employeeId: 7, employeeName: 'Ana', status: 'active', startDate: '2026-01-01', endDate: null };
  const other = (changes: object, ofOld: object = {}) => {
    const renewed = { id: 2, employeeId: 7, employeeName: 'Ana K.', startDate: '2026-06-01', endDate: '', ...changes };
    return alsoPaid([{ ...old, ...ofOld } as Contract], renewed.employeeId, renewed) !== undefined;
  };
  expect([other({}), other({}, { status: 'ended', endDate: '2026-06-01' })]).toEqual([true, true]);
  expect([other({ id: 1 }), other({ employeeId: 8 }), other({ endDate: '2025-12-31' })]).not.toContain(true);
  expect([other({}, { endDate: '2026-05-31' }), other({}, { status: 'draft' })]).not.toContain(true);
  expect(other({ employeeId: 8, employeeName: 'ana' })).toBe(true);

  const ask = (ref: string | undefined, ...days: [first: number, last: number][]) => {
    const payslips = days.map(([first, last], index) => ({
      ...{
        employeeId: 7,
        employeeName: ['Ana', 'Ana K.'][index],
        startDate: `2026-07-${first}`,
        endDate: `2026-07-${last}`,
      },
      ...{ period: '2026-07', daysWorked: last - first + 1, daysInPeriod: 30, items: [], lines: [{ ref }] },
    }));
    return approvalQuestion({ period: '2026-07', payslips, blocked: [], finalPay: [] } as unknown as PayRun);
  };
  expect(ask(undefined, [10, 15], [16, 31])).toBeNull();
  expect(ask('Income Tax Act', [10, 15], [16, 31])?.message).toMatch(/^Ana has 2 payslips, for contracts that follow/);
  const overlapping = 'Ana has 2 payslips for the same days, from contracts that overlap.';
  expect(ask('Income Tax Act', [10, 15], [15, 20])?.message).toBe(overlapping);
});

test('whoever changes a contract’s pay hears which months it changes, and which it no longer does', () => {
  const run = (period: string, ofRun: string, ofSlip: string) =>
    ({ period, status: ofRun, payslips: [{ contractId: 1, status: ofSlip }], blocked: [{ contractId: 2 }] }) as PayRun;
  const terms = { currency: 'EUR', allowances: [], deductions: [], startDate: '2026-01-01', endDate: null };
  const before = { ...terms, id: 1, status: 'active' as const, basis: 'gross' as const, monthlyAmount: 4500 };
  const raised = { ...before, monthlyAmount: 5000 };
  const ended = { ...before, status: 'ended' as const, endDate: '2026-06-28' };
  const told = (...runs: PayRun[]) => [raised, ended].map((saved) => savedText(before, saved, runs, TODAY));
  const isClosed = expect.stringContaining('its payslip of June 2026 is closed and keeps its figures');
  const open = ['Contract active — it joins the next pay run', 'Contract ended — final pay in the June 2026 run'];
  const approved = run('2026-06', 'approved', 'computed');
  expect(told(approved)).toEqual([isClosed, isClosed]);
  // The raise may as well be the next month's, as one that was put off until this month was approved.
  expect(told(approved)[0]).toContain('if the new terms hold for it too');
  expect(told(run('2026-07', 'draft', 'computed'), run('2026-06', 'draft', 'issued'))).toEqual([isClosed, isClosed]);
  // A raise from July, typed before May and June are approved, would be paid for them too.
  const follows = (months: string) => [
    expect.stringContaining(`the pay for ${months}, not approved yet, follows these terms`),
    open[1],
  ];
  expect(told(run('2026-05', 'approved', 'paid'))).toEqual(follows('June 2026'));
  expect(told(run('2026-04', 'approved', 'paid'))).toEqual(follows('May 2026 and June 2026'));
  const drafts = [run('2026-06', 'draft', 'computed'), run('2026-05', 'draft', 'computed')];
  expect(told(...drafts)).toEqual(follows('May 2026 and June 2026'));
  expect(savedText(before, { ...before, startDate: '2026-02-01' }, drafts, TODAY)).toBe(open[0]);
  expect(savedText(before, before, [approved], TODAY)).toBe(open[0]);
  expect(savedText(null, { ...before, startDate: '2026-09-01' }, [], TODAY)).toContain('joins the September 2026 run');
  expect(savedText(before, { ...before, endDate: '2026-04-30' }, [], TODAY)).toBe(
    'Contract saved — it ended on 30 Apr 2026',
  );
  expect(savedText(before, { ...before, endDate: '2026-06-28' }, [approved], TODAY)).toContain('a payment of its own');
  // Whoever joins once the month is approved would otherwise wait for the next, which pays none of their first days.
  const joined = { ...before, id: 2, startDate: '2026-06-20' };
  expect(savedText(null, joined, [approved], TODAY)).toContain('no payslip for June 2026 yet');
  expect(savedText(joined, joined, [approved], TODAY)).toBe(open[0]);
});

test('whoever ends a contract hears what was typed for the months after it', () => {
  const items = [{ label: 'Taxi', kind: 'reimbursement', amount: 260, period: '2026-07' }];
  const run = (period: string, ...contracts: number[]) =>
    ({
      period,
      payslips: contracts.map((contractId) => ({ contractId, period, items })),
      blocked: [],
    }) as unknown as PayRun;
  const before = [run('2026-07', 1, 2), run('2026-06', 1)];
  const told = (...runs: PayRun[]) => leftOutText({ id: 1, status: 'ended' }, before, runs);
  expect(told(run('2026-07', 2), run('2026-06', 1))).toContain('Taxi +260.00 (July 2026)');
  expect(told(...before)).toBeNull();
});

test('whoever approves a month hears who lacks a payslip or their final pay, or has an item twice', () => {
  const ask = (amount: number, blocked: PayRun['blocked'] = [], sums: number[] = []) => {
    const suggestions = [{ kind: 'leave_payout', label: 'Unused leave', amount, taxable: true, basis: '' }];
    const finalPay = [{ contractId: 1, employeeName: 'Ana', endDate: '2026-06-20', suggestions }];
    const items = sums.map((sum, index) => ({ kind: 'bonus', label: `Bonus ${index + 1}`, amount: sum }));
    const payslip = { contractId: 1, employeeName: 'Ana', status: 'computed', items, lines: [] as Payslip['lines'] };
    const payslips = [payslip as unknown as Payslip];
    return approvalQuestion({ period: '2026-06', status: 'draft', payslips, blocked, finalPay } as PayRun);
  };
  expect(ask(0)).toBeNull();
  expect(ask(100)?.message).toMatch(/^Suggested for Ana, whose contract ends, and not added: Unused leave\. Nothing/);
  expect(ask(0, [{ contractId: 2, employeeName: 'Bo', reason: '' }])?.title).toBe('Approve June 2026 without Bo?');
  expect(ask(0, [], [500, 600])).toBeNull();
  expect(ask(0, [], [500, 500])?.message).toBe('Ana may have one item twice: Bonus 1 +500.00 and Bonus 2 +500.00.');
});

test('whoever issues a payslip that could still take items hears what is due to its own person', () => {
  const payslips = ['Ana', 'Bo'].map((employeeName, contractId) => ({
    ...{ contractId, employeeId: contractId, employeeName, status: 'computed', items: [], lines: [] },
    ...{ period: '2026-06', startDate: '2026-01-01', endDate: null },
  })) as unknown as Payslip[];
  const suggestions = [{ kind: 'leave_payout', label: 'Unused leave', amount: 900 }];
  const finalPay = [{ contractId: 0, employeeName: 'Ana', suggestions }];
  const ask = (status: PayRun['status'], ...issued: number[]) =>
    issueQuestion(
      { period: '2026-06', status, payslips, blocked: [], finalPay } as unknown as PayRun,
      'it',
      payslips.filter(({ contractId }) => issued.includes(contractId)),
    );
  expect([ask('approved', 0, 1), ask('draft', 1)]).toEqual([null, null]);
  expect(ask('draft', 0, 1)?.message).toContain('Unused leave');
});

test('each currency of a run has its own figures', () => {
  const sums = { net: 1, gross: 2, employerCost: 3 };
  const figures = runFigures({ totals: { EUR: sums, USD: sums }, payslips: [], blocked: [] });
  expect(figures.filter(({ large }) => large)).toMatchObject([
    { label: 'Net pay · EUR', value: '€1.00' },
    { label: 'Net pay · USD', value: 'US$1.00' },
  ]);
});

test('a typed figure is read with either decimal mark, three thousand never as three, and a rate with all its decimals', () => {
  const typed = ['150,50', '3,000', '1 200.5', '0', '-20', '', '1.234,56', '3.000'];
  expect(typed.map((value) => numberIn({ value }))).toEqual([150.5, 3000, 1200.5, 0, -20, null, null, null]);
  const rates = ['23.625', '7,125', '0,125', 'x'];
  expect(rates.map((value) => numberIn({ value, dataset: { rate: '' } }))).toEqual([23.625, 7.125, 0.125, null]);
});
