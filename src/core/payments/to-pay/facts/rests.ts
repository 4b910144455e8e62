/** What is left of the bills that were paid, in part or outside the app: the service goes on with their full amounts. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { BillDetail } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { billsGivenBack } from '../../bills/money-back';
import { paidForDocuments, stillOwed } from '../../earlier/find';
import { minorOf } from './bill-facts';

interface OwedBill extends Pick<BillDetail, 'bill'> {
  state: string;
  money: Pick<BillDetail['money'], 'amount' | 'currency'>;
}

/** By bill, in hundredths. */
export function restsOf(primary: number, bills: readonly OwedBill[]): Map<string, number> {
  const open = bills.filter(({ state }) => !isOneOf(state, ['paid', 'filed', ...DROPPED_BILLS]));
  const scope = scopeSql(primary);
  const documents = sql<{ id: number; bill: string }>(`
    SELECT id, external_ref AS bill FROM parsed_invoices
    WHERE source = 'bill' AND external_ref IN (SELECT value FROM json_each(?)) AND ${scope.sql}
  `).all(JSON.stringify(open.map(({ bill }) => bill)), ...scope.args);
  const paid = paidForDocuments(documents.map(({ id }) => id));
  const documentOf = new Map(documents.map(({ id, bill }) => [bill, id]));
  const again = billsGivenBack(primary);
  return new Map([
    ...bills.flatMap(({ bill, state, money }) => {
      const rest = isOneOf(state, ['paid', 'filed']) ? toCents(again.get(bill)?.amount ?? 0) : 0;
      return rest > 0 && rest < (minorOf(money.amount) ?? 0) ? [[bill, rest] as const] : [];
    }),
    ...open.flatMap(({ bill, money: { amount, currency } }) => {
      const document = documentOf.get(bill);
      const total = (minorOf(amount) ?? 0) / 100;
      const payments = (document && paid.get(document)) || [];
      // Nobody can say how much of it was paid in another currency.
      const isKnown = payments.every((payment) => payment.currency === (currency ?? 'EUR'));
      const rest = isKnown ? stillOwed(total, currency ?? 'EUR', payments) : total;
      return rest < total ? [[bill, toCents(rest)] as const] : [];
    }),
  ]);
}
