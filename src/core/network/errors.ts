import { SERVICE_NAME } from '#shared/addresses';

/** What is said of any call that the service refuses because the person's sign-in has ended. */
export const SIGN_IN_EXPIRED = 'Your sign-in has expired — sign in to Tolvik again.';

/** What a page says of `NeedsSignIn`. A connection would not help. */
export const SIGN_IN_FIRST = `Sign in again to ${SERVICE_NAME} — this needs it.`;

/** A call needs a signed-in person, and there is none. */
export class NeedsSignIn extends Error {
  override readonly name = 'NeedsSignIn';
}

/** A call with an older company key needs the company's sync passphrase, and there is none. */
export class NeedsPassphrase extends Error {
  override readonly name = 'NeedsPassphrase';
}

/** Whether the person has something to do, as opposed to the network having failed. */
export function isCredentialGap(error: unknown): error is NeedsSignIn | NeedsPassphrase {
  return error instanceof NeedsSignIn || error instanceof NeedsPassphrase;
}

/** Queued changes must be signed, and nobody is signed in. They stay queued. */
export class NotSignedIn extends Error {
  override readonly name = 'NotSignedIn';
}
