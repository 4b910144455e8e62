/** What the screens say of a plan's status, of the year's totals and of a budget check. */
import type { BillCheck } from '#core/budget/bill-check';
import type { Tone } from '#pages/kit/tone';
import type { Basis, ReportPlan, ReportTotals } from '#shared/budget/report/records';
import { checkWords } from '#shared/budget/words/fill';
import { WORDS } from '#shared/budget/words/table';
import { joinPresent, plural } from '#shared/text';
import { screenMoney0, to100 } from './money';

type Versioned = Pick<ReportPlan, 'status' | 'version' | 'approved_version'>;

/** The number of the version that a revision is making. */
export function revisingVersion({ version, approved_version }: Omit<Versioned, 'status'>): number {
  return approved_version === version ? version + 1 : version;
}

export function statusWords(plan: Versioned): string {
  switch (plan.status) {
    case 'draft':
      return 'Draft';
    case 'proposed':
      return plan.version > 0 ? `Proposed v${revisingVersion(plan)}` : 'Proposed';
    case 'approved':
      return `Approved v${plan.approved_version ?? plan.version}`;
    case 'revising':
      return `Revising v${revisingVersion(plan)}`;
    default:
      return '';
  }
}

/** The counts of the lines in trouble. */
export function bannerParts(
  totals: Pick<ReportTotals, 'lines_over' | 'over_once_paid' | 'will_be_over' | 'needs_note'>,
): string[] {
  const { lines_over, over_once_paid, will_be_over, needs_note } = totals;
  return [
    lines_over > 0 && `${plural(lines_over, 'line')} over`,
    over_once_paid > 0 && `${over_once_paid} over once paid`,
    will_be_over > 0 && `${will_be_over} will be over`,
    needs_note > 0 && plural(needs_note, 'needs a note', 'need a note'),
  ].filter((part) => part !== false);
}

/** "Paid + committed is €4,200 ahead of the plan to date" */
export function aheadWords(
  totals: Pick<ReportTotals, 'paid_minor' | 'spent_minor' | 'committed_minor' | 'plan_to_date_minor'>,
  ccy: string,
  basis: Basis = 'paid',
): string {
  const spent = basis === 'paid' ? totals.paid_minor : totals.spent_minor;
  const measure = basis === 'paid' ? 'Paid + committed' : 'Spent + committed';
  const ahead = to100(spent + totals.committed_minor - totals.plan_to_date_minor);
  if (ahead === 0) return `${measure} is on the plan to date`;
  return `${measure} is ${screenMoney0(Math.abs(ahead), ccy)} ${ahead > 0 ? 'ahead of' : 'behind'} the plan to date`;
}

/** The ways of arriving whose code does not read well after "arrived by". */
const CHANNELS: Partial<Record<string, string>> = {
  drop: 'file drop',
  share: 'sharing',
  mossbinder: 'Mossbinder',
  qr: 'QR request',
  mirror: 'Tolvik',
  api: 'Tolvik',
};

/** How a bill came, after "arrived by". */
export function channelWord(channel: string): string {
  return CHANNELS[channel] ?? channel.replaceAll('_', ' ');
}

type Check = Pick<BillCheck, 'level' | 'pct_after' | 'over_by_minor'>;
type CheckedKind = 'order' | 'bill' | 'bill_order';

export interface BudgetFlag {
  flag: 'over_plan' | 'unbudgeted';
  text: string;
  tone: Tone;
}

function withoutLine({ level, pct_after }: Check, kind: CheckedKind): string {
  if (level === 'unbudgeted') return 'No budget line for this bill — it shows under Unbudgeted';
  return `${pct_after === null ? '—' : `${pct_after}%`} after this ${kind === 'order' ? 'order' : 'bill'}`;
}

/** "Near the plan · Fuel at 95% after this bill". */
export function billCheckLabel(
  check: Check,
  line: string | null,
  currency: string,
  kind: CheckedKind = 'bill',
): string {
  return joinPresent([
    WORDS.check.level[check.level],
    line ? checkWords(check, line, currency, kind) : withoutLine(check, kind),
  ]);
}

/** Null for a level that needs nobody's attention. */
export function billFlag(level: Check['level'] | undefined): BudgetFlag | null {
  if (level === 'over') return { flag: 'over_plan', text: WORDS.check.level.over, tone: 'bad' };
  return level === 'unbudgeted' ? { flag: 'unbudgeted', text: WORDS.check.level.unbudgeted, tone: 'warn' } : null;
}
