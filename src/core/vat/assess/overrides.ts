import { readingOfRow } from '#core/documents/rows';
import { assertCan } from '#core/identity/access';
import { markDirtyLazy } from '#core/sharing/changed';
import { sql } from '#core/store/db';
import { textOrNull } from '#shared/values';
import type { KnownNature } from '../natures';
import { percentOrNull } from '../profile/clean';
import { vatFactsOf } from '../stored-reading';
import { assessedRow } from './input';
import { storedNatures } from './said-lines';

/** A member that is left out keeps its stored value; null clears it. */
export interface DocOverridePatch {
  lineNature?: Record<number, KnownNature> | null;
  deductiblePct?: number | null;
  reason?: string | null;
}

/** Stores what a person says about a document's VAT, and answers the document's managed client. */
export function setDocOverride(invoiceId: number, patch: DocOverridePatch, by: string | null): number {
  const stored = assessedRow(invoiceId);
  if (!stored) throw new Error('No such document');
  const mcId = stored.managed_client_id;
  assertCan(mcId, 'docs.add');

  const natures =
    patch.lineNature === undefined
      ? stored.line_natures
      : storedNatures(patch.lineNature, vatFactsOf(readingOfRow(stored)));
  const share = patch.deductiblePct === undefined ? stored.deductible_pct : percentOrNull(patch.deductiblePct);
  const reason = patch.reason === undefined ? stored.override_reason : textOrNull(patch.reason);
  if (natures === null && share === null) {
    sql('DELETE FROM vat_doc_overrides WHERE invoice_id = ?').run(invoiceId);
  } else {
    // The time is that of the share: it tells which papers of the purchase the person knew.
    sql(`
      INSERT INTO vat_doc_overrides (invoice_id, managed_client_id, line_natures, deductible_pct, reason, set_by)
      VALUES (@invoiceId, @mcId, @natures, @share, @reason, @by)
      ON CONFLICT DO UPDATE SET managed_client_id = @mcId, line_natures = @natures, deductible_pct = @share,
        reason = @reason, set_by = @by, updated_at = iif(@saysShare, CURRENT_TIMESTAMP, updated_at)
    `).run({ invoiceId, mcId, natures, share, reason, by, saysShare: Number(patch.deductiblePct !== undefined) });
  }
  markDirtyLazy(mcId, 'vat');
  return mcId;
}
