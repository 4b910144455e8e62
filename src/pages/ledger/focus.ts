/** Showing one transaction of the ledger on request. */

import { banksInView } from '#pages/bank/state';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { txnKey } from '#shared/txn-key';

const FLASH_MS = 1600;

let pendingFocus: { mcId: number; transferId: string } | null = null;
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
  const { mcId, transferId } = pendingFocus;
  if (openings === 0) pendingFocus = null;
  if (openings === 0 || findRow(transferId, mcId)) focusTransactionRow(transferId, mcId);
}

function findRow(transferId: string, mcId: number | null): HTMLElement | null {
  const [name, value] = mcId === null ? ['id', transferId] : ['key', txnKey(mcId, transferId)];
  return document.querySelector(`#txn-list .txn-row[data-txn-${name}="${CSS.escape(value)}"]`);
}

export function focusTransactionRow(transferId: string, mcId: number | null = null): void {
  const row = findRow(transferId, mcId);
  if (row) showRow(row);
  else toast('Transaction is not in the loaded view');
}

function showRow(row: HTMLElement): void {
  // The click that opens a row is not made twice while its drawer is still being read.
  const isOpening = row.classList.contains('txn-row-flash');
  row.scrollIntoView({ behavior: 'smooth', block: 'center' });
  row.classList.add('txn-row-flash');
  setTimeout(() => row.classList.remove('txn-row-flash'), FLASH_MS);
  if (!isOpening && !row.classList.contains('txn-open')) row.click();
}
