/** Which of the maker's desktop editions this build is, and who signs it. */
import manifest from '../../package.json' with { type: 'json' };
import { REVERSE_DOMAIN } from './addresses';

export const APP_FLAVORS = ['quendrill', 'thistlecomb', 'lanternwick'] as const;

export type AppFlavor = (typeof APP_FLAVORS)[number];

export const EDITION_NAMES: Record<AppFlavor, string> = {
  quendrill: 'Tolvik Quendrill',
  thistlecomb: 'Tolvik Thistlecomb',
  lanternwick: 'Tolvik Lanternwick',
};

/** The maker's Apple developer team. */
export const APPLE_TEAM_ID = 'T0LV1KTEAM';

export function appFlavor(): AppFlavor {
  return 'thistlecomb';
}

/** Whether this is the company workspace. */
export function isThistlecomb(): boolean {
  return appFlavor() === 'thistlecomb';
}

export function appDisplayName(): string {
  return EDITION_NAMES[appFlavor()];
}

export function appBundleId(): string {
  return `${REVERSE_DOMAIN}.${appFlavor()}`;
}

/** The version of these sources, which a host reports as the app's. The core asks its host. */
export function appVersion(): string {
  return manifest.version;
}
