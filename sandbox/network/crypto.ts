/** The service's side of signatures and sealed boxes. It shares no code with the app, so that each checks the other. */
import {
  createCipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  verify,
} from 'node:crypto';
import { LABELS } from '#shared/labels';

export function hashHex(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

export function randomToken(): string {
  return randomBytes(24).toString('base64url');
}

/** Ed25519, with the raw key and the signature in base64url. False for anything malformed. */
export function isSignedBy(publicKey: string, message: string, signature: string): boolean {
  try {
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: publicKey }, format: 'jwk' });
    return verify(null, Buffer.from(message), key, Buffer.from(signature, 'base64url'));
  } catch {
    return false;
  }
}

/** A box that only the holder of that X25519 key can open. */
export function sealTo(publicKey: string, value: unknown): string {
  const sender = generateKeyPairSync('x25519');
  const senderKey = Buffer.from(sender.publicKey.export({ format: 'jwk' }).x ?? '', 'base64url');
  const recipient = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x: publicKey }, format: 'jwk' });
  const secret = diffieHellman({ privateKey: sender.privateKey, publicKey: recipient });
  const salt = Buffer.concat([senderKey, Buffer.from(publicKey, 'base64url')]);
  const key = Buffer.from(hkdfSync('sha256', secret, salt, LABELS.sealedBox, 32));

  const nonce = randomBytes(12);
  const plaintext = Buffer.from(JSON.stringify(value));
  const cipher = createCipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 });
  cipher.setAAD(Buffer.from(LABELS.sealedBox), { plaintextLength: plaintext.length });
  const sealed = [cipher.update(plaintext), cipher.final(), cipher.getAuthTag()];
  return Buffer.concat([Buffer.from('QZSL'), senderKey, nonce, ...sealed]).toString('base64url');
}
