/** The page's model of who is signed in and what they may do in each company. */

import type { AccessRecord } from '#core/identity/access';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { SignInStatus } from '#core/sign-in/session';
import type { StepUpStatus } from '#core/sign-in/step-up';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { listeners } from '#pages/kit/listeners';
import { companyOf } from '#pages/shell/shell-navigator';
import { ABILITIES, type Ability } from '#shared/abilities';
import { unique } from '#shared/collections';
import { openStepUpSheet } from '../step-up';
import { openSignIn } from './opener';
import { signInAgainWords } from './words';

let status: SignInStatus | null = null;
let access: readonly AccessRecord[] = [];
let stepUp: StepUpStatus | null = null;
let passkeyRenews = false;
const identityListeners = listeners();
const sessionListeners = listeners();

export const onIdentity = identityListeners.add;
/** Like `onIdentity`, but hears of a new session state at once, before the grants have been read again. */
export const onSession = sessionListeners.add;

/** Reads the session and the grants again. A read that fails keeps what was known. */
export const reloadIdentity = coalesced(async () => {
  [status, access] = await Promise.all([
    bridge.sessionStatus().catch(() => status),
    bridge.accountAccessList().catch(() => access),
  ]);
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
  bridge.onStepUpOpen(openStepUpSheet);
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

export function openSignInAgain(): void {
  openSignIn(status?.person?.emails[0]?.email, signInAgainWords(status?.state));
}

export function allAccess(): readonly AccessRecord[] {
  return access;
}

/** The grant on the company of a bank record. A company of this Mac alone has none. */
export function accessFor(mcId: number | null): AccessRecord | null {
  if (mcId === null) return null;
  const company = companyOf(mcId);
  return access.find(({ managedClientId }) => managedClientId === company) ?? null;
}

/** Whether the person certainly has no part in the company, which a colleague's sign-in brought to this Mac. */
export function isColleagues(mcId: number): boolean {
  return status?.colleagues.includes(mcId) === true;
}

/** Whoever holds a company's own key is not limited by a role. */
export function effectiveAbilities(grant: AccessRecord): readonly string[] {
  return grant.via === 'key' ? unique([...grant.abilities, ...ABILITIES.map(({ id }) => id)]) : grant.abilities;
}

/** Decides what a screen offers. The core checks again when the person acts. */
export function can(mcId: number | null, ability: Ability): boolean {
  const grant = accessFor(mcId);
  return !grant || (grant.state !== 'frozen' && effectiveAbilities(grant).includes(ability));
}

/** The companies that an administrator may open and that are not on this Mac yet. */
export function lazyCompanies(): AccessRecord[] {
  return access.filter(({ state }) => state === 'lazy');
}
