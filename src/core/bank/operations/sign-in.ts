/*
 * Hands requests about signing in, leases, ownership and saved logins to the modules that do the
 * work, after turning what arrives into plain ids, texts and flags. Signing out, clearing the
 * credentials and removing a login take their id through `holdersBank`; the other operations use
 * `idOf`. Two steps add work of their own: a takeover can bring the set-up keys back, and a bank
 * attached to a company marks the keyring as changed.
 */
import type { Operations, Sender } from '#bridge/operations';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { bankSetUpByTolvik } from '#core/identity/provided-keys/banks';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { bankCredentialsStatus, clearBankCredentials } from '#core/store/bank-credentials';
import { idOf, text } from '#shared/values';
import { attachBank } from '../access/known-bank';
import { fetchBankLease, guardConnected } from '../lease';
import { macLoginRetired, runFormLogin } from '../local-login';
import { identifyOffer } from '../ownership/identify';
import { ownershipState } from '../ownership/standing';
import { bankRequestsToSpare, resumeBankRequests } from '../request-budget';
import { isLoggedIn } from '../router';
import { listLogins, removeLogin, retrySave, savedStatus } from '../saved-logins';
import { cancelSavedLogin, finishSavedLogin, startSavedLogin } from '../saved-logins/sign-in';
import { signInThroughWindow, signOutOfBank } from '../sign-in';
import { holdersBank } from './cards';

/** The consent that ended here when a colleague took the bank over comes back with the company's keys. */
async function takeOver(mcId: number) {
  // The lease comes first, and the keys are fetched only once it is held and only for a bank that
  // Tolvik set up. A refused lease is returned as it is, so that the caller can show why.
  const lease = await guardConnected(mcId, { takeover: true, reason: 'taken over from this Mac' });
  if (lease.ok && bankSetUpByTolvik(mcId)) await refreshSetupKeys(mcId, true);
  return lease;
}

/** The ways into and out of a bank, with its lease, its ownership and its saved logins. */
export const bankSignInOperations = {
  bankIsLoggedIn: (_sender: Sender, id: number) => isLoggedIn(idOf(id)),
  bankRequestsToSpare: (_sender: Sender, id: number) => bankRequestsToSpare(idOf(id)),
  bankBudgetResume: (_sender: Sender, id: number) => resumeBankRequests(idOf(id)),
  bankOpenLogin: (_sender: Sender, id: number) => signInThroughWindow(idOf(id)),
  // A missing `otp` is passed on as text and a missing flag as false, so `runFormLogin` does not
  // have to deal with null or undefined.
  bankLoginProgrammatic: (
    _sender: Sender,
    id: number,
    username: string,
    password: string,
    otp?: string | null,
    remember?: boolean,
    rememberOnNetwork?: boolean,
  ) =>
    runFormLogin({
      id: idOf(id),
      username: text(username),
      password: text(password),
      otp: text(otp),
      remember: Boolean(remember),
      rememberOnNetwork: Boolean(rememberOnNetwork),
    }),
  bankLogout: (_sender: Sender, id: number) => signOutOfBank(holdersBank(id)),

  // Where the login on this Mac is retired, the answer is “nothing saved”, without a look at what
  // the store still holds.
  bankCredentialsStatus: (_sender: Sender, id: number) =>
    macLoginRetired(idOf(id)) ? { saved: false, username: null } : bankCredentialsStatus(idOf(id)),
  // `holdersBank` is evaluated before anything is cleared, so when it throws the credentials stay.
  bankCredentialsClear(_sender: Sender, id: number) {
    clearBankCredentials(holdersBank(id));
    return { ok: true };
  },

  bankLoginSavedStatus: (_sender: Sender, id: number) => savedStatus(idOf(id)),
  // A saved login takes two calls when the bank wants a code: this one starts it, and
  // `bankLoginSavedFinish` brings the code. `bankLoginSavedCancel` gives up the attempt in
  // between.
  bankLoginSavedStart: (_sender: Sender, id: number) => startSavedLogin(idOf(id)),
  bankLoginSavedFinish: (_sender: Sender, id: number, otp: string) => finishSavedLogin(idOf(id), text(otp)),
  bankLoginSavedCancel: (_sender: Sender, id: number) => cancelSavedLogin(idOf(id)),
  bankLoginSaveRetry: (_sender: Sender, id: number) => retrySave(idOf(id)),
  bankLoginRemove: (_sender: Sender, id: number) => removeLogin(holdersBank(id)),
  bankLoginsList: (_sender: Sender, id: number) => listLogins(idOf(id)),

  bankOwnershipState: (_sender: Sender, id: number) => ownershipState(idOf(id)),
  bankIdentifyOffer: (_sender: Sender, id: number) => identifyOffer(idOf(id)),
  // The keyring is marked only after a successful attachment; a failed one changes no roster. The
  // result goes back unchanged either way.
  async bankIdentifyAttach(_sender: Sender, id: number, companyUid: string) {
    const result = await attachBank(idOf(id), text(companyUid));
    if (result.ok) markKeyringDirtyLazy('roster');
    return result;
  },

  bankLeaseStatus: (_sender: Sender, id: number) => fetchBankLease(idOf(id)),
  bankLeaseTakeover: (_sender: Sender, id: number) => takeOver(idOf(id)),
} satisfies Operations;
