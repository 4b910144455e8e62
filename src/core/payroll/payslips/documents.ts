/** What payslips and settlements share once they are issued: a signed PDF, filed so that it documents the transfer. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { flushDocHost } from '#core/archive/hosting';
import { background } from '#core/base/background';
import { safeFileName } from '#core/base/files';
import { ensureCapabilities } from '#core/documents/hosting';
import { openDocumentFile } from '#core/documents/open';
import { insertDocument, updateDocument } from '#core/documents/rows';
import { exportToPath } from '#core/statements/export';
import type { StatementRequest } from '#core/statements/records';
import { databaseNow, sql, transaction } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import * as managed from '#core/store/managed-clients';
import { toCents } from '#shared/money';
import { periodBounds, periodLabel } from '#shared/payroll/periods';
import type { IssueState, PayrollDraft, Payslip } from '#shared/payroll/records';
import { joinPresent, stripAccents } from '#shared/text';
import type { JsonRecord } from '#shared/values';
import { payrollDir } from '../files';
import { leftToPay } from '../left-to-pay';
import { updateRow } from '../rows';
import { openPay, sentPay } from '../sent';

const LONGEST_NAME = 40;
const LONGEST_REFERENCE = 140;

const KINDS = {
  payslip: { table: 'payroll_payslips', totalColumn: 'net_cents', docType: 'payslip', title: 'Payslip' },
  settlement: {
    table: 'payroll_settlements',
    totalColumn: 'total_cents',
    docType: 'payroll_settlement',
    title: 'Payroll settlement',
  },
} as const;

interface Issue {
  kind: keyof typeof KINDS;
  of: Pick<Payslip, 'id' | 'period' | 'currency'>;
  printed: Pick<StatementRequest, 'payslip' | 'settlement'>;
  employerName: string | null;
  /** Who is paid. */
  vendor: { name: string } & Record<'address' | 'countryCode' | 'vatId' | 'iban' | 'bic', string | null>;
  issueDate: string;
  total: number;
  /** The figures that the filed reading carries beside an invoice's. */
  payroll: JsonRecord;
}

export function companyName(mcId: number): string | null {
  const client = managed.getOrThrow(mcId);
  return client.legal_name || client.label || null;
}

function pdfPathOf(mcId: number, { kind, of, vendor }: Issue): string {
  const name = stripAccents(vendor.name)
    .replace(/[^\w\- ]/g, '')
    .replace(/\s+/g, '-')
    .slice(0, LONGEST_NAME);
  // A period may have come from another device, and must not lead out of the folder.
  return join(payrollDir(mcId), safeFileName(`${kind}-${of.period}-${name}-${of.id}.pdf`));
}

/** The row's id, unless another device, which has ids of its own, gave that number to somebody else's document. */
function freeNumber(mcId: number, { kind, of: { id, period } }: Issue): number {
  const taken = sql<string>(
    `SELECT ref FROM ${KINDS[kind].table} WHERE managed_client_id = ? AND period = ? AND ref LIKE 'QZ_-' || managed_client_id || '-%'`,
  )
    .pluck()
    .all(mcId, period);
  let number = id;
  while (taken.some((ref) => ref.endsWith(`-${number}`))) number += 1;
  return number;
}

/** Answers the document number. */
async function print(mcId: number, issue: Issue, path: string): Promise<string> {
  const { kind, of, printed, employerName, vendor } = issue;
  const { payslip, settlement } = printed;
  const id = freeNumber(mcId, issue);
  const { label, vat_number: vatNumber, registration_number: registrationNumber } = managed.getOrThrow(mcId);
  const { start, end } = periodBounds(of.period);
  const request: StatementRequest = {
    managedClientId: mcId,
    format: 'pdf',
    docType: KINDS[kind].docType,
    transactions: [],
    accounts: [],
    from: start,
    to: end,
    rangeLabel: of.period,
    clientLabel: label,
    accountHolder: { name: employerName ?? 'Employer', vatNumber, registrationNumber },
    payslip: payslip && { ...payslip, id },
    settlement: settlement && { ...settlement, id },
  };
  const title = joinPresent([KINDS[kind].title, vendor.name, periodLabel(of.period)]);
  const outcome = await exportToPath(request, path, { label: title });
  if (!outcome.ok) throw new Error(outcome.error);
  return outcome.ref;
}

function file(mcId: number, issue: Issue, pdf: { path: string; sha256: string; ref: string }): number {
  const find = sql<number>('SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND file_hash = ?');
  const known = find.pluck().get(mcId, pdf.sha256);
  if (known) {
    updateDocument(known, { file_path: pdf.path });
    return known;
  }
  const { kind, of, vendor, employerName, issueDate, total, payroll } = issue;
  const reading = {
    vendor,
    buyer: { name: employerName },
    invoiceNumber: pdf.ref,
    issueDate,
    currency: of.currency,
    subtotal: total,
    vatAmount: 0,
    vatRate: null,
    total,
    documentType: 'payslip',
    confidence: 1,
    payroll,
  };
  return insertDocument({
    managed_client_id: mcId,
    file_path: pdf.path,
    file_hash: pdf.sha256,
    file_name: `${KINDS[kind].title} ${of.period} ${vendor.name}.pdf`,
    mime_type: 'application/pdf',
    parsed_json: JSON.stringify(reading),
    vendor_name: vendor.name,
    invoice_number: pdf.ref,
    issue_date: issueDate,
    total,
    currency: of.currency,
    document_type: 'payslip',
    confidence: 1,
    source: 'payslip',
    download_status: 'ok',
    parsed_at: databaseNow(),
  });
}

/** What a colleague typed can have arrived during the print, and the pay be computed again. */
function assertAsPrinted(mcId: number, { kind, of, total }: Issue): void {
  const { table, title, totalColumn } = KINDS[kind];
  const stored = sql(`SELECT 1 FROM ${table} WHERE managed_client_id = ? AND id = ? AND ${totalColumn} = ?`);
  if (!stored.get(mcId, of.id, toCents(total))) {
    throw new Error(`${title} changed on another device while it was printed — issue it again`);
  }
}

/** Prints, files and marks as issued. After a failure the row is still computed, and can be issued again. */
export async function issueDocument(mcId: number, issue: Issue): Promise<void> {
  const { table, title } = KINDS[issue.kind];
  const path = pdfPathOf(mcId, issue);
  const ref = await print(mcId, issue, path);
  const sha256 = hashFile(path)?.sha256;
  if (!sha256) throw new Error(`${title} PDF was not written`);
  transaction(() => {
    assertAsPrinted(mcId, issue);
    const documentId = file(mcId, issue, { path, sha256, ref });
    updateRow(table, mcId, issue.of.id, { ref, pdf_path: path, document_id: documentId, status: 'issued' });
  });
  background('[payroll] hosting', () => {
    ensureCapabilities(mcId);
    return flushDocHost();
  });
}

export async function openDocument(issued: IssueState | null, refusal: string): Promise<void> {
  const path = issued?.pdfPath;
  if (!issued || issued.status === 'computed') throw new Error(refusal);
  // Another device's reaches this one some time after its row.
  if (!path || !existsSync(path)) throw new Error('The PDF is not on this Mac yet');
  await openDocumentFile(path, 'openPath');
}

/** For what is left to pay. The paying account is left for the payment sheet to choose. */
export function draftFor(
  mcId: number,
  kind: keyof typeof KINDS,
  { id, status, currency, documentId, pdfPath: documentPath }: IssueState & Pick<Payslip, 'id' | 'currency'>,
  reference: string,
  payment: Omit<PayrollDraft['draft'], 'fromAccount' | 'currency'>,
): PayrollDraft {
  // A screen that was read before the payment still offers to pay.
  if (status === 'paid') throw new Error('This has been paid already');
  const { table } = KINDS[kind];
  const draft = {
    ...payment,
    amount: openPay(sentPay(mcId), { table, id, total: payment.amount, currency }, leftToPay(documentId)),
    fromAccount: '',
    currency,
    reference: reference.trim().slice(0, LONGEST_REFERENCE),
    sourceInvoiceId: documentId,
    documentPath,
  };
  return { draft, documentPath };
}
