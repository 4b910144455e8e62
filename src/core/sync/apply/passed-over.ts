/**
 * Entries whose bank was not this Mac's to write when they were read. Their facts are kept as their objects' state.
 *
 * A Mac learns that its bank was taken over only after it has read the log that far, and by then it has skipped what
 * the new holder wrote. A colleague's new bank has rows in the log before it has a place here.
 */

import { log } from '#core/base/log';
import { inTurns, type Steps } from '#core/base/steps';
import { readsBankHere } from '#core/ledger/wallets';
import type { LogEntry } from '#core/network/entry';
import { ctxOf } from '#core/sharing/context';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { bankAccountFor, NO_BANK, readsEntryBankHere } from '../appliers/bank';
import { dropWalletsGone } from '../appliers/bank/wallets';
import { notifyApplied } from '../pull/batch';
import { recordAppliedLater } from './outcomes';
import { BANK_WINS_SKIP, stateOf } from './result';
import { runApplier } from './write';

const ENTRIES_PER_STEP = 100;

/** The next of those that are still their object's newest entry. */
function passedOver(companyUid: string, afterSeq: number): LogEntry[] {
  return sql<LogEntry>(
    `SELECT 'qz:entity:' || company_uid AS entity, seq, entry.evt, entry.object, entry.type, op, entry.rev, actor,
            device, at, body_sha, state AS body, NULL AS blob, '' AS sig, NULL AS prev
     FROM sync_entries AS entry CROSS JOIN sync_objects AS kept USING (company_uid, object, seq)
     WHERE company_uid = ? AND seq > ? AND state NOTNULL
       AND ((applied = 'skipped' AND note LIKE ? || '%') OR (applied = 'applied' AND note = ?))
     ORDER BY seq LIMIT ${ENTRIES_PER_STEP}`,
  ).all(companyUid, afterSeq, BANK_WINS_SKIP, NO_BANK);
}

/** An entry that fails holds up no other, and is tried again when the bank is next given up or placed. */
function* takeInSteps(companyUid: string, mcId: number): Steps {
  const ctx = ctxOf(companyUid);
  for (let reached = 0; ; ) {
    const entries = passedOver(companyUid, reached);
    const due = entries.filter((entry) => {
      const state = stateOf(entry);
      return state !== null && bankAccountFor(ctx, state) === mcId && !readsEntryBankHere(ctx, state);
    });
    transaction(() => {
      for (const entry of due) {
        const { applied, note } = runApplier(ctx, entry, stateOf(entry));
        if (applied === 'applied') recordAppliedLater(companyUid, entry, note);
        else log.warn(`[sync] mc=${mcId}: entry ${entry.seq} was not taken — ${note}`);
      }
    });
    notifyApplied(companyUid, due);
    reached = entries.at(-1)?.seq ?? 0;
    if (entries.length < ENTRIES_PER_STEP) break;
    yield;
  }
  if (!readsBankHere(mcId)) withoutHooks(() => dropWalletsGone(ctx, mcId));
}

export async function takePassedOver(mcId: number): Promise<void> {
  const companyUid = companyUidOf(mcId);
  if (companyUid) await inTurns(takeInSteps(companyUid, mcId));
}
