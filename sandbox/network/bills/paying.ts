/** Paying a bill: the order that a device takes to its bank, and the end that the device's `pay` entries tell. */
import { randomUUID } from 'node:crypto';
import { DAY_MS } from '#shared/days';
import { payEntryState } from '#shared/payment-states';
import { isOneOf, type JsonRecord, text, textOrNull } from '#shared/values';
import { bookCashBill } from '../cash-book/spending';
import type { CompanyCall, Network } from '../network';
import { refuse } from '../refusals';
import { checkConfirmation, type Desk, requireCan } from './actions';
import { type Actor, type Bill, IN_REVIEW } from './bills';
import { movedOf } from './views';

const METHODS = ['bank', 'own_money', 'cash', 'card', 'outside'] as const;

export interface QrLimit {
  amount_minor: number;
  currency: string;
}

export function qrLimits(network: Network): Map<string, QrLimit> {
  return network.keep('network.qr-limits', () => new Map<string, QrLimit>());
}

export function qrLimitOf(network: Network, companyUid: string): QrLimit {
  return qrLimits(network).get(companyUid) ?? { amount_minor: 100_000, currency: 'EUR' };
}

/** A request that nobody approved is paid only to a verified account, and within the company's QR limit. */
function requireOnePress(network: Network, { companyUid, body: { payreq, money } }: Bill): void {
  if (payreq?.assurance !== 'strong') refuse(409, 2706, '');
  // An owner funds her own yacht from her own account, where no limit applies.
  if (payreq.purpose === 'funding') return;
  const limit = qrLimitOf(network, companyUid);
  if (money.currency === limit.currency && Number(money.amount) <= limit.amount_minor) return;
  refuse(409, 2707, '', { error: { details: { settings: 'qr_limit' } } });
}

function requireSeasonedPayee(network: Network, { payeeAddedAt }: Bill): void {
  const payableAt = payeeAddedAt ? Date.parse(payeeAddedAt) + DAY_MS : 0;
  if (network.now() >= payableAt) return;
  const details = { payee_added_at: payeeAddedAt, payable_at: new Date(payableAt).toISOString() };
  refuse(409, 2608, '', { error: { details } });
}

/** `body` is that of the request to pay. */
export function placeOrder({ network, bills }: Desk, bill: Bill, person: Actor, body: JsonRecord): void {
  const [record_id, idempotency_key] = [randomUUID(), randomUUID()];
  const object = `qz:pay:${record_id}`;
  const from_account = text(body.from_account);
  const { payee, money } = bill.body;
  const state = {
    record_id,
    idempotency_key,
    ...payEntryState({ status: 'pending' }),
    status: 'pending',
    connection_uid: textOrNull(body.connection_uid),
    payment_type: payee.iban ? 'sepa' : 'swift',
    from_account,
    beneficiary_name: payee.name ?? null,
    beneficiary_iban: payee.iban ?? payee.account_number ?? null,
    amount: Number(money.amount) / 100,
    currency: money.currency ?? null,
    reference: money.reference ?? money.invoice_number ?? null,
  };
  network.log.write(bill.companyUid, { type: 'pay', object, state, personUid: person.uid });
  bill.order = { record_id, object, idempotency_key, status: 'pending' };
  bill.body.payment = { method: text(body.method), pay: object, from_account };
  bills.move(bill, 'pay', 'paying', person);
}

export function pay(desk: Desk, bill: Bill, call: CompanyCall): JsonRecord {
  const { network, bills } = desk;
  const { method, from_account } = call.body;
  if (!isOneOf(method, METHODS)) refuse(422, null, 'Unknown method.');
  const isAlreadyPaid = method === 'card' || method === 'outside';
  requireCan(bill, call, isAlreadyPaid ? 'already_paid' : 'pay');
  if (bill.state === 'paying') {
    // Asked again after a lost answer. Another account's bank has never seen the key, and would pay a second time.
    if (from_account !== bill.body.payment?.from_account)
      refuse(409, 2602, 'This bill is being paid from another account');
    return { ...movedOf(bill), pay: bill.order };
  }
  if (method === 'cash' && !network.features.has('cash_book')) refuse(409, 2650, '');
  if (!isAlreadyPaid && IN_REVIEW.includes(bill.state)) requireOnePress(network, bill);
  if (!isAlreadyPaid) requireSeasonedPayee(network, bill);
  checkConfirmation(desk, bill, call, { kind: 'bill.pay', decision: 'paid' });

  if (isAlreadyPaid || method === 'cash') {
    bill.body.payment = { method, paid_at: network.nowIso() };
    if (method === 'cash') bill.body.payment.cash_move = bookCashBill(network, bill, call.person.uid);
    bills.move(bill, 'pay', 'paid', call.person);
    return movedOf(bill);
  }
  if (!from_account) refuse(422, 2605, '');
  placeOrder(desk, bill, call.person, call.body);
  return { ...movedOf(bill), pay: bill.order };
}

/** A payment that went out pays its bill; one that ended otherwise leaves the bill to be paid anew. */
export function followPayments({ network, bills }: Desk): void {
  network.log.listeners.push(({ entry, state, call }) => {
    if (entry.type !== 'pay') return;
    const bill = bills.of(call.company.uid).find(({ body }) => body.payment?.pay === entry.object);
    if (bill?.state !== 'paying') return;
    if (isOneOf(state.app_status, ['executed', 'posted'])) {
      bill.transferId = textOrNull(state.bank_transfer_id);
      bill.body.payment = { ...bill.body.payment, paid_at: network.nowIso() };
      bills.move(bill, 'paid', 'paid', call.person);
    } else if (isOneOf(state.app_status, ['failed', 'cancelled'])) {
      bill.body.payment = undefined;
      bills.move(bill, 'payment_ended', bill.approvals.length > 0 ? 'approved' : 'to_review', call.person);
    }
  });
}
