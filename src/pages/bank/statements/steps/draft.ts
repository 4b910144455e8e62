/** The document being made: the answers so far, and what follows from them. */

import type { AccountHolder } from '#core/statements/records';
import type { StoredDay } from '#shared/bank-records';
import { dayParts, endOfMonth, monthOf } from '#shared/days';
import { isHolderName } from '#shared/holder-name';
import { joinPresent, joinWords } from '#shared/text';
import { isOneOf } from '#shared/values';
import { shortMonthName } from '#shared/written-days';
import { counted } from '#shared/written-money';
import { DOCUMENTS, type DocumentKind, hasPeriod, listsMovements } from '../documents';
import { hasSameDays, monthPeriod, movementsOn, type Period, rowsIn, suggestions } from '../periods';
import type { Desk, StatementBank, StatementFacts } from '../records';
import { isDetailBank } from '../transfer-details';
import { movements, periodWords } from '../words';

export type Step = 'Document' | 'Accounts' | 'Bank' | 'Period' | 'Check' | 'What goes in' | 'What it says' | 'Issue';

export type ExtraFormat = 'xlsx' | 'csv';

export interface Draft {
  readonly facts: StatementFacts;
  readonly kind: DocumentKind;
  readonly steps: readonly Step[];
  /** The index of the open step. */
  at: number;
  scope: 'company' | 'bank';
  bankId: number;
  period: Period;
  /** The year whose months are shown. */
  pickYear: number;
  /** The first day of the month that is held as the start of a range. */
  pickFrom: string | null;
  exactDays: boolean;
  also: Set<ExtraFormat>;
  /** Whether the bank is to be asked for the details of each transfer. */
  details: boolean;
  /** Of how many transfers it could tell more, once they were counted for a bank and period. */
  askable: (Pick<Period, 'from' | 'to'> & Askable & { bankId: number }) | null;
}

export interface Askable {
  count: number;
  /** About how many of them it may be asked now. */
  now: number;
}

/** A draft on screen. */
export interface Flow {
  desk: Desk;
  draft: Draft;
  /** Takes new answers and draws the flow again. */
  change(answers?: Partial<Draft>): void;
  paintSummary(): void;
}

export const STEP_HINTS: Partial<Record<Step, string>> = {
  Accounts: 'Which accounts it covers',
  Bank: 'Which bank',
  Period: 'Suggested: the last full quarter',
  Check: 'Tolvik checks the data before you sign',
  'What goes in': 'The four parts of the pack',
  'What it says': 'The holder and the accounts it names',
  Issue: 'Sign · save · keep the record',
};

type Coverage = Pick<Draft, 'facts' | 'scope' | 'bankId'>;

function stepsOf(kind: DocumentKind, hasSeveralBanks: boolean): Step[] {
  const bank: Step[] = hasSeveralBanks ? ['Bank'] : [];
  const questions: Record<DocumentKind, Step[]> = {
    bank: ['Accounts', 'Period', 'Check'],
    pack: [...bank, 'Period', 'What goes in'],
    vat: ['Period', 'Check'],
    cert: [...bank, 'What it says'],
    card: [...bank, 'What it says'],
  };
  return ['Document', ...questions[kind], 'Issue'];
}

/** Every question has its usual answer, and the last step before the issue is open. */
export function newDraft(
  facts: StatementFacts,
  kind: DocumentKind,
  bankId: number,
  today: string,
  given?: Period,
): Draft {
  const hasSeveralBanks = facts.banks.length > 1;
  const coverage: Coverage = { facts, bankId, scope: kind === 'bank' && hasSeveralBanks ? 'company' : 'bank' };
  const { lastQuarter, lastMonth, yearSoFar } = suggestions(coveredDays(coverage), today);
  const period = given ?? [lastQuarter, lastMonth].find(({ count }) => count > 0) ?? yearSoFar;
  const steps = stepsOf(kind, hasSeveralBanks);
  return {
    ...coverage,
    kind,
    steps,
    at: steps.length - 2,
    period,
    pickYear: dayParts(period.from).year,
    pickFrom: null,
    exactDays: false,
    also: new Set(),
    details: false,
    askable: null,
  };
}

export function hasName({ name }: AccountHolder): boolean {
  return isHolderName(name);
}

export function isHeard({ days, accounts }: StatementBank): boolean {
  return days.length > 0 || accounts.length > 0;
}

export function chosenBank({ facts, bankId }: Coverage): StatementBank | undefined {
  return facts.banks.find(({ mc }) => mc.id === bankId);
}

export function coveredBanks({ facts, scope, bankId }: Coverage): StatementBank[] {
  return facts.banks.filter((bank) => (scope === 'company' ? isHeard(bank) : bank.mc.id === bankId));
}

export function coveredDays(coverage: Coverage): StoredDay[] {
  return coveredBanks(coverage).flatMap(({ days }) => days);
}

export function periodCount(draft: Draft): number {
  return movementsOn(rowsIn(coveredDays(draft), draft.period));
}

/** Whether the statement's bank could tell more of its transfers, whether or not the person wants that. */
export function mayAskBank(draft: Draft): boolean {
  const bank = chosenBank(draft);
  return draft.kind === 'bank' && draft.scope === 'bank' && bank !== undefined && isDetailBank(bank);
}

/** Null until the transfers of this bank and period were counted. */
export function askableOf(draft: Draft): Askable | null {
  const { askable, bankId, period } = draft;
  if (!mayAskBank(draft)) return { count: 0, now: 0 };
  return askable?.bankId === bankId && hasSameDays(period, askable) ? askable : null;
}

export function bankWithAccounts(draft: Draft): string {
  const bank = chosenBank(draft);
  return joinPresent([bank?.name, counted(bank?.accounts.length ?? 0, 'account')]);
}

export function answerOf(draft: Draft, step: Step): string {
  const { facts, kind, scope, period } = draft;
  const names = coveredBanks(draft).map(({ name }) => name);
  switch (step) {
    case 'Document':
      return DOCUMENTS[kind].title;
    case 'Accounts':
      return scope === 'bank'
        ? bankWithAccounts(draft)
        : `One statement · ${joinWords(names) || 'no bank with data yet'}`;
    case 'Bank':
      return joinPresent(names);
    case 'Period':
      return joinPresent([periodWords(period), listsMovements(kind) && movements(periodCount(draft))]);
    case 'What goes in':
      return 'Statement · VAT report · certificate · missing documents';
    case 'What it says':
      return `${facts.holder.name} · ${counted(chosenBank(draft)?.accounts.length ?? 0, 'account')}`;
    default:
      return 'Checked';
  }
}

/** The first month pressed is the period and is held; a second one, not before it, ends the range. */
export function pickMonth(held: string | null, month: string, today: string): Pick<Draft, 'period' | 'pickFrom'> {
  const alone = { ...monthPeriod(month), to: endOfMonth(month) > today ? today : endOfMonth(month) };
  if (!held || held > month) return { period: alone, pickFrom: month };
  if (monthOf(held) === monthOf(month)) return { period: alone, pickFrom: null };
  const [firstYear, lastYear] = [dayParts(held).year, dayParts(month).year];
  const first = joinPresent([shortMonthName(held), firstYear !== lastYear && String(firstYear)], ' ');
  return {
    period: { from: held, to: alone.to, label: `${first} – ${shortMonthName(month)} ${lastYear}` },
    pickFrom: null,
  };
}

export function documentTitle({ kind, period }: Draft): string {
  return joinPresent([DOCUMENTS[kind].title, hasPeriod(kind) && period.label]);
}

/** These say whose accounts they are. */
export const CERTIFYING = ['pack', 'cert', 'card'] as const;

/** The sign button's words, why it cannot be pressed when it cannot, and the line under it. */
export function signing(draft: Draft): { label: string; refusal?: string; note: string } {
  const { facts, kind, scope, steps, at, details } = draft;
  const asks = (details && askableOf(draft)?.now) || 0;
  const label = joinPresent([DOCUMENTS[kind].sign, asks > 0 && counted(asks, 'bank request')]);
  if (!facts.mayIssue) {
    const refusal = 'Your role here reads statements but does not issue them';
    return { label, refusal, note: `${refusal} — ask a manager.` };
  }
  if (at < steps.length - 2) {
    const note = 'Answer the questions on the left — the button wakes up at the last one.';
    return { label, refusal: 'Answer the questions on the left first', note };
  }
  if (isOneOf(kind, CERTIFYING) && !hasName(facts.holder)) {
    const note = 'It certifies whose accounts these are: add the company’s legal name in Company first.';
    return { label, refusal: 'Add the company’s legal name in Company first', note };
  }
  if (kind === 'vat' || scope === 'company')
    return { label, note: 'Made from what this Mac holds — no bank is asked.' };
  return {
    label,
    note: 'Opening this tab calls no bank. Signing may ask the bank once for an IBAN it does not have yet.',
  };
}
