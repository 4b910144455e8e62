/** Envelopes under locators. Anyone may read; a locator is written only by the key that holds it. */
import { ENCRYPTED_STORE_URL } from '#shared/addresses';
import { LABELS } from '#shared/labels';
import { parseJson, record } from '#shared/values';
import { hashHex } from './crypto';
import { nextHolder } from './keys/company-keys';
import type { Network } from './network';

const PATH = `${new URL(ENCRYPTED_STORE_URL).pathname}/enc.php`;

/** The JSON text of each envelope and the public key that holds it, by locator. */
export type StoredBlobs = Map<string, { body: string; holder: string }>;

export function encryptedStoreRoutes(network: Network) {
  const blobs = network.keep('network.encrypted-store', (): StoredBlobs => new Map());

  network.routes.get(PATH, (c) => {
    const blob = blobs.get(c.req.query('id') ?? '');
    return blob ? c.body(blob.body, 200, { 'content-type': 'application/json' }) : c.json({ error: 'not found' }, 404);
  });

  network.routes.post(PATH, async (c) => {
    const locator = c.req.query('id') ?? '';
    const body = await c.req.text();
    const isEnvelope = typeof record(parseJson(body)).ct === 'string';
    if (!/^[0-9a-f]{64}$/.test(locator) || !isEnvelope) return c.json({ error: 'not an envelope at a locator' }, 400);
    const proof = [LABELS.writeProof, locator, hashHex(body)].join('|');
    const holder = nextHolder(blobs.get(locator)?.holder, proof, c.req.raw.headers);
    if (!holder) return c.json({ error: 'not signed by the key that holds this locator' }, 401);
    blobs.set(locator, { body, holder });
    return c.json({ ok: true });
  });

  return { blobs };
}
