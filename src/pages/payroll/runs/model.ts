/** The words and figures of a pay run's card. */
import type { ChipWords } from '#pages/kit/chip';
import type { Tone } from '#pages/kit/tone';
import { sumBy, unique } from '#shared/collections';
import { isDeductionKind, type PayItemKind } from '#shared/payroll/pay-items';
import { payForSameDays } from '#shared/payroll/people';
import { periodLabel } from '#shared/payroll/periods';
import type { FinalPay, PayItem, PayRun, Payslip, Settlement } from '#shared/payroll/records';
import { clip, joinPresent, joinWords, plural } from '#shared/text';
import { fmt, SLIP_STATUS } from '../panel/model';

/** A longer one would push its amount out of the chip. */
const ITEM_LABEL_LENGTH = 40;

export const ITEM_KIND_LABEL: Record<PayItemKind, string> = {
  bonus: 'Bonus',
  overtime: 'Overtime',
  commission: 'Commission',
  leave_payout: 'Unused leave payout',
  notice_pay: 'Pay in lieu of notice',
  severance: 'Severance',
  reimbursement: 'Expense reimbursement (not taxable)',
  advance: 'Salary advance (deducted)',
  recovery: 'Recovery / other deduction',
  adjustment: 'Adjustment',
};

interface RunFigure {
  label: string;
  value: string;
  large?: boolean;
  tone?: Tone;
}

export function runFigures({
  totals,
  payslips,
  blocked,
}: Pick<PayRun, 'totals' | 'payslips' | 'blocked'>): RunFigure[] {
  const currencies = Object.entries(totals);
  const sums = currencies.flatMap(([currency, { net, gross, employerCost }]) => {
    const named = (label: string) => joinPresent([label, currencies.length > 1 && currency]);
    return [
      { label: named('Net pay'), value: fmt(net, currency), large: true },
      { label: named('Gross'), value: fmt(gross) },
      { label: named('Employer cost'), value: fmt(employerCost) },
    ];
  });
  const count: RunFigure =
    blocked.length > 0
      ? { label: 'Payslips', value: `${payslips.length} + ${blocked.length} missing`, tone: 'warn' }
      : { label: 'Payslips', value: String(payslips.length) };
  return [...sums, count];
}

const LACKING =
  'No payslip could be made yet. One that is made after the approval is paid to the person directly, and no longer through a payroll company.';

/** Mostly, an earlier contract was not ended. */
function paidTwice(payslips: readonly Payslip[]): string[] {
  const words = payslips.flatMap((payslip) => {
    const same = payslips.filter((each) => each === payslip || payForSameDays(each, payslip));
    if (same.length < 2) return [];
    return `${same[0]?.employeeName} has ${same.length} payslips for the same days, from contracts that overlap.`;
  });
  return unique(words);
}

/** Tax bands and a payroll company's fixed sums are of a month, and count on each payslip as if it were all of that month's pay. */
function taxedApart(payslips: readonly Payslip[]): string[] {
  const taxed = payslips.filter(({ lines }) => lines.some(({ ref }) => ref));
  const byPerson = Map.groupBy(taxed, ({ employeeId, employeeName }) => employeeId ?? employeeName);
  return [...byPerson.values()].flatMap(([first, ...others]) => {
    if (!first || others.length === 0 || others.some((other) => payForSameDays(first, other))) return [];
    return `${first.employeeName} has ${others.length + 1} payslips, for contracts that follow each other. Taxes and fixed monthly sums are worked out on each alone, which can take too much or too little: put that right with an item.`;
  });
}

/** Two people may have typed one thing, each with a name of their own. */
function typedTwice({ employeeName, status, items }: Payslip): string[] {
  const alike = Map.groupBy(status === 'computed' ? items : [], ({ kind, amount }) => `${kind} ${amount}`);
  const repeated = [...alike.values()].filter(({ length }) => length > 1);
  return repeated.map((each) => `${employeeName} may have one item twice: ${joinWords(each.map(itemText))}.`);
}

/** What should be put right while the payslips still take items. */
function doubtsOf(run: PayRun) {
  const { payslips } = run;
  const twice = [...paidTwice(payslips), ...taxedApart(payslips), ...payslips.flatMap(typedTwice)];
  const notAdded = openFinalPay(run).flatMap(({ employeeName, suggestions }) => {
    const due = suggestions.filter(({ amount }) => amount > 0).map(({ label }) => label);
    return due.length > 0
      ? `Suggested for ${employeeName}, whose contract ends, and not added: ${joinWords(due)}.`
      : [];
  });
  return { twice, notAdded };
}

const FINAL = 'Nothing can be added or corrected afterwards.';

/**
 * Asked before a month is approved, since no payslip takes an item after that. It names who has no payslip yet, or several, or one
 * item twice, or a contract that ends, which a renewed one does too.
 */
export function approvalQuestion(run: PayRun) {
  const { period, blocked } = run;
  const { twice, notAdded } = doubtsOf(run);
  if (blocked.length + notAdded.length + twice.length === 0) return null;
  const names = joinWords(blocked.map(({ employeeName }) => employeeName));
  return {
    title: `Approve ${periodLabel(period)} ${names ? `without ${names}` : 'as it is'}?`,
    message: joinPresent([names && LACKING, ...twice, ...notAdded, notAdded.length > 0 && FINAL], ' '),
    confirmLabel: names ? 'Approve without them' : 'Approve as it is',
    danger: true,
  };
}

/** Asked while the month still takes items, which a payslip doesn't once it is issued. */
export function issueQuestion(run: PayRun, what: string, payslips: Payslip[]) {
  if (run.status === 'approved') return null;
  const finalPay = run.finalPay.filter(({ contractId }) => payslips.some((each) => each.contractId === contractId));
  const { twice, notAdded } = doubtsOf({ ...run, payslips, finalPay });
  if (notAdded.length + twice.length === 0) return null;
  return {
    title: `Issue ${what}?`,
    message: joinPresent([...twice, ...notAdded, FINAL], ' '),
    confirmLabel: 'Issue',
    danger: true,
  };
}

export function deductionsText({ lines }: Payslip): string {
  const withheld = sumBy(lines, ({ side, amount }) => (side === 'employee' ? amount : 0));
  return withheld === 0 ? '—' : `−${fmt(withheld)}`;
}

export function itemText({ label, kind, amount }: PayItem): string {
  return `${clip(label, ITEM_LABEL_LENGTH)} ${isDeductionKind(kind) ? '−' : '+'}${fmt(amount)}`;
}

type Issued = Payslip | Settlement;

const payeeOf = (issued: Issued) => ('net' in issued ? issued.employeeName : issued.providerName);
const sumOf = (issued: Issued) => ('net' in issued ? issued.net : issued.total);

/** Whether it counts as paid because somebody has said that nothing more is owed. */
export function isRestDropped(issued: Issued): boolean {
  const isCarried = 'net' in issued && issued.settlementId !== null;
  return issued.status === 'paid' && sumOf(issued) > 0 && !issued.transferId && !isCarried;
}

export function statusWords(issued: Issued): ChipWords {
  const words = SLIP_STATUS[issued.status];
  return isRestDropped(issued) ? { ...words, title: 'Somebody has said that nothing more is owed' } : words;
}

function restText(rest: number, sum: number, currency: string): string {
  const whole = fmt(sum, currency);
  if (rest === 0) return `Payments were made that look like the ${whole}.`;
  return rest < sum
    ? `${fmt(rest, currency)} of ${whole} has not been paid.`
    : `No payment is matched to the ${whole}.`;
}

export function restQuestion(issued: Issued, rest: number) {
  const paper = 'net' in issued ? 'payslip' : 'statement';
  return {
    title: `Nothing more is owed to ${payeeOf(issued)} for ${periodLabel(issued.period)}?`,
    message: `${restText(rest, sumOf(issued), issued.currency)} The ${paper} will count as paid: this sum is no longer offered for payment, and the budget no longer counts it. The ${paper} itself stays as it was issued.`,
    confirmLabel: 'Nothing more is owed',
  };
}

/** The final pay that still has something to suggest: a kind that is on the payslip already is not offered again. */
export function openFinalPay({ status, finalPay, payslips }: PayRun): (FinalPay & { payslip?: Payslip })[] {
  // The items of an approved run are frozen, and those of a payslip once it is issued.
  if (status === 'approved') return [];
  return finalPay.flatMap((entry) => {
    const payslip = payslips.find(({ contractId }) => contractId === entry.contractId);
    if (payslip && payslip.status !== 'computed') return [];
    const suggestions = entry.suggestions.filter(({ kind }) => !payslip?.items.some((item) => item.kind === kind));
    return suggestions.length > 0 ? [{ ...entry, suggestions, payslip }] : [];
  });
}

export function settlementNote({ employees, payroll, fees, lines, ref }: Settlement): string {
  const recovered = -sumBy(lines, ({ kind, amount }) => (kind === 'recovery' ? amount : 0));
  const sums = `payroll ${fmt(payroll)} + fees ${fmt(fees)}${recovered > 0 ? ` − recovered ${fmt(recovered)}` : ''}`;
  return joinPresent([plural(employees, 'employee'), sums, ref]);
}
