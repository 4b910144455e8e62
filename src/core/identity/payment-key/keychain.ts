/** A person's payment key as the add-on keeps it, and our record of its registration. */
import { fromBase64url, isSha, sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { nativePasskeys } from '#core/base/native-addon';
import type { PaymentKeyAnswer } from '#core/base/passkey-addon';
import { jsonSetting } from '#core/store/settings';
import { REVERSE_DOMAIN } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { record, text } from '#shared/values';

const POINT_BYTES = 65;
const UNCOMPRESSED = 4;
const UNSUPPORTED: PaymentKeyAnswer = { status: 'unsupported', osstatus: 0 };

export interface KeptKey {
  key_fp: string;
  kind: 'secure-enclave-p256' | 'keychain-p256';
  registered_at: string;
}

export interface Backend {
  biometry(): { touchId: boolean; enrolled: boolean };
  publicKey(tag: string): PaymentKeyAnswer;
  create(tag: string): PaymentKeyAnswer;
  remove(tag: string): void;
  sign(request: { tag: string; message: string; reason: string }): Promise<{ sig: string }>;
}

/** Null unless an add-on is loaded that can make a key and sign with it. */
export function nativeBackend(): Backend | null {
  const addon = nativePasskeys();
  if (!addon?.paymentKeyCreate || !addon.paymentKeySign) return null;
  const create = addon.paymentKeyCreate.bind(addon);
  return {
    biometry: () => addon.biometry?.() ?? { touchId: false, enrolled: false },
    publicKey: (tag) => addon.paymentKeyPublic?.({ tag }) ?? UNSUPPORTED,
    create: (tag) => create({ tag }),
    remove: (tag) => void addon.paymentKeyDelete?.({ tag }),
    sign: addon.paymentKeySign.bind(addon),
  };
}

export function tagOf(personUid: string): string {
  return `${REVERSE_DOMAIN}.payment-key.${personUid.toLowerCase()}`;
}

/** Null unless the add-on found or made the key. */
export function pubkeyOf({ status, pubkey }: PaymentKeyAnswer): string | null {
  return status === 'ok' && pubkey ? pubkey : null;
}

export function kindOf(kind: unknown): KeptKey['kind'] {
  return kind === 'secure-enclave-p256' ? kind : 'keychain-p256';
}

/** Node's own decoder skips what it cannot read, which would give two texts the same bytes. */
function b64urlDecode(encoded: string): Buffer | null {
  const digits = /^([\w-]*)={0,2}$/.exec(encoded)?.[1];
  return digits === undefined || digits.length % 4 === 1 ? null : fromBase64url(digits);
}

function pubkeyRaw(pubkey: string): Buffer | null {
  const point = b64urlDecode(pubkey);
  return point?.length === POINT_BYTES && point[0] === UNCOMPRESSED ? point : null;
}

/** Empty for anything but an uncompressed P-256 point. */
export function keyFp(pubkey: string): string {
  const point = pubkeyRaw(pubkey);
  return point ? sha256Hex(point) : '';
}

function keptKeySetting(personUid: string) {
  return jsonSetting<KeptKey>(`paymentKey:${personUid.toLowerCase()}`, (stored) => {
    const { key_fp, kind, registered_at } = record(stored);
    return isSha(key_fp) ? { key_fp, kind: kindOf(kind), registered_at: text(registered_at) } : null;
  });
}

export function keptKey(personUid: string): KeptKey | null {
  try {
    return keptKeySetting(personUid).get();
  } catch {
    return null;
  }
}

/** Null forgets the record. Without one the passkey confirms instead, so a failure here stops nothing. */
export function keepKey(personUid: string, key: KeptKey | null): void {
  try {
    if (key) keptKeySetting(personUid).set(key);
    else keptKeySetting(personUid).clear();
  } catch (error) {
    log.info(`[payment-key] not kept: ${errorText(error, 120)}`);
  }
}
