/** Merges two clients' bank attachments, documents and links, and repoints whatever named the one of two that goes. */
import { DOCUMENT_REFERENCES } from '#core/documents/consolidate/fold';
import { takeFileAndReading } from '#core/documents/consolidate/papers';
import { documentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { indexBy } from '#shared/collections';
import {
  count,
  deleteRow,
  differ,
  hasColumns,
  type Merge,
  moveRow,
  moveWhatFits,
  overwrite,
  type Row,
  rowsOf,
  rowsWhere,
  setAside,
  setAsideRest,
  twinOf,
} from './rows';

/** The surest first. */
const DOCUMENT_KEYS = ['vault_uid', 'capability_id', 'file_hash', 'external_ref'];
/**
 * A link is one document on one transaction, so both columns together find its twin.
 */
const LINK_KEYS = ['invoice_id', 'transfer_id'];

/**
 * The canonical side's row stays, even when its client is the one that goes. The keeper may
 * therefore still belong to the dropped client and need moving afterwards.
 */
function keeperAndLoser(merge: Merge, kept: Row, dropped: Row): [keeper: Row, loser: Row] {
  return merge.dropIsCanonical ? [dropped, kept] : [kept, dropped];
}

/** For documents that name another row by a text such as "bankatt:12". */
function renameOrigin(column: 'file_hash' | 'external_ref', prefix: string, loser: Row, keeper: Row): void {
  // A row whose new text would break a unique constraint is skipped and keeps the old text, so the
  // merge does not fail on it.
  const update = sql(`UPDATE OR IGNORE parsed_invoices SET ${column} = ? WHERE ${column} = ?`);
  update.run(`${prefix}:${keeper.rowId}`, `${prefix}:${loser.rowId}`);
}

function attachmentTwin(merge: Merge, { values }: Row): Row | undefined {
  // In SQL `=` is never true for null, so a missing vault_uid or attachment id matches nothing.
  // `IS` lets two rows without a link type match.
  const condition = `managed_client_id = @keep AND (vault_uid = @vault_uid OR (
    transfer_id = @transfer_id AND link_type IS @link_type
    AND (bank_attachment_id = @bank_attachment_id OR crm_invoice_id = @crm_invoice_id)
  ))`;
  return rowsWhere('transaction_links', condition, { ...values, keep: merge.keep })[0];
}

export function mergeTransactionLinks(merge: Merge): void {
  const table = 'transaction_links';
  for (const row of rowsOf(table, merge.drop)) {
    const twin = attachmentTwin(merge, row);
    count(twin ? merge.same : merge.moved, table);
    if (twin) {
      const [keeper, loser] = keeperAndLoser(merge, twin, row);
      renameOrigin('file_hash', 'bankatt', loser, keeper);
      renameOrigin('external_ref', 'bank-att', loser, keeper);
      if (differ(keeper, loser)) setAside(merge, table, loser, `the same bank attachment as #${keeper.rowId}`);
      // The loser has to be gone before the move below, or a unique value that it shares with the
      // keeper could block it.
      deleteRow(table, loser);
    }
    // A row with a twin moves only when it is the keeper. Otherwise it is the loser and was
    // deleted just above.
    if (!twin || merge.dropIsCanonical) moveRow(merge, table, row);
  }
}

function foldDocument(merge: Merge, keeper: Row, loser: Row): void {
  const why = `the same document as #${keeper.rowId}; the copy the vault knows was kept`;
  setAside(merge, 'parsed_invoices', loser, why);
  count(merge.same, 'parsed_invoices');
  const [kept, gone] = [documentRow(keeper.rowId), documentRow(loser.rowId)];
  // The keeper takes over a file or reading that only the loser had. Both rows are read by id, so
  // this has to happen before the loser is deleted.
  if (kept && gone) takeFileAndReading(kept, gone);
  const collided = `named document #${loser.rowId}, the same as #${keeper.rowId}, which already had this row`;
  for (const [table, column] of [['document_links', 'invoice_id'] as const, ...DOCUMENT_REFERENCES]) {
    if (!hasColumns(table, [column])) continue;
    // References that would collide with one the keeper already has stay on the loser, and the
    // next line sets them aside. With both documents linked to transaction 3, the keeper's link
    // stands and the loser's is logged.
    sql(`UPDATE OR IGNORE ${table} SET ${column} = ? WHERE ${column} = ?`).run(keeper.rowId, loser.rowId);
    setAsideRest(merge, table, column, loser.rowId, collided);
  }
  renameOrigin('external_ref', 'tolvik-pair', loser, keeper);
  sql('DELETE FROM hosted_documents WHERE invoice_id = ?').run(loser.rowId);
  deleteRow('parsed_invoices', loser);
}

export function mergeDocuments(merge: Merge): void {
  const table = 'parsed_invoices';
  const kept = new Set(rowsOf(table, merge.keep));
  const lookups = DOCUMENT_KEYS.map((key) => ({ key, byValue: indexBy(kept, ({ values }) => values[key]) }));
  for (const row of rowsOf(table, merge.drop)) {
    // Keys are tried in the order of DOCUMENT_KEYS, and a null or empty value matches nothing. The
    // indexes are built once, so a hit counts only while its row is still in `kept`.
    const twin = lookups
      .map(({ key, byValue }) => (row.values[key] ? byValue.get(row.values[key]) : undefined))
      .find((found) => found && kept.has(found));
    if (!twin) continue;
    const [keeper, loser] = keeperAndLoser(merge, twin, row);
    foldDocument(merge, keeper, loser);
    // This matters when the kept client's row lost: a later document must not be folded into a
    // deleted row. When the dropped row lost, it was never in the set and nothing changes.
    kept.delete(loser);
  }
  // This also moves the keepers that came from the dropped client, so it has to follow the
  // folding, which removes the rows they would collide with.
  moveWhatFits(merge, table);
  setAsideRest(merge, table, 'managed_client_id', merge.drop, 'could not move beside the kept account’s documents');
  sql('UPDATE parsed_invoices SET linked_transfer_mc = ? WHERE linked_transfer_mc = ?').run(merge.keep, merge.drop);
  moveWhatFits(merge, 'hosted_documents');
}

/** A link that was only restored from the network knows less than one that was made here. */
function droppedLinkWins(merge: Merge, kept: Row, dropped: Row): boolean {
  const isRestored = ({ values }: Row) => values.created_by === 'network';
  // A link made here beats a restored one, whichever side is canonical. The canonical side decides
  // only when both are restored or neither is.
  return isRestored(kept) === isRestored(dropped) ? merge.dropIsCanonical : isRestored(kept);
}

export function mergeDocumentLinks(merge: Merge): void {
  const table = 'document_links';
  // Links without a counterpart move first, which leaves the loop those that collided.
  moveWhatFits(merge, table);
  for (const row of rowsOf(table, merge.drop)) {
    const twin = twinOf(merge, table, LINK_KEYS, row);
    if (twin && differ(twin, row)) {
      const droppedWins = droppedLinkWins(merge, twin, row);
      if (droppedWins) overwrite(table, twin, row.values, LINK_KEYS);
      setAside(merge, table, droppedWins ? twin : row, 'the same document on the same transaction');
    }
    count(merge.same, table);
    deleteRow(table, row);
  }
}
