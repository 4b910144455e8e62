/** The one keychain item that all the editions on a Mac can read. */
import { nativePasskeys } from '#core/base/native-addon';
import { publicKeyB64 } from '#core/network/ed25519';
import { now, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { type AppFlavor, appFlavor } from '#shared/edition';
import { isUuid, list, parseJson, record, textOrNull } from '#shared/values';
import { isMacApp, keyOfStoredSeed, validKey } from './keys';
import type { GroupPerson } from './store';

const UNSUPPORTED = 'unsupported';
/** An edition that was deleted while signed in never takes itself out of the item. */
const GONE_AFTER_MS = 30 * DAY_MS;

export interface SharedItem extends GroupPerson {
  v: 1;
  group_uid: string;
  group_pub: string;
  group_seed: string;
  platform: 'mac';
  /** In the order in which they joined. */
  apps: AppFlavor[];
  /** The edition that made the group. */
  holder_app: AppFlavor;
  /** When each edition last ran while signed in. Older versions do not say. */
  seen: Partial<Record<AppFlavor, string>>;
  updated_at: string;
}

/** Null unless the item is whole and its seed gives its public key. */
export function parseSharedItem(json: string | undefined): SharedItem | null {
  const given = record(parseJson(json));
  const { person_uid, group_uid, group_pub, group_seed, holder_app } = given;
  if (given.v !== 1 || !isUuid(person_uid) || typeof group_uid !== 'string' || !group_uid) return null;
  if (!validKey(group_pub) || typeof group_seed !== 'string') return null;
  const key = keyOfStoredSeed(group_seed);
  if (!key || publicKeyB64(key) !== group_pub) return null;
  return {
    v: 1,
    person_uid: person_uid.toLowerCase(),
    name: textOrNull(given.name),
    email: textOrNull(given.email),
    group_uid,
    group_pub,
    group_seed,
    platform: 'mac',
    apps: unique(list(given.apps).filter(isMacApp)),
    holder_app: isMacApp(holder_app) ? holder_app : 'quendrill',
    seen: Object.fromEntries(
      Object.entries(record(given.seen)).filter(([app, at]) => isMacApp(app) && typeof at === 'string'),
    ),
    updated_at: textOrNull(given.updated_at) ?? '',
  };
}

export function encodeSharedItem(item: SharedItem): string {
  return JSON.stringify(item);
}

/** The status is "ok" with an item, "none" without a usable one, or the add-on's word for what went wrong. */
export function readShared(): { status: string; item: SharedItem | null } {
  const { status, data } = nativePasskeys()?.sharedItemRead?.() ?? { status: UNSUPPORTED };
  if (status !== 'ok') return { status, item: null };
  const item = parseSharedItem(data);
  return { status: item ? 'ok' : 'none', item };
}

function seenAt({ seen, updated_at }: SharedItem, app: AppFlavor): string {
  return seen[app] ?? updated_at;
}

function appsInUse(item: SharedItem): AppFlavor[] {
  return item.apps.filter((app) => now() - Date.parse(seenAt(item, app)) < GONE_AFTER_MS);
}

/** The sister editions that still use it. */
export function otherApps(item: SharedItem): AppFlavor[] {
  return appsInUse(item).filter((app) => app !== appFlavor());
}

/** Writing also says that this edition is in use. */
export function writeShared(given: SharedItem): string {
  const at = nowIso();
  const seen = Object.fromEntries(given.apps.map((app) => [app, app === appFlavor() ? at : seenAt(given, app)]));
  const item = { ...given, seen, updated_at: at };
  return nativePasskeys()?.sharedItemWrite?.(encodeSharedItem(item)).status ?? UNSUPPORTED;
}

export function deleteShared(): string {
  return nativePasskeys()?.sharedItemDelete?.().status ?? UNSUPPORTED;
}
