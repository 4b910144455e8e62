/**
 * A bank that was added first may be one that its company has on this Mac already, as when somebody adds anew what only
 * wanted a sign-in. Beside that one, it would count the company's money twice. So the new session goes on there.
 */
import * as managed from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { guardBankConnection } from '../lease';
import { afterBankLogin, ownershipPreflight } from '../ownership/check';
import { type Attachment, attachIdentified, offeredCompany } from '../ownership/identify';
import { refusalLine } from '../ownership/standing';
import { noteBankSignedIn } from '../portal/login';
import { moveSession } from '../portal/token';
import { bankConnected } from '../sign-in';

/** Gives the bank to one of the companies that its holder matches. */
export async function attachBank(mcId: number, companyUid: string): Promise<Attachment> {
  const added = managed.get(mcId);
  const company = offeredCompany(mcId, companyUid);
  const known = added && company && !companyUidOf(added) && sameBankOf(added, company);
  return known ? goOnAt(known, added, company.name) : attachIdentified(mcId, companyUid);
}

function sameBankOf(added: ManagedClient, company: { uid: string; connectionUid: string | null }) {
  const isSame = (bank: ManagedClient) =>
    companyUidOf(bank) === company.uid &&
    bank.connection_uid === company.connectionUid &&
    bank.bank_url === added.bank_url;
  return managed.list().find(isSame);
}

async function goOnAt(known: ManagedClient, added: ManagedClient, name: string): Promise<Attachment> {
  const early = ownershipPreflight(known.id);
  if (early) return { ok: false, error: refusalLine(early) };
  const lease = await guardBankConnection(known.id);
  if (!lease.ok) return { ok: false, error: lease.message, heldAt: known.id };
  await moveSession(added, known);
  noteBankSignedIn(known.id);
  const check = await afterBankLogin(known.id);
  if (!check.ok) return { ok: false, error: refusalLine(check.refusal) };
  remove(added.id);
  bankConnected(known.id, 'identify');
  return { ok: true, name };
}
