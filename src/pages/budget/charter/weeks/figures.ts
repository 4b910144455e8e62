/** The year's charter figures, above the list. */

import type { CharterCard } from '#core/budget/service/charters';
import { headlineAmount } from '#pages/kit/amount';
import { USUAL_COMMISSION_BP } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { trimmedNumber } from '#shared/written-money';
import { isViewOnly } from '../../frame/context';
import { bigMoney, figureRow, figureTile } from '../../parts/figures';
import { screenMoney0 } from '../../words/money';
import { isOpen, justEnded, sumsInWords, sumsOf, weekName } from '../advance/week-words';
import { type ChartersContext, matchedRefunds, referenceDay, refundsWords, topUpsWords } from './model';

/**
 * Each advance may have its own currency, so these amounts go through `sumsOf` and are not simply
 * added up as the fees are.
 */
function receivedBy(charters: readonly CharterCard[], ccy: string): HTMLElement {
  return headlineAmount(
    sumsOf(charters, (apa) => apa.received_minor, ccy),
    { inline: true },
  );
}

/**
 * A charter without a week counts as 0. This stands in where the year's answer gives no sum of
 * closed fees.
 */
function feesOf(charters: readonly CharterCard[]): number {
  return sumBy(charters, ({ week }) => week?.fee_minor ?? 0);
}

/**
 * Takes hundredths of a percent: 1,500 gives "15%".
 */
export function rateWords(bp: number): string {
  return `${trimmedNumber(bp / 100)}%`;
}

/**
 * Null for an ordinary refund. Any state but "matched" is shown by its own name, so a new state
 * would appear on the page as it is spelled in the data.
 */
function topUpWords({ refund, apa }: CharterCard, ccy: string): string | null {
  if (refund?.kind !== 'top_up') return null;
  const state = refund.state === 'matched' ? 'paid and matched' : refund.state;
  return joinPresent(['top-up', screenMoney0(refund.minor, apa?.currency ?? ccy), refund.topup.number, state], ' ');
}

/** "15%", or "15–20%" where they differ. */
function ratesWords(charters: readonly CharterCard[]): string {
  // A charter without a rate counts at the usual one, so it can widen the range. The list must not
  // be empty, as the lowest of no rates is Infinity; `closedFigures` returns before it gets here
  // with none.
  const rates = charters.map(({ week }) => week?.commission_bp ?? USUAL_COMMISSION_BP);
  const [lowest, highest] = [Math.min(...rates), Math.max(...rates)];
  return lowest === highest ? rateWords(lowest) : `${trimmedNumber(lowest / 100)}–${rateWords(highest)}`;
}

/** As the year's sums count them: one that is over stays apart until its books are closed. */
function closedOf(charters: readonly CharterCard[]): CharterCard[] {
  return charters.filter(({ period }) => period.status === 'closed');
}

/** For the owner, while some weeks are over and others are to come. */
function closedFigures(ctx: ChartersContext): HTMLElement | null {
  const day = referenceDay(ctx);
  const { charters, year } = ctx.charters;
  const closed = closedOf(charters);
  const toCome = charters.filter((card) => isOpen(card, day)).length;
  // What is neither closed nor to come: of 10 charters with 6 closed and 3 to come, 1 has ended
  // with its books still open. The count holds as long as `isOpen` is false for a closed charter,
  // which would otherwise be taken off twice.
  const ended = charters.length - closed.length - toCome;
  if (!isViewOnly(ctx) || closed.length === 0 || toCome === 0) return null;
  const ccy = ctx.ccy();
  const big = (minor: number) => bigMoney(minor, ccy);
  // `||` and not `??`, so that a sum of 0 in the year's answer also gives way to the sum over the
  // closed cards. Commission and net income are treated alike.
  const fees = year.closed.fees_minor || feesOf(closed);
  const commission = year.closed.commission_minor || sumBy(closed, ({ week }) => week?.commission_minor ?? 0);
  const refunds = matchedRefunds(ctx);
  const today = closed.filter(({ period }) => period.ends_on === day).map((card) => weekName(card));
  // A top-up that gives null becomes an empty list and adds nothing. Of those that remain only the
  // first is named, to keep the line short however many there were.
  const weeks = joinPresent([
    today.length > 0 && `${today.join(', ')} closed today`,
    ended > 0 && `${ended} ended, not closed yet`,
    `${toCome} to come`,
    ...closed.flatMap((card) => topUpWords(card, ccy) ?? []).slice(0, 1),
  ]);
  // Where the year's answer has no net income for the closed weeks, it is worked out from the two
  // tiles before it: fees of 100,000 less a commission of 15,000 make 85,000. That way the three
  // agree.
  return figureRow([
    figureTile('Charter fees', big(fees), `${closed.length} closed · ${toCome} more planned to come`),
    figureTile('Commission', big(commission), `${ratesWords(closed)} to the brokers`),
    figureTile(
      'Net income',
      big(year.closed.net_income_minor || fees - commission),
      'fees less commission · closed weeks',
    ),
    figureTile('APA received', receivedBy(closed, ccy), `${plural(closed.length, 'closed charter')} · kept apart`),
    figureTile('APA refunds', headlineAmount(sumsInWords(refunds, ccy), { inline: true }), `${refunds.length} matched`),
    figureTile('Weeks closed', String(closed.length), weeks),
  ]);
}

/**
 * Charters that have just ended are named with their last day, in place of the sum of closed fees.
 * The count before them is still that of the closed ones, so those named are not added to it.
 */
function feeWords(ctx: ChartersContext): string {
  const day = referenceDay(ctx);
  const { charters, year } = ctx.charters;
  const ended = charters.filter((card) => justEnded(card, day));
  const { count, fees_minor } = year.closed;
  if (ended.length > 0) {
    const names = ended.map((card) => `${weekName(card)} ended ${dayLong(card.period.ends_on)}`);
    return `${count} closed · ${names.join(', ')}`;
  }
  return `${count} closed · ${screenMoney0(fees_minor || feesOf(closedOf(charters)), ctx.ccy())}`;
}

/**
 * The first entry is null unless the viewer may only read and some charters are closed while
 * others are to come. Callers must allow for that gap.
 */
export function figures(ctx: ChartersContext): (HTMLElement | null)[] {
  const { charters, year } = ctx.charters;
  const { plan, totals } = ctx.report;
  const ccy = ctx.ccy();
  const big = (minor: number) => bigMoney(minor, ccy);
  // A projection of 0 in the charter year gives way to the one in the budget report.
  const projected = year.projected_minor || totals.projected_minor;
  // `referenceDay` is the later of the plan's day and today, so this holds only when the plan lags
  // behind today. The day is then told, because the projection is no newer than that.
  const asOf = plan.as_of < referenceDay(ctx) ? ` as of ${dayLong(plan.as_of)}` : '';
  return [
    closedFigures(ctx),
    figureRow([
      figureTile(`Charter fees · ${plural(charters.length, 'week')}`, big(year.fees_minor), feeWords(ctx)),
      figureTile(
        'Net income',
        big(year.net_income_minor),
        `after commission ${screenMoney0(year.commission_minor, ccy)}`,
      ),
      figureTile(
        'Net cost of ownership',
        big(year.net_cost_minor),
        `projected ${screenMoney0(projected, ccy)}${asOf} − net income`,
        { lead: true },
      ),
      figureTile(
        'APA this year',
        receivedBy(charters, ccy),
        joinPresent(['received', refundsWords(ctx), topUpsWords(ctx)]),
      ),
    ]),
  ];
}
