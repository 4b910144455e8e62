/**
 * Every way into a bank keeps one order: the ownership preflight, the lease, the login itself, the ownership check,
 * and `bankConnected`. Here is the way through the bank's own window, and the way out.
 */

import { background } from '#core/base/background';
import { signals } from '#core/base/signals';
import { bankSetUpByTolvik } from '#core/identity/provided-keys/banks';
import { clearDisconnected, markDisconnected } from '#core/store/companies/disconnected';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { recordAccessEvent } from './access-events';
import { guardBankConnection, releaseBankConnection, signInDone, takenOverMeanwhile } from './lease';
import { openBankLogin } from './login-window';
import { afterBankLogin, ownershipPreflight } from './ownership/check';
import { refusalLine } from './ownership/standing';
import { noteBankSignedIn } from './portal/login';
import { logoutFromBank, prefetchAll } from './router';

type SignInWay = 'bank window' | 'sign-in form' | 'saved login' | 'identify' | 'Revolut setup sheet' | 'API connector';

/** `reason` is a sentence beside `refusal` or `leaseHeld`, and otherwise the login window's own word. */
export type WindowSignIn = { ok: true } | { ok: false; reason: string; refusal?: BankRefusal; leaseHeld?: true };

/** The last step of a sign-in that the ownership check has allowed. */
export function bankConnected(mcId: number, via: SignInWay): void {
  signInDone(mcId);
  clearDisconnected(mcId);
  recordAccessEvent(mcId, 'bank.connect', { via });
  background('[bank] first read', async () => {
    await prefetchAll(mcId);
    signals().bankConnected(mcId);
  });
}

function refused(refusal: BankRefusal): WindowSignIn {
  return { ok: false, reason: refusalLine(refusal), refusal };
}

/** When the person closes the window, the lease stays held. */
export async function signInThroughWindow(mcId: number): Promise<WindowSignIn> {
  const refusal = ownershipPreflight(mcId);
  if (refusal) return refused(refusal);
  const lease = await guardBankConnection(mcId);
  if (!lease.ok) return { ok: false, reason: lease.message, leaseHeld: true };
  const login = await openBankLogin(mcId);
  if (!login.ok) return login;
  noteBankSignedIn(mcId);
  // The person may have taken minutes, and two sessions would lock the account.
  const takenOver = await takenOverMeanwhile(mcId);
  if (takenOver) {
    await logoutFromBank(mcId);
    return { ok: false, reason: takenOver, leaseHeld: true };
  }
  const check = await afterBankLogin(mcId);
  if (!check.ok) return refused(check.refusal);
  bankConnected(mcId, 'bank window');
  return login;
}

export async function signOutOfBank(mcId: number): Promise<void> {
  // The next refresh of the company's keys would connect it again.
  if (bankSetUpByTolvik(mcId)) markDisconnected(mcId);
  await logoutFromBank(mcId);
  recordAccessEvent(mcId, 'bank.disconnect', { via: 'disconnect' });
  await releaseBankConnection(mcId);
}
