/*
 * Binds the operation names of the bridge to the functions that carry them out, grouped by
 * session, companies, step-up, sign-in methods, passkeys, payment key and the rest. The handlers
 * take the sender first and drop it, turn loosely typed arguments into plain strings, numbers or
 * booleans where they need it, and return what the called function returns. No state is kept here;
 * challenges, keys and hand-offs live in the modules behind. The two sign-outs are the exception
 * to plain forwarding, as they are wrapped so that the app finishes them before it ends.
 */
import type { Operations, Sender } from '#bridge/operations';
import { finishBeforeEnd } from '#core/base/lifecycle';
import { materializeOnOpen, refreshCompanies } from '#core/company/roster';
import { listAccess } from '#core/identity/access';
import { featureFlags } from '#core/identity/features';
import { chooseOfflineRoute } from '#core/identity/one-sign-in';
import * as paymentKey from '#core/identity/payment-key';
import { type PeopleOperation, peopleCall } from '#core/identity/people';
import { getIssuer } from '#core/identity/statement-keys/issuer';
import { idOf, text, textOrNull } from '#shared/values';
import { aboutInfo, reportMailto, revealInbox } from './about';
import { type DeviceSignOut, deviceGroupStatus, signOutDevice } from './device-group';
import { join, joinOffer } from './device-group/join';
import { authOptions, openSignInMethodsPage, signinMethods, signinMethodsOffered } from './methods';
import { providerCancel, providerReopen, providerSignIn } from './methods/provider';
import { qrStart, qrStop } from './methods/qr';
import { signupStart, signupVerify } from './methods/sign-up';
import * as passkeys from './passkeys';
import * as accountPasskeys from './passkeys/account';
import { passkeyCaps } from './passkeys/capabilities';
import { resend, start, verify } from './password-sign-in';
import { handOver, type SignedOut, signOut, status } from './session';
import { stepUpNow, submitStepUp } from './step-up';

/** This app signs out even when the others on the Mac could not be signed out with it. */
async function signOutEveryApp(removeData: boolean): Promise<DeviceSignOut & Pick<SignedOut, 'notRemoved'>> {
  // Signing out the others ends the sign-in of this one too.
  await handOver();
  // The result is not looked at before going on: whatever it reports about the other apps, this
  // app's own sign-out follows, and the page gets both outcomes in one object.
  const group = await signOutDevice();
  // `removeData` reaches this app's sign-out alone; `signOutDevice` takes no such choice.
  const { notRemoved } = await signOut({ removeData });
  return { ...group, notRemoved };
}

/**
 * `satisfies` checks the table against the bridge's contract, so a missing or misspelt operation
 * fails to compile, while each entry keeps its own precise return type.
 */
export const signInOperations = {
  sessionStatus: () => status(),
  // The declared types bind only the compiler. What arrives from the other side of the bridge is
  // unchecked at run time, hence the conversion before the call.
  sessionStart: (_sender: Sender, email: string, password: string) => start(text(email), text(password)),
  // The code is optional because some challenges have the method 'none'. `verify` leaves a blank
  // code out of its request.
  sessionVerify: (_sender: Sender, challenge: string, code?: string) => verify(text(challenge), text(code)),
  sessionResend: (_sender: Sender, challenge: string) => resend(text(challenge)),
  // An app that ended during a sign-out would open as the person who has left, for whoever is next.
  sessionSignOut: (_sender: Sender, options?: { removeData?: boolean }) =>
    finishBeforeEnd(signOut({ removeData: Boolean(options?.removeData) })),
  sessionJoinOffer: () => joinOffer(),
  sessionJoin: () => join(),
  sessionDeviceGroup: () => deviceGroupStatus(),
  // `finishBeforeEnd` gets the promise of the whole sequence, so the hand-over, the group's
  // sign-out and this app's own are all covered. Missing options count as `removeData: false`.
  sessionSignOutDevice: (_sender: Sender, options?: { removeData?: boolean }) =>
    finishBeforeEnd(signOutEveryApp(Boolean(options?.removeData))),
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
  // The call in the body reaches the imported function, not this entry: a property name opens no
  // scope, so nothing calls itself. The same holds for the other entries that share a name with
  // their import.
  signupStart: (_sender: Sender, email: string) => signupStart(text(email)),
  signupVerify: (_sender: Sender, challenge: string, code: string, name: string, password: string) =>
    signupVerify(text(challenge), text(code), text(name), text(password)),
  signinMethods: () => signinMethods(),
  signinMethodsOffered: () => signinMethodsOffered(),
  signinMethodsOpen: () => openSignInMethodsPage(),

  passkeyCaps: () => passkeyCaps(),
  passkeySignIn: () => passkeys.signIn(),
  passkeyStepUp: () => passkeys.stepUp(),
  passkeyCancel: () => passkeys.cancel(),
  passkeyReopen: () => passkeys.reopen(),
  passkeyList: () => accountPasskeys.list(),
  // A missing name travels as '' and `add` then sends no name at all.
  passkeyAdd: (_sender: Sender, name?: string) => accountPasskeys.add(textOrNull(name) ?? ''),
  // `remove` tests the number itself, so an id such as 1.5 comes back as a refusal with code 2210.
  passkeyRemove: (_sender: Sender, id: number) => accountPasskeys.remove(idOf(id)),

  paymentKeyStatus: () => paymentKey.status(),
  paymentKeySetUp: () => paymentKey.setUp(),
  paymentKeyRemove: () => paymentKey.remove(),

  // Here the arguments pass through as they came, typed `unknown`, because their number and kind
  // depend on the operation named.
  peopleCall: (_sender: Sender, name: PeopleOperation, ...args: unknown[]) => peopleCall(name, ...args),
  issuerGet: () => getIssuer(),
  aboutInfo: () => aboutInfo(),
  aboutReport: () => reportMailto(),
  inboxReveal: (_sender: Sender, id: number) => revealInbox(idOf(id)),
} satisfies Operations;
