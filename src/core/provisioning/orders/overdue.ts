/** Orders that should have come by now, though nobody has noted that they did. */
import { addDays, isDay } from '#shared/days';
import { orderForDate } from '#shared/provisioning/order/budget-money';
import { allowsStep, UNDELIVERED } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { isOneOf } from '#shared/values';
import type { RecordData } from '../data-set';
import { leftOpen } from './lists';
import { listedOrders, supplierOf } from './summary';

/** For how long goods are awaited that were given no day. */
const AWAITED_DAYS = 30;

/** The last day on which the goods, or the rest of them, are no surprise; null if the record names no real day. */
function expectedBy(data: RecordData, { qzid, body }: OrderRow): string | null {
  const dayOf = (time: string) => localDay(time, data.tz);
  const last = data.receiptsOf(qzid).at(-1)?.body;
  const told = last ? last.to_follow_at : (body.intl?.eta ?? body.deliver?.from);
  if (told) return dayOf(told);
  const since = last?.at ? dayOf(last.at) : orderForDate(body, dayOf, data.today, data.periodStart(body.for?.period));
  return isDay(since) ? addDays(since, AWAITED_DAYS) : null;
}

/** Only those that still hold money: of any other, its bill or payment tells that it came. */
export function overdue(data: RecordData, dept: string | null) {
  return listedOrders(data, dept)
    .filter(({ body }) => isOneOf(body.state, [...UNDELIVERED, 'part_received']))
    .filter((order) => (expectedBy(data, order) ?? data.today) < data.today && leftOpen(data, order) !== null)
    .map(({ qzid, body }) => ({
      order: qzid,
      number: body.number ?? null,
      supplier: supplierOf(data, body)?.name ?? null,
      is_sent: body.state !== 'approved',
      /** What was never sent, or asks more than was approved, has to be put right first. */
      may_receive: allowsStep(body, 'receive'),
    }));
}
