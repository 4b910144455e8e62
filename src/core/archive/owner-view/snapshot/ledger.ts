/** One bank's share of the snapshot. The primary bank's lies at the top, and every other's in its own block. */
import { log } from '#core/app/log';
import { renderQrSvg } from '#core/app/qr';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { listAllLinks } from '#core/documents/links/lists';
import { getOrCreateClientSigningBundle } from '#core/identity/statement-keys/delegated-keys';
import { countStored, getStored } from '#core/ledger/transactions';
import { listAllNotes } from '#core/reconcile/notes';
import { sql } from '#core/store/db';
import { nextTurn } from '#shared/async';
import type { ComplianceStatus } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { parseJson } from '#shared/values';
import type { ExportRecord } from '../../statements';
import { loadLinks } from './files';

const MAX_STATEMENTS = 500;

export type ViewDocument = Omit<StoredDocument, 'rawText'> & { qrSvg?: string };

export async function withQrCodes(mcId: number, stored: StoredDocument[]): Promise<ViewDocument[]> {
  const documents: ViewDocument[] = [];
  for (const { rawText: _rawText, ...document } of stored) {
    const qrSvg = document.capabilityUrl && (await renderQrSvg(document.capabilityUrl).catch(() => ''));
    documents.push(qrSvg ? { ...document, qrSvg } : document);
    // Hundreds of codes in a row would freeze the windows.
    if (qrSvg) await nextTurn();
  }
  const without = documents.filter(({ capabilityUrl, qrSvg }) => capabilityUrl && !qrSvg).length;
  if (without > 0) log.warn(`[lanternwickSnapshot] ${without} invoice(s) embedded without a QR SVG (mc ${mcId})`);
  return documents;
}

export function isLinkedTo(mcId: number, document: ViewDocument): boolean {
  return document.linkedTransferId !== null && (document.linkedTransferMc ?? document.managedClientId) === mcId;
}

/** A transfer id means something only within its own bank, so a link to another bank's is left out. */
export function invoiceFor(document: ViewDocument, mcId: number): ViewDocument {
  return isLinkedTo(mcId, document) ? document : { ...document, linkedTransferId: null };
}

function statementArchiveOf(mcId: number) {
  return sql<Pick<ExportRecord, 'hash' | 'ref' | 'kid' | 'signature' | 'payload' | 'format' | 'issuedAt'>>(`
    SELECT hash, ref, kid, signature, payload, format, issued_at AS issuedAt FROM statement_archive
    WHERE managed_client_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?
  `).all(mcId, MAX_STATEMENTS);
}

function txnComplianceOf(mcId: number) {
  const rows = sql<{ id: string; status: ComplianceStatus; source: string; detail: string | null }>(`
    SELECT transfer_id AS id, compliance_status AS status, coalesce(compliance_source, 'auto') AS source,
      compliance_detail AS detail
    FROM bank_transactions WHERE managed_client_id = ? AND compliance_status NOTNULL
  `).all(mcId);
  return Object.fromEntries(
    rows.map(({ id, status, source, detail }) => [id, { status, source, detail: parseJson(detail) }] as const),
  );
}

/** Null when this Mac cannot sign. The owner can then still read everything. */
function signingFor(mcId: number, holder: string) {
  try {
    return getOrCreateClientSigningBundle(mcId, holder);
  } catch (error) {
    log.warn(`[lanternwickSnapshot] no signing key (mc ${mcId}) — ${errorText(error, 160)}`);
    return null;
  }
}

export function ledgerOf(mcId: number, holder: string) {
  return {
    transactions: getStored(mcId, { page: 1, limit: countStored(mcId) }).transfers,
    links: loadLinks(mcId),
    docLinks: listAllLinks(mcId),
    txnCompliance: txnComplianceOf(mcId),
    notes: listAllNotes(mcId),
    signing: signingFor(mcId, holder),
    statementArchive: statementArchiveOf(mcId),
  };
}
