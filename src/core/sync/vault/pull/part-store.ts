/**
 * The parts that a company's pull has fetched. Each is fetched once, however often it is read, and also when the line breaks and
 * the next pull goes on: a first history can take longer than a yacht's line ever holds.
 */
import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import type { ManifestContents, ManifestPart } from '#core/network/vault/manifest';
import { isTransient } from '#core/network/vault/state';
import type { VaultTransport } from '#core/network/vault/transport';
import { getOrCreate, unique } from '#shared/collections';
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

const kept = perRun(() => new Map<string, Map<string, Buffer>>());

/** They are merged. */
export function forgetParts(uid: string): void {
  kept().delete(uid);
}

export function partStore(uid: string, transport: VaultTransport, { parts }: ManifestContents): PartStore {
  const fetched = getOrCreate(kept(), uid, () => new Map());
  const wanted = new Set(parts.map(({ sha256 }) => sha256));
  for (const sha256 of fetched.keys()) if (!wanted.has(sha256)) fetched.delete(sha256);
  return {
    async read({ name, sha256 }) {
      const bytes = fetched.get(sha256) ?? (await transport.get(sha256));
      if (sha256Hex(bytes) !== sha256) throw new Error(`vault part ${name}: bytes do not match`);
      fetched.set(sha256, bytes);
      return openPart(name, bytes);
    },

    async fetchAhead(parts) {
      let lacking = unique(parts.map(({ sha256 }) => sha256)).filter((sha256) => !fetched.has(sha256));
      try {
        while (lacking.length > 1) {
          const batch = await fetchBatch(transport, lacking);
          if (!batch || batch.got.size === 0) return;
          for (const [sha256, bytes] of batch.got) fetched.set(sha256, bytes);
          lacking = lacking.filter((sha256) => !fetched.has(sha256));
        }
      } catch (error) {
        // A service that refuses the batch may still hand the parts over one by one.
        if (isTransient(error)) throw error;
      }
    },
  };
}
