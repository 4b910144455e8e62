/** Every secret of a world: what the stand-ins keep, what crossed the wire, and what the device has sealed. */
import { createHash, createPrivateKey } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { deserialize } from 'node:v8';
import { readJsonFile } from '#core/base/files';
import { createSecureStorage } from '#host/secure-storage';
import { keychainFile } from '#sandbox/addon/env';
import type { SeenRequest } from '#sandbox/frame/traffic';
import type { Sandbox } from '#sandbox/sandbox';
import { uniqueBy } from '#shared/collections';
import { isRecord, parseJson, record } from '#shared/values';
import type { Place } from './places';

export interface Secret {
  /** Where it is known from, such as "portal.holders.password". */
  name: string;
  value: Buffer;
}

/** A field or header of such a name holds a secret, or is a map whose keys are secrets. */
const SECRET_NAME =
  /(token|password|passphrase|secret|assertion|passes|verification|seed|otp)s?(_?sha512)?$|private_?key|api.?key|^(pass|priv|pkcs8|paymentKeys|authenticatorCode|(proxy-)?authorization)$/i;
/** The cookies of a jar, and the code of a consent. The code of a payslip's line is only its name. */
const SECRET_PATH = /partitions\/.*\.value$|\.code\.value$|^request (?!.*\.computation_json\.).*\.code$/;
/** Longer than any sealed file or value. */
const LONGEST_SEALED = 64 * 1024;
const BASE64_RUN = /[A-Za-z0-9+/]{40,}={0,2}/g;
/** PEM, or DER in base64. */
const KEY_START = /^(-----BEGIN|M[C-I])/;

function* secretsOf(value: unknown, path: string, isSecret = false): Generator<Secret> {
  if (typeof value === 'string' || value instanceof Uint8Array) {
    if (isSecret || SECRET_PATH.test(path)) yield { name: path, value: Buffer.from(value) };
  } else if (value instanceof Map) {
    for (const [key, entry] of value) {
      yield* secretsOf(key, path, isSecret);
      yield* secretsOf(entry, path);
    }
  } else if (Array.isArray(value)) {
    for (const entry of value) yield* secretsOf(entry, path, isSecret);
  } else if (isRecord(value)) {
    for (const [name, entry] of Object.entries(value)) {
      yield* secretsOf(entry, `${path}.${name}`, SECRET_NAME.test(name));
    }
  }
}

function keptBy(sandbox: Sandbox): Secret[] {
  const folder = mkdtempSync(join(tmpdir(), 'thistlecomb-secrets-'));
  try {
    sandbox.save(join(folder, 'state'));
    const parts: Map<string, object> = deserialize(readFileSync(join(folder, 'state')));
    return [...secretsOf({ ...Object.fromEntries(parts), apiKey: sandbox.model.apiKey }, 'sandbox')];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** The wire also shows the secrets that a stand-in has since replaced or spent. */
function sentIn({ host, headers, query, body, json }: SeenRequest): Secret[] {
  const isForm = headers['content-type']?.startsWith('application/x-www-form-urlencoded');
  const sent = {
    headers: { ...headers, authorization: headers.authorization?.replace(/^\w+ /, '') },
    cookieSecrets: headers.cookie?.split('; ').map((cookie) => cookie.slice(cookie.indexOf('=') + 1)),
    query,
    body: isForm ? Object.fromEntries(new URLSearchParams(body.toString())) : json,
  };
  return [...secretsOf(sent, `request to ${host}`)];
}

/** What the device thought worth sealing must be nowhere else in the clear. */
function sealedIn(places: Place[], storageKey: string): Secret[] {
  const storage = createSecureStorage(() => Buffer.from(storageKey, 'base64'));
  function opened(sealed: Buffer): string[] {
    try {
      return [storage.decrypt(sealed)];
    } catch {
      return [];
    }
  }
  return places
    .filter(({ name, bytes }) => bytes.length <= LONGEST_SEALED || name.endsWith('(settings)'))
    .flatMap(({ name, bytes }) => {
      const encoded = bytes.toString('latin1').match(BASE64_RUN) ?? [];
      return [bytes, ...encoded.map((run) => Buffer.from(run, 'base64'))].flatMap(opened).flatMap((content) => {
        const parsed = parseJson(content);
        const isStructured = typeof parsed === 'object' && parsed !== null;
        return [...secretsOf(isStructured ? parsed : content, `sealed ${name}`, !isStructured)];
      });
    });
}

/** The passkeys and payment keys, which lie beside the user-data folder as a keychain would. */
function inKeychain(userData: string): Secret[] {
  const { passkeys, paymentKeys } = record(readJsonFile(keychainFile(dirname(userData))));
  return [...secretsOf({ passkeys, paymentKeys: Object.values(record(paymentKeys)) }, 'keychain')];
}

/** A key is known by its private number: the rest of its text is public, or the same for all keys. */
function privateNumberOf(value: Buffer): Buffer | null {
  const der = Buffer.from(value.toString().replace(/-----[^-]+-----/g, ''), 'base64');
  for (const type of ['pkcs8', 'pkcs1', 'sec1'] as const) {
    try {
      const { d = '' } = createPrivateKey({ key: der, format: 'der', type }).export({ format: 'jwk' });
      return Buffer.from(d, 'base64url');
    } catch {
      // Not a key of this type.
    }
  }
  return null;
}

function withEquivalents({ name, value }: Secret): Secret[] {
  const equivalents = [value];
  // The portal takes the digest in place of the password.
  if (/password$/i.test(name)) equivalents.push(createHash('sha512').update(value).digest());
  if (/seed$/i.test(name)) equivalents.push(Buffer.from(value.toString(), 'base64url'));
  const privateNumber = KEY_START.test(value.toString()) ? privateNumberOf(value) : null;
  return (privateNumber ? [privateNumber] : equivalents).map((equivalent) => ({ name, value: equivalent }));
}

export interface Computer {
  userData: string;
  sandbox: Sandbox;
  /** The key of its secure storage, in base64. */
  storageKey: string;
}

export function knownSecrets({ userData, sandbox, storageKey }: Computer, places: Place[]): Secret[] {
  const all = [
    { name: 'the storage key', value: Buffer.from(storageKey, 'base64') },
    ...keptBy(sandbox),
    ...sandbox.requests().flatMap(sentIn),
    ...sealedIn(places, storageKey),
    ...inKeychain(userData),
  ];
  const distinct = uniqueBy(all, ({ value }) => value.toString('hex'));
  return distinct.flatMap(withEquivalents);
}
