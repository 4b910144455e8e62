/** What suppliers gave back lowers what was bought from them. */
import type { Steps } from '#core/base/steps';
import { partyName } from '#shared/bank-records';
import { globalOf } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { nameKey } from '#shared/budget/rules/default-placement';
import { addDays, addMonths } from '#shared/days';
import { isSpending } from '#shared/spending';
import { compareText } from '#shared/text';
import type { MoneyWindow } from './money';
import { splitInto, wholeOf } from './parts';
import { eachPaymentOut, type PaymentOut } from './payments-out';

/** Of a purchase that its documents split, a refund gives back the part of its amount, or else something of each. */
function tiedTo(refund: MoneyItem, parts: readonly MoneyItem[]): MoneyItem[] {
  const alike = parts.filter(({ amount_minor }) => amount_minor === refund.amount_minor).slice(0, 1);
  const given = alike.length > 0 ? alike : parts;
  return splitInto(
    refund,
    given.map(({ target, category, amount_minor }) => ({ refunds: target, category, cents: amount_minor })),
  );
}

const supplierOf = ({ counterparty }: Pick<MoneyItem, 'counterparty'>) => nameKey(counterparty ?? '');

/** A loan or an own transfer, and what has no exchange rate, is no cost that a refund could lower. */
const isCost = (item: MoneyItem) => !globalOf(item) && !item.unconverted && isSpending(item);

/** A refund names no purchase, so it goes with the last one from the same supplier. */
export function tieRefunds(
  refunds: readonly MoneyItem[],
  purchases: readonly MoneyItem[],
  isPlaced: (refund: MoneyItem) => boolean,
): MoneyItem[] {
  if (refunds.length === 0) return [];
  const known = new Set(refunds.map(supplierOf).filter(Boolean));
  // The oldest first, and those of one day in the same order on every computer.
  const bought = Map.groupBy(
    purchases
      .filter((item) => known.has(supplierOf(item)) && isCost(item))
      .sort((one, other) => compareText(one.date, other.date) || compareText(one.target, other.target)),
    supplierOf,
  );
  return refunds.flatMap((refund) => {
    const ofSupplier = bought.get(supplierOf(refund)) ?? [];
    const lastDay = ofSupplier.findLast(({ date }) => date <= refund.date)?.date;
    const ofDay = ofSupplier.filter(({ date }) => date === lastDay);
    const [last] = ofDay;
    if (!last) return [refund];
    const parts = ofDay.filter(({ target }) => wholeOf(target) === wholeOf(last.target));
    return tiedTo(refund, isPlaced(refund) ? [last] : parts);
  });
}

const placeInTime = ({ row }: PaymentOut) => `${row.date} ${row.qzid ?? row.transfer_id}`;

/** The last purchase of the year before from each supplier of these refunds. */
export function* boughtBefore(
  primary: number,
  { from }: MoneyWindow,
  refunds: readonly MoneyItem[],
): Steps<PaymentOut[]> {
  const wanted = new Set(refunds.map(supplierOf).filter(Boolean));
  const last = new Map<string, PaymentOut>();
  yield* eachPaymentOut(primary, { from: addMonths(from, -12), to: addDays(from, -1) }, (payment) => {
    const supplier = nameKey(partyName(payment.txn));
    // The company's banks come one after the other, and on each computer in another order.
    const known = last.get(supplier);
    const isLast = !known || placeInTime(payment) > placeInTime(known);
    const isPurchase = !payment.stayedInCompany && isSpending(payment.row);
    if (wanted.has(supplier) && isLast && isPurchase) last.set(supplier, payment);
  });
  return [...last.values()];
}
