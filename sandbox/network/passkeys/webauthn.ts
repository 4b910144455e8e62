/** The relying party's checks of WebAuthn answers. */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { NETWORK_DOMAIN, NETWORK_URL } from '#shared/addresses';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import { refuse } from '../refusals';

/**
 * Bit 0 says that the person was present, bit 2 that they were verified, and both must be set:
 * 0x45 passes, while 0x41 leaves only 0x01 after the mask and is refused.
 */
const PRESENT_AND_VERIFIED = 0x05;
/**
 * Authenticator data starts with 32 bytes of domain hash, one of flags and four of counter. For a
 * new credential, 16 bytes of model id and two of length follow, so its id begins at 32 + 1 + 4 +
 * 16 + 2 = 55.
 */
const FLAGS_AT = 32;
const COUNTER_AT = 33;
const CREDENTIAL_ID_AT = 55;
/** A COSE key for ES256, with its two coordinates. */
const ES256_KEY = /^a5010203262001215820([0-9a-f]{64})225820([0-9a-f]{64})$/;

export function refusePasskey(why: string): never {
  refuse(422, 2211, `The passkey could not be verified: ${why}.`);
}

function sha256(data: string | Buffer): Buffer {
  return createHash('sha256').update(data).digest();
}

function bytesOf(credential: JsonRecord, name: string): Buffer {
  return Buffer.from(text(record(credential.response)[name]), 'base64url');
}

/** ECDSA on P-256, with the uncompressed point and the DER signature in base64url. False for anything malformed. */
export function isSignedByP256(publicKey: string, message: string | Buffer, signature: string): boolean {
  const point = Buffer.from(publicKey, 'base64url');
  // The point is the byte 04, then 32 bytes each of x and y. A JWK wants the coordinates apart and
  // without that byte.
  const [x, y] = [point.subarray(1, 33).toString('base64url'), point.subarray(33).toString('base64url')];
  // Node throws for coordinates that make no valid key, and callers expect a plain false.
  try {
    const key = createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' });
    return verify('sha256', Buffer.from(message), key, Buffer.from(signature, 'base64url'));
  } catch {
    return false;
  }
}

/** The challenge that the credential answers. */
export function readChallenge(credential: JsonRecord, type: 'webauthn.create' | 'webauthn.get'): string {
  const client = record(parseJson(bytesOf(credential, 'clientDataJSON').toString()));
  if (credential.type !== 'public-key' || credential.id !== credential.rawId) refusePasskey('it is malformed');
  // The type keeps an answer made for registering from serving to sign in, and the reverse. The
  // origin must match in full.
  if (client.type !== type || client.origin !== NETWORK_URL) refusePasskey('it was made for something else');
  // So far this is merely what the client says. The caller has to `take` it to learn whether it
  // was given, and for what.
  return text(client.challenge);
}

function requireOurs(authenticator: Buffer): void {
  if (!authenticator.subarray(0, FLAGS_AT).equals(sha256(NETWORK_DOMAIN))) refusePasskey('it is for another site');
  // Data that ends right after the hash has no flags byte; it counts as 0 and is refused.
  const flags = authenticator[FLAGS_AT] ?? 0;
  if ((flags & PRESENT_AND_VERIFIED) !== PRESENT_AND_VERIFIED) refusePasskey('the person was not verified');
}

/** Takes only what the software add-on makes: an ES256 key without attestation, with `authData` as the last member. */
export function readNewCredential(credential: JsonRecord): { credentialId: string; publicKey: string } {
  const attestation = bytesOf(credential, 'attestationObject');
  // Skips the member's name and the two-byte CBOR header of its value, which is that long for
  // values of 24 to 255 bytes.
  const authenticator = attestation.subarray(attestation.indexOf('authData') + 'authData'.length + 2);
  requireOurs(authenticator);
  // The id's length stands in the two bytes before it. An id of 16 bytes puts the key at 55 + 16 =
  // 71.
  const keyAt = CREDENTIAL_ID_AT + authenticator.readUInt16BE(CREDENTIAL_ID_AT - 2);
  const credentialId = authenticator.subarray(CREDENTIAL_ID_AT, keyAt).toString('base64url');
  const [, x, y] = ES256_KEY.exec(authenticator.subarray(keyAt).toString('hex')) ?? [];
  // The pattern spans the whole rest, so a key of another kind or bytes after it leave `x` unset.
  // The id inside the data must also be the one that the credential names.
  if (!x || credentialId !== credential.id) refusePasskey('its key cannot be read');
  return { credentialId, publicKey: Buffer.from(`04${x}${y}`, 'hex').toString('base64url') };
}

/** Answers the authenticator's new count of uses. */
export function verifyAssertion(credential: JsonRecord, known: { publicKey: string; uses: number }): number {
  const authenticator = bytesOf(credential, 'authenticatorData');
  requireOurs(authenticator);
  // The signature covers the authenticator data followed by the hash of the client data, and so
  // the counter, the challenge and the origin too.
  const signed = Buffer.concat([authenticator, sha256(bytesOf(credential, 'clientDataJSON'))]);
  if (!isSignedByP256(known.publicKey, signed, text(record(credential.response).signature))) {
    refusePasskey('its signature is wrong');
  }
  const uses = authenticator.readUInt32BE(COUNTER_AT);
  // The count must rise: with 5 kept, 6 is answered and 5 is refused. An authenticator that always
  // reports 0 is refused as well.
  return uses > known.uses ? uses : refusePasskey('it may have been copied');
}
