/**
 * A payment between two of the person's companies names its invoice in the reference. When that invoice was issued on
 * the network service, it is fetched and linked, and the payment is documented without anyone uploading a file.
 */
import { join } from 'node:path';
import { emit } from '#bridge/events';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { attempt } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { inTurns } from '#core/base/steps';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { issuedInvoiceRef, resolveDocRef, twinOf } from '#core/documents/consolidate/identity';
import { linkDocument } from '#core/documents/links';
import { insertDocument } from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { syncPairedDocuments } from '#core/ledger/internal-transfers/documents';
import { type InternalTransferRow, stampPair } from '#core/ledger/internal-transfers/pairs';
import { uidOf } from '#core/network/company-calls';
import { invoicesDir } from '#core/network/downloads';
import { getEndpoint } from '#core/network/endpoint';
import { isCredentialGap } from '#core/network/errors';
import { databaseNow, sql } from '#core/store/db';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import { downloadPdf, type IssuedInvoice, lookUp } from './service';

/**
 * Bounds the moves that one run considers, newest first. The limit applies before moves with a
 * linked document are dropped: if 5 of the newest 25 have one, 20 are asked about.
 */
const MAX_PER_RUN = 25;
/**
 * Shortens the number in the file's name on disk only; the stored row keeps it whole.
 */
const LONGEST_NUMBER_IN_NAME = 60;

/**
 * The counts narrow step by step: moves asked about, invoices the service answered with, and
 * invoices that ended up linked. Companies skipped for want of a uid or the role add nothing to
 * asked.
 */
export interface IssuedFetchResult {
  asked: number;
  found: number;
  stored: number;
  /** The last failure. */
  error: string | null;
}

/** A move without a document, with the side that is to get one: the payer's where that is here. */
type Wanted = InternalTransferRow & { reference: string; mc: number; transferId: string };

/**
 * Picks the payer's side when out_transfer_id is set and the payee's otherwise. The given company
 * may be on either side, so asking for the payee can return an item whose mc is the payer;
 * fetching then runs as that payer. A move counts as documented by its own doc_invoice_id or by an
 * active invoice or receipt link on the chosen transfer.
 */
function wanted(mcId: number | null): Wanted[] {
  return sql<Wanted>(`
    WITH sides AS (
      SELECT *, iif(out_transfer_id IS NULL, in_mc, out_mc) AS mc, coalesce(out_transfer_id, in_transfer_id) AS transferId
      FROM internal_transfers
      WHERE reference IS NOT NULL AND doc_invoice_id IS NULL AND (@mcId IS NULL OR @mcId IN (out_mc, in_mc))
    ),
    newest AS (SELECT * FROM sides WHERE mc IS NOT NULL ORDER BY date DESC LIMIT @limit)
    SELECT * FROM newest
    WHERE NOT EXISTS (
      SELECT 1 FROM document_links AS link
      WHERE link.managed_client_id = mc AND link.transfer_id = transferId
        AND link.status = 'active' AND link.role IN ('invoice', 'receipt')
    )
    ORDER BY date DESC
  `).all({ mcId, limit: MAX_PER_RUN });
}

/**
 * Looks for a document that already stands for this invoice, so that a repeated download adds no
 * second row. The company's own rows come first, by either hash or by the outside reference; the
 * two wider lookups run only when these give nothing. A null ref matches no row here, since SQL
 * equality with null is never true.
 */
function sameDocument(mcId: number, sha256: string, ref: string | null): number | null {
  const own = sql<number>(`
    SELECT id FROM parsed_invoices
    WHERE managed_client_id = @mcId AND (file_hash = @sha256 OR content_sha256 = @sha256 OR external_ref = @ref)
  `);
  return own.pluck().get({ mcId, sha256, ref }) ?? resolveDocRef(mcId, ref) ?? twinOf(mcId, sha256);
}

/** No model reads it: the service's own figures are taken with full confidence. */
function readingOf(invoice: IssuedInvoice, currency: string) {
  // The empty reading is spread first, so that fields the service does not supply keep their empty
  // values and the record has its full shape.
  return {
    ...emptyParsed(),
    vendor: { ...emptyParty(), name: invoice.issuer },
    buyer: { ...emptyParty(), name: invoice.client },
    invoiceNumber: invoice.number,
    issueDate: invoice.issueDate,
    dueDate: invoice.dueDate,
    currency,
    subtotal: invoice.subTotal,
    total: invoice.total,
    paymentReference: invoice.number,
    documentType: 'invoice',
    confidence: 1,
  };
}

/**
 * Returns the id of the document to link, whether it was there before or is filed now. A known one
 * is returned before anything is written to disk.
 */
function documentFor(item: Wanted, invoice: IssuedInvoice, bytes: Buffer): number {
  const sha256 = sha256Hex(bytes);
  const ref = invoice.id === null ? null : issuedInvoiceRef(invoice.id);
  const same = sameDocument(item.mc, sha256, ref);
  if (same !== null) return same;

  // Each run of characters other than ASCII letters, digits, underscore, dot and hyphen becomes
  // one underscore: "INV/2026-7" gives "INV_2026-7". Without this a slash in the number would be
  // read as a folder in the path.
  const stem = invoice.number.replace(/[^\w.-]+/g, '_').slice(0, LONGEST_NUMBER_IN_NAME);
  const path = join(invoicesDir(item.mc), `${now()}-network-${stem}.pdf`);
  const currency = invoice.currency ?? item.currency;
  // The file is written before the row, so that no row points to a file that failed to be saved.
  writeFileAtomic(path, bytes);
  // The hash and external_ref saved here are what sameDocument searches by when the same invoice
  // comes again.
  const id = insertDocument({
    managed_client_id: item.mc,
    file_path: path,
    file_hash: sha256,
    file_name: `${invoice.number}.pdf`,
    mime_type: 'application/pdf',
    parsed_json: JSON.stringify(readingOf(invoice, currency)),
    vendor_name: invoice.issuer,
    invoice_number: invoice.number,
    issue_date: invoice.issueDate,
    due_date: invoice.dueDate,
    total: invoice.total,
    currency,
    document_type: 'invoice',
    confidence: 1,
    source: 'network_invoice',
    download_status: 'ok',
    parsed_at: databaseNow(),
    external_ref: ref,
  });
  log.info(`[issuedInvoices] ${invoice.number} (${invoice.issuer ?? 'issuer'}) → mc=${item.mc} ${item.transferId}`);
  return id;
}

/** Answers whether the invoice was linked. One that fails is asked for again in the next run. */
async function storeInvoice(uid: string, item: Wanted, invoice: IssuedInvoice): Promise<boolean> {
  try {
    // Invoices without an id would all share one outside reference, and be taken for each other.
    if (invoice.id === null) throw new Error('no invoice id');
    // The download checks come first: an answer that is not a PDF throws here, before any file or
    // row exists.
    const id = documentFor(item, invoice, await downloadPdf(item.mc, uid, invoice, item.amount));
    const linked = linkDocument(id, item.transferId, { by: 'auto', role: 'invoice', txnMc: item.mc });
    scheduleConsolidate(item.mc);
    // The move is stamped only when the link was accepted. After a refused link the move stays
    // without a document and is picked up again by wanted.
    if (linked.ok) stampPair(item, id);
    return linked.ok;
  } catch (error) {
    // A failure with one invoice is only logged. It does not reach result.error, so a run can end
    // with found 1, stored 0 and no error.
    log.warn(`[issuedInvoices] ${invoice.number}: ${errorText(error, 140)}`);
    return false;
  }
}

async function fetchForCompany(mcId: number, items: Wanted[], result: IssuedFetchResult): Promise<void> {
  const uid = uidOf(mcId);
  // Leaves before anything is counted or sent when the company has no uid or the person may not
  // add documents.
  if (!uid || !hasRole(mcId, 'docs.add')) return;
  result.asked += items.length;
  const asked = items.map(({ reference, amount, currency }) => ({ reference, amount, currency }));
  const { status, invoices } = await lookUp(mcId, uid, asked);
  // The throw ends this company's turn only; fetchIssuedInvoices records the message and goes on
  // with the next company.
  if (status !== 200) throw new Error(`invoice resolve HTTP ${status}`);
  result.found += invoices.length;
  for (const invoice of invoices) {
    // An answer is matched to its move by the reference that was sent. One that matches no move is
    // passed over, though it was counted as found.
    const item = items.find(({ reference }) => reference === invoice.reference);
    if (item && (await storeInvoice(uid, item, invoice))) result.stored++;
  }
}

/** The person cannot act for the company just now, which is no failure. */
function cannotSign(error: unknown): boolean {
  // The second case is known only by its wording, so changing that message where it is thrown
  // would make it show up as an error.
  return isCredentialGap(error) || errorText(error).includes('needs ingest key');
}

/** For every company when no id is given. */
export async function fetchIssuedInvoices(mcId: number | null = null): Promise<IssuedFetchResult> {
  const result: IssuedFetchResult = { asked: 0, found: 0, stored: 0, error: null };
  if (!getEndpoint()) return result;
  // Requests are signed for one company's uid, so the moves are grouped by the side chosen in
  // wanted and each group is sent on its own.
  for (const [company, items] of Map.groupBy(wanted(mcId), ({ mc }) => mc)) {
    try {
      await fetchForCompany(company, items, result);
    } catch (error) {
      // A later failure replaces an earlier one, while the counts gathered so far are kept.
      if (!cannotSign(error)) result.error = errorText(error, 160);
    }
  }
  // The follow-up work runs once, after all companies, and only when something new was linked. A
  // run that stored nothing announces no change.
  if (result.stored > 0) {
    await attempt('[issuedInvoices] sharing across pairs', () => inTurns(syncPairedDocuments()));
    await attempt('[issuedInvoices] hosting', scheduleDocHostFlush);
    emit('internalTransfersChanged');
  }
  return result;
}
