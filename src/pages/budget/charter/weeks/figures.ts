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
import { isOpen, justEnded, sumsOf, weekName } from '../advance/week-words';
import { type ChartersContext, referenceDay, refundsWords } from './model';

function receivedBy(charters: readonly CharterCard[]): HTMLElement {
  return headlineAmount(
    sumsOf(charters, (apa) => apa.received_minor),
    { inline: true },
  );
}

function feesOf(charters: readonly CharterCard[]): number {
  return sumBy(charters, ({ week }) => week?.fee_minor ?? 0);
}

export function rateWords(bp: number): string {
  return `${trimmedNumber(bp / 100)}%`;
}

function topUpWords({ refund }: CharterCard, ccy: string): string | null {
  if (refund?.kind !== 'top_up') return null;
  const state = refund.state === 'matched' ? 'paid and matched' : refund.state;
  return joinPresent(['top-up', screenMoney0(refund.minor, ccy), refund.topup.number, state], ' ');
}

/** For the owner, while some weeks are over and others are to come. */
function closedFigures(ctx: ChartersContext): HTMLElement | null {
  const day = referenceDay(ctx);
  const { charters, year } = ctx.charters;
  const closed = charters.filter((card) => !isOpen(card, day));
  const [first] = closed;
  const toCome = charters.length - closed.length;
  if (!isViewOnly(ctx) || !first || toCome === 0) return null;
  const ccy = ctx.ccy();
  const big = (minor: number) => bigMoney(minor, ccy);
  const fees = year.closed.fees_minor || feesOf(closed);
  const commission = year.closed.commission_minor || sumBy(closed, ({ week }) => week?.commission_minor ?? 0);
  const refunds = closed.flatMap(({ refund }) => (refund?.kind === 'refund' ? refund : []));
  const matched = refunds.filter(({ state }) => state === 'matched').length;
  const today = closed.filter(({ period }) => period.ends_on === day).map((card) => weekName(card));
  const weeks = joinPresent([
    today.length > 0 && `${today.join(', ')} closed today`,
    `${toCome} to come`,
    ...closed.flatMap((card) => topUpWords(card, ccy) ?? []).slice(0, 1),
  ]);
  return figureRow([
    figureTile('Charter fees', big(fees), `${closed.length} closed · ${toCome} more planned to come`),
    figureTile(
      'Commission',
      big(commission),
      `${rateWords(first.week?.commission_bp ?? USUAL_COMMISSION_BP)} to the brokers`,
    ),
    figureTile(
      'Net income',
      big(year.closed.net_income_minor || fees - commission),
      'fees less commission · closed weeks',
    ),
    figureTile('APA received', receivedBy(closed), `${plural(closed.length, 'closed charter')} · kept apart`),
    figureTile('APA refunds', big(sumBy(refunds, ({ minor }) => minor)), `${matched} matched`),
    figureTile('Weeks closed', String(closed.length), weeks),
  ]);
}

function feeWords(ctx: ChartersContext): string {
  const day = referenceDay(ctx);
  const { charters, year } = ctx.charters;
  const closed = charters.filter((card) => !isOpen(card, day));
  const ended = charters.filter((card) => justEnded(card, day));
  if (ended.length > 0) {
    const names = ended.map((card) => `${weekName(card)} ended ${dayLong(card.period.ends_on)}`);
    return `${closed.length} closed · ${names.join(', ')}`;
  }
  const { count, fees_minor } = year.closed;
  return `${count} closed · ${screenMoney0(fees_minor || feesOf(closed), ctx.ccy())}`;
}

export function figures(ctx: ChartersContext): (HTMLElement | null)[] {
  const { charters, year } = ctx.charters;
  const { plan, totals } = ctx.report;
  const ccy = ctx.ccy();
  const big = (minor: number) => bigMoney(minor, ccy);
  const projected = year.projected_minor || totals.projected_minor;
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
        receivedBy(charters),
        `received · ${refundsWords(ctx)} · top-ups ${screenMoney0(year.topups_minor, ccy)}`,
      ),
    ]),
  ];
}
