/** The paying side of Wise. A retry sends the same idempotency key, for which Wise answers the first transfer again. */
import { noteBankRef } from '#core/payments/intents';
import { bringToDisk } from '#core/store/on-disk';
import { errorText } from '#shared/errors';
import { roundMoney } from '#shared/money';
import type { PaymentDraft, PaymentType } from '#shared/payment-draft';
import { type JsonRecord, numberOrNull, record, records, text } from '#shared/values';
import { assertInTime, onItsWay, refusedPayment, sent } from '../../api-connector/payments';
import { isDefiniteRejection, unreadable, WebbankError } from '../../errors';
import type { PaymentOrder, PaymentSubmitResult } from '../../records';
import type { WiseApi } from '../api';
import type { WiseBalances } from '../balances';
import { type Balance, findBalance, rowFieldsOf } from '../balances/balance';
import { transferReference } from '../ledger/rows';
import { DEAD_TRANSFER_STATUSES, SENT_STATUS, statusWords, transferPath, UNFUNDED_STATUS } from '../ledger/transfers';
import { paymentsMode, profileId } from '../secrets';
import { createQuote } from './quotes';
import { ensureRecipient } from './recipient';
import { waiting } from './waiting';

export const PAY_TYPES: readonly PaymentType[] = ['sepa', 'swift', 'internal'];

const LONGEST_REFERENCE = 140;
const FUNDED_STATUS = 'processing';

/** With the profile and the balance that pay it. */
interface Order extends PaymentOrder {
  mcId: number;
  profile: number;
  source: Balance;
}

function idOf(answer: JsonRecord): string {
  const id = text(answer.id);
  if (!id) throw new WebbankError('Wise did not say whether it took the payment.', 502);
  return id;
}

/** "Balance not found" ends a payment for good, also one that is in doubt, so it must not rest on a failed read. */
async function balancesFor(balances: WiseBalances, mcId: number, draft: PaymentDraft): Promise<Balance[]> {
  const held = await balances.index(mcId);
  const hasSource = findBalance(held.balances, draft.fromAccount, draft.currency, draft.fromAccountId);
  const hasTarget = draft.type !== 'internal' || findBalance(held.balances, draft.toAccount ?? '', draft.currency);
  if (!held.detailsFailure || (hasSource && hasTarget)) return held.balances;
  const fresh = await balances.index(mcId, { force: true });
  if (fresh.detailsFailure && !isDefiniteRejection(fresh.detailsFailure)) throw fresh.detailsFailure;
  return fresh.balances;
}

function debitBalance(held: Balance[], draft: PaymentDraft): Balance {
  const balance = findBalance(held, draft.fromAccount, draft.currency, draft.fromAccountId);
  if (!balance) throw refusedPayment('Debit balance not found on Wise.', 'PAYMENT_INVALID');
  if (balance.currency === draft.currency) return balance;
  throw refusedPayment(
    `Payment currency ${draft.currency} differs from the balance currency ${balance.currency} — conversion is not supported here.`,
    'FX_NOT_SUPPORTED',
  );
}

async function moveBetweenBalances(api: WiseApi, order: Order, held: Balance[]): Promise<PaymentSubmitResult> {
  const { mcId, profile, draft, source, idempotencyKey } = order;
  const target = findBalance(held, draft.toAccount ?? '', source.currency);
  if (!target || target === source) throw refusedPayment('Target balance not found on Wise.', 'PAYMENT_INVALID');
  if (target.currency !== source.currency) {
    throw refusedPayment('Balance moves must stay within one currency (no conversion).', 'FX_NOT_SUPPORTED');
  }
  const amount = { value: roundMoney(draft.amount, source.currency), currency: source.currency };
  const movement = { sourceBalanceId: source.raw.id, targetBalanceId: target.raw.id, amount };
  const path = `/v2/profiles/${profile}/balance-movements`;
  assertInTime(order);
  const answer = await api.call(mcId, 'POST', path, movement, { 'X-idempotence-uuid': idempotencyKey });
  return sent(`BALANCE-${idOf(record(answer))}`);
}

async function createTransfer(api: WiseApi, order: Order): Promise<unknown> {
  const { mcId, profile, draft, idempotencyKey } = order;
  const quote = await createQuote(api, mcId, draft);
  const block = records(quote.notices).find(({ type }) => type === 'BLOCKED');
  if (block) throw refusedPayment(`Wise: ${text(block.text)}`, 'PAYMENT_BLOCKED');
  const targetAccount = (await ensureRecipient(api, mcId, profile, draft)).id;
  const quotePath = `/v3/profiles/${profile}/quotes/${encodeURIComponent(text(quote.id))}`;
  // This only refines the price; the transfer names its recipient itself.
  await api.call(mcId, 'PATCH', quotePath, { targetAccount }).catch(() => null);
  assertInTime(order);
  return api.call(mcId, 'POST', '/v1/transfers', {
    targetAccount,
    quoteUuid: quote.id,
    customerTransactionId: idempotencyKey,
    details: {
      reference: draft.reference?.slice(0, LONGEST_REFERENCE) || undefined,
      transferPurpose: 'verification.transfers.purpose.pay.bills',
      sourceOfFunds: 'verification.source.of.funds.other',
    },
  });
}

/** Wise takes the money at once, and may give it back until the transfer has reached its payee's bank. */
function funded(transferId: string, status: string): PaymentSubmitResult {
  return status === SENT_STATUS ? sent(transferId) : onItsWay(transferId, status, 'Wise');
}

async function nowFunded(api: WiseApi, mcId: number, transferId: string): Promise<PaymentSubmitResult> {
  const transfer = record(await api.get(mcId, transferPath(transferId)).catch(() => null));
  return funded(transferId, text(transfer.status) || FUNDED_STATUS);
}

/** A failure carries the transfer's id, so that a retry looks at this transfer before it does anything else. */
async function fund(api: WiseApi, order: Order, transferId: string): Promise<PaymentSubmitResult> {
  const { mcId, profile, source } = order;
  const path = `/v3/profiles/${profile}/transfers/${encodeURIComponent(transferId)}/payments`;
  let failure: WebbankError;
  try {
    assertInTime(order);
    const answer = record(await api.call(mcId, 'POST', path, { type: 'BALANCE', balanceId: source.raw.id }));
    if (!text(answer.status)) throw unreadable('Wise');
    if (answer.status !== 'REJECTED') return await nowFunded(api, mcId, transferId);
    const code = text(answer.errorCode);
    const why = text(answer.errorMessage) || code || 'rejected';
    failure = refusedPayment(`Wise could not fund the transfer: ${why}`, code || 'FUNDING_REJECTED');
  } catch (error) {
    failure = error instanceof WebbankError ? error : new WebbankError(errorText(error), 0);
  }
  const isFundedAlready = failure.status === 409;
  if (isFundedAlready) return nowFunded(api, mcId, transferId);
  // Many tokens may prepare a transfer but not pay it, which the owner then does in Wise.
  if ([401, 403].includes(failure.status)) return waiting(transferId);
  failure.bankTransferId = transferId;
  failure.isUnpaid = isDefiniteRejection(failure);
  throw failure;
}

async function transferOut(api: WiseApi, order: Order): Promise<PaymentSubmitResult> {
  const { existingTransferId: knownId } = order;
  const known = knownId && numberOrNull(knownId) !== null && (await api.get(order.mcId, transferPath(knownId)));
  // Another device may have named it, and could name any. Wise keeps our key with the payment's own.
  const isOwn = record(known).customerTransactionId === order.idempotencyKey;
  const transfer = record(isOwn ? known : await createTransfer(api, order));
  const id = idOf(transfer);
  // Even a transfer just asked for may be an earlier attempt's, which has since been paid or cancelled in Wise.
  const status = text(transfer.status) || UNFUNDED_STATUS;
  if (DEAD_TRANSFER_STATUSES.includes(status)) {
    throw refusedPayment(`Wise reports the transfer as ${statusWords(status)}.`, 'PAYMENT_DECLINED');
  }
  if (status !== UNFUNDED_STATUS) return funded(id, status);
  // Should the app stop while Wise pays, this is all that leads to the transfer.
  noteBankRef(order.idempotencyKey, id);
  await bringToDisk();
  return paymentsMode(order.mcId) === 'bank_app' ? waiting(id) : fund(api, order, id);
}

/** A move between balances is known by its statement reference already. */
export async function ledgerIdOf(balances: WiseBalances, mcId: number, draft: PaymentDraft, id: string) {
  const source = debitBalance(await balances.known(mcId), draft);
  return rowFieldsOf(source, draft.type === 'internal' ? id : transferReference({ id })).id;
}

/** A move between balances is asked for again on a retry, and Wise answers the first one by its key. */
export async function submitPayment(
  api: WiseApi,
  balances: WiseBalances,
  mcId: number,
  payment: PaymentOrder,
): Promise<PaymentSubmitResult> {
  const { draft } = payment;
  if (!PAY_TYPES.includes(draft.type)) {
    throw refusedPayment(`This route (${draft.type}) is not available on Wise.`, 'ROUTE_NOT_AVAILABLE');
  }
  const profile = profileId(mcId);
  const held = await balancesFor(balances, mcId, draft);
  const order = { ...payment, mcId, profile, source: debitBalance(held, draft) };
  const isInternal = draft.type === 'internal';
  const result = await (isInternal ? moveBetweenBalances(api, order, held) : transferOut(api, order));
  if (result.executed || result.onItsWay) balances.expire(mcId);
  return result;
}
