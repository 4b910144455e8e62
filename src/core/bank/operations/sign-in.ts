import type { Operations, Sender } from '#bridge/operations';
import { markKeyringDirtyLazy } from '#core/app/changed';
import { text } from '#shared/values';
import { fetchBankLease, guardBankConnection } from '../lease';
import { macLoginRetired, runFormLogin } from '../local-login';
import { bankCredentialsStatus, clearBankCredentials } from '../local-login/credentials';
import { attachIdentified, identifyOffer } from '../ownership/identify';
import { ownershipState } from '../ownership/standing';
import { resumeBankRequests } from '../request-budget';
import { isLoggedIn } from '../router';
import { listLogins, removeLogin, retrySave, savedStatus } from '../saved-logins';
import { cancelSavedLogin, finishSavedLogin, startSavedLogin } from '../saved-logins/sign-in';
import { signInThroughWindow, signOutOfBank } from '../sign-in';

/** The ways into and out of a bank, with its lease, its ownership and its saved logins. */
export const bankSignInOperations = {
  bankIsLoggedIn: (_sender: Sender, id: number) => isLoggedIn(Number(id)),
  bankBudgetResume: (_sender: Sender, id: number) => resumeBankRequests(Number(id)),
  bankOpenLogin: (_sender: Sender, id: number) => signInThroughWindow(Number(id)),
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
      id: Number(id),
      username: text(username),
      password: text(password),
      otp: text(otp),
      remember: Boolean(remember),
      rememberOnNetwork: Boolean(rememberOnNetwork),
    }),
  bankLogout: (_sender: Sender, id: number) => signOutOfBank(Number(id)),

  bankCredentialsStatus: (_sender: Sender, id: number) =>
    macLoginRetired(Number(id)) ? { saved: false, username: null } : bankCredentialsStatus(Number(id)),
  bankCredentialsClear(_sender: Sender, id: number) {
    clearBankCredentials(Number(id));
    return { ok: true };
  },

  bankLoginSavedStatus: (_sender: Sender, id: number) => savedStatus(Number(id)),
  bankLoginSavedStart: (_sender: Sender, id: number) => startSavedLogin(Number(id)),
  bankLoginSavedFinish: (_sender: Sender, id: number, otp: string) => finishSavedLogin(Number(id), text(otp)),
  bankLoginSavedCancel: (_sender: Sender, id: number) => cancelSavedLogin(Number(id)),
  bankLoginSaveRetry: (_sender: Sender, id: number) => retrySave(Number(id)),
  bankLoginRemove: (_sender: Sender, id: number) => removeLogin(Number(id)),
  bankLoginsList: (_sender: Sender, id: number) => listLogins(Number(id)),

  bankOwnershipState: (_sender: Sender, id: number) => ownershipState(Number(id)),
  bankIdentifyOffer: (_sender: Sender, id: number) => identifyOffer(Number(id)),
  async bankIdentifyAttach(_sender: Sender, id: number, companyUid: string) {
    const result = await attachIdentified(Number(id), text(companyUid));
    if (result.ok) markKeyringDirtyLazy('roster');
    return result;
  },

  bankLeaseStatus: (_sender: Sender, id: number) => fetchBankLease(Number(id)),
  bankLeaseTakeover: (_sender: Sender, id: number) =>
    guardBankConnection(Number(id), { takeover: true, reason: 'taken over from this Mac' }),
} satisfies Operations;
