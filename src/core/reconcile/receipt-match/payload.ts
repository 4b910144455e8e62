/** A receipt as the crew's phone app, Mossbinder, sends it. Its older name, Varnholt, lives on in the wire format. */

import type { ParsedDocument } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { isSha } from '#core/base/hash';
import { lastFourDigits } from '#core/ledger/wallet-identity';
import { databaseNow } from '#core/store/db';
import {
  isPresent,
  type JsonRecord,
  lowerOrNull,
  oneOf,
  parseJson,
  record,
  recordOrNull,
  text,
  trimmedOrNull,
} from '#shared/values';

/**
 * This exact text is how a payload is recognised: normalizeReceiptPayload and
 * isVarnholtReceiptEvent compare against it, and receiptEventFromEntry writes it into entries that
 * carry no kind. Another spelling here would turn away payloads that were stored with this one.
 */
export const VARNHOLT_PAYLOAD_KIND = 'varnholt.receipt';

/** Sets the events made from log entries apart from the feed's own, in the same table. */
export const LOG_FEED_BASE = 1_000_000_000_000;

/**
 * A payload without a type counts as a receipt, and one with a type not listed here becomes
 * 'other'. The link step takes receipt, invoice and proforma; 'credit_note' and 'other' go to a
 * person.
 */
const DOC_TYPES = ['receipt', 'invoice', 'credit_note', 'proforma', 'other'] as const;

/**
 * The normalised form: text that is missing or malformed has become null, so matching code tests
 * for null alone. The file is the exception, since a payload without a URL and a valid hash gives
 * an error instead.
 */
export interface PhoneReceipt {
  externalRef: string;
  receiptId: string | null;
  documentType: (typeof DOC_TYPES)[number];
  total: number | null;
  currency: string | null;
  issueDate: string | null;
  supplierName: string | null;
  invoiceNumber: string | null;
  supplierVatId: string | null;
  vatAmount: number | null;
  subtotal: number | null;
  paid: { amount: number | null; currency: string | null; method: string | null; cardLast4: string | null };
  /** The transaction that the crew member named. */
  transferHint: string | null;
  file: { url: string; sha256: string; mime: string | null; bytes: number | null; name: string | null };
  capturedAt: string | null;
}

/** What the receipt queue reads of a network event. */
export interface ReceiptEvent {
  seq: number;
  kind: string;
  actor_label?: string | null;
  transfer_id?: string | null;
  entity_id?: string | null;
  payload?: unknown;
}

/** Commas are thousands separators. */
export function receiptNumber(value: unknown): number | null {
  // This comes before Number, which reads empty text as 0 and would turn a missing amount into a
  // real sum of zero. "1,234.50" gives 1234.5, and "12 EUR" gives null.
  if (text(value) === '') return null;
  const parsed = Number(text(value).replaceAll(',', ''));
  return Number.isFinite(parsed) ? parsed : null;
}

function ccy(value: unknown): string | null {
  // Tests the shape alone, so " eur " gives EUR and a currency sign gives null, but three letters
  // that name no currency pass.
  return /^[A-Z]{3}$/.exec(text(value).trim().toUpperCase())?.[0] ?? null;
}

export function isoDate(value: unknown): string | null {
  // Keeps the first ten characters of a timestamp without shifting its time zone:
  // "2026-06-10T23:30:00Z" stays 2026-06-10.
  return /^\d{4}-\d{2}-\d{2}/.exec(text(value).trim())?.[0] ?? null;
}

export function last4(value: unknown): string | null {
  // With `||` an empty result becomes null as well. txnCardLast4 depends on that, since its `??`
  // looks at the account's label only after null.
  return lastFourDigits(value) || null;
}

/** `fallback` is the event that carried the payload. */
export function normalizeReceiptPayload(
  payload: unknown,
  fallback: { seq?: number | null; transferId?: string | null } = {},
): PhoneReceipt | { error: string } {
  const given = record(payload);
  if (given.kind !== VARNHOLT_PAYLOAD_KIND) return { error: 'not a Mossbinder receipt' };
  const file = record(given.file);
  const url = trimmedOrNull(file.url);
  if (!url) return { error: 'the event carries no file URL' };
  const sha256 = lowerOrNull(file.sha256) ?? '';
  if (!isSha(sha256)) return { error: 'the event carries no valid sha256 for the file' };

  const receiptId = lowerOrNull(given.receipt_id);
  // With a receipt id, the reference equals the one that receiptEventFromEntry builds, so a
  // receipt gets one reference by either way. Without an id it hangs on the event's number, as in
  // varnholt-event:57.
  const ownRef = receiptId ? `varnholt:${receiptId}` : `varnholt-event:${fallback.seq ?? 0}`;
  const paid = record(given.paid);
  // What the payload itself says comes first: its external_ref before the one built above, and its
  // transfer_hint before the transfer that the event names.
  return {
    externalRef: trimmedOrNull(given.external_ref) ?? ownRef,
    receiptId,
    documentType: oneOf(lowerOrNull(given.document_type) ?? 'receipt', DOC_TYPES) ?? 'other',
    total: receiptNumber(given.total),
    currency: ccy(given.currency),
    issueDate: isoDate(given.issue_date),
    supplierName: trimmedOrNull(given.supplier_name),
    invoiceNumber: trimmedOrNull(given.invoice_number),
    supplierVatId: trimmedOrNull(given.supplier_vat_id),
    vatAmount: receiptNumber(given.vat_amount),
    subtotal: receiptNumber(given.subtotal),
    paid: {
      amount: receiptNumber(paid.amount),
      currency: ccy(paid.currency),
      method: trimmedOrNull(paid.method),
      cardLast4: last4(paid.card_last4),
    },
    transferHint: trimmedOrNull(given.transfer_hint) ?? trimmedOrNull(fallback.transferId),
    file: {
      url,
      sha256,
      mime: lowerOrNull(file.mime),
      bytes: receiptNumber(file.bytes),
      name: trimmedOrNull(file.name),
    },
    capturedAt: trimmedOrNull(given.captured_at),
  };
}

/** The phone's own fields count as the document's reading. */
function receiptToParsed(receipt: PhoneReceipt, payload: unknown): ParsedDocument & { varnholt: unknown } {
  const { invoiceNumber, issueDate, currency, subtotal, vatAmount, total, documentType } = receipt;
  // The blank reading is spread first, so that fields the phone does not send keep their blank
  // values and the receipt's own replace the rest. The payload is kept whole under `varnholt`.
  return {
    ...emptyParsed(),
    vendor: { ...emptyParty(), name: receipt.supplierName, vatId: receipt.supplierVatId },
    invoiceNumber,
    issueDate,
    currency,
    subtotal,
    vatAmount,
    total,
    documentType,
    confidence: 1,
    varnholt: payload,
  };
}

/** The same reading in a document's row. */
export function readingOfReceipt(receipt: PhoneReceipt, payload: unknown) {
  return {
    parsed_json: JSON.stringify(receiptToParsed(receipt, payload)),
    vendor_name: receipt.supplierName,
    invoice_number: receipt.invoiceNumber,
    issue_date: receipt.issueDate,
    total: receipt.total,
    currency: receipt.currency,
    document_type: receipt.documentType,
    supplier_vat_id: receipt.supplierVatId,
    vat_amount: receipt.vatAmount,
    subtotal: receipt.subtotal,
    confidence: 1,
    vision_parsed_at: databaseNow(),
  };
}

export function isVarnholtReceiptEvent(event: { kind?: unknown; payload?: unknown } | null | undefined): boolean {
  // Both kinds count: other documents also arrive as 'document.added', so the payload has to
  // identify itself too.
  return event?.kind === 'document.added' && record(event.payload).kind === VARNHOLT_PAYLOAD_KIND;
}

export function logFeedSeq(seq: unknown): number {
  // 57 becomes 1000000000057. The sign and any fraction are dropped, and a missing or unreadable
  // number counts as 0, so the result is never below the base.
  return LOG_FEED_BASE + Math.trunc(Math.abs(Number(seq) || 0));
}

/** Null for an entry that is no phone receipt. */
export function receiptEventFromEntry(entry: {
  type: string;
  op: string;
  object: string;
  seq?: number | null;
  body?: string | null;
}): (Required<ReceiptEvent> & { payload: JsonRecord }) | null {
  if (entry.type !== 'rec.expense' || entry.op === 'delete') return null;
  const body = recordOrNull(parseJson(entry.body));
  // A body without a kind is accepted, as the kind is filled in below; one that names another kind
  // is refused.
  if (!body || (isPresent(body.kind) && body.kind !== VARNHOLT_PAYLOAD_KIND)) return null;
  const receiptId = /^qz:rec:([0-9a-f-]{8,64})$/.exec(entry.object)?.[1];
  // The body may leave its id out, but one that it gives must equal the id in the object's name.
  if (!receiptId || (lowerOrNull(body.receipt_id) ?? receiptId) !== receiptId) return null;
  // The body is spread first, so that the checked kind and id replace whatever it said.
  return {
    seq: logFeedSeq(entry.seq),
    kind: 'document.added',
    actor_label: trimmedOrNull(body.actor_label) ?? trimmedOrNull(record(body.actor).label) ?? 'Mossbinder',
    transfer_id: trimmedOrNull(body.transfer_hint),
    entity_id: receiptId,
    payload: {
      ...body,
      kind: VARNHOLT_PAYLOAD_KIND,
      receipt_id: receiptId,
      external_ref: trimmedOrNull(body.external_ref) ?? `varnholt:${receiptId}`,
    },
  };
}

/** The sender in words. */
export function varnholtActor(label: string | null | undefined): string {
  const name = trimmedOrNull(label);
  if (!name) return 'Mossbinder';
  // "Varnholt tablet" becomes "Mossbinder tablet", and "Deck phone" becomes "Mossbinder · Deck
  // phone". The word boundary keeps a name such as "Varnholts" from counting as the app's.
  return /^(varnholt|mossbinder)\b/i.test(name) ? name.replace(/^varnholt/i, 'Mossbinder') : `Mossbinder · ${name}`;
}
