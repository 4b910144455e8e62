/** Rows that say something of a document which is not here. They wait for it, and every version written here carries them on. */
import type { VaultContext } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { parseJson, record } from '#shared/values';
import { partName } from './parts';
import { DEL, type ShadowEntry, setAside } from './shadow';
import { specOf } from './tables';

export const DOCUMENT_MISSING = 'reference not on this Mac';

/**
 * A document that was deleted here stays on other devices. What people said of its VAT holds there, and here once it is back. Call it
 * before each merge and build, as it would count as taken back.
 */
export function keepSaidOfDeleted(ctx: VaultContext): void {
  const spec = specOf('vat_doc_overrides');
  if (!spec) return;
  const said = sql<ShadowEntry>(`
    SELECT * FROM vault_shadow AS agreed WHERE company_uid = ? AND tbl = ? AND hash <> ? AND state NOTNULL
      AND NOT EXISTS (SELECT 1 FROM parsed_invoices WHERE vault_uid = agreed.rkey)
      AND NOT EXISTS (SELECT 1 FROM vault_foreign WHERE (company_uid, tbl, rkey) = (agreed.company_uid, agreed.tbl, agreed.rkey))
  `);
  for (const { tbl, rkey, bank, state } of said.all(ctx.uid, spec.table, DEL)) {
    const part = partName({ ...spec, bank }, 'all');
    setAside(ctx.uid, { tbl, rkey, part, row: record(parseJson(state)), reason: DOCUMENT_MISSING });
  }
}
