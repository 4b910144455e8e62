/*
 * Turns the step-up status and the passkey capabilities into the sheet's sentences. Whether a code
 * is accepted is decided once, and the passkey note builds on it.
 */
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { StepUpStatus } from '#core/sign-in/step-up';
import { plural } from '#shared/text';
import { passkeyNote } from '../sign-in/words';
import { clockTime } from '../times';

/** A service that names no proofs takes the authenticator's code. */
export function takesCode(caps: PasskeyCaps | null): boolean {
  // Null capabilities and an empty list both make the first test true.
  return !caps?.stepUpMethods.length || caps.stepUpMethods.includes('code');
}

export function stepUpLead(stepUp: StepUpStatus | null, withPasskey: boolean): string {
  // A null status also lands here and reads "ends soon", as does one without an end time.
  if (stepUp?.state !== 'paused') {
    const when = stepUp?.until ? ` at ${clockTime(stepUp.until)}` : ' soon';
    return `Your Tolvik admin access ends${when}. Renew it now for 12 hours — nothing pauses.`;
  }
  // Five companies with three names give " (A, B, C and 2 more)"; with no names the whole bracket
  // is dropped.
  const { companies, names } = stepUp;
  const more = companies > names.length ? ` and ${companies - names.length} more` : '';
  const which = names.length > 0 ? ` (${names.join(', ')}${more})` : '';
  const how = withPasskey ? 'as soon as you confirm it’s you' : 'as soon as you enter the code';
  return `Sync is paused for ${plural(companies, 'company', 'companies')}${which} — your Tolvik admin access ended after 12 hours. Nothing is lost: everything that waited is sent ${how}.`;
}

export function noPasskeyWords(caps: PasskeyCaps): string {
  return `${passkeyNote(caps)}.${takesCode(caps) ? ' Use your code meanwhile.' : ' Sign in again meanwhile.'}`;
}
