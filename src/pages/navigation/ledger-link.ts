/** Leads from any figure to the payments behind it: Banking, with a ledger filter carried in the route. */
import type { TransactionFilter } from '#shared/bank-records';
import { hasDayShape } from '#shared/days';
import { navigate, type RouteParams } from './routes';

export type LedgerFilter = Pick<
  TransactionFilter,
  'dateFrom' | 'dateTo' | 'direction' | 'category' | 'compliance' | 'search'
>;

/**
 * One table drives both directions, so a field added here is written and read alike. Each value is
 * tested both ways, because a route may also come from storage.
 */
const CARRIED: readonly { field: keyof LedgerFilter; param: string; keeps: (value: string) => boolean }[] = [
  { field: 'dateFrom', param: 'lf_from', keeps: hasDayShape },
  { field: 'dateTo', param: 'lf_to', keeps: hasDayShape },
  { field: 'direction', param: 'lf_dir', keeps: (value) => value === 'in' || value === 'out' },
  { field: 'category', param: 'lf_cat', keeps: Boolean },
  { field: 'compliance', param: 'lf_docs', keeps: Boolean },
  { field: 'search', param: 'lf_q', keeps: Boolean },
];

/**
 * A missing or null field is tested as an empty text, which no test accepts, so it leaves no
 * parameter.
 */
export function ledgerParams(filter: LedgerFilter): RouteParams {
  const kept = CARRIED.filter(({ field, keeps }) => keeps(filter[field] ?? ''));
  return Object.fromEntries(kept.map(({ field, param }) => [param, filter[field] ?? undefined]));
}

/**
 * Null means that the route carries no usable filter; parameters outside the table, such as bank,
 * are ignored.
 */
export function ledgerFilterOf(params: RouteParams = {}): LedgerFilter | null {
  const kept = CARRIED.filter(({ param, keeps }) => keeps(params[param] ?? ''));
  return kept.length > 0 ? Object.fromEntries(kept.map(({ field, param }) => [field, params[param]])) : null;
}

interface BankingOptions {
  filter?: LedgerFilter;
  /** One of the company's banks. */
  bank?: number | null;
  account?: string;
  card?: string;
}

/**
 * The bank, account and card go beside the filter's parameters. Those left undefined are dropped
 * by the router, which keeps only non-empty texts.
 */
export function openBanking(mcId: number, { filter = {}, bank, account, card }: BankingOptions = {}): void {
  navigate({ mcId, module: 'bank', params: { ...ledgerParams(filter), bank: bank?.toString(), account, card } });
}
