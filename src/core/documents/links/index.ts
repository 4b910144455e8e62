/**
 * Makes, changes and removes the links between documents and payments. Each change is one transaction with the
 * document's link short-cut and its sync-log entry. Whoever is no person changes nothing that a person has decided.
 */
import { eachInSteps, inTurns } from '#core/base/steps';
import { queueDoc, queueFoldedCopies } from '#core/sharing/outbox/hooks/documents';
import { entityMcIds, scopeSql } from '#core/store/companies';
import { transferResolver } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { chunk, unique } from '#shared/collections';
import { isOneOf, oneOf } from '#shared/values';
import { documentRow, type LinkCreator, type LinkRole, type LinkRow, PRIMARY_ROLES } from '../rows';
import { forgetKeptOff, isDismissed, isKeptOff, recordDecision } from './decisions';
import { otherPrimaryOn } from './lists';
import { announceLinks, followUpLinks } from './notices';
import { tolvikLinkRemoved } from './receipt-undo';

const LINKS_PER_STEP = 100;
const KEPT_OFF = 'A person has said that this document does not belong to that payment.';

export interface LinkOptions {
  /** A person, unless given. */
  by?: LinkCreator | null;
  /** The bank of the transfer; by default that of the document. */
  txnMc?: number | null;
  /** By default the one that the document's type asks for. */
  role?: LinkRole | null;
  /** Lets the system add a primary document to a payment that has one. */
  force?: boolean;
  /** The payment was sent from here for this very document, so no earlier word keeps them apart. */
  isSentFor?: boolean;
  allocatedAmount?: number | null;
  allocatedCurrency?: string | null;
}

export type LinkResult =
  | { ok: true; error?: undefined; conflict?: undefined }
  | { ok: false; error: string; conflict?: undefined }
  | { ok: false; error?: undefined; conflict: { existingInvoiceId: number } };

export function roleForDocumentType(documentType: string | null | undefined): LinkRole {
  return oneOf(documentType, ['payslip', 'proforma', 'receipt', 'credit_note']) ?? 'invoice';
}

/** Removed and suggested ones too. */
export function linksOf(invoiceId: number): LinkRow[] {
  return sql<LinkRow>('SELECT * FROM document_links WHERE invoice_id = ? ORDER BY id').all(invoiceId);
}

/** Copies the document's top active link into its own row or, without one, whether a person has dismissed it. */
export function syncAliasColumns(invoiceId: number): void {
  const top = sql<LinkRow>(`
    SELECT * FROM document_links WHERE invoice_id = ? AND status = 'active'
    ORDER BY allocated_amount IS NOT NULL, allocated_amount DESC, created_at, id
  `).get(invoiceId);
  if (!top) {
    const linkedBy = isDismissed(invoiceId) ? 'dismissed' : null;
    sql(`
      UPDATE parsed_invoices SET linked_transfer_id = NULL, linked_transfer_mc = NULL, linked_by = @linkedBy,
        linked_at = iif(@linkedBy IS NULL, NULL, CURRENT_TIMESTAMP)
      WHERE id = @invoiceId AND (linked_transfer_id IS NOT NULL OR (@linkedBy IS NOT NULL AND linked_by IS NULL))
    `).run({ invoiceId, linkedBy });
    return;
  }
  const linkedBy = top.created_by === 'manual' ? 'manual' : 'auto';
  sql(`
    UPDATE parsed_invoices
    SET linked_transfer_id = ?, linked_transfer_mc = ?, linked_at = coalesce(linked_at, ?), linked_by = ?
    WHERE id = ?
  `).run(top.transfer_id, top.managed_client_id, top.created_at, linkedBy, invoiceId);
}

/** The short-cut never travels, so restored documents lack it. Answers how many got it back. */
export function repairMissingAliases(): number {
  // To have the ids in their order, SQLite would rather read every document.
  const ids = sql<number>(`
    SELECT id FROM parsed_invoices WHERE id IN (
      SELECT invoice_id FROM document_links WHERE status = 'active'
      EXCEPT SELECT id FROM parsed_invoices INDEXED BY idx_parsed_invoices_linked WHERE linked_transfer_id IS NOT NULL
    )
  `)
    .pluck()
    .all();
  transaction(() => {
    for (const id of ids) syncAliasColumns(id);
  });
  return ids.length;
}

function isPersons(invoiceId: number, txnMc: number, transferId: string): boolean {
  const persons = sql(`
    SELECT 1 FROM document_links
    WHERE invoice_id = ? AND managed_client_id = ? AND transfer_id = ? AND status = 'active' AND created_by = 'manual'
  `);
  return persons.get(invoiceId, txnMc, transferId) !== undefined;
}

/** Runs a write that answers the links it touched, with all that has to go with it. */
function changeLinks(write: () => LinkRow[], { isShared = true } = {}): LinkRow[] {
  const links = transaction(() => {
    const touched = write();
    for (const invoiceId of unique(touched.map((link) => link.invoice_id))) {
      syncAliasColumns(invoiceId);
      if (!isShared) continue;
      queueFoldedCopies(invoiceId);
      queueDoc(invoiceId);
    }
    return touched;
  });
  announceLinks(links);
  if (isShared) followUpLinks(links);
  return links;
}

/**
 * Until a bank has its place here, links to its payments lie with another, under the payments' network ids. Others know
 * them by those, so this is no news to share.
 */
export async function takeWaitingLinks(companyMcId: number): Promise<void> {
  const resolve = transferResolver(companyMcId);
  const scope = scopeSql(companyMcId);
  const waiting = sql<LinkRow>(`SELECT * FROM document_links WHERE ${scope.sql} AND transfer_id GLOB 'bc_*:*'`);
  const move = ({ id, transfer_id }: LinkRow) => {
    const { mcId, transferId } = resolve(transfer_id);
    if (transferId === transfer_id) return [];
    return sql<LinkRow>(
      'UPDATE OR REPLACE document_links SET managed_client_id = ?, transfer_id = ? WHERE id = ? RETURNING *',
    ).all(mcId, transferId, id);
  };
  const batches = chunk(waiting.all(...scope.args), LINKS_PER_STEP);
  await inTurns(eachInSteps(batches, 1, (links) => changeLinks(() => links.flatMap(move), { isShared: false })));
}

/** Linking a document to the same transfer again replaces the link's role, allocation and creator, unless it is a person's. */
export function linkDocument(invoiceId: number, transferId: string, opts: LinkOptions = {}): LinkResult {
  const document = documentRow(invoiceId);
  if (!document) return { ok: false, error: 'invoice not found' };
  const documentMc = document.managed_client_id;
  const txnMc = opts.txnMc ?? documentMc;
  if (txnMc !== documentMc && !entityMcIds(documentMc).includes(txnMc)) {
    return { ok: false, error: 'That transaction belongs to another company.' };
  }

  const role = opts.role ?? roleForDocumentType(document.document_type);
  let by = opts.by ?? 'manual';
  if (by !== 'manual') {
    if (isPersons(invoiceId, txnMc, transferId)) return { ok: true };
    if (isKeptOff(invoiceId, txnMc, transferId)) {
      if (!opts.isSentFor) return { ok: false, error: KEPT_OFF };
      // Whoever pays a document after all has decided anew, and other devices only take that from a person.
      by = 'manual';
    }
  }
  const isGuarded = isOneOf(role, PRIMARY_ROLES) && (by === 'auto' || by === 'tolvik') && !opts.force;
  const existingInvoiceId = isGuarded ? otherPrimaryOn(txnMc, transferId, invoiceId) : null;
  if (existingInvoiceId !== null) return { ok: false, conflict: { existingInvoiceId } };

  changeLinks(() => {
    if (by === 'manual') forgetKeptOff(invoiceId, txnMc, transferId);
    return sql<LinkRow>(`
      INSERT INTO document_links
        (managed_client_id, invoice_id, transfer_id, role, allocated_amount, allocated_currency, created_by)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (invoice_id, managed_client_id, transfer_id) DO UPDATE SET
        role = excluded.role, allocated_amount = excluded.allocated_amount,
        allocated_currency = excluded.allocated_currency, created_by = excluded.created_by,
        status = 'active', superseded_by_invoice_id = NULL
      RETURNING *
    `).all(txnMc, invoiceId, transferId, role, opts.allocatedAmount ?? null, opts.allocatedCurrency ?? null, by);
  });
  return { ok: true };
}

/** What a person removes, no pass links again. What a person linked, no pass removes. */
function removeLinks(column: 'id' | 'invoice_id', value: number, by: LinkCreator, isDecision = by === 'manual'): void {
  const removable = by === 'manual' ? '' : "AND created_by <> 'manual'";
  changeLinks(() => {
    const removed = sql<LinkRow>(`DELETE FROM document_links WHERE ${column} = ? ${removable} RETURNING *`).all(value);
    for (const link of removed) {
      if (isDecision) recordDecision({ ...link, decision: 'unlinked' });
      tolvikLinkRemoved(link);
    }
    return removed;
  });
}

export function unlinkDocument(linkId: number, by: LinkCreator = 'manual'): void {
  removeLinks('id', linkId, by);
}

/** For a person. Who deletes a document says nothing of its payments, and may add it again. */
export function unlinkAllForInvoice(invoiceId: number, { isDeleted = false } = {}): void {
  removeLinks('invoice_id', invoiceId, 'manual', !isDeleted);
}

/** A person says that the document belongs to no payment. A pass may have linked it since they were shown it. */
export function dismissDocument(invoiceId: number): void {
  const document = documentRow(invoiceId);
  if (!document) return;
  const { managed_client_id } = document;
  transaction(() => {
    recordDecision({ managed_client_id, invoice_id: invoiceId, transfer_id: '', decision: 'dismissed' });
    removeLinks('invoice_id', invoiceId, 'auto');
    syncAliasColumns(invoiceId);
    queueDoc(invoiceId);
  });
}

/** For a person. Null clears the allocation. An earlier verification no longer holds either way. */
export function setAllocation(linkId: number, amount: number | null, currency?: string | null): void {
  changeLinks(() =>
    sql<LinkRow>(`
      UPDATE document_links SET allocated_amount = ?, allocated_currency = ?, created_by = 'manual',
        verify_status = NULL, verify_confidence = NULL, verify_notes = NULL, verified_at = NULL
      WHERE id = ? RETURNING *
    `).all(amount, currency ?? null, linkId),
  );
}

/** For a person, whose link it is from then on. */
export function setRole(linkId: number, role: LinkRole): void {
  const update = "UPDATE document_links SET role = ?, created_by = 'manual' WHERE id = ? RETURNING *";
  changeLinks(() => sql<LinkRow>(update).all(role, linkId));
}

/** Retires the pro forma's active links, on the given transfers or on all. The caller links the final document. */
export function supersedeProforma(
  proformaInvoiceId: number,
  byInvoiceId: number,
  transferIds?: readonly string[] | null,
): { superseded: number; transferIds: string[]; payments: { txnMc: number; transferId: string }[] } {
  const only = transferIds ? JSON.stringify(transferIds) : null;
  const links = changeLinks(() =>
    sql<LinkRow>(`
      UPDATE document_links SET status = 'superseded', superseded_by_invoice_id = @byInvoiceId
      WHERE invoice_id = @proformaInvoiceId AND status = 'active'
        AND (@only IS NULL OR transfer_id IN (SELECT value FROM json_each(@only)))
      RETURNING *
    `).all({ byInvoiceId, proformaInvoiceId, only }),
  );
  return {
    superseded: links.length,
    transferIds: unique(links.map((link) => link.transfer_id)),
    payments: links.map((link) => ({ txnMc: link.managed_client_id, transferId: link.transfer_id })),
  };
}
