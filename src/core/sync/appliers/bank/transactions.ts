/** Transactions and their categories. A Mac that reads a bank itself takes only the categories. */

import {
  categoryOf,
  confirmTransaction,
  keyOf,
  markBankGone,
  storedRecordOf,
  upsertTransactions,
} from '#core/ledger/transactions';
import { readsBankHere } from '#core/ledger/wallets';
import { bodySha, type LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { loggedObject, priorState } from '#core/sharing/objects';
import { lastOwnBody, queuedRows } from '#core/sharing/outbox/rows';
import { categoryQzid } from '#core/sharing/program-ids';
import { localTransfer } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import type { BankTransaction } from '#shared/bank-records';
import { splitNetworkId } from '#shared/connection-uid';
import { isPresent, isRecord, type JsonRecord, text } from '#shared/values';
import { type EntryState, KEPT, stateOf } from '../../apply/result';
import { bankAccountFor, NO_BANK } from '.';
import { txnFromBridge } from './older-form';
import { carriedTransaction } from './shapes';

function networkIdOf(state: JsonRecord): string {
  return text(state.transfer_id) || text(state.external_ref);
}

/** The bank's record that the entry carries. One without an id is known by its key, which the transfer id holds. */
function carriedRow(state: JsonRecord): BankTransaction | null {
  const carried = state.data ?? state.row;
  if (!isRecord(carried)) return null;
  const row = carriedTransaction(carried);
  row.id ??= splitNetworkId(networkIdOf(state)).id || null;
  return row;
}

function setRowCategory(mcId: number, key: string, category: string | null, source: string | null): void {
  sql(
    `UPDATE bank_transactions SET category = ?, category_source = ?, updated_at = CURRENT_TIMESTAMP
     WHERE managed_client_id = ? AND transfer_id = ?`,
  ).run(category, source, mcId, key);
}

function setChosenCategory(mcId: number, key: string, choice: string): void {
  const stored = categoryOf(mcId, key);
  if (stored && (stored.category !== choice || stored.source !== 'manual')) setRowCategory(mcId, key, choice, 'manual');
}

/** Empty too while the kept choice is older than a change made here, which waits or has not been read back yet. */
function categoryChoice(companyUid: string, networkId: string): string {
  const object = categoryQzid(companyUid, networkId);
  const logged = loggedObject(companyUid, object);
  if (!logged?.state || bodySha(logged.state) !== logged.body_sha) return '';
  const isOutranked = queuedRows(companyUid, object).some(({ rev }) => rev > logged.rev);
  return isOutranked ? '' : text(stateOf({ body: logged.state })?.category);
}

/** A delete names no transaction. The choice that it ends does: the log's, or one made here that came too late. */
function endedChoice(companyUid: string, object: string): EntryState {
  return priorState(companyUid, object) ?? stateOf({ body: lastOwnBody(companyUid, object) });
}

/** A person's choice in the log comes first. The category that travels with the row never counts as a person's. */
function applyTxnCategory({ companyUid }: CompanyContext, mcId: number, key: string, state: JsonRecord): void {
  const choice = categoryChoice(companyUid, networkIdOf(state));
  if (choice) {
    setChosenCategory(mcId, key, choice);
    return;
  }
  const category = text(state.category);
  const stored = category ? categoryOf(mcId, key) : null;
  if (!stored || stored.source === 'manual' || stored.category === category) return;
  const source = text(state.category_source);
  setRowCategory(mcId, key, category, source && source !== 'manual' ? source : 'network');
}

/** Why the entry's row may not be stored; null when it may. */
function refusalOfRow(mcId: number, key: string, rebuilt: boolean): string | null {
  if (readsBankHere(mcId)) {
    return `${KEPT}this Mac reads that bank itself — never a row from the network added to its ledger`;
  }
  const stored = rebuilt ? storedRecordOf(mcId, key) : null;
  const isBanksOwn = stored && !stored.restoredFromColumns;
  return isBanksOwn ? 'the bank’s own row is kept — a row rebuilt from columns never replaces it' : null;
}

export function applyTxn(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  if (!state) return null;
  const mcId = bankAccountFor(ctx, state);
  if (mcId === null) return NO_BANK;
  if (entry.op === 'delete') {
    markBankGone(mcId, splitNetworkId(networkIdOf(state)).id, entry.at);
    return null;
  }
  const rebuilt = !isPresent(state.data ?? state.row);
  const row = rebuilt ? txnFromBridge(ctx.companyUid, state) : carriedRow(state);
  if (!row) return null;
  const key = keyOf(row);
  const refusal = refusalOfRow(mcId, key, rebuilt);
  if (refusal) confirmTransaction(mcId, key);
  else upsertTransactions(mcId, [row]);
  applyTxnCategory(ctx, mcId, key, state);
  return refusal;
}

export function applyTxnCategoryOnly(ctx: CompanyContext, state: JsonRecord): void {
  const mcId = bankAccountFor(ctx, state);
  const row = carriedRow(state);
  const key = row ? keyOf(row) : text(state.external_ref);
  if (mcId === null || !key) return;
  confirmTransaction(mcId, key);
  applyTxnCategory(ctx, mcId, key, state);
}

export function applyCategoryChoice(ctx: CompanyContext, entry: LogEntry, state: EntryState): null {
  const choice = entry.op === 'delete' ? endedChoice(ctx.companyUid, entry.object) : state;
  const networkId = text(choice?.transfer_id);
  if (ctx.primaryId === null || !networkId) return null;
  const { mcId, transferId } = localTransfer(ctx.primaryId, networkId);
  const category = text(choice?.category);
  if (entry.op === 'delete') {
    if (categoryOf(mcId, transferId)?.source === 'manual') setRowCategory(mcId, transferId, null, null);
  } else if (category) {
    setChosenCategory(mcId, transferId, category);
  }
  return null;
}
