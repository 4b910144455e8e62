/** What the forecast has wrong, as the service that makes it doesn't know of it. */
import { wholeOf } from '#core/budget/inputs/parts';
import { apaOf, periodsOf, reserveOf } from '#core/budget/store';
import { walletQzids } from '#core/ledger/bank-ids';
import { walletAccounts } from '#core/ledger/wallets';
import { leftOutOfCash } from '#core/payments/bills/money-back';
import { keptBills, termsOf } from '#core/payments/bills/told';
import { restsOf } from '#core/payments/to-pay/facts/rests';
import { recordDataOf } from '#core/provisioning/data-set';
import { leftOpen } from '#core/provisioning/orders/lists';
import { scopeIds } from '#core/store/companies';
import { payeeOf } from '#shared/bills/blocks';
import type { CashAnswer } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { bareBill } from '#shared/provisioning/ids';
import { joinPresent, joinWords, plural } from '#shared/text';
import { isOneOf, record, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';

const NAMED_ORDERS = 3;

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

/** Nor does it know of what was paid for an order on a slip or an invoice in Records, as no bill of To Pay names that. */
async function paidOnPapers(primary: number, { periods, currency }: CashAnswer): Promise<string | null> {
  const ordered = periods.flatMap(({ items }) => items.filter(({ group }) => group === 'ordered'));
  if (ordered.length === 0) return null;
  const data = await recordDataOf(primary);
  const paid = [...Map.groupBy(ordered, ({ target }) => wholeOf(text(target)))].flatMap(([id, items]) => {
    const order = data.order(id);
    if (!order || data.onPapers(id).length === 0) return [];
    const left = leftOpen(data, order) ?? 0;
    if (left > 0 && order.body.currency !== currency) return [];
    const tooMuch = sumBy(items, ({ minor }) => minor) - left;
    return tooMuch > 0 ? { tooMuch, name: order.body.number || 'an order' } : [];
  });
  if (paid.length === 0) return null;
  const sum = inAnyCurrency(sumBy(paid, ({ tooMuch }) => tooMuch) / 100, currency);
  // Nothing but a bill in To Pay ends this, so over a year there may be many.
  const orders = paid.length > NAMED_ORDERS ? plural(paid.length, 'order') : joinWords(paid.map(({ name }) => name));
  return `${sum} of ${orders} seems to have been paid already. This forecast still counts it as owed.`;
}

/** Once a charterer's rest has gone back. */
const GIVEN_BACK = ['settling', 'settled', 'closed'];

/** Whether the charterers' money has no account of its own. */
function isInOperating(primary: number, { currency, rules }: CashAnswer): boolean {
  const reserve = reserveOf(primary)?.body.account ?? null;
  const accounts = scopeIds(primary).flatMap((mcId) => {
    const ids = walletQzids(mcId)?.accounts;
    return walletAccounts(mcId).filter((account) => account.currency === currency && ids?.[account.number] !== reserve);
  });
  return accounts.length === 1 && rules.apa_accounts.length === 0;
}

/** The service keeps apart what charterers pay ahead, with its costs, and can't where both pass through the operating account. */
function advancesWithin(primary: number, answer: CashAnswer): string | null {
  const { currency, rules, as_of } = answer;
  if (rules.apa_in_operating || !isInOperating(primary, answer)) return null;
  const toCome = new Set(periodsOf(primary).flatMap(({ qzid, body }) => (body.ends_on >= as_of ? qzid : [])));
  const advances = apaOf(primary).filter(
    ({ body: { period, state, currency: paidIn } }) =>
      toCome.has(period) && !isOneOf(state, GIVEN_BACK) && (paidIn || currency) === currency,
  );
  const held = sumBy(advances, ({ body: { received, topups } }) =>
    sumBy([...(received ?? []), ...(topups ?? [])], ({ minor }) => minor),
  );
  if (held <= 0) return null;
  return `Up to ${inAnyCurrency(held / 100, currency)} of the operating account is charterers’ money (APA). This forecast counts it as the company’s own, and leaves out the costs that it will pay.`;
}

export async function leftOutOf(primary: number, answer: CashAnswer | null): Promise<string | null> {
  const ofAnswer = answer
    ? [paidInPart(primary, answer), await paidOnPapers(primary, answer), advancesWithin(primary, answer)]
    : [];
  return joinPresent([leftOutOfCash(primary), ...ofAnswer], ' ') || null;
}
