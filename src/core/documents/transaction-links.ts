/** What hangs on a transfer besides its documents: the bank's files, a person's files, and back-office invoices. */

import { constants, copyFileSync, existsSync, statSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { BankId } from '#core/bank/records';
import { downloadAttachment } from '#core/bank/router';
import { ensureDir, safeFileName, writeFileAtomic } from '#core/base/files';
import { markDirtyLazy } from '#core/sharing/changed';
import { sql } from '#core/store/db';
import { clientFolder, getOrThrow } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import { removeKeptFile } from './files';
import { openDocumentFile } from './open';
import { isClosedCopy, NOT_SHOWN } from './rights';

/** A failed download comes back as words only, so this goes by the bank's. */
export const SIGNED_OUT = /\b401\b|not logged in|NO_COOKIE/i;
/**
 * Shown instead of the bank's own words when they match `SIGNED_OUT`, since the file can then be
 * had only where somebody is signed in.
 */
const ONLY_AT_BANK = 'Only the bank has this file so far. A Mac that is signed in to the bank can open it.';

/** Leaves room for the file's own name within the 255 bytes that file systems allow. */
const LONGEST_ID_IN_NAME = 64;

/** A row of `transaction_links`. */
export interface TransactionLinkRow {
  id: number;
  managed_client_id: number;
  transfer_id: string;
  /**
   * The type decides which columns are filled here: a bank attachment has `file_path` and
   * `bank_attachment_id`, a local file has `file_path` alone, and an invoice has the `crm_`
   * columns with `amount` and `currency` but no path.
   */
  link_type: 'bank_attachment' | 'local_file' | 'crm_invoice';
  display_name: string | null;
  file_path: string | null;
  bank_attachment_id: string | null;
  crm_invoice_id: number | string | null;
  crm_invoice_number: string | null;
  amount: number | null;
  currency: string | null;
  created_at: string;
  vault_uid: string | null;
}

/**
 * `file_exists` is no column. It is looked up on disk when the row is read, so it can be out of
 * date by the time it is used.
 */
export interface TransactionLink extends TransactionLinkRow {
  file_exists: boolean;
}

export interface BackOfficeInvoice {
  id: number | string;
  invoice_number: string;
  total?: number | null;
  currency?: string | null;
}

export type FileResult = { ok: true; path: string } | { ok: false; error: string };

/**
 * A row without a path, such as an invoice's, counts as having no file, and the disk is not asked.
 */
function withFileState(row: TransactionLinkRow): TransactionLink {
  return { ...row, file_exists: row.file_path !== null && existsSync(row.file_path) };
}

function linkById(linkId: number | bigint): TransactionLinkRow | undefined {
  return sql<TransactionLinkRow>('SELECT * FROM transaction_links WHERE id = ?').get(linkId);
}

/**
 * Reads the row back after an insert, because the id and the time of creation are filled in by the
 * database, and marks the company as changed.
 */
function newLink({ lastInsertRowid }: { lastInsertRowid: number | bigint }): TransactionLink {
  const row = linkById(lastInsertRowid);
  if (!row) throw new Error('Link not found');
  markDirtyLazy(row.managed_client_id, 'attachment');
  return withFileState(row);
}

/** Both the id and the name come from outside, and neither may lead out of the folder. */
function keptPath(mcId: number, prefix: 'bank' | 'txn', id: BankId, name: string): string {
  // An id such as "a/b:7" becomes "a_b_7". What remains is plain ASCII, so cutting at 64
  // characters also means 64 bytes at most.
  const safeId = String(id)
    .replace(/[^\w.-]/g, '_')
    .slice(0, LONGEST_ID_IN_NAME);
  return join(ensureDir(clientFolder(mcId, 'files')), `${prefix}-${safeId}-${safeFileName(name)}`);
}

/**
 * A taken "scan.pdf" becomes "scan-<stamp>.pdf", where the stamp starts at the present time and
 * goes up by one until no such file exists.
 */
function freePath(wanted: string): string {
  const { dir, name, ext } = parse(wanted);
  let path = wanted;
  for (let stamp = now(); existsSync(path); stamp++) path = join(dir, `${name}-${stamp}${ext}`);
  return path;
}

/**
 * The types come in alphabetical order, then the newest first. The id settles the order of links
 * made at the same moment.
 */
export function listLinks(mcId: number, transferId: string): TransactionLink[] {
  return sql<TransactionLinkRow>(`
    SELECT * FROM transaction_links WHERE managed_client_id = ? AND transfer_id = ?
    ORDER BY link_type, created_at DESC, id DESC
  `)
    .all(mcId, transferId)
    .map(withFileState);
}

/**
 * Has the order of `listLinks`, but over all the company's transfers, so the links of one transfer
 * need not stand together.
 */
export function listClientLinks(mcId: number): TransactionLink[] {
  const query =
    'SELECT * FROM transaction_links WHERE managed_client_id = ? ORDER BY link_type, created_at DESC, id DESC';
  return sql<TransactionLinkRow>(query).all(mcId).map(withFileState);
}

export function removeLink(linkId: number): void {
  // Returning the deleted row gives the path and the company that the next steps need. For an id
  // that is already gone nothing more happens.
  const removed = sql<TransactionLinkRow>('DELETE FROM transaction_links WHERE id = ? RETURNING *').get(linkId);
  if (!removed) return;
  removeKeptFile(removed.file_path);
  markDirtyLazy(removed.managed_client_id, 'attachment');
}

/**
 * The id is compared as text, which is also how `ensureBankAttachmentCached` stores it, so a
 * number and its digits find the same link.
 */
export function bankAttachmentLink(mcId: number, transferId: string, attachmentId: BankId): TransactionLink | null {
  const row = sql<TransactionLinkRow>(`
    SELECT * FROM transaction_links
    WHERE managed_client_id = ? AND transfer_id = ? AND link_type = 'bank_attachment' AND bank_attachment_id = ?
  `).get(mcId, transferId, String(attachmentId));
  return row ? withFileState(row) : null;
}

/** Downloads the attachment unless it is on disk. A link that is renewed keeps its id, by which its document knows it. */
export async function ensureBankAttachmentCached(
  mcId: number,
  transferId: string,
  attachmentId: BankId,
  fallbackName: string,
): Promise<FileResult> {
  const held = bankAttachmentLink(mcId, transferId, attachmentId);
  // Both are needed: a link can outlive its file, and then the attachment is downloaded again.
  if (held?.file_path && held.file_exists) return { ok: true, path: held.file_path };
  try {
    const { bytes, filename } = await downloadAttachment(mcId, attachmentId);
    // Removed while the file was on its way, the company must leave nothing behind.
    getOrThrow(mcId);
    const name = filename || fallbackName;
    // Unlike a local file, this does not go through `freePath`: the same attachment under the same
    // name gets the same path, and a renewed download replaces the old file.
    const path = keptPath(mcId, 'bank', attachmentId, name);
    // The file is written before its row, so a failed write leaves no link that points to nothing.
    writeFileAtomic(path, bytes);
    sql(`
      INSERT INTO transaction_links (managed_client_id, transfer_id, link_type, display_name, file_path, bank_attachment_id)
      VALUES (?, ?, 'bank_attachment', ?, ?, ?)
      ON CONFLICT (managed_client_id, transfer_id, link_type, bank_attachment_id)
      DO UPDATE SET display_name = excluded.display_name, file_path = excluded.file_path
    `).run(mcId, transferId, name, path, String(attachmentId));
    return { ok: true, path };
  } catch (error) {
    // Callers get words and no exception, also when the company was removed meanwhile.
    // `openBankAttachmentInQuickLook` goes by these words.
    return { ok: false, error: errorText(error) };
  }
}

/** Keeps a copy of the file beside the transfer. */
export function attachLocalFile(mcId: number, transferId: string, sourcePath: string): TransactionLink {
  // A folder is refused here, and a path that does not exist makes `statSync` itself throw.
  if (!statSync(sourcePath).isFile()) throw new Error('Not a file');
  const name = basename(sourcePath);
  const path = freePath(keptPath(mcId, 'txn', transferId, name));
  // Should another file take the name after `freePath` has looked, the copy fails and does not
  // overwrite it.
  copyFileSync(sourcePath, path, constants.COPYFILE_EXCL);
  const insert = sql(`
    INSERT INTO transaction_links (managed_client_id, transfer_id, link_type, display_name, file_path)
    VALUES (?, ?, 'local_file', ?, ?)
  `);
  return newLink(insert.run(mcId, transferId, name, path));
}

export function linkCrmInvoice(mcId: number, transferId: string, invoice: BackOfficeInvoice): TransactionLink {
  // An invoice that comes without a total or currency is stored with null in those columns.
  const { id, invoice_number: number, total = null, currency = null } = invoice;
  const insert = sql(`
    INSERT INTO transaction_links
      (managed_client_id, transfer_id, link_type, display_name, crm_invoice_id, crm_invoice_number, amount, currency)
    VALUES (?, ?, 'crm_invoice', ?, ?, ?, ?, ?)
  `);
  return newLink(insert.run(mcId, transferId, `Invoice ${number}`, id, number, total, currency));
}

export async function openInQuickLook(filePath: string): Promise<FileResult> {
  // An import may bring no more than a line.
  if (!filePath) {
    return { ok: false, error: 'Its file is not on this Mac. If it came without one, add its PDF or photo.' };
  }
  // The path may come from an old row, so the file is looked for first, which gives a clearer
  // message than a failed opening.
  if (!existsSync(filePath)) return { ok: false, error: 'File no longer exists on disk' };
  try {
    await openDocumentFile(filePath);
    return { ok: true, path: filePath };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export async function openBankAttachmentInQuickLook(
  mcId: number,
  transferId: string,
  attachmentId: BankId,
  fallbackName: string,
): Promise<FileResult> {
  const cached = await ensureBankAttachmentCached(mcId, transferId, attachmentId, fallbackName);
  // "HTTP 401" counts as signed out, but "4012" does not, as the number must stand alone. Other
  // failures keep their own words.
  if (!cached.ok) return SIGNED_OUT.test(cached.error) ? { ok: false, error: ONLY_AT_BANK } : cached;
  // The question of rights is put about the local copy, so it can only follow the download.
  return isClosedCopy(mcId, cached.path) ? { ok: false, error: NOT_SHOWN } : openInQuickLook(cached.path);
}

export async function openLinkInQuickLook(linkId: number): Promise<FileResult> {
  const link = linkById(linkId);
  if (!link) return { ok: false, error: 'Link not found' };
  // Goes by way of the bank so that a file lost from disk is fetched again. An attachment without
  // its bank id falls through to its stored path.
  if (link.link_type === 'bank_attachment' && link.bank_attachment_id) {
    const name = link.display_name ?? '';
    return openBankAttachmentInQuickLook(link.managed_client_id, link.transfer_id, link.bank_attachment_id, name);
  }
  // An invoice has no path, so it ends with this message.
  return link.file_path ? openInQuickLook(link.file_path) : { ok: false, error: 'No file associated with this link' };
}
