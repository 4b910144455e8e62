/** Records, and the payments, receipts and links that are stored as records and then handed to their owners. */

import { signals } from '#core/base/signals';
import { cashEntryArrived } from '#core/cash/book/background';
import type { LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import { bringBack } from '#core/payments/bring-back';
import { movePayment, takeTerms } from '#core/payments/from-log';
import { paymentRowOfKey } from '#core/payments/intents';
import { mayHavePaid } from '#core/payments/payers';
import type { CompanyContext } from '#core/sharing/context';
import { priorState, recordIdOf } from '#core/sharing/objects';
import { identityIfReadable } from '#core/sharing/outbox/signing';
import { collapseSingletons } from '#core/sharing/records/local/repairs';
import { type RecordRow, storedRecord, writeRecord } from '#core/sharing/records/local/rows';
import { databaseNow } from '#core/store/db';
import { type JsonRecord, parseJson, record, recordOrNull, text } from '#shared/values';
import { type Applier, type EntryState, KEPT } from '../../apply/result';
import { fileServerReceipt } from '../../consumers/filed-receipts';
import { filedDocSha, isReceiptLink, serverFilesReceipts } from '../../consumers/filed-receipts/bodies';
import { applyReceiptLink, receiptLinkGone } from '../../consumers/filed-receipts/links';
import { bankAccountFor } from '../bank';
import { judgeSoon } from '../documents/readings';
import { authorName } from '../signer';

/** A company has one of each. Until somebody confirms its VAT profile, what it may deduct follows from them. */
export const SINGLETON_KINDS = new Set(['account_profile', 'vessel_particulars']);

/** Ids are chosen by their writers, so one company's log can name a row of another. */
export const OTHER_COMPANY = `${KEPT}that id belongs to another company here`;

export function isOtherCompanys(ctx: CompanyContext, stored: Pick<RecordRow, 'managed_client_id'> | null): boolean {
  return stored !== null && !ctx.mcIds.includes(stored.managed_client_id);
}

export function recordBody(recordId: string): JsonRecord | null {
  return recordOrNull(parseJson(storedRecord(recordId)?.body));
}

/** A record travels in an envelope. A state without one is the content itself. */
export function contentOf(state: EntryState): JsonRecord {
  return recordOrNull(state?.body) ?? state ?? {};
}

function upsertRecord(
  ctx: CompanyContext & { primaryId: number },
  entry: LogEntry,
  kind: string,
  state: EntryState,
  stored: RecordRow | null,
): void {
  const deleted = entry.op === 'delete';
  // What this Mac has shared itself has no record yet.
  const before = stored?.body ?? JSON.stringify(contentOf(priorState(ctx.companyUid, entry.object)));
  writeRecord({
    managed_client_id: ctx.primaryId,
    author_kind: 'network',
    device_label: null,
    client_created_at: text(state?.client_created_at) || entry.at,
    offline: 0,
    ...stored,
    record_id: recordIdOf(entry.object),
    kind,
    parent_id: text(state?.parent_id) || (stored?.parent_id ?? null),
    body: deleted ? before : JSON.stringify(state?.body ?? state ?? {}),
    rev: entry.rev,
    author_label: (state && authorName(ctx, entry, state.author_label)) ?? stored?.author_label ?? null,
    client_updated_at: text(state?.client_updated_at) || entry.at,
    received_at: entry.at,
    // One that this Mac has joined with a change of its own is still to be sent.
    synced_rev: entry.seq === null ? entry.rev - 1 : entry.rev,
    synced_at: databaseNow(),
    deleted_at: deleted ? entry.at : null,
  });
}

/** Older apps shared memberships as relations. */
function isMembership(entry: LogEntry, state: EntryState, stored: RecordRow | null): boolean {
  const deletedKind = entry.op === 'delete' ? record(parseJson(stored?.body)).kind : null;
  return [contentOf(state).kind, state?.kind, stored?.kind, deletedKind].includes('membership');
}

/** Writes the entry's record and then lets `next`, when given, act on it and answer the note. */
function applyRecord(
  ctx: CompanyContext,
  entry: LogEntry,
  state: EntryState,
  kind: string,
  next?: (before: RecordRow | null) => string | null,
): string | null {
  const { primaryId } = ctx;
  if (primaryId === null) return null;
  const stored = storedRecord(recordIdOf(entry.object));
  if (isOtherCompanys(ctx, stored)) return OTHER_COMPANY;
  const storedKind = kind === 'relation' && isMembership(entry, state, stored) ? 'membership' : kind;
  upsertRecord({ ...ctx, primaryId }, entry, storedKind, state, stored);
  if (SINGLETON_KINDS.has(kind)) {
    collapseSingletons(primaryId);
    judgeSoon(primaryId);
  }
  return next?.(stored) ?? null;
}

export function recordApplier(kind: string): Applier {
  return (ctx, entry, state) => applyRecord(ctx, entry, state, kind);
}

/** Of its own entries, this Mac applies only those that its tables lack. */
function bringBackOwn(ctx: CompanyContext, { device }: LogEntry, state: EntryState): void {
  const mcId = bankAccountFor(ctx, state);
  if (state && mcId !== null && device === identityIfReadable()?.device) bringBack(mcId, state);
}

/** The log has a copy of the row, and the vault the row itself. */
export function payrollApplier(kind: string): Applier {
  return (ctx, entry, state) =>
    applyRecord(ctx, entry, state, kind, () => {
      if (ctx.primaryId !== null) signals().rowAwaited(ctx.primaryId);
      return null;
    });
}

export function applyPayment(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  const before = priorState(ctx.companyUid, entry.object);
  return applyRecord(ctx, entry, state, 'payment', () => {
    bringBackOwn(ctx, entry, state);
    if (state && mayHavePaid(ctx, entry)) takeTerms(state, before, ctx.mcIds);
    movePayment(state, ctx.mcIds);
    if (state && ctx.primaryId !== null && !paymentRowOfKey(text(state.idempotency_key))) {
      signals().rowAwaited(ctx.primaryId);
    }
    return null;
  });
}

/** Anyone may send a receipt, but only the service says which document is its paper, and so how that one reads. */
function asFiled(entry: LogEntry, state: EntryState): EntryState {
  const stored = storedRecord(recordIdOf(entry.object));
  const isKnown = stored?.kind === 'expense' && state?.doc === record(parseJson(stored.body)).doc;
  if (!state || isKnown || mayBeService(entry)) return state;
  const { doc: _named, ...receipt } = state;
  return receipt;
}

export function applyExpense(ctx: CompanyContext, entry: LogEntry, given: EntryState): string | null {
  const state = asFiled(entry, given);
  return applyRecord(ctx, entry, state, 'expense', () => {
    const sha = entry.op === 'upsert' && serverFilesReceipts() ? filedDocSha(state) : null;
    return sha && fileServerReceipt(ctx, entry, sha) === 'waiting' ? 'filed — its document is not here yet' : null;
  });
}

export function applyLink(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  return applyRecord(ctx, entry, state, 'link', (before) => {
    if (!serverFilesReceipts()) return null;
    if (entry.op === 'delete') return receiptLinkGone(ctx, record(parseJson(before?.body)));
    return state && isReceiptLink(state) ? applyReceiptLink(ctx, state) : null;
  });
}

export function applyCashEntry(ctx: CompanyContext, entry: LogEntry): string {
  cashEntryArrived(ctx.companyUid, entry.type);
  return `${KEPT}the cash book reads the network service`;
}
