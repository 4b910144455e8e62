/** The banks' payments as money of the budget. */
import type { Steps } from '#core/base/steps';
import { formerTxnIds, walletQzids } from '#core/ledger/bank-ids';
import { walletAccounts } from '#core/ledger/wallets';
import { transferOfRow } from '#core/payments/booked';
import { returnsOf } from '#core/payments/earlier/ledger';
import { qzid } from '#core/sharing/program-ids';
import { scopeIds } from '#core/store/companies';
import { networkTransferIds } from '#core/store/companies/connections';
import { dayOf } from '#shared/budget/engine/calendar';
import { rhu } from '#shared/budget/engine/exact';
import { billDayOf, concerns, globalOf } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { nameKey } from '#shared/budget/rules/default-placement';
import { indexBy, maxBy, sumBy, uniqueBy } from '#shared/collections';
import { addDays, addMonths, isDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import { toCents } from '#shared/money';
import { isSpending } from '#shared/spending';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isPresent, text } from '#shared/values';
import { inPlan } from '../network/rates';
import { allocsOf } from '../store';
import type { BillPaidBy } from './logged-money';
import type { MoneyWindow } from './money';
import { eachPaymentOut, type PaymentOut, spansBeside } from './payments-out';
import type { PaidWages } from './payroll';

/** The numbers under which the company's banks know the reserve's account. */
function reserveNumbers(primary: number, account: string | null | undefined): Set<string> {
  const numbers = (account ? scopeIds(primary) : []).flatMap((mcId) => {
    const ids = walletQzids(mcId)?.accounts ?? {};
    const own = walletAccounts(mcId).filter(({ number }) => ids[text(number).trim()] === account);
    return own.map(({ number }) => compactIban(text(number)));
  });
  return new Set(numbers);
}

/** The id of the payment that a split part is of. */
const wholeOf = (target: string) => target.replace(/#\d+$/, '');

/** The last part takes what rounding has left. */
function splitInto(whole: MoneyItem, parts: readonly (Partial<MoneyItem> & { cents: number })[]): MoneyItem[] {
  const total = sumBy(parts, ({ cents }) => cents);
  if (total <= 0) return [whole];
  let left = whole.amount_minor;
  return parts.map(({ cents, ...own }, index) => {
    const amount = index === parts.length - 1 ? left : rhu(BigInt(whole.amount_minor) * BigInt(cents), total);
    left -= amount;
    return {
      ...whole,
      ...own,
      target: index === 0 ? whole.target : `${whole.target}#${index + 1}`,
      amount_minor: amount,
    };
  });
}

/** The payments that bills and wages of the window name. */
function paymentsNamed({ from, to }: MoneyWindow, { txn, billDays }: BillPaidBy, wages: PaidWages) {
  const isOfWindow = (day?: string | null) => isPresent(day) && from <= day && day <= to;
  const forBills = [...txn].filter(([, bills]) => bills.some(({ settles }) => isOfWindow(billDays.get(settles))));
  const forWages = [...wages].filter(([, months]) => months.some(({ for_date }) => isOfWindow(for_date)));
  return new Set([...forBills, ...forWages].map(([payment]) => payment));
}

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
/** Some banks name a card's merchant apart. */
const partnerOf = ({ partnerName, merchant }: PaymentOut['txn']) => partnerName || merchant || null;

/** A loan or an own transfer, and what has no exchange rate, is no cost that a refund could lower. */
const isCost = (item: MoneyItem) => !globalOf(item) && !item.unconverted && isSpending(item);

/** A refund names no purchase, so it goes with the last one from the same supplier. */
function tieRefunds(
  refunds: readonly MoneyItem[],
  purchases: readonly MoneyItem[],
  isPlaced: (refund: MoneyItem) => boolean,
): MoneyItem[] {
  if (refunds.length === 0) return [];
  const known = new Set(refunds.map(supplierOf).filter(Boolean));
  const bought = Map.groupBy(
    purchases.filter((item) => known.has(supplierOf(item)) && isCost(item)),
    supplierOf,
  );
  return refunds.flatMap((refund) => {
    const before = (bought.get(supplierOf(refund)) ?? []).filter(({ date }) => date <= refund.date);
    const last = maxBy(before, ({ date }) => dayOf(date));
    if (!last) return [refund];
    const parts = before.filter(({ target }) => wholeOf(target) === wholeOf(last.target));
    return tiedTo(refund, isPlaced(refund) ? [last] : parts);
  });
}

/** The last purchase of the year before from each supplier of these refunds. */
function* boughtBefore(primary: number, { from }: MoneyWindow, refunds: readonly MoneyItem[]): Steps<PaymentOut[]> {
  const wanted = new Set(refunds.map(supplierOf).filter(Boolean));
  const last = new Map<string, PaymentOut>();
  yield* eachPaymentOut(primary, { from: addMonths(from, -12), to: addDays(from, -1) }, (payment) => {
    const supplier = nameKey(partnerOf(payment.txn) ?? '');
    // The company's banks come one after the other.
    const isLast = payment.row.date >= (last.get(supplier)?.row.date ?? '');
    const isPurchase = !payment.stayedInCompany && isSpending(payment.row);
    if (wanted.has(supplier) && isLast && isPurchase) last.set(supplier, payment);
  });
  return [...last.values()];
}

/** `boxed` are the withdrawals that went into a cash box. */
export function* txnsOf(
  primary: number,
  window: MoneyWindow,
  billPaidBy: BillPaidBy,
  boxed: ReadonlySet<string>,
  wages: PaidWages,
): Steps<MoneyItem[]> {
  const allocs = new Map(Object.entries(allocsOf(primary)));
  // Of a payment that its documents split, each part may be placed by itself.
  const placed = new Set([...allocs.keys()].map(wholeOf));
  const reserve = reserveNumbers(primary, window.reserve?.body.account);
  const networkIdOf = networkTransferIds(primary);
  const formerIds = formerTxnIds(primary);
  const unseen = paymentsNamed(window, billPaidBy, wages);
  const returns = yield* returnsOf(primary);
  const [returned, givenBack] = [indexBy(returns, ({ payment }) => payment), new Set(returns.map(({ back }) => back))];
  const items: MoneyItem[] = [];
  const take = (payment: PaymentOut, { move, isBefore }: { move?: 'refund_in'; isBefore?: boolean } = {}) => {
    const { mcId, row, txn, stayedInCompany, split } = payment;
    const currency = (row.currency || window.currency).toUpperCase();
    const transferId = row.transfer_id;
    const key = txnKey(mcId, transferId);
    // What came back cost only what the banks kept, and paid nothing.
    const cameBack = returned.get(key);
    const amount = toCents(cameBack?.fee ?? Math.abs(row.amount ?? 0));
    if (amount === 0 || !isDay(row.date) || givenBack.has(key)) return;
    const transfer = transferOfRow(transferId);
    const current = row.qzid ?? qzid('txn', [`local:${mcId}`, transferId]);
    const ids = [current, ...(formerIds.get(mcId)?.(transferId) ?? [])];
    // A placement stays under the id that it was made for, so that changing it leaves no second one.
    const target = ids.find((id) => placed.has(id)) ?? current;
    const isOwn = stayedInCompany || row.category === 'Internal transfer';
    const toReserve = isOwn && reserve.has(compactIban(text(txn.partnerAccount)));
    // Bills name their payment by the program id, or by what the bank called the transfer when it was sent.
    const names = [...ids, networkIdOf(mcId, transferId), transferId, transfer];
    const told = cameBack ? [] : names.flatMap((id) => billPaidBy.txn.get(id) ?? []);
    const bills = uniqueBy(told, ({ settles }) => settles);
    const whole: MoneyItem = {
      kind: 'txn',
      type: 'txn',
      target,
      date: row.date,
      amount_minor: amount,
      category: row.category,
      counterparty: partnerOf(txn),
      text: joinPresent([txn.partnerName, txn.reference, txn.narrative]),
      what: joinPresent([txn.partnerName, txn.reference || txn.narrative]) || 'Bank line',
      settles: bills[0]?.settles ?? null,
      via: row.wallet_kind === 'card' || txn.cardLast4 ? 'card' : 'bank',
      own_transfer: isOwn && !toReserve,
      reserve_in: toReserve,
      cash_topup: ids.some((id) => boxed.has(id)),
      move,
      open: { transferId },
    };
    // A person may have placed the whole payment before its documents split it, or only its first part since.
    const isPlaced = allocs.get(target)?.amount_minor === amount;
    const isWhole = isOwn || whole.cash_topup || isPlaced;
    const paid = bills.length > 0 ? bills : (wages.get(transferId) ?? wages.get(transfer) ?? []);
    // Then it stays with the first of its bills, and nothing is owed of the others.
    const shares = isPlaced ? paid.map((each, index) => ({ ...each, cents: index === 0 ? 1 : 0 })) : paid;
    for (const item of isOwn || whole.cash_topup ? [whole] : splitInto(whole, shares)) {
      // What is owed belongs to the year of its bill or its payroll run, whenever it is paid.
      item.for_date = billDayOf(item, billPaidBy.billDays) ?? (globalOf(item) ? null : (item.for_date ?? null));
      if (!isBefore && !concerns(window, item)) continue;
      for (const name of names) unseen.delete(name);
      if (currency !== window.currency.toUpperCase()) items.push(inPlan(item, currency, window.currency));
      else items.push(...splitInto(item, isWhole || paid.length > 1 ? [] : split));
    }
  };
  yield* eachPaymentOut(primary, window, (payment) => take(payment));
  // A bill or the wages of December may have been paid in January.
  for (const span of spansBeside(primary, window, [...unseen])) {
    yield* eachPaymentOut(primary, span, (payment) => take(payment));
  }
  const count = items.length;
  yield* eachPaymentOut(primary, { ...window, refunds: true }, (refund) => take(refund, { move: 'refund_in' }));
  const refunds = items.splice(count);
  const isPlaced = ({ target, amount_minor }: MoneyItem) => allocs.get(target)?.amount_minor === amount_minor;
  const tied = tieRefunds(refunds, items, isPlaced);
  const untied = tied.filter((refund) => !refund.refunds);
  if (untied.length === 0) return [...items, ...tied];
  for (const payment of yield* boughtBefore(primary, window, untied)) take(payment, { isBefore: true });
  return [...items, ...tieRefunds(refunds, items, isPlaced)];
}
