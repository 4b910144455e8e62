/** The year over time: the one answer from which the overview's cards and its zoom are drawn. */
import { promptly, type Steps } from '#core/base/steps';
import type { ReportInput } from '#shared/budget/report/records';
import { type DayRow, dayMoney } from '#shared/budget/series/day-rows';
import { localSeries, type SeriesQuery, type SeriesView } from '#shared/budget/series/view';
import { nowIso } from '#shared/clock';
import { isRecord, type JsonRecord } from '#shared/values';
import { writeRefused } from '../edits/gates';
import { chartedYearOf } from '../inputs/placements';
import { answeredNothing, readKept, withParameters } from '../network/kept-answers';
import { lacksPayments } from '../network/served-report';
import type { CallResult } from '../network/transport';
import { planForView, versionsOf } from '../store';
import { localInput, type ViewSource } from './source';

export interface SeriesAnswer extends ViewSource {
  view: SeriesView;
  /** Only when they were asked for, and never from the service. */
  days: DayRow[] | null;
}

function seriesPath(fy: number, { from, to, unit, by, line, basis, season, dept }: SeriesQuery): string {
  return withParameters(`budget/${fy}/series`, { from, to, unit, by, line, basis, season, dept });
}

/** The service's record is taken as it comes, once it is seen to be one. */
function isSeriesView(data: JsonRecord): data is SeriesView {
  return Array.isArray(data.buckets) && Array.isArray(data.series) && isRecord(data.total);
}

function* seriesOnMac(mcId: number, input: ReportInput, query: SeriesQuery): Steps<SeriesAnswer> {
  const next = planForView(mcId, input.plan.body.fiscal_year + 1);
  const versions = versionsOf(mcId, input.plan.qzid).map(({ body }) => body);
  const year = yield* chartedYearOf(input);
  const view = yield* localSeries(year, query, next?.carried ? null : next, versions);
  const days = query.days ? yield* dayMoney(year, view.window, query) : null;
  return { view, days, source: 'mac', at: input.as_of_at ?? nowIso(), offline: false };
}

async function servedSeries(mcId: number, fy: number, query: SeriesQuery): Promise<CallResult<SeriesAnswer>> {
  const served = await readKept(mcId, seriesPath(fy, query));
  if (!served.ok) return served;
  const { data, at, offline } = served;
  return isSeriesView(data) ? { ok: true, view: data, days: null, source: 'server', at, offline } : answeredNothing();
}

export async function series(mcId: number, fy: number, query: SeriesQuery): Promise<CallResult<SeriesAnswer>> {
  const input = await localInput(mcId, fy, query);
  const served = input && !lacksPayments(mcId) ? null : await servedSeries(mcId, fy, query);
  // Of a draft that was just begun, the service may know nothing yet.
  if (!input || served?.ok) return served ?? answeredNothing();
  return promptly(seriesOnMac(mcId, input, query)).then((answer) => ({ ok: true, ...answer }), writeRefused);
}
