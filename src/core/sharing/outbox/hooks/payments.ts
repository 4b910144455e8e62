/** Outgoing payments to and from the log. In both directions a payment never moves backwards. */
import { isDeepStrictEqual } from 'node:util';
import { log } from '#core/base/log';
import { recordIdFor, stableRecordKey } from '#core/network/keys';
import { syncLogEnabled } from '#core/network/registry';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { hasComeBack } from '#shared/bank-records';
import { maxBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import {
  type AppPayStatus,
  appStatusOfBody,
  isLivePayState,
  type MachineStep,
  machineStateOfBody,
  machineStep,
  PAY_STATES,
  type PayState,
  payEntryState,
  payStateRank,
  rowPayState,
  storedPayState,
} from '#shared/payment-states';
import { isOneOf, type JsonRecord, parseJson, record, text, textOrNull } from '#shared/values';
import { loggedObject, priorState } from '../../objects';
import { payQzid } from '../../program-ids';
import { PAY_OMIT, sharedColumns } from '../../records/columns';
import { recordState } from '../../records/state';
import { queueEntry } from '../index';
import { sharingCompany } from './index';

const OWN_ENTRIES_CONSIDERED = 20;
const STARTED_ELSEWHERE = 'Another device has begun to send it.';

/** What a payment is, and whether the owner was asked, is settled when it begins. Later entries tell how it fares. */
export const PAYMENT_TERMS = [
  'idempotency_key',
  'payment_type',
  'from_account',
  'amount',
  'currency',
  'reference',
  'beneficiary_name',
  'beneficiary_iban',
  'beneficiary_bic',
  'beneficiary_bank',
  'to_account',
  'to_card_id',
  'sell_currency',
  'buy_currency',
  'schedule_frequency',
  'schedule_start',
  'schedule_end',
  'approval_request',
  'created_at',
] as const;

const REQUEST = 'approval_request';
export const TERM_COLUMNS = PAYMENT_TERMS.map((name) => (name === REQUEST ? 'approval_request_json' : name));

interface PaymentKey {
  id: number;
  managed_client_id: number;
  idempotency_key: string | null;
}

export type OrderMove =
  { moved: false; from?: string; to?: AppPayStatus; why?: string } | { moved: true; from: string; to: AppPayStatus };

/**
 * A row from the vault names its own record, and could name that of another payment. So the record counts that the log
 * tells of this one.
 */
export function paymentRecordIdOf({ id, managed_client_id: mcId, idempotency_key }: PaymentKey): string | null {
  const staged = recordState(mcId, 'payment', String(id))?.record_id;
  const companyUid = managed.companyUidOf(mcId);
  if (!companyUid) return staged ?? null;
  const localKey = stableRecordKey('outgoing_payments', { idempotency_key }, String(id));
  const derived = recordIdFor(companyUid, 'payment', localKey);
  const keyOf = (recordId: string) => priorState(companyUid, payQzid(recordId))?.idempotency_key;
  if (!staged || staged === derived || keyOf(staged) === idempotency_key) return staged ?? derived;
  return keyOf(staged) === undefined && keyOf(derived) !== idempotency_key ? staged : derived;
}

/** Whether the log tells of the payment in another object. Its key is known to everybody who sees the payment. */
export function isToldElsewhere(companyUid: string, mcIds: readonly number[], object: string, key: string): boolean {
  const find = sql<PaymentKey>(
    'SELECT id, managed_client_id, idempotency_key FROM outgoing_payments WHERE idempotency_key = ?',
  );
  const row = find.get(key);
  const managed_client_id = row?.managed_client_id ?? mcIds[0];
  if (managed_client_id === undefined || !mcIds.includes(managed_client_id)) return false;
  const recordId = paymentRecordIdOf(row ?? { id: 0, managed_client_id, idempotency_key: key });
  const told = recordId && payQzid(recordId);
  return told !== null && told !== object && priorState(companyUid, told) !== null;
}

/** The payment as the log has told it, which is how it was begun and how it fares. */
export function loggedPayment(row: PaymentKey): JsonRecord | null {
  const companyUid = managed.companyUidOf(row.managed_client_id);
  const recordId = paymentRecordIdOf(row);
  return companyUid && recordId ? priorState(companyUid, payQzid(recordId)) : null;
}

/** A payment's row on the terms that the log tells. A request that is the same keeps its text. */
export function withToldTerms<Row extends { approval_request_json?: unknown }>(row: Row, told: JsonRecord): Row {
  const { [REQUEST]: request = null } = told;
  const isSameRequest = isDeepStrictEqual(request, parseJson(textOrNull(row.approval_request_json)));
  const terms = Object.entries(told).filter(([name]) => name in row && isOneOf(name, PAYMENT_TERMS));
  return {
    ...row,
    ...Object.fromEntries(terms),
    ...(!isSameRequest && { approval_request_json: request && JSON.stringify(request) }),
  };
}

/** Whether this Mac has told the log of the payment, or is about to. Without the log, nobody tells it of any. */
export function isSharedFromHere(row: PaymentKey): boolean {
  const companyUid = syncLogEnabled() ? managed.companyUidOf(row.managed_client_id) : null;
  const recordId = companyUid && paymentRecordIdOf(row);
  if (!companyUid || !recordId) return true;
  const find = sql(
    'SELECT 1 FROM entries_outbox INDEXED BY idx_entries_outbox_object WHERE company_uid = ? AND object = ?',
  );
  return find.get(companyUid, payQzid(recordId)) !== undefined;
}

/** Whether the log was read up to where it tells that somebody began the payment. */
export function isHeard(row: PaymentKey): boolean {
  const told = loggedPayment(row);
  return told !== null && rowPayState(appStatusOfBody(told)) !== 'draft';
}

/** The states that the log holds for a payment, or may hold by now. */
function carriedStates(companyUid: string, object: string): { rev: number; state: PayState }[] {
  const logged = loggedObject(companyUid, object);
  const own = sql<{ rev: number; state: string | null }>(
    `SELECT rev, body AS state FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND (status IN ('sent', 'duplicate') OR (status = 'queued' AND evt IS NOT NULL))
     ORDER BY rev DESC LIMIT ?`,
  ).all(companyUid, object, OWN_ENTRIES_CONSIDERED);
  return (logged ? [logged, ...own] : own).flatMap(({ rev, state: body }) => {
    const state = storedPayState(body);
    return state ? [{ rev, state }] : [];
  });
}

/** The end that the log carried last, or else the furthest state that it ever carried. */
export function loggedPayState(companyUid: string, object: string): PayState | null {
  try {
    const carried = carriedStates(companyUid, object);
    const newest = maxBy(carried, ({ rev }) => rev);
    if (newest && !isLivePayState(newest.state)) return newest.state;
    return maxBy(carried.map(({ state }) => state).filter(isLivePayState), payStateRank) ?? null;
  } catch (error) {
    log.warn(`[sync] ${object.slice(0, 24)}…: logged state not read — ${errorText(error, 120)}`);
    return null;
  }
}

/** The log tells once how a payment ended, and when. What the bank did all the same, each device sees in its ledger. */
function hasEnded(companyUid: string, object: string): boolean {
  const logged = storedPayState(loggedObject(companyUid, object)?.state);
  return logged !== null && !isLivePayState(logged);
}

export function queuePayment(paymentId: number): number | null {
  const find = sql<JsonRecord & PaymentKey & { status: string | null }>('SELECT * FROM outgoing_payments WHERE id = ?');
  const row = find.get(paymentId);
  if (!row) return null;
  const mcId = row.managed_client_id;
  const companyUid = sharingCompany(mcId);
  const recordId = companyUid && paymentRecordIdOf(row);
  if (!companyUid || !recordId) return null;

  const object = payQzid(recordId);
  if (hasEnded(companyUid, object)) return null;
  const { state, app_status } = payEntryState(row, loggedPayState(companyUid, object));
  const body = {
    record_id: recordId,
    ...(state && { state }),
    app_status,
    connection_uid: managed.get(mcId)?.connection_uid ?? null,
    ...sharedColumns(row, PAY_OMIT),
  };
  return queueEntry({ mcId, object, type: 'pay', state: body });
}

/**
 * The log lets a cancellation follow "sent" and nothing follow a cancellation. But whoever cancels may not have heard
 * that the bank has paid, and a paid payment that shows as cancelled is paid again. So on a row, "sent" wins.
 */
function rowStep(from: PayState | null, to: PayState | null): MachineStep {
  // The log holds one end alone. This Mac may have seen another, which was refused.
  if (from && to && !isLivePayState(from) && !isLivePayState(to)) return machineStep(PAY_STATES, null, to);
  if (from === 'sent' && to === 'cancelled') return { ok: false, why: 'a sent order cannot become cancelled' };
  const isPaidAfterAll = from === 'cancelled' && (to === 'sent' || to === 'posted');
  return machineStep(PAY_STATES, isPaidAfterAll ? null : from, to);
}

/** What the row says of itself after the move. A note of doubt ends with the doubt. */
function errorAfter(row: { status: string; error: string | null }, to: AppPayStatus, given: unknown): string | null {
  if (to === 'executed' || to === 'posted') return null;
  if (to === 'failed' || to === 'cancelled') return textOrNull(given) ?? row.error;
  // An asked payment becomes pending only on its way to the bank.
  return row.status === 'awaiting_owner' && to === 'pending' ? STARTED_ELSEWHERE : row.error;
}

/** Moves this Mac's row of a payment to where a received `pay` entry says it stands, if it may move there. */
export function moveOrderRow(body: unknown, onlyMcIds?: readonly number[]): OrderMove {
  const { idempotency_key: key, bank_transfer_id, bank_ref, bank_state, executed_at, error } = record(body);
  const to = appStatusOfBody(body);
  if (typeof key !== 'string' || !key || !to) return { moved: false };
  const find = sql<{ id: number; mcId: number; status: string; error: string | null; bankState: string | null }>(
    `SELECT id, managed_client_id AS mcId, status, error, bank_state AS bankState
     FROM outgoing_payments WHERE idempotency_key = ?`,
  );
  const row = find.get(key);
  if (!row || row.status === to || onlyMcIds?.includes(row.mcId) === false) return { moved: false };
  if (row.status === 'failed' && hasComeBack(row.bankState)) return { moved: false, why: 'its bank gave it back' };

  const from = row.status;
  const step = rowStep(rowPayState(from), machineStateOfBody(body));
  if (!step.ok) return { moved: false, from, to, why: step.why };
  // A sender that lags raises `state` to the log's and keeps its own `app_status`, which is what the row would take.
  const taken = rowStep(rowPayState(from), rowPayState(to));
  if (!taken.ok) return { moved: false, from, to, why: taken.why };

  sql(
    `UPDATE outgoing_payments
     SET status = @to, bank_transfer_id = coalesce(nullif(bank_transfer_id, ''), @transferId),
         bank_ref = coalesce(bank_ref, @bankRef), bank_state = coalesce(@bankState, bank_state),
         executed_at = coalesce(nullif(executed_at, ''), @executedAt), error = @error
     WHERE id = @id`,
  ).run({
    id: row.id,
    to,
    transferId: text(bank_transfer_id) || null,
    // Without it, cancelling here would leave the payment waiting at the bank.
    bankRef: text(bank_ref) || null,
    bankState: text(bank_state) || null,
    executedAt: to === 'executed' || to === 'posted' ? text(executed_at) || null : null,
    error: errorAfter(row, to, error),
  });
  return { moved: true, from, to };
}

/**
 * For a row that reached this Mac after the log's entries about it, which had nothing to move. Left as it came, a
 * payment that was sent or cancelled elsewhere could be sent from here.
 */
export function catchUpWithLog(paymentId: number, move: (body: unknown, mcIds: readonly number[]) => unknown): void {
  const row = sql<PaymentKey>(
    `SELECT id, managed_client_id, idempotency_key FROM outgoing_payments
     WHERE id = ? AND status IN ('draft', 'awaiting_owner', 'pending', 'cancelled')`,
  ).get(paymentId);
  if (row) move(loggedPayment(row), [row.managed_client_id]);
}
