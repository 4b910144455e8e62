/** One fiscal year as a ribbon of months, seasons and periods, with what there is to say of them. */

import { bandLegend, bandWords, seasonStretches } from '#pages/charts/budget/ribbon';
import { bandColor } from '#pages/charts/budget/words';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { failedState } from '#pages/kit/states';
import type { Tone } from '#pages/kit/tone';
import type { PeriodRow, PlanBody, PlanStatus } from '#shared/budget/plan/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { range } from '#shared/collections';
import { addDays, addMonths, daysBetween } from '#shared/days';
import { capitalize, joinPresent, plural } from '#shared/text';
import { clamp, numberOr } from '#shared/values';
import { dayLong, shortMonthName } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import type { BudgetContext, YearContext } from '../frame/context';
import { yearWindow } from '../frame/windows';
import { note } from '../parts/text';
import { shownVersion } from '../words/approvals';
import { spanOf } from '../words/days';
import { personName } from '../words/people';
import { seasonList } from '../words/seasons';
import {
  bandOf,
  heldPeriods,
  kindInSentence,
  ofKind,
  openCharterInItsYear,
  periodRow,
  spansOf,
  tripWords,
} from './periods';
import { mayEdit } from './rights';
import { windowWords } from './season-list';
import { openSeasons } from './seasons-sheet';
import { shapeSheet } from './shape-sheet';

/**
 * Either the plan's own year, built from the report, or another year given by the caller.
 * `version` is read only for the approved and proposed chips.
 */
type Year = { fy: number; status: PlanStatus; version: number };
type CalendarCopy = NonNullable<PlanBody['calendar_copied']>;

const { kinds: KINDS } = WORDS_0250.seasons;
/**
 * The order here is the order of the sentences in the note, and of the kinds named as missing.
 */
const STAYS = ['yard', 'laid_up', 'delivery'] as const;
/** Fifty-two weeks, so that a copied trip keeps its weekdays. */
const USUAL_SHIFT_DAYS = 364;
/**
 * In percent of the year. One day of 365 is about 0.27% and two are 0.55%, so both are widened to
 * 0.6% to stay visible; three days, at 0.82%, keep their true width.
 */
const NARROWEST_BAND_PCT = 0.6;

/** The card of the plan's own year, or of the one given. */
export function yearCard(ctx: YearContext, other?: Year): HTMLElement {
  const { plan } = ctx.report;
  const year = other ?? { fy: plan.fiscal_year, status: plan.status, version: shownVersion(plan) };
  // The answer and the error are used apart. Without an answer the ribbon still shows its months
  // and seasons, only with no bands, and the sentences are left out.
  const { answer: periods, error } = heldPeriods(ctx, year.fy);
  // The record of a copy belongs to the plan of this context, so a card for another year must not
  // tell it.
  const copy = other ? null : ctx.detail?.plan.body.calendar_copied;
  return card(
    {
      title: `Her year · ${year.fy}`,
      chips: yearChip(year, !other && plan.changes_asked !== null),
      actions: button('Seasons…', { onClick: () => openSeasons(ctx) }),
    },
    bandLegend([
      ['charter', `${KINDS.charter} · from the Charter module`],
      ['owner_trip', KINDS.owner_trip],
      ['yard', KINDS.yard],
      ['laid_up', KINDS.laid_up],
    ]),
    yearRibbon(ctx, year.fy, periods ?? []),
    error && failedState(error, { onRetry: ctx.reload }),
    periods && periodWords(ctx, year.fy, periods, copy ?? null),
    periods && nextCharter(ctx, periods),
    note('Charter bands are read-only here: they come from the Charter module. Click one to open it in Charters.'),
  );
}

export function draftLink(ctx: BudgetContext): HTMLElement {
  return linkButton(`Open the ${ctx.fy} draft`, () => ctx.go('planned'));
}

/**
 * Builds the four looks and picks one by status. A version of 0 is shown as v1, and
 * `wereChangesAsked` matters for a draft alone.
 */
function yearChip({ status, version }: Year, wereChangesAsked: boolean): HTMLElement {
  const chips: Record<PlanStatus, [string, Tone]> = {
    approved: [`Approved v${version || 1}`, 'ok'],
    proposed: [`Proposed v${version || 1}`, 'busy'],
    revising: ['Revising', 'warn'],
    draft: wereChangesAsked ? ['Draft · changes asked', 'warn'] : ['Draft', 'neutral'],
  };
  return chip(...chips[status]);
}

function yearRibbon(ctx: YearContext, fy: number, periods: readonly PeriodRow[]): HTMLElement {
  const year = yearWindow({ fiscal_year: fy, start_month: ctx.report.plan.start_month });
  // How far into the year a day lies, in percent: 73 days into a year of 365 is 20%. The clamp
  // cuts a period that begins before the year or runs past it at the ribbon's edge.
  const place = (day: string) => clamp((daysBetween(year.from, day) * 100) / year.days, 0, 100);
  // `to` is the last day and belongs to the period, so the band runs to the start of the day
  // after. Seven days, from day 73 through day 79, are 7/365, or 1.92% wide.
  const over = ({ from, to }: { from: string; to: string }) =>
    `left: ${place(from)}%; width: ${Math.max(NARROWEST_BAND_PCT, place(addDays(to, 1)) - place(from))}%`;

  // A season can fall into several stretches within one year; each gets its own element, with the
  // same title.
  const shades = seasonList(ctx).flatMap((season) =>
    seasonStretches([season], year.from, year.to).map((stretch) =>
      el('i', { class: 'b2-year-season', style: over(stretch), title: `${season.label} ${windowWords(season)}` }),
    ),
  );
  const bands = periods.map((period) => {
    const band = bandOf(period);
    const words = bandWords(band);
    const look = {
      class: 'b2-year-band',
      style: `${over(band)}; color: ${bandColor(band.kind)}`,
      title: words,
      'aria-label': words,
    };
    // Only a charter opens something, so only a charter becomes a button. The rest are images to a
    // screen reader, which makes their label readable though they hold no text.
    if (band.kind !== 'charter') return el('span', { ...look, role: 'img' });
    const opener = el('button', { ...look, type: 'button' });
    opener.addEventListener('click', () => openCharterInItsYear(ctx, period));
    return opener;
  });
  // Counted from the first day of the fiscal year and not from January, so the names follow the
  // plan's start month.
  const months = range(12).map((index) =>
    el('span', { class: 'b2-year-month' }, shortMonthName(addMonths(year.from, index))),
  );
  return el('div', { class: 'b2-year', role: 'group', 'aria-label': `Her year ${fy} by month` }, months, shades, bands);
}

/**
 * Puts into one note the story of the copy or the plain trips, then the stays there are, then
 * those that are missing. The two copy rows follow only when the story is told.
 */
function periodWords(ctx: YearContext, fy: number, periods: readonly PeriodRow[], copy: CalendarCopy | null): Child[] {
  const trips = ofKind(periods, 'owner_trip');
  const lastTrip = trips.at(-1);
  // `every` holds for an empty list too, so a last trip is asked for as well. A single trip that
  // was not copied brings back the plain "Owner trips" sentence.
  const isStory = copy && lastTrip && trips.every(({ body }) => body.copied);
  const stays = STAYS.map((kind) => ({ kind, spans: spansOf(ofKind(periods, kind)) }));
  const missing = stays.filter(({ spans }) => !spans).map(({ kind }) => `no ${kindInSentence(kind)}`);
  // Parts that are false or empty drop out of the join. Missing kinds are left unsaid whenever
  // there is a copy record, even if its story is not told.
  const words = joinPresent(
    [
      isStory ? copyStory(ctx, copy, periods) : lastTrip && `Owner trips ${spansOf(trips)}.`,
      ...stays.map(({ kind, spans }) => spans && `${KINDS[kind]} ${spans}.`),
      !copy && missing.length > 0 && `${capitalize(missing.join(', '))} in ${fy}.`,
    ],
    ' ',
  );
  return [words && note(words), ...(isStory ? copyRows(ctx, copy, lastTrip) : [])];
}

function copyStory({ report }: YearContext, { from_fy }: CalendarCopy, periods: readonly PeriodRow[]): string {
  const trips = ofKind(periods, 'owner_trip');
  const first = trips[0]?.body;
  // Measured on the first trip and then said of all of them. A trip moved from 3 June 2024 to 2
  // June 2025 gives 364 days, both Mondays. Without a source day the usual shift is named.
  const shift = first?.copied_from ? daysBetween(first.copied_from.starts_on, first.starts_on) : USUAL_SHIFT_DAYS;
  // A count of zero is left out, and with both at zero the whole "each" part goes. Eight guests
  // and nine crew read "guests 8 and crew 9 each".
  const [guests, crew] = [numberOr(report.plan.use?.owner_guests, 0), report.plan.profile?.crew_on_paper ?? 0];
  const people = joinPresent([guests > 0 && `guests ${guests}`, crew > 0 && `crew ${crew}`], ' and ');
  const arePlanned = trips.every(({ body }) => body.status === 'planned');
  const copied = joinPresent(
    [`owner trips ${tripWords(trips)}`, arePlanned && 'all planned', people && `${people} each`],
    ', ',
  );
  const charters =
    ofKind(periods, 'charter').length > 0 ? 'charters come from the Charter module' : 'no charters copied';
  return `Copied from ${from_fy}, +${shift} days: ${copied}; ${charters}. On the draft the months can follow the calendar; an approved plan never moves by itself.`;
}

function copyRows(ctx: YearContext, { from_fy, at, by, periods }: CalendarCopy, lastTrip: PeriodRow): HTMLElement[] {
  const { time_zone } = ctx.report.plan;
  const time = timeIn(at, time_zone);
  const copier = personName(ctx, by) ?? 'the captain';
  const done = listRow({
    title: `${say0250('calendar.copy', { from_fy, to_fy: ctx.fy })}: done`,
    subtitle: `${dayLong(at, time_zone)} ${time} by ${copier} · ${plural(periods, 'owner trip')}`,
    end: chip(`Copied · ${time}`, 'ok'),
  });
  const tripName = `${lastTrip.body.name || KINDS.owner_trip} ${spanOf(lastTrip.body)} (${ctx.fy})`;
  // Without the right to edit there is no button, and the row holds the link to the draft alone.
  const shape = mayEdit(ctx) && button(WORDS_0250.calendar.shape, { kind: 'primary', onClick: () => shapeSheet(ctx) });
  return [list(done, periodRow(ctx, lastTrip, tripName)), row({ gap: 3 }, shape, draftLink(ctx))];
}

function nextCharter(ctx: YearContext, periods: readonly PeriodRow[]): Child {
  // A charter that ends today still counts, as does one under way. Days are compared as text,
  // which works because year, month and day stand in that order. The first match wins, so the
  // periods must come in order of date.
  const next = ofKind(periods, 'charter').find(({ body }) => body.ends_on >= ctx.st.today);
  if (!next) return null;
  const link = linkButton('Open the charter', () => openCharterInItsYear(ctx, next));
  return el('p', {}, `${next.body.name || KINDS.charter} ${spanOf(next.body)} · `, link);
}
