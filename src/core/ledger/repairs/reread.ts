/** Rows that wait to be read from the bank again. An ordinary history read does it: the bank's record replaces a thin one. */
import { log } from '#core/base/log';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { texts, trimmedOrNull } from '#shared/values';
import { unreadHistoryOf } from '../history-state';
import { storedRecordOf } from '../transactions';
import { marker } from './markers';

export function askForReread(mcId: number, rows: { key: string; day: string | null }[]): void {
  if (rows.length === 0) return;
  const days = rows.flatMap(({ day }) => day || []).sort();
  const keys = rows.map(({ key }) => key);
  marker('reread', mcId).set({ keys, from: days[0] ?? null, to: days.at(-1) ?? null, at: nowIso(), tried: null });
}

/** The day at which the next history read has to begin, not earlier than `limit`. Null when nothing waits. */
export function rereadFrom(mcId: number, limit: string): string | null {
  const waiting = marker('reread', mcId).get();
  const from = waiting?.tried ? null : trimmedOrNull(waiting?.from);
  return from !== null && from < limit ? limit : from;
}

/** Notes how the re-read went. It is tried once: a row that the bank no longer returns stays thin. */
export function afterBankRead(mcId: number): void {
  try {
    const waiting = marker('reread', mcId).get();
    if (!waiting || waiting.tried || !Array.isArray(waiting.keys) || unreadHistoryOf(mcId)) return;
    const keys = texts(waiting.keys);
    const stillThin = keys.filter((key) => storedRecordOf(mcId, key)?.restoredFromColumns).length;
    marker('reread', mcId).set({
      ...waiting,
      keys: [],
      checked: keys.length,
      still_rebuilt: stillThin,
      tried: nowIso(),
    });
    log.info(
      `[txn-repair] mc=${mcId}: ${keys.length} row(s) checked against the bank; ${stillThin} it did not return stay rebuilt, as they were`,
    );
  } catch (error) {
    log.warn(`[txn-repair] mc=${mcId}: the re-read was not checked — ${errorText(error, 160)}`);
  }
}
