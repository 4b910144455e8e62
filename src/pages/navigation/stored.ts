/** What several screens read of a company before they draw. */
import { bridge } from '#pages/kit/bridge';
import type { StoredTransaction } from '#shared/bank-records';
import { trimmedOrNull } from '#shared/values';

export interface AccountHolder {
  name: string;
  address?: string;
  registrationNumber?: string;
  vatNumber?: string;
  tolvikUid?: string;
}

const LEDGER_PAGE_SIZE = 1000;

/** The company's facts and papers; null when they cannot be read. */
export function readCompanyCard(mcId: number) {
  return bridge.companyProfileGet(mcId).catch(() => null);
}

export async function storedHolder(mcId: number): Promise<AccountHolder> {
  const [clients, card] = await Promise.all([bridge.listManagedClients().catch(() => []), readCompanyCard(mcId)]);
  const client = clients.find(({ id }) => id === mcId);
  const profile = card?.profile;
  const first = (...values: unknown[]) => values.map(trimmedOrNull).find(Boolean) ?? undefined;
  return {
    name: first(profile?.legalName, client?.legal_name) ?? 'Account holder',
    address: first(profile?.registeredAddress),
    registrationNumber: first(client?.registration_number, profile?.registrationNumber),
    vatNumber: first(client?.vat_number, profile?.vatNumber),
    tolvikUid: first(client?.tolvik_uid),
  };
}

/** Every stored transaction of every bank of the company. */
export async function storedLedger(mcId: number): Promise<StoredTransaction[]> {
  const rows: StoredTransaction[] = [];
  for (let page = 1; ; page += 1) {
    const answer = await bridge.bankStoredTransactions(mcId, { scope: 'company', page, limit: LEDGER_PAGE_SIZE });
    rows.push(...answer.transfers);
    if (answer.transfers.length === 0 || rows.length >= answer.total) return rows;
  }
}
