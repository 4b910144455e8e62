/**
 * Payments that wait as drafts in Revolut Business until a person sends them there. No failed read here may count as
 * "nothing found": that would make a second draft, or call a paid one cancelled.
 */
import { attempt } from '#core/base/background';
import { isTransferOfAnother } from '#core/payments/intents';
import { DAY_MS } from '#shared/days';
import { compactIban } from '#shared/iban';
import { roundMoney } from '#shared/money';
import { type JsonRecord, record, text, trimmedOrNull } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { assertInTime, onItsWay, sent } from '../../api-connector/payments';
import { listed, WebbankError } from '../../errors';
import type { PaymentOrder, PaymentSubmitResult, WaitingPaymentCheck, WaitingPaymentHints } from '../../records';
import type { RevolutApi } from '../api';
import { type Leg, parseCounterparty, type Transaction } from '../ledger/answers';
import { readTransactions, voidWordOf } from '../ledger/transactions';
import { ensureCounterparty } from './counterparty';

const TITLE_KEY_CHARS = 36;
const LONGEST_REFERENCE = 255;
/** The most that Revolut answers at once: somebody waits for the search. */
export const SEARCH_PAGE = 1000;
/** How far ahead of Revolut's a computer's clock may be. */
const CLOCK_MARGIN_MS = 3 * DAY_MS;

export interface Intent extends Pick<PaymentOrder, 'draft' | 'idempotencyKey' | 'inDoubtSince' | 'askedAt'> {
  mcId: number;
}

const draftPath = (ref: string) => `/payment-drafts/${encodeURIComponent(ref)}`;

const titleOf = (idempotencyKey: string) => `Tolvik ${idempotencyKey.slice(0, TITLE_KEY_CHARS)}`;

/** One without a reference carries its draft's title, by which it is found again. */
function referenceOf(reference: string | null | undefined, idempotencyKey: string): string {
  return reference?.slice(0, LONGEST_REFERENCE) || titleOf(idempotencyKey);
}

async function createDraft(api: RevolutApi, intent: Intent, accountId: string) {
  const { mcId, draft, idempotencyKey } = intent;
  const payment = {
    account_id: accountId,
    receiver: await ensureCounterparty(api, mcId, draft),
    amount: roundMoney(draft.amount, draft.currency),
    currency: draft.currency,
    reference: referenceOf(draft.reference, idempotencyKey),
  };
  assertInTime(intent);
  return record(
    await api.call(mcId, 'POST', '/payment-drafts', { title: titleOf(idempotencyKey), payments: [payment] }),
  );
}

/** Revolut keeps no idempotency key for a draft, so its title carries ours. */
async function openDrafts(api: RevolutApi, { mcId, idempotencyKey }: Intent): Promise<JsonRecord[]> {
  const open = listed(record(await api.get(mcId, '/payment-drafts?source=api')).payment_orders, 'Revolut');
  return open.filter(({ title }) => title === titleOf(idempotencyKey));
}

export async function openDraft(api: RevolutApi, intent: Intent): Promise<JsonRecord | undefined> {
  const [draft] = await openDrafts(api, intent);
  return draft;
}

/**
 * A draft whose answer was lost may have been sent in Revolut since, and is then no longer among the open ones. A like
 * payment from before it was recorded is another, unless this computer's clock is ahead: only a person can tell.
 */
export async function sentMeanwhile(api: RevolutApi, intent: Intent): Promise<Transaction | undefined> {
  const { mcId, draft, idempotencyKey, inDoubtSince } = intent;
  if (!inDoubtSince) return undefined;
  const { amount, currency, reference = null, beneficiaryIban = null } = draft;
  const hints = { amount, currency, reference, beneficiaryIban, idempotencyKey, createdAt: inDoubtSince };
  const paid = await findPayment(api, mcId, hints);
  if (!paid || momentOf(paid.createdAt) >= momentOf(inDoubtSince)) return paid;
  const day = shortDayText(paid.createdAt.slice(0, 10));
  throw new WebbankError(`Revolut shows a payment like this of ${day} — check there whether it is this one.`, 409);
}

function prepared({ id }: JsonRecord): PaymentSubmitResult {
  if (!id) throw new WebbankError('Revolut did not say whether it took the draft.', 502);
  const awaitingBank = { ref: text(id), state: 'CREATED', where: 'Revolut Business' };
  return { executed: false, bankTransferId: null, challenge: null, documentAttached: null, awaitingBank };
}

/** What became of the draft that an earlier attempt may have left in Revolut. */
export async function preparedBefore(api: RevolutApi, intent: Intent): Promise<PaymentSubmitResult | null> {
  const known = await openDraft(api, intent);
  if (known) return prepared(known);
  const paid = await sentMeanwhile(api, intent);
  if (!paid) return null;
  return paid.state === 'completed' ? sent(paid.id) : onItsWay(paid.id, paid.state, 'Revolut Business');
}

/**
 * A colleague who took the bank over a moment ago may have prepared the same meanwhile, and somebody could send both. So whoever
 * finds another draft withdraws their own. If both did, the payment is in doubt, and a retry prepares it anew. What fails here says
 * nothing of the payment.
 */
export async function prepareDraft(api: RevolutApi, intent: Intent, accountId: string): Promise<PaymentSubmitResult> {
  const own = await createDraft(api, intent, accountId);
  let standing = own;
  await attempt('[revolut] looking for a second draft', async () => {
    if ((await openDrafts(api, intent)).every(({ id }) => id === own.id)) return;
    await cancelWaitingPayment(api, intent.mcId, text(own.id));
    standing = {};
    standing = (await openDraft(api, intent)) ?? standing;
  });
  return prepared(standing);
}

/** A time without a zone is the database's, in UTC. */
export function momentOf(written: string): number {
  const iso = written.replace(' ', 'T');
  return Date.parse(/(Z|[+-]\d\d:?\d\d)$/.test(iso) ? iso : `${iso}Z`);
}

/** The leg that paid the sum under the payment's reference. */
function payingLegOf(transaction: Transaction, hints: WaitingPaymentHints): Leg | undefined {
  const reference = referenceOf(hints.reference, hints.idempotencyKey).trim();
  if (voidWordOf(transaction) || transaction.reference?.trim() !== reference) return undefined;
  return transaction.legs.find(
    ({ currency, amount }) =>
      currency === hints.currency && amount < 0 && roundMoney(-amount, currency) === roundMoney(hints.amount, currency),
  );
}

/** Only what is certain rules a transaction out: a payment that is overlooked would be paid again. */
async function isPaidToAnother(api: RevolutApi, mcId: number, leg: Leg, iban: string | null): Promise<boolean> {
  if (!iban || !leg.counterpartyId) return false;
  const counterparty = await found(api.get(mcId, `/counterparty/${encodeURIComponent(leg.counterpartyId)}`));
  const accounts = counterparty ? parseCounterparty(counterparty).accounts : [];
  const paid = accounts.find(({ id }) => id === leg.counterpartyAccountId)?.iban;
  return Boolean(paid) && compactIban(paid) !== compactIban(iban);
}

/** Revolut links a draft to no transaction, and two payees may be due the same sum under the same reference. */
async function findPayment(api: RevolutApi, mcId: number, hints: WaitingPaymentHints) {
  const from = new Date(momentOf(hints.createdAt) - CLOCK_MARGIN_MS).toISOString();
  const recent = await readTransactions(api, mcId, { from, count: SEARCH_PAGE });
  for (const transaction of recent) {
    const leg = payingLegOf(transaction, hints);
    if (!leg || isTransferOfAnother(transaction.id, hints.idempotencyKey)) continue;
    if (!(await isPaidToAnother(api, mcId, leg, hints.beneficiaryIban))) return transaction;
  }
  return undefined;
}

/** Null for what Revolut no longer has. */
async function found(reading: Promise<unknown>): Promise<JsonRecord | null> {
  try {
    return record(await reading);
  } catch (error) {
    if (error instanceof WebbankError && error.status === 404) return null;
    throw error;
  }
}

/** The draft's first payment; null when the draft is gone. */
async function readDraft(api: RevolutApi, mcId: number, ref: string): Promise<JsonRecord | null> {
  const draft = await found(api.get(mcId, draftPath(ref)));
  return draft && (listed(draft.payments, 'Revolut')[0] ?? {});
}

function fateOfGoneDraft(paid: Transaction | undefined): WaitingPaymentCheck {
  if (!paid) {
    // Whoever approves it there may have changed its sum or reference, by which its payment is found.
    const detail =
      'The draft is no longer in Revolut Business and no payment was found — it was removed or changed there. Look there before you pay it again.';
    return { state: 'cancelled', bankState: 'DELETED', transferId: null, detail };
  }
  const state = paid.state === 'completed' ? 'sent' : 'on_its_way';
  return { state, bankState: paid.state.toUpperCase(), transferId: paid.id, detail: null };
}

export async function checkWaitingPayment(
  api: RevolutApi,
  mcId: number,
  ref: string,
  hints: WaitingPaymentHints,
): Promise<WaitingPaymentCheck> {
  const payment = await readDraft(api, mcId, ref);
  if (!payment) return fateOfGoneDraft(await findPayment(api, mcId, hints));

  const bankState = text(payment.state).toUpperCase() || 'CREATED';
  const reason = trimmedOrNull(payment.reason);
  const check = (state: WaitingPaymentCheck['state'], detail: string | null, transferId: string | null = null) => ({
    state,
    bankState,
    transferId,
    detail,
  });
  switch (bankState) {
    case 'CREATED':
      return check('waiting', 'Waiting in Revolut Business — send it there (Transfers → Drafts).');
    case 'PENDING':
      return check('on_its_way', 'Sent in Revolut — with its approvers or on its way.');
    case 'COMPLETED':
      return check('sent', null, (await findPayment(api, mcId, hints))?.id);
    case 'CANCELLED':
    case 'DELETED':
      return check('cancelled', reason);
    default:
      return check('failed', reason ?? trimmedOrNull(payment.error_message));
  }
}

export async function cancelWaitingPayment(api: RevolutApi, mcId: number, ref: string): Promise<void> {
  await api.call(mcId, 'DELETE', draftPath(ref));
}
