/** The controls that lead to the lines: a line's row, a bucket's bar, the link to those that need a note. */
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { truncated } from '#pages/kit/text';
import type { Bucket } from '#shared/budget/plan/records';
import type { ReportBucket, ReportLine } from '#shared/budget/report/records';
import { pctOf } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { plural } from '#shared/text';
import type { BudgetContext, BudgetView, YearContext } from '../frame/context';
import { lineStateWord, linesOfBucket, ownLines } from '../words/lines';
import { mx, screenMoney0, screenSigned0 } from '../words/money';
import { isFiltered } from '../words/seasons';
import { badWhen, bar, stateChip } from './figures';

/** The tab that lists a bucket's lines. */
export function viewOfBucket(ctx: BudgetContext, bucket: Bucket): BudgetView {
  // The split into planned and operational tabs is used for a vessel alone. A vessel's 'single'
  // lines still go to 'lines', like each bucket of the other kinds.
  if (ctx.st.kind !== 'vessel') return 'lines';
  return bucket === 'planned' || bucket === 'operational' ? bucket : 'lines';
}

/**
 * Bucket and id are enough to find the tab and the line in it, so callers need not hold a whole
 * report line.
 */
export function openLine(ctx: BudgetContext, { bucket, qzid }: Pick<ReportLine, 'bucket' | 'qzid'>): void {
  ctx.goTo(viewOfBucket(ctx, bucket), { line: qzid });
}

/**
 * The words count all the lines that need a note, but the click opens the first of them. With none
 * there is no link.
 */
export function reviewLink(ctx: YearContext): HTMLElement | null {
  const needing = ownLines(ctx.report.lines).filter((line) => line.needs_note);
  const [first] = needing;
  return first ? linkButton(`Review the ${plural(needing.length, 'line')}`, () => openLine(ctx, first)) : null;
}

export function bucketBar(ctx: YearContext, figures: ReportBucket, spoken: string): HTMLElement {
  // The bucket's tick is added up from the plan to date of its lines, while the budget, paid and
  // committed figures come ready from the bucket itself.
  const planToDate = sumBy(linesOfBucket(ctx.report, figures.bucket), (line) => line.plan_to_date_minor);
  const track = bar(figures.budget_minor, figures.spent_minor, figures.committed_minor, planToDate);
  // The bar inside holds marks and no sentence, so the button needs `spoken` as its name for a
  // screen reader.
  const named = { 'aria-label': spoken, 'data-key': figures.bucket };
  const button = el('button', { type: 'button', class: 'b2-bar-button', ...named }, track);
  button.addEventListener('click', () => ctx.go(viewOfBucket(ctx, figures.bucket)));
  return button;
}

export function lineBar(line: ReportLine): HTMLElement {
  const { budget_minor, spent_minor, committed_minor, plan_to_date_minor, state } = line;
  // Just the 'over' state marks the bar. A line that is 'over_once_paid' or 'will_be_over' keeps
  // the plain bar and differs by its chip.
  return bar(budget_minor, spent_minor, committed_minor, plan_to_date_minor, { over: state === 'over' });
}

export function lineRow(ctx: BudgetContext, line: ReportLine, ccy: string): HTMLElement {
  const { name, spent_minor, budget_minor, delta_minor } = line;
  const budget = screenMoney0(budget_minor, ccy);
  const delta = screenSigned0(delta_minor, ccy);
  // An `aria-label` replaces what the button contains for a screen reader, so the sentence has to
  // repeat the name, the amounts and the state.
  const spoken = `${name}: ${screenMoney0(spent_minor, ccy)} of ${budget}, ${delta}, ${lineStateWord(line)}. Open the line.`;
  const parts = [
    el('span', { class: 'b2-line-name' }, truncated(name), line.head && [' ', el('small', {}, line.head)]),
    // A line that is projected at its plan over the year may still be over within a season.
    stateChip(isFiltered(ctx) ? { state: line.state } : line),
    el(
      'span',
      { class: 'b2-line-money' },
      lineBar(line),
      el('span', {}, `${mx(spent_minor, ccy)} of ${budget} · ${pctOf(spent_minor, budget_minor)}`),
    ),
    el('span', { class: 'b2-line-delta' }, badWhen(delta_minor > 0, delta)),
  ];
  // A department's seat has no tab of lines to go to.
  if (ctx.deptSeat) return el('div', { class: 'b2-line' }, parts);
  // The label, the key and the click belong to the button alone. A department's seat has already
  // been given the same parts in a plain element.
  const row = el('button', { type: 'button', class: 'b2-line', 'aria-label': spoken, 'data-key': line.qzid }, parts);
  row.addEventListener('click', () => openLine(ctx, line));
  return row;
}
