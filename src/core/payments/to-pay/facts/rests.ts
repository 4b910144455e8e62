/** What is left of the bills that were paid, in part or outside the app: the service goes on with their full amounts. */
import { isWagesPaper } from '#core/documents/rights';
import { issuedPaper } from '#core/payroll/payslips/issued-paper';
import { approvedOn, type BillDetail } from '#shared/bills/detail';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { sumBy, uniqueBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { paperAsRead } from '../../bills/filing/papers';
import { billsGivenBack, documentsOfBills } from '../../bills/money-back';
import { paidForBills, paidForDocuments } from '../../earlier/find';
import { stillOwed, wholeOfBill } from '../../earlier/rest';
import { minorOf } from './bill-facts';

interface OwedBill extends Pick<BillDetail, 'bill' | 'vat'> {
  state: string;
  approvals: Parameters<typeof approvedOn>[0];
  money: Pick<BillDetail['money'], 'amount' | 'currency' | 'invoiceNumber' | 'issueDate'>;
}

export interface BillSums {
  /** What is still to pay; null where nothing is known to have been paid. */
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
  const papersOf = Map.groupBy(documentsOfBills(primary).values(), ({ bill }) => bill);
  const standing = bills.flatMap(({ bill, state, money, vat, approvals }) => {
    const papers = papersOf.get(bill) ?? [];
    const sum = { amount: (minorOf(money.amount) ?? 0) / 100, currency: money.currency ?? 'EUR' };
    const asked = { ...sum, approvedOn: approvedOn(approvals) };
    const isPaid = isOneOf(state, ['paid', 'filed']);
    if (isOneOf(state, DROPPED_BILLS)) return [];
    const documents = [...papers.map(({ id }) => id), ...payslipOf(primary, money.invoiceNumber)];
    const paper = paperAsRead(
      { ...sum, vat, issueDate: money.issueDate },
      papers.find(({ total }) => total),
    );
    return { bill, isPaid, asked, documents, paper };
  });
  const again = billsGivenBack(primary);
  // Most bills are paid, and ask for what is on their paper.
  const explained = standing.filter(
    ({ bill, isPaid, asked, paper }) => !isPaid || again.has(bill) || (paper?.total ?? 0) > asked.amount,
  );
  const paid = paidForDocuments(explained.flatMap(({ documents }) => documents));
  const paidAlone = paidForBills(explained.flatMap(({ bill, documents }) => (documents.length === 0 ? bill : [])));
  return new Map(
    standing.map(({ bill, isPaid, asked, documents, paper }) => {
      const payments = uniqueBy(
        [...documents.flatMap((id) => paid.get(id) ?? []), ...(paidAlone.get(bill) ?? [])],
        ({ id }) => id,
      );
      const taken = payments.filter(({ standing }) => standing === 'paid');
      const whole = wholeOfBill(asked, paper, taken);
      const credited = sumBy(taken, ({ isCredit, amount }) => (isCredit ? amount : 0));
      const rest = isPaid ? again.get(bill)?.amount : stillOwed(whole, asked.currency, payments);
      const known = rest === undefined || rest === whole ? null : toCents(rest);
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
