/** Asking the network service about the invoices that its companies issued. */
import { http } from '#core/network/client';
import { signedHeaders } from '#core/network/company-calls';
import { isNetworkHost } from '#core/network/downloads';
import { companyUrl } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { integerOrNull, type JsonRecord, record, records, text, textOrNull } from '#shared/values';

const HTTP_TIMEOUT_MS = 30 * SECOND_MS;
const SMALLEST_PDF = 500;
const PDF_MARK_WITHIN = 512;

export interface LookupItem {
  reference: string;
  amount?: number;
  currency?: string;
}

export type IssuedInvoice = ReturnType<typeof issuedInvoiceOf>;

function issuedInvoiceOf(raw: JsonRecord) {
  const figure = (value: unknown) => (typeof value === 'number' ? value : null);
  return {
    /** That of the item which this invoice answers. */
    reference: textOrNull(raw.reference),
    id: integerOrNull(raw.invoice_id),
    number: textOrNull(raw.invoice_number) ?? '',
    pdfUrl: text(raw.pdf_url),
    issuer: textOrNull(raw.issuer),
    client: textOrNull(raw.client),
    issueDate: textOrNull(raw.issue_date),
    dueDate: textOrNull(raw.due_date),
    currency: textOrNull(raw.currency),
    subTotal: figure(raw.sub_total),
    total: figure(raw.total),
    status: textOrNull(raw.status),
  };
}

/** Throws when the request cannot be signed or no answer comes. */
export async function lookUp(
  mcId: number,
  uid: string,
  items: LookupItem[],
): Promise<{ status: number; invoices: IssuedInvoice[] }> {
  const url = companyUrl(uid, 'invoices/resolve');
  const body = JSON.stringify({ items });
  const headers = signedHeaders(mcId, uid, 'POST', 'invoices', body, { url, requireIngest: true });
  const { status, data } = await http(url, { method: 'POST', headers, body }, HTTP_TIMEOUT_MS);
  return { status, invoices: records(record(data).results).map(issuedInvoiceOf) };
}

/** The request carries the person's token, so it goes to the service's own address and follows no redirect. */
export async function downloadPdf(
  mcId: number,
  uid: string,
  { pdfUrl, number }: IssuedInvoice,
  amount: number,
): Promise<Buffer> {
  if (!isNetworkHost(pdfUrl)) throw new Error(`not a ${SERVICE_NAME} address`);
  // Parsed first, so that what is signed is the address as it is sent.
  const url = new URL(`${pdfUrl}?reference=${encodeURIComponent(number)}&amount=${encodeURIComponent(amount)}`).href;
  const headers = signedHeaders(mcId, uid, 'GET', 'invoices', '', { url });
  return withAbortAfter(HTTP_TIMEOUT_MS, async (signal) => {
    const response = await fetch(url, { headers, redirect: 'error', signal });
    const bytes = Buffer.from(await response.arrayBuffer());
    if (!response.ok) throw new Error(`pdf HTTP ${response.status}`);
    if (bytes.length < SMALLEST_PDF || !bytes.subarray(0, PDF_MARK_WITHIN).includes('%PDF-'))
      throw new Error('not a PDF');
    return bytes;
  });
}
