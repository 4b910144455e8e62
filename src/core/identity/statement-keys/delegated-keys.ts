/** A signing key for each managed client, certified by the install key, with which the owner's edition signs. */
import { generateKeyPairSync } from 'node:crypto';
import { OWNER_ONLY, readTextFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { publicKeyB64 } from '#core/network/ed25519';
import { decryptText } from '#core/store/secret-files';
import { nowIso } from '#shared/clock';
import { LABELS } from '#shared/labels';
import { isRecord, parseJson, record, textOrNull } from '#shared/values';
import { encryptionAvailable } from '../sealed-files';
import { HOLDER_MAX } from './holder';
import { getStatementKeyId, keyIdOf, sealSigningKey, signStatementMessage } from './install-key';

const STORE_FILE = 'client-signing-keys.json';

interface DelegatedKey {
  alg: 'ed25519';
  /** Absent in a store that an older version wrote in the clear. */
  enc?: boolean;
  /**
   * The PKCS#8 DER in base64, encrypted as a whole when `enc` is set.
   */
  priv: string;
  pubX: string;
  kid: string;
  createdAt: string;
  /**
   * Kept as the exact text that was signed; parsing it and writing it out again could change a
   * byte and break `certSig`.
   */
  certJson: string;
  certSig: string;
}

export interface SigningBundle {
  kid: string;
  /**
   * In the clear, whatever form the store holds, so a bundle should not be written out as it is.
   */
  privPkcs8B64: string;
  pubXB64url: string;
  rootKid: string;
  delegationCert: string;
  delegationSig: string;
}

type Store = Record<string, DelegatedKey>;

/**
 * One bad entry fails the whole store. `enc` is not checked, because entries in the clear lack it.
 */
function isStore(value: unknown): value is Store {
  const isKey = (key: unknown) =>
    ['priv', 'pubX', 'kid', 'certJson', 'certSig'].every((name) => typeof record(key)[name] === 'string');
  return isRecord(value) && Object.values(value).every(isKey);
}

/** A damaged store must not read as empty: the next write would destroy every key in it. */
function readStore(): Store {
  // Only a null read counts as an empty store; text that does not parse to a store throws.
  const store = parseJson(readTextFile(userDataPath(STORE_FILE)) ?? '{}');
  if (!isStore(store)) throw new Error(`The companies’ signing keys (${STORE_FILE}) cannot be read.`);
  return store;
}

function writeStore(store: Store): void {
  // Every write also encrypts the entries still in the clear, changing them in place. Without
  // secure storage they stay as they are, so the write still succeeds.
  for (const key of Object.values(store)) {
    if (!key.enc && encryptionAvailable()) Object.assign(key, { enc: true, priv: sealSigningKey(key.priv) });
  }
  writeFileAtomic(userDataPath(STORE_FILE), JSON.stringify(store, null, 2), OWNER_ONLY);
}

/**
 * The install key signs the label joined directly to the JSON text, so a verifier must rebuild
 * exactly those characters. `rootKid` names the key that signed.
 */
function mintCert(pub: string, holder: string, iat: string): Pick<DelegatedKey, 'certJson' | 'certSig'> {
  const rootKid = getStatementKeyId();
  const certJson = JSON.stringify({
    v: 1,
    typ: 'tolvik-statement-delegation',
    rootKid,
    kid: keyIdOf(pub),
    pub,
    holder,
    iat,
  });
  return { certJson, certSig: signStatementMessage(LABELS.statementDelegation + certJson) };
}

function newDelegatedKey(holder: string): DelegatedKey {
  const { privateKey } = generateKeyPairSync('ed25519');
  const pubX = publicKeyB64(privateKey);
  // Throws without secure storage, before anything reaches the store, so a new key is never kept
  // in the clear.
  const priv = sealSigningKey(privateKey.export({ type: 'pkcs8', format: 'der' }).toString('base64'));
  const createdAt = nowIso();
  return { alg: 'ed25519', enc: true, priv, pubX, kid: keyIdOf(pubX), createdAt, ...mintCert(pubX, holder, createdAt) };
}

function bundleOf({ kid, enc, priv, pubX, certJson, certSig }: DelegatedKey): SigningBundle {
  // The root key id is taken from the certificate itself, since that is what was signed; the
  // current install key's id serves only when the certificate has none.
  return {
    kid,
    privPkcs8B64: enc ? decryptText(priv) : priv,
    pubXB64url: pubX,
    rootKid: textOrNull(record(parseJson(certJson)).rootKid) ?? getStatementKeyId(),
    delegationCert: certJson,
    delegationSig: certSig,
  };
}

/** Another holder gets a new certificate for the same key; an empty one leaves the certificate as it is. */
export function getOrCreateClientSigningBundle(mcId: number, holderName: string): SigningBundle {
  // Spreading the string cuts by code points, so a character outside the basic plane is not split
  // in half.
  const holder = [...holderName.trim()].slice(0, HOLDER_MAX).join('');
  const store = readStore();
  const held = store[mcId];
  // The comparison is exact: a held certificate for "Acme" is not reused for "ACME". An empty name
  // without a held key still goes on and makes one.
  if (held && (!holder || holder === record(parseJson(held.certJson)).holder)) return bundleOf(held);
  // Only the certificate fields change for a held key, so `kid`, `priv` and `createdAt` survive a
  // change of holder.
  const key = held ? { ...held, ...mintCert(held.pubX, holder, nowIso()) } : newDelegatedKey(holder);
  writeStore({ ...store, [mcId]: key });
  return bundleOf(key);
}
