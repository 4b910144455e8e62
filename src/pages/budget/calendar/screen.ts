/** The Calendar tab: how the yacht works through her year. */
import './calendar.css';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { toast, toastError } from '#pages/kit/toast';
import { PATTERN_KEYS, PATTERNS, type PatternKey, patternOf } from '#shared/budget/plan/patterns';
import type { Season } from '#shared/budget/plan/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { capitalize } from '#shared/text';
import { type BudgetContext, hasReport, isViewOnly, type YearContext } from '../frame/context';
import { lwPrevPeriods } from '../owner/calendar-cards';
import { lwCurve } from '../owner/overview-notes';
import { note } from '../parts/text';
import { atWords } from '../words/days';
import { ownerName } from '../words/people';
import { seasonList } from '../words/seasons';
import { mayEdit } from './rights';
import { seasonName, windowWords } from './season-list';
import { shapeSheet } from './shape-sheet';
import { draftLink, yearCard } from './year-card';

const SHAPES_SET = 'qz-2026.11';
const { patterns: PATTERN_WORDS } = WORDS_0250.seasons;

/**
 * Returns the tab's blocks from top to bottom. Without a report there is no plan to read, so the
 * empty state comes back before anything touches ctx.report. A block that does not apply leaves
 * false, null or undefined in its place in the array.
 */
export function calendarView(ctx: BudgetContext): Content {
  if (!hasReport(ctx)) return card({}, emptyState({ text: 'The calendar shows once the year has a plan.' }));
  // The flag asks for the shape sheet once. It is cleared before the sheet opens, so drawing the
  // view again with the same ui does not open a second one. The view does not wait for the sheet,
  // and a failed load ends in an error toast instead of an unhandled rejection.
  if (ctx.ui['cal.shape']) {
    ctx.ui['cal.shape'] = undefined;
    shapeSheet(ctx).catch(toastError);
  }
  const previous = ctx.detail?.previous;
  // The second year card needs the calendar to be copied from exactly the previous year held in
  // detail: with previous.fy 2025, a from_fy of 2025 shows it, while 2024 or no copy does not.
  // Otherwise a view-only reader gets lwPrevPeriods in that place.
  const isCopiedFrom = previous && previous.fy === ctx.detail?.plan.body.calendar_copied?.from_fy;
  const curve = isViewOnly(ctx) ? lwCurve(ctx) : null;
  return [
    ctx.report.plan.status === 'draft' && askedBanner(ctx),
    note('Charters come from the Charter module.'),
    curve && note(curve),
    patternCard(ctx),
    yearCard(ctx),
    isCopiedFrom ? yearCard(ctx, previous) : isViewOnly(ctx) && lwPrevPeriods(ctx),
  ];
}

function askedBanner(ctx: YearContext): HTMLElement | null {
  const { changes_asked: asked, time_zone } = ctx.report.plan;
  if (!asked) return null;
  const owner = capitalize(ownerName(ctx));
  return banner({
    tone: 'warn',
    title: `${owner} asked for changes on Budget ${ctx.fy} ${atWords(asked.at, time_zone)}: “${asked.comment}”`,
    text: `The ${ctx.fy} plan is a draft again. New periods count in its months once you shape them.`,
    actions: draftLink(ctx),
  });
}

function sampleWords(seasons: readonly Season[]): string {
  if (seasons.length < 2) return PATTERN_WORDS.typical;
  return `sample: ${seasons.map((season) => `${seasonName(season)} ${windowWords(season)}`).join(' + ')}`;
}

/**
 * The row that matches the plan's profile shows the year's own seasons and takes no action, so the
 * current pattern cannot be chosen again. The other rows show the sample seasons of their pattern.
 */
function patternCard(ctx: YearContext): HTMLElement {
  const hers = patternOf(ctx.report.plan.profile);
  const seasons = seasonList(ctx).map((season) => `${season.label} ${windowWords(season)}`);
  const rows = PATTERN_KEYS.map((key) => {
    const title = PATTERN_WORDS[key];
    if (key === hers) {
      const subtitle = `${ctx.label} · ${seasons.join(' + ') || 'no season'}`;
      return listRow({ title, subtitle, selected: true, end: chip('Hers', 'accent') });
    }
    // setPattern does not check rights itself. Leaving the handler out for a reader is what keeps
    // the change to editors here.
    const onOpen = mayEdit(ctx) ? () => setPattern(ctx, key) : undefined;
    return listRow({ title, subtitle: sampleWords(PATTERNS[key].seasons), key, onOpen });
  });
  return card(
    { title: 'How she works · pattern', subtitle: 'a typical year, by month', class: 'b2-patterns' },
    list(rows),
    note(
      'The pattern sets the default seasons and the month shapes used when a year has no periods. ',
      `Shapes are Tolvik estimates (set ${SHAPES_SET}). Her year still comes from her own calendar below.`,
    ),
  );
}

/**
 * Asks, writes, then announces and reloads. Declining ends before the bridge is called, and a
 * refused answer is thrown, so neither the toast nor the reload runs for a pattern that was not
 * accepted.
 */
async function setPattern(ctx: BudgetContext, key: PatternKey): Promise<void> {
  const label = PATTERN_WORDS[key];
  const isSure = await confirmSheet({
    title: `Make ${label} her pattern?`,
    message:
      'Its seasons and month shapes become the defaults of a year without periods; her own calendar still sets her year.',
    confirmLabel: 'Make it hers',
  });
  if (!isSure) return;
  const answer = await bridge.b0250Pattern(ctx.mcId, ctx.fy, key);
  if (!answer.ok) throw new Error(answer.error);
  toast(`${label} is her pattern`);
  await ctx.reload();
}
