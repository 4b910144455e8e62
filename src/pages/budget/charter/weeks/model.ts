/** Which charter the page is about, and what is known of each. */

import type { CharterCard, CharterYear } from '#core/budget/service/charters';
import { bridge } from '#pages/kit/bridge';
import { maxBy } from '#shared/collections';
import type { CharterDetail } from '#shared/provisioning/charter';
import { compareText } from '#shared/text';
import { HOME_ZONE } from '#shared/zones';
import { heldRead } from '../../calendar/held-read';
import { isCaptainsPart } from '../../frame/captain-step';
import { type BudgetContext, isViewOnly, type YearContext } from '../../frame/context';
import { screenMoney2 } from '../../words/money';
import { type ApaAfter, apaAfter } from '../advance/after';
import { endedLately, isOpen, justEnded, sumsInWords, sumsOf, weekName } from '../advance/week-words';

export type ChartersContext = YearContext & { charters: CharterYear };

export function zoneOf({ report }: YearContext): string {
  return report.plan.time_zone || HOME_ZONE;
}

/** The day on which the page judges its charters: the plan's may be ahead of the calendar here. */
export function referenceDay({ st, report }: YearContext): string {
  const { as_of } = report.plan;
  return compareText(as_of, st.today) > 0 ? as_of : st.today;
}

/**
 * The charter that is shown until the person picks one: the one that ended lately, else the dearest that is closed. The
 * owner also counts one that was closed on its last day (`endingToday`).
 */
export function defaultCharter(
  charters: readonly CharterCard[],
  day: string,
  endingToday: boolean,
): CharterCard | null {
  const closedToday = ({ period }: CharterCard) => endingToday && period.ends_on === day && period.status === 'closed';
  const ended = charters.findLast((card) => endedLately(card, day) || closedToday(card));
  if (ended) return ended;
  const closed = charters.filter((card) => !isOpen(card, day));
  return maxBy(closed, ({ week }) => week?.costs_minor ?? 0) ?? charters[0] ?? null;
}

export function selected(ctx: ChartersContext): { card: CharterCard | null; isPicked: boolean } {
  const { charters } = ctx.charters;
  const picked = charters.find(({ period }) => period.qzid === ctx.ui.charter);
  return {
    card: picked ?? defaultCharter(charters, referenceDay(ctx), isViewOnly(ctx)),
    isPicked: picked !== undefined,
  };
}

const heldDetail = heldRead(async ({ mcId }, period: string): Promise<CharterDetail | null> => {
  const answer = await bridge.provCharter(mcId, period);
  return answer.ok ? answer.detail : null;
});

/** Null until it is read, and where provisioning does not answer: the charter then shows without it. */
export function detailOf(ctx: BudgetContext, { period }: CharterCard): CharterDetail | null {
  return heldDetail(ctx, period.qzid).answer;
}

const heldSuppliers = heldRead(async ({ mcId }) => {
  const orders = await bridge.provOrders(mcId, { group: 'all' });
  return new Map(orders.map(({ order, supplier }) => [order, supplier?.name ?? null]));
});

export function afterOf(ctx: YearContext, card: CharterCard): ApaAfter | null {
  if (!justEnded(card, referenceDay(ctx))) return null;
  const detail = detailOf(ctx, card);
  const supplierOf = (order: string) => heldSuppliers(ctx, ctx.fy).answer?.get(order) ?? null;
  return detail && apaAfter(detail, zoneOf(ctx), { supplierOf });
}

/** Those that have left the bank. Provisioning may know of one before the year's answer does, and it is then `isNews`. */
export function matchedRefunds(ctx: ChartersContext) {
  return ctx.charters.charters.flatMap((card) => {
    const isNews = card.refund?.state !== 'matched';
    const refund = isNews ? afterOf(ctx, card)?.refund : card.refund;
    const first = refund?.state === 'matched' && refund.kind !== 'top_up' ? refund.minor : 0;
    const minor = first + (card.apa?.second_refund_minor ?? 0);
    if (minor === 0) return [];
    return { name: weekName(card), minor, currency: card.apa?.currency ?? ctx.ccy(), isNews: isNews && first > 0 };
  });
}

export function refundsWords(ctx: ChartersContext): string {
  const ccy = ctx.ccy();
  const refunds = matchedRefunds(ctx);
  const [news, served] = [refunds.filter(({ isNews }) => isNews), refunds.filter(({ isNews }) => !isNews)];
  const words = `refunds ${sumsInWords(served, ccy)}`;
  if (news.length === 0) return words;
  const terms = news.map(({ name, minor, currency }) => `${name} ${screenMoney2(minor, currency)}`);
  return `${[words, ...terms].join(' + ')} = ${sumsInWords(refunds, ccy, screenMoney2)}`;
}

export function topUpsWords({ charters: { charters }, ccy }: Pick<ChartersContext, 'charters' | 'ccy'>): string {
  return `top-ups ${sumsOf(charters, (apa) => apa.topups_minor, ccy())}`;
}

/** Closes the charter's advance in a sheet over the budget. Its steps are the captain's. */
export async function openApa(ctx: BudgetContext, { period }: CharterCard): Promise<void> {
  const { mcId, label } = ctx;
  const { openApaSheet } = await import('#pages/provisioning/charters/hosts/sheet');
  await openApaSheet({ mcId, label, period: period.qzid, readOnly: ctx.readOnly || !isCaptainsPart(ctx) });
}
