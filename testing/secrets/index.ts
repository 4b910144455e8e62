/** The search for tokens, passwords and keys that lie unsealed under a user-data folder. */
import { getOrCreate, unique } from '#shared/collections';
import { type Computer, knownSecrets, type Secret } from './known';
import { placesIn } from './places';

/** Anything shorter turns up by chance. Such a code counts only behind a word that says what it is. */
const SHORTEST_SECRET = 8;
const SIEVE_BITS = 22;

const KEY_SHAPES = {
  'a private key in PEM': /-----BEGIN [A-Z ]*PRIVATE KEY-----/,
  'a private key in JWK': /"kty\\?"[^{}]*"d\\?":|"d\\?":[^{}]*"kty\\?"/,
  'an Ed25519 or X25519 key in PKCS#8': /MC4CAQAwBQYDK2V[wu]BCIE/,
};

/** Inside a longer text a value can start at any of three places in a group, and its two ends depend on its neighbours. */
function base64Forms(value: Buffer): string[] {
  return [0, 1, 2].flatMap((skipped) => {
    const groups = value.subarray(skipped, value.length - ((value.length - skipped) % 3));
    return [groups.toString('base64'), groups.toString('base64url')];
  });
}

function formsOf(value: Buffer): Buffer[] {
  const hex = value.toString('hex');
  const plain = value.toString();
  const written = [plain, encodeURIComponent(plain), hex, hex.toUpperCase(), ...base64Forms(value)];
  const forms = unique(written)
    .filter((form) => form.length >= SHORTEST_SECRET)
    .flatMap((form) => [Buffer.from(form), Buffer.from(form, 'utf16le')]);
  return [value, ...forms];
}

function sieveSlot(bytes: Buffer, at: number): number {
  return Math.imul(bytes.readInt32LE(at) ^ Math.imul(bytes.readInt32LE(at + 4), 31), 0x9e3779b1) >>> (32 - SIEVE_BITS);
}

/** Thousands of forms are looked for in one pass, by a hash of their first eight bytes. */
function searchFor(secrets: Secret[]): (bytes: Buffer) => string[] {
  const sieve = new Uint8Array(2 ** SIEVE_BITS);
  const bySlot = new Map<number, Secret[]>();
  for (const { name, value } of secrets) {
    for (const form of formsOf(value)) {
      sieve[sieveSlot(form, 0)] = 1;
      getOrCreate(bySlot, sieveSlot(form, 0), () => []).push({ name, value: form });
    }
  }
  return (bytes) => {
    const found: string[] = [];
    for (let at = 0; at <= bytes.length - SHORTEST_SECRET; at++) {
      const slot = sieveSlot(bytes, at);
      if (!sieve[slot]) continue;
      for (const { name, value } of bySlot.get(slot) ?? []) {
        if (value.equals(bytes.subarray(at, at + value.length))) found.push(name);
      }
    }
    return found;
  };
}

function codeShape(secrets: Secret[]): RegExp {
  const codes = secrets.map(({ value }) => value.toString()).filter((code) => /^\d{6}$/.test(code));
  return new RegExp(`(code|otp)\\W{1,5}(${codes.join('|') || '(?!)'})\\b`, 'i');
}

/**
 * One line for each secret that some file holds in the clear; none when all is well. Pass a core or an app.
 * `typed` names the secrets that never leave the device and that it need not keep, such as a passphrase.
 */
export function secretsInTheClear(computer: Computer, typed: string[] = []): string[] {
  const places = placesIn(computer.userData);
  const secrets = [
    ...knownSecrets(computer, places),
    ...typed.map((secret) => ({ name: 'a typed secret', value: Buffer.from(secret) })),
  ];
  const search = searchFor(secrets.filter(({ value }) => value.length >= SHORTEST_SECRET));
  const shapes = Object.entries({ ...KEY_SHAPES, 'a one-time code': codeShape(secrets) });
  const findings = places.flatMap(({ name, bytes }) => {
    const content = bytes.toString('latin1');
    const shaped = shapes.filter(([, shape]) => shape.test(content)).map(([what]) => what);
    return [...search(bytes), ...shaped].map((what) => `${name} holds ${what}`);
  });
  return unique(findings);
}
