/** A bank line as the chat draws it: a row of an answer, and the detail beside it. */
import { log } from '#core/base/log';
import { loadWalletCards } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { vatLineAnswers } from '#core/vat/passes/line-answers';
import { isDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { longDayText, weekdayName } from '#shared/written-days';
import { lookUpRows } from './records';
import { UNCLASSIFIED } from './records/filter';
import { type AskRow, MAIN_DOCUMENT_FIRST, matchedCents, signedAmount } from './records/row';

/**
 * Both types are derived from what the functions return, so a field added to displayRow or
 * detailOf reaches them by itself.
 */
export type AskDisplayRow = ReturnType<typeof displayRow>;
export type TxnDetail = NonNullable<Awaited<ReturnType<typeof detailOf>>>;

/**
 * The fields carry the column names that linkedDocuments selects, so a column added here must be
 * added to that query too.
 */
export interface LinkedDocument {
  id: number;
  role: string;
  document_type: string | null;
  vendor_name: string | null;
  invoice_number: string | null;
  issue_date: string | null;
  total: number | null;
  currency: string | null;
  vat_amount: number | null;
  fiscal_verdict: string | null;
  vision_parsed_at: string | null;
  source: string | null;
  parsed_json: string | null;
}

const DOC_WORD = {
  invoice: 'Invoice',
  receipt: 'Receipt',
  credit_note: 'Credit note',
  proforma: 'Pro-forma',
  payslip: 'Payslip',
  contract: 'Contract',
  delivery_note: 'Delivery note',
  statement: 'Statement',
};

const VERDICT_WORDS = {
  valid: 'read and checked',
  review: 'read — to check',
  invalid: 'read — not a valid VAT invoice',
};

const LONGEST_REFERENCE = 40;
/**
 * Whole words only, in any case: "Visa Debit" counts as a product, while a surname such as
 * "Masterson" does not.
 */
const PRODUCT_WORDS = /\b(?:visa|mastercard|master|card|prepaid|debit|credit|virtual|business)\b/i;

export function docWord(type: string | null): string {
  return isKeyOf(type, DOC_WORD) ? DOC_WORD[type] : 'Document';
}

/**
 * A known verdict decides alone, whatever read says. Only a null or unknown verdict falls back on
 * read. Callers can pass their own words for the same verdicts.
 */
export function verdictWord(verdict: string | null, read: boolean, words = VERDICT_WORDS): string {
  if (isKeyOf(verdict, words)) return words[verdict];
  return read ? 'read' : 'not read yet';
}

/** "Monday 5 May 2025". */
function longDate(date: string | null): string {
  if (!date) return 'No date';
  const day = date.slice(0, 10);
  // A stamp such as "2025-05-05T10:00:00" is cut to its day before the check. Text that is not a
  // day is shown whole, as it came.
  return isDay(day) ? `${weekdayName(day)} ${longDayText(day)}` : date;
}

export function placeOf({ city, country }: AskRow): string {
  return joinPresent([city, country], ', ');
}

/**
 * A card line shows its card and place; other lines show the category and a number. keptCents is
 * compared with null because a payment that came back without a fee can hold 0, which still has to
 * read "came back".
 */
function subLine(row: AskRow): string {
  const cameBack = row.keptCents !== null && 'came back';
  if (row.card) return joinPresent([cameBack, `Card ···· ${row.card}`, placeOf(row)]);
  // A reference over 40 characters is left out whole, not shortened, and the document's number
  // goes before it in any case.
  const reference = row.reference && row.reference.length <= LONGEST_REFERENCE ? row.reference : null;
  // When no part is present the joined text is empty, and the bank's name fills the line.
  return joinPresent([cameBack, row.category !== UNCLASSIFIED && row.category, row.docNumber ?? reference]) || row.bank;
}

function docBadge({ docState, docType }: AskRow): { label: string; tone: 'ok' | 'warn' | 'none' } {
  if (docState === 'present') return { label: docWord(docType), tone: 'ok' };
  // Each state other than present and missing reads as not needed.
  return docState === 'missing' ? { label: 'Missing', tone: 'warn' } : { label: 'Not needed', tone: 'none' };
}

export function displayRow(row: AskRow) {
  return {
    key: row.key,
    mcId: row.mc,
    transferId: row.id,
    date: row.date,
    name: row.name,
    sub: subLine(row),
    amount: signedAmount(row),
    currency: row.currency,
    direction: row.direction,
    category: row.category,
    doc: docBadge(row),
    uncertain: row.uncertain,
  };
}

/**
 * The order is one of two fixed SQL fragments, so no outside text gets into the query. The company
 * comes from the row itself, which matters when the rows of one list belong to several.
 */
export function linkedDocuments(row: AskRow, order: 'main first' | 'as linked'): LinkedDocument[] {
  return sql<LinkedDocument>(`
    SELECT pi.id, dl.role, pi.document_type, pi.vendor_name, pi.invoice_number, pi.issue_date, pi.total, pi.currency,
      pi.vat_amount, pi.fiscal_verdict, pi.vision_parsed_at, pi.source, pi.parsed_json
    FROM document_links dl JOIN parsed_invoices pi ON pi.id = dl.invoice_id
    WHERE dl.managed_client_id = ? AND dl.transfer_id = ? AND dl.status = 'active'
    ORDER BY ${order === 'main first' ? MAIN_DOCUMENT_FIRST : 'dl.id'}
  `).all(row.mc, row.id);
}

/** By row key, with one read for each bank. The rest of a detail is worth showing without them. */
export async function vatLabels(rows: readonly AskRow[]): Promise<Map<string, string>> {
  const labels = new Map<string, string>();
  try {
    for (const [mcId, lines] of Map.groupBy(rows, (row) => row.mc)) {
      // Lines without a date drop out, and the sorted rest gives the first and last day of a
      // single read. Lines of 3 May, 9 May and 1 May ask for 1 to 9 May. Without any date there is
      // no read.
      const days = lines.flatMap(({ date }) => date || []).sort();
      const answers = days.length > 0 ? await vatLineAnswers(mcId, days[0], days.at(-1)) : {};
      // The answers are keyed by transfer id and the labels by row key. Answers for other lines in
      // the same days are passed over.
      for (const { key, id } of lines) if (isKeyOf(id, answers)) labels.set(key, answers[id]?.label ?? '');
    }
  } catch (error) {
    log.warn(`[ask] VAT answers not read — ${errorText(error, 200)}`);
    // Labels from banks read before the failure go too, so callers get all that was found or none
    // of it.
    labels.clear();
  }
  return labels;
}

/**
 * The first document is taken as the main one, so the list must come sorted main first. With three
 * documents the line ends in "+2 more". A document entered by hand counts as read without a
 * vision_parsed_at stamp.
 */
function documentLine(row: AskRow, [main, ...further]: LinkedDocument[]): string {
  if (main) {
    return joinPresent([
      joinPresent([docWord(main.document_type), main.invoice_number], ' '),
      verdictWord(main.fiscal_verdict, Boolean(main.vision_parsed_at) || main.source === 'manual'),
      further.length > 0 && `+${further.length} more`,
    ]);
  }
  if (row.docState !== 'missing') return row.own ? 'Not needed — own funds' : 'Not needed';
  if (row.card) return 'No receipt yet — ask the crew';
  return row.direction === 'in' ? 'No document yet' : 'No invoice yet';
}

/** Some banks give the card's product in place of its holder. */
function cardHolder(mcId: number, lastFour: string): string | null {
  // Only digits are compared, and only at the end, so spaces or mask signs in the short number do
  // no harm.
  const card = loadWalletCards(mcId)?.find(({ shortNumber }) => shortNumber.replace(/\D/g, '').endsWith(lastFour));
  const name = card?.name.trim();
  // Null makes paidWith show the card's number alone.
  return name && !PRODUCT_WORDS.test(name) ? name : null;
}

function paidWith(row: AskRow): string {
  if (row.card) return joinPresent([`Card ···· ${row.card}`, cardHolder(row.mc, row.card)]);
  // Digits are taken from the first word of the label only: "AB12345678 Main" ends in "···· 5678",
  // while "Main 12345678" shows no number. Fewer than four digits also show none.
  const digits = row.walletKind === 'account' ? (row.walletLabel?.split(' ')[0]?.replace(/\D/g, '') ?? '') : '';
  const account = digits.length >= 4 ? ` ···· ${digits.slice(-4)}` : '';
  return `${row.direction === 'in' ? 'Received' : 'Bank transfer'} · ${row.bank} ${row.currency}${account}`;
}

function categoryLine(row: AskRow): string {
  if (row.parts.length === 1) {
    return joinPresent([row.category ?? 'Not classified yet', row.uncertain && 'guessed from the name']);
  }
  // At least 1, so that a payment of zero does not divide by zero. Parts of 7500 and 2500 in 10000
  // cents give 75% and 25%. Each share is rounded alone, so three equal parts read 33% each and
  // add up to 99%.
  const whole = Math.max(1, matchedCents(row));
  return joinPresent(row.parts.map(({ category, cents }) => `${category} ${Math.round((cents / whole) * 100)}%`));
}

export async function detailOf(mcId: number, key: string) {
  const [row] = await lookUpRows(mcId, [key]);
  if (!row) return null;
  // documentLine relies on this order to find the main document.
  const documents = linkedDocuments(row, 'main first');
  return {
    ...displayRow(row),
    when: longDate(row.date),
    categoryLine: categoryLine(row),
    paidWith: paidWith(row),
    documentLine: documentLine(row, documents),
    vat: (await vatLabels([row])).get(row.key) || '—',
    documents: documents.map((linked) => ({
      invoiceId: linked.id,
      label: joinPresent([docWord(linked.document_type), linked.invoice_number || linked.vendor_name], ' '),
    })),
  };
}
