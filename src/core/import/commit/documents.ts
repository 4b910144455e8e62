/** Writes an import line's document into the company's records, unless it is held there already. */
import { existsSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { DocumentType, StoredReading } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { ensureDir, removePath, writeFileAtomic } from '#core/base/files';
import { type DocumentColumns, type DocumentSource, insertDocument } from '#core/documents/rows';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { placeholders, sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import type { ImportLine } from '#shared/import/lines';
import type { Platform } from '#shared/import/platforms';
import type { StagedFile } from '#shared/import/sessions';
import { round2 } from '#shared/money';
import { type HeldReference, isEarlierImport, lastingRef } from '../candidates/references';
import { safeStem } from '../fetch-image';
import { extOfMime } from '../files/staging';
import type { CommitRun } from './run';

const SOURCES: Record<Platform, DocumentSource> = {
  dext: 'dext_csv',
  hubdoc: 'hubdoc_csv',
  autoentry: 'autoentry_csv',
  xero: 'xero_csv',
  quickbooks: 'quickbooks_csv',
  csv: 'csv',
};

export interface WrittenDocument {
  id: number;
  /** False for one that was held already. */
  created: boolean;
  /** The source of a document that was held with the same file; null for any other. */
  mergedSource: string | null;
}

type HeldRow = HeldReference & { id: number };

const HELD = `
  SELECT id, external_ref AS ref, vendor_name AS vendor, invoice_number AS number, total, issue_date AS date
  FROM parsed_invoices`;

function heldUnder({ scope }: CommitRun, ref: string): HeldRow | undefined {
  const query = `${HELD} WHERE managed_client_id IN (${placeholders(scope)}) AND external_ref = ? ORDER BY id`;
  return sql<HeldRow>(query).get(scope, ref);
}

/** The reference under which the line is stored, be it by an earlier import that knew a fact of it differently. */
export function refFor({ scope }: CommitRun, line: ImportLine): string {
  const { ref } = line;
  // What a lasting reference adds begins with a colon and a hexadecimal digit.
  const query = `
    ${HELD} WHERE managed_client_id IN (${placeholders(scope)}) AND (external_ref = ? OR external_ref BETWEEN ? AND ?)
    ORDER BY id`;
  const near = sql<HeldRow>(query).all(scope, ref, `${ref}:`, `${ref}:g`);
  return near.find((held) => isEarlierImport(line, held))?.ref ?? lastingRef(line);
}

export function heldWithFile(
  { scope }: Pick<CommitRun, 'scope'>,
  sha256: string,
): { id: number; source: string | null } | undefined {
  const company = `managed_client_id IN (${placeholders(scope)})`;
  // The plus keeps the planner on the key's index rather than walking all of a bank's documents.
  const query = `
    SELECT id, source FROM parsed_invoices p WHERE ${docKeySql()} = ? AND +${company}
    UNION SELECT id, source FROM parsed_invoices WHERE ${company} AND file_hash = ?
    ORDER BY id LIMIT 1`;
  return sql<{ id: number; source: string | null }>(query).get(sha256, scope, scope, sha256);
}

/** Copies a staged file to where the company's documents lie. Null when it is no longer there. */
export function keepFile({ session }: CommitRun, file: StagedFile | undefined, ref: string): string | null {
  if (!file || !existsSync(file.path)) return null;
  const { managed_client_id: mcId, platform } = session;
  const folder = ensureDir(clientFolder(mcId, 'invoices'));
  const name = `${platform}-${safeStem(ref)}${extname(file.path) || extOfMime(file.mime)}`;
  let stamp = now();
  while (existsSync(`${folder}/${stamp}-${name}`)) stamp++;
  const path = `${folder}/${stamp}-${name}`;
  // The staged file goes after the commit, so the copy must be on the disk by then.
  writeFileAtomic(path, readFileSync(file.path));
  return path;
}

function subtotalOf({ net, total, vat }: ImportLine): number | null {
  return net ?? (total === null ? null : round2(total - (vat ?? 0)));
}

/** The reading that the export itself gives. The file may be read later. */
function readingOf({ session }: CommitRun, line: ImportLine): StoredReading & { import: Record<string, unknown> } {
  const { number, date, dueDate, currency, total, vat, docType, notes, supplier } = line;
  return {
    ...emptyParsed(),
    vendor: { ...emptyParty(), name: supplier },
    invoiceNumber: number,
    issueDate: date,
    dueDate,
    currency,
    total,
    subtotal: subtotalOf(line),
    vatAmount: vat,
    documentType: docType satisfies DocumentType,
    confidence: 1,
    rawText: notes,
    import: {
      platform: session.platform,
      session: session.id,
      rows: line.rows,
      side: line.side === 'sales' ? 'sale' : 'purchase',
      category: line.category,
      ref: line.ref,
      paid_with: line.paidWith,
    },
  };
}

/** What only the document itself has, not the further files that came with it. */
function mainColumns(line: ImportLine): DocumentColumns {
  const { number, total, vat, docType } = line;
  return {
    invoice_number: number,
    total,
    document_type: docType,
    vat_amount: vat,
    subtotal: subtotalOf(line),
  };
}

/** With `isExtra`, the file only accompanies the line's document. */
export function writeDoc(
  run: CommitRun,
  line: ImportLine,
  file: StagedFile | undefined,
  ref: string,
  isExtra = false,
): WrittenDocument {
  const known = heldUnder(run, ref);
  if (known) return { id: known.id, created: false, mergedSource: null };
  const twin = file && heldWithFile(run, file.sha256);
  if (twin) return { id: twin.id, created: false, mergedSource: twin.source ?? 'manual' };

  const { managed_client_id, platform } = run.session;
  const path = keepFile(run, file, ref);
  const kept = path === null ? undefined : file;
  const isLeftToFetch = !kept && line.fileLink !== null;
  const reading = readingOf(run, line);
  if (isExtra) reading.import.attachment_of = line.ref;
  try {
    const id = insertDocument({
      managed_client_id,
      file_path: path ?? '',
      file_hash: kept?.sha256 ?? `${platform}:${ref}`,
      content_sha256: kept?.sha256 ?? null,
      file_name: kept?.name ?? null,
      mime_type: kept?.mime ?? null,
      parsed_json: JSON.stringify(reading),
      vendor_name: line.supplier,
      issue_date: line.date,
      due_date: line.dueDate,
      currency: line.currency,
      confidence: 1,
      vat_scheme: 'unknown',
      source: SOURCES[platform],
      external_ref: ref,
      source_image_url: isExtra ? null : line.fileLink,
      download_attempts: isLeftToFetch ? 1 : 0,
      ...(isExtra ? { document_type: 'other' } : mainColumns(line)),
      download_status: kept ? 'ok' : isLeftToFetch && !isExtra ? 'failed' : null,
    });
    return { id, created: true, mergedSource: null };
  } catch (error) {
    if (path) removePath(path);
    throw error;
  }
}
