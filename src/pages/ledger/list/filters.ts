/** The ledger's filter. It lasts as long as the window, also from one company to the next. */
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import type { StoredTransaction, TransactionFilter } from '#shared/bank-records';
import { NOT_CATEGORISED } from '#shared/categories';
import { joinPresent } from '#shared/text';
import { isOneOf, oneOf } from '#shared/values';

export interface Filters {
  search: string;
  direction: 'all' | 'in' | 'out';
  /** This and `state` only narrow the rows that are loaded; the store does the rest. */
  type: string | null;
  state: string | null;
  category: string | null;
  /** A documentation status, "undocumented" or "without_document". */
  compliance: string | null;
  dateFrom: string | null;
  dateTo: string | null;
}

export interface FilterContext {
  statusOf: (txn: StoredTransaction) => string | undefined;
  /** With the whole ledger shown the store has searched already. */
  searchesHere: boolean;
}

export const NO_FILTERS: Readonly<Filters> = {
  search: '',
  direction: 'all',
  type: null,
  state: null,
  category: null,
  compliance: null,
  dateFrom: null,
  dateTo: null,
};

export const filters: Filters = { ...NO_FILTERS };

export function isUndocumented(status: string | undefined): boolean {
  return isOneOf(status, ['missing', 'partial', 'unverified']);
}

/** What the store is asked with; nothing when no part of it is set. */
export function storeFilter(): TransactionFilter | undefined {
  const { search, direction, category, compliance, dateFrom, dateTo } = filters;
  const flow = direction === 'all' ? null : direction;
  const parts = { search: search.trim(), dateFrom, dateTo, direction: flow, category, compliance };
  const set = Object.entries(parts).filter(([, value]) => value);
  return set.length > 0 ? Object.fromEntries(set) : undefined;
}

export function isFiltering(): boolean {
  return Boolean(storeFilter() || filters.type || filters.state);
}

/** A link leads to the payments behind a figure, so nothing of an earlier filter may narrow them. */
export function takeFilter({ dateFrom, dateTo, direction, category, compliance, search }: LedgerFilter): void {
  const taken: Filters = {
    ...NO_FILTERS,
    search: search ?? '',
    direction: oneOf(direction, ['in', 'out']) ?? 'all',
    category: category ?? null,
    compliance: compliance ?? null,
    dateFrom: dateFrom ?? null,
    dateTo: dateTo ?? null,
  };
  Object.assign(filters, taken);
}

function hasTerms(txn: StoredTransaction, terms: readonly string[]): boolean {
  if (terms.length === 0) return true;
  const { narrative, merchant, partnerName, bankReference, reference, walletLabel, partnerAccount, type } = txn;
  const fields = [narrative, merchant, partnerName, bankReference, reference, walletLabel, partnerAccount, type];
  const words = joinPresent([...fields, String(txn.amount)], ' ').toLowerCase();
  return terms.every((term) => words.includes(term));
}

function hasDocumentation(status: string | undefined, wanted: string): boolean {
  if (wanted === 'undocumented') return !status || isUndocumented(status);
  return wanted === 'without_document' ? isOneOf(status, ['missing', 'partial']) : status === wanted;
}

/** As the store has it: also by the split of its invoice, unless a person chose another category. */
function isInCategory({ category, categorySource, categorySplit }: StoredTransaction, wanted: string): boolean {
  if (wanted === NOT_CATEGORISED) return !category;
  const parts = categorySource === 'manual' ? null : categorySplit;
  return category === wanted || Boolean(parts?.some((part) => part.category === wanted));
}

export function applyFilters(rows: readonly StoredTransaction[], context: FilterContext): StoredTransaction[] {
  const { search, direction, type, state, category, compliance, dateFrom, dateTo } = filters;
  const terms = context.searchesHere ? (search.toLowerCase().match(/\S+/g) ?? []) : [];
  return rows.filter(
    (txn) =>
      (direction === 'all' || txn.direction === direction) &&
      (!type || txn.type === type) &&
      (!state || txn.state === state) &&
      (!category || isInCategory(txn, category)) &&
      (!dateFrom || (txn.date ?? '') >= dateFrom) &&
      (!dateTo || (txn.date ?? '') <= dateTo) &&
      (!compliance || hasDocumentation(context.statusOf(txn), compliance)) &&
      hasTerms(txn, terms),
  );
}
