/** The document store's repairs at launch. */
import { log } from '#core/base/log';
import { list } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { demoteDuplicateBankPrimaries, restoreUnlinkedTwins } from './bank-attachments/roles';
import { consolidateNow } from './consolidate';
import { repairMissingAliases } from './links';

/**
 * Each client's demotions come before its re-links, the same order that `runPasses` keeps in the
 * tests of decisions. A count of zero leaves no log line.
 */
export function putBankCopiesSecond(): void {
  for (const { id } of list()) {
    const demoted = demoteDuplicateBankPrimaries(id);
    if (demoted > 0) log.info(`[bankReceipts] mc=${id}: ${demoted} bank copy/copies demoted to payment proof`);
    const restored = restoreUnlinkedTwins(id);
    if (restored > 0)
      log.info(`[bankReceipts] mc=${id}: ${restored} operator document(s) re-linked next to the bank copy`);
  }
}

export function remarkRestoredDocuments(): void {
  const repaired = repairMissingAliases();
  if (repaired > 0) log.info(`[documentLinks] ${repaired} restored document(s) re-marked as linked`);
}

/**
 * A failed fold ends as a warning here, so a launch that awaits this function goes on.
 */
export async function foldAtLaunch(): Promise<void> {
  try {
    // Without the `await`, a rejected promise would get past the `catch`.
    await consolidateNow();
  } catch (error) {
    log.warn(`[documents] fold at start failed — ${errorText(error, 200)}`);
  }
}
