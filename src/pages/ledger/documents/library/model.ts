/** Which documents the library lists, and the words of its rows and its runs. */

import type { DextImportStatus } from '#core/import/downloads';
import type { StrictResult } from '#core/reconcile/strict';
import { docSourceLabel } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { moneyDirectionOf, type RecordKind, recordKindOf } from '#shared/document-kinds';
import { READING_NOT_SET_UP } from '#shared/errors';
import { joinPresent, plural } from '#shared/text';
import { type DocumentFacts, type DocumentNeed, docNeed, docRef, keptAlone, type NeedRule, recordNeed } from '../needs';

export type LibraryFilter = 'all' | 'needs' | 'matched';

export const KIND_LABELS: Record<RecordKind, string> = {
  purchase: 'Receipts & invoices',
  sales: 'Sales invoices',
  payslip: 'Payslips',
  bank: 'Bank documents',
};

/**
 * The order counts twice: the tabs of the library stand in it, and `kindToShow` takes the first
 * kind in it that has documents.
 */
export const KINDS: readonly RecordKind[] = ['purchase', 'sales', 'payslip', 'bank'];

/**
 * Asked only by `recordRowWords`, and only for a source that `docSourceLabel` gives no label. A
 * source that is missing here as well reads "Added by hand".
 */
const SOURCE_WORDS: Record<string, string> = {
  lanternwick_upload: 'From the owner',
  external: 'From a phone',
  inbox: 'Inbox folder',
  pay: 'With a payment',
  payment: 'With a payment',
  dext_csv: 'Imported',
  hubdoc_csv: 'Imported',
  autoentry_csv: 'Imported',
  xero_csv: 'Imported',
  quickbooks_csv: 'Imported',
  csv: 'Imported',
  bank_attachment: 'From the bank',
  tolvik_pair: SERVICE_NAME,
  network: SERVICE_NAME,
  network_invoice: 'Invoicing',
  bill: 'To Pay',
  payslip: 'Payroll',
};

const DIRECTION_WORDS = { in: 'Money in', out: 'Money out' };
const PROFORMA_REASON = 'a pro-forma — not valid for VAT';
const MATCHED_REASON = 'matched to a payment';

/** The chosen kind while it has documents, else the first that has. */
export function kindToShow(groups: Record<RecordKind, readonly unknown[]>, chosen?: RecordKind): RecordKind {
  if (chosen && groups[chosen].length > 0) return chosen;
  // With every group empty the answer is still `purchase`, whose tab `libraryPage` shows even
  // without documents, so the chosen tab exists.
  return KINDS.find((kind) => groups[kind].length > 0) ?? 'purchase';
}

export function filtered<Doc extends DocumentFacts>(pool: Doc[], filter: LibraryFilter, need: NeedRule): Doc[] {
  // Hands back the pool itself and not a copy, so a caller must not sort or change the result in
  // place.
  if (filter === 'all') return pool;
  // The two filters ask different things, the need rule and the link to a payment, and nothing
  // here keeps one document from passing both.
  return pool.filter((doc) => (filter === 'needs' ? need(doc) : doc.linkedTransferId));
}

/** Null once every file of the Dext export is here, or was given up. */
export function dextImportWords({ running, total, downloaded, failed }: DextImportStatus): string | null {
  // A file that failed counts as dealt with: of 10 files, 7 here and 3 failed make 10, and the
  // line goes once the import has stopped. With 6 here and 3 failed it stays, even though nothing
  // runs any more.
  if (total === 0 || (!running && downloaded + failed >= total)) return null;
  return joinPresent([`${downloaded} of ${total} from Dext here`, failed > 0 && `${failed} could not be fetched`]);
}

interface EmptyList {
  /**
   * Speaks of the whole library, not of the kind or filter that is shown.
   */
  hasDocuments: boolean;
  viewOnly: boolean;
  /** The kind shown, when it has no documents. */
  emptyKind: RecordKind | null;
  filter: LibraryFilter;
}

export function emptyWords({ hasDocuments, viewOnly, emptyKind, filter }: EmptyList): string {
  if (!hasDocuments) {
    return viewOnly
      ? 'No documents shared yet.'
      : 'No documents yet — drop a PDF or a photo anywhere on this page, or choose Add documents.';
  }
  // Comes before the filter, since a kind without documents is empty under each filter. `all`
  // therefore never reaches the sentences below: when it shows nothing, the pool is empty, and one
  // of the two cases above has answered.
  if (emptyKind) return `No ${KIND_LABELS[emptyKind].toLowerCase()} here.`;
  return filter === 'needs'
    ? 'Nothing needs you — every document is read and matched.'
    : 'None matched to a payment yet.';
}

export interface RowWords {
  line: string;
  chip: { text: string; tone: Tone };
  title: string;
  /** Where it came from; only among the records. */
  source?: string;
}

function isFromBank({ source }: DocumentFacts): boolean {
  return source === 'bank_attachment';
}

/**
 * The first case that fits wins, and a need comes before all others. Only a need gives the tone
 * `warn`, which `handedIn` relies on. "Matched" is what remains at the end, without another look
 * at the link, so it rests on the need rule having caught the rest.
 */
function rowChip(doc: DocumentFacts, need: DocumentNeed | null, kind?: RecordKind): RowWords['chip'] {
  if (need) return { text: need.chip, tone: 'warn' };
  if (doc.documentType === 'proforma') return { text: 'Pro-forma', tone: 'neutral' };
  if (kind === 'bank') {
    const unlinked = isFromBank(doc) ? 'Bank document' : 'Statement';
    return { text: doc.linkedTransferId ? 'On its payment' : unlinked, tone: 'neutral' };
  }
  if (!doc.linkedTransferId && keptAlone(doc)) return { text: 'On file', tone: 'neutral' };
  return { text: 'Matched', tone: 'ok' };
}

function rowReason(doc: DocumentFacts, need: DocumentNeed | null, otherwise: string): string {
  if (doc.retired) return 'replaced by its final invoice';
  if (need) return need.reason;
  if (doc.paidInCash) return 'paid in cash';
  // A document with a payment is not asked why it stands alone, so its link decides over any such
  // reason.
  const alone = doc.linkedTransferId ? null : keptAlone(doc);
  if (alone) return alone;
  return doc.documentType === 'proforma' ? PROFORMA_REASON : otherwise;
}

export function plainRowWords(doc: DocumentFacts): RowWords {
  const need = docNeed(doc);
  const source = docSourceLabel(doc.source);
  return {
    line: joinPresent([docRef(doc), rowReason(doc, need, source ? `from ${source}` : MATCHED_REASON)]),
    chip: rowChip(doc, need),
    title: 'Open the document and its payment',
  };
}

/** To whoever only hands papers in: what one still needs is done by those who keep the books. */
export function handedIn(words: RowWords): RowWords {
  // The tone stands for an open need here. The words come back as a copy with only the chip
  // changed.
  return words.chip.tone === 'warn' ? { ...words, chip: { text: 'Handed in', tone: 'neutral' } } : words;
}

export function recordRowWords(doc: DocumentFacts): RowWords {
  const kind = recordKindOf(doc);
  // The kind is worked out once and handed to the need, the reference and the chip, so that one
  // row cannot speak of two kinds.
  const need = recordNeed(doc, kind);
  const direction = moneyDirectionOf(doc);
  const keptWhere = isFromBank(doc) ? 'kept by the bank with its payment' : 'kept for the records';
  const reason = rowReason(doc, need, kind === 'bank' ? keptWhere : MATCHED_REASON);
  return {
    line: joinPresent([docRef(doc, kind), direction && DIRECTION_WORDS[direction], reason]),
    chip: rowChip(doc, need, kind),
    title: kind === 'bank' ? 'Open the document' : 'Open the document and its payment',
    source: docSourceLabel(doc.source) ?? SOURCE_WORDS[doc.source ?? ''] ?? 'Added by hand',
  };
}

export function matchQuestion(pending: number): string {
  return `Match ${plural(pending, 'document')} to ${pending === 1 ? 'its payment' : 'their payments'}? Each one with a payment of exactly its amount is read to confirm the name — only sure matches are made; the rest stay for you.`;
}

/** Repeats the matching run until no document remains or a run gets no further, and says how it went. */
export async function matchAll(run: () => Promise<StrictResult>): Promise<{ ok: boolean; words: string }> {
  // Added up over all the runs, while `remaining` is read from the last answer alone, since it
  // already tells what is still open.
  const sum = { downloaded: 0, matched: 0, left: 0, signedOut: false };
  for (;;) {
    const answer = await run();
    if (!answer.ok) {
      // An empty error also falls back to the general sentence. A run that throws is not caught
      // here and reaches the caller.
      return {
        ok: false,
        words: answer.error === 'no-api-key' ? READING_NOT_SET_UP : answer.error || 'Matching stopped',
      };
    }
    sum.downloaded += answer.attachmentsDownloaded;
    sum.matched += answer.linked + answer.bankReceipts;
    sum.left += answer.unlinked;
    // Once one run finds the bank session dead, this stays true, whatever later runs say. The
    // advice to sign in then replaces the one to run it again.
    sum.signedOut ||= answer.bankSessionDead;
    // `checked` keeps this from going round forever. If the first run links 3, brings 1 bank
    // receipt, checks 10 and leaves 5, another follows. If that one links 2 but checks 0 and still
    // leaves 5, it ends with "6 matched" and "5 could not be checked now".
    if (answer.remaining > 0 && answer.checked > 0) continue;
    const words = joinPresent([
      sum.downloaded > 0 && `${sum.downloaded} from the bank`,
      `${sum.matched} matched`,
      // What had no payment before stays for the person too, so a nought would be untrue.
      sum.left > 0 && `${sum.left} left for you`,
      answer.remaining > 0 && `${answer.remaining} could not be checked now — try again later`,
      sum.signedOut && 'sign in to the bank to bring its documents too',
      !sum.signedOut && Boolean(answer.bankUnasked) && 'run it again later for more of the bank’s documents',
    ]);
    return { ok: true, words };
  }
}
