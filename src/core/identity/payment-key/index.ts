/** Confirms an act with the payment key behind Touch ID or, on a Mac that has none, with a passkey. */

import { emit } from '#bridge/events';
import { isSha } from '#core/base/hash';
import { log } from '#core/base/log';
import type { PaymentKeyAnswer } from '#core/base/passkey-addon';
import { type Refusal, refusal } from '#core/base/refusal';
import type { Answer } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { errorCode, errorText } from '#shared/errors';
import { isoSecond } from '#shared/stamps';
import { clip } from '#shared/text';
import { isKeyOf, record, textOrNull } from '#shared/values';
import { actProof } from '../passkeys/act-proof';
import { callAsPerson, sessionView } from '../passkeys/calls';
import { nativeReady } from '../passkeys/sheet';
import { currentPersonUid, serverNow } from '../session-store';
import { SIGN_IN_CODES, SIGN_IN_FIRST } from '../sign-in-words';
import { type Act, actMessage } from './act';
import {
  type Backend,
  type KeptKey,
  keepKey,
  keptKey,
  keyFp,
  kindOf,
  nativeBackend,
  pubkeyOf,
  tagOf,
} from './keychain';

const ROUTE = 'devices/me/payment-key';
/**
 * This caps the text shown in the Touch ID prompt. The cut text counts its ellipsis, so 151
 * letters become 149 letters and "…".
 */
const REASON_MAX = 150;

/** The answer code of a refusal that is about the confirmation. */
export const KEY_STEP_CODE = 2930;

/**
 * The keys of this table are also the reasons that `keyStepRefusal` recognises, and `KeyStepWhy`
 * is derived from them. A reason without an entry here is reported as `missing`, so that entry has
 * to stay.
 */
export const KEY_STEP_WORDS = {
  no_key:
    'Set up the payment key on this device first — Face ID on the iPhone, Touch ID on the Mac, a passkey on the web',
  missing: 'Confirm it with your payment key — Face ID, Touch ID or your passkey',
  key: "This device's payment key has changed — set it up again, then confirm",
  clock: "This confirmation is too old, or the device's clock is wrong — confirm it again",
  signature: 'The confirmation does not match what you are confirming — confirm it again',
  stale: 'That passkey confirmation has expired or was already used — confirm it again',
} as const;

/** It stays on screen while the person sets one up. */
const NOTHING_CONFIRMS =
  'Nothing was sent. Set up Touch ID for payments or add a passkey to your account, then try again.';

export type KeyStepWhy = keyof typeof KEY_STEP_WORDS;
export type ConfirmationWay = 'touch_id' | 'passkey';

/** What a caller puts into its request. */
export type Confirmation = { v: 1; key_fp: string; at: string; sig: string } | { kind: 'passkey'; proof: string };

/**
 * `canceled` marks a person who backed out, as opposed to a failure. `why: 'key'` says that the
 * key itself is gone and that its record here has been dropped.
 */
export type Confirmed =
  | { ok: true; confirm: Confirmation; via: ConfirmationWay }
  | { ok: false; error: string; canceled?: true; why?: 'key' };

export interface PaymentKeyStatus {
  touchId: boolean;
  /**
   * A Mac with a sensor but no enrolled finger has `enrolled` false while `blocked` stays null,
   * because the person can still change that.
   */
  enrolled: boolean;
  key: KeptKey | null;
  blocked: 'unsupported' | 'no_touch_id' | null;
  /** The way that the next confirmation will go. */
  via: ConfirmationWay;
}

/**
 * `blocked` marks a Mac or build that cannot hold a key at all. `needsProof` marks a refusal that
 * goes away once the person has proved who they are.
 */
export type SetUpRefusal = Refusal & { blocked?: 'unsupported' | 'no_touch_id' | 'unentitled'; needsProof?: true };

/** The kept record, if the keychain still holds its key. It is forgotten when the key has certainly gone. */
function countedKey(personUid: string, backend: Backend): KeptKey | null {
  const kept = keptKey(personUid);
  if (!kept) return null;
  const found = backend.publicKey(tagOf(personUid));
  // A key that is missing or unreadable gives an empty fingerprint. That can't equal a kept one,
  // since `keptKey` returns no record whose `key_fp` fails `isSha`.
  if (keyFp(pubkeyOf(found) ?? '') === kept.key_fp) return kept;
  // `unsupported` comes from an add-on that cannot look keys up, which says nothing about the key.
  // The record then stays, though it does not count this time.
  if (found.status !== 'unsupported') keepKey(personUid, null);
  return null;
}

/**
 * Reading the status can change state: `countedKey` drops a record whose key no longer matches.
 * With nobody signed in there is no key to look for, so `via` is `passkey`.
 */
export function status(): PaymentKeyStatus {
  const backend = nativeBackend();
  if (!backend) return { touchId: false, enrolled: false, key: null, blocked: 'unsupported', via: 'passkey' };
  const personUid = currentPersonUid();
  const { touchId, enrolled } = backend.biometry();
  const key = personUid ? countedKey(personUid, backend) : null;
  return { touchId, enrolled, key, blocked: touchId ? null : 'no_touch_id', via: key ? 'touch_id' : 'passkey' };
}

/**
 * The sensor is checked before the finger, because only a missing sensor rules this Mac out. A
 * missing fingerprint is a plain refusal without `blocked`, as the person can add one and try
 * again.
 */
function biometryProblem(backend: Backend): SetUpRefusal | null {
  const { touchId, enrolled } = backend.biometry();
  if (!touchId) {
    return {
      ...refusal('This Mac has no Touch ID — confirm payments with your passkey instead.'),
      blocked: 'no_touch_id',
    };
  }
  return enrolled ? null : refusal('Add a fingerprint in System Settings › Touch ID & Password first.');
}

/**
 * Only the missing entitlement sets `blocked`, since trying again with the same copy of the app
 * would not help. An outcome without words of its own shows its `osstatus`.
 */
function keyNotMade({ status: outcome, osstatus }: PaymentKeyAnswer): SetUpRefusal {
  if (outcome === 'unentitled') {
    const words = 'This copy of the app is not signed to keep a payment key — confirm with your passkey instead.';
    return { ...refusal(words), blocked: 'unentitled' };
  }
  return outcome === 'no_biometry'
    ? refusal('Touch ID is not ready on this Mac — add a fingerprint in System Settings › Touch ID & Password.')
    : refusal(`The payment key could not be made on this Mac (${osstatus}).`);
}

function notRegistered(answer: Answer | null): SetUpRefusal {
  if (!answer) {
    return refusal(
      `No connection to ${SERVICE_NAME} — the payment key is registered there. Try again when you are online.`,
    );
  }
  const { code, message } = answer;
  // Both the status and the code must match. Another 403 is an ordinary refusal, and asking the
  // person for proof would not answer it.
  if (answer.status === 403 && code === SIGN_IN_CODES.needsStepUp) {
    return { ...refusal('To set up Touch ID for payments, confirm it is you first.', code), needsProof: true };
  }
  // A bare "OK" explains nothing, so it counts as no message. With "OK", no code and status 500,
  // the person reads that the service refused it (500).
  return refusal(
    message && message !== 'OK' ? message : `${SERVICE_NAME} refused it (${code ?? answer.status}).`,
    code,
  );
}

/** A key whose registration fails stays in the keychain, and the next try uses it again. */
export async function setUp(): Promise<({ ok: true } & Pick<KeptKey, 'key_fp' | 'kind'>) | SetUpRefusal> {
  const personUid = currentPersonUid();
  if (!personUid) return refusal(SIGN_IN_FIRST);
  const backend = nativeBackend();
  if (!backend) {
    const words = 'This build of the app cannot keep a payment key — confirm with your passkey instead.';
    return { ...refusal(words), blocked: 'unsupported' };
  }
  const problem = biometryProblem(backend);
  if (problem) return problem;
  const existing = backend.publicKey(tagOf(personUid));
  // A key already in the keychain is registered again rather than replaced. This is how a try that
  // failed at the service picks up where it stopped.
  const made = pubkeyOf(existing) ? existing : backend.create(tagOf(personUid));
  const pubkey = pubkeyOf(made);
  if (!pubkey) return keyNotMade(made);

  // The fingerprint is computed here from the public key, so the service's answer can be compared
  // with something it did not supply.
  const key = { key_fp: keyFp(pubkey), kind: kindOf(made.kind) };
  const body = { pubkey, kind: key.kind, access: 'biometry_current_set', device_class: 'mac' };
  const answer = await callAsPerson('POST', ROUTE, body);
  // The record is written only after a 2xx answer. Writing it earlier would make `confirm` sign
  // with a key that the service may not know.
  if (!answer || answer.status < 200 || answer.status >= 300) return notRegistered(answer);
  const registered = record(answer.data);
  // An answer without a fingerprint counts as agreement. One that names a different fingerprint
  // ends the set-up before anything is recorded.
  if ((textOrNull(registered.key_fp) ?? key.key_fp) !== key.key_fp) {
    return refusal(`${SERVICE_NAME} registered another key — set it up again.`);
  }
  const registeredAt = textOrNull(registered.registered_at) ?? new Date(serverNow()).toISOString();
  // From here on `countedKey` finds the key, and the next `confirm` asks for a finger instead of
  // the passkey.
  keepKey(personUid, { ...key, registered_at: registeredAt });
  log.info(`[payment-key] set up (${key.kind}, ${key.key_fp.slice(0, 8)}…)`);
  return { ok: true, ...key };
}

export async function remove(): Promise<{ ok: true } | { ok: false; error: string }> {
  const personUid = currentPersonUid();
  if (!personUid) return { ok: false, error: SIGN_IN_FIRST };
  // Whatever the service answers: once the private key is gone, its copy of the public one confirms nothing.
  await callAsPerson('DELETE', ROUTE);
  // Without an add-on there is no key to delete, but the record below is cleared all the same. The
  // next confirmation then goes by passkey.
  nativeBackend()?.remove(tagOf(personUid));
  keepKey(personUid, null);
  return { ok: true };
}

/** The words say to set it up again, so the sheet for that opens with them. */
function keyHasGone(personUid: string): void {
  // The record must be read before it is cleared. It also limits the event to one per lost key: a
  // second refusal finds no record and opens no second sheet.
  if (keptKey(personUid)) emit('paymentKeyWanted');
  keepKey(personUid, null);
}

/**
 * Each outcome is a refusal, so a failed prompt sends nothing. Only `none`, where the keychain has
 * no such key, also changes state by forgetting the record.
 */
function notSigned(personUid: string, error: unknown): Confirmed {
  switch (errorCode(error)) {
    case 'canceled':
      return { ok: false, error: 'Not confirmed — nothing was sent.', canceled: true };
    case 'locked_out':
      return { ok: false, error: 'Touch ID is locked — unlock the Mac with its password, then try again.' };
    case 'none':
      keyHasGone(personUid);
      return { ok: false, error: KEY_STEP_WORDS.key, why: 'key' };
    default:
      return { ok: false, error: `Touch ID did not confirm it (${errorText(error, 80)}).` };
  }
}

/** The sheet's own words send people to their password, which confirms no act. */
function passkeyNotAskedHere(): Confirmed {
  // `blocked` is null when the add-on can make keys and the Mac has a sensor, even if no finger is
  // enrolled yet. Without both, the set-up sheet would lead nowhere.
  const takesFinger = status().blocked === null;
  if (takesFinger) emit('paymentKeyWanted');
  const ways = `${takesFinger ? 'set up Touch ID for payments here, or ' : ''}confirm it on your iPhone`;
  return { ok: false, error: `Nothing was sent. This Mac cannot ask for your passkey — ${ways}.` };
}

async function confirmWithPasskey(act: Act): Promise<Confirmed> {
  const result = await actProof(act);
  if (result.ok) return { ok: true, confirm: { kind: 'passkey', proof: result.proof }, via: 'passkey' };
  const { active, stepUpMethods } = sessionView();
  // A cancelled sheet, an inactive session or a lost connection keeps the error that `actProof`
  // gave. Advice about setting something up would miss the cause in those cases.
  if (!result.canceled && active && isOnline()) {
    // The account has no passkey to ask for, so setting up a way to confirm is the next step. This
    // is checked before the Mac's own ability to show the sheet.
    if (!stepUpMethods.includes('passkey')) {
      emit('paymentKeyWanted');
      return { ok: false, error: NOTHING_CONFIRMS };
    }
    if (!nativeReady().ready) return passkeyNotAskedHere();
  }
  return { ok: false, error: result.error, ...(result.canceled && { canceled: true }) };
}

/** `what` describes the act in the Touch ID prompt. A prompt that fails never falls back to the passkey. */
export async function confirm(act: Act, what: string): Promise<Confirmed> {
  const personUid = currentPersonUid();
  if (!personUid) return { ok: false, error: SIGN_IN_FIRST };
  const backend = nativeBackend();
  // The key is checked against the keychain for each confirmation. One that has gone is treated as
  // if it had not been set up, and the passkey is asked instead.
  const key = backend && countedKey(personUid, backend);
  if (!backend || !key) return confirmWithPasskey(act);
  // The time is taken once, because the signed message and the request must carry the same text.
  // It follows the service's clock, so a device clock that is ten minutes off does not make the
  // confirmation too old.
  const at = isoSecond(serverNow());
  try {
    const request = { tag: tagOf(personUid), message: actMessage(act, at), reason: clip(what, REASON_MAX) };
    const { sig } = await backend.sign(request);
    return { ok: true, confirm: { v: 1, key_fp: key.key_fp, at, sig }, via: 'touch_id' };
  } catch (error) {
    return notSigned(personUid, error);
  }
}

/** Null unless the refusal is about the confirmation. `fingerprint` is the service's own of the act. */
export function keyStepRefusal(
  code: number | null,
  details: unknown,
): { why: KeyStepWhy; fingerprint: string | null } | null {
  if (code !== KEY_STEP_CODE) return null;
  const { why, act } = record(details);
  const { fingerprint } = record(act);
  // Details that can't be read still give a usable result: an unknown reason becomes `missing`,
  // and a fingerprint that is not a hash becomes null.
  return {
    why: isKeyOf(why, KEY_STEP_WORDS) ? why : 'missing',
    fingerprint: isSha(fingerprint) ? fingerprint : null,
  };
}

/** As `keyStepRefusal`, with the words, and forgets a key that the service no longer knows. */
export function onRefusal(code: number | null, details: unknown): { why: KeyStepWhy; words: string } | null {
  const why = keyStepRefusal(code, details)?.why;
  if (!why) return null;
  const personUid = currentPersonUid();
  // Only these two reasons concern the key itself. After `clock`, `signature`, `stale` or
  // `missing` the key is still good, and dropping it would force a needless set-up.
  if (personUid && (why === 'key' || why === 'no_key')) keyHasGone(personUid);
  return { why, words: KEY_STEP_WORDS[why] };
}
