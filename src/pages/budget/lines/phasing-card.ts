/** How the year's money is spread over its months, and the form that changes the curve. */
import './lines.css';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { amountInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { sum, sumBy } from '#shared/collections';
import { isPresent } from '#shared/values';
import { monthName } from '#shared/written-days';
import { formatNumber } from '#shared/written-money';
import { typedDecimal } from '../draft/typed';
import type { YearContext } from '../frame/context';
import { labelled, note } from '../parts/text';
import { editable } from './edit-rules';
import { editorPlace, saved, typedIn } from './saving';

/**
 * Shows how a year's money falls over its months and lets the stored curve be changed. Shares are
 * in basis points, so 10,000 is the whole year and 100 is one percent. The same shares feed the
 * strip and the starting values of the form, whether they come from the stored curve or are worked
 * out from the monthly budgets. The form reads its fields afresh for the running total and again
 * on saving.
 */
const WHOLE_BP = 10_000;

function sourceWords(source: string): string {
  return source === 'med_single' ? 'Med, one season' : source.replace('_', ' ');
}

function percent(bp: number): string {
  return formatNumber(bp / 100, 1);
}

/** To one decimal, 99.96% would read as the 100% that it is not, and twelve equal months would not add up. */
function exactPercent(bp: number): string {
  // Two decimals appear only where one would lose something: 850 is written with one, as 8.5, and
  // 833 with two, as 8.33.
  return bp % 10 === 0 ? percent(bp) : formatNumber(bp / 100, 2);
}

/** Null stands for a field that holds no number. */
export function curveSumWords(shares: readonly (number | null)[]): string {
  // One unreadable field replaces the sum altogether, since a total without that month would
  // mislead.
  if (!shares.every(isPresent)) return 'each month takes a number of zero or more';
  const total = sum(shares);
  // The match is exact: twelve months of 833 make 9,996, which reads as 99.96% and not as whole.
  return total === WHOLE_BP ? 'adds up to 100%' : `adds up to ${exactPercent(total)}% — it must be 100%`;
}

function monthStrip({ report }: YearContext, figures: readonly Content[]): HTMLElement {
  // Figures are matched to months by position, so they must come in the order of the report's
  // months.
  const cells = report.months.map(({ month }, index) =>
    el('div', { title: monthName(month) }, muted(monthName(month).charAt(0)), figures[index]),
  );
  return el('div', { class: 'b2-curve' }, cells);
}

function curveForm(ctx: YearContext, curve: readonly number[], close: () => void): Content {
  const total = el('span', { class: 'k-muted', role: 'status' });
  // A month for which the curve has no entry starts at zero.
  const inputs = ctx.report.months.map(({ month }, index) =>
    amountInput({ value: exactPercent(curve[index] ?? 0), label: monthName(month), onInput: addUp }),
  );
  const shares = () => inputs.map((input) => typedDecimal(typedIn(input)));
  function addUp(): void {
    total.textContent = curveSumWords(shares());
  }
  async function save(): Promise<void> {
    // A curve that lacks a month is refused like any other that is not whole.
    const typed = shares().filter(isPresent);
    // The curve the form was opened with is sent beside the typed one. If the save does not go
    // through, the form stays open with its values.
    if (!(await saved(bridge.budget2SavePhasing(ctx.mcId, ctx.fy, typed, null, [...curve])))) return;
    close();
    await ctx.reload();
  }
  addUp();
  return [
    monthStrip(ctx, inputs),
    row({}, button('Save the curve', { onClick: save }), button('Cancel', { kind: 'quiet', onClick: close }), total),
  ];
}

export function phasingCard(ctx: YearContext): HTMLElement {
  const { months, plan } = ctx.report;
  const stored = ctx.detail?.plan.body;
  const curve = stored?.phasing_bp;
  const year = sumBy(months, (month) => month.budget_minor);
  // Without a stored curve each month's share is its part of the year's budget: 50,000 of 600,000
  // gives about 833. A year with no budget gives zeros, which avoids dividing by zero.
  const shares = curve ?? months.map((month) => (year === 0 ? 0 : (month.budget_minor * WHOLE_BP) / year));
  const figures = shares.map((share) => strong(percent(share)));
  const strip = editorPlace(ctx, 'curve', {
    // The link needs a stored curve as well as the right to edit; shares worked out from the
    // budgets are only shown.
    show: (edit) => [monthStrip(ctx, figures), editable(ctx) && curve && linkButton('Change the curve', edit)],
    form: (close) => curveForm(ctx, shares, close),
  });
  const season = plan.season_window;
  const words = note(
    'Dated items (insurance, a yard period) sit in their month; the curve spreads the rest. ',
    season && `The season filter shows ${season.from} – ${season.to} against the rest.`,
  );
  const title = `Phasing · ${sourceWords(stored?.phasing_from ?? 'med_single')} · % of the year’s cash-out`;
  return labelled('Phasing', card({ title }, strip, words));
}
