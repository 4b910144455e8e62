/** Documents dropped on the Bank tab. They are read one at a time, so that each question has its answer before the next. */
import { bankState } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { acceptDrops } from '#pages/kit/drop-zone';
import { toast } from '#pages/kit/toast';
import { region } from '#pages/navigation/frame';
import type { StoredTransaction } from '#shared/bank-records';
import { isDocumentFile } from '#shared/mime';
import { docWriteMode } from '../documents/chain/context';
import { openInvoiceParseFlow, parseAndLinkToTransaction } from '../documents/parse-and-link';

function readableOf(files: readonly File[]): File[] {
  const taken = files.filter(({ name }) => isDocumentFile(name));
  if (taken.length === 0) toast('Only PDF, JPG, PNG, WebP, or GIF are supported');
  else if (taken.length < files.length) toast(`Parsing ${taken.length} of ${files.length} files (others unsupported)`);
  return taken;
}

/** Empty when the file did not come from the disk. */
export function getDroppedFilePath(file: File): string {
  return bridge.getPathForFile(file) || '';
}

async function forEachPath(files: readonly File[], take: (path: string) => Promise<void>): Promise<void> {
  for (const file of files) {
    const path = getDroppedFilePath(file);
    if (path) await take(path);
    else toast(`Couldn't read the file path for "${file.name}" — try re-dropping it`);
  }
}

/** A document dropped on a row is linked to that payment. */
export function acceptRowDrops(
  row: HTMLElement,
  mcId: number,
  txn: StoredTransaction,
  onLinked: () => Promise<void>,
): void {
  if (docWriteMode() === 'none') return;
  acceptDrops(row, (files) =>
    forEachPath(readableOf(files), async (path) => {
      const { ok } = await parseAndLinkToTransaction(mcId, txn, path, onLinked);
      if (ok) await onLinked();
    }),
  );
}

/** For a document dropped anywhere else on the tab, the person picks the payment. */
export function initInvoiceDropZone(): void {
  if (docWriteMode() === 'none') return;
  acceptDrops(region('panel-portal'), async (files) => {
    const { currentManagedId: mcId, loadedTxns } = bankState;
    if (mcId === null) return toast('Pick an account first');
    if (files.length === 0) return;
    await forEachPath(readableOf(files), (path) => openInvoiceParseFlow(mcId, loadedTxns, path));
  });
}
