/** Ed25519 as it travels: keys as their 32 raw bytes, keys and signatures in base64url without padding. */
import { createPrivateKey, createPublicKey, type KeyObject, sign, verify } from 'node:crypto';
import { base64url, fromBase64url } from '#core/base/hash';

/** The PKCS#8 header that stands before a 32-byte Ed25519 seed (RFC 8410). */
const ED25519_PKCS8_PREFIX = '302e020100300506032b657004220420';

export function privateKeyFromPkcs8(der: Uint8Array): KeyObject {
  return createPrivateKey({ key: Buffer.from(der), format: 'der', type: 'pkcs8' });
}

export function privateKeyFromSeed(seed: Uint8Array): KeyObject {
  return privateKeyFromPkcs8(Buffer.concat([Buffer.from(ED25519_PKCS8_PREFIX, 'hex'), seed]));
}

/** The raw public key of a private key. X25519 keys have the same form. */
export function publicKeyB64(key: KeyObject): string {
  const { kty, x } = createPublicKey(key).export({ format: 'jwk' });
  if (kty !== 'OKP' || !x) throw new Error('not an Ed25519 key');
  return x;
}

export function signB64(key: KeyObject, message: string): string {
  return base64url(sign(null, Buffer.from(message), key));
}

/** False for a malformed key or signature too. */
export function verifyB64(message: string, signature: string, publicKey: string): boolean {
  try {
    const x = base64url(fromBase64url(publicKey));
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
    return verify(null, Buffer.from(message), key, fromBase64url(signature));
  } catch {
    return false;
  }
}
