/** What the pills over the ledger offer, counted from the rows that are loaded. */
import type { DatePreset } from '#pages/kit/periods';
import type { StoredTransaction } from '#shared/bank-records';
import { countBy } from '#shared/collections';
import { titleCase } from '#shared/text';
import { isPresent } from '#shared/values';
import { type FilterContext, type Filters, isUndocumented } from './filters';

interface FacetOption {
  /** Null lets every row through. */
  value: string | null;
  label: string;
  /**
   * Counted over all loaded rows, before the type and state pills narrow them, so choosing a type
   * does not change the numbers in its own menu.
   */
  count: number;
}

export interface Facet {
  /**
   * Each of these must also be a key of `Filters`, because the pills read `filters[field]` and
   * write their patch under the same name.
   */
  field: 'type' | 'state' | 'compliance' | 'category';
  name: string;
  /** The chosen value in words. */
  shown: string;
  options: FacetOption[];
}

type Rows = readonly StoredTransaction[];

/**
 * The keys serve twice, as the property read from a transaction and as the filter that narrows by
 * it. `unnamed` labels the rows that have no value there.
 */
const PLAIN_FACETS = {
  type: { name: 'Type', unnamed: 'Other' },
  state: { name: 'State', unnamed: 'Unknown' },
};

function everyRow(rows: Rows): FacetOption {
  return { value: null, label: 'All', count: rows.length };
}

function plainFacet(field: keyof typeof PLAIN_FACETS, rows: Rows, chosen: string | null): Facet | null {
  const { name, unnamed } = PLAIN_FACETS[field];
  const counts = countBy(rows.map((txn) => txn[field] || null));
  // One kind alone offers no choice, so the pill is left out. A chosen value keeps it in place
  // even then, or the filter could not be cleared from its own pill.
  if (counts.size < 2 && !chosen) return null;
  const options = [...counts]
    .map(([value, count]) => ({ value, label: value ? titleCase(value) : unnamed, count }))
    .sort((left, right) => right.count - left.count);
  return { field, name, shown: chosen ? titleCase(chosen) : 'All', options: [everyRow(rows), ...options] };
}

function documentsFacet(rows: Rows, chosen: string | null, statusOf: FilterContext['statusOf']): Facet {
  const statuses = rows.map(statusOf);
  const options = [
    everyRow(rows),
    { value: 'undocumented', label: 'Undocumented', count: statuses.filter(isUndocumented).length },
    { value: 'complete', label: 'Documented', count: statuses.filter((status) => status === 'complete').length },
  ];
  // Only a link chooses it.
  const isLinked = chosen === 'without_document';
  // With nothing chosen, the null of the "All" option matches. A status without an option of its
  // own, such as "partial", is shown in title case.
  const shown = isLinked
    ? 'Missing'
    : (options.find(({ value }) => value === chosen)?.label ?? titleCase(chosen ?? ''));
  return { field: 'compliance', name: 'Documents', shown, options };
}

function categoryFacet(rows: Rows, chosen: string | null): Facet | null {
  const counts = countBy(rows.flatMap((txn) => txn.category || []));
  const names = [...counts.keys()].sort((left, right) => left.localeCompare(right, 'en'));
  // Added after the sort, so a chosen category that no loaded row carries comes last with a count
  // of 0.
  if (chosen && !counts.has(chosen)) names.push(chosen);
  if (names.length === 0) return null;
  const options = names.map((name) => ({ value: name, label: name, count: counts.get(name) ?? 0 }));
  return { field: 'category', name: 'Category', shown: chosen ?? 'All', options: [everyRow(rows), ...options] };
}

export function facetsOf(rows: Rows, chosen: Filters, statusOf: FilterContext['statusOf']): Facet[] {
  return [
    plainFacet('type', rows, chosen.type),
    plainFacet('state', rows, chosen.state),
    documentsFacet(rows, chosen.compliance, statusOf),
    categoryFacet(rows, chosen.category),
  ].filter(isPresent);
}

export function matchingPreset({ dateFrom, dateTo }: Filters, presets: readonly DatePreset[]): DatePreset | undefined {
  // Both ends must match exactly. The result is the very object from `presets`, which lets the
  // date menu compare by identity to tick one.
  return presets.find(({ from, to }) => from === dateFrom && to === dateTo);
}

export function dateWords(chosen: Filters, presets: readonly DatePreset[]): string {
  const { dateFrom, dateTo } = chosen;
  if (!dateFrom && !dateTo) return 'Any date';
  // A range that is no preset is written out with "…" for an open end: from 2026-06-01 with no end
  // reads "2026-06-01 → …".
  return matchingPreset(chosen, presets)?.label ?? `${dateFrom ?? '…'} → ${dateTo ?? '…'}`;
}
