/** What is left of the bills that were paid, in part or outside the app: the service goes on with their full amounts. */
import type { BillDetail } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { uniqueBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { billsOfDocuments } from '../../bills/filing/papers';
import { billsGivenBack } from '../../bills/money-back';
import { paidForDocuments } from '../../earlier/find';
import { stillOwed } from '../../earlier/rest';
import { minorOf } from './bill-facts';

interface OwedBill extends Pick<BillDetail, 'bill'> {
  state: string;
  money: Pick<BillDetail['money'], 'amount' | 'currency'>;
}

/** By bill, in hundredths. */
export function restsOf(primary: number, bills: readonly OwedBill[]): Map<string, number> {
  const open = bills.filter(({ state }) => !isOneOf(state, ['paid', 'filed', ...DROPPED_BILLS]));
  const wanted = new Set(open.map(({ bill }) => bill));
  const documents = [...billsOfDocuments(primary)].filter(([, bill]) => wanted.has(bill));
  const paid = paidForDocuments(documents.map(([id]) => id));
  const documentsOf = Map.groupBy(documents, ([, bill]) => bill);
  const again = billsGivenBack(primary);
  return new Map([
    ...bills.flatMap(({ bill, state, money }) => {
      const rest = isOneOf(state, ['paid', 'filed']) ? toCents(again.get(bill)?.amount ?? 0) : 0;
      return rest > 0 && rest < (minorOf(money.amount) ?? 0) ? [[bill, rest] as const] : [];
    }),
    ...open.flatMap(({ bill, money }) => {
      const { amount } = money;
      const currency = money.currency ?? 'EUR';
      const total = (minorOf(amount) ?? 0) / 100;
      const payments = uniqueBy(
        (documentsOf.get(bill) ?? []).flatMap(([id]) => paid.get(id) ?? []),
        ({ id }) => id,
      );
      const rest = stillOwed(total, currency, payments);
      return rest < total ? [[bill, toCents(rest)] as const] : [];
    }),
  ]);
}
