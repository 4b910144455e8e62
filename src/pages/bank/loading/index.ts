/** Reading the stored ledger, a page at a time, for the company, bank, tile and filter on screen. */

import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { toastError } from '#pages/kit/toast';
import { buildVatByTransfer } from '#pages/ledger/facts/line-vat';
import { appendTxns, paintTxns } from '#pages/ledger/list';
import { storeFilter } from '#pages/ledger/list/filters';
import { ledgerRead } from '#pages/navigation/routes/ledger-rows';
import type { StoredTransaction, TransactionFilter, TransactionPage } from '#shared/bank-records';
import { countBy } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { coverLoadedRows } from '../chips/documentation';
import { bankState, findCard, rowKey, watchCompany } from '../state';
import { setTxnLoading } from '../wallets/strip/body';
import { last4Of } from '../wallets/tiles/model';

export const PAGE_SIZE = 100;
const MAX_PAGES = 5000;
/** What the face of a card without a known number shows. No transaction has it. */
const NO_DIGITS = '····';

type Page = TransactionPage<StoredTransaction>;
type Rows = Pick<Page, 'transfers' | 'total'>;
type Documents = Awaited<ReturnType<typeof bridge.invoiceBriefs>>;

function tileFilter(): TransactionFilter | null {
  const { selectedAccountNumber, selectedCardId, selectedBankMc } = bankState;
  if (selectedAccountNumber !== null) return { accountNumber: selectedAccountNumber };
  if (selectedCardId === null) return null;
  const card = findCard(selectedCardId, selectedBankMc);
  // An empty filter would show the whole ledger as the card's.
  return { cardLast4: (card && last4Of(card)) || NO_DIGITS };
}

/** `bank` stands in for the picked bank. */
export function fetchPage(page: number, bank: number | null = null, limit = PAGE_SIZE): Promise<Page> {
  const scope = { ...bankState.scope, bank: bank ?? bankState.scope.bank };
  const read = ledgerRead<TransactionFilter>(scope, storeFilter(), bankState.selectedBankMc, tileFilter());
  return bridge.bankStoredTransactions(read.id, {
    page,
    limit,
    ...(read.company && { scope: 'company' }),
    ...(read.filter && { filter: read.filter }),
  });
}

/** How many transactions of one bank are stored, whatever is filtered; null when that cannot be read. */
export async function storedTotal(id: number): Promise<number | null> {
  return (await bridge.bankStoredTransactions(id, { page: 1, limit: 1 }).catch(() => null))?.total ?? null;
}

/** Answers a test of whether neither another company nor another first page has come since. */
export function watchLedger(): () => boolean {
  const isCurrent = watchCompany();
  const { txnRequestSeq } = bankState;
  return () => isCurrent() && txnRequestSeq === bankState.txnRequestSeq;
}

/** Begins a read that replaces the ledger, and makes every earlier one void. */
export function beginFirstPage(): () => boolean {
  bankState.txnRequestSeq += 1;
  return watchLedger();
}

export function takeFirstPage({ transfers, total }: Rows, pages = 1): void {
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
    return earlier && earlier.bankMc === row.bankMc ? Object.assign(earlier, row) : row;
  });
}

/** Reads every row that is shown again in one request, so that the list keeps its length. */
export async function rereadShownRows(): Promise<void> {
  const isNewest = watchLedger();
  const pages = Math.max(bankState.pagesLoaded, 1);
  const rows = await fetchPage(1, null, pages * PAGE_SIZE);
  if (!isNewest()) return;
  takeFirstPage(rows, pages);
  paintTxns();
}

export function ledgerFailure(error: unknown): string {
  return ipcErrorText(error, 'Failed to load transactions');
}

export async function reloadLedger(): Promise<void> {
  if (bankState.scope.company === null) return;
  const isNewest = beginFirstPage();
  setTxnLoading(true);
  try {
    const page = await fetchPage(1);
    if (isNewest()) takeFirstPage(page);
  } catch (error) {
    if (isNewest()) bankState.lastTxnError = ledgerFailure(error);
  }
  if (!isNewest()) return;
  setTxnLoading(false);
  paintTxns();
}

export async function loadMore(): Promise<void> {
  const { scope, loadingMore, loadedTxns, totalAvailable, pagesLoaded } = bankState;
  if (scope.company === null || loadingMore || loadedTxns.length >= totalAvailable) return;
  const isNewest = watchLedger();
  bankState.loadingMore = true;
  try {
    const { transfers, total } = await fetchPage(pagesLoaded + 1);
    if (!isNewest() || bankState.loadedTxns !== loadedTxns) return;
    // A transaction that was stored since the last page pushes that page's end into this one.
    const known = new Set(loadedTxns.map(rowKey));
    const added = transfers.filter((row) => row.id === null || !known.has(rowKey(row)));
    bankState.loadedTxns = [...loadedTxns, ...added];
    bankState.pagesLoaded += 1;
    bankState.totalAvailable = transfers.length > 0 ? total : bankState.loadedTxns.length;
    void coverLoadedRows();
    appendTxns(added);
  } catch (error) {
    toastError(error, 'Failed to load more');
  } finally {
    bankState.loadingMore = false;
  }
}

export async function fetchAllForScope(bank: number | null): Promise<Rows> {
  const all: Rows = { transfers: [], total: 0 };
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const { transfers, total } = await fetchPage(page, bank);
    all.transfers.push(...transfers);
    all.total = total;
    if (transfers.length === 0 || (transfers.length < PAGE_SIZE && all.transfers.length >= total)) break;
  }
  return all;
}

export function readDocuments(company: number): Promise<Documents> {
  return bridge.invoiceBriefs(company).catch(() => []);
}

/** Keeps, for each transaction, how many of the company's documents are linked to it and their VAT. */
export function takeDocuments(documents: Documents): void {
  const keys = documents.flatMap(({ linkedTransferId, linkedTransferMc, managedClientId }) =>
    linkedTransferId ? [txnKey(linkedTransferMc ?? managedClientId, linkedTransferId)] : [],
  );
  bankState.linkedInvoiceCounts = countBy(keys);
  bankState.vatByTransfer = buildVatByTransfer(documents);
}
