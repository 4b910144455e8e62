/** The page's model of who is signed in. */

import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { SignInStatus } from '#core/sign-in/session';
import type { StepUpStatus } from '#core/sign-in/step-up';
import { readAccess } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { listeners } from '#pages/kit/listeners';
import { openSignIn } from './opener';
import { hasLapsed, signInAgainWords } from './words';

let status: SignInStatus | null = null;
let stepUp: StepUpStatus | null = null;
let passkeyRenews = false;
/** Whom the page was loaded for. */
let pageOwner: string | undefined;
const identityListeners = listeners();
const sessionListeners = listeners();

export const onIdentity = identityListeners.add;
/** Like `onIdentity`, but hears of a new session state at once, before the grants have been read again. */
export const onSession = sessionListeners.add;

/** Reads the session and the grants again. A read that fails keeps what was known. */
export const reloadIdentity = coalesced(async () => {
  [status] = await Promise.all([bridge.sessionStatus().catch(() => status), readAccess()]);
  tellSession();
});

async function readStepUp(): Promise<void> {
  const [next, caps] = await Promise.all([bridge.stepUpStatus().catch(() => stepUp), passkeyCapsOrNull()]);
  stepUp = next;
  passkeyRenews = caps?.stepUp === 'ready';
  tellSession();
}

function tellSession(): void {
  sessionListeners.tell();
  identityListeners.tell();
}

export function passkeyCapsOrNull(): Promise<PasskeyCaps | null> {
  return bridge.passkeyCaps().catch(() => null);
}

export function initIdentity(): void {
  void readStepUp();
  bridge.onStepUpChanged((next) => {
    stepUp = next;
    tellSession();
  });
  bridge.onSessionChanged((next) => {
    status = next;
    sessionListeners.tell();
    void readStepUp();
    void reloadIdentity();
  });
  bridge.onRecordsChanged((_company, kind) => {
    if (kind === 'account_profile' || kind === '*') void reloadIdentity();
  });
}

export function getStatus(): SignInStatus | null {
  return status;
}

/** From now on the page is that of whoever is signed in. */
export function claimPage(): void {
  pageOwner = status?.person?.uid;
}

/** For whoever signs in next the page loads anew, though parts of it may be drawn for them before that. */
export function isOwnPage(): boolean {
  return status?.person?.uid === pageOwner;
}

export function getStepUp(): StepUpStatus | null {
  return stepUp;
}

/** Whether a passkey can renew an administrator's access on this Mac. */
export function canRenewByPasskey(): boolean {
  return passkeyRenews;
}

export function stepUpVerb(): string {
  return passkeyRenews ? 'Renew' : 'Enter code';
}

export function openSignInAgain(): Promise<void> {
  return openSignIn(status?.person?.emails[0]?.email, signInAgainWords(status?.state));
}

/** Asks for the sign-in once it has ended. Answers whether it works now. */
export async function hasSignedIn(): Promise<boolean> {
  if (hasLapsed(status)) await openSignInAgain();
  return !hasLapsed(status);
}

/** Whether the person certainly has no part in the company, which a colleague's sign-in brought to this Mac. */
export function isColleagues(mcId: number): boolean {
  return status?.colleagues.includes(mcId) === true;
}
