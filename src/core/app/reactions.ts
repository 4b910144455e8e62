import { schedulePublishDebounced } from '#core/archive/owner-view/publish';
import { attempt, background, defer } from '#core/base/background';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { categorizeStored } from '#core/ledger/categorize';
import { afterBankRead } from '#core/ledger/repairs/reread';
import { settleFromLedger } from '#core/payments/settle';
import { vatPassAfterSync } from '#core/vat/passes';

/** The work that follows a history sync of any kind of bank. None of it delays the caller. */
export function afterHistorySync(mcId: number): void {
  afterBankRead(mcId);
  background('[payments] settling from the ledger', () => settleFromLedger(mcId));
  defer('[bank] follow-up of the sync', async () => {
    await attempt('[categorize] pass', () => categorizeStored(mcId));
    schedulePublishDebounced(mcId);
    scheduleComplianceRecompute(mcId);
  });
  defer('[vat] pass after the sync', () => vatPassAfterSync(mcId));
}
