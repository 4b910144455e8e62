/** Tells whether a payment for a charter is short of the broker's commission. */
import { usualFee } from '#core/ledger/returned';
import { unique } from '#shared/collections';
import { toCents } from '#shared/money';
import type { Owed } from '../../owed';
import { type Charter, chartersInvoiced, chartersPlanned, withVat } from './charters';

/** The parts in which a charter's price may come. The charterer's advance for the yacht's costs may come with the last. */
const PLANS = [[1], [0.5, 0.5], [0.3, 0.7], [0.25, 0.75], [0.4, 0.6], [0.5, 0.25, 0.25]];
const PARTS = unique(PLANS.flat());
/** In half percents: brokers take 10 to 30 % of the fee. What is missing at other rates is so by chance. */
const [LEAST_RATE, MOST_RATE] = [20, 60];

export interface Received {
  cents: number;
  day: string;
  payer: string;
}

/** Whether `kept` is the commission on that part of the fee, at the agreed or usual rate. */
function isAgreed({ commission, vatRates }: Charter, part: number, kept: number): boolean {
  return vatRates.some((rate) => withVat(commission * part, rate) === kept);
}

/** Whether `kept` is a commission on that part of the fee at any rate. */
function isCommission({ fee, vatRates }: Charter, part: number, kept: number): boolean {
  return vatRates.some((rate) => {
    const halfPercent = (fee * part) / 200;
    const steps = Math.round(kept / withVat(halfPercent, rate));
    return steps >= LEAST_RATE && steps <= MOST_RATE && withVat(halfPercent * steps, rate) === kept;
  });
}

const withAdvance = ({ advances }: Charter, due: number) => [due, ...advances.map((advance) => due + advance)];

/** The sums that may come for a charter if the broker has kept that as the commission. */
function lessCommission(charter: Charter, price: number, kept: number): number[] {
  const parts = PARTS.filter((part) => isAgreed(charter, part, kept) || isCommission(charter, part, kept));
  // If a charter was called off, the owner may keep any part of its money, and the broker takes the commission on that.
  if (charter.isOff && kept < charter.commission) parts.push(kept / charter.commission);
  // A commission on one part is taken off that part. One on the whole fee is taken off one part, or off each in its share.
  const ofPart = parts.map((part) => price * part - kept);
  const ofWhole = parts.includes(1) ? PARTS.flatMap((part) => [price * part - kept, (price - kept) * part]) : [];
  return [...ofPart, ...ofWhole].flatMap((due) => withAdvance(charter, due));
}

/** The payments that may have been for one of the `dues`, where the bank may have taken a fee. */
function paying(received: readonly Received[], dues: readonly number[], bankFee: number): Received[] {
  return received.filter(({ cents }) =>
    dues.some((due) => due > bankFee && cents <= Math.round(due) && due <= cents + bankFee),
  );
}

/** The payments that make a charter's whole price, alone or with others. Nothing was kept of these. */
function payingWhole(charter: Charter, price: number, received: readonly Received[], bankFee: number): Received[] {
  return PLANS.flatMap((plan) => {
    const came = plan.map((part, place) => {
      const due = price * part;
      return paying(received, place === plan.length - 1 ? withAdvance(charter, due) : [due], bankFee);
    });
    return came.every((each) => each.length > 0) ? came.flat() : [];
  });
}

/**
 * Where nobody has noted the fee, the two halves tell: one of them is lower than the other by one of the `sums`. A sum that came twice is a
 * whole half.
 */
function lessThanHalf(sums: readonly number[], received: readonly Received[]) {
  const ofSum = Map.groupBy(received, ({ cents }) => cents);
  for (const payment of received) {
    const { cents, payer } = payment;
    const kept = sums.find((sum) => ofSum.get(cents + sum)?.some((half) => half.payer === payer));
    if (kept && ofSum.get(cents)?.length === 1) return { payment, kept };
  }
  return null;
}

/** The payment that is short of a charter's money by one of the `sums`. */
export function paidLess(
  owed: Owed,
  sums: readonly number[],
  received: readonly Received[],
): { payment: Received; kept: number } | null {
  if (received.length === 0 || sums.length === 0) return null;
  const bankFee = toCents(usualFee(owed.currency));
  const least = Math.min(...received.map(({ cents }) => cents));
  const charters = [...chartersPlanned(owed), ...chartersInvoiced(owed, least)];
  // Fees are round, so one less a commission may be just what another week costs. A payment that makes a whole price is taken for that.
  const whole = charters.flatMap((charter) =>
    charter.prices.flatMap((price) =>
      payingWhole(charter, price, received, bankFee).map((payment) => ({ payment, fee: charter.fee, price })),
    ),
  );
  const wholeOf = Map.groupBy(whole, ({ payment }) => payment);
  for (const charter of charters) {
    for (const kept of sums) {
      // At a rate that was not agreed, the sum has to be missing to the cent. With so many rates, one would otherwise fit by chance.
      const isAsAgreed = charter.isOff || PARTS.some((part) => isAgreed(charter, part, kept));
      for (const price of charter.prices) {
        // A price with 20 % VAT, less 20 % commission on the fee, is just the fee. So where VAT is charged, the bare fee is no whole price.
        const isOther = ({ fee, price: paid }: (typeof whole)[number]) =>
          !isAsAgreed || fee !== charter.fee || paid >= price;
        const due = paying(received, lessCommission(charter, price, kept), isAsAgreed ? bankFee : 0);
        const payment = due.find((each) => !wholeOf.get(each)?.some(isOther));
        if (payment) return { payment, kept };
      }
    }
  }
  return lessThanHalf(
    sums,
    received.filter((payment) => !wholeOf.has(payment)),
  );
}
