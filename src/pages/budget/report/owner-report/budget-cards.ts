/** The report's cards on the year itself: where it ends, its lines, its moves and the market. */

import type { CellDecl, ScreenBlock } from '#pages/kit/screens/blocks';
import type { ReportLine } from '#shared/budget/report/records';
import type {
  ApprovedPlan,
  MarketSection,
  MonthsSection,
  MovesSection,
  OverRow,
  OwnerReport,
} from '#shared/budget/service-reports/owner-report';
import { word0250 } from '#shared/budget/words/screen-formats';
import { range } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { dateLong, shortMonthName } from '#shared/written-days';
import { grouped, MINUS } from '#shared/written-money';
import { dayOf, HOME_ZONE } from '#shared/zones';
import { m0, momentWords, mx, note, s0, sx } from '../words';

export type OwnersLine = Pick<ReportLine, 'qzid' | 'paid_minor' | 'committed_minor' | 'projected_minor'>;

/**
 * The version comes from the approval itself if there is one, then from `approved_version`, and
 * last from the plan's own `version`. The approval's moment is turned into a day in the home zone,
 * because the same instant can fall on different days elsewhere. Without a moment only the version
 * is told.
 */
export function approvedWords({ approved, approved_version, version }: ApprovedPlan): string {
  const day = approved?.at && dateLong(dayOf(approved.at, HOME_ZONE));
  return joinPresent([`Approved v${approved?.version ?? approved_version ?? version}`, day]);
}

export function yearCard({ plan, sections: { year } }: OwnerReport, ccy: string): ScreenBlock {
  const side = year.delta_minor >= 0 ? 'over' : 'under';
  const standing = `paid + committed ${m0(year.paid_committed_minor, ccy)} · ${s0(year.against_plan_minor, ccy)}`;
  const tiles = [
    {
      label: `Projected year-end · ${year.projected_pct}%`,
      value: m0(year.projected_minor, ccy),
      sub: `${s0(year.delta_minor, ccy)} ${side} the budget`,
      tone: year.delta_minor > 0 ? 'warn' : 'good',
    },
    { label: 'Budget', value: m0(year.budget_minor, ccy), sub: approvedWords(plan) },
    { label: `Paid · ${year.paid_pct}%`, value: m0(year.paid_minor, ccy), sub: 'bank, card and cash' },
    {
      label: 'Committed · apart',
      value: m0(year.committed_minor, ccy),
      sub: 'approved bills, orders, the payroll run',
    },
    { label: 'Plan to date', value: m0(year.plan_to_date_minor, ccy), sub: standing },
    { label: 'Left', value: m0(year.left_minor, ccy), sub: `the projection needs ${m0(year.needs_minor, ccy)}` },
  ];
  return { k: 'card', title: '01 · Where the year ends', wide: true, body: [{ k: 'tiles', tiles }] };
}

/**
 * A written note wins even where `needs_note` is still set. Only without one does the cell ask for
 * a note, and a line that needs none shows `how` instead.
 */
function whyCell({ note: said, needs_note, how }: OverRow): CellDecl {
  if (said) return { text: `“${said.text}”`, sub: said.by_name ? `· ${said.by_name}` : undefined };
  return needs_note ? { chip: { text: word0250('phase3.note_needed'), tone: 'warn' } } : { text: how };
}

/**
 * Rows are ordered by the size of the difference, whatever its sign: −900 comes before +500.
 * `toSorted` works on a copy, so the report's own rows keep their order. A missing section leaves
 * a table with only its foot.
 */
export function overCard({ sections: { over, year } }: OwnerReport, ccy: string): ScreenBlock {
  const rows = (over?.rows ?? [])
    .toSorted((one, other) => Math.abs(other.delta_minor) - Math.abs(one.delta_minor))
    .map((row) => ({
      act: `line:${row.line}`,
      cells: [
        { text: row.name, sub: row.head ?? undefined },
        { text: mx(row.budget_minor, ccy) },
        { text: mx(row.projected_minor, ccy), strong: true },
        { text: sx(row.delta_minor, ccy) },
        whyCell(row),
      ],
    }));
  const { budget_minor, projected_minor, delta_minor } = year;
  // These are the year's own totals, not a sum of the rows above, so they hold even when few lines
  // are listed. The empty last cell keeps the foot as wide as the five-column head.
  const foot = [
    { text: 'All other lines on plan · total', strong: true },
    { text: m0(budget_minor, ccy) },
    { text: mx(projected_minor, ccy), strong: true },
    { text: sx(delta_minor, ccy) },
    {},
  ];
  const head = ['Line', 'Budget', 'Projected', 'Difference', 'Why, in the captain’s words'];
  // The sign is written apart from the amount, so the amount must be absolute or a minus would
  // appear twice. A budget of 1,000 with a difference of −50 reads as 1,000 − 50, and `words` then
  // ends it with = 950. A difference of zero takes the plus.
  const sum = `${m0(budget_minor, ccy)} ${delta_minor < 0 ? MINUS : '+'} ${mx(Math.abs(delta_minor), ccy)}`;
  const words = `Largest first. The differences add up to the projection: ${sum} = ${mx(projected_minor, ccy)}.`;
  const body: ScreenBlock[] = [{ k: 'table', head, num: [1, 2, 3], rows, foot }, note(words)];
  return { k: 'card', title: '02 · What is over and why', wide: true, body };
}

/**
 * The table of open moves is left out when there are none, while the facts and the closing note
 * stay. A count of zero is falsy, so it reads as “none” rather than 0.
 */
export function movesCard({ applied, open, approved }: MovesSection, ccy: string): ScreenBlock {
  const rows = open.map((move) => {
    const { day, time } = momentWords(move.asked_at);
    return {
      cells: [
        { text: joinPresent([`${move.from.name} → ${move.to.name}`, move.reason && `“${move.reason}”`]) },
        { text: m0(move.amount_minor, ccy), strong: true },
        { text: joinPresent([move.asked_by_name, `${day} ${time}`]) },
        { text: move.decides },
      ],
    };
  });
  const head = ['Open move', 'Amount', 'Asked', 'Who decides'];
  const facts = [
    { k: 'Versions & moves', v: '' },
    { k: 'Applied this year', v: String(applied.length || 'none') },
  ];
  const body: ScreenBlock[] = [
    { k: 'kv', rows: facts },
    ...(rows.length > 0 ? [{ k: 'table', head, num: [1], rows } as const] : []),
    note(`Over-plan approvals: ${approved.length || 'none'} in this period.`),
  ];
  return { k: 'card', title: '07 · Moves and over-plan approvals', body };
}

const USE_WORDS: Partial<Record<string, string>> = { charter_and_owner: 'charter and owner' };
const PROGRAMME_WORDS: Partial<Record<string, string>> = { med_single: 'Med one season' };

/**
 * The given table comes first, and any other code just has its underscores turned into spaces. So
 * `med_single` becomes “Med one season” through `PROGRAMME_WORDS`, while a code the table lacks,
 * such as `two_part`, becomes “two part”.
 */
function codeWords(code: string, words: Partial<Record<string, string>>): string {
  return words[code] ?? code.replaceAll('_', ' ');
}

/**
 * The owner's edition has one more column, Budget, in second place. The row cells, the head and
 * the numeric column indexes each test `isOwner` for themselves and must change together, or the
 * figures would stand under the wrong headings.
 */
export function marketCard(market: MarketSection, year: number, ccy: string, isOwner: boolean): ScreenBlock {
  const { band, use, programme, set } = market;
  // This name hides the imported `range` helper within the function. Only the first hyphen of the
  // band is replaced, which is enough for a plain span: “30-40” becomes “30–40 m”.
  const range = `${band.replace('-', '–')} m, ${codeWords(use, USE_WORDS)}, ${codeWords(programme, PROGRAMME_WORDS)}`;
  const rows = market.rows.map((row) => ({
    cells: [
      { text: row.name, sub: row.head ?? undefined },
      ...(isOwner ? [{ text: m0(row.budget_minor ?? 0, ccy) }] : []),
      { text: mx(row.projected_minor, ccy), strong: true },
      { text: `${m0(row.min_minor, ccy)}–${m0(row.max_minor, ccy)}` },
    ],
  }));
  const head = ['Line', ...(isOwner ? ['Budget'] : []), `Projected ${year}`, `Market · ${range}`];
  const body: ScreenBlock[] = [
    { k: 'table', head, num: isOwner ? [1, 2, 3] : [1, 2], rows },
    note(`Per line only, from the benchmark set ${set}. Advice only; it never blocks a payment or an order.`),
  ];
  return { k: 'card', title: '08 · Market, per line', body };
}

/** Without a sign, for a column for each month. */
function units(minor: number): string {
  // The absolute amount is rounded first and the sign added after, so halves go away from zero:
  // −150 gives −2, where rounding −1.5 directly would give −1. The sign is dropped when nothing is
  // left, so −40 gives 0 and not −0.
  const whole = Math.round(Math.abs(minor) / 100);
  return `${minor < 0 && whole > 0 ? MINUS : ''}${grouped(whole, ',')}`;
}

/** `owners` are the lines with the money that only the owner's edition shows here. */
export function monthsCard(months: MonthsSection, ccy: string, owners: readonly OwnersLine[] | null): ScreenBlock {
  const { keys, lines, totals_minor, total_minor } = months;
  // Without `owners` no cells are added. With them there are three for each line, blank if the
  // line isn't found, so that the rows stay as wide as the head. An amount of zero is still
  // written, as only `undefined` is left blank.
  const moneyOf = (line: string): CellDecl[] => {
    const own = owners?.find(({ qzid }) => qzid === line);
    const amounts = own ? [own.paid_minor, own.committed_minor, own.projected_minor] : [];
    return owners
      ? range(3).map((index) => ({ text: amounts[index] === undefined ? '' : mx(amounts[index], ccy) }))
      : [];
  };
  const rows = lines.map((line) => ({
    cells: [
      { text: line.name, sub: line.head ?? undefined },
      ...line.monthly_minor.map((minor) => ({ text: units(minor) })),
      { text: m0(line.budget_minor, ccy), strong: true },
      ...moneyOf(line.line),
    ],
  }));
  // The three empty cells stand under the owner's money columns, for which no totals are given.
  const foot = [
    { text: 'Total', strong: true },
    ...totals_minor.map((minor) => ({ text: units(minor) })),
    { text: m0(total_minor, ccy), strong: true },
    ...(owners ? [{}, {}, {}] : []),
  ];
  // A key for which no month name comes back is shown as it is.
  const names = keys.map((key) => shortMonthName(key) || key);
  const head = [ccy, ...names, 'Year', ...(owners ? ['Paid', 'Committed · apart', 'Projected'] : [])];
  const words =
    'Each line’s months as planned. Paid, committed and projected by line and month are in the PDF and the CSV.';
  // Every column but the first is numeric. With twelve months and no owner's columns the head has
  // 14 entries, so the indexes run from 1 to 13.
  const body: ScreenBlock[] = [{ k: 'table', head, num: range(head.length).slice(1), rows, foot }, note(words)];
  return { k: 'card', title: '09 · Lines by month', id: 'months', wide: true, body };
}
