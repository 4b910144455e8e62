/** Serves published documents to whoever holds their link, and takes the direct uploads of the older keys. */
import { DOCUMENT_SERVE_URL } from '#shared/addresses';
import { text } from '#shared/values';
import type { Network } from './network';

/**
 * Both routes hang under the path of the public address, so a link handed out under that address
 * leads back to them.
 */
const BASE_PATH = new URL(DOCUMENT_SERVE_URL).pathname;
const HOST_TOKEN = 'sandbox-host-token';
/**
 * Two shapes of id pass: 43 letters, digits, underscores or hyphens, or 32 lowercase hex digits.
 */
const CAPABILITY_ID = /^([\w-]{43}|[0-9a-f]{32})$/;

export function hostedFileRoutes(network: Network) {
  const files = network.keep('network.hostedFiles', () => new Map<string, { bytes: Uint8Array; mime: string }>());

  // A second file under the same id replaces the first. The default type serves callers that leave
  // it out; the upload route passes its own.
  function put(capabilityId: string, bytes: Uint8Array, mime = 'application/pdf'): void {
    files.set(capabilityId, { bytes, mime });
  }

  // Answers HEAD as well.
  network.routes.get(`${BASE_PATH}/d.php`, (c) => {
    const file = files.get(c.req.query('id') ?? '');
    if (!file) return c.text('No such document.', 404);
    const headers = { 'content-type': file.mime, 'content-length': String(file.bytes.length) };
    // The answer gets a copy of the bytes, so nothing done to it can change the held file.
    return c.body(new Uint8Array(file.bytes), 200, headers);
  });

  network.routes.post(`${BASE_PATH}/upload`, async (c) => {
    // Checked before the body is parsed, so an upload with the wrong token is never read.
    if (c.req.header('authorization') !== `Bearer ${HOST_TOKEN}`) return c.text('Wrong token.', 401);
    const { capability_id: capabilityId, file } = await c.req.parseBody();
    if (!CAPABILITY_ID.test(text(capabilityId)) || !(file instanceof File)) return c.text('Not an upload.', 400);
    put(text(capabilityId), await file.bytes(), file.type);
    return c.json({ ok: true });
  });

  return { files, put, endpoint: `${DOCUMENT_SERVE_URL}/upload`, token: HOST_TOKEN };
}
