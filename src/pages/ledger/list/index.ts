/** The ledger of the Bank tab: the company's stored transactions by day, newest first. */
import { CircleAlert, ReceiptText, SearchX } from 'lucide';
import { bankSignals } from '#pages/bank/signals';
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
} from '#pages/bank/state';
import { primeCashLines } from '#pages/cash/book/bank-rows';
import { button } from '#pages/kit/button';
import { type Child, el, fill } from '#pages/kit/el';
import { emptyState } from '#pages/kit/states';
import { toastError } from '#pages/kit/toast';
import { region } from '#pages/navigation/frame';
import type { StoredTransaction } from '#shared/bank-records';
import { bankLineName } from '#shared/company-groups';
import { joinPresent } from '#shared/text';
import { refreshComplianceMap } from '../documentation';
import { uncoveredBanks } from '../documentation/read-span';
import { flushPendingFocus } from '../focus';
import { keepingFocus } from '../keep-focus';
import { beginFirstPage, fetchPage, ledgerFailure, type Rows, watchLedger } from '../reading';
import { txnRow } from '../row';
import { countWords } from '../scope';
import { dayLabel, dayOf, daySummary, footOf, groupByDay } from './days';
import { paintFilters } from './filter-row';
import { applyFilters, isFiltering, storeFilter } from './filters';
import './list.css';

/**
 * How far below the visible part the foot may still be when the next page is asked for, so that
 * rows tend to arrive before the person reaches the end.
 */
const LOAD_MARGIN = '500px';

const COLUMNS = [
  ['txn-desc', 'Counterparty'],
  ['txn-bank', 'Bank'],
  ['txn-category', 'Category'],
  ['txn-docs', 'Documents'],
  ['txn-vat', 'VAT'],
  ['txn-amount', 'Amount'],
] as const;

/**
 * Keyed by the record object, not by its id, so a row is found again only while the same object
 * stays in the loaded rows. Being weak, the map does not keep dropped records alive.
 */
const rowsByRecord = new WeakMap<StoredTransaction, HTMLElement>();
let sentinelObserver: IntersectionObserver | undefined;

function loadMoreSentinelObserver(): IntersectionObserver {
  sentinelObserver ??= new IntersectionObserver(
    (entries) => {
      // An observer also reports once when it starts to watch an element. Because the foot is
      // watched anew after each page, a page too short to push it out of range leads straight to
      // the next one.
      if (entries.some(({ isIntersecting }) => isIntersecting)) void loadMore();
    },
    { root: region('bank-body'), rootMargin: LOAD_MARGIN },
  );
  return sentinelObserver;
}

function statusOf(txn: StoredTransaction): string | undefined {
  // Undefined until the bank's documentation has been read; `coverLoadedRows` sees to that.
  return complianceMap.get(rowKey(txn));
}

function passing(rows: readonly StoredTransaction[] = bankState.loadedTxns): StoredTransaction[] {
  // With a selection the search words are matched here, over the loaded rows. Without one the
  // store has applied them already.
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
  // The second part drops out when no bank is being read, which leaves the count alone.
  line.textContent = joinPresent([count, bankState.bankBusy && awaited]);
  line.title = line.textContent;
}

function filterRow(): HTMLElement {
  const count = el('span', { id: 'bank-count', class: 'k-muted k-truncate' });
  // Filled before it is in the document. The id lets `appendTxns` find it later and refill it
  // without a paint.
  fillCountLine(count);
  // `ledgerTools` is one lasting element that moves into each new row, so the loading mark inside
  // it survives a repaint.
  const end = [count, bankState.ledgerTools];
  return paintFilters({ rows: bankState.loadedTxns, statusOf, repaint: paintTxns, reload: onFilterChange, end });
}

function txnColumnHeader(): HTMLElement {
  const heads = COLUMNS.map(([name, title]) => el('span', { class: name }, title));
  return el('div', { class: 'txn-columns', 'aria-hidden': 'true' }, heads);
}

function dayHeader(day: string, rows: readonly StoredTransaction[]): HTMLElement {
  // `data-day` is what `appendTxns` compares to see whether a new page goes on with the last day
  // on screen.
  return el('div', { class: 'txn-day', 'data-day': day, title: daySummary(rows) }, dayLabel(day));
}

/** A row on screen is kept while its record is, so that a repaint neither closes its drawer nor loses a half-written note. */
function rowFor(txn: StoredTransaction): HTMLElement {
  const earlier = rowsByRecord.get(txn);
  // The new table is built while the old one is still in the document, so a row on screen counts
  // as connected here and is then moved over. A row that a filter had taken away is built afresh.
  if (earlier?.isConnected) {
    rowHeadRepaint.get(earlier)?.();
    return earlier;
  }
  const row = txnRow(txn);
  rowsByRecord.set(txn, row);
  return row;
}

function appendSentinelOrFooter(table: Element): void {
  // Lets go of the old foot before it is removed; the observer itself can be used again.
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
    // Only an unfiltered ledger without rows is truly empty. With a filter set, zero loaded rows
    // may just mean that the store found no match.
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
  // `lastTxnError` stays until a first page is taken, so after a failed reload each paint shows
  // the failure in place of both filters and rows.
  if (lastTxnError === null) return [filterRow(), tableOf(passing())];
  // What is missing may be what the bank did not give.
  const retry = () => (isSignedInInView() ? bankSignals().refreshAsked() : reloadLedger());
  const actions = button('Try again', { onClick: retry });
  return [emptyState({ icon: CircleAlert, tone: 'bad', title: `Failed to load: ${lastTxnError}`, actions })];
}

export function paintTxns(): void {
  const list = document.getElementById('txn-list');
  if (!list) return;
  void primeCashLines();
  // The error and the empty state draw no foot, so the one from the last paint has to be let go
  // here.
  sentinelObserver?.disconnect();
  list.classList.toggle('scoped', hasSelection());
  // The bank column is marked as needed only when there are several banks and none of them is
  // singled out.
  list.classList.toggle('with-banks', hasSeveralBanks() && litBank() === null);
  keepingFocus(list, '.txn-filters :is(input, button)', () => fill(list, listContent()));
  // Comes after the fill, when the new rows are in the document.
  flushPendingFocus();
}

/** Adds a page that was just read under the rows on screen. */
function appendTxns(page: readonly StoredTransaction[]): void {
  const table = document.querySelector('#txn-list .txn-table');
  if (!table) return;
  for (const [day, rows] of groupByDay(passing(page))) {
    // Looked up again in each round, as the round before may have added a heading.
    const lastHeading = [...table.querySelectorAll<HTMLElement>('.txn-day')].at(-1);
    // The day goes on from the page before, so no second heading is added. Its summary is taken
    // over all loaded rows of that day: 3 lines on screen and 2 in this page make 5. That needs
    // the page to be in `bankState.loadedTxns` already.
    if (lastHeading?.dataset.day === day) lastHeading.title = daySummary(passing().filter((txn) => dayOf(txn) === day));
    else table.append(dayHeader(day, rows));
    table.append(...rows.map(rowFor));
  }
  appendSentinelOrFooter(table);
  const count = document.getElementById('bank-count');
  if (count) fillCountLine(count);
}

export async function reloadLedger(): Promise<void> {
  if (bankState.scope.company === null) return;
  // The check it returns turns false once a later read has begun, so a slow answer cannot
  // overwrite a newer one.
  const isNewest = beginFirstPage();
  setTxnLoading(true);
  try {
    const page = await fetchPage(1);
    if (isNewest()) takeFirstPage(page);
  } catch (error) {
    if (isNewest()) bankState.lastTxnError = ledgerFailure(error);
  }
  // A read that was overtaken leaves the loading mark and the painting to the one that overtook
  // it.
  if (!isNewest()) return;
  setTxnLoading(false);
  paintTxns();
}

async function loadMore(): Promise<void> {
  const { scope, loadingMore, loadedTxns, totalAvailable, pagesLoaded } = bankState;
  // `loadingMore` keeps a second report of the observer from reading the same page twice.
  if (scope.company === null || loadingMore || loadedTxns.length >= totalAvailable) return;
  const isNewest = watchLedger();
  bankState.loadingMore = true;
  try {
    const { transfers, total } = await fetchPage(pagesLoaded + 1);
    // The array is compared by identity too: a first page that was taken meanwhile has replaced
    // it, and these rows would no longer follow on.
    if (!isNewest() || bankState.loadedTxns !== loadedTxns) return;
    // A transaction that was stored since the last page pushes that page's end into this one.
    const known = new Set(loadedTxns.map(rowKey));
    // A row without an id cannot be recognised as a repeat, so it is kept.
    const added = transfers.filter((row) => row.id === null || !known.has(rowKey(row)));
    bankState.loadedTxns = [...loadedTxns, ...added];
    bankState.pagesLoaded += 1;
    // An empty page means the store has no more, whatever the total said. With 100 rows loaded of
    // 250 the total becomes 100, and the foot stops asking.
    bankState.totalAvailable = transfers.length > 0 ? total : bankState.loadedTxns.length;
    void coverLoadedRows();
    // Called only once the state is up to date, because the day summaries, the foot and the count
    // line are worked out from it.
    appendTxns(added);
  } catch (error) {
    toastError(error, 'Failed to load more');
  } finally {
    // Also reached by the early return above; otherwise no further page could be read.
    bankState.loadingMore = false;
  }
}

export function takeFirstPage({ transfers, total }: Rows, pages = 1): void {
  // Must run before the assignment, as it looks up the earlier records in `bankState.loadedTxns`.
  const loadedTxns = keepingRecords(transfers);
  Object.assign(bankState, { loadedTxns, totalAvailable: total, pagesLoaded: pages, lastTxnError: null });
  void coverLoadedRows();
  setTxnLoading(false);
}

/** The list keeps a row, with its open drawer and a half-written note, for as long as its record is the same object. */
function keepingRecords(read: readonly StoredTransaction[]): StoredTransaction[] {
  const held = new Map(bankState.loadedTxns.filter(({ id }) => id !== null).map((row) => [rowKey(row), row]));
  return read.map((row) => {
    const earlier = held.get(rowKey(row));
    // The new values are copied into the earlier object, which stays the key of its row. A record
    // that now belongs to another bank is taken as new.
    return earlier && earlier.bankMc === row.bankMc ? Object.assign(earlier, row) : row;
  });
}

async function coverLoadedRows(): Promise<void> {
  const uncovered = uncoveredBanks();
  // Waits for all the banks, so the list is painted once and not once for each.
  await Promise.all(uncovered.map(refreshComplianceMap));
  // Until now the filter has left out the rows whose status was not known.
  if (uncovered.length > 0 && storeFilter()?.compliance) paintTxns();
}

function setTxnLoading(loading: boolean): void {
  document.getElementById('txn-list')?.setAttribute('aria-busy', String(loading));
  const tools = bankState.ledgerTools;
  // Removed first in both cases, so that two reloads in a row do not leave two marks.
  tools?.querySelector('#txn-loading-pip')?.remove();
  if (loading) tools?.prepend(el('span', { id: 'txn-loading-pip', class: 'k-muted' }, 'Loading…'));
}
