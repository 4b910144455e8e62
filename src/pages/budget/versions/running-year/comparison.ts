/** How the plan in force differs from its first version, and what its latest revision did. */

import { monthsInto } from '#shared/budget/engine/calendar';
import { headInfo } from '#shared/budget/heads';
import type { Bucket, Keyed, LineBody, PlanBody, VersionBody, VersionLine } from '#shared/budget/plan/records';
import type { ReportPlan } from '#shared/budget/report/records';
import { moveMonths } from '#shared/budget/rules/move-months';
import { indexBy, range, sum, sumBy } from '#shared/collections';
import { compareText, joinPresent, plural } from '#shared/text';
import { dayOf, local } from '#shared/zones';
import type { Move } from '../waiting-move';

export interface History {
  plan: Pick<ReportPlan, 'fiscal_year' | 'start_month' | 'time_zone'>;
  original: VersionBody;
  /** The version that the current one replaced. */
  previous: VersionBody;
  current: VersionBody;
  revision: PlanBody['revision'];
  lines: readonly Keyed<LineBody>[];
  /** The most recently changed first. */
  moves: readonly Move[];
}

export interface ComparedLine {
  id: string;
  name: string;
  head: string | null;
  bucket: Bucket;
  original: number;
  current: number;
  fate: 'kept' | 'added' | 'removed';
  /** The latest applied move that took from it or gave to it. */
  move: Move | undefined;
  /** What all moves together gave it. */
  moved: number;
}

function appliedMoves({ moves }: History): Move[] {
  return moves.filter(({ state }) => state === 'applied');
}

/** The first version's lines in its order, then those added since. */
export function comparedLines(history: History): ComparedLine[] {
  const before = indexBy(history.original.lines, ({ line }) => line);
  const now = indexBy(history.lines, ({ qzid }) => qzid);
  const moves = appliedMoves(history);
  return [...new Set([...before.keys(), ...now.keys()])].map((id) => {
    const [was, body] = [before.get(id), now.get(id)?.body];
    const head = was?.head ?? body?.head ?? null;
    const fate = was ? 'kept' : 'added';
    return {
      id,
      name: body?.name ?? headInfo(head)?.name ?? 'A line',
      head,
      bucket: body?.bucket ?? was?.bucket ?? 'single',
      original: was?.annual_minor ?? 0,
      current: body?.annual_minor ?? 0,
      fate: body ? fate : 'removed',
      move: moves.find(({ from, to }) => from === id || to === id),
      moved: sumBy(moves, ({ from, to, amount_minor }) => (Number(to === id) - Number(from === id)) * amount_minor),
    };
  });
}

export function isChanged({ original, current, fate }: ComparedLine): boolean {
  return original !== current || fate !== 'kept';
}

/** Each line's months as the revision found them: the previous version's, with the moves made until it was opened. */
function monthsFound(history: History): Map<string, readonly number[]> {
  const { plan, previous, revision } = history;
  const months = new Map<string, readonly number[]>(previous.lines.map((line) => [line.line, line.monthly_minor]));
  const frozenAt = previous.approved?.at ?? previous.told?.at ?? '';
  const moves = appliedMoves(history)
    .flatMap(({ decided, ...move }) =>
      decided && decided.at > frozenAt && (!revision || decided.at <= revision.at) ? { ...move, at: decided.at } : [],
    )
    .sort((one, other) => compareText(one.at, other.at));
  for (const { from, to, amount_minor, at } of moves) {
    for (const [line, change] of [
      [from, -amount_minor],
      [to, amount_minor],
    ] as const) {
      const monthly_minor = months.get(line);
      const as_of = dayOf(at, plan.time_zone);
      const moved = monthly_minor && moveMonths({ ...plan, as_of, monthly_minor, amount_minor: change });
      if (moved && !moved.refused) months.set(line, moved.monthly_minor);
    }
  }
  return months;
}

export interface Revised {
  /** Every line has the year that the revision found. */
  keepsYears: boolean;
  /** `months` are fiscal months, counted from 0. */
  moved: { line: VersionLine; before: readonly number[]; months: number[] }[];
}

/** Null while the first version is in force. The version is read as it was frozen, since later moves are not its doing. */
export function revised(history: History): Revised | null {
  const { plan, current, revision } = history;
  if (current.version <= 1) return null;
  const found = monthsFound(history);
  const opened = revision && local(revision.at, plan.time_zone);
  const firstMonth = opened ? monthsInto(plan, opened.year, opened.month) + 1 : 0;
  const moved = current.lines.flatMap((line) => {
    const before = found.get(line.line) ?? line.monthly_minor;
    const months = range(12).filter((month) => month >= firstMonth && before[month] !== line.monthly_minor[month]);
    return months.length > 0 ? { line, before, months } : [];
  });
  const isKept = ({ line, annual_minor }: VersionLine) =>
    found.has(line) && sum(found.get(line) ?? []) === annual_minor;
  return { keepsYears: current.lines.length === found.size && current.lines.every(isKept), moved };
}

/** Claims no more than the figures bear out. */
export function comparisonNote(history: History, lines: readonly ComparedLine[], revision: Revised | null): string {
  const moves = appliedMoves(history);
  const count = lines.filter((line) => line.move && isChanged(line)).length;
  const isPlanned = (id: string) => Number(lines.find((line) => line.id === id)?.bucket === 'planned');
  const crossed = sumBy(moves, ({ from, to, amount_minor }) => (isPlanned(to) - isPlanned(from)) * amount_minor);
  return joinPresent(
    [
      moves.length > 0 &&
        `The moves change ${count === 2 ? 'two lines' : plural(count, 'line')}${crossed === 0 ? ' and no bucket' : ''}.`,
      revision?.keepsYears &&
        'The revision moved months only, so the year, the buckets and the projection stay as they were.',
    ],
    ' ',
  );
}
