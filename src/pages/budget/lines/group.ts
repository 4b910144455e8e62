/** The lines of one part of the donut. */
import { seg } from '#pages/charts/switches';
import { bridge } from '#pages/kit/bridge';
import { type Child, el, fill } from '#pages/kit/el';
import { deptOfLine } from '#shared/budget/heads';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { CHART_GROUPS, seriesKey } from '#shared/budget/series/groups';
import { unique } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { dayIn } from '#shared/written-days';
import type { Head, YearContext } from '../frame/context';
import { keptRead, whenRead } from '../frame/kept-reads';
import { bodyOf } from '../frame/plan-lines';
import { note } from '../parts/text';
import { ownLines } from '../words/lines';
import { sgn } from '../words/money';
import { oneDecimal } from '../words/projection';
import {
  asOfMoment,
  deptCard,
  deptName,
  figuresOf,
  linesCard,
  type Movements,
  movementsCard,
  movementsTable,
  overBudgetBy,
  standingOf,
} from './slice-cards';

/**
 * Goes with the request, so `committedWords` can speak only of the rows that this limit lets
 * through.
 */
const MOVEMENTS_SHOWN = 6;

/** Rejects with the words of a refusal. */
const movementsOf = keptRead(async ({ mcId, fy }, lines: string[]): Promise<Movements> => {
  const answer = await bridge.b0250MovementsOf(mcId, fy, lines, MOVEMENTS_SHOWN);
  if (!answer.ok) throw new Error(answer.error);
  return answer;
});

/**
 * Unlike the movements, a refusal here does not reject: it becomes an empty list, and
 * `departmentsPlace` then shows no card and no error. The season "all" is sent as null.
 */
const departmentsOf = keptRead(async ({ mcId, fy, season, basis }) => {
  const answer = await bridge.b0250Dept(mcId, fy, null, { season: season === 'all' ? null : season, basis });
  return (answer.ok && answer.departments) || [];
});

function groupName(key: string | null): string {
  return CHART_GROUPS.find((group) => group.key === key)?.name ?? 'Group';
}

/**
 * `seriesKey` wants an `id`, which a report line has as `qzid`. No key stands for the group
 * `other`, and a key that fits no line gives an empty list.
 */
export function groupLines({ lines }: Pick<BudgetReport, 'lines'>, key: string | null): ReportLine[] {
  return ownLines(lines).filter((line) => seriesKey({ ...line, id: line.qzid }, 'group') === (key ?? 'other'));
}

/** Of the first line that is a share of others. */
export function followsWords(ctx: YearContext, lines: readonly ReportLine[]): { note: string; short: string } | null {
  // Only a line whose method is a share is looked up, so a share left over in the body of another
  // kind of line is not told.
  const shareOf = (line: ReportLine) => (line.method === 'pct_of_lines' ? bodyOf(ctx, line.qzid)?.pct : null);
  // A share without heads is passed over, as there would be nothing to say that it follows.
  const line = lines.find((each) => shareOf(each)?.heads.length);
  const share = line && shareOf(line);
  if (!line || !share) return null;
  // A head that no line of the report bears drops out here, and so from the names and from the
  // verb below.
  const bases = share.heads.flatMap((head) => ctx.report.lines.find((each) => each.head === head) ?? []);
  const names = bases.map(({ name }) => name).join(' and ');
  const heads = bases.map(({ head }) => head).join(' and ');
  const itself = share.inclusive ? ', itself included' : '';
  // The verb follows the number of lines found: "when P01 moves", but "when P01 and P02 move". A
  // share of 1250 basis points reads 12.5%.
  return {
    note: `${line.name} is ${oneDecimal(share.bp / 100)}% of ${names}${itself}: it moves when ${heads} move${bases.length === 1 ? 's' : ''}.`,
    short: `${line.head ?? line.name} follows ${names}`,
  };
}

/** What the committed money is for, as far as the latest movements tell. */
export function committedWords({ rows }: Pick<Movements, 'rows'>): string {
  // Rows that are paid, awaiting approval or from the charterers' money do not have this standing,
  // so none of them is named as the reason for the committed sum.
  const open = rows.filter((row) => standingOf(row) === 'Committed');
  const [first] = open;
  if (!first) return 'approved bills and orders';
  // Rows that share one text are told by the first. As soon as one differs, only their number is
  // given.
  if (open.some(({ what }) => what !== first.what)) return `${open.length} bills and orders`;
  // Keeps what comes before the first separator: "Chandlery · INV-204" of 7 May becomes
  // "Chandlery, 7 May".
  return `${first.what.split(' · ', 1)[0]}, ${dayIn(first.on)}`;
}

/**
 * Writes up to two sentences on where a group's lines belong. Neighbours are found by identity, so
 * `lines` must hold the very objects that are in `all`; copies would be listed as neighbours of
 * themselves.
 */
export function departmentFoot(name: string, lines: readonly ReportLine[], all: readonly ReportLine[]): string[] {
  const homes = unique(lines.flatMap((line) => deptOfLine(line) ?? []));
  const neighbours = all
    .filter((line) => !lines.includes(line) && homes.includes(deptOfLine(line) ?? ''))
    .map((line) => (line.head ? `${line.name} (${line.head})` : line.name));
  // Looks through all the lines and not just the group's. A line without a head is skipped, since
  // the sentence names them by head.
  const homeless = all.flatMap((line) => (line.head && !deptOfLine(line) ? line.head : []));
  const beside = neighbours.length > 0 ? `, with ${neighbours.join(', ')}` : '';
  const sentences = [
    homes.length > 0 &&
      `${name} sits in ${homes.map(deptName).join(' and ')}${beside}. A head of department sees their own department’s money.`,
    homeless.length > 0 && `Not in a department: ${homeless.join(', ')} — the captain and the manager hold them.`,
  ];
  return sentences.filter((sentence) => sentence !== false);
}

/** The two cards are on one page, so the control only leads from one to the other. */
function segLD({ s, page }: YearContext, shown: 'line' | 'dept'): HTMLElement {
  const choices = [
    ['line', 'By line'],
    ['dept', 'By department'],
  ] as const;
  // The choice scrolls and changes nothing else. The departments card is looked up at the click
  // because it arrives later than this control; until it is on the page, the click does nothing.
  return seg('Its lines', choices, shown, (picked) => {
    if (picked === shown) return;
    if (picked === 'line') s.root.scrollTo({ top: 0, behavior: 'smooth' });
    else page.querySelector('#b2-depts')?.scrollIntoView({ behavior: 'smooth' });
  });
}

/**
 * Returns an empty place at once and fills it when the read is done, so the rest of the view does
 * not wait.
 */
function departmentsPlace(ctx: YearContext, lines: readonly ReportLine[]): HTMLElement {
  const place = el('div');
  const foot = departmentFoot(groupName(ctx.group ?? 'other'), lines, ownLines(ctx.report.lines));
  whenRead(ctx, place, departmentsOf(ctx), (departments) => {
    const options = { title: 'By department · budget and left', foot, seg: segLD(ctx, 'dept') };
    // With no departments `fill` is given false in place of a card.
    fill(place, departments.length > 0 && deptCard(ctx, departments, options));
  });
  return place;
}

/**
 * Builds the whole view in one go from the report at hand. `committedSub` and `latest` are made
 * first and kept in hand, because the movements come later and are written into these same
 * elements.
 */
export function groupView(ctx: YearContext): Child[] {
  const lines = groupLines(ctx.report, ctx.group);
  const follows = followsWords(ctx, lines);
  const hasCommitted = lines.some((line) => line.committed_minor !== 0);
  // Says so at once if nothing is committed. Otherwise it stays empty until `drawMovements` can
  // name what the money is for.
  const committedSub = el('span', {}, !hasCommitted && 'nothing committed');
  const projSub = joinPresent([sgn(overBudgetBy(lines), ctx.ccy()), follows?.short]);

  const latest = el('div');
  const ids = lines.map(({ qzid }) => qzid);
  function drawMovements(movements: Movements): void {
    fill(latest, movementsTable(movements, 'the group’s lines', ctx.ccy()));
    // The same condition as above, so that the fallback words of `committedWords` never replace
    // "nothing committed".
    if (hasCommitted) committedSub.textContent = committedWords(movements);
  }
  whenRead(ctx, latest, movementsOf(ctx, ids), drawMovements);

  return [
    note(`A group of the donut · ${asOfMoment(ctx.report)}`),
    figuresOf(ctx, lines, { committedSub, projSub }),
    linesCard(ctx, 'Its lines', lines, follows?.note ?? null, segLD(ctx, 'line')),
    movementsCard(latest),
    departmentsPlace(ctx, lines),
  ];
}

export function groupHead({ report, group, fy }: YearContext): Head {
  const title = groupName(group);
  const sub = `A group of the donut · ${plural(groupLines(report, group).length, 'line')}`;
  return { title, crumbs: [`Budget ${fy}`, title], sub };
}
