import { sql } from '#core/store/db';
import { isPresent, text } from '#shared/values';
import { admitted } from '../gate';
import type { Shadow } from '../shadow';
import { toLocal } from './local-values';
import type { Merge, Origin } from './merge';
import { type LocalRow, writeRow } from './rows';

/** Whether nobody has written the column since the update added it. */
function isUntouched(table: string, column: string, value: unknown): boolean {
  const query = 'SELECT dflt_value FROM pragma_table_info(?) WHERE name = ?';
  const given = sql<string | null>(query).pluck().get(table, column);
  return !isPresent(value) || text(value) === given?.replace(/^'(.*)'$/, '$1');
}

/**
 * Gives the local row what came with it while this device's release had no column for it. Left empty after the update, it would
 * count as taken back here, and be lost on every device.
 */
export function fillLateColumns(merge: Merge, origin: Origin, local: LocalRow, agreed: Shadow | null): LocalRow {
  const { spec, mcId } = origin;
  const plain = Object.entries(agreed?.extras ?? {}).filter(([column]) => !spec.refs?.[column]);
  if (plain.length === 0) return local;
  const { values, extras } = toLocal(merge, origin, Object.fromEntries(plain));
  const late = plain.filter(
    ([column, value]) =>
      isPresent(value) && column in values && !(column in extras) && isUntouched(spec.table, column, local.row[column]),
  );
  if (late.length === 0) return local;
  const wanted = { ...local.row, ...Object.fromEntries(late) };
  const row = admitted({ uid: merge.ctx.uid, mcId, spec, here: local.row, wanted });
  if (!row) return local;
  writeRow(origin, row, local);
  return { ...local, row: { ...local.row, ...row } };
}
