/** The cards around a running year's lines: the use so far, the months, and the reserve. */
import { bridge } from '#pages/kit/bridge';
import { card, figure } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { type Column, table } from '#pages/kit/table';
import type { EngineComponent } from '#shared/budget/engine/figures';
import { isInYear } from '#shared/budget/plan/seasons';
import type { ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayIn, monthName, shortMonthName, shortMonthText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';
import { isViewOnly, type YearContext } from '../../frame/context';
import { keptRead, whenRead } from '../../frame/kept-reads';
import { lwCurve, lwReserveWords } from '../../owner/overview-notes';
import { note } from '../../parts/text';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { doneSoFar, plannedUse } from '../../words/use';
import { headAndName, moneyColumn, nameAndHead, sideways } from '../rows';
import { doneEditor } from '../use-strip';
import { curveWords } from './words';

/**
 * Builds the cards that stand around a running year's lines: use done against use planned, the
 * lines month by month, and the money set aside. All of them read the report held in the context.
 * The one thing fetched here is the day of the latest bunkering, which joins the fuel rate once
 * the read has answered. Figures that have no value are made as null and filtered out before a
 * card is laid out.
 */
const USE_ROWS = [
  ['engine_h_owner', 'Owner-paid engine h'],
  ['generator_h_owner', 'Generator h'],
  ['marina_nights', 'Nights in marinas'],
  ['owner_guest_days', 'Guest-days'],
] as const;

/**
 * Handed to the read as its last argument. If no bunkering is among the rows that come back, the
 * rate is shown without a day.
 */
const MOVEMENTS_SEARCHED = 50;

/** Null too when the movements cannot be read: the rate then stands alone. */
const bunkerDayOf = keptRead(async ({ mcId, fy }, line: string) => {
  // A call that throws becomes null and so ends the same way as a refused answer.
  const answer = await bridge.b0250MovementsOf(mcId, fy, [line], MOVEMENTS_SEARCHED).catch(() => null);
  // Takes the first row that mentions bunkering, in capitals or not, so the order of the answer
  // decides which day is shown.
  return (answer?.ok && answer.rows.find(({ what }) => /bunker/i.test(what))?.on) || null;
});

function isFuel({ unit, sub }: EngineComponent): boolean {
  // The unit settles it where it is a plain L; otherwise the sub text must speak of litres or L/h.
  // A component without sub text is then not fuel.
  return unit === 'L' || /litre|L\/h/i.test(sub ?? '');
}

function latestRateOf({ method, components = [] }: ReportLine): number | undefined {
  // Only lines budgeted by a driver, with at least one fuel component, can give a rate. A line
  // without components counts as having none.
  if (method !== 'driver' || !components.some(isFuel)) return undefined;
  return components.map((component) => component.latest_rate_minor).find(isPresent);
}

function latestBunker(ctx: YearContext): HTMLElement | null {
  // Compared with undefined and not tested for truth, so a rate of zero would still choose its
  // line. The first such line wins.
  const line = ctx.report.lines.find((each) => latestRateOf(each) !== undefined);
  if (!line) return null;
  // The line was chosen for having a rate, so the zero only satisfies the type.
  const rate = `${screenMoney2(latestRateOf(line) ?? 0, ctx.ccy())}/L`;
  const value = el('span');
  // Replaces what the element holds, so showing the day does not write the rate a second time.
  const show = (day: string | null) => value.replaceChildren(joinPresent([rate, day && dayIn(day)]));
  whenRead(ctx, value, bunkerDayOf(ctx, line.qzid), show, el('span', {}, rate));
  return figure({ label: 'Latest bunker', value });
}

export function useCard(ctx: YearContext): HTMLElement {
  const { plan } = ctx.report;
  const figures = USE_ROWS.map(([key, label]) => {
    // The two nulls differ: with nothing planned the figure is left out, but with a plan and no
    // record of use it stays, as "— of 300".
    const [done, planned] = [doneSoFar(plan, key), plannedUse(plan, key)];
    if (planned === null) return null;
    return figure({ label, value: `${done === null ? '—' : formatCount(done)} of ${formatCount(planned)}` });
  });
  const shown = [...figures, latestBunker(ctx)].filter(isPresent);
  return card(
    { title: 'Use this year · from the logs and the calendar' },
    shown.length > 0 ? el('div', { class: 'b2-plain-figures' }, shown) : note('No use is planned for this year.'),
    doneEditor(ctx),
  );
}

export function monthsTable(ctx: YearContext, lines: readonly ReportLine[]): HTMLElement {
  const { plan, months } = ctx.report;
  // Month cells carry no currency, which keeps the many columns narrow: 123,456 minor units are
  // rounded to 1,235. The footer names the unit instead.
  const whole = (minor: number) => formatCount(Math.round(minor / 100));
  const money = (minor: number) => screenMoney0(minor, plan.currency);
  // Month columns are paired with monthly_minor by position, and a missing entry counts as zero.
  // The Year column shows the line's budget itself, not the sum of its rounded months, so the two
  // can differ by rounding.
  const columns: Column<ReportLine>[] = [
    { title: 'Line', wrap: true, cell: nameAndHead, total: 'Planned' },
    ...months.map(({ month }, index) =>
      moneyColumn(shortMonthName(month), lines, (line) => line.monthly_minor[index] ?? 0, whole),
    ),
    moneyColumn('Year', lines, (line) => line.budget_minor, money),
  ];
  const curve = curveWords(plan, ctx.detail?.plan.body);
  const unit = plan.currency === 'EUR' ? 'Euros' : plan.currency;
  const sentences = [
    `${unit} by month, ${curve}.`,
    isInYear(plan, plan.as_of) && `${monthName(plan.as_of)} is the month in progress.`,
    isViewOnly(ctx) && lwCurve(ctx),
  ];
  const footer = note(joinPresent(sentences, ' '));
  return card(
    { title: `Months · how each line is phased · ${plan.currency}`, footer, flush: true, class: 'b2-tight' },
    sideways(table({ label: 'Months', columns, rows: lines, dense: true })),
  );
}

export function reserveCard(ctx: YearContext): HTMLElement | null {
  const { reserve, lines } = ctx.report;
  if (!reserve) return null;
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  // The line only lends the card its name and the wording for the account; the amounts come from
  // the report's reserve.
  const line = lines.find(({ bucket }) => bucket === 'reserve');
  const name = line ? headAndName(line) : 'Refit & survey reserve';
  const { target_annual_minor: target, behind_minor: behind, balance_minor: balance, next_call: call } = reserve;
  // A missing or zero monthly amount falls back to a twelfth of the yearly target: 120,000 gives
  // 10,000.
  const monthly = reserve.monthly_minor || Math.round(target / 12);
  // An unknown balance or the lack of a next call removes that figure, while a balance of zero is
  // still shown.
  const figures = [
    { label: 'Set aside a year', value: money(target), note: `${money(monthly)} a month into the reserve` },
    {
      label: 'Moved this year',
      value: money(reserve.moved_minor),
      note: behind > 0 ? `${money(behind)} behind` : 'on time · nothing behind',
    },
    balance === null
      ? null
      : {
          label: 'Balance',
          value: money(balance),
          note: `${line?.name.toLowerCase() ?? 'reserve'} account`,
        },
    call && {
      label: 'Next call',
      value: money(call.estimate_minor),
      note: `${call.what} · ${shortMonthName(call.from)}–${shortMonthText(call.to)}`,
    },
  ];
  return card(
    { title: `Set aside · ${name}` },
    el('div', { class: 'b2-plain-figures' }, figures.filter(isPresent).map(figure)),
    note(`${name} is a transfer, not spend: it is never in Planned, Operational or the donut.`),
    isViewOnly(ctx) && lwReserveWords(ctx),
  );
}
