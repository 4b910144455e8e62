/** What the forecast has wrong, as the service that makes it doesn't know of it. */
import { leftOutOfCash } from '#core/payments/bills/money-back';
import { keptBills, termsOf } from '#core/payments/bills/told';
import { restsOf } from '#core/payments/to-pay/facts/rests';
import { payeeOf } from '#shared/bills/blocks';
import type { CashAnswer } from '#shared/cash/forecast';
import { bareBill } from '#shared/provisioning/ids';
import { joinPresent, joinWords } from '#shared/text';
import { record, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';

/** The service ties no payment to a bill but the one that it has ordered. So it counts a bill whole that was paid in part from Banking. */
function paidInPart(primary: number, { periods, currency }: CashAnswer): string | null {
  const counted = new Map(periods.flatMap(({ items }) => items.map(({ target, minor }) => [target, minor] as const)));
  const bills = keptBills(primary).flatMap(({ object, state: told }) => {
    const counts = counted.get(object);
    if (counts === undefined || told.state === 'paying') return [];
    const { name: payee } = payeeOf(record(told.payee));
    return { bill: bareBill(object), state: text(told.state), ...termsOf(told), payee, counts };
  });
  const rests = restsOf(primary, bills);
  const paid = bills.flatMap(({ bill, money, payee, counts }) => {
    const rest = rests.get(bill) ?? Infinity;
    // What is left of a bill in another currency, the service alone converts.
    if (rest > 0 && money.currency !== currency) return [];
    const tooMuch = counts - rest;
    return tooMuch > 0 ? `${inAnyCurrency(tooMuch / 100, currency)} to ${payee || 'a supplier'}` : [];
  });
  if (paid.length === 0) return null;
  const [was, it, bill] = paid.length === 1 ? ['was', 'it', 'its bill is'] : ['were', 'them', 'their bills are'];
  return `${joinWords(paid)} ${was} paid already. This forecast counts ${it} as owed until ${bill} paid in full and marked as paid.`;
}

export function leftOutOf(primary: number, answer: CashAnswer | null): string | null {
  return joinPresent([leftOutOfCash(primary), answer && paidInPart(primary, answer)], ' ') || null;
}
