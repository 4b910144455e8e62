/** Every company on this Mac at a glance. Amounts are in major units. */
import type { Steps } from '#core/base/steps';
import { countUndocumented } from '#core/documents/compliance/reports';
import { mayStillRead } from '#core/identity/access';
import { type Flows, flowSince } from '#core/ledger/figures';
import { loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { companyBanks, primaryOf } from '#core/store/companies';
import { list } from '#core/store/managed-clients';
import { type Balances, sumBalances, walletBalances } from '#shared/balances';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { type CompanyGroup, groupByCompany } from '#shared/company-groups';
import { localDay, startOfMonth } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';

interface Holdings {
  balances: Balances;
  accountCount: number;
  cardCount: number;
  /** An account is below zero. Cards do not count. */
  overdrawn: boolean;
}

export interface OverviewRow extends Holdings, Flows {
  /** The company's primary managed client. */
  id: number;
  label: string;
  undocumented: number;
  /** Only for a company with several banks; the primary first. */
  banks?: (Holdings & { id: number; bank: string })[];
}

export interface OverviewSummary {
  generatedAt: string;
  /** The day from which money in and out is counted. */
  periodFrom: string;
  totalsByCurrency: Balances;
  clients: OverviewRow[];
}

type BankRow = Omit<OverviewRow, keyof Flows>;
type Bank = ManagedClient & { entity_primary_id: number; row: BankRow };

/** Without the right to see balances or transactions it is the row of a bank that has none. */
function bankRow({ id, label }: ManagedClient): BankRow {
  const seesBalances = mayStillRead(id, 'bank.read');
  const accounts = (seesBalances && loadWalletAccounts(id)) || [];
  const cards = (seesBalances && loadWalletCards(id)) || [];
  return {
    id,
    label,
    balances: walletBalances(accounts, cards),
    undocumented: mayStillRead(id, 'txn.read') ? countUndocumented([id]) : 0,
    accountCount: accounts.length,
    cardCount: cards.length,
    overdrawn: accounts.some(({ currency, amount }) => currency && (amount ?? 0) < 0),
  };
}

function* companyRow({ primary, name, banks, multi }: CompanyGroup<Bank>, periodFrom: string): Steps<OverviewRow> {
  const ids = banks.map(({ client }) => client.id).filter((id) => mayStillRead(id, 'txn.read'));
  const flows = yield* flowSince(ids, periodFrom);
  if (!multi) return { ...primary.row, ...flows };
  const rows = banks.map(({ client }) => client.row);
  return {
    id: primary.id,
    label: name,
    balances: sumBalances(rows.map((row) => row.balances)),
    ...flows,
    undocumented: sumBy(rows, (row) => row.undocumented),
    accountCount: sumBy(rows, (row) => row.accountCount),
    cardCount: sumBy(rows, (row) => row.cardCount),
    overdrawn: rows.some((row) => row.overdrawn),
    banks: banks.map(({ client, bank }) => {
      const { id, balances, accountCount, cardCount, overdrawn } = client.row;
      return { id, bank, balances, accountCount, cardCount, overdrawn };
    }),
  };
}

function bankOf(client: ManagedClient): Bank {
  return { ...client, entity_primary_id: primaryOf(client.id), row: bankRow(client) };
}

/** One company's row, without reading the others. Null for a company that is not on this Mac. */
export function* overviewRow(mcId: number, periodFrom = startOfMonth(localDay())): Steps<OverviewRow | null> {
  const banks: Bank[] = [];
  for (const client of companyBanks(mcId)) {
    banks.push(bankOf(client));
    yield;
  }
  const [company] = groupByCompany(banks);
  return company ? yield* companyRow(company, periodFrom) : null;
}

/** Run it `fromSnapshot`. */
export function* overviewSummary(): Steps<OverviewSummary> {
  const periodFrom = startOfMonth(localDay());
  const banks = list()
    .filter(({ id }) => mayStillRead(id, 'member'))
    .map(bankOf);
  const clients: OverviewRow[] = [];
  for (const company of groupByCompany(banks)) clients.push(yield* companyRow(company, periodFrom));
  return {
    generatedAt: nowIso(),
    periodFrom,
    totalsByCurrency: sumBalances(banks.map(({ row }) => row.balances)),
    clients,
  };
}
