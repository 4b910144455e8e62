/** Every issued document, once under its fingerprint: what a verifier needs, and where the file was saved. */

import { existsSync } from 'node:fs';
import { log } from '#core/base/log';
import { markDirtyLazy } from '#core/sharing/changed';
import { stmtQzidOf } from '#core/sharing/program-ids';
import type { DocType } from '#core/statements/records';
import type { DocumentKind } from '#core/statements/vocabulary';
import { placeholders, sql, transaction } from '#core/store/db';
import { isoUtc } from '#shared/stamps';
import { isKeyOf, parseJson, record, text, textOrNull, texts } from '#shared/values';
import { startArchiveFlush } from './flush';

const MOST_LISTED = 1000;

const TYPE_BY_PREFIX = {
  'QZL-': 'bank',
  'QZG-': 'company_statement',
  'QZV-': 'vat',
  'QVR-': 'vat_return',
  'QZC-': 'account_certificate',
  'QZK-': 'account_card',
  'QZP-': 'payment_confirmation',
  'QZY-': 'payslip',
  'QZS-': 'payroll_settlement',
} satisfies Record<string, DocType>;

const TYPE_BY_FORMAT = {
  'vat-pdf': 'vat',
  'certificate-pdf': 'account_certificate',
  'card-pdf': 'account_card',
  'card-png': 'account_card',
  'payment-confirmation-pdf': 'payment_confirmation',
  'payslip-pdf': 'payslip',
  'tax-pack-pdf': 'tax_pack',
} satisfies Record<string, DocType>;

/** A row of `statement_archive`. */
interface ArchiveRow {
  hash: string;
  ref: string | null;
  signature: string | null;
  payload: string | null;
  format: string | null;
  issued_at: string | null;
  created_at: string;
  uploaded: 0 | 1;
  doc_type: DocType | null;
  label: string | null;
  period_from: string | null;
  period_to: string | null;
  issued_by: string | null;
  saved_to: string | null;
  files_json: string | null;
  verify_url: string | null;
}

/** What the list of issued documents shows. A part that is left out keeps its stored value. */
export interface IssueDetails {
  docType?: DocType | null;
  label?: string | null;
  from?: string | null;
  to?: string | null;
  issuedBy?: string | null;
  savedTo?: string | null;
  /** The main file first. */
  files?: readonly string[] | null;
  verifyUrl?: string | null;
}

/** `kid`, `signature` and `payload` are empty for an unsigned document. */
export interface ExportRecord extends IssueDetails {
  hash: string;
  managedClientId: number;
  ref: string;
  kid: string;
  signature: string;
  /** The exact text that was signed. */
  payload: string;
  format: string;
  /** The stamp as it is printed. */
  issuedAt: string;
}

export interface IssuedDocument {
  hash: string;
  ref: string;
  docType: DocumentKind;
  label: string | null;
  from: string | null;
  to: string | null;
  issuedAt: string;
  issuedBy: string | null;
  format: string;
  savedTo: string | null;
  files: string[];
  fileThere: boolean;
  signed: boolean;
  onNetwork: boolean;
  verifyUrl: string | null;
  holder: string | null;
  accounts: number | null;
  movements: number | null;
}

function store(entry: ExportRecord): void {
  const { hash, managedClientId, ref, kid, signature, payload, format, issuedAt } = entry;
  sql(`
    INSERT INTO statement_archive (hash, managed_client_id, ref, kid, signature, payload, format, issued_at, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP) ON CONFLICT (hash) DO NOTHING
  `).run(hash, managedClientId, ref, kid, signature, payload, format, issuedAt);

  const { docType, label, from, to, issuedBy, savedTo, files, verifyUrl } = entry;
  const details = [docType, label, from, to, issuedBy, savedTo, files && JSON.stringify(files), verifyUrl];
  sql(`
    UPDATE statement_archive SET
      doc_type = coalesce(?, doc_type), label = coalesce(?, label), period_from = coalesce(?, period_from),
      period_to = coalesce(?, period_to), issued_by = coalesce(?, issued_by), saved_to = coalesce(?, saved_to),
      files_json = coalesce(?, files_json), verify_url = coalesce(?, verify_url), qzid = coalesce(qzid, ?)
    WHERE hash = ?
  `).run(...details.map((value) => value ?? null), payload ? stmtQzidOf(payload) : null, hash);
}

/** Never throws: the document has been written, and stays valid without its record. */
export function recordExport(entry: ExportRecord): void {
  try {
    transaction(() => store(entry));
    startArchiveFlush();
    markDirtyLazy(entry.managedClientId, 'statement');
  } catch (error) {
    log.error('[statementArchive] failed to record export locally:', error);
  }
}

export function docTypeOfFormat(format: string | null | undefined, ref = ''): DocType {
  const prefix = ref.slice(0, 4);
  if (isKeyOf(prefix, TYPE_BY_PREFIX)) return TYPE_BY_PREFIX[prefix];
  if (isKeyOf(format, TYPE_BY_FORMAT)) return TYPE_BY_FORMAT[format];
  return format?.startsWith('company-') ? 'company_statement' : 'bank';
}

function countOf(value: unknown): number | null {
  if (Array.isArray(value)) return value.length;
  return typeof value === 'number' ? value : null;
}

/** A cash book is stored as the bank statement that it is made like. Only its number tells them apart. */
function kindOf({ ref, doc_type, format }: ArchiveRow): DocumentKind {
  if (ref?.startsWith('QCB-')) return 'cash_book';
  return doc_type ?? docTypeOfFormat(format, text(ref));
}

function toIssued(row: ArchiveRow): IssuedDocument {
  const payload = record(parseJson(row.payload));
  return {
    hash: row.hash,
    ref: text(row.ref),
    docType: kindOf(row),
    label: row.label,
    from: row.period_from ?? textOrNull(payload.from),
    to: row.period_to ?? textOrNull(payload.to),
    issuedAt: isoUtc(row.created_at) ?? text(row.issued_at),
    issuedBy: row.issued_by,
    format: text(row.format),
    savedTo: row.saved_to,
    files: texts(parseJson(row.files_json)),
    fileThere: row.saved_to !== null && existsSync(row.saved_to),
    signed: Boolean(row.signature),
    onNetwork: row.uploaded === 1,
    verifyUrl: row.verify_url,
    holder: textOrNull(payload.holder),
    accounts: countOf(payload.acc),
    movements: countOf(payload.txn),
  };
}

/** Newest first. Payslips and confirmations are many, and a person looks here for a statement of last year. */
export function listIssued(mcIds: number[]): IssuedDocument[] {
  return sql<ArchiveRow>(`
    SELECT * FROM statement_archive WHERE managed_client_id IN (${placeholders(mcIds)})
    ORDER BY created_at DESC, rowid DESC LIMIT ?
  `)
    .all(...mcIds, MOST_LISTED)
    .map(toIssued);
}

/** Null when the file is no longer where it was saved. */
export function issuedPath(mcIds: number[], hash: string): string | null {
  const query = `SELECT saved_to FROM statement_archive WHERE hash = ? AND managed_client_id IN (${placeholders(mcIds)})`;
  const path = sql<Pick<ArchiveRow, 'saved_to'>>(query).get(hash, ...mcIds)?.saved_to;
  return path && existsSync(path) ? path : null;
}

/** The managed client whose document was saved there last; null when none is known. */
export function savedFor(path: string): number | null {
  const query =
    'SELECT managed_client_id FROM statement_archive WHERE saved_to = ? ORDER BY created_at DESC, rowid DESC';
  return sql<number>(query).pluck().get(path) ?? null;
}
