/** The one way in which a statement or an official document is made. It reads no database and keeps nothing. */
import { buildCsv } from './csv';
import { buildStatementMeta } from './fingerprint';
import { buildAccountCardPdfHtml } from './print/account-card';
import { buildCertificatePdfHtml, certFooterTemplate } from './print/certificate';
import { buildPaymentConfirmationPdfHtml, payConfFooterTemplate } from './print/confirmation';
import { officialFooterTemplate } from './print/frame';
import { buildPayslipPdfHtml } from './print/payroll/payslip';
import { buildSettlementPdfHtml } from './print/payroll/settlement';
import { buildPdfHtml, pdfFooterTemplate } from './print/statement';
import { buildTaxPackPdfHtml } from './print/tax-pack';
import { buildVatReturnPdfHtml } from './print/vat-return';
import { vatFooterTemplate } from './print/vat-sections';
import { buildVatPdfHtml } from './print/vat-statement';
import type {
  DocType,
  PageArtifact,
  StatementArtifact,
  StatementData,
  StatementMeta,
  StatementRequest,
  VerifyLink,
} from './records';
import { statementRows } from './rows';
import { buildVerifyPayload } from './verification';
import { isCompany } from './vocabulary';
import { buildXlsx } from './xlsx';

/**
 * The part of a page that differs between documents; the reference, the hash and the signature are
 * added in one place below.
 */
type Page = Pick<PageArtifact, 'html' | 'footerHtml'>;

/**
 * How one type of official document is printed. The page gets the request, the data and the verify
 * link, while the footer has to manage with the meta.
 */
interface OfficialDocument {
  page(request: StatementRequest, meta: StatementMeta, data: StatementData, verify: VerifyLink): Promise<string>;
  footer(meta: StatementMeta): string;
}

/** Null for a statement, which also comes as a spreadsheet. */
function officialDocument(docType: DocType): OfficialDocument | null {
  switch (docType) {
    case 'bank':
    case 'company_statement':
      return null;
    case 'vat':
      return { page: buildVatPdfHtml, footer: vatFooterTemplate };
    case 'vat_return':
      return { page: buildVatReturnPdfHtml, footer: vatFooterTemplate };
    case 'account_certificate':
      return { page: buildCertificatePdfHtml, footer: certFooterTemplate };
    case 'account_card':
      return { page: buildAccountCardPdfHtml, footer: certFooterTemplate };
    case 'payment_confirmation':
      return { page: buildPaymentConfirmationPdfHtml, footer: payConfFooterTemplate };
    case 'tax_pack':
      return { page: buildTaxPackPdfHtml, footer: (meta) => officialFooterTemplate(meta, 'Tax pack') };
    case 'payslip':
      return { page: buildPayslipPdfHtml, footer: (meta) => officialFooterTemplate(meta, 'Payslip') };
    case 'payroll_settlement':
      return { page: buildSettlementPdfHtml, footer: (meta) => officialFooterTemplate(meta, 'Payroll settlement') };
    default:
      // The type of a request is not checked at run time, so an unknown one can get here. Throwing
      // keeps it from being issued as an ordinary statement.
      throw new Error(`A document of the type "${docType}" cannot be issued.`);
  }
}

/**
 * A company statement is told first, so its title wins over that of a cash book. Undefined leaves
 * the title to the footer template.
 */
function footerTitle(request: StatementRequest): string | undefined {
  if (isCompany(request)) return 'Company statement';
  return request.cashBook ? 'Cash book statement' : undefined;
}

/**
 * The steps build on each other: the rows go into the meta, and the meta with its reference and
 * hash goes into the verify payload. After that, the document type decides before the format does.
 */
export async function buildStatementArtifacts(
  request: StatementRequest,
  data: StatementData,
): Promise<StatementArtifact> {
  const rows = statementRows(request, data);
  const meta = buildStatementMeta(request, rows, data);
  const verify = buildVerifyPayload(request, meta, data);
  // An empty payload or signature becomes null, so an unsigned artifact looks the same in every
  // format.
  const sealed = { ref: meta.ref, hash: meta.hash, payload: verify.payload || null, sig: verify.signature || null };
  const pageArtifact = (page: Page): PageArtifact => ({ kind: 'pdf-html', ...page, ...sealed, verifyUrl: verify.url });

  // A request without a type counts as a bank statement.
  const official = officialDocument(request.docType ?? 'bank');
  // Official documents come as a page whatever the format says: a payslip requested as CSV is
  // still printed.
  if (official) {
    return pageArtifact({ html: await official.page(request, meta, data, verify), footerHtml: official.footer(meta) });
  }
  // Spreadsheets carry the same reference, hash and signature as the printed statement, but no
  // verify link.
  if (request.format === 'csv') return { kind: 'csv', text: buildCsv(rows, isCompany(request)), ...sealed };
  if (request.format === 'xlsx') return { kind: 'xlsx', bytes: await buildXlsx(rows, request, data), ...sealed };
  return pageArtifact({
    html: await buildPdfHtml(rows, request, meta, data, verify),
    footerHtml: pdfFooterTemplate(meta, footerTitle(request)),
  });
}
