/** The parts that one pull has fetched. Each is fetched once, however often it is read. */
import { sha256Hex } from '#core/base/hash';
import type { ManifestPart } from '#core/network/vault/manifest';
import { isTransient } from '#core/network/vault/state';
import type { VaultTransport } from '#core/network/vault/transport';
import { unique } from '#shared/collections';
import type { PartReader } from '../banks';
import { fetchBatch } from '../batch-fetch';
import { openPart } from '../gate';

export interface PartStore {
  read: PartReader;
  /**
   * Asks for the parts in one request. Requests are paced over the whole app, so one for each part would keep a
   * company with several banks waiting for minutes. What does not come this way is left to `read`.
   */
  fetchAhead(parts: readonly ManifestPart[]): Promise<void>;
}

export function partStore(transport: VaultTransport): PartStore {
  const fetched = new Map<string, Buffer>();
  return {
    async read({ name, sha256 }) {
      const bytes = fetched.get(sha256) ?? (await transport.get(sha256));
      if (sha256Hex(bytes) !== sha256) throw new Error(`vault part ${name}: bytes do not match`);
      fetched.set(sha256, bytes);
      return openPart(name, bytes);
    },

    async fetchAhead(parts) {
      const lacking = unique(parts.map(({ sha256 }) => sha256)).filter((sha256) => !fetched.has(sha256));
      if (lacking.length < 2) return;
      try {
        const batch = await fetchBatch(transport, lacking);
        for (const [sha256, bytes] of batch?.got ?? []) fetched.set(sha256, bytes);
      } catch (error) {
        // A service that refuses the batch may still hand the parts over one by one.
        if (isTransient(error)) throw error;
      }
    },
  };
}
