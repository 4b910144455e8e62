/** A company's own papers: kept on this device, read once by the model, and offered to its profile or its vessel. */
import { WAITING_WORDS } from '#core/ai/errors';
import { log } from '#core/base/log';
import { hostOneFile } from '#core/documents/hosting';
import { databaseNow, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import type { ProfileColumn } from '#shared/company/card/paths';
import { errorText } from '#shared/errors';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import { isVesselDocType } from '#shared/vessel/papers';
import { cardMode } from '../card/store/rows';
import { applyFacts, markProfileDirty } from '../profile/facts';
import { defaultDocName, docRefFor, hashFile, keepCompanyFile } from './files';
import { type CompanyDocReading, readingOf, readPaperOnce } from './reading';
import { applyVesselPaper, type PaperOutcome } from './vessel';

const GIVEN_UP = 'This file could not be read when it was added before.';

/**
 * An authority's papers tell of the company alone. What a bank, an insurer or a yacht's manager writes also names them, and a reader may
 * take their name and VAT number for the company's.
 */
const OF_AUTHORITIES: readonly CompanyDocReading['docType'][] = ['incorporation', 'vat_tax', 'ubo'];

export interface CompanyDocument {
  externalRef: string;
  managedClientId: number;
  docType: string;
  name: string | null;
  documentNumber: string | null;
  issueDate: string | null;
  expiryDate: string | null;
  filePath: string | null;
  fileHash: string | null;
  mimeType: string | null;
  hostedUrl: string | null;
  /** The model's reading as it was stored, perhaps by another device. */
  facts: JsonRecord | null;
  /** "quendrill" for a document added in this app, "library" for a vessel's paper found among the invoices. */
  source: string;
  addedAt: string;
}

export interface AddOptions {
  docType?: string | null;
  name?: string | null;
  /** False leaves the file unhosted. */
  host?: boolean;
}

export interface AddedDocument {
  document: CompanyDocument;
  /** Only an authority's paper of the company changes any. */
  changed: ProfileColumn[];
  hosted: boolean;
  parseError: string | null;
  vessel?: PaperOutcome;
}

type DocumentRow = Omit<CompanyDocument, 'facts'> & { facts: string | null };

const SELECT = `
  SELECT external_ref AS externalRef, managed_client_id AS managedClientId,
    coalesce(nullif(doc_type, ''), 'other') AS docType, name, document_number AS documentNumber,
    issue_date AS issueDate, expiry_date AS expiryDate, file_path AS filePath, file_hash AS fileHash,
    mime_type AS mimeType, hosted_url AS hostedUrl, facts_json AS facts,
    coalesce(nullif(source, ''), 'quendrill') AS source, added_at AS addedAt
  FROM company_documents`;

function documentOf(row: DocumentRow): CompanyDocument {
  return { ...row, facts: recordOrNull(parseJson(row.facts)) };
}

/** Newest first. */
export function listCompanyDocuments(mcId: number): CompanyDocument[] {
  const query = `${SELECT} WHERE managed_client_id = ? ORDER BY added_at DESC, rowid DESC`;
  return sql<DocumentRow>(query).all(mcId).map(documentOf);
}

/** By the hash, because a reference holds the managed client's id of the device that made it. */
export function documentOfFile(mcId: number, sha256: string): CompanyDocument | null {
  const row = sql<DocumentRow>(`${SELECT} WHERE managed_client_id = ? AND lower(file_hash) = ?`).get(mcId, sha256);
  return row ? documentOf(row) : null;
}

function storedDocument(externalRef: string): CompanyDocument {
  const row = sql<DocumentRow>(`${SELECT} WHERE external_ref = ?`).get(externalRef);
  if (!row) throw new Error('The document was removed while it was being added.');
  return documentOf(row);
}

/** A row that is there keeps its company, its source, the time it was added and, unless given anew, its link. */
export function upsertCompanyDocument(document: Omit<CompanyDocument, 'addedAt'>): void {
  sql(`
    INSERT INTO company_documents (external_ref, managed_client_id, doc_type, name, document_number, issue_date,
      expiry_date, file_path, file_hash, mime_type, hosted_url, facts_json, source, added_at)
    VALUES (@externalRef, @managedClientId, @docType, @name, @documentNumber, @issueDate,
      @expiryDate, @filePath, @fileHash, @mimeType, @hostedUrl, @facts, @source, @addedAt)
    ON CONFLICT (external_ref) DO UPDATE SET doc_type = @docType, name = @name, document_number = @documentNumber,
      issue_date = @issueDate, expiry_date = @expiryDate, file_path = @filePath, file_hash = @fileHash,
      mime_type = @mimeType, hosted_url = coalesce(@hostedUrl, hosted_url), facts_json = @facts,
      updated_at = CURRENT_TIMESTAMP
  `).run({ ...document, facts: document.facts && JSON.stringify(document.facts), addedAt: databaseNow() });
}

/** The part of a document's row that its reading gives. */
export function readColumns(reading: CompanyDocReading | null) {
  return {
    documentNumber: reading?.documentNumber ?? null,
    issueDate: reading?.issueDate ?? null,
    expiryDate: reading?.expiryDate ?? null,
    facts: reading && { ...reading },
    mimeType: null,
    hostedUrl: null,
  };
}

/** A paper that cannot be read is kept all the same, so a failure is only reported. */
async function tryReading(mcId: number, path: string, sha256: string) {
  try {
    const key = { mcId, task: 'read.company_doc', origin: 'user' } as const;
    const { reading, waiting } = await readPaperOnce(key, { path, sha256 });
    if (reading) return { reading, parseError: null };
    return { reading, parseError: waiting ? WAITING_WORDS[waiting] : GIVEN_UP };
  } catch (error) {
    return { reading: null, parseError: errorText(error, 200) };
  }
}

function offerToProfile(mcId: number, externalRef: string, reading: CompanyDocReading): ProfileColumn[] {
  const facts = {
    legal_name: reading.legalName,
    registration_number: reading.registrationNumber,
    incorporation_date: reading.incorporationDate,
    registered_address: reading.registeredAddress,
    vat_number: reading.vatNumber,
    tax_country: reading.country,
  };
  const { confidence } = reading;
  return applyFacts(mcId, facts, { source: 'document', at: nowIso(), evidence: [externalRef], confidence });
}

/** Answers whether the file has a link now. One that has none is tried again at the next refresh. */
async function hostDocument(externalRef: string, filePath: string, mimeType: string | null): Promise<boolean> {
  try {
    const link = await hostOneFile(filePath, mimeType);
    if (!link) return false;
    const update = 'UPDATE company_documents SET hosted_url = ?, updated_at = CURRENT_TIMESTAMP WHERE external_ref = ?';
    sql(update).run(link, externalRef);
    return true;
  } catch (error) {
    log.warn(`[company] ${externalRef} was not hosted — ${errorText(error, 160)}`);
    return false;
  }
}

export async function addCompanyDocument(mcId: number, path: string, options: AddOptions = {}): Promise<AddedDocument> {
  if (!managed.get(mcId)) throw new Error('Unknown managed client');
  const fileHash = await hashFile(path);
  const filePath = await keepCompanyFile(mcId, path, fileHash);
  const attempt = await tryReading(mcId, filePath, fileHash);

  // A paper that is added again, and cannot be read just now, keeps what was read of it before.
  const held = documentOfFile(mcId, fileHash);
  const reading = attempt.reading ?? (held?.facts ? readingOf(held.facts) : null);
  const parseError = reading ? null : attempt.parseError;
  const externalRef = held?.externalRef ?? docRefFor(mcId, fileHash);
  const title = reading?.title ?? held?.name ?? defaultDocName(filePath);
  const row = { ...readColumns(reading), externalRef, managedClientId: mcId, filePath, fileHash, source: 'quendrill' };
  upsertCompanyDocument({
    ...row,
    docType: options.docType || (reading?.docType ?? held?.docType ?? 'other'),
    name: options.name?.trim() || title,
  });

  const isOfVessel = isVesselDocType(reading?.docType);
  const vessel = reading && isOfVessel ? applyVesselPaper(mcId, { ...row, name: title }, reading) : null;
  const tellsOfCompany = reading && OF_AUTHORITIES.includes(reading.docType);
  const changed = tellsOfCompany ? offerToProfile(mcId, externalRef, reading) : [];
  const hosted = options.host !== false && (await hostDocument(externalRef, filePath, null));
  markProfileDirty(mcId);
  return { document: storedDocument(externalRef), changed, hosted, parseError, ...(vessel && { vessel }) };
}

/** Answers how many files were hosted now. A live card sends its documents itself. */
export async function hostPendingCompanyDocuments(mcId: number): Promise<number> {
  if (cardMode(mcId) === 'live') return 0;
  let hosted = 0;
  for (const { externalRef, filePath, mimeType, hostedUrl } of listCompanyDocuments(mcId)) {
    if (!hostedUrl && filePath && (await hostDocument(externalRef, filePath, mimeType))) hosted++;
  }
  return hosted;
}

/** The file stays, and so do the facts that it gave. */
export function removeCompanyDocument(mcId: number, externalRef: string): void {
  sql('DELETE FROM company_documents WHERE managed_client_id = ? AND external_ref = ?').run(mcId, externalRef);
  markProfileDirty(mcId);
}
