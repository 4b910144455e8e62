/** The service's invoice routes. The service numbers the invoices, adds them up and sends them. */

import { personDownload, personRequest } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { SIGN_IN_FIRST } from '#core/network/errors';
import { SERVICE_NAME } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import {
  INVOICE_KINDS,
  type InvoiceClient,
  type InvoiceList,
  type InvoiceOrder,
  type InvoiceTax,
  type SalesInvoice,
} from '#shared/invoicing/records';
import { isRecord, type JsonRecord, oneOf, record, recordOrNull, records, textOrNull, texts } from '#shared/values';
import { plainHundredths } from '#shared/written-money';
import { type Failure, NO_CONNECTION } from './refusals';

const TIMEOUT_MS = 30 * SECOND_MS;
const LONGEST_CAUSE = 120;

/**
 * The fields lie beside `ok` and are spread after it, so a reader must not return an `ok` of its
 * own.
 */
export type Result<Fields> = ({ ok: true } & Fields) | Failure;

/** What the service offers for a new invoice. */
export interface ServedForm {
  clients: InvoiceClient[];
  taxes: (InvoiceTax & { exempt?: boolean })[];
  currencies: { code: string }[];
  next_number: string | null;
}

/**
 * Status 0 with `offline` marks a request that got no answer. The cause is cut to 120 characters
 * and goes into the details, apart from the words in `error`.
 */
function unreached(cause: string, error = NO_CONNECTION): Failure {
  const details = { cause: cause.slice(0, LONGEST_CAUSE) };
  return { ok: false, status: 0, code: null, error, offline: true, details };
}

/** `read` takes what it needs of the answer, or null when that is not there. */
async function call<Fields>(
  method: 'GET' | 'POST',
  uid: string,
  path: string,
  read: (data: JsonRecord) => Fields | null,
  payload?: object,
): Promise<Result<Fields>> {
  const sent = personRequest(method, companyUrl(uid, path), uid, payload, { timeoutMs: TIMEOUT_MS });
  // It throws only when nobody is signed in who could sign.
  const answer = await sent.catch(() => null);
  if (!answer) return unreached('nobody is signed in', SIGN_IN_FIRST);
  const { status, code, message } = answer;
  // Has to come before the body is read, since status 0 means that no answer came.
  if (status === 0) return unreached(message);
  const body = record(answer.body);
  if (status >= 200 && status < 300) {
    // An answer may come bare or wrapped: `{ data: { items: [] } }` and `{ items: [] }` reach the
    // reader alike.
    const fields = read(record('data' in body ? body.data : body));
    if (fields) return { ok: true, ...fields };
    // The status stays in the 200s here, so callers must go by `ok`. After a POST this does not
    // mean that nothing happened: the service accepted the request and only its answer was
    // unusable.
    return { ok: false, status, code: null, error: `${SERVICE_NAME} answered something this Mac cannot read` };
  }
  // When the error has no details of its own, the whole body stands in for them.
  const details = recordOrNull(record(body.error).details) ?? body;
  return { ok: false, status, code, error: message || `${SERVICE_NAME} answered ${status}`, details };
}

/**
 * Only these three fields are checked. Amounts, currency and days rest on what the service sent,
 * whatever the type says.
 */
function isInvoice(value: unknown): boolean {
  const { id, number, state } = record(value);
  return typeof id === 'number' && typeof number === 'string' && typeof state === 'string';
}

/** Past this check the record is the service's own, and is passed on as it came. */
export function invoiceOf(value: unknown): SalesInvoice | null {
  return isInvoice(value) ? (value as SalesInvoice) : null;
}

function pageIn(data: JsonRecord): { list: InvoiceList } | null {
  if (!Array.isArray(data.items)) return null;
  // An entry that is no invoice is dropped and the rest of the page stays, as `flatMap` spreads an
  // empty array into nothing. Only a missing list makes the whole page unreadable.
  const items = data.items.flatMap((item) => invoiceOf(item) ?? []);
  // A kind that is not in the known list falls back to this one and does not fail the page.
  const kind = oneOf(data.kind, INVOICE_KINDS) ?? 'shore';
  const [cursor, next_number] = [textOrNull(data.cursor), textOrNull(data.next_number)];
  return { list: { items, cursor, menu: texts(data.menu), kind, next_number } };
}

/**
 * Without clients or taxes the form counts as unreadable. A single client lacking a numeric id or
 * a name is only left out, while the fields of a tax are not checked.
 */
function formIn(data: JsonRecord): { form: ServedForm } | null {
  if (!Array.isArray(data.clients) || !Array.isArray(data.taxes)) return null;
  const form = {
    clients: records(data.clients).filter(({ id, name }) => typeof id === 'number' && typeof name === 'string'),
    taxes: records(data.taxes),
    currencies: records(data.currencies).filter(({ code }) => typeof code === 'string'),
    next_number: textOrNull(data.next_number),
  };
  return { form: form as unknown as ServedForm };
}

function ordersIn(data: JsonRecord): { orders: InvoiceOrder[] } | null {
  // The list may come under either name, and `items` wins when both are arrays. An empty array
  // counts as found, so a company without orders gets an empty list and no failure.
  const orders = [data.items, data.orders].find(Array.isArray);
  return orders ? { orders: orders.filter(isRecord) as unknown as InvoiceOrder[] } : null;
}

function invoiceIn(data: JsonRecord): { invoice: SalesInvoice; existing: boolean } | null {
  const invoice = invoiceOf(data.invoice);
  // Null passes through to `call`, which reports an unreadable answer. A missing `existing` reads
  // as false, and the callers that look at it then write a journal note as for a new act.
  return invoice && { invoice, existing: data.existing === true };
}

function pathOf(id: number, step?: string): string {
  // Invoice 7 with the step "send" gives "invoices/7/send", and without a step "invoices/7".
  return `invoices/${encodeURIComponent(id)}${step ? `/${step}` : ''}`;
}

export function list(uid: string, { state, cursor }: { state?: string; cursor?: string } = {}) {
  // An empty state or cursor is left out like a missing one, and without either the path has no
  // question mark.
  const query = new URLSearchParams({ ...(state && { state }), ...(cursor && { cursor }) });
  return call('GET', uid, query.size > 0 ? `invoices?${query}` : 'invoices', pageIn);
}

export function form(uid: string) {
  return call('GET', uid, 'invoices/form', formIn);
}

export function show(uid: string, id: number) {
  return call('GET', uid, pathOf(id), invoiceIn);
}

export function orders(uid: string) {
  return call('GET', uid, 'invoices/orders?all=1', ordersIn);
}

export function create(uid: string, body: object) {
  return call('POST', uid, 'invoices', invoiceIn, body);
}

export function send(uid: string, id: number, notify: boolean) {
  const read = (data: JsonRecord) => {
    const sent = invoiceIn(data);
    return sent && { ...sent, request_error: typeof data.request_error === 'number' ? data.request_error : null };
  };
  return call('POST', uid, pathOf(id, 'send'), read, { notify });
}

export function payment(uid: string, id: number, body: object) {
  return call('POST', uid, pathOf(id, 'payments'), invoiceIn, body);
}

export function cancel(uid: string, id: number, body: object) {
  return call('POST', uid, pathOf(id, 'cancel'), invoiceIn, body);
}

/**
 * Does not go through `call`, as a good answer here is bytes and not a record.
 */
export async function pdf(
  uid: string,
  { id, number, total_minor }: SalesInvoice,
): Promise<{ ok: true; bytes: Buffer } | { ok: false; error: string }> {
  const amount = plainHundredths(total_minor);
  const url = companyUrl(uid, `${pathOf(id, 'pdf')}?reference=${encodeURIComponent(number)}&amount=${amount}`);
  try {
    const { status, bytes, code } = await personDownload(url, uid);
    // The first four bytes are compared as well, so a page or an error that came with status 200
    // is not handed on as a PDF.
    if (status === 200 && bytes?.subarray(0, 4).toString('latin1') === '%PDF') return { ok: true, bytes };
    const error = status === 0 ? NO_CONNECTION : `${SERVICE_NAME} did not give the PDF (${code ?? status})`;
    return { ok: false, error };
  } catch (error) {
    // A download that throws becomes a result like the others, so the caller needs no catch.
    return { ok: false, error: errorText(error, LONGEST_CAUSE) };
  }
}
