/** The lines of a year in which nothing is paid yet: each figure beside last year's outturn and the market. */
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import type { Column } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { rhu } from '#shared/budget/engine/exact';
import type { Bucket } from '#shared/budget/plan/records';
import { sum, sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isKeyOf, isPresent } from '#shared/values';
import { formatNumber, MINUS } from '#shared/written-money';
import type { BudgetContext } from '../frame/context';
import { BUCKET_WORDS } from '../words/lines';
import { screenMoney0 } from '../words/money';
import { howCell, linesGrid, nameAndHead, type RowAfter } from './rows';

/**
 * Words and lays out a year's draft: a header with the total and its change on the year before,
 * and a table that sets each line's figure beside last year's outturn and its market share.
 * Amounts are in minor units of the currency. A null outturn or market share means there is no
 * figure, which is shown as a dash and left out of the column's sum. The small functions between
 * them turn sources, changes and a low payroll figure into words.
 */
export interface PlanningRow {
  qzid: string;
  name: string;
  head: string | null;
  how: string;
  outturn: number | null;
  market: number | null;
  draft: number;
  /** Where the figure came from. */
  from: string | null;
  flag: string | null;
}

interface PlanningYear extends Record<'fy' | 'planned' | 'operational' | 'total', number> {
  ccy: string;
  status: string;
  isVessel: boolean;
  previous: PreviousYear | null;
  /**
   * Matters only while hasBegun is not set: it drops the words that nothing is paid or committed
   * yet.
   */
  hasMoney?: boolean;
  /** The draft is for a year that runs already. */
  hasBegun?: boolean;
}
type PreviousYear = Record<'fy' | 'budget' | 'outturn', number>;

/**
 * Several sources share one word, so the word shown cannot be turned back into its source.
 */
const FROM_WORDS = {
  market: 'Market',
  last12: 'Last year',
  blend: 'Last year',
  beta: 'Last year',
  last_year: 'Last year',
  budget: 'Last budget',
  driver: 'Driver',
  payroll: 'Payroll',
  contract: 'Contract',
  job_plan: 'Job plan',
  person: 'You',
  import: 'Import',
};

const STATUS_WORDS: Partial<Record<string, string>> = { approved: 'Approved', proposed: 'Proposed' };

export function fromWord(source: string | null | undefined): string {
  // A source without an entry is shown as it is, with spaces for underscores; null or undefined
  // gives no words.
  return isKeyOf(source, FROM_WORDS) ? FROM_WORDS[source] : (source ?? '').replaceAll('_', ' ');
}

/** "+10.0%" */
export function pctOn(now: number, was: number): string {
  // The earlier figure must not be zero; changeWords checks for that before it calls. From 100 to
  // 110 gives +10.0%.
  const change = ((now - was) * 100) / was;
  return `${change >= 0 ? '+' : MINUS}${formatNumber(Math.abs(change), 1)}%`;
}

/** A roster that gives more than a tenth less than last year cost is likely to lack somebody. */
export function payrollFlag(
  source: string | null | undefined,
  draft: number,
  outturn: number | null,
  previousFy: number,
  ccy = 'EUR',
): string | null {
  // The comparison is in whole numbers and a drop of exactly a tenth passes. With an outturn of
  // 100,000, a draft of 90,000 gives 100,000 against 100,000 and no flag, while 89,000 gives
  // 110,000 and is flagged as 11% under. A missing, zero or negative outturn leaves nothing to
  // compare with.
  if (source !== 'payroll' || !outturn || outturn < 0 || (outturn - draft) * 10 <= outturn) return null;
  const under = rhu((outturn - draft) * 100, outturn);
  return `The payroll roster × 1.30 gives ${screenMoney0(draft, ccy)}, ${under}% under the ${previousFy} outturn of ${screenMoney0(outturn, ccy)}. Check that every crew member is on Payroll, or set this line by hand.`;
}

function changeWords(total: number, { fy, budget, outturn }: PreviousYear): string {
  const onOutturn = outturn > 0 && `${pctOn(total, outturn)} on its outturn`;
  // The previous budget decides whether anything is said: without one above zero the change on the
  // outturn is left out too.
  return budget > 0 ? joinPresent([`${pctOn(total, budget)} on the ${fy} plan`, onOutturn], ', ') : '';
}

export function planningHeader({ ccy, fy, status, total, previous, ...year }: PlanningYear): HTMLElement {
  const rest = joinPresent([
    year.isVessel && `Planned ${screenMoney0(year.planned, ccy)} · Operational ${screenMoney0(year.operational, ccy)}`,
    previous && changeWords(total, previous),
  ]);
  return el(
    'p',
    { class: 'b2-planning-head' },
    strong(`${STATUS_WORDS[status] ?? 'Draft'} total ${screenMoney0(total, ccy)}`),
    rest && ` · ${rest}`,
    !year.hasBegun && muted(` · ${fy} has not started${year.hasMoney ? '' : ': nothing is paid or committed yet'}`),
  );
}

function lineCell(row: PlanningRow): HTMLElement {
  const flag = row.flag && el('span', { class: 'b2-row-flag', role: 'note' }, row.flag);
  return el('div', { class: 'b2-cell' }, nameAndHead(row), howCell(row.how), flag);
}

/** Without `after` the rows do not open. */
export function planningTable(
  ctx: BudgetContext,
  bucket: Bucket,
  rows: readonly PlanningRow[],
  after?: RowAfter<PlanningRow>,
): HTMLElement {
  // Null is a dash, while zero is written as an amount.
  const money = (minor: number | null) => (minor === null ? '—' : screenMoney0(minor, ctx.ccy()));
  // Nulls are skipped, so 300, null and 200 add up to 500. A column of nulls alone gets a dash,
  // not a total of zero that nobody reported.
  const totalOf = (figures: (number | null)[]) =>
    money(figures.some(isPresent) ? sum(figures.filter(isPresent)) : null);
  const name = BUCKET_WORDS[bucket];
  const columns: Column<PlanningRow>[] = [
    { title: bucket === 'single' ? 'Line · how' : `${name} line · how`, wrap: true, cell: lineCell, total: name },
    {
      title: `${ctx.fy - 1} outturn`,
      numeric: true,
      cell: (row) => money(row.outturn),
      total: totalOf(rows.map((row) => row.outturn)),
    },
    {
      title: 'Market share',
      numeric: true,
      // Unlike the outturn, a market share of zero is turned into null and shown as a dash.
      cell: (row) => muted(money(row.market || null)),
      total: totalOf(rows.map((row) => row.market)),
    },
    {
      title: `${ctx.report?.plan.status === 'approved' ? 'Budget' : 'Draft'} ${ctx.fy} · from`,
      numeric: true,
      // The figure and its source share a cell, so the reader sees at once what a draft rests on.
      cell: (row) => el('div', { class: 'b2-cell' }, strong(money(row.draft)), muted(fromWord(row.from))),
      total: money(sumBy(rows, (row) => row.draft)),
    },
  ];
  return card({ flush: true }, linesGrid(ctx, { label: name, columns, rows, after }));
}
