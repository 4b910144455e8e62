/** Rows that say something of a document which is not here. They wait for it, and every version written here carries them on. */
import { documentRow } from '#core/documents/rows';
import { vaultCtx } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { type JsonRecord, textOrNull } from '#shared/values';
import { toPortable, withExtras } from './build/portable';
import { Maps } from './maps';
import { partName } from './parts';
import { setAside, shadowOf } from './shadow';
import { vaultCarries } from './tables';
import { BANK, SPECS } from './tables/specs';

export const DOCUMENT_MISSING = 'reference not on this Mac';

/**
 * Keeps what people said of a document that is being deleted here, such as of its VAT. It holds on other devices, and here once
 * the document is back. Call it while the rows are here, or they count as taken back.
 */
export function keepSaidOf(documentId: number): void {
  const document = documentRow(documentId);
  const ctx = document && vaultCtx(document.managed_client_id, false);
  if (!ctx) return;
  const maps = new Maps(ctx);
  for (const spec of SPECS.filter(({ needsDocument, table }) => needsDocument && vaultCarries(table))) {
    const { table: tbl } = spec;
    for (const said of sql<JsonRecord>(`SELECT * FROM ${tbl} WHERE invoice_id = ?`).all(documentId)) {
      const portable = toPortable(spec, said, ctx, maps);
      if (!portable) continue;
      const { key: rkey, row } = withExtras(spec, portable, shadowOf(ctx.uid, tbl, portable.key)?.extras);
      const part = partName({ ...spec, bank: textOrNull(row[BANK]) }, 'all');
      setAside(ctx.uid, { tbl, rkey, part, row, reason: DOCUMENT_MISSING });
    }
  }
}
