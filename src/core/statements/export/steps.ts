/** The steps that every way of exporting is made of: build, ask where, write, and only then record. */
import { join } from 'node:path';
import { type IssueDetails, recordExport } from '#core/archive/statements';
import { recordAccessEvent } from '#core/bank/access-events';
import { brokenOffBank } from '#core/bank/entity/answered';
import { attempt } from '#core/base/background';
import { saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import { refreshCard } from '#core/company/card/store/reading';
import { mayStillRead } from '#core/identity/access';
import { loadSession } from '#core/identity/session-store';
import { assertHasArrived } from '#core/sharing/arrival';
import { scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { bringToDisk } from '#core/store/on-disk';
import { bankName } from '#shared/bank-kinds';
import { partyName } from '#shared/bank-records';
import { isHolderName } from '#shared/holder-name';
import { joinPresent } from '#shared/text';
import { isKeyOf, parseJson, record, text } from '#shared/values';
import { longDayText } from '#shared/written-days';
import { buildStatementArtifacts } from '../artifact';
import { suggestedFilename } from '../filename';
import { printPdf } from '../pdf';
import type { DocType, StatementArtifact, StatementData, StatementFormat, StatementRequest } from '../records';
import { type DocumentKind, documentKind } from '../vocabulary';
import { asBooked, gatherExportData } from './gather';

const FORMAT_NAMES: Record<StatementFormat, string> = { pdf: 'PDF document', xlsx: 'Excel workbook', csv: 'CSV file' };

const ARCHIVE_TAGS: Partial<Record<DocType, string>> = {
  vat: 'vat-pdf',
  account_certificate: 'certificate-pdf',
  account_card: 'card-pdf',
  vat_return: 'vat-return-pdf',
  payment_confirmation: 'payment-confirmation-pdf',
  payslip: 'payslip-pdf',
  tax_pack: 'tax-pack-pdf',
};

/** What lists the transactions, or is worked out from them. */
const SHOWS_TRANSACTIONS: readonly DocumentKind[] = ['bank', 'company_statement', 'vat', 'vat_return'];
/** The authorities and the accountant take these as the taxable person's own. */
const OF_TAXABLE_PERSON: readonly DocumentKind[] = ['vat', 'vat_return', 'tax_pack'];
const NAMES_NOBODY = 'This document names the taxable person: add the company’s legal name in Company first.';
const NOT_SHOWN =
  'Your role in this company does not show you its transactions, so you cannot issue a statement of them — ask a manager.';

/** A document that is built and signed, with what it was built from. */
export interface BuiltDocument {
  request: StatementRequest;
  data: StatementData;
  artifact: StatementArtifact;
}

/** The format in which the document can be had: only statements also come as spreadsheets. It ends a file's name. */
export function formatFor({ docType }: StatementRequest, wanted: unknown): StatementFormat {
  if (!isKeyOf(wanted, FORMAT_NAMES)) throw new Error('A document is saved as PDF, XLSX or CSV.');
  return !docType || docType === 'bank' || docType === 'company_statement' ? wanted : 'pdf';
}

export function archiveFormat({ docType, format }: StatementRequest): string {
  if (docType === 'company_statement') return `company-${format}`;
  return ARCHIVE_TAGS[docType ?? 'bank'] ?? format;
}

export function assertSeesTransactions(mcId: number): void {
  if (!mayStillRead(mcId, 'txn.read')) throw new Error(NOT_SHOWN);
}

/**
 * Months of a bank that broke off are still to come, and the signed statement would say that they were empty. Those of a bank
 * that was disconnected may never come, and hold up no document of the whole company.
 */
function assertHasHistory(asked: StatementRequest): void {
  const { managedClientId } = asked;
  const period = { from: text(asked.from), to: text(asked.to) };
  const banks = documentKind(asked) === 'bank' ? [managedClientId] : scopeIds(managedClientId);
  const lacking = brokenOffBank(banks, period);
  if (lacking === undefined) return;
  const bank = bankName(reportedKind(managed.getOrThrow(lacking)));
  const sentences = [
    `${bank} broke off before all payments of this period were read.`,
    'Refresh it in Banking on the Mac that is connected to it, then try again.',
    banks.length > 1 && 'If it is no longer used, disconnect it there.',
  ];
  throw new Error(joinPresent(sentences, ' '));
}

/** Until somebody opens the company's card on this computer, the card may have the name and not have been read yet. */
async function withHolderName(asked: StatementRequest): Promise<StatementRequest> {
  const { accountHolder, managedClientId } = asked;
  if (!accountHolder || isHolderName(text(accountHolder.name).trim())) return asked;
  await attempt('[export] reading the company card', () => refreshCard(managedClientId));
  const name = text(managed.get(managedClientId)?.legal_name).trim();
  if (isHolderName(name)) return { ...asked, accountHolder: { ...accountHolder, name } };
  if (OF_TAXABLE_PERSON.includes(documentKind(asked))) throw new Error(NAMES_NOBODY);
  return asked;
}

export async function buildDocument(asked: StatementRequest): Promise<BuiltDocument> {
  // The page has no rows for whoever may not see them, and the signed statement would say that there were none.
  const showsTransactions = SHOWS_TRANSACTIONS.includes(documentKind(asked));
  if (showsTransactions) assertSeesTransactions(asked.managedClientId);
  assertHasArrived(asked.managedClientId);
  if (showsTransactions) assertHasHistory(asked);
  const named = await withHolderName(asked);
  const request = asBooked({ ...named, format: formatFor(named, named.format) });
  const data = await gatherExportData(request);
  return { request, data, artifact: await buildStatementArtifacts(request, data) };
}

/** Null when the person cancels. */
export function askWhereToSave(request: StatementRequest, folder: string): Promise<string | null> {
  return host().dialogs.saveFile({
    parent: host().windows.pages()[0],
    defaultPath: join(folder, suggestedFilename(request)),
    filters: [{ name: FORMAT_NAMES[request.format], extensions: [request.format] }],
  });
}

export function writeArtifact(path: string, artifact: StatementArtifact): Promise<void> {
  if (artifact.kind === 'pdf-html') return printPdf(path, artifact);
  return saveChosenFile(path, artifact.kind === 'csv' ? artifact.text : artifact.bytes);
}

export function isSigned({ artifact }: BuiltDocument): boolean {
  return artifact.sig !== null;
}

export function verifyUrlOf({ artifact }: BuiltDocument): string | null {
  return artifact.kind === 'pdf-html' ? artifact.verifyUrl : null;
}

/** The part of an answer that says why the document lacks the service's certificate, when it does. */
export function certificateNotice({ data: { notCertified } }: BuiltDocument): { notCertified?: string } {
  return notCertified ? { notCertified } : {};
}

/** Several of these can be issued for the same days, so the list of issued documents needs more than those to name them. */
function titleOf({ docType, transactions, cashBook, taxPack, rangeLabel }: StatementRequest): string | null {
  const [payment] = transactions;
  if (cashBook) return joinPresent(['Cash book', cashBook.boxName, rangeLabel]);
  if (docType === 'tax_pack' && taxPack) return joinPresent(['Tax pack', taxPack.countryName, rangeLabel]);
  if (docType !== 'payment_confirmation' || !payment) return null;
  return joinPresent(['Payment confirmation', partyName(payment), longDayText(text(payment.date))]);
}

/** Afterwards its record outlives a power cut, as the document in somebody's hands does. */
export async function archiveDocument(
  { request, data, artifact }: BuiltDocument,
  details: IssueDetails = {},
): Promise<void> {
  recordExport({
    hash: artifact.hash,
    managedClientId: request.managedClientId,
    ref: artifact.ref,
    kid: text(record(parseJson(artifact.payload)).kid),
    signature: text(artifact.sig),
    payload: text(artifact.payload),
    format: archiveFormat(request),
    issuedAt: data.issuedAt,
    issuedBy: loadSession()?.person.name,
    label: titleOf(request),
    ...details,
  });
  await attempt('[statementArchive] bringing the record to the disk', bringToDisk);
}

export function reportExport(built: BuiltDocument, counts: { rows?: number } = {}): void {
  const { request, artifact } = built;
  const detail = { ref: artifact.ref, format: archiveFormat(request), ...counts, signed: isSigned(built) };
  recordAccessEvent(request.managedClientId, 'export.created', detail);
}
