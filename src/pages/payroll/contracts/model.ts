/** What the contract form says of a reading, and of the terms as they stand. */
import type { ChipWords } from '#pages/kit/chip';
import { dayWord } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { addMonths, monthOf, startOfMonth } from '#shared/days';
import { compactIban, isMistypedIban, MISTYPED_IBAN, normalizeIban } from '#shared/iban';
import { areForSameDays } from '#shared/payroll/people';
import { periodLabel } from '#shared/payroll/periods';
import type { Contract, Employee, PayRun, Provider, RulePackInfo } from '#shared/payroll/records';
import { isOneSupplier } from '#shared/supplier-names';
import { joinPresent, joinWords } from '#shared/text';
import { refusalOfAmount } from '#shared/typed-amount';
import { isUnverified } from '../panel/model';
import { itemText } from '../runs/model';

const SURE = 0.85;
const DOUBTFUL = 0.5;

function percent(confidence: number): string {
  return `${Math.round(confidence * 100)}%`;
}

export function confMark(confidence: number | undefined): ChipWords | null {
  if (confidence === undefined) return null;
  const text = percent(confidence);
  if (confidence >= SURE) return { text, tone: 'neutral', title: 'Reader confidence' };
  const title = 'Reader confidence — check this field against the contract';
  return { text, tone: confidence >= DOUBTFUL ? 'warn' : 'bad', title };
}

export function overallMark(confidence: number): ChipWords {
  return { text: `Reader confidence ${percent(confidence)}`, tone: confidence >= SURE ? 'ok' : 'warn' };
}

export function employeeChoice({ fullName, iban }: Employee): string {
  return joinPresent([fullName, iban && `${iban.slice(0, 8)}…`]);
}

/** The payroll company that a contract names as the employer. */
export function providerNamed(providers: readonly Provider[], employer = ''): Provider | undefined {
  return providers.find(({ name }) => isOneSupplier(name, employer));
}

type Term = Pick<Contract, 'startDate' | 'endDate'>;

/**
 * Another contract of the employee for some of the same days. A renewed one that nobody has ended would be paid as well, also
 * where it stands under another profile.
 */
export function alsoPaid(
  contracts: readonly Contract[],
  employeeId: number,
  term: Term & { id?: number; employeeName: string },
) {
  const isOther = ({ id, status }: Contract) => id !== term.id && status !== 'draft';
  return contracts.find((each) => isOther(each) && areForSameDays(each, { ...term, employeeId }));
}

/** Who is paid to the account of a contract that bears another name, and their contract for some of the same days. */
export interface Sharing {
  employee: Employee;
  other?: Term;
}

/** Couples share an account, and one person may go by several names. */
export function samePersonQuestion(employeeName: string, { employee: { fullName }, other }: Sharing) {
  const contract = other && `Their contract from ${dayWord(other.startDate)} covers some of the same days`;
  return {
    title: `Are ${fullName} and ${employeeName.trim()} one person?`,
    message: joinPresent(
      [
        `${fullName} is paid to this account, too.`,
        contract && `${contract}, so if this is the same person, end it: both would be paid.`,
      ],
      ' ',
    ),
    answers: [
      { value: 'two', label: 'Two people' },
      { value: 'one', label: 'One person' },
    ] as const,
  };
}

export interface GateTerms {
  employeeName: string;
  monthlyAmount: number;
  typedAmount: string;
  startDate: string;
  employeeIban: string;
  pack: RulePackInfo | undefined;
  provider: Pick<Provider, 'name' | 'iban'> | undefined;
  other?: Term;
}

export interface GateLine {
  tone: Tone;
  text: string;
  /** The line comes with the way to the rule packs. */
  leadsToPacks?: boolean;
}

/** Only a guide: the checks that bind are the core's. */
export function gateOf(terms: GateTerms): { lines: GateLine[]; mayActivate: boolean } {
  const { pack, provider, other } = terms;
  const missing = joinPresent(
    [
      !terms.employeeName.trim() && 'full name',
      terms.monthlyAmount <= 0 && refusalOfAmount('monthly amount', terms.typedAmount),
      !terms.startDate && 'start date',
      !pack && 'rule pack',
    ],
    ', ',
  );
  const lines: GateLine[] = [];
  if (missing) lines.push({ tone: 'bad', text: `To activate, fill in: ${missing}.` });
  if (pack && isUnverified(pack)) {
    const text = `“${pack.title}” is unverified — the pay run will block this contract until a named person records its rates.`;
    lines.push({ tone: 'bad', text, leadsToPacks: true });
  }
  if (isMistypedIban(compactIban(terms.employeeIban))) {
    lines.push({ tone: 'bad', text: MISTYPED_IBAN });
  } else if (!provider && !normalizeIban(terms.employeeIban)) {
    const why = terms.employeeIban.trim() ? 'This is not a valid IBAN' : 'No IBAN';
    lines.push({ tone: 'warn', text: `${why} — payslips can be issued, but Pay cannot draft the transfer.` });
  }
  if (provider && !provider.iban) {
    const text = `${provider.name} has no IBAN — the consolidated settlement cannot be paid until it is added.`;
    lines.push({ tone: 'warn', text });
  }
  if (other) {
    const text = `Their contract from ${dayWord(other.startDate)} covers some of the same days — unless it ends before this one begins, both are paid.`;
    lines.push({ tone: 'warn', text });
  }
  if (pack && lines.length === 0) {
    const via = provider ? `, settled via ${provider.name}` : '';
    lines.push({ tone: 'ok', text: `Ready — payslips compute with ${pack.title} ${pack.version}${via}.` });
  }
  return { lines, mayActivate: !missing };
}

type PaidTerms = Pick<Contract, 'id' | 'status' | (typeof PAY_TERMS)[number]>;

/** They hold for every month that is not approved, whenever they were agreed. */
const AMOUNT_TERMS = ['monthlyAmount', 'currency', 'basis', 'allowances', 'deductions'] as const;

/** From which a payslip's figures follow. */
const PAY_TERMS = [...AMOUNT_TERMS, 'startDate', 'endDate'] as const;

function endOf({ status, endDate }: PaidTerms): string | null {
  return status === 'ended' ? endDate : null;
}

function isChanged(before: PaidTerms | null, saved: PaidTerms, terms: readonly (typeof PAY_TERMS)[number][]): boolean {
  return terms.some((term) => JSON.stringify(before?.[term]) !== JSON.stringify(saved[term]));
}

/** An approved run and an issued payslip keep their figures. */
function closedPayText(before: PaidTerms | null, saved: PaidTerms, runs: readonly PayRun[], month: string) {
  const { id, endDate } = saved;
  const closed = runs.find((run) =>
    run.payslips.some((slip) => slip.contractId === id && (run.status === 'approved' || slip.status !== 'computed')),
  );
  if (!closed || closed.period < month || !isChanged(before, saved, PAY_TERMS)) return null;
  const keeps = `its payslip of ${periodLabel(closed.period)} is closed and keeps its figures`;
  if (endOf(saved) !== null) {
    return `Contract ended, but ${keeps} — settle unused leave and days not worked by a payment of their own`;
  }
  const isLast = endDate !== null && monthOf(endDate) <= closed.period;
  const remedy = isLast
    ? 'settle what differs by a payment of its own'
    : 'if the new terms hold for it too, add what differs to the next payslip as an item';
  return `Contract saved, but ${keeps} — ${remedy}`;
}

/** An approved month takes nobody in by itself, nor does a payroll company once its settlement is issued. */
function lackingPayText(before: PaidTerms | null, saved: PaidTerms, runs: readonly PayRun[]) {
  const lacking = runs.find((run) => run.blocked.some(({ contractId }) => contractId === saved.id));
  const isNews = before?.status !== saved.status || before.startDate !== saved.startDate;
  if (!lacking || !isNews) return null;
  const what = endOf(saved) === null ? 'Contract active' : 'Contract ended';
  return `${what}, but it has no payslip for ${periodLabel(lacking.period)} yet — see Pay runs`;
}

/** The newest first. A run is mostly made at the month's end, so this month has none yet. */
function monthsWithoutRun([last]: readonly PayRun[], today: string): string[] {
  const first = last ? addMonths(startOfMonth(last.period), 1) : startOfMonth(today);
  const months: string[] = [];
  for (let day = startOfMonth(today); day >= first; day = addMonths(day, -1)) months.push(monthOf(day));
  return months;
}

/** A payslip that is still a draft, or to come, is computed with the new terms, whenever they were agreed. */
function changedPayText(before: PaidTerms | null, saved: PaidTerms, runs: readonly PayRun[], today: string) {
  if (before?.status !== 'active' || !isChanged(before, saved, AMOUNT_TERMS)) return null;
  const drafts = runs.filter((run) =>
    run.payslips.some((slip) => slip.contractId === saved.id && run.status === 'draft' && slip.status === 'computed'),
  );
  const toCome = monthsWithoutRun(runs, today).filter((month) => month >= monthOf(saved.startDate));
  const open = [...toCome, ...drafts.map(({ period }) => period)];
  if (open.length === 0) return null;
  const months = joinWords(open.map(periodLabel).reverse());
  return `Contract saved — the pay for ${months}, not approved yet, follows these terms. If they begin later, put the old ones back and approve that pay first, or end this contract and add one from that day`;
}

/** What a saved contract changes in the crew's pay. Nothing else says so. */
export function savedText(before: PaidTerms | null, saved: PaidTerms, runs: readonly PayRun[], today: string): string {
  const { startDate, endDate } = saved;
  if (saved.status === 'draft') return 'Contract saved as draft';
  const end = endOf(saved);
  const month = monthOf(end ?? today);
  const exception = closedPayText(before, saved, runs, month) ?? lackingPayText(before, saved, runs);
  if (exception) return exception;
  if (end !== null) return `Contract ended — final pay in the ${periodLabel(month)} run`;
  if (endDate && monthOf(endDate) < month) return `Contract saved — it ended on ${dayWord(endDate)}`;
  const begins = monthOf(startDate);
  return (
    changedPayText(before, saved, runs, today) ??
    `Contract active — it joins the ${begins > month ? periodLabel(begins) : 'next pay'} run`
  );
}

/** What was typed for a month that the contract no longer covers is neither paid nor taken off. */
export function leftOutText(
  { id, status }: Pick<Contract, 'id' | 'status'>,
  before: readonly PayRun[],
  runs: readonly PayRun[],
): string | null {
  const covers = ({ payslips, blocked }: PayRun) =>
    [...payslips, ...blocked].some(({ contractId }) => contractId === id);
  const covered = runs.filter(covers).map(({ period }) => period);
  const items = before
    .flatMap(({ payslips }) => payslips)
    .filter(({ contractId, period }) => contractId === id && !covered.includes(period))
    .flatMap((payslip) => payslip.items.map((item) => `${itemText(item)} (${periodLabel(item.period)})`));
  if (status === 'draft' || items.length === 0) return null;
  return `No payslip has ${joinWords(items)} any more — add it to another one, or settle it apart`;
}
