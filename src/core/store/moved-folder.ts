import { userDataPath } from '#core/base/files';
import { log } from '#core/base/log';
import { unique } from '#shared/collections';
import { sql, transaction } from './db';

const KEPT = '/managed-clients/';

/**
 * Where the files of all companies lie, by the oldest row and by the newest. An earlier release let the older ones stay behind
 * when it went on in another place.
 */
function placesIn(table: string, column: string): string[] {
  const placeBy = (order: 'ASC' | 'DESC') => `
    SELECT substr(${column}, 1, instr(${column}, '${KEPT}') - 1) || '${KEPT}' FROM ${table}
    WHERE instr(${column}, '${KEPT}') ORDER BY rowid ${order} LIMIT 1`;
  return unique([placeBy('ASC'), placeBy('DESC')].flatMap((query) => sql<string>(query).pluck().get() ?? []));
}

/** Rows name the files that are kept for them by their whole path. A folder that came from another Mac or user has another. */
export function followMovedFolder(): void {
  const here = userDataPath() + KEPT;
  const columns = sql<{ name: string; field: string }>(`
    SELECT owner.name, field.name AS field FROM sqlite_schema AS owner, pragma_table_info(owner.name) AS field
    WHERE owner.type = 'table' AND (field.name GLOB '*_path' OR field.name IN ('dest', 'saved_to'))
  `).all();
  for (const { name, field } of columns) {
    for (const before of placesIn(name, field).filter((place) => place !== here)) {
      const update = sql(`UPDATE ${name} SET ${field} = replace(${field}, ?, ?) WHERE instr(${field}, ?) = 1`);
      const { changes } = transaction(() => update.run(before, here, before));
      log.info(`[files] the data folder was moved: ${changes} path(s) of ${name} follow it`);
    }
  }
}
