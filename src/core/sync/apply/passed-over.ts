/**
 * A Mac learns that its bank was taken over only after it has read the log that far, and by then it has skipped what
 * the new holder wrote. Those facts are kept as their objects' state, and taken when the bank is given up.
 */

import { log } from '#core/base/log';
import type { LogEntry } from '#core/network/entry';
import { ctxOf } from '#core/sharing/context';
import { companyUidOf } from '#core/sharing/outbox';
import { sql, transaction } from '#core/store/db';
import { bankAccountFor, readsEntryBankHere } from '../appliers/bank';
import { notifyApplied } from '../pull/batch';
import { runApplier } from '.';
import { recordAppliedLater } from './outcomes';
import { BANK_WINS_SKIP, stateOf } from './result';

/** Only those that are still their object's newest entry. */
function passedOver(companyUid: string): LogEntry[] {
  return sql<LogEntry>(
    `SELECT 'qz:entity:' || company_uid AS entity, seq, entry.evt, entry.object, entry.type, op, entry.rev, actor,
            device, at, body_sha, state AS body, NULL AS blob, '' AS sig, NULL AS prev
     FROM sync_objects JOIN sync_entries AS entry USING (company_uid, seq)
     WHERE company_uid = ? AND state NOTNULL AND applied = 'skipped' AND note LIKE ? || '%' ORDER BY seq`,
  ).all(companyUid, BANK_WINS_SKIP);
}

/** An entry that fails holds up no other, and is tried again when the bank is next given up. */
export function takePassedOver(mcId: number): void {
  const companyUid = companyUidOf(mcId);
  if (!companyUid) return;
  const ctx = ctxOf(companyUid);
  const due = passedOver(companyUid).filter((entry) => {
    const state = stateOf(entry);
    return state !== null && bankAccountFor(ctx, state) === mcId && !readsEntryBankHere(ctx, state);
  });
  transaction(() => {
    for (const entry of due) {
      const { applied, note } = runApplier(ctx, entry, stateOf(entry));
      if (applied === 'applied') recordAppliedLater(companyUid, entry, note);
      else log.warn(`[sync] mc=${mcId}: entry ${entry.seq} of the new holder was not taken — ${note}`);
    }
  });
  notifyApplied(companyUid, due);
}
