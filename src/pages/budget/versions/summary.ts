/** The plain Versions tab: each line's original figure against today's, every version, and the moves. */
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { list } from '#pages/kit/list';
import { muted, toned } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { type Bucket, headInfo } from '#shared/budget/heads';
import { sortLines } from '#shared/budget/plan/bodies';
import type { VersionBody } from '#shared/budget/plan/records';
import { format } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import type { TimeZone } from '#shared/zones';
import type { BudgetContext } from '../frame/context';
import { lineTable, type TableRow } from '../parts/line-table';
import { note } from '../parts/text';
import { BUCKET_WORDS, ownLines } from '../words/lines';
import { screenMoney0, screenSigned0 } from '../words/money';
import { type Event, eventRow, versionsOf } from './history';
import { movesCard } from './moves-card';
import type { Move } from './waiting-move';

/**
 * Draws the Versions tab from the plan's versions, live lines and moves. versionsView passes the
 * versions to comparedLines, which pairs the first version's figures with today's lines and asks
 * reasonsOf for an explanation; comparisonRows then groups the result by bucket with subtotals.
 * Current figures come from the live lines, not from the last version, so applied moves are
 * included. The versions must run from oldest to newest, because both the original and the
 * step-by-step reasons depend on position.
 */
interface ComparedLine {
  name: string;
  sub: string;
  bucket: Bucket;
  original: number;
  current: number;
  why: string;
}

/**
 * Undefined means that the version has no such line, which differs from a line with a year of
 * zero. comparedLines needs that difference to mark a line as added after v1.
 */
function figureIn(version: VersionBody | undefined, line: string): number | undefined {
  return version?.lines.find((each) => each.line === line)?.annual_minor;
}

/** The moves of a line, then the revisions that changed it. */
export function reasonsOf(line: string, versions: readonly VersionBody[], moves: readonly Move[], ccy: string): string {
  // Only applied moves count, seen from this line's side: the same move reads "moved out" for its
  // source and "moved in" for its target.
  const moved = moves
    .filter(({ state, from, to }) => state === 'applied' && (from === line || to === line))
    .map(({ from, amount_minor, reason }) =>
      joinPresent([`${from === line ? 'moved out' : 'moved in'} ${screenMoney0(amount_minor, ccy)}`, reason], ': '),
    );
  // Dropping the first version shifts the positions by one, so `versions[index]` is the version
  // just before `version`: at index 0, v2 is compared with v1.
  const revised = versions.slice(1).map((version, index) => {
    // A missing line counts as zero, so adding or removing a line shows as a change unless its
    // year was zero.
    const isChanged = (figureIn(version, line) ?? 0) !== (figureIn(versions[index], line) ?? 0);
    return isChanged && version.reason && `v${version.version}: ${version.reason}`;
  });
  return joinPresent([...moved, ...revised]);
}

export function comparedLines(ctx: BudgetContext, versions: readonly VersionBody[]): ComparedLine[] {
  const { lines = [], moves = [] } = ctx.detail ?? {};
  const live = sortLines(lines).map(({ qzid, body: { name, head, bucket, annual_minor, note: remark } }) => {
    const original = figureIn(versions[0], qzid);
    // Used only when no move or revision explains the line. An unchanged figure needs no words;
    // otherwise the line's own remark is shown, and an empty remark gives way to the general
    // phrase.
    const unexplained = annual_minor === (original ?? 0) ? '' : remark || 'Changed in a revision';
    return {
      name,
      sub: joinPresent([head, original === undefined && 'added after v1']),
      bucket,
      original: original ?? 0,
      current: annual_minor,
      why: reasonsOf(qzid, versions, moves, ctx.ccy()) || unexplained,
    };
  });
  // Without the lines taken out since, the first column would not add up to the original.
  const removed = (versions[0]?.lines ?? [])
    .filter(({ line }) => !lines.some(({ qzid }) => qzid === line))
    .map(({ line, head, bucket, annual_minor: original }) => ({
      name: headInfo(head)?.name ?? 'A line',
      sub: joinPresent([head, 'removed after v1']),
      bucket,
      original,
      current: 0,
      why: reasonsOf(line, versions, moves, ctx.ccy()) || 'Changed in a revision',
    }));
  // Removed lines come last, and stay last within their bucket because the later filter keeps this
  // order.
  return [...live, ...removed];
}

function comparisonRows(ctx: BudgetContext, lines: readonly ComparedLine[]): TableRow[] {
  const ccy = ctx.ccy();
  const figures = (some: readonly ComparedLine[]) => {
    const [original, current] = [sumBy(some, (line) => line.original), sumBy(some, (line) => line.current)];
    // More budget than the original is toned as bad and less as good. With 500 before and 650 now,
    // the cell shows 150 in the bad tone; equal sums show a dash.
    const change =
      current === original ? '—' : toned(current > original ? 'bad' : 'ok', screenSigned0(current - original, ccy));
    return [screenMoney0(original, ccy), screenMoney0(current, ccy), change];
  };
  // A vessel splits its lines into two buckets, any other kind uses one. A line in a bucket
  // outside this list gets no row.
  const buckets: Bucket[] = ctx.st.kind === 'vessel' ? ['planned', 'operational'] : ['single'];
  const sections = buckets.flatMap((bucket): TableRow[] => {
    const own = lines.filter((line) => line.bucket === bucket);
    const rows = own.map((line) => [[line.name, el('div', {}, muted(line.sub))], ...figures([line]), line.why]);
    // An empty bucket gives neither rows nor a subtotal.
    return own.length > 0 ? [...rows, { total: [BUCKET_WORDS[bucket], ...figures(own)] }] : [];
  });
  return [...sections, { total: ['Total', ...figures(ownLines(lines))] }];
}

function versionEvent(body: VersionBody, ccy: string, timeZone: TimeZone): Event {
  const { version, kind, approved, told, reason } = body;
  // Joins the date on only when there is one, so a stamp without a time leaves the words without a
  // dangling "on".
  const on = (words: string, at?: string) => joinPresent([words, at && format('date', at, ccy, timeZone)], ' on ');
  // Here "migration" stands in the place of a person, so this version is described as carried over
  // instead of approved by the owner.
  const approval =
    approved?.by === 'migration' ? 'Carried over from the Budget beta' : on('Approved by the owner', approved?.at);
  return {
    word: `v${version}`,
    tone: 'neutral',
    title: version === 1 ? 'The original' : reason || 'A revision',
    detail: kind === 'approved' ? approval : on('Applied, the owner told', told?.at),
    amount: screenMoney0(body.total_minor, ccy),
  };
}

export function versionsView(ctx: BudgetContext): Content {
  const { detail } = ctx;
  const versions = versionsOf(ctx);
  // With no versions this is undefined, and the early return below keeps the comparison from
  // running without an original.
  const [original] = versions;
  if (!original) {
    const words = detail?.carried
      ? `The beta’s plan becomes version 1 once ${SERVICE_NAME} has carried it over.`
      : 'No version yet: the first is made when the owner approves the plan.';
    return [card({ title: 'Versions' }, note(words)), detail && movesCard(ctx)];
  }
  // Moves that are still waiting or were declined do not count, since they changed no figure.
  const isUntouched = versions.length === 1 && !detail?.moves.some(({ state }) => state === 'applied');
  // The newest version is listed first. toReversed returns a copy, which matters because
  // comparedLines still needs the oldest one at the start.
  const events = versions.toReversed().map((version) => versionEvent(version, ctx.ccy(), ctx.report?.plan.time_zone));
  return [
    card(
      {
        title: joinPresent(['Original · Current · Δ', isUntouched && 'no revision and no move yet']),
        flush: true,
        footer: note(
          'Current is the plan as it stands: the last version and every move applied since. A move changes budgets, never what the year is projected to spend.',
        ),
      },
      lineTable(
        ['Line', `Original · v${original.version}`, 'Current', 'Δ', 'Why'],
        comparisonRows(ctx, comparedLines(ctx, versions)),
        { words: true },
      ),
    ),
    card({ title: 'Every version', flush: true }, list(events.map((event) => eventRow(event, { narrow: true })))),
    movesCard(ctx),
  ];
}
