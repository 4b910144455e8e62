/** Paying a bill. The service makes the payment's record and its key; this Mac keeps the row that goes to the bank. */
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { documentRow } from '#core/documents/rows';
import { denyReason, holdRefusal } from '#core/identity/access';
import type { Confirmation } from '#core/identity/payment-key';
import { issuedPaper } from '#core/payroll/payslips/issued-paper';
import { priorState } from '#core/sharing/objects';
import { catchUpWithLog } from '#core/sharing/outbox/hooks/payments';
import { blankState, holderOf, saveRecordState } from '#core/sharing/records/state';
import { primaryOf, scopeIds } from '#core/store/companies';
import { transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import type { BillPayOrder } from '#shared/bills/answers';
import { billPaymentDraft } from '#shared/bills/conversions';
import type { BillDetail } from '#shared/bills/detail';
import type { BillState } from '#shared/bills/vocabulary';
import {
  billCodeSentence,
  DECIDED_MEANWHILE,
  NOTHING_TO_PAY_FROM,
  ONLY_IBANS,
  PICK_ACCOUNT,
} from '#shared/bills/words';
import type { Category } from '#shared/categories';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { maxIso } from '#shared/stamps';
import { type JsonRecord, textOrNull } from '#shared/values';
import { movePayment } from '../from-log';
import { getOutgoing, insertIntent, markInDoubt, nameBill, noteBegunAt, paymentRowOfKey } from '../intents';
import { whyNotNow } from '../not-now';
import { type OutgoingPayment, toOutgoing } from '../records';
import { type OrderedFrom, orderedFrom, rememberOrdering } from '../to-pay/kept';
import { actOnBill, getBill, payBill } from './client';
import { type Failure, failed, type Result } from './client/transport';
import { fileForBill, putInVault } from './file-rules';
import { tryFilingBillDocument } from './filing/documents';
import { matchMarkedNow } from './filing/marked';
import { isForKeptCommission, paidBeforeRefusal } from './paid-before';

const FROM_AN_ACCOUNT = ['bank', 'own_money'];
const ALREADY_PAID = ['card', 'outside'];
const BEGUN_BEFORE = 'It was begun before, perhaps on another device.';
const INCOMPLETE = 'Fill in the amount, the currency and the payee’s account first';

export interface PayInput {
  /** "bank", "own_money", "card", "outside", or another that the service knows, such as "cash". */
  method: string;
  fromAccount?: string | null;
  /** The company's bank that holds the account. */
  bankMc?: number | null;
  when?: string | null;
  /** A file that proves a payment made by card or outside the app. */
  proofPath?: string | null;
  /** The earlier payments of which the person knows, and pays all the same. */
  told?: readonly string[];
}

/** `payment` is null when there is nothing for this Mac to send. */
export type BillPaid = Result<{ state: BillState; payment: OutgoingPayment | null }>;

export function rowForOrder(recordId: string): OutgoingPayment | null {
  const holder = holderOf(recordId.toLowerCase());
  return holder?.kind === 'payment' ? getOutgoing(Number(holder.local_id)) : null;
}

/** One row for each order. The service holds the record already, so it counts as synced and no entry is queued. */
export function orderRow(
  payMc: number,
  bill: BillDetail,
  order: BillPayOrder,
  fromAccount: string,
  fileId: number | null,
): OutgoingPayment {
  const known = paymentRowOfKey(order.idempotencyKey);
  if (known) return toOutgoing(known);
  const draft = billPaymentDraft(bill);
  if (!draft) throw new Error(INCOMPLETE);
  return transaction(() => {
    // The sheet is locked on this payment, so a bank that demands the invoice could not be given it there.
    const documentPath = (fileId && documentRow(fileId)?.file_path) || null;
    const sourceInvoiceId = issuedPaper(payMc, bill.money.invoiceNumber) ?? fileId;
    const intent = { ...draft, fromAccount, sourceInvoiceId, documentPath };
    const payment = insertIntent(payMc, intent, order.idempotencyKey);
    nameBill(payment.id, bill.bill);
    // Whoever ordered it before may have taken it to the bank, which is asked for what it made since then.
    if (bill.state === 'paying') {
      noteBegunAt(payment.id, maxIso(...bill.history.map(({ to, at }) => (to === 'paying' ? at : null))));
      markInDoubt(payment.id, BEGUN_BEFORE);
    }
    const key = { managed_client_id: payMc, kind: 'payment', local_id: String(payment.id), record_id: order.recordId };
    const at = nowIso();
    saveRecordState({ ...blankState(key, at), rev: 1, synced_rev: 1, synced_at: at });
    catchUpWithLog(payment.id, movePayment);
    return getOutgoing(payment.id) ?? payment;
  });
}

function heldPayment({ payment }: BillDetail): OutgoingPayment | null {
  return payment?.pay ? rowForOrder(payment.pay.replace(/^qz:pay:/, '')) : null;
}

/** The payment with which this Mac has begun to pay the bill, if it has. */
export function paymentUnderWay(bill: BillDetail): OutgoingPayment | null {
  return bill.state === 'paying' ? heldPayment(bill) : null;
}

/** From where the service was told to pay, perhaps by another device. Null while the log has not told at which bank. */
function toldOrder(primary: number, { payment }: BillDetail): OrderedFrom | null {
  const companyUid = managed.companyUidOf(primary);
  const told = companyUid && payment?.pay ? priorState(companyUid, payment.pay) : null;
  const uid = told && textOrNull(told.connection_uid);
  const bankMc = uid && scopeIds(primary).find((id) => managed.get(id)?.connection_uid === uid);
  return bankMc && payment?.fromAccount ? { fromAccount: payment.fromAccount, bankMc } : null;
}

/**
 * When the answer to an order was lost, no device has the payment yet. The service gives the order again, but only for
 * the account that was named then, and whoever opens the payment names none.
 */
export function asOrdered<Input extends PayInput>(primary: number, bill: BillDetail, input: Input): Input {
  if (bill.state !== 'paying') return input;
  const [own, told] = [orderedFrom(primary, bill.bill), toldOrder(primary, bill)];
  // A colleague may have cancelled what was ordered here, and ordered it anew.
  return { ...input, ...(told && told.fromAccount !== own?.fromAccount ? told : own) };
}

function payingBank(primary: number, { method, bankMc }: PayInput): number {
  return FROM_AN_ACCOUNT.includes(method) && bankMc && primaryOf(bankMc) === primary ? bankMc : primary;
}

/** What the service is told besides the method. */
async function particularsOf(primary: number, input: PayInput): Promise<Result<{ body: JsonRecord }>> {
  const { method, fromAccount, when, proofPath } = input;
  if (FROM_AN_ACCOUNT.includes(method)) {
    const connection_uid = managed.get(payingBank(primary, input))?.connection_uid;
    const body = { from_account: fromAccount, ...(connection_uid && { connection_uid }), ...(when && { when }) };
    return { ok: true, body };
  }
  if (!ALREADY_PAID.includes(method) || !proofPath) return { ok: true, body: {} };
  const proof = await fileForBill(proofPath);
  if ('error' in proof) return failed(proof.error);
  try {
    return { ok: true, body: { proof: await putInVault(primary, proof) } };
  } catch {
    return failed(`The proof could not reach ${SERVICE_NAME} — try again in a moment`);
  }
}

/** A person can be given the right to pay without the one to hold a bank, through which a payment has to go. */
function bankRefusal(primary: number, { state }: BillDetail, input: PayInput): Failure | null {
  const isNew = FROM_AN_ACCOUNT.includes(input.method) && state !== 'paying';
  const refusal = isNew ? holdRefusal(payingBank(primary, input)) : null;
  return refusal === null ? null : failed(refusal);
}

/** Once the service counts the bill as being paid, only its payment can end that, so it is opened whatever is wrong with it. */
async function accountRefusal(primary: number, bill: BillDetail, input: PayInput): Promise<Failure | null> {
  const { fromAccount } = input;
  if (!fromAccount) return failed(PICK_ACCOUNT, NOTHING_TO_PAY_FROM);
  if (bill.state === 'paying') return null;
  const draft = billPaymentDraft(bill);
  // Its file goes to the bank as well, which takes further requests.
  const documentPath = bill.docs[0]?.doc;
  const problem = draft
    ? await whyNotNow(payingBank(primary, input), { ...draft, fromAccount, documentPath })
    : INCOMPLETE;
  return problem === null ? null : failed(problem);
}

/** Why the bill can't be paid so. It is asked before a person confirms it, and again before the service is told. */
export async function refusalToPay(primary: number, bill: BillDetail, input: PayInput): Promise<Failure | null> {
  const { method, told } = input;
  if (ALREADY_PAID.includes(method)) return null;
  const isFromAccount = FROM_AN_ACCOUNT.includes(method);
  const denied = bankRefusal(primary, bill, input);
  if (denied) return denied;
  const { iban, accountNumber } = bill.payee;
  // Said before anybody is offered its rest, which can't be paid from here either.
  const isWithoutIban = accountNumber && !iban && bill.state !== 'paying';
  if (isWithoutIban && isFromAccount) return failed(ONLY_IBANS);
  const paidBefore = await paidBeforeRefusal(primary, bill, told);
  return paidBefore ?? (isFromAccount ? accountRefusal(primary, bill, input) : null);
}

const CHARTER: Category = 'Charter & revenue';

/**
 * The service takes a charter's commission off its fee, so what a broker has kept of that is no cost beside it. Once the bill is paid,
 * nothing could say so any more.
 */
async function fileKeptCommission(primary: number, bill: BillDetail): Promise<void> {
  const { bill: billId, rev, budget } = bill;
  if (budget?.line || budget?.category === CHARTER || !isForKeptCommission(primary, bill)) return;
  const fields = { budget: { line: null, category: CHARTER } };
  const filed = await actOnBill(primary, billId, 'edit', { rev, fields });
  if (!filed.ok) log.warn(`[bills] a commission that was kept counts as a cost — ${filed.error}`);
}

/** Tells the service. For the time that its answer may be lost, this Mac remembers from where the bill is paid. */
async function orderAtService(
  primary: number,
  { bill: billId }: BillDetail,
  { method, fromAccount, bankMc }: PayInput,
  particulars: JsonRecord,
): ReturnType<typeof payBill> {
  if (fromAccount) rememberOrdering(primary, billId, { fromAccount, bankMc });
  const paid = await payBill(primary, billId, { method, ...particulars });
  if (!paid.ok && paid.code !== null) rememberOrdering(primary, billId, null);
  return paid;
}

export async function payFromMac(
  mcId: number,
  billId: string,
  given: PayInput,
  { confirm }: { confirm?: Confirmation | null } = {},
): Promise<BillPaid> {
  const primary = primaryOf(mcId);
  const denied = ALREADY_PAID.includes(given.method) ? null : denyReason(primary, 'payments.execute');
  if (denied) return failed(denied);
  const read = await getBill(primary, billId);
  if (!read.ok) return read;
  const { bill } = read;
  const underWay = paymentUnderWay(bill);
  if (underWay) {
    // To say that it was paid another way, the person first looks at what has begun.
    return FROM_AN_ACCOUNT.includes(given.method)
      ? { ok: true, state: bill.state, payment: underWay }
      : failed(billCodeSentence(DECIDED_MEANWHILE, 409), DECIDED_MEANWHILE);
  }
  const input = asOrdered(primary, bill, given);
  const refusal = await refusalToPay(primary, bill, input);
  if (refusal) return refusal;
  const particulars = await particularsOf(primary, input);
  if (!particulars.ok) return particulars;
  if (ALREADY_PAID.includes(input.method)) await fileKeptCommission(primary, bill);
  const paid = await orderAtService(primary, bill, input, { ...(confirm && { confirm }), ...particulars.body });
  if (!paid.ok) return paid;
  const { state } = paid.moved;
  if (ALREADY_PAID.includes(input.method))
    background('[bills] matching what was marked', () => matchMarkedNow(primary));
  if (!paid.order) return { ok: true, state, payment: heldPayment(bill) };

  const fileId = await tryFilingBillDocument(primary, bill);
  try {
    const payment = orderRow(payingBank(primary, input), bill, paid.order, input.fromAccount ?? '', fileId);
    rememberOrdering(primary, bill.bill, null);
    return { ok: true, state, payment };
  } catch (error) {
    return failed(errorText(error));
  }
}
