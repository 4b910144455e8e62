/*
 * Builds a small cash card that links the budget year to the top-up paying for its start. The
 * monthly cash forecast comes through a held read, and the card is drawn from whatever answer that
 * read has at the time. Until there is an answer, or when no top-up fits, the result is null and
 * the caller has nothing to show.
 */
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { monthName } from '#shared/written-days';
import type { YearContext } from '../frame/context';
import { yearWindow } from '../frame/windows';
import { bigMoney } from '../parts/figures';
import { screenMoney0 } from '../words/money';
import { heldRead } from './held-read';

const monthlyForecast = heldRead(async ({ mcId }) => (await bridge.cash(mcId, { by: 'month' })).answer);

/** The card of the cash forecast's top-up that covers the first day of the budget's year. */
export function yearTopUp(ctx: YearContext): HTMLElement | null {
  const { from: firstDay } = yearWindow(ctx.report.plan);
  const forecast = monthlyForecast(ctx, ctx.fy).answer;
  // Both ends of the covered span count, so a top-up whose cover starts or ends on the first day
  // of the year still matches. If several do, the first in the forecast's order is used.
  const topUp = forecast?.topups.find(({ covers }) => covers.from <= firstDay && covers.to >= firstDay);
  if (!forecast || !topUp) return null;
  const { confidence, amount_minor } = topUp;
  const element = card(
    {
      title: `Cash · the ${screenMoney0(amount_minor, forecast.currency)} top-up`,
      actions: linkButton('Cash', () => ctx.go('cash')),
    },
    row({}, bigMoney(amount_minor, forecast.currency), chip(confidence, confidence === 'high' ? 'ok' : 'neutral')),
    el('p', {}, `${monthName(firstDay)} comes from the approved ${ctx.fy} budget.`),
  );
  element.setAttribute('aria-label', 'Cash');
  return element;
}
