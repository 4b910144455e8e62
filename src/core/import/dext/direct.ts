/** Takes every new row of a Dext export at once, and links none of them to a payment. */
import { background } from '#core/base/background';
import { transaction } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { announce, beginParsing, downloadPending, endParsing } from '../downloads';
import { heldReceipt, insertReceipt } from './documents';
import { buildParsed, type ColumnIndex, cell, readExport } from './export';

type DirectImport = { ok: true; total: number } | { ok: false; error: string };

/**
 * Returns how many rows were new. A receipt that the export names twice is stored once, as the
 * lookup for the second row finds the first one's document.
 */
function writeRows(mcId: number, rows: readonly string[][], index: ColumnIndex): number {
  return transaction(() => {
    let written = 0;
    for (const row of rows) {
      const [receiptId, image] = [cell(row, index.receiptId), cell(row, index.image)];
      if (!receiptId || !image || heldReceipt(mcId, receiptId) !== null) continue;
      insertReceipt(mcId, receiptId, image, buildParsed(row, index));
      written++;
    }
    return written;
  });
}

async function readAndWrite(mcId: number, path: string): Promise<number> {
  const { columns, rows } = await readExport(path);
  if (rows.length === 0) throw new Error('CSV is empty or has no data rows.');
  if (!columns) throw new Error('CSV is missing required columns (Receipt ID / Image).');
  // Announced after both checks, so a refused file reports no progress.
  announce(mcId, 'parsing');
  return writeRows(mcId, rows, columns);
}

export async function importDextCsv(mcId: number, path: string): Promise<DirectImport> {
  if (!get(mcId)) return { ok: false, error: 'Choose the company first.' };
  // Returned before the `try`, so that `finally` does not end the parsing that another call has
  // begun.
  if (!beginParsing(mcId)) return { ok: false, error: 'An import is already running for this account.' };
  try {
    const total = await readAndWrite(mcId, path);
    announce(mcId, 'downloading');
    // Not awaited: the answer comes once the rows are stored, and the files follow. A failed
    // download therefore never turns the result into an error.
    background('[import] downloads', () => downloadPending(mcId));
    return { ok: true, total };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  } finally {
    // Frees the account after a failure too; otherwise each later import would be told that one is
    // running.
    endParsing(mcId);
  }
}
