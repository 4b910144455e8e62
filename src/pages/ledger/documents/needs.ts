/** What a document still needs from a person, and how it is named and counted in a list. */
import type { ListedDocument } from '#core/documents/lists';
import { isDay, localDay } from '#shared/days';
import { NEVER_PAID, type RecordKind, type RecordTraits, recordKindOf } from '#shared/document-kinds';
import { joinPresent } from '#shared/text';
import { isOneOf, records, text } from '#shared/values';
import { nearDayText } from '#shared/written-days';

export type DocumentFacts = RecordTraits &
  Pick<
    ListedDocument,
    | 'total'
    | 'issueDate'
    | 'invoiceNumber'
    | 'aiDiscrepancies'
    | 'fiscalVerdict'
    | 'fiscalChecks'
    | 'linkedTransferId'
    | 'retired'
    | 'paidInCash'
    | 'withoutPayment'
  >;

export interface DocumentNeed {
  kind: 'amount' | 'reading' | 'vat' | 'payment';
  /** The call to action on the row. */
  chip: string;
  /** In lower case: it follows the document's reference. */
  reason: string;
}

export type NeedRule = (doc: DocumentFacts) => DocumentNeed | null;

/**
 * A field that is not listed here is called "reading" in the reason.
 */
const FIELD: Record<string, string> = {
  supplier: 'supplier’s name',
  total: 'total',
  date: 'date',
  currency: 'currency',
  invoiceNumber: 'invoice number',
};

const TYPE: Record<string, string> = {
  invoice: 'Invoice',
  proforma: 'Pro-forma',
  receipt: 'Receipt',
  credit_note: 'Credit note',
  delivery_note: 'Delivery note',
  contract: 'Contract',
  statement: 'Statement',
  payslip: 'Payslip',
  photo: 'Photo',
  other: 'Document',
  unknown: 'Document',
};

/**
 * Bank records have no entry, because `recordNeed` answers null for them before it looks here.
 */
const PAYMENT_NEED: Record<Exclude<RecordKind, 'bank'>, DocumentNeed> = {
  purchase: { kind: 'payment', chip: 'Find its payment', reason: 'not matched to a payment yet' },
  sales: { kind: 'payment', chip: 'Find the money in', reason: 'not matched to a payment in yet' },
  payslip: { kind: 'payment', chip: 'Find its payment', reason: 'not matched to the wage payment yet' },
};

/**
 * In characters: a detail of 60 is shown as it stands, one of 61 gives way to the general words.
 */
const LONGEST_VAT_DETAIL = 60;

const WITHOUT_PAYMENT = {
  dismissed: 'belongs to no payment',
  provider: 'paid by the payroll company',
  scan: 'a scan of what payroll has issued',
};

/** Why no payment is looked for; null where one is. */
export function keptAlone({ withoutPayment, documentType }: DocumentFacts): string | null {
  // A stated reason goes before the document's type, so a contract that was dismissed "belongs to
  // no payment" rather than being "kept for the records".
  if (withoutPayment) return WITHOUT_PAYMENT[withoutPayment];
  return isOneOf(documentType, NEVER_PAID) ? 'kept for the records' : null;
}

/** Whether a payment is still to be found for it. */
export function lacksPayment(doc: DocumentFacts): boolean {
  // Any one of these settles the matter. Unlike `docNeed`, this ignores a missing amount or a
  // doubtful reading, so a document can lack a payment while its row asks for something else
  // first.
  const isSettled = doc.retired || doc.linkedTransferId || doc.paidInCash || keptAlone(doc) !== null;
  return !isSettled && recordKindOf(doc) !== 'bank';
}

/** Of what an export says of a document. Its file has come, and nobody has compared the two. */
export function awaitsDoubleCheck(doc: Pick<ListedDocument, 'source' | 'downloadStatus' | 'aiCheckStatus'>): boolean {
  return doc.source === 'dext_csv' && doc.downloadStatus === 'ok' && !doc.aiCheckStatus;
}

function vatDoubt({ fiscalChecks }: DocumentFacts): string {
  // `ok` must be exactly false: a check that carries no result does not count as failed. The first
  // failed check of this severity supplies the words.
  const failed = records(fiscalChecks).find(({ ok, severity }) => ok === false && severity === 'review');
  if (failed?.code === 'not-read') return 'not read from its file yet';
  const detail = text(failed?.detail);
  return detail && detail.length <= LONGEST_VAT_DETAIL ? detail : 'its VAT needs a look';
}

/**
 * Answers one need at a time, the first that applies: amount, reading, VAT, payment. A document
 * with no total and a VAT verdict of "review" asks for the amount first, and for the VAT once the
 * total is there. A retired one asks for nothing.
 */
export function docNeed(doc: DocumentFacts): DocumentNeed | null {
  if (doc.retired) return null;
  const isAlone = keptAlone(doc) !== null;
  // What the reader calls "other" may be a bill all the same.
  if (doc.total === null && (!isAlone || (doc.documentType === 'other' && !doc.withoutPayment))) {
    const reason = doc.issueDate ? 'the amount could not be read' : 'the date and amount could not be read';
    return { kind: 'amount', chip: 'Add the amount', reason };
  }
  // Anything but "low" counts, a discrepancy without a severity included.
  const discrepancy = records(doc.aiDiscrepancies).find(({ severity }) => severity !== 'low');
  if (discrepancy) {
    const reason = `the ${FIELD[text(discrepancy.field)] ?? 'reading'} on the document differs from the import`;
    return { kind: 'reading', chip: 'Check the reading', reason };
  }
  if (doc.fiscalVerdict === 'review') {
    return { kind: 'vat', chip: 'Check the VAT', reason: `${vatDoubt(doc)} — check before the VAT run` };
  }
  // The purchase wording stands for every kind at this point; `recordNeed` exchanges it for the
  // words of the actual kind.
  return doc.linkedTransferId || doc.paidInCash || isAlone ? null : PAYMENT_NEED.purchase;
}

/**
 * Fits `docNeed` to the kind of record. A payslip's verdict is blanked in a copy, so it is not
 * asked about VAT and the document itself stays unchanged. Only a payment need is reworded; the
 * others read the same for each kind.
 */
export function recordNeed(doc: DocumentFacts, kind = recordKindOf(doc)): DocumentNeed | null {
  if (kind === 'bank') return null;
  const need = docNeed(kind === 'payslip' ? { ...doc, fiscalVerdict: null } : doc);
  return need?.kind === 'payment' ? PAYMENT_NEED[kind] : need;
}

/**
 * An invoice numbered A-12 becomes "Invoice A-12", and without its number "Invoice". An unknown
 * type gives "No. A-12", or "Document" when there is no number either. Among bank records a
 * statement keeps its own name and other types become "Bank document".
 */
export function docRef({ documentType, invoiceNumber }: DocumentFacts, kind?: RecordKind): string {
  const isBankDocument = kind === 'bank' && documentType !== 'statement';
  const word = isBankDocument ? 'Bank document' : TYPE[documentType ?? ''];
  const number = invoiceNumber?.trim();
  if (!number) return word ?? 'Document';
  return word && (isBankDocument || documentType !== 'unknown') ? `${word} ${number}` : `No. ${number}`;
}

/** "7 Mar", with the year when it is not this one. */
export function docDay(isoDate: string | null, today = localDay()): string {
  // Ten characters keep the day of a longer timestamp: "2025-03-07T10:00" becomes "2025-03-07". A
  // null or malformed date shows as a dash.
  const day = isoDate?.slice(0, 10);
  return isDay(day) ? nearDayText(day, today) : '—';
}

/** A file of which nothing could be read is kept, but not read. */
function isRead({ total, issueDate, invoiceNumber }: DocumentFacts): boolean {
  return total !== null || !!issueDate || !!invoiceNumber;
}

/**
 * The counts overlap: a matched document with a doubtful VAT is in `read`, `matched` and `needYou`
 * at once, so they need not add up to `all`. Pass the same rule that the rows use, or the line and
 * the rows will disagree.
 */
export function docCounts(documents: readonly DocumentFacts[], need: NeedRule = docNeed) {
  const all = documents.length;
  const read = documents.filter(isRead).length;
  const matched = documents.filter((doc) => doc.linkedTransferId).length;
  const needYou = documents.filter((doc) => need(doc)).length;
  const calling = needYou > 0 && `${needYou} ${needYou === 1 ? 'needs you' : 'need you'}`;
  const line =
    all === 0 ? 'Nothing here yet' : joinPresent([`${read} read`, `${matched} matched to a payment`, calling]);
  return { all, matched, needYou, line };
}

/**
 * Each kind has a list even when it is empty, and documents keep their given order within it.
 */
export function groupRecords<Doc extends RecordTraits>(documents: readonly Doc[]): Record<RecordKind, Doc[]> {
  const groups: Record<RecordKind, Doc[]> = { purchase: [], sales: [], payslip: [], bank: [] };
  for (const doc of documents) groups[recordKindOf(doc)].push(doc);
  return groups;
}
