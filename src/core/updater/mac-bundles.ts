/** Application bundles on macOS: the running one, the new one, and what their property lists and signatures say. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { removePath } from '#core/base/files';
import { host } from '#core/base/host';
import { now } from '#shared/clock';
import { APPLE_TEAM_ID, appBundleId, appDisplayName } from '#shared/edition';
import { errorText } from '#shared/errors';
import { record, trimmedOrNull } from '#shared/values';
import { machine } from './machine';
import { updaterLog } from './report';

export type SignatureCheck = { ok: true; reason: null } | { ok: false; reason: string };

/** The running bundle; null when the program lies in none. */
export function computeDestApp(): string | null {
  for (let folder = dirname(machine().executable); folder !== dirname(folder); folder = dirname(folder)) {
    if (folder.endsWith('.app')) return folder;
  }
  return null;
}

/** macOS runs an app that was never moved out of its download location from a temporary copy. */
export function isTranslocated(bundle: string): boolean {
  return bundle.includes('/AppTranslocation/');
}

export function bundleInfo(bundle: string, key: string): string | null {
  try {
    return trimmedOrNull(machine().run('/usr/bin/defaults', ['read', join(bundle, 'Contents', 'Info'), key]));
  } catch {
    return null;
  }
}

export function bundleVersion(bundle: string): string | null {
  return bundleInfo(bundle, 'CFBundleShortVersionString');
}

/** Where the system's update framework stages updates and keeps its state. */
export function frameworkCache(): string {
  return join(machine().home, 'Library', 'Caches', `${appBundleId()}.ShipIt`);
}

/** A bundle of exactly that version: one that is staged already, else the one in the downloaded archive. */
export function resolveNewBundle(version: string, archive: string): string | null {
  for (const candidates of [stagedBundles, () => unpackedBundles(archive)]) {
    try {
      const found = candidates().find((bundle) => bundleVersion(bundle) === version);
      if (found) return found;
    } catch (error) {
      updaterLog().warn(`looking for the new bundle failed — ${errorText(error, 200)}`);
    }
  }
  return null;
}

/** Apple's chain through its Developer ID authority to an application certificate of the team, for this app alone. */
export function updateRequirement(bundleId: string, teamId: string = APPLE_TEAM_ID): string {
  if (!/^[A-Za-z0-9.-]+$/.test(bundleId)) throw new Error(`not a bundle id: ${bundleId}`);
  if (!/^[A-Z0-9]{10}$/.test(teamId)) throw new Error(`not a team id: ${teamId}`);
  return [
    'anchor apple generic',
    `identifier "${bundleId}"`,
    'certificate 1[field.1.2.840.113635.100.6.2.6] exists',
    'certificate leaf[field.1.2.840.113635.100.6.1.13] exists',
    `certificate leaf[subject.OU] = "${teamId}"`,
  ].join(' and ');
}

export function signedByTolvik(bundle: string, bundleId: string): SignatureCheck {
  try {
    machine().run('/usr/bin/codesign', ['--verify', '--deep', '--strict', `-R=${updateRequirement(bundleId)}`, bundle]);
    return { ok: true, reason: null };
  } catch (error) {
    const output = trimmedOrNull(record(error).stderr) ?? errorText(error).trim();
    const lastLine = output.split('\n').at(-1)?.slice(0, 200);
    return { ok: false, reason: lastLine || 'the signature does not satisfy Tolvik’s requirement' };
  }
}

function bundleIn(folder: string): string {
  return join(folder, `${appDisplayName()}.app`);
}

/** Newest first. */
function stagedBundles(): string[] {
  const cache = frameworkCache();
  if (!existsSync(cache)) return [];
  return readdirSync(cache)
    .filter((name) => name.startsWith('update.'))
    .map((name) => bundleIn(join(cache, name)))
    .filter(existsSync)
    .sort((a, b) => statSync(b).mtimeMs - statSync(a).mtimeMs);
}

function unpackedBundles(archive: string): string[] {
  if (!existsSync(archive)) return [];
  const folder = join(host().app.path('temp'), `tolvik-update-${now()}`);
  removePath(folder);
  machine().run('/usr/bin/ditto', ['-x', '-k', archive, folder]);
  return [bundleIn(folder)].filter(existsSync);
}
