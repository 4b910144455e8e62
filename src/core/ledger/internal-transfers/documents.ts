/** One invoice documents both sides of a transfer between two companies, so each company gets it. */
import { constants, existsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { extname, join, parse } from 'node:path';
import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { ensureDir, safeFileName } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import type { Steps } from '#core/base/steps';
import { copiesIn, twinOf } from '#core/documents/consolidate/identity';
import { linkDocument } from '#core/documents/links';
import { type DocumentRow, documentRow, insertDocument, READING_COLUMNS } from '#core/documents/rows';
import { hasRole, mayRead } from '#core/identity/access';
import { entityMcIds } from '#core/store/companies';
import { databaseNow, sql, writeInSteps } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { ownSaleFinder } from '#core/vat/company-identity';
import { SerialQueues } from '#shared/async';
import { now } from '#shared/clock';
import { NEVER_PAID } from '#shared/document-kinds';
import { toCents } from '#shared/money';
import { isOneOf, parseJson, record } from '#shared/values';
import { type InternalTransferRow, stampPair } from './pairs';

type Pair = InternalTransferRow & { out_mc: number; in_mc: number };

const COPY_NAME_LENGTH = 60;
const PAIRS_PER_STEP = 500;

/** One share at a time: two passes in quick succession would otherwise each make a copy of the same document. */
const shares = perRun(() => new SerialQueues<null>());

function primaryDocumentOf(mcId: number, transferId: string | null): number | undefined {
  return sql<number>(`
    SELECT invoice_id FROM document_links
    WHERE managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt') ORDER BY id
  `)
    .pluck()
    .get(mcId, transferId);
}

function comparableNumber(number: string): string {
  return number.toUpperCase().replace(/[\s-]/g, '');
}

type NumberedDocument = Pick<DocumentRow, 'id' | 'managed_client_id' | 'total' | 'currency'>;

/** In the order in which they were stored. */
function documentsByNumber(): Map<string, NumberedDocument[]> {
  const rows = sql<NumberedDocument & { number: string }>(`
    SELECT id, managed_client_id, total, currency, invoice_number AS number FROM parsed_invoices
    WHERE invoice_number <> '' ORDER BY id
  `).all();
  return Map.groupBy(rows, ({ number }) => comparableNumber(number));
}

function isIssuedBy(mcId: number, documentId: number): boolean {
  const document = documentRow(documentId);
  return document !== null && ownSaleFinder()({ ...document, managed_client_id: mcId, direction: 'in' });
}

/**
 * Whether somebody else has issued it, and wants money. What a company gets pays none of its own bills, as when a holding sends it
 * what a yard asks for.
 */
function isOthersBill(mcId: number, documentId: number): boolean {
  const document = documentRow(documentId);
  const { vendor } = record(parseJson(document?.parsed_json));
  const isBill = !isOneOf(document?.document_type, ['credit_note', ...NEVER_PAID]);
  return isBill && Boolean(record(vendor).name) && !isIssuedBy(mcId, documentId);
}

/** Two suppliers may use one number. So it names a document of the two companies that the one paid has issued, or of that sum. */
function documentReferredTo(pair: Pair, byNumber: Map<string, NumberedDocument[]>): number | undefined {
  const named = pair.reference ? byNumber.get(comparableNumber(pair.reference)) : undefined;
  if (!named) return undefined;
  const parties = [pair.out_mc, pair.in_mc].flatMap(entityMcIds);
  const isOfThatSum = ({ total, currency }: NumberedDocument) =>
    toCents(Math.abs(total ?? 0)) === toCents(pair.amount) && currency === pair.currency;
  const ofParties = named.filter(({ managed_client_id: mcId }) => parties.includes(mcId));
  const isPayeesToPay = ({ id, managed_client_id: mcId }: NumberedDocument) =>
    entityMcIds(pair.in_mc).includes(mcId) && isOthersBill(pair.in_mc, id);
  return ofParties.find((document) =>
    isOfThatSum(document) ? !isPayeesToPay(document) : isIssuedBy(pair.in_mc, document.id),
  )?.id;
}

function copyPath(source: DocumentRow, mcId: number): string {
  const extension = extname(source.file_path);
  const stem = parse(source.file_path).name.slice(0, COPY_NAME_LENGTH - extension.length);
  return join(
    ensureDir(managed.clientFolder(mcId, 'invoices')),
    safeFileName(`${now()}-tolvik-pair-${stem}${extension}`),
  );
}

/** The company's own paper of the invoice, whichever of its banks it came with. Beside a copy, that would stay to be paid. */
function heldPaper(source: DocumentRow, mcId: number): number | null {
  return twinOf(mcId, source.file_hash) ?? copiesIn(mcId, source)[0]?.id ?? null;
}

/** The id of the copy; null when the file is not on this Mac. */
async function copyFor(source: DocumentRow, mcId: number): Promise<number | null> {
  if (!existsSync(source.file_path)) return null;
  const path = copyPath(source, mcId);
  await copyFile(source.file_path, path, constants.COPYFILE_EXCL);
  const reading = READING_COLUMNS.filter((column) => column !== 'reader_version');
  return insertDocument({
    ...Object.fromEntries(reading.map((column) => [column, source[column]])),
    managed_client_id: mcId,
    file_path: path,
    file_hash: source.file_hash,
    file_name: source.file_name,
    mime_type: source.mime_type,
    source: 'tolvik_pair',
    download_status: 'ok',
    parsed_at: databaseNow(),
    external_ref: `tolvik-pair:${source.id}`,
  });
}

/** A pro forma never becomes a side's primary document. Linking it again would ask for the next pass, without end. */
function isLinked(invoiceId: number, mcId: number, transferId: string): boolean {
  const query = 'SELECT 1 FROM document_links WHERE invoice_id = ? AND managed_client_id = ? AND transfer_id = ?';
  return sql(query).get(invoiceId, mcId, transferId) !== undefined;
}

/**
 * Whether the payment waits for its document, and the person may add one to its company. That may have been removed since the
 * pairing began to read.
 */
function isServable(mcId: number, transferId: string | null): transferId is string {
  if (transferId === null || primaryDocumentOf(mcId, transferId) !== undefined) return false;
  return managed.get(mcId) !== null && hasRole(mcId, 'docs.add');
}

async function serveSide(source: DocumentRow, mcId: number, transferId: string | null): Promise<void> {
  if (!isServable(mcId, transferId)) return;
  const isOwn = entityMcIds(source.managed_client_id).includes(mcId);
  const invoiceId = isOwn ? source.id : (heldPaper(source, mcId) ?? (await copyFor(source, mcId)));
  if (invoiceId === null || isLinked(invoiceId, mcId, transferId)) return;
  if (linkDocument(invoiceId, transferId, { by: 'auto', txnMc: mcId }).ok) {
    log.info(`[internalTransfers] issued invoice ${invoiceId} → mc=${mcId} ${transferId}`);
  }
}

async function share(pair: Pair, invoiceId: number): Promise<void> {
  const source = documentRow(invoiceId);
  if (!source || !mayRead(source.managed_client_id, 'docs.read')) return;
  await serveSide(source, pair.out_mc, pair.out_transfer_id);
  if (!isOthersBill(pair.in_mc, invoiceId)) await serveSide(source, pair.in_mc, pair.in_transfer_id);
  stampPair(pair, invoiceId);
  emit('internalTransfersChanged');
}

/** Starts the shares and answers how many of them began at a side that had a document. */
export function* syncPairedDocuments(): Steps<number> {
  const pairs = sql<Pair>(
    "SELECT * FROM internal_transfers WHERE kind = 'inter-company' AND out_mc IS NOT NULL AND in_mc IS NOT NULL",
  ).all();
  if (pairs.length === 0) return 0;
  const byNumber = documentsByNumber();
  let fromOneSide = 0;
  yield* writeInSteps(pairs, PAIRS_PER_STEP, (pair) => {
    const payers = primaryDocumentOf(pair.out_mc, pair.out_transfer_id);
    const payees = primaryDocumentOf(pair.in_mc, pair.in_transfer_id);
    if (payers && payees) return stampPair(pair, payers);
    if (!isServable(pair.out_mc, pair.out_transfer_id) && !isServable(pair.in_mc, pair.in_transfer_id)) return;
    if (payers || payees) fromOneSide += 1;
    const invoiceId = payers ?? payees ?? documentReferredTo(pair, byNumber);
    if (invoiceId) background('[internalTransfers] share', () => shares().run(null, () => share(pair, invoiceId)));
  });
  return fromOneSide;
}
