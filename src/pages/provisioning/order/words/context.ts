/** What the sentences on an order's page are read with, and what several of them ask of the order. */

import type { ProvHome } from '#core/provisioning/home';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bareUid } from '#shared/provisioning/ids';
import type { Approval, OrderBody } from '#shared/provisioning/records';
import { plural } from '#shared/text';
import { nearTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { ownLimit } from '../../words/order';
import { localParts, sameDay } from '../../words/time';

export type { OrderDetail };

/** Who reads the page, and when and where. */
export interface WordsContext {
  tz: TimeZone;
  me: string | null;
  rules: ProvHome['rules'] | null;
  now: string;
}

/** Who made the order, else who submitted it. */
export function makerOf({ made, by, submitted }: Pick<OrderBody, 'made' | 'by' | 'submitted'>): string | null {
  return made?.by || by || submitted?.by || null;
}

export function isMine({ answer }: OrderDetail, { me }: Pick<WordsContext, 'me'>): boolean {
  return Boolean(me) && bareUid(makerOf(answer.order)) === bareUid(me);
}

export function supplierName({ answer }: OrderDetail): string {
  return answer.supplier?.name || 'the supplier';
}

/** Why the service will not send the order once it is approved, or null if it will. It sends by e-mail alone. */
export function notSentWords({ answer: { send_on_approve, supplier } }: OrderDetail): string | null {
  if (!send_on_approve) return '“Send as soon as it is approved” is off';
  return supplier?.email ? null : 'No e-mail address of the supplier is known';
}

/** Beside the e-mail with its PDF, a person can send an order so. */
export function byWhatsApp({ answer: { order, supplier } }: OrderDetail): string {
  return supplier?.whatsapp && order.kind !== 'parts' ? ', by WhatsApp' : '';
}

/** An amount in the order's currency. */
export function sum({ answer }: OrderDetail, minor: number): string {
  return money2(minor, answer.order.currency);
}

/** In which the budget is, and with it what an order takes from its line. */
export function planCurrency({ answer: { order, check } }: OrderDetail): string {
  return (check?.kind === 'line' && check.currency) || order.currency;
}

/** Whether an order is of wines alone. */
export function isOfWine({ lines }: Pick<OrderBody, 'lines'>): boolean {
  return lines.length > 0 && lines.every(({ allergens }) => allergens?.join() === 'sulphites');
}

/** The limits up to which people approve are in euros, whatever the order is in. */
export function limit(minor: number | null | undefined): string {
  return money0(minor ?? 0, 'EUR');
}

export function limitOfDepartment({ answer }: OrderDetail, { rules }: WordsContext): number | null {
  return ownLimit(answer.order.dept, rules);
}

/** Up to which the person who approved could do so. */
export function ownLimitWords({ limit_minor }: Approval, page: OrderDetail, context: WordsContext): string {
  return limit(limit_minor ?? limitOfDepartment(page, context));
}

export function isToday(time: string | null | undefined, { now, tz }: WordsContext): boolean {
  return sameDay(time, now, tz);
}

/** "14:05"; empty for no time. */
export function clock(time: string | null | undefined, { tz }: Pick<WordsContext, 'tz'>): string {
  return time ? localParts(time, tz).time : '';
}

/** "14:05", with the day when that was not today. */
export function nearClock(time: string | null | undefined, { tz, now }: WordsContext): string {
  return time ? nearTime(time, tz, now) : '';
}

/** What came otherwise than it was ordered. */
export function differing<Line extends { outcome?: string | null }>(lines: readonly Line[]): Line[] {
  return lines.filter(({ outcome }) => (outcome ?? 'ok') !== 'ok');
}

/** How one of an order's deliveries compares with it. A later one brings only what was still to come. */
export function comparedWords(
  { answer: { order, receipts } }: OrderDetail,
  receipt: OrderDetail['answer']['receipts'][number],
): string {
  const different = differing(receipt.lines).length;
  if (different > 0) return plural(different, 'line differs', 'lines differ');
  return receipt === receipts[0] ? `all ${plural(order.lines.length, 'line')} as ordered` : 'the rest as ordered';
}

/** In curly quotes. */
export function quoted(words: string | null | undefined): string {
  return `“${words ?? ''}”`;
}
