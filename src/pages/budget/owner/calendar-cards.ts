/** The yacht's calendar as the owner reads it, and what is said while a year has no budget. */

import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { type Child, el, fill } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import type { PeriodRow } from '#shared/budget/plan/records';
import type { BudgetReport } from '#shared/budget/report/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { unique } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf, isPresent, record, textOrNull } from '#shared/values';
import { upToDateWords } from '#shared/written-days';
import { otherYearOf } from '../approval/previous-year';
import { ofKind, readPeriods, spansOf } from '../calendar/periods';
import type { BudgetContext, YearContext } from '../frame/context';
import { keptRead } from '../frame/kept-reads';
import { note } from '../parts/text';
import { nightsOf, spanOf } from '../words/days';
import { screenMoney2 } from '../words/money';

const { kinds: KINDS } = WORDS_0250.seasons;

/** A calendar that cannot be read leaves its card with the title alone. */
const calendarOf = keptRead((ctx, fy: number) => readPeriods(ctx, fy).catch(() => null));
/**
 * A failed read becomes null, and `charterWords` then gives the number of weeks without money.
 */
const chartersOf = keptRead(({ mcId }, fy: number) => bridge.budget2Charters(mcId, fy).catch(() => null));

/**
 * Spans and nights follow the same order of trips, so the second number in "(nights 7 · 10)"
 * belongs to the second span. One status shared by all is told as such, and the clause is left out
 * when the first trip has none.
 */
function tripSentence(trips: readonly PeriodRow[]): string {
  if (trips.length === 0) return 'No owner trip yet.';
  const nights = trips.map(({ body }) => nightsOf(body)).join(' · ');
  const statuses = unique(trips.map(({ body }) => body.status));
  const standing = statuses.length === 1 ? `all ${statuses[0]}` : 'planned and confirmed';
  return `Owner trips ${spansOf(trips)} (nights ${nights})${trips[0]?.body.status ? `, ${standing}` : ''}.`;
}

/**
 * The card is returned at once with an empty body, which the read fills later through the same
 * element. Callers needn't wait.
 */
export function lwYearPeriods(ctx: YearContext): HTMLElement {
  const { fiscal_year: fy } = ctx.report.plan;
  const body = el('div');
  // Not awaited, which is why `calendarOf` has to catch its own failures and answer null.
  void calendarOf(ctx, fy).then((periods) => {
    if (!periods) return;
    const charters = ofKind(periods, 'charter').length;
    const booked =
      charters > 0
        ? `${plural(charters, 'charter')} booked.`
        : `No charter is booked for ${fy} in the Charter module yet.`;
    fill(body, note(`${tripSentence(ofKind(periods, 'owner_trip'))} ${booked}`));
  });
  return card({ title: `Her calendar · ${fy}` }, body);
}

/**
 * `number` is read through `record` and not from the typed body. Guests are tested with
 * `isPresent`, so that a count of 0 is still told.
 */
function periodRow({ body }: PeriodRow): HTMLElement {
  const { kind, name, guests, status } = body;
  const facts = [
    textOrNull(record(body).number),
    isPresent(guests) && plural(guests, 'guest'),
    kind === 'charter' && 'From the Charter module',
    status,
  ];
  // A kind without a word in `KINDS` is shown as it stands, so a new one still gets a title.
  const title = joinPresent([isKeyOf(kind, KINDS) ? KINDS[kind] : kind, name, spanOf(body)]);
  return listRow({ title, end: muted(joinPresent(facts)) });
}

type Charters = Awaited<ReturnType<typeof bridge.budget2Charters>>;

/** With the year's money, unless it could not be read. */
function charterWords(count: number, answer: Charters | null, ccy: string): string {
  // The count comes from the calendar and not from the answer, so it can be told even when the
  // answer is null or carries an error.
  const weeks = plural(count, 'charter week');
  if (!answer || answer.error) return `${weeks}.`;
  const { fees_minor, net_income_minor, net_cost_minor } = answer.year;
  return `${weeks}: fees ${screenMoney2(fees_minor, ccy)}, net ${screenMoney2(net_income_minor, ccy)} · net cost of ownership ${screenMoney2(net_cost_minor, ccy)}.`;
}

/**
 * Works in two steps: the list of periods is shown as soon as the calendar is read, and the
 * sentence on money joins it after a second read. A slow or failed answer on charters thus never
 * holds the list back.
 */
export function lwPrevPeriods(ctx: YearContext): HTMLElement {
  const fy = ctx.report.plan.fiscal_year - 1;
  const body = el('div');
  void calendarOf(ctx, fy).then(async (periods) => {
    if (!periods) return;
    fill(body, list(periods.map(periodRow)));
    const trips = ofKind(periods, 'owner_trip');
    const charters = ofKind(periods, 'charter').length;
    // The charters' money is asked for only if the calendar has a charter.
    const answer = charters > 0 ? await chartersOf(ctx, fy) : null;
    const words = joinPresent(
      [charters > 0 && charterWords(charters, answer, ctx.ccy()), trips.length > 0 && `Owner trips ${spansOf(trips)}.`],
      ' ',
    );
    // Appended so that the list above stays. A year with neither charters nor trips gets no empty
    // note.
    if (words) body.append(note(words));
  });
  return card({ title: `Periods · ${fy} · read only` }, body);
}

/**
 * Null also for an approved plan whose total is zero, so that no budget of €0.00 is announced.
 */
export function approvedYearWords({ plan, totals }: Pick<BudgetReport, 'plan' | 'totals'>): string | null {
  if (plan.status !== 'approved' || totals.budget_minor === 0) return null;
  return `Budget ${plan.fiscal_year} approved · ${screenMoney2(totals.budget_minor, plan.currency)}`;
}

/** Under the page of a year that has no budget. */
export function lwFirstDay(ctx: BudgetContext): Child[] {
  // The year before may not be there, and then its line is left out while the time of the last
  // read can still stand alone.
  const previous = otherYearOf(ctx, ctx.fy - 1)?.report;
  const budget = previous && approvedYearWords(previous);
  const read = ctx.readAt && note(`From ${SERVICE_NAME} · ${upToDateWords(ctx.readAt)}`);
  return [budget ? note(budget) : null, read];
}
