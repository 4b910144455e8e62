/** One sign-in for all the maker's editions on a Mac: making the device group, and signing the Mac out of it. */

import { background, backgroundEvery } from '#core/base/background';
import { base64url, fromBase64url } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasFeature, onFeaturesChanged } from '#core/identity/features';
import { currentPersonUid, loadSession, type Person } from '#core/identity/session-store';
import { type Answer, personCall, statusWords } from '#core/network/client';
import { publicKeyB64 } from '#core/network/ed25519';
import { personUrl } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { SerialQueues } from '#shared/async';
import { now, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { appFlavor } from '#shared/edition';
import { errorText } from '#shared/errors';
import { numberOr, record } from '#shared/values';
import { askHolder, startSharedSocket, stopSharedSocket } from '../shared-socket';
import { groupKeyFromSeed, newGroupSeed } from './keys';
import { deleteShared, otherApps, readShared, type SharedItem, writeShared } from './shared-item';
import {
  clearGroup,
  type DeviceGroup,
  deviceGroupOf,
  type GroupVia,
  groupPersonOf,
  loadGroup,
  saveGroup,
} from './store';

/** Only a sign-in this young may found a group, because the group then stands in for the password. */
const GROUP_FRESH_MS = 15 * MINUTE_MS;
/** Somebody waits for it, and this app signs out in any case. */
const LONGEST_ENDING_MS = 4 * SECOND_MS;

export type GroupOutcome =
  'off' | 'signed-out' | 'joined' | 'kept' | 'too-late' | 'separate' | 'failed' | 'refused' | 'attached' | 'created';

export interface DeviceGroupStatus {
  uid: string;
  label: string | null;
  via: GroupVia;
}

export interface DeviceSignOut {
  ok: boolean;
  /** How many sign-ins the service ended. */
  signedOut: number;
  error?: string;
}

type HeldGroup = Omit<DeviceGroup, 'via'> & { group_seed: string };
type Registered = { uid: string; label: string | null; isNew: boolean };

const turns = perRun(() => new SerialQueues<'group'>());

async function isHeldBySisterApp(personUid: string): Promise<boolean> {
  const answer = await askHolder({ v: 1, kind: 'offer', app: appFlavor() });
  return answer?.kind === 'offer' && answer.person_uid === personUid;
}

/** Puts this sign-in into the group of that key, which the service makes when it does not know it. */
async function register(group_pub: string): Promise<Registered | 'failed' | 'refused'> {
  let answer: Answer;
  try {
    answer = await personCall('POST', personUrl('devices/group'), null, { group_key: group_pub, platform: 'mac' });
  } catch (error) {
    log.warn(`[one-login] devices/group not reached: ${errorText(error, 120)}`);
    return 'failed';
  }
  const { device_group, created } = record(answer.data);
  const known = answer.status === 200 ? deviceGroupOf(device_group) : null;
  if (known) return { ...known, isNew: created !== false };
  log.warn(`[one-login] devices/group refused (${statusWords(answer)}) — this app stays signed in on its own`);
  return 'refused';
}

/** Answers where the sister apps will find the group. */
function shareInKeychain(person: Person, group: HeldGroup, attached: SharedItem | null): GroupVia {
  const status = writeShared({
    v: 1,
    ...groupPersonOf(person),
    group_uid: group.group_uid,
    group_pub: group.group_pub,
    group_seed: group.group_seed,
    platform: 'mac',
    apps: unique([...(attached?.apps ?? []), appFlavor()]),
    holder_app: attached?.holder_app ?? appFlavor(),
    seen: attached?.seen ?? {},
    updated_at: nowIso(),
  });
  if (status === 'ok') return 'keychain';
  log.warn(
    `[one-login] the shared Keychain item could not be written (${status}) — sister apps ask this app over the socket`,
  );
  return 'socket';
}

async function makeGroup(person: Person): Promise<GroupOutcome> {
  const { status, item } = readShared();
  const hasKeychain = status === 'ok' || status === 'none';
  if (!hasKeychain && (await isHeldBySisterApp(person.uid))) return 'separate';

  const attached = item?.person_uid === person.uid ? item : null;
  const seed = attached ? fromBase64url(attached.group_seed) : newGroupSeed();
  const group_pub = publicKeyB64(groupKeyFromSeed(seed));
  const registered = await register(group_pub);
  if (typeof registered === 'string') return registered;
  // A key stored after a sign-out would let the other editions continue as the person who has just left.
  if (currentPersonUid() !== person.uid) return 'signed-out';

  const group: HeldGroup = {
    person_uid: person.uid,
    group_uid: registered.uid,
    group_pub,
    group_seed: base64url(seed),
    platform: 'mac',
    label: registered.label,
  };
  const via = hasKeychain ? shareInKeychain(person, group, attached) : 'socket';
  try {
    saveGroup({ ...group, via });
  } catch (error) {
    log.warn(`[one-login] the device group was not kept: ${errorText(error, 120)}`);
    return 'failed';
  }
  if (via === 'socket') await startSharedSocket();
  const ownWord = registered.isNew ? 'made' : 'kept';
  log.info(`[one-login] device group ${attached ? 'joined' : ownWord} (${via})`);
  return attached ? 'attached' : 'created';
}

/** The service ends with a group only the sign-ins that are in it, and each sign-in is a new one to it. */
async function rejoin(group: DeviceGroup): Promise<void> {
  const registered = await register(group.group_pub);
  if (typeof registered === 'string' || registered.uid === group.group_uid) return;
  if (loadGroup() !== group) return;
  // The group had ended, and the service has made another for the same key.
  saveGroup({ ...group, group_uid: registered.uid, label: registered.label });
  const { item } = readShared();
  if (item?.group_pub === group.group_pub) writeShared({ ...item, group_uid: registered.uid });
}

async function ensure(signInAnswer: unknown): Promise<GroupOutcome> {
  if (!hasFeature('device_sessions')) return 'off';
  const session = loadSession();
  if (session?.state !== 'active') return 'signed-out';
  if (record(signInAnswer).via === 'join') return 'joined';

  const stored = loadGroup();
  if (stored?.person_uid === session.person.uid) {
    if (signInAnswer !== undefined) await rejoin(stored);
    const item = sharedItemOf(stored);
    if (item) writeShared(item);
    if (stored.group_seed && stored.via === 'socket') await startSharedSocket();
    return 'kept';
  }
  if (stored) clearGroup();
  if (now() - Date.parse(session.signedInAt) <= GROUP_FRESH_MS) return makeGroup(session.person);
  log.info('[one-login] signed in before one sign-in per Mac was on — the device group is made at the next sign-in');
  return 'too-late';
}

/** A first sign-in also turns the switch on, so two calls meet. They take turns, or each would found a group. */
export function ensureDeviceGroup(signInAnswer?: unknown): Promise<GroupOutcome> {
  return turns().run('group', () => ensure(signInAnswer));
}

/** Sets the group up now, and follows its switch from then on. */
export function startDeviceGroup(): void {
  background('[one-login] device group', () => ensureDeviceGroup());
  backgroundEvery(DAY_MS, '[one-login] device group', () => ensureDeviceGroup());
  onFeaturesChanged((flags, previous) => {
    if (flags.device_sessions === previous.device_sessions) return;
    return flags.device_sessions ? ensureDeviceGroup() : stopSharedSocket();
  });
}

export function deviceGroupStatus(): DeviceGroupStatus | null {
  const group = hasFeature('device_sessions') ? loadGroup() : null;
  if (!group || group.person_uid !== currentPersonUid()) return null;
  return { uid: group.group_uid, label: group.label, via: group.via };
}

function sharedItemOf(group: DeviceGroup | null): SharedItem | null {
  const { item } = readShared();
  return item && item.group_uid === group?.group_uid ? item : null;
}

/** Ends the shared sign-in at the service when no other app uses it. Answers whether that has signed this app out. */
export async function endUnsharedGroup(): Promise<boolean> {
  const group = loadGroup();
  const item = sharedItemOf(group);
  return group !== null && item !== null && otherApps(item).length === 0 && (await endGroup(group.group_uid)).ok;
}

/** The other apps keep the shared key. Without any it goes, as whoever opens this one could continue with it. */
export function forgetGroupOnSignOut(): void {
  const item = sharedItemOf(loadGroup());
  const apps = item ? otherApps(item) : [];
  if (item && apps.length > 0) writeShared({ ...item, apps });
  else if (item) deleteShared();
  stopSharedSocket();
  clearGroup();
}

/** No app on this Mac can continue with the sign-in any more. */
export function forgetSharedGroup(): void {
  if (sharedItemOf(loadGroup())) deleteShared();
  stopSharedSocket();
  clearGroup();
}

async function endGroup(groupUid: string, timeoutMs?: number): Promise<DeviceSignOut> {
  const url = personUrl(`device-groups/${encodeURIComponent(groupUid)}`);
  const answer = await personCall('DELETE', url, null, undefined, { timeoutMs }).catch(() => null);
  if (answer?.status === 200) return { ok: true, signedOut: numberOr(record(answer.data).signed_out, 0) };
  const error = answer
    ? answer.message || `${SERVICE_NAME} answered HTTP ${answer.status}`
    : `${SERVICE_NAME} could not be reached — only this app is signed out. Sign out in the other Tolvik apps too.`;
  return { ok: false, signedOut: 0, error };
}

/** Signs every edition on this Mac out. The group is forgotten here whatever the service answers. */
export async function signOutDevice(): Promise<DeviceSignOut> {
  const group = hasFeature('device_sessions') ? loadGroup() : null;
  if (!group) return { ok: false, signedOut: 0, error: 'This Mac has no shared sign-in.' };
  const result = await endGroup(group.group_uid, LONGEST_ENDING_MS);
  forgetSharedGroup();
  return result;
}
