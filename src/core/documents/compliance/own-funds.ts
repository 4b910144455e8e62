/** Whose money is the company's own: its owners and lenders, and every other account that this Mac knows. */
import { normString } from '#core/ledger/categorize/rules';
import { walletAccounts } from '#core/ledger/wallets';
import { entityOf } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { bankName } from '#shared/bank-kinds';
import { record, records, text } from '#shared/values';

const SHORTEST_ACCOUNT_NUMBER = 6;
const ACCOUNT_NUMBER_FIELDS = ['number', 'iban', 'account_number', 'accountNumber'];

export interface OwnCounterparty {
  id: number;
  /** Also the name of the rule that exempts its transactions. */
  kind: string;
  namePattern: string | null;
  iban: string | null;
  label: string | null;
  notes: string | null;
}

export type OwnCounterpartyEntry = { [Field in Exclude<keyof OwnCounterparty, 'id'>]?: string | null };

export interface OwnFundsContext {
  names: { pattern: string; kind: string }[];
  /** The kind of counterparty, by compact account number. */
  accounts: Map<string, string>;
  /** The holder's label, by compact account number. */
  groupAccounts: Map<string, string>;
}

export function compactAccount(written: unknown): string {
  return text(written)
    .replace(/[^A-Za-z0-9]/g, '')
    .toUpperCase();
}

export function listOwnCounterparties(mcId: number): OwnCounterparty[] {
  return sql<OwnCounterparty>(`
    SELECT id, coalesce(kind, 'owner') AS kind, name_pattern AS namePattern, iban, label, notes
    FROM own_counterparties WHERE managed_client_id = ? ORDER BY id
  `).all(mcId);
}

function accountNumbersOf(mcId: number): string[] {
  const ofWallets = records(walletAccounts(mcId)).flatMap((account) =>
    ACCOUNT_NUMBER_FIELDS.map((field) => account[field]),
  );
  const funding = record(jsonSetting(`lanternwick_funding:${mcId}`).get());
  const ofFunding = Object.values(funding).flatMap((entries) => records(entries).map((entry) => entry.iban));
  return [...ofWallets, ...ofFunding].map(compactAccount).filter((number) => number.length >= SHORTEST_ACCOUNT_NUMBER);
}

/** A text that changes with the account numbers that this Mac knows. */
export function knownAccountsMark(): string {
  return managed
    .list()
    .flatMap(({ id }) => accountNumbersOf(id))
    .join();
}

export function buildOwnFundsCtx(mcId: number): OwnFundsContext {
  const { primaryId, mcIds } = entityOf(mcId);
  const context: OwnFundsContext = { names: [], accounts: new Map(), groupAccounts: new Map() };
  for (const { kind, namePattern, iban } of listOwnCounterparties(primaryId)) {
    // A name without Latin letters normalises to nothing, which every name contains.
    const pattern = normString(namePattern);
    if (pattern) context.names.push({ pattern, kind });
    const account = compactAccount(iban);
    if (account) context.accounts.set(account, kind);
  }
  for (const client of managed.list()) {
    if (client.id === mcId) continue;
    const label = mcIds.includes(client.id) ? `Own bank · ${bankName(reportedKind(client))}` : client.label;
    for (const number of accountNumbersOf(client.id)) context.groupAccounts.set(number, label);
  }
  return context;
}
