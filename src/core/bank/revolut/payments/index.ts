/**
 * The paying side of Revolut. It refuses a `request_id` that it knows, without saying what became of it, and after two
 * weeks it would pay that request again. So a retry first looks for its own transaction.
 */
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { roundMoney } from '#shared/money';
import type { PaymentType } from '#shared/payment-draft';
import { record, text } from '#shared/values';
import { assertInTime, onItsWay, refusedPayment, sent } from '../../api-connector/payments';
import { hasBankCode, WebbankError } from '../../errors';
import type { PaymentInDoubt, PaymentOrder, PaymentSubmitResult, PaymentTrace } from '../../records';
import type { RevolutApi } from '../api';
import type { RevolutLedger } from '../ledger';
import { type Account, parseTransaction, type Transaction } from '../ledger/answers';
import { type AccountIndex, pocket } from '../ledger/pockets';
import { readTransactions, voidWordOf } from '../ledger/transactions';
import { paymentsMode } from '../secrets';
import { ensureCounterparty } from './counterparty';
import { type Intent, momentOf, openDraft, prepareDraft, preparedBefore, SEARCH_PAGE, sentMeanwhile } from './drafts';

export const PAY_TYPES: readonly PaymentType[] = ['sepa', 'swift', 'internal'];

const LONGEST_REQUEST_ID = 40;
const LONGEST_REFERENCE = 140;
const KNOWN_REQUEST_ID = '3020';
const REQUEST_ID_MEMORY_MS = 14 * DAY_MS;

const requestIdOf = ({ idempotencyKey }: Intent) => idempotencyKey.slice(0, LONGEST_REQUEST_ID);

async function readTransaction(api: RevolutApi, mcId: number, id: string): Promise<Transaction> {
  return parseTransaction(record(await api.get(mcId, `/transaction/${encodeURIComponent(id)}`)));
}

/** A computer's clock can be days ahead of Revolut's, so the search starts early. */
async function earlierAttempt(api: RevolutApi, intent: Intent): Promise<Transaction | undefined> {
  const since = intent.inDoubtSince ? momentOf(intent.inDoubtSince) : now();
  const from = new Date(since - REQUEST_ID_MEMORY_MS - DAY_MS).toISOString();
  const recent = await readTransactions(api, intent.mcId, { from, count: SEARCH_PAGE });
  return recent.find(({ requestId }) => requestId === requestIdOf(intent));
}

function taken(payment: Transaction): PaymentSubmitResult {
  if (voidWordOf(payment)) {
    const why = payment.reasonCode ? ` (${payment.reasonCode})` : '';
    throw refusedPayment(`Revolut ${payment.state} the payment${why}.`, 'PAYMENT_DECLINED');
  }
  if (!payment.id) throw new WebbankError('Revolut did not say whether it took the payment.', 502);
  return payment.state === 'completed' ? sent(payment.id) : onItsWay(payment.id, payment.state, 'Revolut Business');
}

/** "Account not found" ends a payment for good, also one that is in doubt, so it must not rest on a failed read. */
async function indexFor(ledger: RevolutLedger, { mcId, draft }: Intent): Promise<AccountIndex> {
  const index = await ledger.index(mcId);
  const names = draft.type === 'internal' ? [draft.fromAccount, draft.toAccount ?? ''] : [draft.fromAccount];
  const lacksDetails = [...index.byId.keys()].some((id) => !index.details.get(id)?.length);
  if (!lacksDetails || names.every((name) => pocket(index, name, draft.currency)?.currency === draft.currency))
    return index;
  ledger.dropCaches(mcId);
  return ledger.index(mcId, { strict: true });
}

function debitAccount(index: AccountIndex, { draft }: Intent): Account {
  const account = pocket(index, draft.fromAccount, draft.currency);
  if (!account) throw refusedPayment('Debit account not found on Revolut.', 'PAYMENT_INVALID');
  if (account.currency === draft.currency) return account;
  throw refusedPayment(
    `Payment currency ${draft.currency} differs from the account currency ${account.currency} — currency conversion is not supported here.`,
    'FX_NOT_SUPPORTED',
  );
}

function orderOf(intent: Intent) {
  const { draft } = intent;
  return {
    request_id: requestIdOf(intent),
    amount: roundMoney(draft.amount, draft.currency),
    currency: draft.currency,
    reference: draft.reference?.slice(0, LONGEST_REFERENCE) || undefined,
  };
}

function transfer(api: RevolutApi, intent: Intent, source: Account, index: AccountIndex): Promise<unknown> {
  const target = pocket(index, intent.draft.toAccount ?? '', source.currency);
  if (!target || target.id === source.id)
    throw refusedPayment('Target account not found on Revolut.', 'PAYMENT_INVALID');
  if (target.currency !== source.currency) {
    throw refusedPayment('Internal transfers must stay within one currency (no conversion).', 'FX_NOT_SUPPORTED');
  }
  const accounts = { source_account_id: source.id, target_account_id: target.id };
  assertInTime(intent);
  return api.call(intent.mcId, 'POST', '/transfer', { ...orderOf(intent), ...accounts });
}

async function pay(api: RevolutApi, intent: Intent, source: Account): Promise<unknown> {
  const { mcId, draft } = intent;
  const receiver = await ensureCounterparty(api, mcId, draft);
  assertInTime(intent);
  return api.call(mcId, 'POST', '/pay', {
    ...orderOf(intent),
    account_id: source.id,
    receiver,
    ...(draft.type === 'swift' && { charge_bearer: 'shared' }),
  });
}

/** A request that Revolut knows was sent before, perhaps by another device, so its refusal must not fail the payment. */
async function transactionOf(api: RevolutApi, intent: Intent, answer: Promise<unknown>): Promise<Transaction> {
  try {
    return parseTransaction(record(await answer));
  } catch (error) {
    if (!hasBankCode(error, KNOWN_REQUEST_ID)) throw error;
    const earlier = await earlierAttempt(api, intent).catch(() => undefined);
    if (!earlier) throw new WebbankError('Revolut has this payment already, but did not show what became of it.', 409);
    return earlier;
  }
}

/**
 * Another device may have named the transaction, and could name any. One that was released from a draft carries no key of
 * ours.
 */
function isTransactionOf(intent: Intent, { requestId, legs }: Transaction): boolean {
  if (requestId) return requestId === requestIdOf(intent);
  const { amount, currency } = orderOf(intent);
  return legs.some((leg) => leg.currency === currency && roundMoney(-leg.amount, currency) === amount);
}

/** With `existingTransferId` the payment has reached Revolut before, and is only looked up. */
export async function submitPayment(
  api: RevolutApi,
  ledger: RevolutLedger,
  mcId: number,
  order: PaymentOrder,
): Promise<PaymentSubmitResult> {
  const { draft, existingTransferId } = order;
  const intent = { ...order, mcId };
  if (!PAY_TYPES.includes(draft.type)) {
    throw refusedPayment(`This route (${draft.type}) is not available on Revolut Business.`, 'ROUTE_NOT_AVAILABLE');
  }
  const known = existingTransferId && (await readTransaction(api, mcId, existingTransferId));
  if (known && isTransactionOf(intent, known)) return taken(known);
  const earlier = intent.inDoubtSince && (await earlierAttempt(api, intent));
  if (earlier) return taken(earlier);

  const index = await indexFor(ledger, intent);
  const source = debitAccount(index, intent);
  const isInternal = draft.type === 'internal';
  const isDraft = !isInternal && paymentsMode(mcId) === 'bank_app';
  // An earlier attempt may have left a draft, although Revolut is set up to pay at once by now.
  const earlierDraft = (isDraft || (!isInternal && intent.inDoubtSince)) && (await preparedBefore(api, intent));
  if (earlierDraft) return earlierDraft;
  if (isDraft) return prepareDraft(api, intent, source.id);
  const answer = isInternal ? transfer(api, intent, source, index) : pay(api, intent, source);
  const result = taken(await transactionOf(api, intent, answer));
  ledger.dropCaches(mcId);
  return result;
}

/**
 * Drafts come first: one that is sent between the two looks is then among the transactions. It may have been prepared although
 * Revolut is set up to pay at once by now. Only likeness tells its transaction, and so would take what somebody has paid by hand for
 * a payment that was never prepared.
 */
export async function tracePayment(
  api: RevolutApi,
  mcId: number,
  { draft, idempotencyKey, transferId, createdAt, mayBeAtBank }: PaymentInDoubt,
): Promise<PaymentTrace> {
  const intent = { mcId, draft, idempotencyKey, inDoubtSince: createdAt, askedAt: now() };
  const waiting = !transferId && (await openDraft(api, intent));
  if (waiting) return { state: 'waiting', ref: text(waiting.id) };
  let payment = await (transferId ? readTransaction(api, mcId, transferId) : earlierAttempt(api, intent));
  if (!payment && mayBeAtBank && draft.type !== 'internal') payment = await sentMeanwhile(api, intent);
  if (!payment || voidWordOf(payment)) return { state: 'unpaid' };
  return payment.state === 'completed' ? { state: 'paid', transferId: payment.id } : { state: 'on_its_way' };
}
