/** What suppliers gave back lowers what was bought from them. */
import type { Steps } from '#core/base/steps';
import { partyName } from '#shared/bank-records';
import { concerns } from '#shared/budget/report/days';
import { globalOf } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { refundedOf } from '#shared/budget/report/refunded';
import { getOrCreate } from '#shared/collections';
import { addDays, addMonths } from '#shared/days';
import { isSpending } from '#shared/spending';
import { supplierKey } from '#shared/supplier-names';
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

const supplierOf = ({ counterparty }: Pick<MoneyItem, 'counterparty'>) => supplierKey(counterparty);

/** A loan or an own transfer, and what has no exchange rate, is no cost that a refund could lower. */
const isCost = (item: MoneyItem) => !globalOf(item) && !item.unconverted && isSpending(item);

/** A payment to a supplier. All that it paid for was booked on its day and in its currency. */
interface Purchase {
  date: string;
  /** Null for the plan's own. */
  currency: string | null;
  parts: MoneyItem[];
  /** Of each part, as booked: a dollar that comes back is worth another sum than on the day on which it was spent. */
  costs: number[];
  isOfWindow: boolean;
}

const costAsBooked = ({ original, amount_minor }: MoneyItem) => original?.minor ?? amount_minor;
const currencyOf = ({ original }: MoneyItem) => original?.currency ?? null;

/** What was bought from a refund's supplier before it, the last payment first. */
type BoughtBefore = (refund: MoneyItem) => Purchase[];

export function purchasesFor(
  refunds: readonly MoneyItem[],
  purchases: readonly MoneyItem[],
  window: MoneyWindow,
): BoughtBefore {
  const known = new Set(refunds.map(supplierOf).filter(Boolean));
  // Those of one day are in the same order on every computer.
  const bought = purchases
    .filter((item) => known.has(supplierOf(item)) && isCost(item))
    .sort((one, other) => compareText(other.date, one.date) || compareText(one.target, other.target));
  const bySupplier = new Map<string, Purchase[]>();
  for (const parts of Map.groupBy(bought, ({ target }) => wholeOf(target)).values()) {
    const [first] = parts;
    if (!first) continue;
    getOrCreate(bySupplier, supplierOf(first), () => []).push({
      date: first.date,
      currency: currencyOf(first),
      parts,
      costs: parts.map(costAsBooked),
      isOfWindow: parts.some((part) => concerns(window, part)),
    });
  }
  return (refund) => (bySupplier.get(supplierOf(refund)) ?? []).filter(({ date }) => date <= refund.date);
}

function givenBackBy(refund: MoneyItem, purchases: readonly Purchase[]): Purchase | undefined {
  const given = currencyOf(refund);
  return refundedOf(costAsBooked(refund), purchases, ({ currency, costs }) => (currency === given ? costs : []));
}

const ofWindow = (purchases: readonly Purchase[]) => purchases.filter(({ isOfWindow }) => isOfWindow);

/** The refunds of more than any purchase in the window cost. */
export function refundsBeyond(refunds: readonly MoneyItem[], boughtBefore: BoughtBefore) {
  return refunds.filter((refund) => !givenBackBy(refund, ofWindow(boughtBefore(refund))));
}

/** A purchase of the window comes before one of the year before, which only some refunds need. */
export function tieRefunds(
  refunds: readonly MoneyItem[],
  boughtBefore: BoughtBefore,
  isPlaced: (refund: MoneyItem) => boolean,
): MoneyItem[] {
  return refunds.flatMap((refund) => {
    const purchases = boughtBefore(refund);
    const given = givenBackBy(refund, ofWindow(purchases)) ?? givenBackBy(refund, purchases) ?? purchases[0];
    if (!given) return [refund];
    return tiedTo(refund, isPlaced(refund) ? given.parts.slice(0, 1) : given.parts);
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
    if (wanted.has(supplierOf({ counterparty: partyName(payment.txn) }))) bought.push(payment);
  });
  return bought;
}
