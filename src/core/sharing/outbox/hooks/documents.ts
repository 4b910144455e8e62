/** A document in the log: its file's hash names it, and its entries carry what was read and where it is linked. */

import { isSha } from '#core/base/hash';
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { bodySha, canonicalBody } from '#core/network/entry';
import { entityMcIds } from '#core/store/companies';
import { networkTransferId } from '#core/store/companies/connections';
import { placeholders, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { uniqueBy } from '#shared/collections';
import { DOC_PREFIX, docQzid } from '#shared/doc-qzid';
import { isOneOf, parseJson, recordOrNull, records } from '#shared/values';
import { loggedObject, priorState } from '../../objects';
import { fitsInEntry, queueEntry, rewriteUnsigned } from '../index';
import { newestRow, queuedRows, withdrawUnsigned } from '../rows';
import { sharingCompany } from './index';

interface DocLink {
  transfer_id: string;
  role: string | null;
  allocated_amount: number | null;
  allocated_currency: string | null;
  by: string | null;
}

/** What a person has decided about the document, of one payment or of none. */
interface DocDecision {
  transfer_id: string | null;
  decision: string;
}

/** The part of a document's state that comes straight from its row. */
interface DocColumns {
  sha256: string;
  name: string | null;
  mime: string | null;
  document_type: string;
  vendor: string | null;
  invoice_number: string | null;
  issue_date: string | null;
  due_date: string | null;
  total: number | null;
  currency: string | null;
  confidence: number | null;
  parsed_at: string | null;
  source: string | null;
  vault_uid: string | null;
  capability_id: string | null;
}

export interface DocState extends DocColumns {
  connection_uid: string | null;
  bank_kind: string | null;
  published: boolean;
  url: string | null;
  links: DocLink[];
  /** Left out where there are none. Earlier releases never name them. */
  decisions?: DocDecision[];
  /** The links of a pro forma that its invoice has taken over. Left out likewise. */
  taken_over?: DocLink[];
}

/** A document is known by the hash of its content, else by that of its file. */
export function docKeyOf(row: { content_sha256?: string | null; file_hash?: string | null }): string {
  return (row.content_sha256 || row.file_hash || '').toLowerCase();
}

/** `docKeyOf` as an expression over `parsed_invoices` under that alias. */
export function docKeySql(alias = 'p'): string {
  return `lower(coalesce(nullif(${alias}.content_sha256, ''), ${alias}.file_hash))`;
}

/** The condition that a row has a given key, which is bound twice. */
export function docIsSql(): string {
  const content = 'p.content_sha256';
  return `(lower(${content}) = ? OR ((${content} IS NULL OR ${content} = '') AND lower(p.file_hash) = ?))`;
}

/** Several banks of a company can each hold a copy of a document, and its one entry speaks for them all. */
export function linksOfCopies(documentId: number, status: LinkRow['status'] = 'active'): LinkRow[] {
  const document = sql<{ mcId: number; key: string }>(
    `SELECT managed_client_id AS mcId, ${docKeySql()} AS key FROM parsed_invoices p WHERE id = ?`,
  ).get(documentId);
  if (!document) return [];
  const mcIds = entityMcIds(document.mcId);
  return sql<LinkRow>(
    `SELECT link.* FROM parsed_invoices p CROSS JOIN document_links link ON link.invoice_id = p.id
     WHERE ${docKeySql()} = ? AND +p.managed_client_id IN (${placeholders(mcIds)}) AND link.status = ?
     ORDER BY link.id`,
  ).all(document.key, mcIds, status);
}

function namedLinks(documentId: number, status: LinkRow['status']): DocLink[] {
  const links = linksOfCopies(documentId, status).map((link) => ({
    transfer_id: networkTransferId(link.managed_client_id, link.transfer_id),
    role: link.role,
    allocated_amount: link.allocated_amount,
    allocated_currency: link.allocated_currency,
    by: link.created_by,
  }));
  return uniqueBy(links, (link) => link.transfer_id);
}

/** What is said of this copy alone, because another is on the payment, is nothing that the entry can say of them all. */
function decisions(documentId: number, links: DocLink[]): Pick<DocState, 'decisions'> {
  const rows = sql<Pick<LinkRow, 'managed_client_id' | 'transfer_id'> & { decision: string }>(
    'SELECT managed_client_id, transfer_id, decision FROM document_decisions WHERE invoice_id = ? ORDER BY rowid',
  ).all(documentId);
  const named = rows.map(({ managed_client_id, transfer_id, decision }) => ({
    transfer_id: transfer_id ? networkTransferId(managed_client_id, transfer_id) : null,
    decision,
  }));
  const held = named.filter(({ transfer_id, decision }) => {
    if (decision === 'dismissed') return links.length === 0;
    return transfer_id === null || !links.some((link) => link.transfer_id === transfer_id);
  });
  return held.length > 0 ? { decisions: held } : {};
}

function readDocument(documentId: number): { mcId: number; state: DocState } | null {
  const row = sql<DocColumns & { mcId: number; host_status: string | null; capability_url: string | null }>(
    `SELECT managed_client_id AS mcId, host_status, capability_url, ${docKeySql()} AS sha256, file_name AS name,
            mime_type AS mime, coalesce(document_type, 'unknown') AS document_type, vendor_name AS vendor,
            invoice_number, issue_date, due_date, total, currency, confidence, parsed_at, source, vault_uid, capability_id
     FROM parsed_invoices p WHERE id = ?`,
  ).get(documentId);
  if (!row || !isSha(row.sha256)) return null;
  const { mcId, host_status, capability_url, ...columns } = row;
  const bank = managed.get(mcId);
  const published = host_status === 'uploaded';
  const links = namedLinks(documentId, 'active');
  const takenOver = namedLinks(documentId, 'superseded');
  const state = {
    ...columns,
    connection_uid: bank?.connection_uid ?? null,
    bank_kind: bank?.bank_kind ?? null,
    published,
    url: published ? capability_url : null,
    links,
    ...decisions(documentId, links),
    ...(takenOver.length > 0 ? { taken_over: takenOver } : {}),
  };
  return { mcId, state };
}

/** Null for a document that is missing or has no proper hash. */
export function docState(documentId: number): DocState | null {
  return readDocument(documentId)?.state ?? null;
}

export function docBlobUploaded(companyUid: string, documentKey: string, documentId: number): boolean {
  const uploaded = sql(
    `SELECT 1 FROM sync_blobs WHERE company_uid = ? AND sha256 = ? AND uploaded_at IS NOT NULL
     UNION ALL SELECT 1 FROM hosted_documents WHERE invoice_id = ? AND uploaded = 1`,
  ).get(companyUid, documentKey, documentId);
  return uploaded !== undefined;
}

/** Whether the log tells of the document, or is about to. */
export function isShared(row: Pick<DocumentRow, 'managed_client_id' | 'content_sha256' | 'file_hash'>): boolean {
  const companyUid = sharingCompany(row.managed_client_id);
  const object = docQzid(docKeyOf(row));
  return (
    companyUid !== null && (loggedObject(companyUid, object) !== null || queuedRows(companyUid, object).length > 0)
  );
}

/**
 * Shares a document once its file is on the network. The service may just have published it in an entry that this Mac has
 * not read yet. No revision is left free for that: a colleague's link could have taken it, and this entry would undo the link.
 */
export function queueDoc(documentId: number): number | null {
  const document = readDocument(documentId);
  const companyUid = document && sharingCompany(document.mcId);
  if (!document || !companyUid) return null;
  const { mcId, state } = document;
  if (!docBlobUploaded(companyUid, state.sha256, documentId)) return null;
  return queueDocEntry(mcId, companyUid, docQzid(state.sha256), state, state.sha256);
}

/** The outbox never merges entries of an immutable type, yet a document's links change often: they are merged here. */
export function queueDocEntry(
  mcId: number,
  companyUid: string,
  object: string,
  state: DocState,
  blob: string,
): number | null {
  const body = canonicalBody(state);
  const sha = bodySha(body);
  const queued = queuedRows(companyUid, object);
  const [newest] = queued;
  const logged = loggedObject(companyUid, object);
  const loggedRev = logged?.rev ?? 0;
  if (newest?.body_sha === sha && (newest.evt !== null || newest.rev > loggedRev)) return newest.id;
  if (logged?.body_sha === sha && queued.every((row) => row.evt === null)) {
    for (const row of queued) withdrawUnsigned(row);
    return null;
  }
  if (newest?.evt === null) {
    // The log may have moved on since the row was queued, and would refuse it again at its old revision.
    const rev = Math.max(newest.rev, loggedRev + 1);
    return fitsInEntry('doc', object, body) ? rewriteUnsigned(newest, { body, body_sha: sha, blob, rev }) : null;
  }
  return queueEntry({ mcId, object, type: 'doc', state, blob });
}

/** The program ids of the papers that were folded into the document. */
export function foldedPaperIds(document: number): string[] {
  const query = `SELECT ref FROM document_aliases WHERE invoice_id = ? AND ref GLOB '${DOC_PREFIX}*' ORDER BY ref`;
  return sql<string>(query).pluck().all(document);
}

/**
 * A copy that was folded into the document may have been linked before it, and its entry would bring a removed link back
 * wherever it is read. So it names only payments that the document is still linked to.
 */
export function queueFoldedCopies(documentId: number): void {
  const document = readDocument(documentId);
  const companyUid = document && sharingCompany(document.mcId);
  if (!document || !companyUid) return;
  const linked = new Set(document.state.links.map((link) => link.transfer_id));
  for (const object of foldedPaperIds(documentId)) {
    const logged = priorState(companyUid, object);
    const mine = newestRow(companyUid, object);
    // One that a colleague's entry has overtaken still tells what was linked here.
    const unheard = isOneOf(mine?.status, ['queued', 'stale']) ? recordOrNull(parseJson(mine?.body)) : null;
    const state = (mine?.status === 'queued' ? unheard : logged) as DocState | null;
    if (!state) continue;
    const named = [...records(unheard?.links), ...records(logged?.links)] as unknown as DocLink[];
    const links = uniqueBy(named, (link) => link.transfer_id).filter((link) => linked.has(link.transfer_id));
    queueDocEntry(document.mcId, companyUid, object, { ...state, links }, state.sha256);
  }
}
