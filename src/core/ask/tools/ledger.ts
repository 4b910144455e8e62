/** The four tools that read bank lines. What they count covers every match; only what they send is cut. */
import { isWagesPaper } from '#core/documents/rights';
import { mayRead } from '#core/identity/access';
import { STATION_SOURCE } from '#shared/categories';
import { joinPresent } from '#shared/text';
import { clamp, isKeyOf, isOneOf, type JsonRecord, list, numberOrNull, parseJson, text } from '#shared/values';
import { compactLines } from '../attachments';
import { docWord, linkedDocuments, placeOf, vatLabels, verdictWord } from '../display';
import { type AskContext, rowsByKeys, rowsFor } from '../records';
import { misread, queryFrom } from '../records/filter';
import { type AskRow, matchedCents, newestFirst, signedAmount, units } from '../records/row';
import { type AskGroup, FirstRows, GROUP_DIMS, Tally } from '../records/tally';
import { DEFAULT_SEARCH_ROWS, MAX_DETAIL_IDS, MAX_DOC_IDS, MAX_SEARCH_ROWS } from './definitions';

/**
 * Applied after the tally is complete, so matched and the note still count everything. With 430
 * groups, 400 are listed and the note reports 30.
 */
const MAX_GROUPS = 400;
/**
 * Keyed by the values that row.source can hold. getTransactions words any other non-empty source
 * as automatic.
 */
const SET_BY = { manual: 'a person', invoice: 'its invoice lines', [STATION_SOURCE]: 'a guess from the name' };
const CHECKED = { valid: 'read and checked', review: 'read, to check', invalid: 'not a valid VAT invoice' };

/**
 * Null for a row with a single part, since the row's own category and amount already say
 * everything.
 */
function splitOf({ parts }: AskRow): [string, number][] | null {
  return parts.length > 1 ? parts.map(({ category, cents }) => [category, units(cents)]) : null;
}

/**
 * Optional keys are spread in only when they apply, because spreading false or null adds nothing
 * and keeps the answer short. With a category given, part appears when that category covers a
 * different amount than the whole row. Without one, both sides of that comparison are the same
 * call, so getTransactions sends no part.
 */
function compact(row: AskRow, { banks }: AskContext, category?: string): JsonRecord {
  const matched = matchedCents(row, category);
  return {
    id: row.key,
    date: row.date,
    amount: signedAmount(row),
    ccy: row.currency,
    cp: row.name,
    cat: row.category,
    doc: row.docState === 'present' ? docWord(row.docType).toLowerCase() : row.docState.replace('_', ' '),
    ...(row.parts.length > 1 && { split: splitOf(row) }),
    ...(matched !== matchedCents(row) && { part: units(matched) }),
    ...(row.keptCents !== null && { came_back: true }),
    ...(row.card && { card: row.card }),
    ...(banks.size > 1 && { bank: row.bank }),
    ...(row.uncertain && { uncertain: row.uncertain }),
  };
}

/**
 * Cents become units here, after the tally has done its adding. The currency travels with each
 * figure, because even an ungrouped search returns a list of totals.
 */
function figuresOf({ currency, inCents, outCents, lines }: AskGroup) {
  return { currency, in: units(inCents), out: units(outCents), lines };
}

/**
 * Any sort it doesn't know falls back to newest first. For amount_desc the sign is -1, so 500
 * against 1200 gives -1 * (500 - 1200) = 700, which puts 1200 ahead. Equal amounts give 0, which
 * is falsy, and the date order decides.
 */
function orderOf(sort: unknown, category: string | undefined): (a: AskRow, b: AskRow) => number {
  if (sort === 'date_asc') return (a, b) => newestFirst(b, a);
  if (sort !== 'amount_asc' && sort !== 'amount_desc') return newestFirst;
  const sign = sort === 'amount_asc' ? 1 : -1;
  return (a, b) => sign * (matchedCents(a, category) - matchedCents(b, category)) || newestFirst(a, b);
}

export async function searchTransactions(context: AskContext, input: JsonRecord) {
  const filter = queryFrom(input);
  const refusal = misread(filter);
  if (refusal) return refusal;
  // A missing, unreadable or zero limit takes the default. Other values are truncated and then
  // clamped, so 0.5 and -3 both end up as 1.
  const limit = clamp(Math.trunc(numberOrNull(input.limit) || DEFAULT_SEARCH_ROWS), 1, MAX_SEARCH_ROWS);
  const first = new FirstRows(limit, orderOf(input.sort, filter.category));
  const totals = new Tally([], filter.category);
  // One pass feeds both collectors, so the totals include the rows that the limit keeps out of the
  // answer.
  await rowsFor(context, filter, (row) => {
    first.add(row);
    totals.add(row);
  });
  const rows = first.rows().map((row) => compact(row, context, filter.category));
  return { matched: first.count, returned: rows.length, totals: totals.groups().map(figuresOf), rows };
}

export async function aggregate(context: AskContext, input: JsonRecord) {
  // Wrapping and then flattening lets group_by be one name or a list of names. Unknown names are
  // dropped quietly and a third is cut; the call is refused only when nothing usable is left.
  const dims = [input.group_by]
    .flat()
    .filter((dim) => isOneOf(dim, GROUP_DIMS))
    .slice(0, 2);
  if (dims.length === 0) return { error: `group_by must name one or two of: ${GROUP_DIMS.join(', ')}` };
  const filter = queryFrom(input);
  const refusal = misread(filter);
  if (refusal) return refusal;

  const tally = new Tally(dims, filter.category);
  let matched = 0;
  await rowsFor(context, filter, (row) => {
    matched += 1;
    tally.add(row);
  });
  const groups = tally.groups();
  // A group's values stand in the order of the dims given to Tally, so the index pairs each name
  // with its value.
  const valuesOf = ({ values }: AskGroup) => Object.fromEntries(dims.map((dim, index) => [dim, values[index]]));
  return {
    matched,
    groups: groups.slice(0, MAX_GROUPS).map((group) => ({ ...valuesOf(group), ...figuresOf(group) })),
    ...(groups.length > MAX_GROUPS && { note: `${groups.length - MAX_GROUPS} smaller groups not listed` }),
  };
}

/**
 * Null for every wallet kind other than account and card.
 */
function accountOf({ walletKind, bank, currency, card }: AskRow): string | null {
  if (walletKind === 'account') return `${bank} ${currency}`;
  return walletKind === 'card' ? joinPresent(['card', card], ' ') : null;
}

/**
 * An id may be a row's key or its id, so missing tests both before reporting one as not found. The
 * list is cut to MAX_DETAIL_IDS before the lookup, and ids past the cut appear neither in rows nor
 * in missing.
 */
export async function getTransactions(context: AskContext, input: JsonRecord) {
  const ids = list(input.ids).slice(0, MAX_DETAIL_IDS).map(text);
  const rows = rowsByKeys(context, ids);
  const vat = await vatLabels(rows);
  return {
    found: rows.length,
    missing: ids.filter((id) => !rows.some((row) => row.key === id || row.id === id)),
    rows: rows.map((row) => ({
      ...compact(row, context),
      narrative: row.narrative,
      reference: row.reference,
      type: row.typeLabel,
      place: placeOf(row) || null,
      account: accountOf(row),
      category_set_by: isKeyOf(row.source, SET_BY) ? SET_BY[row.source] : row.source && 'automatic',
      documents: row.docs,
      vat: vat.get(row.key) ?? null,
    })),
  };
}

export function getDocuments(context: AskContext, input: JsonRecord) {
  const rows = rowsByKeys(context, list(input.transaction_ids).slice(0, MAX_DOC_IDS).map(text));
  // Asked once for the whole call. Without this right, payslips and wages papers are filtered out
  // before anything about them is mapped, and the answer doesn't mention that they were left out.
  const mayReadPay = mayRead(context.mcId, 'payroll.read');
  const documentsOf = (row: AskRow) =>
    linkedDocuments(row, 'as linked')
      .filter((linked) => mayReadPay || !(linked.document_type === 'payslip' || isWagesPaper(linked)))
      .map((linked) => ({
        role: linked.role,
        type: linked.document_type,
        supplier: linked.vendor_name,
        number: linked.invoice_number,
        date: linked.issue_date,
        total: linked.total,
        ccy: linked.currency,
        vat: linked.vat_amount,
        checked: verdictWord(linked.fiscal_verdict, Boolean(linked.vision_parsed_at), CHECKED),
        lines: compactLines(parseJson(linked.parsed_json)),
      }));
  // The split goes along with the documents, so that the lines of an invoice can be compared with
  // the categories of its payment.
  return { transactions: rows.map((row) => ({ id: row.key, split: splitOf(row), documents: documentsOf(row) })) };
}
