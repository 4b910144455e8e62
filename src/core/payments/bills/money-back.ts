/**
 * The service opens a bill again only while it is being paid. So it still calls one paid whose money came back later,
 * and here alone is known that it is owed again.
 */
import { returnOf } from '#core/ledger/returned';
import { loggedPayment, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import type { BillDetail } from '#shared/bills/detail';
import type { BillCounts } from '#shared/bills/vocabulary';
import { indexBy, sumBy, uniqueBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { appStatusOfBody } from '#shared/payment-states';
import { isoUtc } from '#shared/stamps';
import { compareText, joinWords } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';
import { paidForBills } from '../earlier/certain';
import { asPayment, COLUMNS, type LedgerRow, returnedFor, withoutOwn } from '../earlier/ledger';
import { LISTED_WITHIN, restToPay, wholeOfBill } from '../earlier/rest';
import { wentTo } from '../earlier/sources/to-payee';
import { payingBankName } from '../intents';
import { type PaymentRow, wasReturned } from '../records';
import { type BillDocument, documentsOfBills, paidBillReader } from './filing/papers';
import { billPaidAt, billSum, billsPaidOutside, isBillPaid } from './told';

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

/** The app's payments for bills that came back, be they for a bill itself or for its document. */
function returnedFromHere(primary: number): (Returned & { row: PaymentRow })[] {
  const scope = scopeSql(primary);
  const billOf = paidBillReader(primary);
  const failed = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE status = 'failed' AND ${scope.sql} ORDER BY created_at, id`,
  );
  const returned = failed.all(...scope.args).filter(wasReturned);
  return returned.flatMap((row) => {
    const bill = billOf(row);
    const { managed_client_id: mcId, source_invoice_id: documentId, amount, currency, beneficiary_name: payee } = row;
    const begunAt = isoUtc(row.created_at);
    const times = { begunAt, day: text(begunAt).slice(0, 10), backAt: failedAt(row) };
    return bill ? [{ row, mcId, bill, documentId, amount, currency, payee, ...times }] : [];
  });
}

/** What was matched to the bills' documents by hand or by the app, and came back. */
function returnedByHand(primary: number, own: readonly PaymentRow[]) {
  const documents = indexBy([...documentsOfBills(primary).values()].flat(), ({ id }) => id);
  return withoutOwn(returnedFor([...documents.keys()]), [], own).flatMap((line) => {
    const { bill, vendor_name: payee } = documents.get(line.documentId) ?? {};
    return bill && payee !== undefined ? [{ ...line, bill, payee }] : [];
  });
}

/** The same for bills that were marked as paid. The service ties a payment to them by its sum and day, whoever got it. */
function returnedOfMarked(primary: number) {
  const tied = billsPaidOutside(primary).flatMap((bill) => (bill.tiedTo ? [[bill.tiedTo, bill] as const] : []));
  const marked = new Map(tied);
  const lines = sql<LedgerRow & { qzid: string }>(
    `SELECT ${COLUMNS}, txn.qzid FROM json_each(?) AS tied CROSS JOIN bank_transactions AS txn ON txn.qzid = tied.value`,
  ).all(JSON.stringify([...marked.keys()]));
  return lines.map(asPayment).flatMap((line) => {
    const asked = marked.get(line.qzid);
    if (!asked || !returnOf(line) || !wentTo(asked, line)) return [];
    return [{ ...line, documentId: null, bill: asked.bill, payee: text(asked.beneficiaryName) }];
  });
}

/** What came back of them, and of what was paid by hand. */
function cameBackOf(primary: number): Returned[] {
  const returned = returnedFromHere(primary);
  const rows = returned.map(({ row }) => row);
  const byHand = uniqueBy([...returnedByHand(primary, rows), ...returnedOfMarked(primary)], ({ mcId, key, bill }) =>
    [bill, txnKey(mcId, key)].join(' '),
  );
  // A bare day comes before all of its times: whoever marks a bill as paid knows what has come back on that day.
  return [...returned, ...byHand.map((line) => ({ ...line, backAt: returnOf(line)?.backOn ?? null }))];
}

/** What is owed of a bill again. */
interface Open extends Pick<Paid, 'amount' | 'currency'> {
  /** With what is known to have paid the bill. */
  whole: number;
}

/** A bill of which money came back. */
interface GivenBack {
  paper: BillDocument | undefined;
  /** When the service heard that the bill was paid. */
  paidAt: string | null;
  /** What came back since. */
  back: [Returned, ...Returned[]];
  /** What stayed paid, or is being paid anew. */
  live: readonly Paid[];
}

const momentOf = ({ begunAt, day }: Paid) => text(begunAt ?? day);

/**
 * How much of what came back nobody has paid anew. Of a bill that the service calls paid, no more is owed: what else had paid it, such as
 * a deposit or cash, may be tied to it by nothing here. What money in another currency had paid, only the payee knows.
 */
function notPaidAnew({ paidAt, back, live }: GivenBack, currency: string): number {
  if (!paidAt || back.some((each) => each.currency !== currency)) return Number.POSITIVE_INFINITY;
  const paidOn = paidAt.slice(0, 10);
  const latest = addDays(paidOn, LISTED_WITHIN);
  const isSinceReturn = (day: string) =>
    day > paidOn && back.some(({ backAt }) => backAt && day >= backAt.slice(0, 10));
  const isAnew = ({ begunAt, day }: Paid) =>
    begunAt ? begunAt > paidAt : text(day) > latest || isSinceReturn(text(day));
  const [, ...later] = back.toSorted((one, other) => compareText(momentOf(one), momentOf(other)));
  const cameBack = sumBy(back, ({ amount }) => amount);
  // What was paid anew may have come back, too.
  return restToPay(cameBack, currency, [...live, ...later].filter(isAnew));
}

function openOf(primary: number, given: GivenBack): Open {
  const { paper, back, live } = given;
  const read = paper?.total && paper.currency ? { amount: paper.total, currency: paper.currency } : back[0];
  const asked = billSum(primary, back[0].bill, paper) ?? read;
  const { currency } = asked;
  const whole = wholeOfBill(asked, [...live, ...back]);
  const left = restToPay(whole, currency, live);
  const amount = Math.min(asked.amount, left, notPaidAnew(given, currency));
  const unseen = live.every((each) => each.currency === currency) ? left - amount : 0;
  return { whole: whole - unseen, amount, currency };
}

/** The bills of which a payment came back, each with what neither stayed paid nor is being paid anew. */
const returnedBills = untilWritten((primary: number): readonly (Returned & Open)[] => {
  const returned = Map.groupBy(cameBackOf(primary), ({ bill }) => bill);
  const documents = documentsOfBills(primary);
  const idsOf = (bill: string) => (documents.get(bill) ?? []).map(({ id }) => id);
  const paid = paidForBills(new Map([...returned.keys()].map((bill) => [bill, idsOf(bill)])));

  return [...returned].flatMap(([bill, all]) => {
    const paidAt = billPaidAt(primary, bill);
    // What came back before somebody marked the bill as paid was made good by then.
    const [first, ...others] = all.filter(({ backAt }) => !paidAt || !backAt || backAt > paidAt);
    if (!first) return [];
    const papers = documents.get(bill) ?? [];
    const paper = papers.find(({ id }) => id === first.documentId) ?? papers[0];
    const open = openOf(primary, { paper, paidAt, back: [first, ...others], live: paid.get(bill) ?? [] });
    return [{ ...first, documentId: paper?.id ?? null, ...open }];
  });
});

function owedAgain(primary: number): (Returned & Open)[] {
  return returnedBills(primary).filter(({ amount }) => amount > 0);
}

/** Whether money of the bill came back, perhaps to be paid anew by now. */
export function hasMoneyBack(primary: number, bill: string): boolean {
  return returnedBills(primary).some((each) => each.bill === bill);
}

/** By bill. One that the service has opened again itself is among them. */
export function billsGivenBack(primary: number): Map<string, Open> {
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
    const owed = isOneOf(state, ['paid', 'filed']) ? returned.get(bill) : null;
    if (!owed) return null;
    const sum = inAnyCurrency(owed.amount, owed.currency);
    return `${payingBankName(owed.mcId) ?? 'The bank'} gave the money back — ${sum} is owed again`;
  };
}
