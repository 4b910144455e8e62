/** After a vault push, publishes the documents whose files the version holds. */

import { emit } from '#bridge/events';
import { log } from '#core/base/log';
import type { ManifestContents } from '#core/network/vault/manifest';
import type { VaultContext } from '#core/network/vault/state';
import type { HostFile, VaultTransport } from '#core/network/vault/transport';
import { queueDoc } from '#core/sharing/outbox/hooks/documents';
import { hashFile } from '#core/store/file-hash';
import { chunk } from '#shared/collections';
import { hostCompanyDocuments } from './company-papers';
import { markHostFailed } from './marks';
import { askToHost, hostFailureWords, takeStatus, unpublishedDocuments } from './requests';
import { NOT_ON_THIS_MAC } from './words';

const HOSTABLE_AREAS = ['documents', 'payroll', 'payments'];
/**
 * More than are sent, since documents whose file is not in the version are passed over without
 * using up a place among those sent.
 */
const LOOKED_AT_PER_PUSH = 1000;
const SENT_PER_PUSH = 200;
/**
 * A full push of 200 thus takes four requests.
 */
const PER_REQUEST = 50;

type Chosen = HostFile & { id: number };

/** A document whose file the version lacks is left for a later one. */
function choose(ctx: VaultContext, inVault: ReadonlySet<string>): { chosen: Chosen[]; gone: number } {
  const chosen: Chosen[] = [];
  let gone = 0;
  for (const document of unpublishedDocuments(ctx.mcIds, LOOKED_AT_PER_PUSH)) {
    // The documents after this point are neither hashed nor marked.
    if (chosen.length >= SENT_PER_PUSH) break;
    const hash = hashFile(document.path);
    if (!hash) {
      // Only a file that cannot be hashed here is marked as failed; one that the version merely
      // lacks keeps its state.
      markHostFailed(document.id, NOT_ON_THIS_MAC);
      gone += 1;
    } else if (inVault.has(hash.sha256)) {
      chosen.push({ ...document, sha256: hash.sha256 });
    }
  }
  return { chosen, gone };
}

/**
 * Asks batch by batch, and stops at the first that throws. Of 120 documents, in batches of 50, 50
 * and 20, a failed second request marks its own 50 and leaves the last 20 untouched and uncounted.
 */
async function send(ctx: VaultContext, transport: VaultTransport, chosen: Chosen[]) {
  const counts = { hosted: 0, failed: 0 };
  for (const batch of chunk(chosen, PER_REQUEST)) {
    try {
      const statuses = await askToHost(transport, batch);
      for (const { id, sha256, capability_id } of batch) {
        // Null from `takeStatus` means hosted. A document that the answer leaves out is passed on
        // as undefined.
        const isHosted = takeStatus(id, sha256, statuses.get(capability_id)) === null;
        counts[isHosted ? 'hosted' : 'failed'] += 1;
        // Colleagues hear of it by the log alone, whose own way of sending the file may be refused for long.
        if (isHosted) queueDoc(id);
      }
    } catch (error) {
      const words = hostFailureWords(error);
      for (const { id } of batch) markHostFailed(id, words);
      counts.failed += batch.length;
      log.warn(`[vault] ${ctx.uid}: publishing ${batch.length} document(s) failed — ${words}`);
      break;
    }
  }
  return counts;
}

/** Runs inside the push's turn. Answers how many documents and company papers became served. */
export async function hostPending(
  ctx: VaultContext,
  transport: VaultTransport,
  manifest: ManifestContents,
): Promise<number> {
  const inVault = new Set(
    manifest.files.filter(({ area }) => HOSTABLE_AREAS.includes(area)).map((file) => file.sha256),
  );
  // Returns before anything is looked at, so no missing file is marked and the company papers are
  // not tried either.
  if (inVault.size === 0) return 0;
  const { chosen, gone } = choose(ctx, inVault);
  const { hosted: documents, failed } = await send(ctx, transport, chosen);
  // Tried even when a batch of documents has failed.
  const hosted = documents + (await hostCompanyDocuments(ctx, transport, inVault));
  // Failures count here too, since they have changed what the windows show; the number returned
  // holds only what was hosted.
  if (hosted + failed + gone > 0) {
    emit('docHostChanged');
    const refused = failed > 0 ? ` · ${failed} refused` : '';
    const absent = gone > 0 ? ` · ${gone} not on this Mac` : '';
    log.info(`[vault] ${ctx.uid}: ${hosted} document(s) published for their QR codes${refused}${absent}`);
  }
  return hosted;
}
