/** The running year's tables: original against current, and the months that a revision moved. */
import type { RevisionMonths } from '#core/budget/views/facts';
import { card } from '#pages/kit/card';
import { range, sumBy } from '#shared/collections';
import { compareText, joinPresent, joinWords, plural } from '#shared/text';
import { MONTH_NAMES, monthName, shortMonthName } from '#shared/written-days';
import { dayOf } from '#shared/zones';
import { signed2 } from '../../approval/story-tables';
import type { YearContext } from '../../frame/context';
import { bodyOf, bucketLines, setAsideIn } from '../../frame/plan-lines';
import { lineName, lineTable } from '../../parts/line-table';
import { note } from '../../parts/text';
import { quoted } from '../../words/approvals';
import { fiscalMonthName } from '../../words/days';
import { mx, screenMoney0, screenMoney2, sgn } from '../../words/money';
import { type ComparedLine, comparedLines, comparisonNote, type History, isChanged, type Revised } from './comparison';
import { appliedWords } from './words';

/**
 * Builds the card that sets the running year's first version against the current one, and the
 * cards that list the month amounts a revision shifted. comparisonCard splits the compared lines
 * into changed and unchanged, sums both with one helper, and asks whyChanged or sameYearWords for
 * the last column. monthsCard works from the plan's own history, servedMonthsCard from entries
 * already reported per line and month. Both finish in monthsCardOf, so title and footer stay
 * alike. Nothing is stored between calls.
 */
const FATE_WORDS = { kept: 'Changed by hand', added: 'Added after v1', removed: 'Removed after v1' };
const UNMOVED = 'Past months, the plan to date, what is left and every projection do not move.';

/**
 * Expects in `above` just the changed lines already drawn, in table order, because the wording
 * depends on what the reader has seen. A line without a move, or one added or removed after v1,
 * gets the fixed words for its fate.
 */
function whyChanged(ctx: YearContext, line: ComparedLine, above: readonly ComparedLine[]): string {
  const { move, fate, original, current, moved } = line;
  if (!move || fate !== 'kept') return FATE_WORDS[fate];
  // Moves are compared as objects, so both ends of a move must carry the same object. Added and
  // removed lines are passed over, since their rows never print the reason that "the same move"
  // would point back to.
  const isNamed = above.some((other) => other.fate === 'kept' && other.move === move);
  const which = isNamed ? ['the same move'] : [quoted(move.reason), appliedWords(ctx, move)];
  // Whatever the move does not explain counts as a change by hand. With original 1000, current
  // 1300 and moved 200, the difference of 300 is not 200, so the words name the remaining 100.
  // When the move explains everything, this is false and adds no words.
  const byHand = current - original !== moved && `${sgn(current - original - moved, ctx.ccy())} changed by hand`;
  return joinPresent(['A move between lines', ...which, byHand]);
}

/**
 * Covers the lines whose year did not change. A revision can still have shifted such a line
 * between months, so each is looked up by id among the revision's moved rows. Without a revision,
 * or without a match, the answer is plain "Same year".
 */
function sameYearWords({ plan, current }: History, same: readonly ComparedLine[], revision: Revised | null): string {
  const shifted = same.flatMap((line) => {
    const months = revision?.moved.find((row) => row.line.line === line.id)?.months;
    return months ? { name: line.head ? `${line.name} (${line.head})` : line.name, months } : [];
  });
  if (!shifted[0]) return 'Same year';
  const months = joinWords(shifted[0].months.map((month) => fiscalMonthName(plan.start_month, month).slice(0, 3)));
  return `Same year; ${shifted.map(({ name }) => name).join(', ')} moves only its ${months} months (v${current.version})`;
}

export function comparisonCard(ctx: YearContext, history: History, revision: Revised | null): HTMLElement {
  const { original, current } = history;
  const ccy = ctx.ccy();
  // The reserve bucket goes before the split, so it can appear neither among the changed lines nor
  // in the line counts. Its figures come back in the "Set aside" row, taken from the plan instead
  // of from the lines.
  const lines = comparedLines(history).filter(({ bucket }) => bucket !== 'apa');
  const changed = lines.filter(isChanged);
  // The reserve has its own row, and with it the rows would not add up to the total.
  const same = bucketLines(lines).filter((line) => !isChanged(line));
  // Takes a list of pairs, so the total, a bucket, a single line and the hand-built reserve pair
  // share one calculation. The difference is current minus original: a rise is positive.
  const figures = (some: readonly Pick<ComparedLine, 'original' | 'current'>[]) => {
    const [before, now] = [sumBy(some, (line) => line.original), sumBy(some, (line) => line.current)];
    return [mx(before, ccy), mx(now, ccy), sgn(now - before, ccy)];
  };
  const inBucket = (wanted: string) => figures(lines.filter(({ bucket }) => bucket === wanted));
  // The current target comes from the report, the original one from the first version. A plan
  // without a reserve counts as zero.
  const setAside = ctx.report.reserve?.target_annual_minor ?? 0;
  const words = comparisonNote(history, lines, revision);
  return card(
    { title: 'Original · Current · Δ', flush: true, footer: words && note(words) },
    lineTable(
      ['', 'Original · v1', current.version === 1 ? 'Current' : `Current · v${current.version}`, 'Δ', 'Why'],
      [
        { group: 'Buckets' },
        { total: ['Total', ...figures(bucketLines(lines)), '—'] },
        ['Planned', ...inBucket('planned'), '—'],
        ['Operational', ...inBucket('operational'), '—'],
        ['Set aside', ...figures([{ original: setAsideIn(ctx, original), current: setAside }]), '—'],
        { group: 'Lines that changed' },
        ...changed.map((line, index) => [
          lineName(line.name, line.head),
          ...figures([line]),
          whyChanged(ctx, line, changed.slice(0, index)),
        ]),
        [
          lineName('Every other line', plural(same.length, 'line')),
          ...figures(same),
          sameYearWords(history, same, revision),
        ],
      ],
      { words: true },
    ),
  );
}

function monthsCardOf(version: number, words: string | false, table: HTMLElement): HTMLElement {
  return card({ title: `What v${version} moved · the months`, flush: true, footer: words && note(words) }, table);
}

export function monthsCard(ctx: YearContext, history: History, { moved, keepsYears }: Revised): HTMLElement | null {
  if (moved.length === 0) return null;
  const { plan, previous, current, revision } = history;
  // The default covers a month that the list of monthly amounts does not hold: it prints as zero.
  const money = (minor = 0) => screenMoney2(minor, ctx.ccy());
  // Gathers the months that at least one line moved, in fiscal order. Each row then prints all of
  // them: if one line moved months 3 and 4 and another only 4, both rows show two amounts, which
  // keeps them in step with the heading.
  const months = range(12).filter((month) => moved.some((row) => row.months.includes(month)));
  const label = joinPresent(months.map((month) => fiscalMonthName(plan.start_month, month).slice(0, 3)));
  const amounts = (monthly: readonly number[]) => joinPresent(months.map((month) => money(monthly[month])));
  const rows = moved.map(({ line, before }) => {
    const body = bodyOf(ctx, line.line);
    const year = money(body?.annual_minor ?? line.annual_minor);
    return [lineName(body?.name ?? 'A line', line.head), year, amounts(before), amounts(line.monthly_minor)];
  });
  // The instant is turned into a day in the plan's time zone first, because near midnight at a
  // month's end another zone could name a different month.
  const after = revision ? monthName(dayOf(revision.at, plan.time_zone)) : 'the revision month';
  const table = lineTable(['Line', 'Year', `${label} · v${previous.version}`, `${label} · v${current.version}`], rows);
  table.classList.add('b2-month-lists');
  return monthsCardOf(
    current.version,
    keepsYears &&
      `The revision reshapes only the lines that count charter nights, and only the months after ${after}. ${UNMOVED}`,
    table,
  );
}

/** The same months as the network service reports them. */
export function servedMonthsCard(ctx: YearContext, moved: RevisionMonths['moved'], version: number): HTMLElement {
  const ccy = ctx.ccy();
  // Groups keep the order in which lines first appear. Within a group the months sort as text,
  // which is also time order because the year comes first.
  const groups = [...Map.groupBy(moved, ({ line }) => line)].map(([line, entries]) => ({
    body: bodyOf(ctx, line),
    months: entries.toSorted((one, other) => compareText(one.month, other.month)),
  }));
  const rows = groups.map(({ body, months }) => {
    // Each column is built from the same sorted entries, so the first amount in one column belongs
    // to the first month in the others.
    const each = (words: (entry: RevisionMonths['moved'][number]) => string) => joinPresent(months.map(words));
    return [
      joinPresent([
        joinPresent([months[0]?.head, body?.name ?? months[0]?.name], ' '),
        each(({ month }) => shortMonthName(month)),
      ]),
      each(({ was_minor }) => screenMoney2(was_minor, ccy)),
      each(({ now_minor }) => screenMoney2(now_minor, ccy)),
      each(({ was_minor, now_minor }) => signed2(now_minor - was_minor, ccy)),
      body && `the year stays ${screenMoney0(body.annual_minor, ccy)}`,
    ];
  });
  const first = groups[0]?.months[0]?.month;
  // Names the month before the first one moved. For month 11 the index is 9, which is October; for
  // January it is -1, which `at` reads from the end as December.
  const after = first ? `, and only the months after ${MONTH_NAMES.at(Number(first.slice(5, 7)) - 2)}` : '';
  return monthsCardOf(
    version,
    `Only lines that count charter nights move${after}. ${UNMOVED}`,
    lineTable(['Line', 'As the revision found it', `v${version}`, 'Δ', 'Why'], rows, { words: true }),
  );
}
