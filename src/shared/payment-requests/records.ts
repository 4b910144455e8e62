/** Payment requests and the company's QR pay code, read from the service's answers. Amounts are texts of minor units. */
import { SITE } from '#shared/addresses';
import { blockOf, countOf, flagOf, minorOf, numberOf, revisionOf, textOf } from '#shared/bills/wire';
import { docQzid } from '#shared/doc-qzid';
import { isPresent, isUuid, type JsonRecord, list, oneOf, record, records } from '#shared/values';
import { type Assurance, assuranceWords } from './words';

export const PAYREQ_STATES = ['open', 'claimed', 'paid', 'settled', 'expired', 'cancelled', 'declined'] as const;
export type PayreqState = (typeof PAYREQ_STATES)[number];

const PAYREQ_KINDS = ['request', 'company', 'pos'] as const;
export type PayreqKind = (typeof PAYREQ_KINDS)[number];

/** Up to this amount the company pays a verified request with one press. */
export type QrLimit = { amountMinor: string; currency: string };
export const DEFAULT_QR_LIMIT: QrLimit = { amountMinor: '100000', currency: 'EUR' };

export type Payreq = NonNullable<ReturnType<typeof payreqOf>>;
export type CompanyQr = NonNullable<ReturnType<typeof companyQrOf>>;
export type PayreqCounts = { open: number; claimed: number; paid: number; settled: number };
export type PayreqsPage = { payreqs: Payreq[]; cursor: string | null; counts: PayreqCounts; qrLimit: QrLimit };

/** A request's token, or a company's short code. */
const PAY_PATH = /^p\/([\w-]{43}|c\/[a-z2-7]{10})$/;

export function isPayLink(link: unknown): link is string {
  return typeof link === 'string' && link.startsWith(SITE) && PAY_PATH.test(link.slice(SITE.length));
}

export function isCurrencyCode(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Z]{3}$/.test(value);
}

function accountOf({ holder, iban, bic, bank_name }: JsonRecord) {
  return { holder: textOf(holder), iban: textOf(iban), bic: textOf(bic), bankName: textOf(bank_name) };
}

function assuranceOf(raw: JsonRecord, name: string): { assurance: Assurance; assuranceWords: string } {
  const assurance = oneOf(raw.assurance, ['strong', 'published']) ?? 'none';
  return { assurance, assuranceWords: textOf(raw.assurance_words) ?? assuranceWords(assurance, name) };
}

function companyOf({ company_uid, name }: JsonRecord) {
  const uid = textOf(company_uid);
  return uid ? { companyUid: uid.toLowerCase(), name: textOf(name) ?? 'A Tolvik company' } : null;
}

function docOf(raw: JsonRecord) {
  const sha256 = textOf(raw.sha256)?.toLowerCase() ?? '';
  if (!/^[0-9a-f]{64}$/.test(sha256)) return null;
  return { doc: textOf(raw.doc) ?? docQzid(sha256), sha256, name: textOf(raw.name), mime: textOf(raw.mime) };
}

/** What has become of the request so far. */
function progressOf(raw: JsonRecord) {
  return {
    payer: companyOf(record(raw.payer)),
    claimedAt: textOf(raw.claimed_at),
    paid: blockOf(raw.paid, (paid) => ({
      at: textOf(paid.at),
      bank: textOf(paid.bank),
      endToEndId: textOf(paid.end_to_end_id),
      method: textOf(paid.method),
      confirmationDoc: textOf(paid.confirmation_doc),
    })),
    /** The money was matched to a transaction of the company's bank. */
    settled: blockOf(raw.settled, ({ at, txn }) => ({ at: textOf(at), txn: textOf(txn) })),
    declined: blockOf(raw.declined, ({ category }) => ({ category: textOf(category) ?? 'other' })),
    clientApprovedAt: textOf(raw.client_approved_at),
  };
}

/** What the money is asked for: an invoice, a cash call or an order. */
function occasionOf(raw: JsonRecord) {
  const invoiceId = numberOf(raw.invoice_id);
  const order = textOf(record(raw.order).order);
  return {
    invoiceId: invoiceId > 0 ? invoiceId : null,
    purpose: oneOf(raw.purpose, ['funding']),
    cashcall: textOf(raw.cashcall),
    order: order ? { order, number: textOf(record(raw.order).number) } : null,
    forLabel: textOf(raw.for_label),
  };
}

/** Null for an entry without a request id. */
export function payreqOf(entry: unknown) {
  const raw = record(entry);
  if (!isUuid(raw.request)) return null;
  const request = raw.request.toLowerCase();
  const payee = { name: textOf(record(raw.payee).name), ...accountOf(record(raw.payee)) };
  const creator = record(raw.created_by);
  return {
    request,
    object: textOf(raw.object) ?? `qz:rec:${request}`,
    kind: oneOf(raw.kind, PAYREQ_KINDS) ?? 'request',
    state: oneOf(raw.state, PAYREQ_STATES) ?? 'open',
    rev: revisionOf(raw.rev),
    qzRef: textOf(raw.qz_ref) ?? '',
    reference: textOf(raw.reference) ?? textOf(raw.qz_ref) ?? '',
    ownReference: textOf(raw.own_reference),
    amount: minorOf(raw.amount),
    currency: textOf(raw.currency),
    due: textOf(raw.due),
    expiresAt: textOf(raw.expires_at),
    payee,
    ...assuranceOf(raw, payee.name ?? 'the company'),
    url: isPayLink(raw.url) ? raw.url : null,
    /** The content of a SEPA QR code, which any European banking app can scan. */
    epc: textOf(raw.epc),
    docs: records(raw.docs).map(docOf).filter(isPresent),
    /** The company into whose To Pay it was sent. */
    to: companyOf(record(raw.to)),
    ...progressOf(raw),
    ...occasionOf(raw),
    createdBy: { label: textOf(creator.label) ?? 'Tolvik', isMe: flagOf(creator.is_me) },
    createdAt: textOf(raw.created_at),
    updatedAt: textOf(raw.updated_at),
  };
}

export function qrLimitOf(limit: unknown): QrLimit {
  const { amount_minor, currency } = record(limit);
  const amountMinor = minorOf(amount_minor);
  return amountMinor !== null && isCurrencyCode(currency) ? { amountMinor, currency } : { ...DEFAULT_QR_LIMIT };
}

/** The company's standing code, which carries no amount. Null without its short code or its pay link. */
export function companyQrOf(data: unknown) {
  const raw = record(data);
  const short = textOf(raw.short);
  if (!short || !isPayLink(raw.url)) return null;
  const name = textOf(raw.name) ?? 'The company';
  return {
    short,
    url: raw.url,
    companyUid: textOf(raw.company_uid)?.toLowerCase() ?? '',
    name,
    payee: accountOf(record(raw.payee)),
    ...assuranceOf(raw, name),
    payable: flagOf(raw.payable),
    epc: textOf(raw.epc),
    rotatedAt: textOf(raw.rotated_at),
    qrLimit: qrLimitOf(raw.qr_limit),
  };
}

export function payreqCountsOf(counts: unknown): PayreqCounts {
  const { open, claimed, paid, settled } = record(counts);
  return { open: countOf(open), claimed: countOf(claimed), paid: countOf(paid), settled: countOf(settled) };
}

export function payreqsPageOf(data: unknown): PayreqsPage {
  const raw = record(data);
  return {
    payreqs: list(raw.payreqs).map(payreqOf).filter(isPresent),
    cursor: textOf(raw.cursor),
    counts: payreqCountsOf(raw.counts),
    qrLimit: qrLimitOf(raw.qr_limit),
  };
}
