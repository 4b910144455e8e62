/** One bank's share of the snapshot. The primary bank's lies at the top, and every other's in its own block. */

import { log } from '#core/base/log';
import { PackedList } from '#core/base/packed-list';
import { renderQrSvg } from '#core/base/qr';
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { listAllLinks } from '#core/documents/links/lists';
import { getOrCreateClientSigningBundle } from '#core/identity/statement-keys/delegated-keys';
import { eachStored } from '#core/ledger/transaction-lists';
import { listAllNotes } from '#core/reconcile/notes';
import { fromSnapshot, sql } from '#core/store/db';
import { nextTurn } from '#shared/async';
import type { ComplianceStatus } from '#shared/bank-records';
import { getOrCreate } from '#shared/collections';
import { errorText } from '#shared/errors';
import { parseJson } from '#shared/values';
import type { ExportRecord } from '../../statements';
import { loadLinks } from './files';

const MAX_STATEMENTS = 500;
/**
 * Also the number of documents after which `withQrCodes` yields when it has no codes to draw.
 */
const ROWS_PER_STEP = 500;

export type ViewDocument = Omit<StoredDocument, 'rawText'> & { qrSvg?: string };

export function withoutRawText({ rawText: _rawText, ...document }: StoredDocument): ViewDocument {
  return document;
}

/**
 * Packs the documents in their given order, each with its QR code where it has a capability link.
 * A code that cannot be drawn never stops the snapshot: the document goes in without one, and the
 * warning at the end gives their number.
 */
export async function withQrCodes(mcId: number, listed: ViewDocument[]): Promise<PackedList<ViewDocument>> {
  const documents = new PackedList<ViewDocument>();
  let without = 0;
  for (const document of listed) {
    const qrSvg = document.capabilityUrl && (await renderQrSvg(document.capabilityUrl).catch(() => ''));
    // Copies the document instead of setting the field on it, because the same objects are packed
    // once for the top and again for a bank's block.
    documents.push(qrSvg ? { ...document, qrSvg } : document);
    // Hundreds of codes in a row would freeze the windows.
    if (qrSvg || documents.length % ROWS_PER_STEP === 0) await nextTurn();
    // A document without a capability link needs no code and is not counted as lacking one.
    if (document.capabilityUrl && !qrSvg) without += 1;
  }
  if (without > 0) log.warn(`[lanternwickSnapshot] ${without} invoice(s) embedded without a QR SVG (mc ${mcId})`);
  return documents;
}

/**
 * A link that names no bank is taken to be with the document's own. A document held by bank 1 and
 * linked to a transfer of bank 2 is thus linked for 2 and not for 1.
 */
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

/**
 * One record may stand for many transfers, as `txnComplianceOf` shares them, so changing it for
 * one would change it for the others.
 */
interface ViewCompliance {
  status: ComplianceStatus;
  source: string;
  detail: unknown;
}

function* txnComplianceOf(mcId: number) {
  const rows = sql<{ id: string; status: ComplianceStatus; source: string; detail: string | null }>(`
    SELECT transfer_id AS id, compliance_status AS status, coalesce(compliance_source, 'auto') AS source,
      compliance_detail AS detail
    FROM bank_transactions WHERE managed_client_id = ? AND compliance_status NOTNULL
  `).iterate(mcId);
  // Without a prototype, a transfer id that happens to equal an inherited name such as
  // `constructor` is an ordinary key.
  const byTransfer: Record<string, ViewCompliance> = Object.create(null);
  // Most rows have one of a few answers, and share its record.
  const answers = new Map<string, ViewCompliance>();
  yield* eachInSteps(rows, ROWS_PER_STEP, ({ id, status, source, detail }) => {
    // The raw detail text is part of the shared key, so only rows that agree in status, source and
    // detail get the same record. Passing a function lets the parsing wait until a combination is
    // new.
    const read = () => ({ status, source, detail: parseJson(detail) });
    byTransfer[id] = getOrCreate(answers, `${status} ${source} ${detail}`, read);
  });
  return byTransfer;
}

/** Null when this Mac cannot sign. The owner can then still read everything. */
function signingFor(mcId: number, holder: string) {
  // Creating or reading the key may throw. The error is logged and turned into null, so that it
  // does not take the ledger down with it.
  try {
    return getOrCreateClientSigningBundle(mcId, holder);
  } catch (error) {
    log.warn(`[lanternwickSnapshot] no signing key (mc ${mcId}) — ${errorText(error, 160)}`);
    return null;
  }
}

function* packInSteps<Item extends object>(items: Iterable<Item>): Steps<PackedList<Item>> {
  const packed = new PackedList<Item>();
  yield* eachInSteps(items, ROWS_PER_STEP, (item) => packed.push(item));
  return packed;
}

/**
 * Reads the stored parts as one generator, which `ledgerOf` runs in turns. Long lists are packed
 * step by step, while notes and statements are each fetched in one go.
 */
function* storedLedger(mcId: number) {
  return {
    links: yield* loadLinks(mcId),
    transactions: yield* packInSteps(eachStored(mcId)),
    docLinks: yield* packInSteps(listAllLinks(mcId)),
    txnCompliance: yield* txnComplianceOf(mcId),
    notes: listAllNotes(mcId),
    statementArchive: statementArchiveOf(mcId),
  };
}

export async function ledgerOf(mcId: number, holder: string) {
  // The signing bundle may have to be created, so it is fetched outside the generator, after the
  // stored parts have been read.
  return { ...(await inTurns(fromSnapshot(storedLedger(mcId)))), signing: signingFor(mcId, holder) };
}
