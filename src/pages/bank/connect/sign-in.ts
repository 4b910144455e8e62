/** Signs in to a bank of any kind. */
import { hasSignedIn } from '#pages/account/identity';
import { accessFor } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { bankName } from '#shared/bank-kinds';
import { rosterRow } from '../chips/company';

/** For what the bank itself must do: answers whether there is a session with it, which the person may begin now. */
export async function ensureBankSession(id: number): Promise<boolean> {
  return (await bridge.bankIsLoggedIn(id)) || (await openBankSignIn(id));
}

/** Answers whether the bank is connected. */
export async function openBankSignIn(id: number): Promise<boolean> {
  // Only a signed-in person can be told that a colleague holds the bank.
  if (accessFor(id) && !(await hasSignedIn())) return false;
  const [client, caps] = await Promise.all([rosterRow(id), bridge.bankCapabilities(id).catch(() => null)]);
  const label = client?.label ?? 'your bank';
  if (caps && caps.auth !== 'portal') return (await import('./connector')).openConnectorSheet(id, label, caps);
  return (await import('./login')).openBankLoginSheet(id, label, bankName(client?.bank_kind));
}
