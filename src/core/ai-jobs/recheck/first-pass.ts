/** Tells the person what the first processing of a newly synced bank takes on, and what it will cost. */
import { log } from '#core/base/log';
import { pendingMerchantCount } from '#core/ledger/categorize';
import { pendingEnrichCount } from '#core/ledger/counterparties/enrich';
import { errorText } from '#shared/errors';
import { round2 } from '#shared/money';
import { pluralWord } from '#shared/text';
import { dollars, formatNumber } from '#shared/written-money';
import { setPlanNote } from '../background-reader';
import { rereadStatus } from '../reread/run';
import { perItemUsd } from './estimate';

/**
 * The counts are of items still to be processed, and `usd` is the estimate for all three together.
 */
interface FirstPass {
  documents: number;
  merchants: number;
  profiles: number;
  usd: number;
}

/**
 * Gives a list of one or none, so that a count of zero leaves neither a word nor a stray comma
 * when the parts are joined.
 */
function counted(count: number, one: string, many?: string): string[] {
  return count > 0 ? [`${formatNumber(count, 0)} ${pluralWord(count, one, many)}`] : [];
}

/** Null when there is nothing to process. */
export function firstPassWords({ documents, merchants, profiles, usd }: FirstPass): string | null {
  // With 12 documents, no merchants and 1 profile the sentence names "12 documents, 1
  // counterparty".
  const parts = [
    ...counted(documents, 'document'),
    ...counted(merchants, 'merchant'),
    ...counted(profiles, 'counterparty', 'counterparties'),
  ];
  if (parts.length === 0) return null;
  return `Processing ${parts.join(', ')} for the first time — about ${dollars(usd)}. After this only new items are processed.`;
}

function firstPassPlan(mcId: number): FirstPass {
  const documents = rereadStatus(mcId).remaining;
  const merchants = pendingMerchantCount(mcId);
  const profiles = pendingEnrichCount(mcId);
  // Rounded once, after the sum. A single merchant costs a small fraction of a cent and would
  // vanish if each price were rounded first.
  const usd = round2(
    documents * perItemUsd('read.doc', mcId) +
      merchants * perItemUsd('cat.merchant', mcId) +
      profiles * perItemUsd('intel.counterparty', mcId),
  );
  return { documents, merchants, profiles, usd };
}

/** Never throws: the pass goes ahead unannounced. */
export function announceFirstPass(mcId: number): void {
  try {
    const words = firstPassWords(firstPassPlan(mcId));
    // With nothing to process, a plan note set earlier is left as it is.
    if (!words) return;
    log.info(`[ai] mc=${mcId}: ${words}`);
    // Also sends the reader's state, so the words appear without waiting for the next tick.
    setPlanNote(words);
  } catch (error) {
    log.debug(`[ai] mc=${mcId}: first pass not announced — ${errorText(error, 160)}`);
  }
}
