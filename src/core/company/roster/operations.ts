import type { Operations, Sender } from '#bridge/operations';
import { isBankInUse } from '#core/bank/in-use';
import { background, backgroundAfter } from '#core/base/background';
import { host } from '#core/base/host';
import { signals } from '#core/base/signals';
import { assertRole, denyReason, hasRole } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { personOnThisMac } from '#core/identity/one-sign-in';
import { type InvoiceQuery, listInvoices, listManagedWithCounts, todayDigest } from '#core/payments/invoice-list';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { primaryOf, propagateCompanyFields, scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import {
  add,
  EDITABLE_FIELDS,
  getOrThrow,
  type ManagedClientPatch,
  type NewManagedClient,
  normalizeBankKind,
  update,
} from '#core/store/managed-clients';
import { remove, removeFromCopies } from '#core/store/remove-client';
import { clearConnectorSecrets } from '#core/store/secret-files';
import {
  addAccount,
  type CredentialAccount,
  deleteAccount,
  getPassword,
  listAccounts,
  type NewAccount,
  setCredential,
} from '#core/store/site-logins';
import { SIGNED_OUT } from '#shared/abilities';
import { bankName, portalUrlOf } from '#shared/bank-kinds';
import type { ManagedClient } from '#shared/managed-client';
import { idOf, idOrNull, integerOrNull, isOneOf, isPresent, record, text, textOrNull } from '#shared/values';

const CLIPBOARD_CLEAR_MS = 30_000;

/** Passwords and documents go to these addresses, and the uid decides who may do what. No page chooses them. */
const NOT_FOR_PAGES = ['crm_base_url', 'bank_url', 'tolvik_uid'] as const;

type PagePatch = Omit<ManagedClientPatch, (typeof NOT_FOR_PAGES)[number]>;
type PageClient = Omit<NewManagedClient, 'crm_base_url' | 'bank_url'>;

/** The editable fields that the page gave, as texts. */
function readPatch(input: unknown): PagePatch {
  const fields = record(input);
  const given = EDITABLE_FIELDS.filter((field) => isPresent(fields[field]) && !isOneOf(field, NOT_FOR_PAGES));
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

function addManagedClient(_sender: Sender, input: PageClient): ManagedClient {
  const fields = readPatch(input);
  // Without a sign-in nothing else tells whose bank it is.
  const tolvik_uid = personOnThisMac() ? null : textOrNull(record(input).tolvik_uid);
  const added = add({ ...fields, label: text(fields.label), crm_email: text(fields.crm_email), tolvik_uid });
  markKeyringDirtyLazy('roster');
  return added;
}

/** One whose data is here stays the bank it is. What an unfinished set-up has left goes. */
async function prepareOtherBank(client: ManagedClient, kind: string): Promise<void> {
  const current = reportedKind(client);
  if (kind === current) return;
  if (await isBankInUse(client.id)) {
    throw new Error(
      `“${client.label}” already holds ${bankName(current)}’s data. Add ${bankName(kind)} as a bank of its own instead.`,
    );
  }
  clearConnectorSecrets(client.id);
}

async function updateManagedClient(_sender: Sender, id: number, patch: PagePatch): Promise<ManagedClient> {
  const fields = readPatch(patch);
  const stored = getOrThrow(idOf(id));
  const kind = normalizeBankKind(fields.bank_kind || stored.bank_kind);
  const isOtherBank = kind !== stored.bank_kind;
  assertRole(idOf(id), isOtherBank ? 'bank.hold' : 'docs.add');
  if (isOtherBank) await prepareOtherBank(stored, kind);
  // An API bank has no address of its own, and leaves the stored one.
  const updated = update(idOf(id), { ...fields, ...(isOtherBank && { bank_url: portalUrlOf(kind) }) });
  background('[entity] copying company facts', () => propagateCompanyFields(updated.id, fields));
  markKeyringDirtyLazy('roster');
  return updated;
}

/** Anybody who works on this Mac may clear it of a company, but not who has only found it signed out. */
function deleteManagedClient(_sender: Sender, id: number): void {
  if (denyReason(idOf(id), 'member') === SIGNED_OUT) throw new NotAllowed(SIGNED_OUT);
  const wasLast = scopeIds(idOf(id)).length === 1;
  remove(idOf(id));
  if (wasLast) background('[managed] removing the company from the safety copies', removeFromCopies);
  signals().clientLeft(idOf(id));
  markKeyringDirtyLazy('roster');
}

function mayUseLogin({ managed_client_id: mcId }: Pick<CredentialAccount, 'managed_client_id'>): boolean {
  return mcId === null || hasRole(mcId, 'bank.hold');
}

/** The login's id, once it is certain that the person may use what is saved for its company. */
function usableLogin(given: unknown): string {
  const id = text(given);
  const company = listAccounts(null).find((login) => login.id === id)?.managed_client_id;
  if (isPresent(company)) assertRole(company, 'bank.hold');
  return id;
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
  const password = getPassword(usableLogin(loginId));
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

export const rosterOperations = {
  companyScope,
  listManagedClients: (_sender: Sender) => listManagedWithCounts(),
  addManagedClient,
  updateManagedClient,
  deleteManagedClient,

  // There is no back-office sync. Its two operations stay on the bridge, with fixed answers.
  syncNow: (_sender: Sender): void => {},
  syncStatus: (_sender: Sender) => ({ lastSyncAt: null, inFlight: false, lastError: null, online: true }),

  listInvoices: (_sender: Sender, query: InvoiceQuery) => {
    const { managed_client_id, scope } = record(query);
    return listInvoices({ managed_client_id: idOrNull(managed_client_id), scope: text(scope) || 'all' });
  },
  todayDigest: (_sender: Sender, id: number) => todayDigest(idOf(id)),

  listAccounts: (_sender: Sender, id: number | null) => listAccounts(idOrNull(id)).filter(mayUseLogin),
  addAccount: (_sender: Sender, login: NewAccount) => addAccount(readLogin(login)),
  setCredential: (_sender: Sender, loginId: string, password: string) =>
    setCredential(usableLogin(loginId), text(password)),
  deleteAccount: (_sender: Sender, loginId: string) => deleteAccount(usableLogin(loginId)),
  copyPassword,
  copySecret,
} satisfies Operations;
