/** The cards that the group's and the department's pages share: each shows a slice of the year's lines. */
import './lines.css';
import { card } from '#pages/kit/card';
import { type Child, type Content, el } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { type Column, table } from '#pages/kit/table';
import { mono } from '#pages/kit/text';
import type { DepartmentCard } from '#shared/budget/report/department';
import type { LatestMovement } from '#shared/budget/report/movements';
import type { ReportLine, ReportPlan } from '#shared/budget/report/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { WORDS } from '#shared/budget/words/table';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { type BudgetContext, isViewOnly } from '../frame/context';
import { SPENT_VERBS, SPENT_WORDS } from '../overview/year-words';
import { ownersLineRow } from '../owner/overview-notes';
import { barLegend, figureRow, figureTile } from '../parts/figures';
import { note } from '../parts/text';
import { asOfWords } from '../words/days';
import { mx, screenMoney0, screenMoney2 } from '../words/money';
import { remainingOf, spentTitle } from './rows';

const DEPT_NAME = WORDS_0250.scope.depts;
const DEPT_HEAD = WORDS.people.lead;

/**
 * The total is given apart from the rows, which may be just some of the movements: 5 rows with a
 * total of 12 read as 5 of 12.
 */
export type Movements = { rows: readonly LatestMovement[]; total: number };

interface FigureNotes {
  committedSub: Content;
  leftExtra?: string | null;
  projSub: string;
}

interface DeptCardOptions {
  title: string;
  /** The person's own department. */
  mine?: string;
  /**
   * Each sentence becomes a note of its own. An empty list leaves the card without a footer.
   */
  foot: readonly string[];
  seg?: HTMLElement;
}

/**
 * A department that has no entry in the word table shows under its own key.
 */
export function deptName(dept: string): string {
  return isKeyOf(dept, DEPT_NAME) ? DEPT_NAME[dept] : dept;
}

/** "as of Mon 19 Oct 2026, 08:30 Monaco" */
export function asOfMoment(report: { plan: ReportPlan }): string {
  // The moment is the text before the first separator. Its first word is lowered so that it can
  // stand inside a sentence.
  const [moment = ''] = asOfWords({ report }).split(' · ');
  return moment.replace('As of', 'as of');
}

/**
 * Nets the lines against each other: one that is 500 over and one that is 200 under give 300. A
 * negative result means that the slice as a whole stays under its budget, even if one of its lines
 * does not.
 */
export function overBudgetBy(lines: readonly ReportLine[]): number {
  return sumBy(lines, (line) => line.projected_minor - line.budget_minor);
}

/**
 * Null when nothing is booked, so that deptRow can hand it to joinPresent as an absent part.
 */
export function bookedWords({ booked_minor: booked }: DepartmentCard, ccy: string): string | null {
  return booked > 0 ? `${screenMoney0(booked, ccy)} booked for scheduled jobs` : null;
}

/**
 * Sums whatever lines it is given, so the caller must have cut the slice already. The Projected
 * tile is marked bad on the net overrun of the slice, not on that of a single line.
 */
export function figuresOf(ctx: BudgetContext, lines: readonly ReportLine[], notes: FigureNotes): HTMLElement {
  const ccy = ctx.ccy();
  // While the context has no report, the tiles are worded for the paid basis.
  const basis = ctx.report?.plan.basis ?? 'paid';
  // Adds the minor units first and formats the sum once, so the rounding of single lines cannot
  // pile up in a tile.
  const total = (amountOf: (line: ReportLine) => number) => mx(sumBy(lines, amountOf), ccy);
  const budget = sumBy(lines, (line) => line.budget_minor);
  const spent = total((line) => line.spent_minor);
  const committed = total((line) => line.committed_minor);
  const projected = total((line) => line.projected_minor);
  return figureRow([
    figureTile('Budget', screenMoney0(budget, ccy), lines.map(({ head, name }) => head ?? name).join(' · '), {
      lead: true,
    }),
    figureTile(spentTitle(basis), spent, basis === 'paid' ? 'bank, card and bills' : SPENT_WORDS[basis]),
    figureTile('Committed', committed, notes.committedSub),
    figureTile('Left', total(remainingOf), joinPresent([`after ${SPENT_VERBS[basis]} and committed`, notes.leftExtra])),
    figureTile('Projected', projected, notes.projSub, { bad: overBudgetBy(lines) > 0 }),
  ]);
}

export function linesCard(
  ctx: BudgetContext,
  title: string,
  lines: readonly ReportLine[],
  foot: string | null,
  seg?: HTMLElement,
): HTMLElement {
  // The legend takes its word for spent money from the plan's basis, as the tile in figuresOf
  // does, so both name it alike.
  const paid = spentTitle(ctx.report?.plan.basis ?? 'paid');
  const legend = barLegend({ paid, committed: 'Committed', tick: 'Plan to date', projected: 'Projected' });
  const rows = lines.flatMap((line) => ownersLineRow(ctx, line));
  return card({ title, actions: [legend, seg], footer: foot && note(foot), flush: true, class: 'b2-slice' }, rows);
}

export function movementsCard(body: HTMLElement): HTMLElement {
  return card({ title: 'Latest movements', flush: true, class: 'b2-latest' }, body);
}

/**
 * The text in whose completes two sentences, so it has to read well after "movement on" and
 * "movements on".
 */
export function movementsTable({ rows, total }: Movements, whose: string, ccy: string): Child[] {
  if (rows.length === 0) return [note(`No movement on ${whose} yet.`)];
  const columns: Column<LatestMovement>[] = [
    { title: 'Date', cell: ({ on }) => dayLong(on) },
    { title: 'Line', cell: ({ head }) => head },
    {
      title: 'What',
      grow: true,
      cell: ({ what, funding }) => joinPresent([what, funding === 'apa' && 'from the APA']),
    },
    {
      title: 'Amount',
      numeric: true,
      // The standing goes before the amount, so that money still waiting for approval does not
      // read as spent.
      cell: (row) => `${standingOf(row)} ${screenMoney2(row.amount_minor, ccy)}`,
    },
  ];
  return [
    table({ label: 'Latest movements', columns, rows, dense: true }),
    note(`${rows.length} of ${plural(total, 'movement')} on ${whose}.`),
  ];
}

/** Money from a charterer's advance counts as neither paid nor committed, so its own state tells. */
export function standingOf({ counts, state }: Partial<Pick<LatestMovement, 'counts' | 'state'>>) {
  // A movement without counts is taken as paid. One that counts as apa needs the state paid as
  // well: apa with awaiting falls through to the next line and reads "Waiting for approval".
  if (!counts || counts === 'paid' || (counts === 'apa' && state === 'paid')) return 'Paid';
  return state === 'awaiting' ? 'Waiting for approval' : 'Committed';
}

/**
 * The heads show once in a row: in the title for other departments, and after "you" in the
 * subtitle for the person's own.
 */
function deptRow(ctx: BudgetContext, department: DepartmentCard, isMine: boolean): HTMLElement {
  const { dept, heads, budget_minor, left_minor } = department;
  const ccy = ctx.ccy();
  const budget = screenMoney0(budget_minor, ccy);
  // The blank and the heads form a nested list, which flat() lifts into the title's own list of
  // children.
  return listRow({
    title: [deptName(dept), !isMine && [' ', mono(heads.join(', '))]].flat(),
    subtitle: joinPresent([
      `Head: ${isKeyOf(dept, DEPT_HEAD) ? DEPT_HEAD[dept] : 'the head of department'}`,
      isMine && `you · ${heads.join(', ')}`,
      bookedWords(department, ccy),
      isViewOnly(ctx) && `budget ${budget}`,
    ]),
    end: el('span', { class: 'k-amount' }, `${screenMoney0(left_minor, ccy)} left of ${budget}`),
    wrap: true,
  });
}

export function deptCard(
  ctx: BudgetContext,
  departments: readonly DepartmentCard[],
  { title, mine, foot, seg }: DeptCardOptions,
): HTMLElement {
  // When mine is left out, no department equals it, and every row is drawn as another person's.
  const rows = departments.map((department) => deptRow(ctx, department, department.dept === mine));
  const sentences = foot.map((sentence) => note(sentence));
  const footer = foot.length > 0 && el('div', { class: 'b2-cell' }, sentences);
  const element = card({ title, actions: seg, footer, flush: true, class: 'b2-depts' }, list(rows));
  // The id is fixed, so a page can hold one such card at a time without a duplicate id.
  element.id = 'b2-depts';
  return element;
}
