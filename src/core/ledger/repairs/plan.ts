/** Searches the safety copies, newest first, for what thin rows and overwritten category sources have lost. */
import { sql } from '#core/store/db';
import { HALF_CENT } from '#shared/money';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import type { TransactionRow } from '../transactions';
import { isThin, type Restore, restoreFrom } from './restore';
import { type CopiedRow, newestSafetyCopies, type RowKey, rowsInCopy, type SafetyCopy } from './safety-copies';

export interface ThinRow extends TransactionRow {
  record: JsonRecord;
  /** `unheld`: no copy has the row. `held`: none could mend it. `changed`: a copy has another movement under its id. */
  finding: 'unheld' | 'held' | 'changed';
  plan?: Restore & { from: SafetyCopy };
}

/** A row whose category's source reads "network". */
export interface OverwrittenSource extends RowKey {
  category: string;
  isDecided?: true;
  earlierSource?: string;
}

export function thinRowsOf(mcId: number): ThinRow[] {
  const query = "SELECT * FROM bank_transactions WHERE managed_client_id = ? AND instr(data, 'restoredFromColumns')";
  return sql<TransactionRow>(query)
    .all(mcId)
    .flatMap((row) => {
      const record = recordOrNull(parseJson(row.data));
      return record && isThin(record) ? { ...row, record, finding: 'unheld' } : [];
    });
}

export function overwrittenSourcesOf(mcId: number): OverwrittenSource[] {
  return sql<OverwrittenSource>(`
    SELECT managed_client_id, transfer_id, category FROM bank_transactions
    WHERE managed_client_id = ? AND category_source = 'network' AND category <> ''
  `).all(mcId);
}

/** The bank's own record is trusted over a thin row's currency and direction, so there only the amount has to agree. */
function isSameMovement(row: ThinRow, copied: CopiedRow, copiedRecord: JsonRecord): boolean {
  const isSameAmount = Math.abs((row.amount ?? Number.NaN) - (copied.amount ?? Number.NaN)) < HALF_CENT;
  return (
    isSameAmount && (!isThin(copiedRecord) || (row.currency === copied.currency && row.direction === copied.direction))
  );
}

function judgeThinRow(row: ThinRow, copied: CopiedRow | undefined, from: SafetyCopy): void {
  if (!copied) return;
  row.finding = 'held';
  const copiedRecord = recordOrNull(parseJson(copied.data));
  if (!copiedRecord) return;
  if (!isSameMovement(row, copied, copiedRecord)) {
    row.finding = 'changed';
    return;
  }
  const restore = restoreFrom(row.record, copiedRecord);
  if (restore) row.plan = { ...restore, from };
}

function judgeSource(row: OverwrittenSource, copied: CopiedRow | undefined): void {
  if (copied?.category === undefined) return;
  row.isDecided = true;
  const source = copied.category_source;
  if (copied.category === row.category && source && source !== 'network') row.earlierSource = source;
}

/** Notes on each row what the copies say of it. Nothing is written. */
export function consultSafetyCopies(thinRows: ThinRow[], sources: OverwrittenSource[]): void {
  for (const copy of newestSafetyCopies()) {
    const openRows = thinRows.filter(({ plan, finding }) => !plan && finding !== 'changed');
    const openSources = sources.filter(({ isDecided }) => !isDecided);
    if (openRows.length + openSources.length === 0) return;
    const held = rowsInCopy<RowKey>(copy, [...openRows, ...openSources]);
    for (const row of openRows) judgeThinRow(row, held.get(row), copy);
    for (const row of openSources) judgeSource(row, held.get(row));
  }
}
