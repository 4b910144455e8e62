/** What several screens read of a company before they draw. */
import { bridge } from '#pages/kit/bridge';
import type { StoredTransaction } from '#shared/bank-records';
import { NAMELESS } from '#shared/holder-name';
import { firstFilled } from '#shared/values';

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
  return {
    name: firstFilled(profile?.legalName, client?.legal_name) ?? NAMELESS,
    address: firstFilled(profile?.registeredAddress),
    registrationNumber: firstFilled(client?.registration_number, profile?.registrationNumber),
    vatNumber: firstFilled(client?.vat_number, profile?.vatNumber),
    tolvikUid: firstFilled(client?.tolvik_uid),
  };
}

interface LedgerPart {
  /** Of all the company's banks, unless given. */
  scope?: 'company' | 'bank';
  /** Both days are included. */
  period?: { from: string; to: string };
  /** Ends the reading with an error, never with a part of the rows. */
  signal?: AbortSignal;
}

/** The stored transactions, newest first. */
export async function storedLedger(mcId: number, part: LedgerPart = {}): Promise<StoredTransaction[]> {
  const { scope = 'company', period, signal } = part;
  const query = { scope, limit: LEDGER_PAGE_SIZE, filter: { dateFrom: period?.from, dateTo: period?.to } };
  const rows: StoredTransaction[] = [];
  let expected: number | undefined;
  for (let page = 1; ; page += 1) {
    signal?.throwIfAborted();
    const { transfers, total } = await bridge.bankStoredTransactions(mcId, { ...query, page });
    expected ??= total;
    // Rows that came in meanwhile have shifted the pages: going on would give some movements twice.
    if (total !== expected) return storedLedger(mcId, part);
    rows.push(...transfers);
    if (transfers.length === 0 || rows.length >= total) return rows;
  }
}
