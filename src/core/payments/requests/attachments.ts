/** The documents of a payment request: what may be attached, attaching it, and showing it. */

import { isSha } from '#core/base/hash';
import { log } from '#core/base/log';
import { papersShown, shownDocument } from '#core/documents/rights';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { DamagedBlob } from '#core/network/vault/errors';
import { networkTransport } from '#core/network/vault/transport';
import { entityMcIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { majorOf } from '#shared/bills/conversions';
import { billDetailOf } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { isBillId } from '#shared/bills/vocabulary';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { errorText } from '#shared/errors';
import { readableFileName } from '#shared/file-names';
import { joinPresent, uncapitalize } from '#shared/text';
import { type JsonRecord, record, text, textOrNull } from '#shared/values';
import { codedAmount } from '#shared/written-money';
import { listBills } from '../bills/client';
import { failed, type Result } from '../bills/client/transport';
import {
  FILE_NOT_SENT,
  fileForBill,
  notFetched,
  PDF,
  putInVault,
  type ShownFile,
  shownFile,
} from '../bills/file-rules';
import { mainFileOf } from '../bills/filing/documents';
import { ask } from './send';

/**
 * Entries beyond the fifth are left out without a refusal.
 */
const MOST_ATTACHED = 5;
/**
 * Holds for bills and documents separately, so up to 80 entries can be offered together.
 */
const MOST_OFFERED = 40;
/**
 * A bare lower-case type such as "image/png". One with parameters, such as "text/plain;
 * charset=utf-8", does not match.
 */
const MEDIA_TYPE = /^[a-z]+\/[a-z0-9.+-]+$/;

interface VaultDoc {
  blob: string;
  name: string | null;
  mime: string | null;
  bytes?: number;
}

export interface Attachables {
  bills: { bill: string; label: string }[];
  documents: { id: number; label: string }[];
}

type Attached = Result<{ doc: VaultDoc }>;

/**
 * For a file that the entry already names by its hash. Only the form of the hash is checked, and
 * nothing is fetched or sent.
 */
function fromVault({ blob, name, mime }: JsonRecord): Attached {
  const sha256 = text(blob).toLowerCase();
  if (!isSha(sha256)) return failed('No such file');
  return { ok: true, doc: { blob: sha256, name: textOrNull(name), mime: textOrNull(mime) } };
}

async function fromBill(mcId: number, bill: unknown): Promise<Attached> {
  const noFile = failed('That bill has no file to attach');
  if (!isBillId(bill)) return noFile;
  const answer = await ask(mcId, { method: 'GET', path: `bills/${bill.toLowerCase()}` });
  if (!answer.ok) return answer;
  // A successful answer with a status other than 200 has no detail to read, and ends like a bill
  // without a file.
  const detail = answer.status === 200 ? billDetailOf(answer.data) : null;
  const file = detail && mainFileOf(detail);
  if (!file) return noFile;
  const { sha256, name, mime, bytes } = file;
  // An unknown size is left out and not sent as null, since `bytes` is optional in a `VaultDoc`.
  return { ok: true, doc: { blob: sha256, name, mime, ...(bytes !== null && { bytes }) } };
}

async function fromPath(mcId: number, path: string, storedName?: string | null): Promise<Attached> {
  const file = await fileForBill(path);
  // Worked out before the error is looked at, because the refusal names the file too. The stored
  // name wins over the one on disk.
  const name = readableFileName(storedName || file.name);
  if ('error' in file) return failed(`${name}: ${uncapitalize(file.error)}`);
  try {
    // The `await` belongs inside the `try`: a failed upload has to become a refusal here and not
    // end the whole request with an error.
    return { ok: true, doc: await putInVault(mcId, { ...file, name }) };
  } catch (error) {
    log.info(`[payreqs] mc=${mcId}: a file did not reach the vault — ${errorText(error, 100)}`);
    return failed(FILE_NOT_SENT);
  }
}

/**
 * The first key that is present decides, in the order `blob`, `bill`, `invoiceId`. An entry with
 * none of them is read as a path.
 */
async function attach(mcId: number, entry: JsonRecord): Promise<Attached> {
  if ('blob' in entry) return fromVault(entry);
  if ('bill' in entry) return fromBill(mcId, entry.bill);
  if (!('invoiceId' in entry)) return fromPath(mcId, text(entry.path));
  const row = documentRow(shownDocument(entry.invoiceId));
  // Compared with all ids of the entity and not just `mcId`, so a document filed under another id
  // of the same company may be attached.
  if (!row || !entityMcIds(mcId).includes(row.managed_client_id)) return failed('That document is not this company’s');
  return fromPath(mcId, row.file_path, row.file_name);
}

/** The documents as a new request names them, each in the company's vault by then. The first refusal ends it. */
export async function docsFor(
  mcId: number,
  entries: unknown[],
): Promise<Result<{ docs: (VaultDoc & { role: 'invoice' })[] }>> {
  const docs: VaultDoc[] = [];
  // One after the other, so the documents keep the order in which they were given. If the third is
  // refused, the first two are already in the vault and nothing here takes them out again.
  for (const entry of entries.slice(0, MOST_ATTACHED)) {
    const attached = await attach(mcId, record(entry));
    if (!attached.ok) return attached;
    docs.push(attached.doc);
  }
  return { ok: true, docs: docs.map((doc) => ({ ...doc, role: 'invoice' })) };
}

/**
 * The invoice number appears once: after the payee when there is one, otherwise as "Invoice 12" in
 * the payee's place. Parts that are missing drop out in `joinPresent`.
 */
function billLabel({ payeeName, invoiceNumber, amount, currency }: BillRow): string {
  const total = majorOf(amount);
  return joinPresent([
    payeeName ?? (invoiceNumber ? `Invoice ${invoiceNumber}` : 'A bill'),
    payeeName && invoiceNumber,
    total !== null && currency && codedAmount(total, currency),
  ]);
}

/**
 * The total is compared with null, so a document over 0 still shows its amount. Without a currency
 * the amount is left out.
 */
function documentLabel({ invoice_number, file_name, vendor_name, total, currency }: DocumentRow): string {
  return joinPresent([
    invoice_number ? `Invoice ${invoice_number}` : readableFileName(file_name || 'A document'),
    vendor_name,
    total !== null && currency && codedAmount(total, currency),
  ]);
}

function newestInvoices(mcId: number): DocumentRow[] {
  try {
    const scope = scopeSql(mcId);
    // A document without a type counts as "unknown" and is offered; one without an issue date is
    // sorted by when it was parsed.
    const newest = sql<DocumentRow>(`
      SELECT * FROM parsed_invoices
      WHERE ${scope.sql} AND coalesce(document_type, 'unknown') IN ('invoice', 'proforma', 'unknown')
      ORDER BY coalesce(issue_date, parsed_at) DESC LIMIT ?
    `).all(...scope.args, MOST_OFFERED);
    // `papersShown` gets the rows after the limit was applied, so whatever it holds back is not
    // made up for by older documents.
    return papersShown(mcId, newest);
  } catch (error) {
    log.warn(`[payreqs] mc=${mcId}: the documents were not listed — ${errorText(error, 100)}`);
    // An empty list lets the bills still be offered when the documents cannot be read.
    return [];
  }
}

export async function payreqAttachables(mcId: number): Promise<Attachables> {
  const listed = await listBills(mcId, { state: 'all' });
  // A refused list of bills counts as empty, and bills without documents go before the limit is
  // applied, so they take up no places.
  const withFiles = listed.ok ? listed.bills.filter(({ docs }) => docs > 0) : [];
  return {
    bills: withFiles.slice(0, MOST_OFFERED).map((row) => ({ bill: row.bill, label: billLabel(row) })),
    documents: newestInvoices(mcId).map((row) => ({ id: row.id, label: documentLabel(row) })),
  };
}

/**
 * A well-formed given type is believed. Otherwise the first four bytes decide between a PDF and
 * plain binary data.
 */
function typeOf(bytes: Buffer, given: string | null): string {
  if (given && MEDIA_TYPE.test(given)) return given;
  return bytes.toString('latin1', 0, 4) === '%PDF' ? PDF : 'application/octet-stream';
}

/** `digest` may also be the document's program id. */
export async function payreqDocument(
  mcId: number,
  digest: string,
  mime: string | null,
): Promise<({ ok: true } & ShownFile) | { ok: false; error: string }> {
  // Lower-cased before both readings. What is no program id is taken for the hash itself, and the
  // check below then refuses anything else before a request is made.
  const sha256 = shaOfDocQzid(digest.toLowerCase()) ?? digest.toLowerCase();
  if (!isSha(sha256)) return { ok: false, error: 'No such file' };
  try {
    const bytes = await networkTransport(mcId).get(sha256);
    return { ok: true, ...shownFile(typeOf(bytes, mime), bytes) };
  } catch (error) {
    // A damaged file gets its own sentence, because trying again may help there. `notFetched`
    // words the other errors.
    return error instanceof DamagedBlob
      ? { ok: false, error: 'The file did not arrive whole — try again' }
      : notFetched(error);
  }
}
