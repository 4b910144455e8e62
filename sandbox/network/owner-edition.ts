/** Plays an owner in the view-only edition, who reads the published view and sends documents. */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPrivateKey,
  randomBytes,
  randomUUID,
  scryptSync,
} from 'node:crypto';
import { LABELS } from '#shared/labels';
import { type JsonRecord, parseJson, record, records, text } from '#shared/values';
import { hashHex } from './crypto';
import type { StoredBlobs } from './encrypted-store';
import type { Network } from './network';
import type { recordRoutes } from './records';
import type { Vaults } from './vault/routes';

/**
 * Part of the key's derivation as well as of each envelope's `kdfParams`. Other values give
 * another key, which opens none of the blobs sealed before.
 */
const SCRYPT = { N: 2 ** 15, r: 8, p: 1 };
/**
 * The key length that AES-256 takes.
 */
const KEY_BYTES = 32;
/** What stands before the seed in an Ed25519 key's PKCS #8 form. */
const PKCS8_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex');

/**
 * `vault` and `records` serve the signed-in owner's upload; `blobs` serves the passphrase owner.
 */
interface Services {
  vault: Vaults;
  records: ReturnType<typeof recordRoutes>;
  blobs: StoredBlobs;
}

/**
 * The same parts give the same locator, so a blob is found again from its label and ids alone. The
 * separator keeps 'a', 'bc' apart from 'ab', 'c'.
 */
function locatorOf(...parts: string[]): string {
  return hashHex(parts.join('|'));
}

/** The owner with the older keys, who knows only the company's uid and its passphrase. */
function passphraseOwner(blobs: StoredBlobs, uid: string, passphrase: string) {
  // The salt comes from the uid and is not stored anywhere, which lets the uid and passphrase
  // alone rebuild the key.
  const salt = createHash('sha256').update(`${LABELS.passphraseSalt}|${uid}`).digest();
  // These settings need about 128 × 32768 × 8 bytes, or 32 MiB. That is Node's default ceiling,
  // with no room for the rest of the work, so `maxmem` raises it to 64 MiB.
  const key = scryptSync(passphrase, salt, KEY_BYTES, { ...SCRYPT, maxmem: 2 ** 26 });
  // Hashed under its own label, so the signing seed differs from the encryption key though both
  // come from one passphrase.
  const seed = createHash('sha256').update(`${LABELS.signingSeed}|`).update(key).digest();
  // Node takes no bare seed here, so the 32 bytes are appended to the prefix to make a complete
  // DER key.
  const signingKey = createPrivateKey({ key: Buffer.concat([PKCS8_PREFIX, seed]), format: 'der', type: 'pkcs8' });
  // The public half of the key, which marks the blobs this owner writes.
  const holder = text(signingKey.export({ format: 'jwk' }).x);

  /** Null when nothing is there. Throws when it is sealed under another passphrase. */
  function read(locator: string): JsonRecord | null {
    const blob = blobs.get(locator);
    if (!blob) return null;
    const envelope = record(parseJson(blob.body));
    const bytesOf = (name: string) => Buffer.from(text(envelope[name]), 'base64');
    const decipher = createDecipheriv('aes-256-gcm', key, bytesOf('iv')).setAuthTag(bytesOf('tag'));
    // `final` throws when the tag does not match, from a wrong key or altered bytes, so nothing is
    // parsed or returned unless it verified.
    return record(parseJson(Buffer.concat([decipher.update(bytesOf('ct')), decipher.final()]).toString()));
  }

  function write(locator: string, value: JsonRecord): void {
    // The first writer of a locator keeps it. An absent blob falls back to this owner's own
    // `holder` and passes.
    if ((blobs.get(locator)?.holder ?? holder) !== holder) throw new Error('Another key holds this locator.');
    // GCM must not use an IV twice under one key, and the index is sealed again at each upload, so
    // every write draws a new one.
    const iv = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', key, iv);
    const ct = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final()]).toString('base64');
    const form = { v: 1, alg: 'AES-256-GCM', kdf: 'scrypt', kdfParams: { ...SCRYPT, keylen: KEY_BYTES } };
    // The tag exists only after `final`, which ran for `ct` above.
    const envelope = { ...form, iv: iv.toString('base64'), ct, tag: cipher.getAuthTag().toString('base64') };
    blobs.set(locator, { body: JSON.stringify(envelope), holder });
  }

  /** `fields` change the blob. Answers the upload's id. */
  function upload(content: string | Uint8Array, fields: JsonRecord = {}): string {
    // Turned into bytes first, so the size and hash are those of the encoded file and not of its
    // characters.
    const bytes = Buffer.from(content);
    const uploadId = `up_${randomBytes(12).toString('hex')}`;
    const entry = { uploadId, name: 'invoice.pdf', mime: 'application/pdf', bytes: bytes.length };
    // `fields` come last and win, but only in the blob: a changed `name` leaves the index entry as
    // 'invoice.pdf'.
    const blob = { kind: 'upload-doc', ...entry, sha256: hashHex(bytes), dataB64: bytes.toString('base64'), ...fields };
    write(locatorOf(LABELS.uploadDocumentLocator, uid, uploadId), blob);
    const index = locatorOf(LABELS.uploadIndexLocator, uid);
    // Written after the document, so the index does not name a blob that is yet to be stored. The
    // whole list is read, extended by one and sealed again; the first upload finds no index and
    // starts it.
    write(index, { kind: 'upload-index', uploads: [...records(read(index)?.uploads), entry] });
    return uploadId;
  }

  // `write` stays inside. `snapshot` is null until something is stored at the owner view's
  // locator.
  return { read, upload, snapshot: () => read(locatorOf(LABELS.ownerViewLocator, uid)) };
}

export function ownerEdition(network: Network, services: Services) {
  return {
    /** Sends a file as a signed-in owner does. `fields` change the record's body. Answers the record's id. */
    upload(companyUid: string, content: string | Uint8Array, fields: JsonRecord = {}): string {
      // The file goes to the vault first, because the record refers to it by the hash that
      // `putFile` returns.
      const file = { sha256: services.vault.putFile(companyUid, content), bytes: Buffer.byteLength(content) };
      // `fields` come last, so they can replace even the hash and size.
      const body = { status: 'new', name: 'invoice.pdf', mime: 'application/pdf', ...file, ...fields };
      const sent = { record_id: randomUUID(), kind: 'upload', author_kind: 'lanternwick', body };
      services.records.put(companyUid, sent);
      // Logs the same object that was put, under its prefixed id, once the record is in place.
      network.log.write(companyUid, { type: 'rec.upload', object: `qz:rec:${sent.record_id}`, state: sent });
      return sent.record_id;
    },

    // Each call derives the keys anew, which scrypt makes slow on purpose, so keep the result for
    // further reads and uploads.
    withPassphrase: (companyUid: string, passphrase: string) => passphraseOwner(services.blobs, companyUid, passphrase),
  };
}
