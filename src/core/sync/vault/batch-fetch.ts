/** Many blobs in one request, where the service can do that. */
import { perRun } from '#core/base/lifecycle';
import { isNotFound } from '#core/network/vault/errors';
import type { FetchedBlobs, VaultTransport } from '#core/network/vault/transport';

export const BLOBS_PER_FETCH = 40;

const service = perRun(() => ({ batchUsable: true }));

/** Null when the service has no such route, which is then not tried again in this run. */
export async function fetchBatch(transport: VaultTransport, shas: readonly string[]): Promise<FetchedBlobs | null> {
  if (!service().batchUsable) return null;
  try {
    return await transport.getMany(shas);
  } catch (error) {
    if (!isNotFound(error)) throw error;
    service().batchUsable = false;
    return null;
  }
}
