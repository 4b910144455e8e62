/** What is left of the bills that were paid, in part or outside the app: the service goes on with their full amounts. */
import { isWagesPaper } from '#core/documents/rights';
import { issuedPaper } from '#core/payroll/payslips/issued-paper';
import type { BillDetail } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { documentsOfBills } from '../../bills/filing/papers';
import { billsGivenBack } from '../../bills/money-back';
import { sumOfBill } from '../../bills/told';
import { paidForBills } from '../../earlier/certain';
import { stillOwed, wholeOfBill } from '../../earlier/rest';
import { minorOf } from './bill-facts';

type OwedBill = Parameters<typeof sumOfBill>[0] &
  Pick<BillDetail, 'bill'> & { state: string; money: Pick<BillDetail['money'], 'invoiceNumber'> };

export interface BillSums {
  /** What is still to pay; null where that is what the service says. */
  rest: number | null;
  /** What it comes to. It asks for less where somebody has corrected it to what its first payments had left. */
  whole: number;
  /** What its supplier has credited of that. */
  credited: number;
}

/** What pays a payslip is tied to that, and not to the scan of it that came as a bill. */
function payslipOf(primary: number, number: string | null): number[] {
  const issued = isWagesPaper({ invoice_number: number }) ? issuedPaper(primary, number) : null;
  return issued === null ? [] : [issued];
}

/** By bill, in hundredths. */
export function sumsOfBills(primary: number, bills: readonly OwedBill[]): Map<string, BillSums> {
  const papersOf = documentsOfBills(primary);
  const standing = bills.flatMap((told) => {
    const { bill, state, money } = told;
    if (isOneOf(state, DROPPED_BILLS)) return [];
    const papers = papersOf.get(bill) ?? [];
    const asked = sumOfBill(
      told,
      papers.find(({ total }) => total),
    );
    const documents = [...papers.map(({ id }) => id), ...payslipOf(primary, money.invoiceNumber)];
    return { bill, isPaid: isOneOf(state, ['paid', 'filed']), asked, documents };
  });
  const again = billsGivenBack(primary);
  // Most bills are paid, and ask for what is on their paper.
  const explained = standing.filter(
    ({ bill, isPaid, asked }) => !isPaid || again.has(bill) || (asked.printed ?? 0) > asked.amount,
  );
  const paid = paidForBills(new Map(explained.map(({ bill, documents }) => [bill, documents])));
  return new Map(
    standing.map(({ bill, isPaid, asked }) => {
      const payments = paid.get(bill) ?? [];
      const taken = payments.filter(({ standing }) => standing === 'paid');
      const whole = again.get(bill)?.whole ?? wholeOfBill(asked, taken);
      const credited = sumBy(taken, ({ isCredit, amount }) => (isCredit ? amount : 0));
      const rest = isPaid ? again.get(bill)?.amount : stillOwed(whole, asked.currency, payments);
      const known = rest === undefined || (rest === whole && !isPaid) ? null : toCents(rest);
      return [bill, { rest: known, whole: toCents(whole), credited: toCents(credited) }];
    }),
  );
}

/** By bill, in hundredths, where that is less than it asks. */
export function restsOf(primary: number, bills: readonly OwedBill[]): Map<string, number> {
  const sums = sumsOfBills(primary, bills);
  return new Map(
    bills.flatMap(({ bill, money }) => {
      const rest = sums.get(bill)?.rest ?? null;
      return rest !== null && rest < (minorOf(money.amount) ?? 0) ? [[bill, rest]] : [];
    }),
  );
}
