/**
 * The service opens a bill again only while it is being paid. So it still calls one paid whose money came back later,
 * and here alone is known that it is owed again.
 */
import type { DocumentRow } from '#core/documents/rows';
import { returnOf } from '#core/ledger/returned';
import { loggedPayment, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import type { BillDetail } from '#shared/bills/detail';
import type { BillCounts } from '#shared/bills/vocabulary';
import { indexBy, uniqueBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { roundMoney } from '#shared/money';
import { appStatusOfBody } from '#shared/payment-states';
import { isoUtc } from '#shared/stamps';
import { joinWords } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';
import { paidForDocuments } from '../earlier/find';
import { asPayment, COLUMNS, type LedgerRow, returnedFor, withoutOwn } from '../earlier/ledger';
import { ofRow } from '../earlier/payment';
import { restToPay, wholeOfBill } from '../earlier/rest';
import { LISTED_WITHIN } from '../earlier/sources/marked';
import { isLive } from '../earlier/sources/own-payments';
import { wentTo } from '../earlier/sources/to-payee';
import { payingBankName } from '../intents';
import { isUnfounded } from '../payers';
import { type PaymentRow, wasReturned } from '../records';
import {
  billPaidAt,
  billSum,
  billsOfDocuments,
  billsPaidOutside,
  isBillPaid,
  paidBillReader,
  paperAsRead,
} from './filing/papers';

type BillDocument = Pick<DocumentRow, 'id' | 'total' | 'currency' | 'vendor_name'> & { bill: string };

interface Paid {
  amount: number;
  currency: string;
  day: string | null;
  /** In ISO form, of what was paid from here. */
  begunAt?: string | null;
}

interface Returned extends Paid {
  /** The bank that gave it back. */
  mcId: number;
  bill: string;
  documentId: number | null;
  payee: string | null;
  /** In ISO form, as far as is known. */
  backAt: string | null;
}

export function documentsOfBills(primary: number): Map<number, BillDocument> {
  const bills = billsOfDocuments(primary);
  const documents = sql<Omit<BillDocument, 'bill'>>(
    'SELECT id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify([...bills.keys()]));
  return new Map(documents.map((document) => [document.id, { ...document, bill: bills.get(document.id) ?? '' }]));
}

/** When the log heard that a payment had failed. */
function failedAt(row: PaymentRow): string | null {
  const companyUid = companyUidOf(row.managed_client_id);
  const recordId = paymentRecordIdOf(row);
  if (!companyUid || !recordId || appStatusOfBody(loggedPayment(row)) !== 'failed') return null;
  const last = sql<string>(
    'SELECT at FROM sync_entries WHERE company_uid = ? AND object = ? ORDER BY seq DESC LIMIT 1',
  );
  return isoUtc(last.pluck().get(companyUid, payQzid(recordId)));
}

/**
 * What else had paid a bill by the time when the service heard that it was paid, such as a deposit or cash: nothing here may tie
 * that to it. The first of the payments counts whatever its clock said. How much of the bill was paid by money in another
 * currency only the payee knows, and a guess must not hide a debt.
 */
function paidUnseen(whole: { amount: number; currency: string }, paidAt: string, [first, ...others]: Paid[]): number {
  const latest = addDays(paidAt.slice(0, 10), LISTED_WITHIN);
  const byThen = others.filter(({ begunAt, day }) => (begunAt ? begunAt <= paidAt : text(day) <= latest));
  const known = first ? [first, ...byThen] : [];
  const isSure = first && known.every(({ currency }) => currency === whole.currency);
  return isSure ? restToPay(whole.amount, whole.currency, known) : 0;
}

type OwnPayment = Returned & { id: string; row: PaymentRow };

/** The app's payments for bills, be they for a bill itself or for its document. */
function ownForBills(primary: number): OwnPayment[] {
  const scope = scopeSql(primary);
  const billOf = paidBillReader(primary);
  const rows = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE ${scope.sql} ORDER BY created_at, id`);
  return rows.all(...scope.args).flatMap((row) => {
    const bill = billOf(row);
    const { managed_client_id: mcId, source_invoice_id: documentId, amount, currency, beneficiary_name: payee } = row;
    const begunAt = isoUtc(row.created_at);
    const times = { begunAt, day: text(begunAt).slice(0, 10), backAt: wasReturned(row) ? failedAt(row) : null };
    return bill ? [{ row, id: ofRow(row).id, mcId, bill, documentId, amount, currency, payee, ...times }] : [];
  });
}

/** What was matched to the bills' documents by hand or by the app, and came back. */
function returnedByHand(documents: ReadonlyMap<number, BillDocument>, own: readonly PaymentRow[]) {
  return withoutOwn(returnedFor([...documents.keys()]), [], own).flatMap((line) => {
    const { bill, vendor_name: payee } = documents.get(line.documentId) ?? {};
    return bill && payee !== undefined ? [{ ...line, bill, payee }] : [];
  });
}

/**
 * The same for bills that were marked as paid. The service ties a payment to them by its sum and day, whoever got it. Whoever marked
 * a bill knew what had come back by then.
 */
function returnedOfMarked(primary: number) {
  const tied = billsPaidOutside(primary).flatMap((bill) => (bill.tiedTo ? [[bill.tiedTo, bill] as const] : []));
  const marked = new Map(tied);
  const lines = sql<LedgerRow & { qzid: string }>(
    `SELECT ${COLUMNS}, txn.qzid FROM json_each(?) AS tied CROSS JOIN bank_transactions AS txn ON txn.qzid = tied.value`,
  ).all(JSON.stringify([...marked.keys()]));
  return lines.map(asPayment).flatMap((line) => {
    const asked = marked.get(line.qzid);
    if (!asked || text(returnOf(line)?.backOn) <= asked.markedOn || !wentTo(asked, line)) return [];
    return [{ ...line, documentId: null, bill: asked.bill, payee: text(asked.beneficiaryName) }];
  });
}

/** What came back of them, and of what was paid by hand. */
function cameBackOf(
  primary: number,
  own: readonly OwnPayment[],
  documents: ReadonlyMap<number, BillDocument>,
): Returned[] {
  const returned = own.filter(({ row }) => wasReturned(row));
  const rows = returned.map(({ row }) => row);
  const byHand = uniqueBy([...returnedByHand(documents, rows), ...returnedOfMarked(primary)], ({ mcId, key, bill }) =>
    [bill, txnKey(mcId, key)].join(' '),
  );
  return [
    ...returned,
    ...byHand.map((line) => {
      const backOn = returnOf(line)?.backOn;
      return { ...line, backAt: backOn ? `${backOn}T24` : null };
    }),
  ];
}

/** A bill of which money came back. */
interface GivenBack {
  paper: BillDocument | undefined;
  /** When the service heard that the bill was paid. */
  paidAt: string | null;
  /** What came back since. */
  back: [Returned, ...Returned[]];
  /** What stayed paid, or is being paid anew. */
  live: Paid[];
}

/** What is owed of a bill again. */
function openOf(primary: number, { paper, paidAt, back, live }: GivenBack): Pick<Returned, 'amount' | 'currency'> {
  const read = paper?.total && paper.currency ? { amount: paper.total, currency: paper.currency } : back[0];
  const asked = billSum(primary, back[0].bill) ?? read;
  const made = paidAt ? [...back, ...live] : live;
  const whole = { ...asked, amount: wholeOfBill(asked, paperAsRead(asked, paper), made) };
  const unseen = paidAt ? paidUnseen(whole, paidAt, made) : 0;
  const left = restToPay(whole.amount, whole.currency, live) - unseen;
  return { amount: roundMoney(Math.min(asked.amount, left), whole.currency), currency: whole.currency };
}

/** The bills of which a payment came back, each with what neither stayed paid nor is being paid anew. */
const returnedBills = untilWritten((primary: number): readonly Returned[] => {
  const documents = documentsOfBills(primary);
  const own = ownForBills(primary);
  const returned = Map.groupBy(cameBackOf(primary, own, documents), ({ bill }) => bill);
  // Copies of one paper may not be folded yet.
  const papersOf = Map.groupBy(documents.values(), ({ bill }) => bill);
  const paid = paidForDocuments([...returned.keys()].flatMap((bill) => papersOf.get(bill) ?? []).map(({ id }) => id));

  return [...returned].flatMap(([bill, all]) => {
    const paidAt = billPaidAt(primary, bill);
    // What came back before somebody marked the bill as paid was made good by then.
    const [first, ...others] = all.filter(({ backAt }) => !paidAt || !backAt || backAt > paidAt);
    if (!first) return [];
    const papers = papersOf.get(bill) ?? [];
    const paper = papers.find(({ id }) => id === first.documentId) ?? papers[0];
    // Some name only the bill, which may have no document.
    const ofBill = own.filter((each) => each.bill === bill && isLive(each.row) && !isUnfounded(each.row));
    const live = uniqueBy<Paid & { id: string }>(
      [...ofBill, ...papers.flatMap(({ id }) => paid.get(id) ?? [])],
      ({ id }) => id,
    );
    return [
      {
        ...first,
        documentId: paper?.id ?? null,
        ...openOf(primary, { paper, paidAt, back: [first, ...others], live }),
      },
    ];
  });
});

function owedAgain(primary: number): Returned[] {
  return returnedBills(primary).filter(({ amount }) => amount > 0);
}

/** Whether money of the bill came back, perhaps to be paid anew by now. */
export function hasMoneyBack(primary: number, bill: string): boolean {
  return returnedBills(primary).some((each) => each.bill === bill);
}

/** By bill. One that the service has opened again itself is among them. */
export function billsGivenBack(primary: number): Map<string, Pick<Returned, 'amount' | 'currency'>> {
  return indexBy(owedAgain(primary), ({ bill }) => bill);
}

/**
 * For whoever is about to mark the bill as paid: from then on, what came back before counts as made good. The payment that
 * they remember may be the one that came back.
 */
export function owedAgainWords(primary: number, bill: string): string | null {
  const owed = billsGivenBack(primary).get(bill);
  return owed ? `Money for this bill came back, and ${inAnyCurrency(owed.amount, owed.currency)} is owed.` : null;
}

/** By their documents in Records. */
export function documentsGivenBack(primary: number): Map<number, Returned> {
  return new Map(owedAgain(primary).flatMap((each) => (each.documentId ? [[each.documentId, each]] : [])));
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
