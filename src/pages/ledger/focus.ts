/** Showing one transaction of the ledger on request. */

import { bankState, banksInView } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { txnKey } from '#shared/txn-key';

const FLASH_MS = 1600;

interface Focus {
  mcId: number;
  transferId: string;
  /** Was asked for alone, since the transaction was not among the rows. */
  day?: string;
}

let pendingFocus: Focus | null = null;
let openings = 0;

export function focusTransactionIn(mcId: number, transferId: string): void {
  pendingFocus = { mcId, transferId };
  if (!banksInView().includes(mcId)) raisePageEvent('quendrill:open-bank', { managedClientId: mcId });
  else if (!document.querySelector('#txn-list[aria-busy="true"]')) flushPendingFocus();
}

/** A company that is being opened paints its ledger more than once, and the row must stay open through that. */
export async function whileOpening(work: Promise<unknown>): Promise<void> {
  openings += 1;
  try {
    await work;
  } finally {
    openings -= 1;
    if (openings === 0) flushPendingFocus();
  }
}

/** The list calls this after each paint. */
export function flushPendingFocus(): void {
  if (!pendingFocus || !banksInView().includes(pendingFocus.mcId)) return;
  const { mcId, transferId, day } = pendingFocus;
  // Until that day's rows have come, those of before are painted.
  if (day && bankState.loadedTxns.some(({ date }) => date !== day)) return;
  if (openings === 0) pendingFocus = null;
  const row = findRow(transferId, mcId);
  if (row) showRow(row);
  else if (openings === 0) void (day ? tellMissing() : showItsDay(transferId, mcId));
}

function findRow(transferId: string, mcId: number | null): HTMLElement | null {
  const [name, value] = mcId === null ? ['id', transferId] : ['key', txnKey(mcId, transferId)];
  return document.querySelector(`#txn-list .txn-row[data-txn-${name}="${CSS.escape(value)}"]`);
}

export function focusTransactionRow(transferId: string, mcId: number | null = null): void {
  const row = findRow(transferId, mcId);
  if (row) showRow(row);
  else void showItsDay(transferId, mcId ?? bankState.currentManagedId);
}

/** It is older than the rows that are loaded, or a filter or another account hides it. */
async function showItsDay(transferId: string, mcId: number | null): Promise<void> {
  const query = { limit: 1, filter: { transferId } };
  const found = mcId === null ? null : await bridge.bankStoredTransactions(mcId, query).catch(() => null);
  const day = found?.transfers[0]?.date;
  if (mcId === null || !day) return tellMissing();
  pendingFocus = { mcId, transferId, day };
  raisePageEvent('quendrill:open-bank', { managedClientId: mcId, day });
}

function tellMissing(): void {
  toast('Transaction is not in the loaded view');
}

function showRow(row: HTMLElement): void {
  // The click that opens a row is not made twice while its drawer is still being read.
  const isOpening = row.classList.contains('txn-row-flash');
  row.scrollIntoView({ behavior: 'smooth', block: 'center' });
  row.classList.add('txn-row-flash');
  setTimeout(() => row.classList.remove('txn-row-flash'), FLASH_MS);
  if (!isOpening && !row.classList.contains('txn-open')) row.click();
}
