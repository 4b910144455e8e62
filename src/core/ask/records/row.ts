/** One bank line as the assistant sees it. */
import { stationCategory } from '#core/ledger/categorize/rules';
import { STATION_SOURCE } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { exactCents, roundMoney } from '#shared/money';
import { categoryParts, scaleParts } from '#shared/spending';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, isPresent, list, oneOf, parseJson, records, text, trimmedOrNull } from '#shared/values';
import type { AskContext } from '.';
import { OWN, UNCLASSIFIED } from './filter';

export interface CategoryPart {
  category: string;
  cents: number;
}

export interface AskRow {
  /**
   * Built by `txnKey` from `mc` and `id`. Own moves and kept sums are looked up by it, so those
   * collections must be keyed the same way.
   */
  key: string;
  mc: number;
  id: string;
  date: string | null;
  time: string | null;
  /**
   * In units of the currency, while `parts` and `keptCents` are in cents. Its sign says nothing
   * about the direction: `signedAmount` sets the sign from `direction`.
   */
  amount: number;
  currency: string;
  direction: 'in' | 'out' | 'neutral';
  name: string;
  narrative: string | null;
  reference: string | null;
  typeLabel: string | null;
  card: string | null;
  walletKind: string | null;
  walletLabel: string | null;
  city: string | null;
  country: string | null;
  category: string | null;
  source: string | null;
  compliance: string | null;
  docType: string | null;
  docNumber: string | null;
  docs: number;
  own: boolean;
  /** What the banks kept of a payment that came back, which alone counts. Null for any other line. */
  keptCents: number | null;
  /** Largest first. */
  parts: CategoryPart[];
  /** Why the category is only a guess. */
  uncertain: string | null;
  docState: 'present' | 'missing' | 'not_needed';
  bank: string;
}

/**
 * A line as `ROW_SELECT` returns it. The field names are the column names of that query, so the
 * two must change together.
 */
export interface SourceRow {
  mc: number;
  id: string;
  date: string | null;
  time: string | null;
  amount: number | null;
  currency: string | null;
  direction: string | null;
  walletKind: string | null;
  walletLabel: string | null;
  category: string | null;
  source: string | null;
  compliance: string | null;
  /** These three are JSON lists. */
  facts: string;
  allocations: string;
  documents: string;
}

/** The order of a line's documents, over `document_links` as `dl`. */
export const MAIN_DOCUMENT_FIRST = `
  CASE dl.role WHEN 'invoice' THEN 0 WHEN 'receipt' THEN 1 WHEN 'payslip' THEN 2 WHEN 'credit_note' THEN 3
    WHEN 'proforma' THEN 5 ELSE 4 END, dl.id`;

/**
 * Ends before its FROM: the caller appends one, and the lines must be called `bt` there.
 * Allocations and documents come from subqueries, because joining them would repeat a line for
 * each one. `toRow` reads the facts by position, so the order of the JSON paths must match it.
 */
export const ROW_SELECT = `
  SELECT bt.managed_client_id AS mc, bt.transfer_id AS id, bt.date, bt.time, bt.amount, bt.currency, bt.direction,
    bt.wallet_kind AS walletKind, bt.wallet_label AS walletLabel, bt.category, bt.category_source AS source,
    bt.compliance_status AS compliance,
    json_extract(bt.data, '$.partnerName', '$.merchant', '$.narrative', '$.reference', '$.typeLabel', '$.cardLast4',
      '$.merchantCity', '$.merchantCountry') AS facts,
    (SELECT json_group_array(json_object('category', ca.category, 'cents', ca.amount_cents))
      FROM category_allocations ca
      WHERE ca.managed_client_id = bt.managed_client_id AND ca.transfer_id = bt.transfer_id) AS allocations,
    (SELECT json_group_array(json_object('type', pi.document_type, 'number', pi.invoice_number) ORDER BY ${MAIN_DOCUMENT_FIRST})
      FROM document_links dl JOIN parsed_invoices pi ON pi.id = dl.invoice_id
      WHERE dl.managed_client_id = bt.managed_client_id AND dl.transfer_id = bt.transfer_id
        AND dl.status = 'active') AS documents`;

export const NO_NAME = '—';
const NARRATIVE_AS_NAME_LENGTH = 60;

/** Most lines have neither allocations nor documents, and a scan meets them all. */
function entriesOf(json: string) {
  return json === '[]' ? [] : records(parseJson(json));
}

/** As in the budget and the charts, a category set by hand overrules a split that disagrees with it. */
function partsOf({ allocations, category, source, currency, ...stored }: SourceRow, own: boolean): CategoryPart[] {
  const amount = Math.abs(stored.amount ?? 0);
  // An own move is one part of the full amount; its stored category and allocations play no role.
  if (own) return [{ category: OWN, cents: exactCents(amount) }];
  // Entries without a category drop out, and so do those whose cents are zero, negative or not a
  // number, since NaN is not greater than zero.
  const allocated = entriesOf(allocations)
    .map((entry) => ({ category: text(entry.category), cents: Math.round(Number(entry.cents)) }))
    .filter((part) => part.category && part.cents > 0)
    .sort((a, b) => b.cents - a.cents);
  const booked = { category: category || UNCLASSIFIED, categorySource: source, amount, currency };
  return categoryParts(booked, allocated).map((part) => ({ category: part.category, cents: exactCents(part.amount) }));
}

/**
 * The first test that holds decides, so their order matters. A linked document wins over an
 * exemption, and an own move, a banking fee or an exchange needs no document even when its status
 * is `missing`. What is left goes by direction: with no status, 80.00 paid out is `missing` and
 * 80.00 received is `not_needed`.
 */
function docStateOf({ compliance, category, direction }: SourceRow, docs: number, own: boolean): AskRow['docState'] {
  if (docs > 0 || isOneOf(compliance, ['complete', 'partial'])) return 'present';
  if (compliance?.startsWith('exempt') || compliance === 'not_required') return 'not_needed';
  if (own || isOneOf(category, ['Banking fees', 'FX'])) return 'not_needed';
  return direction === 'out' || isOneOf(compliance, ['missing', 'unverified']) ? 'missing' : 'not_needed';
}

function stationDoubt(names: (string | null)[]): string {
  const reason = names.map(stationCategory).find(isPresent)?.reason ?? 'by its name';
  return `it is a fuel station (${reason})`;
}

export function toRow(stored: SourceRow, { ownMoves, kept, banks }: Omit<AskContext, 'mcId'>): AskRow {
  // Given several paths, `json_extract` returns one JSON array in the order of the paths, with
  // null where a path finds nothing.
  const facts = list(JSON.parse(stored.facts)).map(trimmedOrNull);
  const [partner = null, merchant = null, narrative = null, reference = null, typeLabel = null] = facts;
  const [card = null, city = null, country = null] = facts.slice(5);
  const key = txnKey(stored.mc, stored.id);
  const own = stored.category === OWN || ownMoves.has(key);
  // An own move leaves `keptCents` at null even if its key is in `kept`, so it counts in full.
  const keptOfIt = own ? undefined : kept.get(key);
  const parts = partsOf(stored, own);
  // True also for a single part under another category than the stored one. The doubt is about the
  // stored guess, so it is dropped once the parts no longer follow that guess.
  const isSplit = parts.length > 1 || parts[0]?.category !== (stored.category || UNCLASSIFIED);
  const documents = entriesOf(stored.documents);
  return {
    key,
    mc: stored.mc,
    id: stored.id,
    date: stored.date,
    time: stored.time,
    amount: stored.amount ?? 0,
    currency: stored.currency || 'EUR',
    direction: oneOf(stored.direction, ['in', 'out']) ?? 'neutral',
    name: partner ?? merchant ?? narrative?.slice(0, NARRATIVE_AS_NAME_LENGTH) ?? typeLabel ?? NO_NAME,
    narrative,
    reference,
    typeLabel,
    card,
    walletKind: stored.walletKind,
    walletLabel: stored.walletLabel,
    city,
    country,
    category: own ? OWN : stored.category || null,
    source: stored.source,
    compliance: stored.compliance,
    docType: trimmedOrNull(documents[0]?.type),
    docNumber: trimmedOrNull(documents[0]?.number),
    docs: documents.length,
    own,
    keptCents: keptOfIt === undefined ? null : exactCents(keptOfIt),
    parts,
    uncertain: stored.source === STATION_SOURCE && !isSplit ? stationDoubt([merchant, partner, narrative]) : null,
    docState: docStateOf(stored, documents.length, own),
    bank: banks.get(stored.mc) ?? 'Bank',
  };
}

export function partsIn(row: AskRow, category: string | undefined): CategoryPart[] {
  return category ? row.parts.filter((part) => part.category === category) : row.parts;
}

/** What sums count of the row. */
export function countedParts(row: AskRow, category: string | undefined): CategoryPart[] {
  // Compared with null because zero is a real value here: the banks kept nothing.
  if (row.keptCents === null) return partsIn(row, category);
  // The parts are scaled before the category is picked, so that one category gets its share of the
  // kept sum and not the whole. With zero kept, no part passes the filter below and the row adds
  // nothing to a sum.
  const parts = scaleParts(row.parts, row.keptCents);
  return partsIn({ ...row, parts }, category).filter(({ cents }) => cents > 0);
}

/** The row's cents in one category, or all of them. */
export function matchedCents(row: AskRow, category?: string): number {
  // Takes the parts in full, also for a payment that came back, unlike `countedParts`.
  return sumBy(partsIn(row, category), (part) => part.cents);
}

export function signedAmount({ amount, direction }: AskRow): number {
  // The stored sign is ignored: 12.50 going out gives -12.50 whether it is stored as 12.50 or
  // -12.50. A neutral line comes out positive.
  return direction === 'out' ? -Math.abs(amount) : Math.abs(amount);
}

/** Lines without a date come last. */
export function newestFirst(a: AskRow, b: AskRow): number {
  // The id settles ties of date and time, so the order of one bank's lines does not depend on the
  // order in which a scan meets them.
  return compareText(b.date ?? '', a.date ?? '') || compareText(b.time ?? '', a.time ?? '') || compareText(b.id, a.id);
}

/** Cents as the model and the screen get them. */
export function units(cents: number): number {
  return roundMoney(cents / 100);
}
