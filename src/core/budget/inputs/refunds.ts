/** What suppliers gave back lowers what was bought from them. */
import type { Steps } from '#core/base/steps';
import { partyName } from '#shared/bank-records';
import { concerns } from '#shared/budget/report/days';
import { globalOf } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { refundedOf } from '#shared/budget/report/refunded';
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

/** What was bought from a refund's supplier before it: the last payment first, each with its parts. */
type BoughtBefore = (refund: MoneyItem) => MoneyItem[][];

export function purchasesFor(refunds: readonly MoneyItem[], purchases: readonly MoneyItem[]): BoughtBefore {
  const known = new Set(refunds.map(supplierOf).filter(Boolean));
  // Those of one day are in the same order on every computer.
  const bought = purchases
    .filter((item) => known.has(supplierOf(item)) && isCost(item))
    .sort((one, other) => compareText(other.date, one.date) || compareText(one.target, other.target));
  const payments = Map.groupBy(bought, ({ target }) => wholeOf(target)).values();
  const bySupplier = Map.groupBy(payments, ([first]) => first && supplierOf(first));
  return (refund) =>
    (bySupplier.get(supplierOf(refund)) ?? []).filter((parts) => parts.some(({ date }) => date <= refund.date));
}

/** A dollar that comes back is worth another sum than on the day on which it was spent. */
const asBooked = ({ original, amount_minor }: MoneyItem) => original?.minor ?? amount_minor;

function givenBackBy(refund: MoneyItem, payments: readonly MoneyItem[][]): MoneyItem[] | undefined {
  return refundedOf(asBooked(refund), payments, (parts) =>
    parts.filter(({ original }) => original?.currency === refund.original?.currency).map(asBooked),
  );
}

const isOfWindow = (window: MoneyWindow) => (parts: MoneyItem[]) => parts.some((part) => concerns(window, part));

/** The refunds of more than any purchase in the window cost. */
export function refundsBeyond(refunds: readonly MoneyItem[], boughtBefore: BoughtBefore, window: MoneyWindow) {
  return refunds.filter((refund) => !givenBackBy(refund, boughtBefore(refund).filter(isOfWindow(window))));
}

/** A purchase of the window comes before one of the year before, which only some refunds need. */
export function tieRefunds(
  refunds: readonly MoneyItem[],
  boughtBefore: BoughtBefore,
  window: MoneyWindow,
  isPlaced: (refund: MoneyItem) => boolean,
): MoneyItem[] {
  return refunds.flatMap((refund) => {
    const payments = boughtBefore(refund);
    const ofWindow = payments.filter(isOfWindow(window));
    const parts = givenBackBy(refund, ofWindow) ?? givenBackBy(refund, payments) ?? payments[0];
    if (!parts) return [refund];
    return tiedTo(refund, isPlaced(refund) ? parts.slice(0, 1) : parts);
  });
}

/** What was bought in the year before from the suppliers of these refunds. */
export function* boughtYearBefore(
  primary: number,
  { from }: MoneyWindow,
  refunds: readonly MoneyItem[],
): Steps<PaymentOut[]> {
  const wanted = new Set(refunds.map(supplierOf).filter(Boolean));
  const bought: PaymentOut[] = [];
  if (wanted.size === 0) return bought;
  yield* eachPaymentOut(primary, { from: addMonths(from, -12), to: addDays(from, -1) }, (payment) => {
    if (wanted.has(nameKey(partyName(payment.txn)))) bought.push(payment);
  });
  return bought;
}
