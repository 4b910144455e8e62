/** The app's own sign-in form for a portal bank. The code step is a second call with the same login and the code. */
import { attempt } from '#core/base/background';
import {
  type BankCredentials,
  clearBankCredentials,
  getBankCredentials,
  setBankCredentials,
} from '#core/store/bank-credentials';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { giveUpSignIn, guardSignIn } from './lease';
import { afterBankLogin, ownershipPreflight } from './ownership/check';
import { refusalLine } from './ownership/standing';
import type { GoodStanding } from './ownership/verdict';
import { programmaticLogin } from './portal/login';
import { ENTER_LOGIN_WORDS, savedStatus, saveLogin } from './saved-logins';
import { classifyFailure, WRONG_CODE_WORDS } from './saved-logins/failures';
import { bankConnected } from './sign-in';

const SAVED_PASSWORD_REFUSED = 'The bank no longer accepts the saved password — type it again.';

/** An empty username stands for the one kept on this Mac, and with that username an empty password likewise. */
interface LoginForm extends BankCredentials {
  id: number;
  /** Empty on the password step. */
  otp: string;
  /** Keep the login on this Mac. */
  remember: boolean;
  rememberOnNetwork: boolean;
}

type NetworkSave = { state: 'saved' } | { state: 'needs_proof' } | { state: 'not_saved'; error: string };

export type FormSignIn =
  | { status: 'ok'; standing: GoodStanding | 'skipped'; saved?: NetworkSave }
  | { status: 'needs_otp'; channel: string }
  | { status: 'failed'; error: string; reenter?: true; refusal?: BankRefusal; leaseHeld?: true };

/** Where the network service keeps logins, this Mac's own is neither read nor written. */
export function macLoginRetired(mcId: number): boolean {
  return savedStatus(mcId).available;
}

function refused(refusal: BankRefusal): FormSignIn {
  return { status: 'failed', error: refusalLine(refusal), refusal };
}

export async function runFormLogin(form: LoginForm): Promise<FormSignIn> {
  const { id, otp } = form;
  const stored = macLoginRetired(id) ? null : getBankCredentials(id);
  const username = (form.username || stored?.username || '').trim();
  const password = form.password || (stored?.username === username ? stored.password : '');
  if (!username || !password) return { status: 'failed', error: ENTER_LOGIN_WORDS };

  const refusal = otp ? null : ownershipPreflight(id);
  if (refusal) return refused(refusal);
  const lease = await guardSignIn(id);
  if (!lease.ok) return { status: 'failed', error: lease.message, leaseHeld: true };

  const login = await programmaticLogin(id, username, password, otp || undefined);
  if (login.status === 'needs_otp' && !otp) return login;
  if (login.status !== 'ok') await giveUpSignIn(id);
  // Asked for again, the code that was typed is a wrong one.
  if (login.status === 'needs_otp') return { status: 'failed', error: WRONG_CODE_WORDS };
  if (login.status === 'failed') {
    const isStoredPasswordWrong = !otp && !form.password && classifyFailure(login, 'password') === 'refused';
    if (!isStoredPasswordWrong) return { status: 'failed', error: login.error };
    await attempt(`[bank-login] mc=${id}: removing this Mac's login`, () => clearBankCredentials(id));
    return { status: 'failed', error: SAVED_PASSWORD_REFUSED, reenter: true };
  }

  const check = await afterBankLogin(id);
  if (!check.ok) return refused(check.refusal);
  const saved = await keepLogin(form, { username, password });
  bankConnected(id, 'sign-in form');
  return { status: 'ok', standing: 'standing' in check ? check.standing : 'skipped', ...(saved && { saved }) };
}

/** Answers what became of a save on the network, when one was asked for. No failure here fails the sign-in. */
async function keepLogin(
  { id, remember, rememberOnNetwork }: LoginForm,
  login: BankCredentials,
): Promise<NetworkSave | null> {
  const saved = rememberOnNetwork ? await saveOnNetwork(id, login) : null;
  if (remember && saved?.state !== 'saved' && !macLoginRetired(id)) {
    await attempt(`[bank-login] mc=${id}: keeping the login on this Mac`, () => setBankCredentials(id, login));
  }
  return saved;
}

async function saveOnNetwork(mcId: number, { username, password }: BankCredentials): Promise<NetworkSave> {
  const result = await saveLogin(mcId, username, password);
  if (result.ok) return { state: 'saved' };
  return result.needsProof ? { state: 'needs_proof' } : { state: 'not_saved', error: result.error };
}
