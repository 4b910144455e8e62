/**
 * The service opens a bill again only while it is being paid. So it still calls one paid whose money came back later,
 * and here alone is known that it is owed again.
 */
import type { DocumentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import type { BillDetail } from '#shared/bills/detail';
import type { BillCounts } from '#shared/bills/vocabulary';
import { indexBy, uniqueBy } from '#shared/collections';
import { joinWords } from '#shared/text';
import { isOneOf } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';
import { paidForDocuments } from '../earlier/find';
import { returnedFor } from '../earlier/ledger';
import { restToPay } from '../earlier/rest';
import { payingBankName } from '../intents';
import { type PaymentRow, wasReturned } from '../records';
import { billsOfDocuments, isBillPaid } from './filing/papers';

type BillDocument = Pick<DocumentRow, 'id' | 'total' | 'currency' | 'vendor_name'> & { bill: string };

interface Returned {
  /** The bank that gave it back. */
  mcId: number;
  bill: string;
  documentId: number | null;
  amount: number;
  currency: string;
  payee: string | null;
}

function documentsOfBills(primary: number): Map<number, BillDocument> {
  const bills = billsOfDocuments(primary);
  const documents = sql<Omit<BillDocument, 'bill'>>(
    'SELECT id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify([...bills.keys()]));
  return new Map(documents.map((document) => [document.id, { ...document, bill: bills.get(document.id) ?? '' }]));
}

/** What neither stayed paid nor is being paid anew, of the bills of which a payment came back. */
const owedAgain = untilWritten((primary: number): readonly Returned[] => {
  const scope = scopeSql(primary);
  const documents = documentsOfBills(primary);
  const own = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE ${scope.sql} ORDER BY created_at, id`)
    .all(...scope.args)
    .flatMap((row) => {
      const bill = row.bill_id ?? documents.get(row.source_invoice_id ?? 0)?.bill;
      const { managed_client_id: mcId, source_invoice_id: documentId, amount, currency, beneficiary_name: payee } = row;
      return bill ? [{ row, mcId, bill, documentId, amount, currency, payee }] : [];
    });
  const byHand = returnedFor([...documents.keys()]).flatMap((line) => {
    const { bill, vendor_name: payee } = documents.get(line.documentId) ?? {};
    return bill && payee !== undefined ? [{ ...line, bill, payee }] : [];
  });
  const returned = Map.groupBy<string, Returned>(
    [...own.filter(({ row }) => wasReturned(row)), ...byHand],
    ({ bill }) => bill,
  );
  // Copies of one paper may not be folded yet.
  const papersOf = Map.groupBy(documents.values(), ({ bill }) => bill);
  const paid = paidForDocuments([...returned.keys()].flatMap((bill) => papersOf.get(bill) ?? []).map(({ id }) => id));

  return [...returned].flatMap(([bill, [first]]) => {
    if (!first) return [];
    const papers = papersOf.get(bill) ?? [];
    const paper = papers.find(({ id }) => id === first.documentId) ?? papers[0];
    const whole = paper?.total && paper.currency ? { amount: paper.total, currency: paper.currency } : first;
    // Some name only the bill.
    const others = own.filter(
      (each) =>
        each.bill === bill &&
        !papers.some(({ id }) => id === each.documentId) &&
        !isOneOf(each.row.status, ['failed', 'cancelled']),
    );
    const known = uniqueBy(
      papers.flatMap(({ id }) => paid.get(id) ?? []),
      ({ id }) => id,
    );
    const amount = restToPay(whole.amount, whole.currency, [...known, ...others]);
    return amount > 0 ? [{ ...first, documentId: paper?.id ?? null, amount, currency: whole.currency }] : [];
  });
});

/** By bill. One that the service has opened again itself is among them. */
export function billsGivenBack(primary: number): Map<string, Pick<Returned, 'amount' | 'currency'>> {
  return indexBy(owedAgain(primary), ({ bill }) => bill);
}

/** Their documents in Records. */
export function documentsGivenBack(primary: number): number[] {
  return owedAgain(primary).flatMap(({ documentId }) => documentId ?? []);
}

/** The bills that the service still calls paid although they are owed again. */
function unknownToService(primary: number): Returned[] {
  return owedAgain(primary).filter(({ bill }) => isBillPaid(primary, bill));
}

export function countedAnew(primary: number, counts: BillCounts): BillCounts {
  const owed = unknownToService(primary).length;
  return { ...counts, open: counts.open + owed, ready_to_pay: counts.ready_to_pay + owed };
}

/** The service makes the cash forecast. */
export function leftOutOfCash(primary: number): string | null {
  const owed = unknownToService(primary).map(
    ({ amount, currency, payee }) => `${inAnyCurrency(amount, currency)} to ${payee || 'a supplier'}`,
  );
  if (owed.length === 0) return null;
  const [are, them] = owed.length === 1 ? ['is', 'it'] : ['are', 'them'];
  return `${joinWords(owed)} came back and ${are} owed again. This forecast still counts ${them} as paid.`;
}

/** Answers null for a bill that is not owed again, or that the service has opened again itself. */
export function moneyBackReader(primary: number): (bill: Pick<BillDetail, 'bill' | 'state'>) => string | null {
  const returned = indexBy(owedAgain(primary), ({ bill }) => bill);
  return ({ bill, state }) => {
    const bank = isOneOf(state, ['paid', 'filed']) && returned.get(bill)?.mcId;
    return bank ? `${payingBankName(bank) ?? 'The bank'} gave the money back — it is owed again` : null;
  };
}
