/** The story of a plan, as its records tell it: proposed, sent back, proposed again, and what it changes. */
import './approval.css';
import { banner } from '#pages/kit/banner';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { muted, strong } from '#pages/kit/text';
import type { ChangeRow } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { capitalize, plural } from '#shared/text';
import type { BudgetContext, YearContext } from '../frame/context';
import { bucketLines, versionChanges } from '../frame/plan-lines';
import { lineName } from '../parts/line-table';
import { atWords } from '../words/days';
import { pctBp, screenSigned0, sgn } from '../words/money';
import { ownerName } from '../words/people';

/**
 * The few fields that the report's changes, the version changes and the comparison below have in
 * common, so one set of helpers can show any of them.
 */
type Change = Pick<ChangeRow, 'line' | 'head' | 'name' | 'delta_minor'>;

/**
 * delta_bp counts hundredths of a percent and is null when the earlier budget came to 0, as there
 * is nothing to divide by.
 */
interface Comparison {
  against: { fiscal_year: number };
  delta_minor: number;
  delta_bp: number | null;
  lines: readonly Change[];
}

/**
 * Reads the records from the plan's body and turns each missing one into null, so callers need no
 * separate check for absent detail.
 */
export function lifeOf({ detail }: Pick<BudgetContext, 'detail'>) {
  const body = detail?.plan.body;
  const asked = body?.changes_asked ?? null;
  const proposed = body?.proposed ?? null;
  // The stamps are compared as text, which follows time as long as they share one format. A
  // proposal with the same stamp as the request does not count as a new one.
  const again = asked !== null && proposed !== null && proposed.at > asked.at;
  // For `first`, a kept first proposal wins. Failing that, a plan proposed again yields null,
  // because `proposed` is then a later one; otherwise the one proposal is also the first.
  return {
    asked,
    proposed,
    again,
    first: body?.proposed_first ?? (again ? null : proposed),
    totalSet: body?.total_set ?? null,
    copied: body?.calendar_copied ?? null,
  };
}

/** For a draft that the owner sent back. */
export function askedBanner(ctx: YearContext, subLine: Content, since?: string): HTMLElement | null {
  const { status, time_zone } = ctx.report.plan;
  const { asked } = lifeOf(ctx);
  // A revision that was sent back gets nothing here, since its status is not draft.
  if (status !== 'draft' || !asked) return null;
  const title = `${capitalize(ownerName(ctx))} asked for changes ${atWords(asked.at, time_zone)} · “${asked.comment}”`;
  return banner({ tone: 'warn', title: since ? `${title} · ${since}` : title, text: subLine });
}

/** Halves go upwards. */
export function toWholeUnits(minor: number): number {
  // 150 becomes 200 but -150 becomes -100, because Math.round takes a half towards the larger
  // number.
  return Math.round(minor / 100) * 100;
}

/** An approved plan against the whole year before, head by head; the lines without one go by their names. */
export function approvedChanges({ report, detail }: Pick<YearContext, 'report' | 'detail'>): Comparison | null {
  const previous = detail?.previous;
  if (report.plan.status !== 'approved' || !previous) return null;
  const { approved } = previous;
  // Rows that share a head form one group. This key must be built the same way as the one for this
  // year's lines, or a line would show both as dropped and as new.
  const rowsBefore = Map.groupBy(previous.lines, ({ body }) => body.head ?? body.name);
  // Looks for an approved amount under the head or name first, then adds up the group's rows by
  // their ids, where a row without an approved amount counts as 0. The annual amounts are used
  // just when the year has no approved figures at all. A key with no rows comes to 0, so a new
  // line counts in full as a rise.
  const amountBefore = (key: string) =>
    approved?.[key] ??
    sumBy(rowsBefore.get(key) ?? [], ({ qzid, body }) => (approved ? (approved[qzid] ?? 0) : body.annual_minor));
  const groups = Map.groupBy(bucketLines(report.lines), ({ head, name }) => head ?? name);
  // The first line of a group lends its id, head and name to the whole group, while the amount is
  // the sum of all its lines.
  const kept = [...groups].flatMap(([key, group]) => {
    const [first] = group;
    const before = amountBefore(key);
    const delta_minor = sumBy(group, (line) => line.budget_minor) - before;
    return first ? { line: first.qzid, head: first.head, name: first.name, before, delta_minor } : [];
  });
  // Heads of last year that this year lacks fall by their full amount: 300,000 before gives
  // -300,000. bucketLines is asked about the row so that both years leave out the same kinds of
  // line.
  const dropped = [...rowsBefore].flatMap(([key, [first]]) => {
    if (!first || groups.has(key) || bucketLines([first.body]).length === 0) return [];
    const before = amountBefore(key);
    return { line: first.qzid, head: first.body.head ?? null, name: first.body.name, before, delta_minor: -before };
  });
  const lines = [...kept, ...dropped];
  const before = sumBy(lines, (line) => line.before);
  const delta_minor = sumBy(lines, (line) => line.delta_minor);
  // Unchanged lines are removed here, after both sums, because they belong in the base of the
  // percentage. A rise of 400,000 on 2,000,000 gives 2000, or 20%.
  return {
    against: { fiscal_year: previous.fy },
    delta_minor,
    delta_bp: before === 0 ? null : Math.round((delta_minor * 10_000) / before),
    lines: lines.filter((line) => line.delta_minor !== 0),
  };
}

/** The three largest rises, and the other changes: the remaining rises, then the falls. */
export function topRises<Row extends Change>(lines: readonly Row[]): { top: Row[]; rest: Row[] } {
  // filter makes a new array, so sorting in place does not disturb the caller's list.
  const rises = lines.filter((line) => line.delta_minor > 0).sort((one, other) => other.delta_minor - one.delta_minor);
  // Falls keep the order in which they came. A line with no change is in neither list, which
  // leaves the sums of both equal to the whole change.
  return { top: rises.slice(0, 3), rest: [...rises.slice(3), ...lines.filter((line) => line.delta_minor < 0)] };
}

export function changeRow(what: Content, why: Content, change: Content): HTMLElement {
  return el('div', { class: 'b2-change' }, el('div', {}, what, why && muted(why)), el('div', {}, change));
}

/** Parted by dots, and broken only between them, so that no amount loses its sign. */
export function phrases(each: readonly string[]): Content {
  return each.flatMap((words, index) => [index > 0 && ' · ', el('span', { class: 'b2-phrase' }, words)]);
}

export function changeList(title: string, ...rows: Content[]): HTMLElement {
  return el('div', { class: 'b2-changes' }, el('h4', {}, title), ...rows);
}

export function changedCompact(ctx: YearContext, title?: string): HTMLElement | null {
  // The report's own changes come first, then those of the version, and the comparison with the
  // year before is the last resort.
  const changes: Comparison | null = ctx.report.changes ?? versionChanges(ctx) ?? approvedChanges(ctx);
  if (!changes) return null;
  const ccy = ctx.report.plan.currency;
  const { top, rest } = topRises(changes.lines);
  // The heading is rounded to whole units while the rows below get exact amounts: a change of
  // 2,650 goes into the heading as 2,700.
  const total = `${screenSigned0(toWholeUnits(changes.delta_minor), ccy)}${pctBp(changes.delta_bp)}`;
  const others = phrases(rest.map((line) => `${line.head ?? line.name} ${sgn(line.delta_minor, ccy)}`));
  // The other lines share one row, so their rises and falls are set off against each other in this
  // figure.
  const othersChange = sumBy(rest, (line) => line.delta_minor);
  return card(
    { title },
    changeList(
      `What changed against the ${changes.against.fiscal_year} budget · ${total}`,
      top.map((line) => changeRow(lineName(line.name, line.head), null, strong(sgn(line.delta_minor, ccy)))),
      rest.length > 0 && changeRow(plural(rest.length, 'more line'), others, strong(sgn(othersChange, ccy))),
    ),
  );
}
