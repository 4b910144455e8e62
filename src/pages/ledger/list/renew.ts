/** Bringing what has changed since into the rows on screen. */
import { bankState, rowKey, watchCompany } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { refreshComplianceMaps } from '../documentation';
import { fetchPage, PAGE_SIZE, takeDocuments, watchLedger } from '../reading';
import { ledgerRead } from '../scope';
import { paintTxns, takeFirstPage } from './index';

/** Reads every row that is shown again in one request, so that the list keeps its length. */
export async function rereadShownRows(): Promise<void> {
  const isNewest = watchLedger();
  const pages = Math.max(bankState.pagesLoaded, 1);
  const rows = await fetchPage(1, null, pages * PAGE_SIZE);
  if (!isNewest()) return;
  takeFirstPage(rows, pages);
  paintTxns();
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
