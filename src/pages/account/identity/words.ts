import type { SignInStatus } from '#core/sign-in/session';
import { SERVICE_NAME } from '#shared/addresses';

export type Person = NonNullable<SignInStatus['person']>;

/** The first confirmed address, else the first, else the empty text. */
export function mainEmail(person: Person | null | undefined): string {
  const emails = person?.emails ?? [];
  return (emails.find(({ confirmed }) => confirmed) ?? emails[0])?.email ?? '';
}

/** The person's name, else their first address, else the empty text. */
export function nameOrEmail(person: Person | null | undefined): string {
  return person?.name || person?.emails[0]?.email || '';
}

/** The person, as long as their sign-in works. */
export function signedInPerson(status: SignInStatus | null): Person | null {
  return status?.state === 'active' ? status.person : null;
}

export function hasLapsed(status: SignInStatus | null): boolean {
  return status?.state === 'expired' || status?.state === 'revoked';
}

export function signInAgainWords(state: SignInStatus['state'] | undefined): string {
  if (state === 'revoked') return `This Mac was signed out on ${SERVICE_NAME} — sign in again to sync.`;
  if (state === 'signed-out') return 'Sign in to Tolvik to share your changes — everything on this Mac stays.';
  return 'Your sign-in has expired — sign in again to sync.';
}
