/*
 * Connects the operations that the bridge declares to the identity modules that carry them out. A
 * call arrives with its sender first, which the entries ignore; most of them turn the remaining
 * arguments into plain text, ids or booleans and pass them on. The result goes back as the module
 * gave it, and the table keeps no state. Only signing out of the whole device takes two steps, in
 * a helper of its own.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf, text, textOrNull } from '#shared/values';
import { aboutInfo, reportMailto, revealInbox } from './about';
import { listAccess } from './access';
import { materializeOnOpen, refreshCompanies } from './companies';
import { type DeviceSignOut, deviceGroupStatus, signOutDevice } from './device-group';
import { join, joinOffer } from './device-group/join';
import { featureFlags } from './features';
import { chooseOfflineRoute } from './one-sign-in';
import * as passkeys from './passkeys';
import * as accountPasskeys from './passkeys/account';
import { passkeyCaps } from './passkeys/capabilities';
import { resend, start, verify } from './password-sign-in';
import * as paymentKey from './payment-key';
import { type PeopleOperation, peopleCall } from './people';
import { signOut, status } from './session';
import { authOptions, openSignInMethodsPage, signinMethods, signinMethodsOffered } from './sign-in-methods';
import { providerCancel, providerReopen, providerSignIn } from './sign-in-methods/provider';
import { qrStart, qrStop } from './sign-in-methods/qr';
import { signupStart, signupVerify } from './sign-in-methods/sign-up';
import { getIssuer } from './statement-keys/issuer';
import { stepUpNow, submitStepUp } from './step-up';

/** This app signs out even when the others on the Mac could not be signed out with it. */
async function signOutEveryApp(removeData: boolean): Promise<DeviceSignOut> {
  // The outcome is returned to the caller but not examined here, so a group that reports a failure
  // does not keep `signOut` from running.
  const group = await signOutDevice();
  await signOut({ removeData });
  return group;
}

/**
 * `satisfies` makes the compiler check the table against `Operations` while each entry keeps its
 * own inferred type. The parameter types are not checked when a call arrives, which is why
 * arguments are converted.
 */
export const identityOperations = {
  // Wrapped and not passed by name, as otherwise the sender would become the first argument of the
  // module's function. The same holds for the other entries without parameters.
  sessionStatus: () => status(),
  sessionStart: (_sender: Sender, email: string, password: string) => start(text(email), text(password)),
  // `code` may be missing, but `verify` is still given a string.
  sessionVerify: (_sender: Sender, challenge: string, code?: string) => verify(text(challenge), text(code)),
  sessionResend: (_sender: Sender, challenge: string) => resend(text(challenge)),
  // Data is removed only when `removeData` is given and truthy; a call without options keeps it.
  // This signs out one app, `sessionSignOutDevice` the group as well.
  sessionSignOut: (_sender: Sender, options?: { removeData?: boolean }) =>
    signOut({ removeData: Boolean(options?.removeData) }),
  sessionJoinOffer: () => joinOffer(),
  sessionJoin: () => join(),
  sessionDeviceGroup: () => deviceGroupStatus(),
  sessionSignOutDevice: (_sender: Sender, options?: { removeData?: boolean }) =>
    signOutEveryApp(Boolean(options?.removeData)),
  sessionOfflineRoute: () => chooseOfflineRoute(),

  companiesRefresh: () => refreshCompanies(),
  companiesOpen: (_sender: Sender, companyUid: string) => materializeOnOpen(text(companyUid)),
  accountAccessList: () => listAccess(),
  featureFlags: () => featureFlags(),

  stepUpStatus: () => stepUpNow(),
  stepUpSubmit: (_sender: Sender, code: string) => submitStepUp(text(code)),

  signinOptions: () => authOptions(),
  signinQrStart: () => qrStart(),
  signinQrStop: () => qrStop(),
  signinProvider: (_sender: Sender, purpose: string) => providerSignIn(text(purpose)),
  signinProviderCancel: () => providerCancel(),
  signinProviderReopen: () => providerReopen(),
  signupStart: (_sender: Sender, email: string) => signupStart(text(email)),
  // All four are strings, so the compiler would not notice two of them swapped. Their order must
  // match that of the module's `signupVerify`.
  signupVerify: (_sender: Sender, challenge: string, code: string, name: string, password: string) =>
    signupVerify(text(challenge), text(code), text(name), text(password)),
  signinMethods: () => signinMethods(),
  signinMethodsOffered: () => signinMethodsOffered(),
  signinMethodsOpen: () => openSignInMethodsPage(),

  passkeyCaps: () => passkeyCaps(),
  // `passkeys` handles signing in, the step-up and its cancelling, while `accountPasskeys` handles
  // the list of passkeys on the account.
  passkeySignIn: () => passkeys.signIn(),
  passkeyStepUp: () => passkeys.stepUp(),
  passkeyCancel: () => passkeys.cancel(),
  passkeyReopen: () => passkeys.reopen(),
  passkeyList: () => accountPasskeys.list(),
  // A passkey added without a name is passed on with an empty one, never null.
  passkeyAdd: (_sender: Sender, name?: string) => accountPasskeys.add(textOrNull(name) ?? ''),
  passkeyRemove: (_sender: Sender, id: number) => accountPasskeys.remove(idOf(id)),

  paymentKeyStatus: () => paymentKey.status(),
  paymentKeySetUp: () => paymentKey.setUp(),
  paymentKeyRemove: () => paymentKey.remove(),

  // The name and its arguments go on unconverted, unlike in the other entries, because their
  // number and kinds depend on the operation. What they may be is for `peopleCall` to decide.
  peopleCall: (_sender: Sender, name: PeopleOperation, ...args: unknown[]) => peopleCall(name, ...args),
  issuerGet: () => getIssuer(),
  aboutInfo: () => aboutInfo(),
  aboutReport: () => reportMailto(),
  inboxReveal: (_sender: Sender, id: number) => revealInbox(idOf(id)),
} satisfies Operations;
