/** The ledger of the Bank tab: the company's stored transactions by day, newest first. */
import { CircleAlert, ReceiptText, SearchX } from 'lucide';
import { refreshComplianceMaps } from '#pages/bank/chips/documentation';
import { flushPendingFocus } from '#pages/bank/chips/focus';
import { loadMore, PAGE_SIZE, reloadLedger, takeDocuments } from '#pages/bank/loading';
import { pressedRefresh } from '#pages/bank/loading/refresh';
import {
  bankKindOf,
  bankNameOf,
  bankState,
  complianceMap,
  hasSelection,
  hasSeveralBanks,
  isSignedInInView,
  litBank,
  rowHeadRepaint,
  rowKey,
  showsAllBanks,
  watchCompany,
} from '#pages/bank/state';
import { primeCashLines } from '#pages/cash/book/bank-rows';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Child, el, fill } from '#pages/kit/el';
import { emptyState } from '#pages/kit/states';
import { region } from '#pages/navigation/frame';
import { countWords, ledgerRead } from '#pages/navigation/routes/ledger-rows';
import type { StoredTransaction } from '#shared/bank-records';
import { bankLineName } from '#shared/company-groups';
import { joinPresent } from '#shared/text';
import { keepingFocus } from '../keep-focus';
import { txnRow } from '../row';
import { dayLabel, dayOf, daySummary, footOf, groupByDay } from './days';
import { paintFilters } from './filter-row';
import { applyFilters, isFiltering } from './filters';
import './list.css';

const LOAD_MARGIN = '500px';

const COLUMNS = [
  ['txn-desc', 'Counterparty'],
  ['txn-bank', 'Bank'],
  ['txn-category', 'Category'],
  ['txn-docs', 'Documents'],
  ['txn-vat', 'VAT'],
  ['txn-amount', 'Amount'],
] as const;

const rowsByRecord = new WeakMap<StoredTransaction, HTMLElement>();
let sentinelObserver: IntersectionObserver | undefined;

function loadMoreSentinelObserver(): IntersectionObserver {
  sentinelObserver ??= new IntersectionObserver(
    (entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) void loadMore();
    },
    { root: region('bank-body'), rootMargin: LOAD_MARGIN },
  );
  return sentinelObserver;
}

function statusOf(txn: StoredTransaction): string | undefined {
  return complianceMap.get(rowKey(txn));
}

function passing(rows: readonly StoredTransaction[] = bankState.loadedTxns): StoredTransaction[] {
  return applyFilters(rows, { statusOf, searchesHere: hasSelection() });
}

export function onFilterChange(): void {
  void reloadLedger();
}

export function fillCountLine(line: HTMLElement): void {
  const lit = litBank();
  const count = countWords({
    shown: passing().length,
    loaded: bankState.loadedTxns.length,
    total: bankState.totalAvailable,
    filtering: isFiltering(),
    multi: hasSeveralBanks(),
    bankName: lit === null ? null : bankLineName(bankKindOf(lit)),
  });
  const awaited = showsAllBanks()
    ? 'new ones appear as the banks answer'
    : `new ones appear as ${bankNameOf()} answers`;
  line.textContent = joinPresent([count, bankState.bankBusy && awaited]);
  line.title = line.textContent;
}

function filterRow(): HTMLElement {
  const count = el('span', { id: 'bank-count', class: 'k-muted k-truncate' });
  fillCountLine(count);
  const end = [count, bankState.ledgerTools];
  return paintFilters({ rows: bankState.loadedTxns, statusOf, repaint: paintTxns, reload: onFilterChange, end });
}

function txnColumnHeader(): HTMLElement {
  const heads = COLUMNS.map(([name, title]) => el('span', { class: name }, title));
  return el('div', { class: 'txn-columns', 'aria-hidden': 'true' }, heads);
}

function dayHeader(day: string, rows: readonly StoredTransaction[]): HTMLElement {
  return el('div', { class: 'txn-day', 'data-day': day, title: daySummary(rows) }, dayLabel(day));
}

/** A row on screen is kept while its record is, so that a repaint neither closes its drawer nor loses a half-written note. */
function rowFor(txn: StoredTransaction): HTMLElement {
  const earlier = rowsByRecord.get(txn);
  if (earlier?.isConnected) {
    rowHeadRepaint.get(earlier)?.();
    return earlier;
  }
  const row = txnRow(txn);
  rowsByRecord.set(txn, row);
  return row;
}

function appendSentinelOrFooter(table: Element): void {
  sentinelObserver?.disconnect();
  table.querySelector('.txn-foot')?.remove();
  const { text, loadsMore } = footOf(bankState.loadedTxns.length, bankState.totalAvailable, passing().length);
  const foot = el('div', { class: 'txn-foot' }, text);
  table.append(foot);
  if (loadsMore) loadMoreSentinelObserver().observe(foot);
}

function tableOf(rows: readonly StoredTransaction[]): HTMLElement {
  const table = el('div', { class: 'txn-table' });
  if (rows.length === 0) {
    const isEmpty = bankState.loadedTxns.length === 0 && !isFiltering();
    const state = isEmpty
      ? { icon: ReceiptText, title: 'No transactions yet.' }
      : { icon: SearchX, title: 'No matches for current filters.' };
    table.append(emptyState(state));
    return table;
  }
  const days = groupByDay(rows).flatMap(([day, own]) => [dayHeader(day, own), ...own.map(rowFor)]);
  table.append(txnColumnHeader(), ...days);
  appendSentinelOrFooter(table);
  return table;
}

function listContent(): Child[] {
  const { lastTxnError } = bankState;
  if (lastTxnError === null) return [filterRow(), tableOf(passing())];
  // What is missing may be what the bank did not give.
  const retry = () => (isSignedInInView() ? pressedRefresh() : reloadLedger());
  const actions = button('Try again', { onClick: retry });
  return [emptyState({ icon: CircleAlert, tone: 'bad', title: `Failed to load: ${lastTxnError}`, actions })];
}

export function paintTxns(): void {
  const list = document.getElementById('txn-list');
  if (!list) return;
  void primeCashLines();
  sentinelObserver?.disconnect();
  list.classList.toggle('scoped', hasSelection());
  list.classList.toggle('with-banks', hasSeveralBanks() && litBank() === null);
  keepingFocus(list, '.txn-filters :is(input, button)', () => fill(list, listContent()));
  flushPendingFocus();
}

/** Adds a page that was just read under the rows on screen. */
export function appendTxns(page: readonly StoredTransaction[]): void {
  const table = document.querySelector('#txn-list .txn-table');
  if (!table) return;
  for (const [day, rows] of groupByDay(passing(page))) {
    const lastHeading = [...table.querySelectorAll<HTMLElement>('.txn-day')].at(-1);
    if (lastHeading?.dataset.day === day) lastHeading.title = daySummary(passing().filter((txn) => dayOf(txn) === day));
    else table.append(dayHeader(day, rows));
    table.append(...rows.map(rowFor));
  }
  appendSentinelOrFooter(table);
  const count = document.getElementById('bank-count');
  if (count) fillCountLine(count);
}

/** Brings newly found categories into the loaded rows. A category that was taken away stays on screen. */
export async function mergeCategoriesIntoView(): Promise<void> {
  if (bankState.currentManagedId === null || bankState.loadedTxns.length === 0) return;
  const isCurrent = watchCompany();
  const { id, company, filter } = ledgerRead(bankState.scope, null, null, null);
  const limit = Math.max(bankState.loadedTxns.length, PAGE_SIZE);
  const query = { page: 1, limit, filter, scope: company ? 'company' : 'bank' } as const;
  const page = await bridge.bankStoredTransactions(id, query).catch(() => null);
  if (!page || !isCurrent()) return;
  const stored = new Map(page.transfers.map((txn) => [rowKey(txn), txn]));
  let changed = false;
  for (const txn of bankState.loadedTxns) {
    const { category, categorySource = null, categorySplit = null } = stored.get(rowKey(txn)) ?? {};
    if (!category || (category === txn.category && categorySource === txn.categorySource)) continue;
    Object.assign(txn, { category, categorySource, categorySplit });
    changed = true;
  }
  if (changed) paintTxns();
}

export async function mergeVatIntoView(): Promise<void> {
  const { company } = bankState.scope;
  if (company === null) return;
  const isCurrent = watchCompany();
  const documents = await bridge.invoiceBriefs(company).catch(() => null);
  if (!documents || !isCurrent()) return;
  takeDocuments(documents);
  await refreshComplianceMaps();
  if (isCurrent()) paintTxns();
}
