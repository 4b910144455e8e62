/*
 * Words the state of updates in one phrase. A version waiting for a restart wins over everything
 * else, then a development build is named as such, and only then does the outcome of the last
 * check count, with words of its own when there has been none.
 */
import type { AboutInfo } from '#core/sign-in/about';

const AFTER_CHECK = {
  running: 'checking for updates…',
  succeeded: 'up to date',
  failed: 'the last check for updates failed',
};

export function updateWords({
  pendingVersion,
  packaged,
  lastCheckOutcome,
}: Pick<AboutInfo, 'pendingVersion' | 'packaged' | 'lastCheckOutcome'>): string {
  if (pendingVersion) return `${pendingVersion} is ready — restart to install it`;
  if (!packaged) return 'a development build';
  return lastCheckOutcome ? AFTER_CHECK[lastCheckOutcome] : 'not checked for updates yet';
}
