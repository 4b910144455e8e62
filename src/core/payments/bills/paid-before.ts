/** Why a bill is not paid now: its invoice may have been paid in Banking, or by a payment that was cancelled too late. */
import { signals } from '#core/base/signals';
import { documentRow } from '#core/documents/rows';
import { serverNow } from '#core/identity/session-store';
import { issuedPaper } from '#core/payroll/payslips/issued-paper';
import { type BillPaymentDraft, billPaymentDraft, majorOf, paperTypeOf } from '#shared/bills/conversions';
import type { BillDetail } from '#shared/bills/detail';
import { DROPPED_BILLS, UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import { billCodeSentence, DECIDED_MEANWHILE, payableFromWords } from '#shared/bills/words';
import { DAY_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinPresent, joinWords } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { money2FromUnits } from '#shared/written-money';
import { cancelledBefore, paidBefore, paidSoFar } from '../earlier';
import { wholeSum } from '../earlier/billed';
import { declinedRefusal } from '../earlier/declined';
import type { Owed } from '../earlier/owed';
import { ofRow } from '../earlier/payment';
import { isKeptCommission } from '../earlier/sources/kept-back';
import { companyPaymentRows } from '../intents';
import type { PaidBefore } from '../records';
import { restsOf } from '../to-pay/facts/rests';
import { toldAtApproval } from '../to-pay/kept';
import { getBill } from './client';
import { type Failure, failed } from './client/transport';
import { tryFilingBillDocument } from './filing/documents';
import { documentOfBill, invoiceOf, openForTheSame } from './filing/papers';
import { billsGivenBack, moneyBackReader } from './money-back';
import { sumOfBill } from './told';

const IF_PAID =
  'If that covers all of this bill, mark it as paid instead once that has gone through, or reject it if it is a copy or in another bill.';
const IF_PAID_BEFORE_APPROVAL =
  'If that covers all of this bill, approve it only to mark it as paid, or reject it if it is a copy or in another bill.';
const PAY_REST = 'pay only the rest, and then mark the bill as paid.';
const IF_WHOLE =
  'If all of that was for this bill, only mark it as paid once that has gone through. If not, pay the rest first.';
const IF_PART = `If that was a part of this bill, ${PAY_REST}`;

/** Whoever asked for the money may have taken off what has come already. */
function ifPaidOf({ payreq }: BillDetail, { amount, currency }: Owed): string {
  if (!payreq) return IF_PAID;
  return `If ${money2FromUnits(amount, currency)} is what that has left of what was asked for, pay it. If not, mark this bill as paid instead once that has gone through.`;
}

function ifPartOf({ payreq }: BillDetail, { amount, currency }: Owed): string {
  if (!payreq) return IF_PART;
  return `If that was a part of what was asked for, and ${money2FromUnits(amount, currency)} is not yet what is left of it, ${PAY_REST}`;
}

/** The rest is paid from Banking, where the service is not asked whether the bill may be paid. */
function whyRestWaits({ state, trust, approvals, updatedAt }: BillDetail): string | null {
  if (isOneOf(state, UNDECIDED_BILLS)) return 'The rest can be paid once the bill is approved.';
  if (!isOneOf(trust, ['new', 'iban_changed'])) return null;
  // Only whoever orders the bill is told when its payee was added. It was no later than the approval, which covers the payee.
  const approvedAt =
    approvals
      .map(({ at }) => text(at))
      .toSorted()
      .at(-1) || text(updatedAt);
  const payableAt = Date.parse(approvedAt) + DAY_MS;
  return payableAt > serverNow() ? `${payableFromWords(new Date(payableAt).toISOString())}.` : null;
}

/** Its sum may have been corrected since its file was read. */
function paperOf(bill: BillDetail, documentId: number | null): Pick<Owed, 'paper' | 'asked'> {
  const asked = wholeSum(bill.bill, documentId, sumOfBill(bill, documentRow(documentId ?? 0)));
  return { paper: { ...invoiceOf(bill), document_type: paperTypeOf(bill), total: asked.amount }, asked };
}

/** The service orders a bill only once and as a whole, so what is owed beyond that is paid from Banking. */
type FromBanking = (amount: number, documentId?: number | null) => NonNullable<Failure['rest']>;

/** What the owner said no to pays nothing, so the bill is put before them again. */
async function declinedFailure(
  bill: BillDetail,
  owed: Owed,
  told: readonly string[],
  fromBanking: FromBanking,
): Promise<Failure | null> {
  const approvedAt = Math.max(...bill.approvals.map(({ at }) => parseStamp(at)));
  const declined = await declinedRefusal(owed, approvedAt);
  if (!declined) return null;
  const waits = whyRestWaits(bill);
  if (waits) return failed(`${declined}. ${waits}`);
  return { ...failed(`${declined}.`), rest: fromBanking(owed.amount), told: [...told], isDeclined: true };
}

/**
 * Whether all of these have paid like bills that the person approved beside this one. Payments of which they knew then are asked about
 * again: they may have approved the bill only to mark it as paid.
 */
function wasAnswered(primary: number, bill: string, told: readonly string[]): boolean {
  const known = toldAtApproval(primary, bill);
  const areTwo = (other: string) => known.includes(other) || toldAtApproval(primary, other).includes(bill);
  const ofOthers = companyPaymentRows(primary).filter((row) => row.bill_id && areTwo(row.bill_id));
  const answered = ofOthers.map((row) => ofRow(row).id);
  return told.every((id) => answered.includes(id));
}

/** What was paid, and the way on: the rest where that is known, or else what the person takes it for. */
async function earlierFailure(
  bill: BillDetail,
  owed: Owed,
  { earlier, isMerelyAlike, rest, mayBeWhole, mayBePart, mayBeLeft, told }: PaidBefore,
  fromBanking: FromBanking,
): Promise<Failure> {
  const waits = whyRestWaits(bill);
  if (rest > 0 && rest < owed.amount) {
    const way = mayBePart ? 'Pay what is left, and then mark the bill as paid.' : IF_WHOLE;
    if (waits) return failed(`${earlier} ${way} ${waits}`);
    return { ...failed(`${earlier} ${way}`), rest: fromBanking(rest), told };
  }
  const ways = joinPresent([earlier, mayBeWhole && ifPaidOf(bill, owed), mayBePart && ifPartOf(bill, owed)], ' ');
  if (!mayBePart)
    return { ...failed(ways), told, isAnswered: isMerelyAlike && wasAnswered(owed.mcId, bill.bill, told) };
  if (waits) return { ...failed(`${ways} ${waits}`), told };
  // By the bill and its invoice To Pay knows what is left, and the budget doesn't count the payment beside the bill.
  const documentId = owed.sourceInvoiceId ?? (await tryFilingBillDocument(owed.mcId, bill));
  return { ...failed(ways), told, part: fromBanking(mayBeLeft, documentId) };
}

function owedOf(primary: number, bill: BillDetail, draft: BillPaymentDraft) {
  const fileId = documentOfBill(primary, bill);
  const sourceInvoiceId = issuedPaper(primary, bill.money.invoiceNumber) ?? fileId;
  const papers = paperOf(bill, sourceInvoiceId);
  const own = { billId: bill.bill, ordered: bill.payment?.pay, sourceInvoiceId };
  const owed: Owed = { ...draft, ...own, ...papers, mcId: primary };
  return { owed, fileId };
}

/** Whether it is the commission on a charter, which the broker has kept back from the fee. */
export function isForKeptCommission(primary: number, bill: BillDetail): boolean {
  const draft = billPaymentDraft(bill);
  return draft !== null && isKeptCommission(owedOf(primary, bill, draft).owed, majorOf(bill.vat?.total ?? null) ?? 0);
}

/**
 * The service opens a bill again when its payment is cancelled, also when that came too late to stop the bank. One that was marked as
 * paid by mistake is so in the log until that is read.
 */
async function hearOfReopened(primary: number, { history }: BillDetail): Promise<void> {
  if (history.some(({ from }) => isOneOf(from, ['paying', 'paid']))) await signals().syncWanted(primary);
}

/** Of two papers of one purchase that are both approved, each would be paid at a bank that can't be read. */
async function approvedBeside(primary: number, bill: BillDetail, told: readonly string[]): Promise<Failure | null> {
  const untold = openForTheSame(primary, bill).filter((other) => !told.includes(other));
  const read = await Promise.all(untold.map((other) => getBill(primary, other)));
  // What was paid of the others, or is on its way, has been told.
  const approved = read.flatMap((answer) => (answer.ok && answer.bill.state === 'approved' ? answer.bill : []));
  const rests = restsOf(primary, approved);
  const unpaid = approved.filter((other) => rests.get(other.bill) !== 0);
  if (unpaid.length === 0) return null;
  const numbers = joinWords(unpaid.flatMap(({ money }) => (money.invoiceNumber ? `“${money.invoiceNumber}”` : [])));
  const isOfSum = unpaid.every(({ money }) => money.amount === bill.money.amount);
  const sum = isOfSum ? 'The same sum' : 'About the same sum';
  const same = joinPresent([`${sum} is already approved for this supplier`, numbers && `(${numbers})`], ' ');
  const words = `${same}. If two bills ask for the same money, reject one of them, or both may be paid.`;
  return { ...failed(words), told: [...told, ...unpaid.map((other) => other.bill)] };
}

/** Whoever approves a bill reads what seems to have been paid of it, as whoever pays it will. No money leaves yet, so no bank is asked. */
export async function doubtOfApproval(
  primary: number,
  bill: BillDetail,
  told: readonly string[] = [],
): Promise<Failure | null> {
  const draft = billPaymentDraft(bill);
  if (!draft) return null;
  await hearOfReopened(primary, bill);
  const paid = paidSoFar(owedOf(primary, bill, draft).owed, told);
  return paid
    ? { ...failed(`${paid.earlier} ${IF_PAID_BEFORE_APPROVAL}`), told: paid.told }
    : approvedBeside(primary, bill, told);
}

export async function paidBeforeRefusal(
  primary: number,
  bill: BillDetail,
  told: readonly string[] = [],
): Promise<Failure | null> {
  const draft = billPaymentDraft(bill);
  // Once it is ordered, only its payment can end that. The payment sheet asks before it sends it.
  if (!draft || bill.state === 'paying') return null;
  await hearOfReopened(primary, bill);
  const { owed, fileId } = owedOf(primary, bill, draft);
  const fromBanking: FromBanking = (amount, documentId = owed.sourceInvoiceId) => {
    const documentPath = documentRow(fileId ?? documentId ?? 0)?.file_path;
    // A charterer's money goes back from where it lies, also the second time.
    const fromAccount = bill.payment?.fromAccount ?? '';
    return { ...draft, fromAccount, amount, sourceInvoiceId: documentId, documentPath, billId: bill.bill };
  };
  const moneyBack = moneyBackReader(primary)(bill);
  const left = billsGivenBack(primary).get(bill.bill)?.amount ?? draft.amount;
  if (moneyBack) return { ...failed(`${moneyBack}.`), rest: fromBanking(left), cameBack: true };
  // Of what a colleague has decided since it was shown, only the service would tell, and a rest is not paid by way of it.
  if (isOneOf(bill.state, ['paid', 'filed', ...DROPPED_BILLS]))
    return failed(billCodeSentence(DECIDED_MEANWHILE, 409), DECIDED_MEANWHILE);

  const verdict = (await cancelledBefore(owed, told)) ?? paidBefore(owed, told);
  if (!verdict) return declinedFailure(bill, owed, told, fromBanking);
  if ('refusal' in verdict) return failed(verdict.refusal);
  return earlierFailure(bill, owed, verdict, fromBanking);
}
