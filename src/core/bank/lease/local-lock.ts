/** Advisory lock files in a folder that the editions on one computer share. Device leases make them unnecessary. */
import { join } from 'node:path';
import { OWNER_ONLY, readJsonFile, removePath, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { hasFeature } from '#core/identity/features';
import { uidOf } from '#core/network/company-calls';
import { deviceId, deviceLabel } from '#core/network/installation';
import { isPrimary } from '#core/store/companies';
import { get, list } from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { isConnectionUid } from '#shared/connection-uid';
import { appFlavor } from '#shared/edition';
import { errorCode, errorText } from '#shared/errors';
import { isPositiveInteger, record, text, textOrNull } from '#shared/values';
import { type LeaseInfo, toInfo } from './records';

interface LocalLock {
  app: string;
  pid: number;
  device_id: string;
  acquired_at: string | null;
}

export function deviceLeasesOn(): boolean {
  return hasFeature('device_sessions');
}

/** Null when the managed client has no company uid. */
export function lockKeyOf(mcId: number): string | null {
  const uid = uidOf(mcId);
  const connectionUid = get(mcId)?.connection_uid;
  return uid && isConnectionUid(connectionUid) && !isPrimary(mcId) ? `${uid}.${connectionUid}` : uid;
}

function lockPath(key: string): string {
  return join(host().app.path('appData'), 'Tolvik', 'bank-locks', `${key.toLowerCase()}.json`);
}

/** A file that cannot be read is no lock. */
function readLock(key: string): LocalLock | null {
  try {
    const { app, pid, device_id, acquired_at } = record(readJsonFile(lockPath(key)));
    if (!isPositiveInteger(pid)) return null;
    return { app: text(app), pid, device_id: text(device_id), acquired_at: textOrNull(acquired_at) };
  } catch {
    return null;
  }
}

function isOwn(lock: LocalLock): boolean {
  return lock.pid === process.pid && lock.app === appFlavor();
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/** The running app on this computer, other than this one, that holds the bank. */
export function otherLocalHolder(key: string): LeaseInfo | null {
  const lock = deviceLeasesOn() ? null : readLock(key);
  return lock && !isOwn(lock) && isAlive(lock.pid) ? toInfo({ ...lock, device_label: deviceLabel() }) : null;
}

export function writeLocalLock(key: string): void {
  if (deviceLeasesOn()) return;
  try {
    const lock: LocalLock = { app: appFlavor(), pid: process.pid, device_id: deviceId(), acquired_at: nowIso() };
    writeFileAtomic(lockPath(key), JSON.stringify(lock), OWNER_ONLY);
  } catch (error) {
    log.warn(`[bankLease] local lock not written: ${errorText(error, 200)}`);
  }
}

/** Removes the managed client's lock when it is this process's own. */
export function dropLocalLock(mcId: number): void {
  const key = lockKeyOf(mcId);
  const lock = key && readLock(key);
  try {
    if (lock && isOwn(lock)) removePath(lockPath(key));
  } catch {
    // A lock left behind stops counting when this process ends.
  }
}

/** Network leases stay: the next launch reclaims them. */
export function releaseLocalLocksOnQuit(): void {
  for (const { id } of list()) dropLocalLock(id);
}
