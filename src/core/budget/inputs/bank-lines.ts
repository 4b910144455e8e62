/** The banks' payments as money of the budget. */
import type { Steps } from '#core/base/steps';
import { formerTxnIds, walletQzids } from '#core/ledger/bank-ids';
import { walletAccounts } from '#core/ledger/wallets';
import { transferOfRow } from '#core/payments/booked';
import { allReturns } from '#core/payments/returned';
import { qzid } from '#core/sharing/program-ids';
import { scopeIds } from '#core/store/companies';
import { networkTransferIds } from '#core/store/companies/connections';
import { partyName } from '#shared/bank-records';
import type { AllocBody } from '#shared/budget/plan/records';
import { billDayOf, concerns } from '#shared/budget/report/days';
import { globalOf } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { indexBy, uniqueBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import { toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { isPresent, text } from '#shared/values';
import { allocsOf } from '../store';
import type { BillPaidBy } from './bills';
import { inPlan } from './in-plan';
import type { MoneyWindow } from './money';
import { splitInto, wholeOf } from './parts';
import { eachPaymentOut, type PaymentOut, spansBeside } from './payments-out';
import type { PaidWages } from './payroll';
import { boughtYearBefore, purchasesFor, refundsBeyond, tieRefunds } from './refunds';

/** The numbers under which the company's banks know the reserve's account. */
function reserveNumbers(primary: number, account: string | null | undefined): Set<string> {
  const numbers = (account ? scopeIds(primary) : []).flatMap((mcId) => {
    const ids = walletQzids(mcId)?.accounts ?? {};
    const own = walletAccounts(mcId).filter(({ number }) => ids[text(number).trim()] === account);
    return own.map(({ number }) => compactIban(text(number)));
  });
  return new Set(numbers);
}

/** The payments that bills and wages of the window name. */
function paymentsNamed({ from, to }: MoneyWindow, { txn, billDays }: BillPaidBy, wages: PaidWages) {
  const isOfWindow = (day?: string | null) => isPresent(day) && from <= day && day <= to;
  const forBills = [...txn].filter(([, bills]) => bills.some(({ settles }) => isOfWindow(billDays.get(settles))));
  const forWages = [...wages].filter(([, months]) => months.some(({ for_date }) => isOfWindow(for_date)));
  return new Set([...forBills, ...forWages].map(([payment]) => payment));
}

/** What holds for all payments of the company. It is read once, as a ledger has a hundred thousand of them. */
interface Books {
  window: MoneyWindow;
  billPaidBy: BillPaidBy;
  wages: PaidWages;
  /** The withdrawals that went into a cash box. */
  boxed: ReadonlySet<string>;
  /** Where people have placed payments, or parts of them. */
  allocs: ReadonlyMap<string, AllocBody>;
  /** The payments of which anything was placed. */
  placed: ReadonlySet<string>;
  /** The reserve's account numbers. */
  reserve: ReadonlySet<string>;
  networkIdOf: ReturnType<typeof networkTransferIds>;
  formerIds: ReturnType<typeof formerTxnIds>;
  /** By the `txnKey` of the payment that came back. */
  returned: ReadonlyMap<string, { fee: number }>;
  /** The lines by which payments came back. */
  givenBack: ReadonlySet<string>;
}

type Given = Pick<Books, 'window' | 'billPaidBy' | 'wages' | 'boxed'>;

function* booksOf(primary: number, given: Given): Steps<Books> {
  const allocs = new Map(Object.entries(allocsOf(primary)));
  const returns = yield* allReturns(primary);
  return {
    ...given,
    allocs,
    placed: new Set([...allocs.keys()].map(wholeOf)),
    reserve: reserveNumbers(primary, given.window.reserve?.body.account),
    networkIdOf: networkTransferIds(primary),
    formerIds: formerTxnIds(primary),
    returned: indexBy(returns, ({ payment }) => payment),
    givenBack: new Set(returns.map(({ back }) => back)),
  };
}

/** A person may have placed the whole payment before its documents split it, or only its first part since. */
function isPlacedWhole({ allocs }: Books, { target, amount_minor }: MoneyItem): boolean {
  return allocs.get(target)?.amount_minor === amount_minor;
}

/** The program ids of a payment, the present one first, and all names by which bills and wages may call it. */
function idsOf({ formerIds, networkIdOf }: Books, { mcId, row }: PaymentOut) {
  const { transfer_id: transferId } = row;
  const current = row.qzid ?? qzid('txn', [`local:${mcId}`, transferId]);
  const ids: [string, ...string[]] = [current, ...(formerIds.get(mcId)?.(transferId) ?? [])];
  // The bank may have called the transfer otherwise when it was sent.
  const sentAs = transferOfRow(transferId);
  return { ids, sentAs, names: [...ids, networkIdOf(mcId, transferId), transferId, sentAs] };
}

type Ids = ReturnType<typeof idsOf>;

type Counted = Pick<MoneyItem, 'amount_minor' | 'settles' | 'move'>;

function itemOf(
  books: Books,
  { row, txn, stayedInCompany }: PaymentOut,
  { ids }: Ids,
  { amount_minor, settles, move }: Counted,
): MoneyItem {
  const isOwn = stayedInCompany || row.category === 'Internal transfer';
  const toReserve = isOwn && books.reserve.has(compactIban(text(txn.partnerAccount)));
  return {
    kind: 'txn',
    type: 'txn',
    // A placement stays under the id that it was made for, so that changing it leaves no second one.
    target: ids.find((id) => books.placed.has(id)) ?? ids[0],
    date: row.date,
    amount_minor,
    category: row.category,
    counterparty: partyName(txn) || null,
    text: joinPresent([txn.partnerName, txn.reference, txn.narrative]),
    what: joinPresent([txn.partnerName, txn.reference || txn.narrative]) || 'Bank line',
    settles,
    via: row.wallet_kind === 'card' || txn.cardLast4 ? 'card' : 'bank',
    own_transfer: isOwn && !toReserve,
    reserve_in: toReserve,
    cash_topup: ids.some((id) => books.boxed.has(id)),
    move,
    open: { transferId: row.transfer_id },
  };
}

/** The bills that a payment paid or, without any, the wages. */
function paidBy({ billPaidBy, wages }: Books, { row }: PaymentOut, { names, sentAs }: Ids, cameBack: boolean) {
  const told = cameBack ? [] : names.flatMap((name) => billPaidBy.txn.get(name) ?? []);
  const bills = uniqueBy(told, ({ settles }) => settles);
  if (bills.length > 0) return { bills, things: bills };
  return { bills, things: wages.get(row.transfer_id) ?? wages.get(sentAs) ?? [] };
}

interface Taking {
  move?: 'refund_in';
  /** Also what belongs to another year. */
  ofAnyYear?: boolean;
}

/** What a payment costs in the window: one item, or one for each thing that it paid. */
function itemsOf(
  books: Books,
  payment: PaymentOut,
  { move, ofAnyYear }: Taking = {},
  known = idsOf(books, payment),
): MoneyItem[] {
  const { window, billPaidBy } = books;
  const { key, row, split } = payment;
  // What came back cost only what the banks kept, and paid nothing.
  const cameBack = books.returned.get(key);
  const amount = toCents(cameBack?.fee ?? Math.abs(row.amount ?? 0));
  if (amount === 0 || !isDay(row.date) || books.givenBack.has(key)) return [];

  const { bills, things } = paidBy(books, payment, known, cameBack !== undefined);
  const whole = itemOf(books, payment, known, { amount_minor: amount, settles: bills[0]?.settles ?? null, move });
  const staysOurs = whole.own_transfer || whole.reserve_in || whole.cash_topup;
  const isPlaced = isPlacedWhole(books, whole);
  // Placed as a whole, it stays with the first of its bills, and nothing is owed of the others.
  const shares = isPlaced ? things.map((each, index) => ({ ...each, cents: index === 0 ? 1 : 0 })) : things;
  const items = staysOurs ? [whole] : splitInto(whole, shares);
  for (const item of items) {
    // What is owed belongs to the year of its bill or its payroll run, whenever it is paid.
    item.for_date = billDayOf(item, billPaidBy.billDays) ?? (globalOf(item) ? null : (item.for_date ?? null));
  }
  const currency = (row.currency || window.currency).toUpperCase();
  const byDocuments = staysOurs || isPlaced || things.length > 1 ? [] : split;
  return items
    .filter((item) => ofAnyYear || concerns(window, item))
    .flatMap((item) =>
      currency === window.currency.toUpperCase()
        ? splitInto(item, byDocuments)
        : inPlan(item, currency, window.currency),
    );
}

/** What was paid in the window, and beside it for the window's bills and wages. */
function* paidFor(primary: number, books: Books): Steps<MoneyItem[]> {
  const { window, billPaidBy, wages } = books;
  const paid: MoneyItem[] = [];
  const unseen = paymentsNamed(window, billPaidBy, wages);
  yield* eachPaymentOut(primary, window, (payment) => {
    const known = idsOf(books, payment);
    const items = itemsOf(books, payment, {}, known);
    if (items.length > 0) for (const name of known.names) unseen.delete(name);
    paid.push(...items);
  });
  yield;
  // A bill or the wages of December may have been paid in January.
  for (const span of spansBeside(primary, window, [...unseen])) {
    yield* eachPaymentOut(primary, span, (payment) => paid.push(...itemsOf(books, payment)));
  }
  return paid;
}

function* refundsIn(primary: number, books: Books): Steps<MoneyItem[]> {
  const refunds: MoneyItem[] = [];
  yield* eachPaymentOut(primary, { ...books.window, refunds: true }, (payment) =>
    refunds.push(...itemsOf(books, payment, { move: 'refund_in' })),
  );
  return refunds;
}

/** The refunds, each tied to what it gave back, and the purchases of the year before that they are tied to. */
function* withPurchases(
  primary: number,
  books: Books,
  refunds: readonly MoneyItem[],
  paid: readonly MoneyItem[],
): Steps<MoneyItem[]> {
  const { window } = books;
  const ofWindow = purchasesFor(refunds, paid, window);
  const bought = yield* boughtYearBefore(primary, window, refundsBeyond(refunds, ofWindow));
  const earlier = bought
    .flatMap((payment) => itemsOf(books, payment, { ofAnyYear: true }))
    // What was paid ahead for the window is known already.
    .filter((item) => !concerns(window, item));
  const purchases = earlier.length > 0 ? purchasesFor(refunds, paid.concat(earlier), window) : ofWindow;
  const tied = tieRefunds(refunds, purchases, (refund) => isPlacedWhole(books, refund));
  const refunded = new Set(tied.map((refund) => refund.refunds));
  return earlier.filter(({ target }) => refunded.has(target)).concat(tied);
}

export function* txnsOf(primary: number, given: Given): Steps<MoneyItem[]> {
  const books = yield* booksOf(primary, given);
  yield;
  const paid = yield* paidFor(primary, books);
  const refunds = yield* refundsIn(primary, books);
  if (refunds.length === 0) return paid;
  yield;
  return paid.concat(yield* withPurchases(primary, books, refunds, paid));
}
