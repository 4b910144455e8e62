/** The paying side of Revolut. A retry sends the same `request_id`, which Revolut takes as the same request. */
import { round2 } from '#shared/money';
import type { PaymentType } from '#shared/payment-draft';
import { record } from '#shared/values';
import { refusal, sent } from '../../api-connector/payments';
import { WebbankError } from '../../errors';
import type { PaymentSubmitResult } from '../../records';
import type { RevolutApi } from '../api';
import type { RevolutLedger } from '../ledger';
import { type Account, parseTransaction } from '../ledger/answers';
import { type AccountIndex, pocket } from '../ledger/pockets';
import { voidWordOf } from '../ledger/transactions';
import { paymentsMode } from '../secrets';
import { ensureCounterparty } from './counterparty';
import { type Intent, prepareDraft } from './drafts';

export const PAY_TYPES: readonly PaymentType[] = ['sepa', 'swift', 'internal'];

const LONGEST_REQUEST_ID = 40;
const LONGEST_REFERENCE = 140;

function executed(answer: unknown): PaymentSubmitResult {
  const payment = parseTransaction(record(answer));
  if (voidWordOf(payment)) {
    const why = payment.reasonCode ? ` (${payment.reasonCode})` : '';
    throw refusal(`Revolut ${payment.state} the payment${why}.`, 'PAYMENT_DECLINED');
  }
  if (!payment.id) throw new WebbankError('Revolut did not say whether it took the payment.', 502);
  return sent(payment.id);
}

/** "Account not found" ends a payment for good, also one that is in doubt, so it must not rest on a failed read. */
async function indexFor(ledger: RevolutLedger, { mcId, draft }: Intent): Promise<AccountIndex> {
  const index = await ledger.index(mcId);
  const names = draft.type === 'internal' ? [draft.fromAccount, draft.toAccount ?? ''] : [draft.fromAccount];
  const lacksDetails = [...index.details.values()].some((details) => details.length === 0);
  if (!lacksDetails || names.every((name) => pocket(index, name, draft.currency)?.currency === draft.currency))
    return index;
  ledger.dropCaches(mcId);
  return ledger.index(mcId, { strict: true });
}

function debitAccount(index: AccountIndex, { draft }: Intent): Account {
  const account = pocket(index, draft.fromAccount, draft.currency);
  if (!account) throw refusal('Debit account not found on Revolut.', 'PAYMENT_INVALID');
  if (account.currency === draft.currency) return account;
  throw refusal(
    `Payment currency ${draft.currency} differs from the account currency ${account.currency} — currency conversion is not supported here.`,
    'FX_NOT_SUPPORTED',
  );
}

function orderOf({ draft, idempotencyKey }: Intent) {
  return {
    request_id: idempotencyKey.slice(0, LONGEST_REQUEST_ID),
    amount: round2(draft.amount),
    currency: draft.currency,
    reference: draft.reference?.slice(0, LONGEST_REFERENCE) || undefined,
  };
}

function transfer(api: RevolutApi, intent: Intent, source: Account, index: AccountIndex): Promise<unknown> {
  const target = pocket(index, intent.draft.toAccount ?? '', source.currency);
  if (!target || target.id === source.id) throw refusal('Target account not found on Revolut.', 'PAYMENT_INVALID');
  if (target.currency !== source.currency) {
    throw refusal('Internal transfers must stay within one currency (no conversion).', 'FX_NOT_SUPPORTED');
  }
  const accounts = { source_account_id: source.id, target_account_id: target.id };
  return api.call(intent.mcId, 'POST', '/transfer', { ...orderOf(intent), ...accounts });
}

async function pay(api: RevolutApi, intent: Intent, source: Account): Promise<unknown> {
  const { mcId, draft } = intent;
  return api.call(mcId, 'POST', '/pay', {
    ...orderOf(intent),
    account_id: source.id,
    receiver: await ensureCounterparty(api, mcId, draft),
    ...(draft.type === 'swift' && { charge_bearer: 'shared' }),
  });
}

/** With `transferId` the payment has reached Revolut before, and is only looked up. */
export async function submitPayment(
  api: RevolutApi,
  ledger: RevolutLedger,
  intent: Intent,
  transferId?: string | null,
): Promise<PaymentSubmitResult> {
  const { mcId, draft } = intent;
  if (!PAY_TYPES.includes(draft.type)) {
    throw refusal(`This route (${draft.type}) is not available on Revolut Business.`, 'ROUTE_NOT_AVAILABLE');
  }
  if (transferId) return executed(await api.get(mcId, `/transaction/${encodeURIComponent(transferId)}`));

  const index = await indexFor(ledger, intent);
  const source = debitAccount(index, intent);
  const isInternal = draft.type === 'internal';
  if (!isInternal && paymentsMode(mcId) === 'bank_app') return prepareDraft(api, intent, source.id);
  const result = executed(await (isInternal ? transfer(api, intent, source, index) : pay(api, intent, source)));
  ledger.dropCaches(mcId);
  return result;
}
