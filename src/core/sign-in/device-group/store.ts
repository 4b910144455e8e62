/** This edition's own record of its device group. */
import type { KeyObject } from 'node:crypto';
import { removePath } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { encryptionAvailable, identityPath, readSealedFile, writeSealedFile } from '#core/identity/sealed-files';
import type { Person } from '#core/identity/session-store';
import { errorText } from '#shared/errors';
import { isRecord, parseJson, record, text, textOrNull } from '#shared/values';
import { keyOfStoredSeed } from './keys';

const GROUP_FILE = 'device-group.bin';

/** Where the sister editions find the group. */
export type GroupVia = 'keychain' | 'socket';

export interface DeviceGroup {
  person_uid: string;
  group_uid: string;
  group_pub: string;
  /** Null in an edition that joined over the socket and never held the key. */
  group_seed: string | null;
  platform: 'mac';
  label: string | null;
  via: GroupVia;
}

/** What the editions tell each other of the signed-in person. */
export interface GroupPerson {
  person_uid: string;
  name: string | null;
  email: string | null;
}

/** `group` is undefined until the file has been read. */
const state = perRun<{ group?: DeviceGroup | null }>(() => ({}));

function parseGroup(stored: unknown): DeviceGroup | null {
  if (!isRecord(stored)) return null;
  return {
    person_uid: text(stored.person_uid),
    group_uid: text(stored.group_uid),
    group_pub: text(stored.group_pub),
    group_seed: textOrNull(stored.group_seed),
    platform: 'mac',
    label: textOrNull(stored.label),
    via: stored.via === 'socket' ? 'socket' : 'keychain',
  };
}

export function loadGroup(): DeviceGroup | null {
  const held = state();
  if (held.group === undefined) held.group = parseGroup(parseJson(readSealedFile(GROUP_FILE)));
  return held.group;
}

export function saveGroup(group: DeviceGroup): void {
  if (!encryptionAvailable()) throw new Error('Secure storage is unavailable on this Mac');
  writeSealedFile(GROUP_FILE, JSON.stringify(group));
  state().group = group;
}

export function clearGroup(): void {
  removePath(identityPath(GROUP_FILE));
  state().group = null;
}

/** A join that has succeeded stands, even when its group cannot be stored. */
export function rememberJoinedGroup(group: DeviceGroup): void {
  try {
    saveGroup(group);
  } catch (error) {
    log.warn(`[one-login] the device group was not kept: ${errorText(error, 120)}`);
  }
}

export function groupKey(): KeyObject | null {
  return keyOfStoredSeed(loadGroup()?.group_seed ?? null);
}

/** A group as the network service describes one. */
export function deviceGroupOf(value: unknown): { uid: string; platform: string; label: string | null } | null {
  const { uid, platform, label } = record(value);
  if (typeof uid !== 'string' || !uid) return null;
  return { uid, platform: textOrNull(platform) ?? 'mac', label: textOrNull(label) };
}

export function groupPersonOf({ uid, name, emails }: Person): GroupPerson {
  const address = emails.find(({ confirmed }) => confirmed) ?? emails[0];
  return { person_uid: uid, name, email: address?.email ?? null };
}
