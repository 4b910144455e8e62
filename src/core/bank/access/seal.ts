/** The sealed box of the NaCl family (`crypto_box_seal`), which the phone opens with its own library. */
import { createPublicKey, diffieHellman, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { blake2b } from '@noble/hashes/blake2.js';

const KEY_TEXT = /^[A-Za-z0-9_-]{43}=?$/;
const NONCE_BYTES = 24;
const SALSA_CONSTANT = 'expand 32-byte k';

/** A copy, because a small buffer need not begin on a word boundary. */
function wordsOf(bytes: Uint8Array): Uint32Array {
  return new Uint32Array(Uint8Array.from(bytes).buffer);
}

function boxKey(privateKey: KeyObject, peer: Buffer): Uint8Array {
  const publicKey = createPublicKey({
    format: 'jwk',
    key: { kty: 'OKP', crv: 'X25519', x: peer.toString('base64url') },
  });
  const shared = diffieHellman({ privateKey, publicKey });
  const sharedWords = wordsOf(shared);
  const key = new Uint32Array(8);
  hsalsa(wordsOf(Buffer.from(SALSA_CONSTANT)), sharedWords, new Uint32Array(4), key);
  shared.fill(0);
  sharedWords.fill(0);
  return new Uint8Array(key.buffer);
}

/** A public key made for this box alone, then the tag, then the ciphertext. */
function sealBox(message: Uint8Array, recipient: Buffer): Buffer {
  const { privateKey, publicKey } = generateKeyPairSync('x25519');
  const ephemeral = publicKey.export({ type: 'spki', format: 'der' }).subarray(-32);
  const nonce = blake2b(Buffer.concat([ephemeral, recipient]), { dkLen: NONCE_BYTES });
  const key = boxKey(privateKey, recipient);
  try {
    return Buffer.concat([ephemeral, xsalsa20poly1305(key, nonce).encrypt(message)]);
  } finally {
    key.fill(0);
  }
}

/** The key and the answer are both base64url. */
export function sealTo(recipientKey: string, payload: object): string {
  if (!KEY_TEXT.test(recipientKey)) throw new Error('not an X25519 public key');
  const json = Buffer.from(JSON.stringify(payload));
  try {
    return sealBox(json, Buffer.from(recipientKey, 'base64url')).toString('base64url');
  } finally {
    json.fill(0);
  }
}
