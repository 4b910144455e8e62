/** Continuing as the person who is signed in to another of the maker's editions on this Mac. */

import { fromBase64url } from '#core/base/hash';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { nativePasskeys } from '#core/base/native-addon';
import { type Refusal, refusal } from '#core/base/refusal';
import { newDeviceKey } from '#core/identity/device-key';
import { featuresHeard, hasFeature } from '#core/identity/features';
import { loadSession, serverNowSec } from '#core/identity/session-store';
import { type Answer, postJson, statusWords } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { deviceId, deviceLabel } from '#core/network/installation';
import { type AppFlavor, appFlavor } from '#shared/edition';
import { errorText } from '#shared/errors';
import { isKeyOf, isRecord, type JsonRecord, oneOf, parseJson, record, textOrNull } from '#shared/values';
import { finishSignIn, type SignedIn } from '../session';
import { askHolder } from '../shared-socket';
import { groupKeyFromSeed, MAC_APPS, signJoinProof } from './keys';
import { otherApps, readShared, type SharedItem, writeShared } from './shared-item';
import { type DeviceGroup, deviceGroupOf, type GroupVia, rememberJoinedGroup } from './store';

/**
 * Also given by join itself, before any request, when the switch is known to be off, so both
 * routes end in the same words.
 */
const NOT_OPEN = 2688;
const MAX_LABEL_LENGTH = 191;

/**
 * joinWords looks here first, so a code listed here replaces whatever message the service sent
 * with it.
 */
const JOIN_WORDS = {
  2680: 'The sign-in on this Mac has ended — sign in once more and the other Tolvik apps can continue with it.',
  2681: 'That took too long — try Continue again.',
  2682: 'This app cannot use that sign-in — sign in here instead.',
  2683: 'That sign-in belongs to another Tolvik account — sign in here instead.',
  [NOT_OPEN]: 'One sign-in for every Tolvik app is not open yet — sign in here.',
  2693: 'This app already uses another sign-in on this Mac — sign in here instead.',
  2015: 'This account is disabled.',
};

export interface JoinOffer {
  name: string | null;
  email: string | null;
  fromApp: AppFlavor | null;
  via: GroupVia;
}

/**
 * canceled marks a Touch ID prompt that was not passed, so that a caller can tell it from the
 * other refusals.
 */
export type JoinRefusal = Refusal & { canceled?: true };

/** The group's word for this edition's new device key. */
interface Vouching {
  /**
   * The uid and label are left out because they come with the service's answer, and recordJoin
   * adds them then.
   */
  group: Omit<DeviceGroup, 'group_uid' | 'label'>;
  proof: string;
}

/** A new installation has not heard the switches yet, and may try. */
function isKnownOff(): boolean {
  return featuresHeard() && !hasFeature('device_sessions');
}

function isSignedIn(): boolean {
  const session = loadSession();
  return session?.state === 'active' && session.token !== '';
}

/**
 * Serves only to show an offer: join does not look at it and reads the keychain item or asks the
 * holder itself.
 */
function demoOffer(json: string): JoinOffer | null {
  const given = parseJson(json);
  if (!isRecord(given)) return null;
  return {
    name: textOrNull(given.name),
    email: textOrNull(given.email),
    fromApp: oneOf(given.fromApp, MAC_APPS),
    via: 'socket',
  };
}

/** This app's own sign-in may have expired, and then it has to be made anew. */
function itemOfSisterApp(): SharedItem | null {
  // An item that lists only this edition, or sisters not seen for 30 days, counts as none, and the
  // callers then turn to the socket.
  const { item } = readShared();
  return item && otherApps(item).length > 0 ? item : null;
}

async function findOffer(): Promise<JoinOffer | null> {
  const demo = host().app.isPackaged ? undefined : process.env.TOLVIK_DEMO_JOIN_OFFER;
  if (demo) return demoOffer(demo);
  const item = itemOfSisterApp();
  if (item) {
    // The earliest joiner still in use, which need not be the edition that made the group.
    const fromApp = otherApps(item)[0] ?? null;
    return { name: item.name, email: item.email, fromApp, via: 'keychain' };
  }
  const answer = await askHolder({ v: 1, kind: 'offer', app: appFlavor() });
  if (answer?.kind !== 'offer') return null;
  return { name: answer.name, email: answer.email, fromApp: answer.holder_app, via: 'socket' };
}

/** The sign-in that this edition could continue with, if there is one. */
export async function joinOffer(): Promise<JoinOffer | null> {
  try {
    // The await keeps a failing findOffer inside this try; without it the rejection would pass the
    // catch and reach the caller.
    return isKnownOff() || isSignedIn() ? null : await findOffer();
  } catch (error) {
    log.warn(`[one-login] no offer: ${errorText(error, 120)}`);
    return null;
  }
}

/** Null when the join may go on. Only a computer without Touch ID goes on unasked: its person has pressed Continue. */
async function touchIdRefusal(name: string): Promise<JoinRefusal | null> {
  const { app, system } = host();
  if (app.platform !== 'darwin') return null;
  if (system.canPromptTouchId()) {
    // A prompt that throws counts as not passed, so it ends the join just like a cancelled one.
    const passed = await system.promptTouchId(`continue as ${name}`).catch(() => false);
    return passed ? null : { ...refusal('Cancelled.'), canceled: true };
  }
  // A host that cannot show the prompt does not make this a Mac without Touch ID.
  const sensor = nativePasskeys()?.biometry?.();
  // A sensor without an enrolled finger counts as no Touch ID, since its person could not pass a
  // prompt.
  return sensor?.touchId && sensor.enrolled
    ? refusal('This app cannot ask for Touch ID — sign in here instead.')
    : null;
}

/**
 * Signs here with the shared seed, which parseSharedItem has already checked against the public
 * key. The seed stays in the group so that it can be stored with it after the join.
 */
function vouchWithItem({ person_uid, group_pub, group_seed }: SharedItem, deviceKey: string, time: number): Vouching {
  const key = groupKeyFromSeed(fromBase64url(group_seed));
  return {
    group: { person_uid, group_pub, group_seed, platform: 'mac', via: 'keychain' },
    proof: signJoinProof(key, { personUid: person_uid, app: appFlavor(), deviceKey, time }),
  };
}

/**
 * The holder signs, and this edition receives only the proof and the public key. That is why
 * group_seed is null: it cannot sign a proof of its own from this group later.
 */
async function askHolderToVouch(deviceKey: string, time: number): Promise<Vouching | Refusal> {
  const answer = await askHolder({ v: 1, kind: 'proof', app: appFlavor(), device_key: deviceKey, time });
  if (answer?.kind === 'error') {
    return refusal('The other Tolvik app on this Mac could not hand over its sign-in — sign in here instead.');
  }
  // No answer at all ends here too, since null has no kind.
  if (answer?.kind !== 'proof')
    return refusal('The other Tolvik app on this Mac is no longer signed in — sign in here instead.');
  return {
    group: {
      person_uid: answer.person_uid,
      group_pub: answer.group_key,
      group_seed: null,
      platform: 'mac',
      via: 'socket',
    },
    proof: answer.group_proof,
  };
}

/**
 * The proof covers the person, app, device key and time, so these must be the very values that
 * were signed. The device id and label are not part of it.
 */
function joinBody({ group, proof }: Vouching, deviceKey: string, time: number): JsonRecord {
  return {
    app: appFlavor(),
    device_id: deviceId(),
    device_key: deviceKey,
    device_label: deviceLabel().slice(0, MAX_LABEL_LENGTH),
    group_key: group.group_pub,
    person_uid: group.person_uid,
    time,
    group_proof: proof,
  };
}

function joinWords(code: number | null, message: string): string {
  if (isKeyOf(code, JOIN_WORDS)) return JOIN_WORDS[code];
  return message.trim() || 'Could not continue with that sign-in — sign in here instead.';
}

/**
 * A 200 counts only with both a token and a person. Without them its message is dropped, so a
 * success text never appears as the reason for a refusal. 429 is handled before the code is looked
 * up, so the service's own message on waiting wins.
 */
function joinAnswer({ status, data, message, code }: Answer): { ok: true; signIn: JsonRecord } | Refusal {
  const signIn = record(data);
  if (status === 200 && textOrNull(signIn.token) && isRecord(signIn.person)) return { ok: true, signIn };
  if (status === 429) return refusal(message.trim() || 'Too many attempts — wait a few minutes and try again.', code);
  return refusal(joinWords(code, status === 200 ? '' : message), code);
}

/**
 * Over the socket there is no item, so only the local record is made. With apps [A, B], joining as
 * C writes [A, B, C]; an edition already listed leaves the item as it is.
 */
function recordJoin(signIn: JsonRecord, { group }: Vouching, item: SharedItem | null): void {
  const app = appFlavor();
  const known = deviceGroupOf(signIn.device_group);
  if (known) rememberJoinedGroup({ ...group, group_uid: known.uid, label: known.label });
  if (item && !item.apps.includes(app)) writeShared({ ...item, apps: [...item.apps, app] });
  log.info(`[one-login] ${app} joined the sign-in on this Mac (${group.via})`);
}

export async function join(): Promise<SignedIn | JoinRefusal> {
  if (isKnownOff()) return refusal(JOIN_WORDS[NOT_OPEN], NOT_OPEN);
  if (isSignedIn()) return refusal('This app is already signed in.');
  // Read once, so the name in the prompt and the seed that signs belong to the same person.
  const item = itemOfSisterApp();
  const unconfirmed = await touchIdRefusal(item?.name || 'the person signed in to Tolvik on this Mac');
  if (unconfirmed) return unconfirmed;

  // The private half stays in this function until the service has accepted the public one, and
  // then goes to finishSignIn. A refused join leaves no key to clean up.
  const { publicKey, pkcs8 } = newDeviceKey();
  // Taken once and passed on to both the proof and the request body, which have to agree on it.
  const time = serverNowSec();
  const vouching = item ? vouchWithItem(item, publicKey, time) : await askHolderToVouch(publicKey, time);
  if ('error' in vouching) return vouching;

  const answer = await postJson(personUrl('auth/join'), joinBody(vouching, publicKey, time)).catch(() => null);
  if (!answer) return refusal('No internet — connect once to continue. Your data stays on this Mac.');
  const joined = joinAnswer(answer);
  if (!joined.ok) {
    log.warn(`[one-login] join refused (${statusWords(answer)})`);
    return joined;
  }
  const result = await finishSignIn(joined.signIn, pkcs8);
  // Last on purpose: a sign-in that could not be finished must not list this edition in the shared
  // item or leave a group behind.
  if (result.ok) recordJoin(joined.signIn, vouching, item);
  return result;
}
