/**
 * The passkey add-on in software: real P-256 keys in a plain file, and a person who says yes unless told otherwise.
 * The app loads this file as it stands, without a build, so it imports nothing but Node's own modules.
 */
import { createHash, createPublicKey, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';

export interface Keychain {
  /** Private keys are PEM texts. */
  passkeys: { id: string; rpId: string; userId: string; privateKey: string; uses: number }[];
  /** By tag. */
  paymentKeys: Record<string, string>;
  biometry: { touchId: boolean; enrolled: boolean };
  /** The error codes with which the next sheets or Touch ID prompts end, such as "canceled". */
  refusals: string[];
  /** What each Touch ID prompt said. */
  prompts: string[];
}

const USER_PRESENT_AND_VERIFIED = 0x05;
const HAS_CREDENTIAL = 0x40;
const ITEM_NOT_FOUND = -25300;

const NEW_KEYCHAIN: Keychain = {
  passkeys: [],
  paymentKeys: {},
  biometry: { touchId: true, enrolled: true },
  refusals: [],
  prompts: [],
};

/**
 * Reads the keychain in `file`, lets `work` change it, and stores a change. Tests steer the add-on with this while the
 * app uses it, so the file is replaced whole, and left alone by those who only look.
 */
export function withKeychain<Result>(file: string, work: (keychain: Keychain) => Result): Result {
  const stored = existsSync(file) ? readFileSync(file, 'utf8') : JSON.stringify(NEW_KEYCHAIN);
  const keychain: Keychain = JSON.parse(stored);
  try {
    return work(keychain);
  } finally {
    const changed = JSON.stringify(keychain);
    if (changed !== stored) {
      const draft = `${file}.${process.pid}`;
      writeFileSync(draft, changed, { mode: 0o600 });
      renameSync(draft, file);
    }
  }
}

function withOwnKeychain<Result>(work: (keychain: Keychain) => Result): Result {
  const file = process.env.TOLVIK_SOFTWARE_KEYCHAIN;
  if (!file) throw new Error('TOLVIK_SOFTWARE_KEYCHAIN names no file.');
  return withKeychain(file, work);
}

function fail(code: string, message = `The prompt ended as ${code}.`): never {
  throw Object.assign(new Error(message), { code });
}

function askPerson({ refusals }: Keychain): void {
  const refusal = refusals.shift();
  if (refusal) fail(refusal);
}

function newPrivateKey(): string {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  return privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
}

/** The uncompressed point, with which a P-256 public key's DER form ends. */
function publicPoint(privateKey: string): Buffer {
  return createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).subarray(-65);
}

function sha256(data: string | Buffer): Buffer {
  return createHash('sha256').update(data).digest();
}

function hex(digits: string): Buffer {
  return Buffer.from(digits, 'hex');
}

function clientData(type: string, { rpId, challenge }: { rpId: string; challenge: string }): Buffer {
  return Buffer.from(JSON.stringify({ type, challenge, origin: `https://${rpId}` }));
}

function authenticatorData(rpId: string, flags: number, uses: number): Buffer {
  const counter = Buffer.alloc(4);
  counter.writeUInt32BE(uses);
  return Buffer.concat([sha256(rpId), Buffer.of(flags), counter]);
}

/** The CBOR of `{ fmt: "none", attStmt: {}, authData }`, with the public key as a COSE key for ES256. */
function attestationObject(rpId: string, id: Buffer, point: Buffer): Buffer {
  const coseKey = [hex('a5010203262001215820'), point.subarray(1, 33), hex('225820'), point.subarray(33)];
  const head = authenticatorData(rpId, USER_PRESENT_AND_VERIFIED | HAS_CREDENTIAL, 0);
  const authData = Buffer.concat([head, Buffer.alloc(16), Buffer.of(0, id.length), id, ...coseKey]);
  const members = Buffer.from('\xa3\x63fmt\x64none\x67attStmt\xa0\x68authData', 'latin1');
  return Buffer.concat([members, Buffer.of(0x58, authData.length), authData]);
}

export function available(): boolean {
  return true;
}

export function diagnose(rpId: string) {
  return { macos: 'software', api: true, entitled: true, domains: [`webcredentials:${rpId}`] };
}

export async function register(request: {
  rpId: string;
  challenge: string;
  user: { id: string };
  excludeCredentials?: string[];
}) {
  return withOwnKeychain((keychain) => {
    askPerson(keychain);
    if (keychain.passkeys.some(({ id }) => request.excludeCredentials?.includes(id))) fail('excluded');
    const id = randomBytes(20);
    const { rpId, user } = request;
    const passkey = { id: id.toString('base64url'), rpId, userId: user.id, privateKey: newPrivateKey(), uses: 0 };
    keychain.passkeys.push(passkey);
    return {
      credentialId: passkey.id,
      clientDataJSON: clientData('webauthn.create', request).toString('base64url'),
      attestationObject: attestationObject(rpId, id, publicPoint(passkey.privateKey)).toString('base64url'),
    };
  });
}

/** Of several passkeys that would do, the person picks the newest. */
export async function assert(request: { rpId: string; challenge: string; allowCredentials?: string[] }) {
  return withOwnKeychain((keychain) => {
    askPerson(keychain);
    const passkey = keychain.passkeys.findLast(
      ({ id, rpId }) => rpId === request.rpId && (request.allowCredentials?.includes(id) ?? true),
    );
    if (!passkey) fail('failed', 'it holds no passkey for this account');
    passkey.uses += 1;
    const client = clientData('webauthn.get', request);
    const authenticator = authenticatorData(request.rpId, USER_PRESENT_AND_VERIFIED, passkey.uses);
    const signature = sign('sha256', Buffer.concat([authenticator, sha256(client)]), passkey.privateKey);
    return {
      credentialId: passkey.id,
      clientDataJSON: client.toString('base64url'),
      authenticatorData: authenticator.toString('base64url'),
      signature: signature.toString('base64url'),
      userHandle: passkey.userId,
    };
  });
}

export function biometry() {
  return withOwnKeychain((keychain) => keychain.biometry);
}

export function paymentKeyPublic({ tag }: { tag: string }) {
  const privateKey = withOwnKeychain(({ paymentKeys }) => paymentKeys[tag]);
  if (!privateKey) return { status: 'none', osstatus: ITEM_NOT_FOUND };
  return { status: 'ok', pubkey: publicPoint(privateKey).toString('base64url'), kind: 'keychain-p256', osstatus: 0 };
}

export function paymentKeyCreate({ tag }: { tag: string }) {
  withOwnKeychain(({ paymentKeys }) => {
    paymentKeys[tag] = newPrivateKey();
  });
  return paymentKeyPublic({ tag });
}

export function paymentKeyDelete({ tag }: { tag: string }) {
  withOwnKeychain(({ paymentKeys }) => delete paymentKeys[tag]);
  return { status: 'ok', osstatus: 0 };
}

/** The signature is ECDSA over SHA-256, in DER. */
export async function paymentKeySign({ tag, message, reason }: { tag: string; message: string; reason: string }) {
  return withOwnKeychain((keychain) => {
    const privateKey = keychain.paymentKeys[tag] ?? fail('none');
    keychain.prompts.push(reason);
    askPerson(keychain);
    return { sig: sign('sha256', Buffer.from(message), privateKey).toString('base64url') };
  });
}
