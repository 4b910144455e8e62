/** How a bill stands beside its order, with what else was billed or paid of that. */
import { exchange } from '#core/store/exchange-rates';
import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { type StoredRules, tolerance } from '#shared/budget/rules/approvals';
import { sumBy } from '#shared/collections';
import { asksWholeAgain } from '#shared/provisioning/order/billed';
import { currencyOf, hasPriceToConfirm, receivedWorth } from '#shared/provisioning/order/rules';
import { APPROVED_STATES, ORDER_ENDS, stateWords } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent, uncapitalize } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { money2 } from '#shared/written-money';
import { type OrderData, orderDataOf, type RecordData } from '../data-set';
import { billsOfGoods, listRow, type OrderListRow } from '../orders/lists';
import { onFor } from '../state';
import { pendingProv } from '../store/records';
import { type BillToMatch, orderOfBill, proposedOrder } from './matching';

/**
 * At most one of linked and proposed is set: linked when the bill names its order, proposed when
 * the order was found by likeness. The tolerance stays null when the bill has no amount, is in
 * another currency than the order, or is of a landed kind.
 */
export interface BillOrder {
  linked: OrderListRow | null;
  proposed: { row: OrderListRow; why: string } | null;
  tolerance: (ReturnType<typeof tolerance> & { words: string }) | null;
  credit_words: string | null;
}

const NO_ORDER: BillOrder = { linked: null, proposed: null, tolerance: null, credit_words: null };

/**
 * The result is looked at before the sign, because an excess can be within the limit or beyond it.
 * The excess is written without its sign, and the words say which side it is on.
 */
function toleranceWords({ excess_minor, tolerance_minor, result }: ReturnType<typeof tolerance>, currency: string) {
  const [excess, limit] = [money2(Math.abs(excess_minor), currency), money2(tolerance_minor, currency)];
  if (result === 'reapprove') return `Above its order by ${excess} (limit ${limit}) · needs approving again`;
  if (excess_minor > 0) return `Within its order’s tolerance · ${excess} above (limit ${limit})`;
  return excess_minor < 0 ? `${excess} below its order` : 'The same as its order';
}

/** An order that was called off, or that nobody has approved yet, approves no amount, in whatever currency. */
function approvesNothing({ number, state }: OrderListRow, { amountMinor }: BillToMatch): BillOrder['tolerance'] {
  const fate = isOneOf(state, ORDER_ENDS) ? `was ${stateWords(state).toLowerCase()}` : 'is not approved yet';
  const words = joinPresent(['Its order', number, fate], ' ');
  // With nothing approved, the whole amount of the bill is excess.
  return { tolerance_minor: 0, excess_minor: amountMinor ?? 0, result: 'reapprove', words };
}

interface Before {
  billed: number;
  cash: number;
  /** By likeness only, so it may tell why a bill is low, but speaks against none. */
  onPapers: number;
}

/** What has taken its part of the order already: a deposit or a first delivery, or cash that paid it on the quay. */
function takenBefore(data: RecordData, order: OrderRow, { bill }: BillToMatch): Before {
  // The bill itself is left out, or it would be counted twice once it is linked and its own amount
  // is added.
  const others = billsOfGoods(data, order).filter((other) => other.bill !== bill && COUNTED_BILLS.has(other.state));
  const own = currencyOf(order.body);
  // A bill in another currency than the order counts as 0. Cash is converted instead, at the rate
  // for the day it was paid, and counts as 0 when there is no rate.
  const billed = sumBy(others, (other) => (currencyOf(other) === own ? (other.amount_minor ?? 0) : 0));
  const cash = sumBy(
    data.cashFor(order.qzid),
    ({ amount_minor, currency, cash_on }) => exchange(amount_minor, currency, own, cash_on) ?? 0,
  );
  return { billed, cash, onPapers: sumBy(data.onPapers(order.qzid), ({ amount_minor }) => amount_minor) };
}

/** An invoice for what was paid beforehand is not paid again. */
function paidAhead(data: RecordData, order: OrderRow, { bill }: BillToMatch): string | null {
  const proforma = billsOfGoods(data, order).find(
    (other) => other.bill !== bill && other.is_proforma && isOneOf(other.state, ['paid', 'filed']),
  );
  return proforma ? `Its order was paid on the pro forma ${proforma.number ?? ''}`.trim() : null;
}

function toleranceOf(
  row: OrderListRow,
  { amountMinor }: BillToMatch,
  { billed, cash, onPapers }: Before,
  rules: StoredRules,
  ahead: string | null,
): BillOrder['tolerance'] {
  if (!isPresent(amountMinor)) return null;
  // The estimate is compared with everything taken so far plus this bill, not with this bill
  // alone.
  const compare = (before: number) => tolerance(row.est_minor, before + amountMinor, rules);
  // What was paid on papers counts just when the sum with it is still ok. For an estimate of
  // 1000.00, 600.00 on papers and a bill of 400.00 come to the estimate exactly, so the bill is
  // not called 600.00 too low. If the sum were too high, the papers would be dropped rather than
  // make the bill need approval.
  const paidBefore = compare(billed + cash + onPapers).result === 'ok' ? onPapers : 0;
  const before = billed + cash + paidBefore;
  const found = compare(before);
  const words = toleranceWords(found, row.currency);
  if (before === 0) return { ...found, words };
  // Of a small order the whole is within what a bill may ask above it.
  if (ahead && found.result === 'ok' && asksWholeAgain(row.est_minor, before, amountMinor))
    return { ...found, result: 'reapprove', words: ahead };
  // The pro forma is told as the reason just when approval is needed again. It then opens the
  // sentence, which is why the next word loses its capital.
  const told = found.result === 'reapprove' && ahead;
  const others = joinPresent(
    [billed > 0 && 'its other bills', cash > 0 && 'what was paid in cash', paidBefore > 0 && 'what was paid before'],
    ' and ',
  );
  return { ...found, words: joinPresent([told, `${told ? 'with' : 'With'} ${others} ${uncapitalize(words)}`]) };
}

/** Null once the bill has taken the credit off. */
function creditWords(
  { credit, est_minor, number, currency }: OrderListRow,
  { body }: OrderRow,
  { amountMinor }: BillToMatch,
  before: number,
): string | null {
  const asked = credit?.state === 'asked' ? (credit.requested_minor ?? 0) : 0;
  // With an estimate of 1000.00, a credit asked of 200.00 and 300.00 billed before, 500.00 is
  // left. A bill of 500.00 or less has taken the credit off and gets no words; one of 600.00, or
  // one without an amount, does.
  const after = est_minor - asked - before;
  if (asked <= 0 || (isPresent(amountMinor) && amountMinor <= after)) return null;
  const words = hasPriceToConfirm(body) ? 'receive.credit_asked' : 'receive.credit_on_bill';
  return pw(words, { credit_minor: asked, number, after_minor: after }, currency);
}

function whyProposed(
  row: OrderListRow,
  { body }: OrderRow,
  amount: number,
  { billed, cash, onPapers }: Before,
): string {
  const { supplier, est_minor, currency, state } = row;
  const came = receivedWorth(body) ?? est_minor;
  // The sum named is the one nearer to the bill. For an estimate of 1000.00 of which 900.00 came,
  // a bill of 910.00 is 10.00 from what came and 90.00 from the estimate, so 900.00 is shown as
  // received. On a tie the estimate is named.
  const isAsItCame = Math.abs(amount - came) < Math.abs(amount - est_minor);
  const sum = money2(isAsItCame ? came : est_minor, currency);
  const stands = `${sum} ${isAsItCame || state === 'received' ? 'received' : 'approved'}`;
  const before = joinPresent([
    billed > 0 && `${money2(billed, currency)} billed before`,
    cash > 0 && `${money2(cash, currency)} paid in cash`,
    onPapers > 0 && `${money2(onPapers, currency)} paid before`,
  ]);
  return joinPresent([supplier?.name ?? 'The supplier', stands, before || 'within 10% of this bill']);
}

/** The same from orders that were read already, for whoever looks at many bills. */
export function billOrderIn(data: OrderData, bill: BillToMatch): BillOrder {
  const order = orderOfBill(data, bill);
  if (!order) return NO_ORDER;
  const row = listRow(data, order, pendingProv(data.mcId).orders);
  // A bill of a landed kind is linked and no more: its amount is not held against the estimate.
  if (isOneOf(bill.landed, LANDED_KINDS)) return { ...NO_ORDER, linked: row };
  const before = takenBefore(data, order, bill);
  const found = bill.order
    ? { ...NO_ORDER, linked: row }
    : { ...NO_ORDER, proposed: { row, why: whyProposed(row, order, bill.amountMinor ?? 0, before) } };
  // This comes before the currencies are compared, so that a bill in another currency is also told
  // that its order approves nothing.
  if (!isOneOf(row.state, APPROVED_STATES)) return { ...found, tolerance: approvesNothing(row, bill) };
  // A bill that names no currency is taken to be in its order's.
  const isComparable = (bill.currency?.trim().toUpperCase() || row.currency) === row.currency;
  if (!isComparable) return found;
  const tolerance = toleranceOf(row, bill, before, data.rules, paidAhead(data, order, bill));
  // The credit is weighed against bills and cash alone. What was paid on papers is left out, as it
  // is tied to the order by likeness.
  return { ...found, tolerance, credit_words: creditWords(row, order, bill, before.billed + before.cash) };
}

/**
 * For a bill that names no order the match is made twice: first on the lighter records, to learn
 * whether there is an order at all, then again in billOrderIn on the data that has the budget.
 */
export async function billOrder(mcId: number, bill: BillToMatch): Promise<BillOrder> {
  // Without an order there is no need to read the budget.
  const isFromOrder = onFor(mcId) && (bill.order || (await proposedOrder(mcId, bill)));
  return isFromOrder ? billOrderIn(await orderDataOf(mcId), bill) : NO_ORDER;
}
