/** What the budget's charts say: their rows, tooltips and legends, and the summaries that stand for the pictures. */

import { groupColor, slotColor } from '#pages/charts/slots';
import { share1 } from '#pages/charts/words';
import type { Season } from '#shared/budget/plan/records';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import type { PlanSeries } from '#shared/budget/series/plan-series';
import { md, pctOf, rate } from '#shared/budget/words/formats';
import { say0250, span0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { sumBy } from '#shared/collections';
import { joinPresent, uncapitalize } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { shortMonthName } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';

const { series: SERIES, charts: CHARTS, seasons: SEASONS } = WORDS_0250;

/**
 * Kinds that are not listed, such as `laid_up`, get the colour that `groupColor` gives for null.
 */
const BAND_SLOTS = { charter: 2, owner_trip: 3, delivery: 4, yard: 5, crew_only: 6 };

export type Measure = 'budget' | 'spent' | 'projected';

/**
 * The optional words let a caller replace what is said where a plan is missing.
 */
export type ChartView = Pick<PlanSeries, 'window' | 'buckets' | 'series' | 'total'> & { words?: { no_plan?: string } };

/** What stands in the place of a plan's figure. */
export function noPlanWords({ words }: Pick<ChartView, 'words'>): string {
  return words?.no_plan ?? SERIES.no_plan;
}

/** One group of lines: the measured amount, and its plan over the window. */
export type GroupRow = { key: string; name: string; slot: number | null; minor: number; budget: number | null };

/** The sum of a column, in which what is not known counts as nothing. */
export function columnSum(column: readonly (number | null)[]): number {
  return sumBy(column, (minor) => minor ?? 0);
}

/**
 * Any string but 'total' counts as 'other'. Numbers, null and undefined go to `groupColor`.
 */
export function colorOf(slot: number | string | null | undefined): string {
  return typeof slot === 'string' ? slotColor(slot === 'total' ? slot : 'other') : groupColor(slot);
}

/** A kind of period has one colour on every ribbon and in every legend. */
export function bandColor(kind: string): string {
  return groupColor(isKeyOf(kind, BAND_SLOTS) ? BAND_SLOTS[kind] : null);
}

/**
 * Projected is added up here from paid, committed and forecast. `budget` is the plan whatever the
 * measure, so that `donutCentre` can set the amount against it.
 */
export function donutRows({ series }: Pick<ChartView, 'series'>, measure: Measure): GroupRow[] {
  return series.map(({ key, name, slot = null, plan_minor, paid_minor, committed_minor, forecast_minor }) => {
    const measured = {
      budget: [plan_minor],
      spent: [paid_minor],
      projected: [paid_minor, committed_minor, forecast_minor],
    };
    return { key, name: name || key, slot, minor: sumBy(measured[measure], columnSum), budget: columnSum(plan_minor) };
  });
}

/**
 * The line below the amount is a share of the budget. When the measure is the budget itself, or
 * there is none to divide by, it counts the groups with an amount above zero.
 */
export function donutCentre(rows: readonly GroupRow[], measure: Measure, ccy: string) {
  const total = sumBy(rows, (row) => row.minor);
  const budget = sumBy(rows, (row) => row.budget ?? 0);
  const n = rows.filter((row) => row.minor > 0).length;
  const groups = n === 1 ? CHARTS.donut.group : say0250('charts.donut.groups', { n });
  return {
    label: measure === 'projected' ? SERIES.projected.toUpperCase() : CHARTS.donut[measure],
    value: money0(total, ccy),
    sub: measure === 'budget' || budget <= 0 ? groups : `${pctOf(total, budget)} of ${money0(budget, ccy)}`,
  };
}

export function donutSummary(rows: readonly GroupRow[], measure: Measure, ccy: string, title: string): string {
  const total = sumBy(rows, (row) => row.minor);
  // Works in thousandths to keep one decimal: one third gives 333 of 1000. Each share is rounded
  // by itself, so three such groups add up to 999. A total of 0 is never divided by.
  const share = (minor: number) => (total > 0 ? share1(Math.round((minor * 1000) / total), 1000) : '0.0%');
  const parts = rows
    .filter((row) => row.minor > 0)
    .map((row) => `${row.name} ${rate(row.minor, ccy)} (${share(row.minor)})`);
  return `${title}, ${measure}: ${money0(total, ccy)}. ${parts.join('; ') || 'Nothing yet'}.`;
}

/** A bucket's short heading ("W40", "Apr", "Mon 5") and the days that it covers. */
export function bucketHead({ label, from, to, days, part }: SeriesBucket): { head: string; days: string } {
  // `split` gives at least one piece, so the default only satisfies the type.
  const [head = label] = label.split(' · ');
  return {
    head: head.endsWith('(part month)') ? shortMonthName(from) : head,
    days: `${span0250(from, to)}${part ? ` (part, ${days} d)` : ''}`,
  };
}

/**
 * Paid is null only if no bucket knows it; with some known, the unknown ones count as nothing. The
 * other sums are always numbers.
 */
export function windowTotals({ total }: Pick<ChartView, 'total'>) {
  return {
    plan: columnSum(total.plan_minor),
    paid: total.paid_minor.some((minor) => minor !== null) ? columnSum(total.paid_minor) : null,
    committed: columnSum(total.committed_minor),
    forecast: columnSum(total.forecast_minor),
    projected: columnSum(total.projected_minor),
  };
}

/**
 * With `_minor` added, each of these is the name of a column in the total, which `bucketTip` looks
 * up that way.
 */
export type TipKind = 'plan' | 'paid' | 'committed' | 'forecast' | 'projected';

/** `spent` names what a year counts as spent, which is more than what is paid where approved bills count too. */
export function bucketTip(
  view: Pick<ChartView, 'total' | 'words'>,
  index: number,
  ccy: string,
  spent: string = SERIES.paid,
) {
  // `unknown` is what stands for null. Rows that give none show a zero amount, so for committed
  // and projected an unknown figure reads the same as nothing.
  const row = (kind: TipKind, label: string, unknown = money2(0, ccy)) => {
    // An index past the end counts as unknown too.
    const minor = view.total[`${kind}_minor`][index] ?? null;
    return { kind, label, value: minor === null ? unknown : money2(minor, ccy) };
  };
  return [
    row('plan', SERIES.plan, noPlanWords(view)),
    row('paid', spent, SERIES.not_known),
    row('committed', SERIES.committed),
    row('forecast', SERIES.still_to_come, '—'),
    row('projected', SERIES.projected),
  ];
}

/**
 * A null state means that there is no plan to approve, which is not the same as an unapproved one.
 */
export function isUnapproved({ plan_state }: SeriesBucket): boolean {
  return plan_state !== null && plan_state !== 'approved';
}

/** Whether a bucket's plan is another year's than the window's first, and not approved yet. */
export function isOfProposal(bucket: SeriesBucket, { buckets }: Pick<ChartView, 'buckets'>): boolean {
  // In a window that starts in the proposed year, its buckets share the first one's year and are
  // not singled out.
  return bucket.plan_fy !== null && bucket.plan_fy !== buckets[0]?.plan_fy && isUnapproved(bucket);
}

export function stackSummary(view: ChartView, ccy: string, title: string, spent: string = SERIES.paid): string {
  const { plan, paid, committed, forecast, projected } = windowTotals(view);
  // Paid alone can be unknown here, and then says so instead of giving €0.
  const amounts = [
    `plan ${rate(plan, ccy)}`,
    `${spent.toLowerCase()} ${paid === null ? SERIES.not_known : rate(paid, ccy)}`,
    `committed ${rate(committed, ccy)}`,
    `still to come ${rate(forecast, ccy)}`,
    `projected ${rate(projected, ccy)}`,
  ];
  const now = view.buckets.find((bucket) => bucket.when === 'now');
  // A proposal needs a plan year and the unplanned have none, so no bucket is named in both
  // sentences.
  const proposed = view.buckets.filter((bucket) => isOfProposal(bucket, view));
  const unplanned = view.buckets.filter((bucket) => bucket.plan_fy === null);
  const labels = (buckets: SeriesBucket[]) => buckets.map((bucket) => bucket.label).join(', ');
  // Sentences without a bucket to name come out undefined and are dropped by `joinPresent`. The
  // year of the proposal is read from the first proposed bucket.
  const sentences = [
    `${title}: ${amounts.join('; ')}.`,
    now && `${bucketHead(now).head} is now.`,
    proposed[0] && `${labels(proposed)}: ${say0250('series.proposed_months', { fiscal_year: proposed[0].plan_fy })}.`,
    unplanned[0] && `${labels(unplanned)}: ${uncapitalize(noPlanWords(view))}.`,
  ];
  return joinPresent(sentences, ' ');
}

/**
 * `as const` keeps each kind as its exact word in the type, not as any string.
 */
export function stackLegend(spent: string = SERIES.paid) {
  return [
    { label: spent, kind: 'bar' },
    { label: SERIES.committed, kind: 'hatch' },
    { label: SERIES.still_to_come, kind: 'outline' },
    { label: SERIES.plan, kind: 'tick' },
  ] as const;
}

/**
 * Takes month and day without a year, which is why `stretchWords` in the ribbon cuts whole dates
 * down first.
 */
export function seasonWords({ label, from, to }: Season): string {
  return `${label} · ${md(from)} – ${md(to)}`;
}

const LANES = {
  charter: CHARTS.ribbon.charters,
  owner_trip: CHARTS.ribbon.owner_trips,
  delivery: CHARTS.ribbon.crossings,
  yard: CHARTS.ribbon.yard,
  laid_up: CHARTS.ribbon.laid_up,
};

/**
 * Falls back in steps: the lane's heading, then the kind's name, then the kind as it stands.
 * `crew_only` has no heading and takes the second step.
 */
export function kindLane(kind: string): string {
  return isKeyOf(kind, LANES) ? LANES[kind] : kindName(kind);
}

/** What a band is called that has no name of its own. */
export function kindName(kind: string): string {
  return isKeyOf(kind, SEASONS.kinds) ? SEASONS.kinds[kind] : kind;
}
