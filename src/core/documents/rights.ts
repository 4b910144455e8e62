/** Who may see and change a company's documents. Most answer the id that a page gave; one that names nothing passes. */
import { assertRole, mayRead, mayStillRead } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { currentPersonUid } from '#core/identity/session-store';
import { sql } from '#core/store/db';
import { companyUidOf, getOrThrow } from '#core/store/managed-clients';
import { idOf, text } from '#shared/values';
import { contentShaOfFile, documentsOfFiles, standingDocument } from './consolidate/identity';
import { type DocumentLinkDto, listActiveLinksByTransfer } from './links/lists';
import { documentRow, OPERATOR_SOURCES } from './rows';

export const DOCUMENTS_CLOSED = 'Your role in this company doesn’t open its documents.';
export const NOT_SHOWN = 'your role in this company doesn’t show it to you';

const FOR_THOSE_WHO_SEE_PAY = 'Only people who see payroll match a payslip to its payment.';
const KEPT_BY_PAYROLL = 'Payroll has issued this and keeps it: it cannot be deleted.';

interface Owned {
  managed_client_id: number;
  invoice_number: string | null;
  document_type: string | null;
  isLinked: number;
}

function ownedDocument(invoiceId: number): Owned | undefined {
  return sql<Owned>(`
    SELECT managed_client_id, invoice_number, document_type,
      EXISTS (SELECT 1 FROM document_links WHERE invoice_id = parsed_invoices.id) AS isLinked
    FROM parsed_invoices WHERE id = ?
  `).get(invoiceId);
}

const IS_PAYSLIP = "(source = 'payslip' OR document_type = 'payslip')";
/** The same as `isWagesPaper`, for a query. */
export const IS_WAGES_PAPER = "coalesce(invoice_number GLOB 'QZ[YS]-*', 0)";

/** Whether payroll has issued it, as its number tells. Its row there comes by the vault, minutes after the paper itself. */
export function isWagesPaper({ invoice_number: number }: { invoice_number?: unknown }): boolean {
  return /^QZ[YS]-/.test(text(number));
}

/** Somebody may scan what payroll has issued. No reader takes that for a payslip. */
export function isScanOfWages(document: { invoice_number?: unknown; document_type?: unknown }): boolean {
  return isWagesPaper(document) && document.document_type !== 'payslip';
}

/**
 * Whether the log knows another person as the one who added it. What it does not tell of was handed in here, unless the company
 * has issued or imported it.
 */
const IS_COLLEAGUES = `coalesce((
    SELECT actor FROM sync_entries WHERE company_uid = @companyUid AND object = parsed_invoices.qzid ORDER BY seq LIMIT 1
  ) <> 'qz:person:' || @person, source NOT IN (${OPERATOR_SOURCES.map((source) => `'${source}'`).join(', ')}), 0)`;

/** Whoever adds, matches or pays invoices needs them all. The rest of the crew only send receipts, and find their own. */
const NEEDS_PAPERS = ['docs.read', 'docs.add', 'payments.draft', 'payments.execute', 'payments.approve'] as const;

const needsPapers = (mcId: number) => NEEDS_PAPERS.some((ability) => mayStillRead(mcId, ability));

/** What payroll issues says what colleagues earn, and where they live and bank. */
function hiddenPapers(mcId: number): string | null {
  if (mayStillRead(mcId, 'docs.read')) return mayRead(mcId, 'payroll.read') ? null : IS_WAGES_PAPER;
  return needsPapers(mcId) ? IS_PAYSLIP : `(${IS_PAYSLIP} OR ${IS_COLLEAGUES})`;
}

/** A Mac can hold more than its person may see: colleagues use it too, or the person's role has changed. */
export function papersShown<Paper extends { id: number }>(mcId: number, papers: Paper[]): Paper[] {
  const isHidden = hiddenPapers(mcId);
  if (isHidden === null) return papers;
  const query = `SELECT id FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(@ids)) AND ${isHidden}`;
  const ids = JSON.stringify(papers.map(({ id }) => id));
  const hidden = new Set(
    sql<number>(query)
      .pluck()
      .all({ ids, companyUid: companyUidOf(mcId), person: currentPersonUid() }),
  );
  return papers.filter(({ id }) => !hidden.has(id));
}

/** Tells the papers that say what colleagues earn, where the person may not open them. */
export function isPayClosed(mcId: number): (paper: Partial<Record<'source' | 'type' | 'number', unknown>>) => boolean {
  if (!mayStillRead(mcId, 'docs.read')) return ({ source, type }) => source === 'payslip' || type === 'payslip';
  return mayRead(mcId, 'payroll.read') ? () => false : ({ number }) => isWagesPaper({ invoice_number: number });
}

/** The address of a payslip opens it for anyone, also for those who see its payment but not the payslip. */
export function withoutPayslipAddresses(
  mcId: number,
  links: DocumentLinkDto[],
  isClosed = isPayClosed(mcId),
): DocumentLinkDto[] {
  return links.map((link) => {
    const { source, documentType: type, invoiceNumber: number } = link.doc;
    return isClosed({ source, type, number })
      ? { ...link, doc: { ...link.doc, capabilityUrl: null, isClosed: true } }
      : link;
  });
}

/** For papers that are printed or exported. With `from`, only the links of the payments of that day and later. */
export function printableLinks(mcId: number, from: string | null): Map<string, DocumentLinkDto[]> {
  const links = [...listActiveLinksByTransfer(mcId, from)];
  // A long ledger has many payments, and the person's rights are read once for all.
  const isClosed = isPayClosed(mcId);
  return new Map(links.map(([transferId, each]) => [transferId, withoutPayslipAddresses(mcId, each, isClosed)]));
}

/** 0, which names no document, for one that the person may not see. */
export function shownDocument(given: unknown): number {
  const id = standingDocument(idOf(given));
  const owner = sql<number>('SELECT managed_client_id FROM parsed_invoices WHERE id = ?').pluck().get(id);
  const isShown = owner === undefined || (mayStillRead(owner, 'member') && papersShown(owner, [{ id }]).length > 0);
  return isShown ? id : 0;
}

/** A document whose payments the person may choose. A salary counts as paid once its payslip has one. */
export function linkableDocument(given: unknown): number {
  const id = standingDocument(idOf(given));
  const document = ownedDocument(id);
  if (!document) return id;
  assertRole(document.managed_client_id, 'docs.add');
  if (isWagesPaper(document) && !mayStillRead(document.managed_client_id, 'payroll.read')) {
    throw new NotAllowed(FOR_THOSE_WHO_SEE_PAY);
  }
  return id;
}

function isOwnPaper(mcId: number, id: number): boolean {
  const isColleagues = sql<number>(`SELECT ${IS_COLLEAGUES} FROM parsed_invoices WHERE id = @id`).pluck();
  return isColleagues.get({ id, companyUid: companyUidOf(mcId), person: currentPersonUid() }) === 0;
}

/** The crew may take back a receipt that they sent, until it documents a payment. */
export function deletableDocument(given: unknown): number {
  const id = idOf(given);
  const document = ownedDocument(id);
  if (!document) return id;
  const { managed_client_id: mcId, isLinked } = document;
  assertRole(mcId, !isLinked && isOwnPaper(mcId, id) ? 'member' : 'docs.add');
  if (isWagesPaper(document) && !isScanOfWages(document)) throw new NotAllowed(KEPT_BY_PAYROLL);
  return id;
}

export function changeableLink(given: unknown): number {
  const id = idOf(given);
  const link = sql<{ owner: number; documentId: number }>(
    'SELECT managed_client_id AS owner, invoice_id AS documentId FROM document_links WHERE id = ?',
  ).get(id);
  if (link) {
    assertRole(link.owner, 'docs.add');
    linkableDocument(link.documentId);
  }
  return id;
}

/** A file or invoice that hangs on a transfer. */
export function changeableAttachment(given: unknown): number {
  const id = idOf(given);
  const owner = sql<number>('SELECT managed_client_id FROM transaction_links WHERE id = ?').pluck().get(id);
  if (owner !== undefined) assertRole(owner, 'docs.add');
  return id;
}

/** A payslip goes with its payment, so the bank's copy of it hangs there too. */
export function isClosedCopy(mcId: number, path: string | null): boolean {
  const sha = contentShaOfFile(path);
  const papers = sha ? documentsOfFiles(mcId, [sha]).flatMap(({ id }) => documentRow(id) ?? []) : [];
  const isClosed = isPayClosed(mcId);
  return papers.some(({ source, document_type: type, invoice_number: number }) => isClosed({ source, type, number }));
}

/** 0, which names no attachment, for one that the person may not see. */
export function shownAttachment(given: unknown): number {
  const id = idOf(given);
  const link = sql<{ owner: number; path: string | null }>(
    'SELECT managed_client_id AS owner, file_path AS path FROM transaction_links WHERE id = ?',
  ).get(id);
  if (!link) return id;
  const { owner, path } = link;
  const seesPayment = mayStillRead(owner, 'txn.read') || mayStillRead(owner, 'docs.read');
  return seesPayment && !isClosedCopy(owner, path) ? id : 0;
}

/** The bank whose folder of documents is to be opened. */
export function openableBank(given: unknown): number {
  const id = idOf(given);
  if (!mayStillRead(id, 'docs.read')) throw new NotAllowed(DOCUMENTS_CLOSED);
  return id;
}

/** The bank whose payments are to be documented, or excused from it. */
export function attachableBank(given: unknown): number {
  const { id } = getOrThrow(idOf(given));
  assertRole(id, 'docs.add');
  return id;
}
