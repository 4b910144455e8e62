import type { Operations, Sender } from '#bridge/operations';
import { background, backgroundAfter } from '#core/base/background';
import { host } from '#core/base/host';
import { signals } from '#core/base/signals';
import { type InvoiceQuery, listInvoices, listManagedWithCounts, todayDigest } from '#core/payments/invoice-list';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { primaryOf, propagateCompanyFields, scopeIds } from '#core/store/companies';
import {
  add,
  EDITABLE_FIELDS,
  type ManagedClientPatch,
  type NewManagedClient,
  update,
} from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import {
  addAccount,
  deleteAccount,
  getPassword,
  listAccounts,
  type NewAccount,
  setCredential,
} from '#core/store/site-logins';
import type { ManagedClient } from '#shared/managed-client';
import { idOf, idOrNull, integerOrNull, isPresent, record, text } from '#shared/values';

const CLIPBOARD_CLEAR_MS = 30_000;

/** The editable fields that the page gave, as texts. */
function readPatch(input: unknown): ManagedClientPatch {
  const fields = record(input);
  const given = EDITABLE_FIELDS.filter((field) => isPresent(fields[field]));
  return Object.fromEntries(given.map((field) => [field, text(fields[field])]));
}

function readLogin(input: unknown): NewAccount {
  const fields = record(input);
  return {
    managed_client_id: integerOrNull(fields.managed_client_id),
    label: text(fields.label),
    username: text(fields.username),
    url: text(fields.url),
    password: text(fields.password),
  };
}

function addManagedClient(_sender: Sender, input: NewManagedClient): ManagedClient {
  const fields = readPatch(input);
  const added = add({ ...fields, label: text(fields.label), crm_email: text(fields.crm_email) });
  markKeyringDirtyLazy('roster');
  return added;
}

function updateManagedClient(_sender: Sender, id: number, patch: ManagedClientPatch): ManagedClient {
  const fields = readPatch(patch);
  const updated = update(idOf(id), fields);
  background('[entity] copying company facts', () => propagateCompanyFields(updated.id, fields));
  markKeyringDirtyLazy('roster');
  return updated;
}

function deleteManagedClient(_sender: Sender, id: number): void {
  remove(idOf(id));
  signals().clientLeft(idOf(id));
  markKeyringDirtyLazy('roster');
}

/** The secret leaves the clipboard again, unless the person has copied something else by then. */
async function copySecret(_sender: Sender, given: string): Promise<void> {
  const secret = text(given);
  const { clipboard } = host();
  await clipboard.writeText(secret);
  backgroundAfter(CLIPBOARD_CLEAR_MS, '[logins] clearing the clipboard', async () => {
    if ((await clipboard.readText()) === secret) await clipboard.writeText('');
  });
}

async function copyPassword(sender: Sender, loginId: string): Promise<boolean> {
  const password = getPassword(text(loginId));
  if (!password) return false;
  await copySecret(sender, password);
  return true;
}

/** The banks of a managed client's company: the primary, then the others as they were added. */
function companyScope(_sender: Sender, id: number): number[] {
  const primary = primaryOf(idOf(id));
  const others = scopeIds(idOf(id)).filter((bank) => bank !== primary);
  return [primary, ...others.sort((left, right) => left - right)];
}

export const storeOperations = {
  companyScope,
  listManagedClients: (_sender: Sender) => listManagedWithCounts(),
  addManagedClient,
  updateManagedClient,
  deleteManagedClient,

  // The back-office sync is gone; the bridge keeps its two operations, with fixed answers.
  syncNow: (_sender: Sender): void => {},
  syncStatus: (_sender: Sender) => ({ lastSyncAt: null, inFlight: false, lastError: null, online: true }),

  listInvoices: (_sender: Sender, query: InvoiceQuery) => {
    const { managed_client_id, scope } = record(query);
    return listInvoices({ managed_client_id: idOrNull(managed_client_id), scope: text(scope) || 'all' });
  },
  todayDigest: (_sender: Sender, id: number) => todayDigest(idOf(id)),

  listAccounts: (_sender: Sender, id: number | null) => listAccounts(idOrNull(id)),
  addAccount: (_sender: Sender, login: NewAccount) => addAccount(readLogin(login)),
  setCredential: (_sender: Sender, loginId: string, password: string) => setCredential(text(loginId), text(password)),
  deleteAccount: (_sender: Sender, loginId: string) => deleteAccount(text(loginId)),
  copyPassword,
  copySecret,
} satisfies Operations;
