import { randomBase64url, sha256Hex } from '#core/base/hash';
import { signB64 } from '#core/network/ed25519';
import { SERVICE_NAME } from '#shared/addresses';
import { LABELS } from '#shared/labels';
import type { PersonSigner } from './session-store';

const API_MARKER = '/api/v1/';

export interface RequestToSign extends PersonSigner {
  url: string;
  method: string;
  /** The company that the request is about, if any. */
  uid: string | null;
  /** Exactly what will be sent. */
  body: string | Uint8Array;
  nonce?: string;
}

/** The path and query behind the API's root, so that the signature holds wherever the API is mounted. */
function signedPath(url: string): string {
  const parsed = URL.parse(url);
  const target = parsed ? parsed.pathname + parsed.search : '';
  const start = target.indexOf(API_MARKER);
  if (start < 0) throw new Error(`Not a ${SERVICE_NAME} API URL: ${url}`);
  return target.slice(start + API_MARKER.length);
}

/** The six headers that prove a request comes, unaltered and now, from the person on this device. */
export function v2Headers(request: RequestToSign): Record<string, string> {
  const { url, method, uid, body, token, key, publicKey, nowSec, nonce = randomBase64url(16) } = request;
  const timestamp = String(Math.floor(nowSec));
  const message = [
    LABELS.signedRequest,
    'v2',
    uid ? uid.toLowerCase() : '-',
    method.toUpperCase(),
    signedPath(url),
    timestamp,
    nonce,
    sha256Hex(token).slice(0, 16),
    sha256Hex(body),
  ].join('|');
  return {
    authorization: `Bearer ${token}`,
    'X-Tolvik-Sig-V': '2',
    'X-Tolvik-Pubkey': publicKey,
    'X-Tolvik-Ts': timestamp,
    'X-Tolvik-Nonce': nonce,
    'X-Tolvik-Sig': signB64(key, message),
  };
}
