/** The stored documents as lists in which no paper appears twice. */

import { isSha } from '#core/base/hash';
import { atOnce, mapInSteps, promptly, type Steps } from '#core/base/steps';
import { spentOn } from '#core/cash/book/spent';
import { PROVIDERS_PAYSLIPS } from '#core/payroll/payslips/store';
import { primaryOf, scopeSql } from '#core/store/companies';
import { fromSnapshot, placeholders, sql } from '#core/store/db';
import { chunk, getOrCreate, sumBy } from '#shared/collections';
import { toMinor } from '#shared/money';
import { compareText } from '#shared/text';
import { BRIEF_CHECKS, BRIEF_COLUMNS, type BriefRow, type DocumentBrief, rowToBrief } from './briefs';
import { rowToStored, type StoredDocument } from './ingest/stored';
import { DISMISSED_DOCUMENTS } from './links/decisions';
import { RETIRED_DOCUMENTS } from './links/lists';
import { type RecordFacts, recordFacts } from './record-facts';
import { isScanOfWages } from './rights';
import type { DocumentRow } from './rows';

/** What a company's list adds to a document. */
interface ListFacts {
  /** These three are given only among the records. */
  contentSha256?: string | null;
  vatDirection?: RecordFacts['vatDirection'];
  toPayBill?: RecordFacts['bill'];
  /** Set on a pro forma whose final document has taken its payments over. */
  retired?: true;
  /** Set where a cash box has paid it, so that no payment of a bank will ever match it. */
  paidInCash?: true;
  /** Set where no payment will ever match it: a person has said so, a payroll company pays it, or payroll has issued what it shows. */
  withoutPayment?: 'dismissed' | 'provider' | 'scan';
}

export type ListedDocument = StoredDocument & ListFacts;
export type ListedBrief = DocumentBrief & ListFacts;

interface ListOptions {
  unlinkedOnly?: boolean;
  /** Lists the documents as the library of records shows them. */
  records?: boolean;
}

/** The columns that place a document in a list and tell its copies. */
type PlacingColumns = Pick<
  DocumentRow,
  'parsed_at' | 'capability_id' | 'capability_url' | 'file_hash' | 'content_sha256'
>;

type Placed = Pick<StoredDocument, 'id' | 'managedClientId'>;

/** How much of each document is read. */
interface Form<Row extends PlacingColumns, Doc extends Placed> {
  columns: string;
  toDocument: (row: Row) => Doc;
}

interface Copy<Doc> {
  row: PlacingColumns;
  doc: Doc;
}

const ROWS_PER_STEP = 500;
const WHOLE: Form<DocumentRow, StoredDocument> = { columns: '*', toDocument: (row) => rowToStored(row) };
const BRIEF: Form<BriefRow, DocumentBrief> = {
  columns: [...BRIEF_COLUMNS, BRIEF_CHECKS].join(', '),
  toDocument: rowToBrief,
};

/** Enough to choose the documents of a period. */
const DATED: Form<PlacingColumns & Placed & { issueDate: string | null }, Placed & { issueDate: string | null }> = {
  columns: `id, managed_client_id AS managedClientId, parsed_at, capability_id, capability_url, file_hash, content_sha256,
    coalesce(iif(json_valid(parsed_json), parsed_json ->> 'issueDate', NULL), issue_date) AS issueDate`,
  toDocument: ({ id, managedClientId, issueDate }) => ({ id, managedClientId, issueDate }),
};

/** A list of up to this many documents is read quickly enough as a whole. */
const SHORT_LIST = 1000;
const HEAD_LENGTH = 300;

function* newestFirst<Row extends PlacingColumns, Doc extends Placed>(
  scope: { sql: string; args: number[] },
  { unlinkedOnly }: ListOptions,
  { columns, toDocument }: Form<Row, Doc>,
): Steps<Copy<Doc>[]> {
  const rows = sql<Row>(
    `SELECT ${columns} FROM parsed_invoices WHERE ${scope.sql} ${unlinkedOnly ? 'AND linked_transfer_id IS NULL' : ''}`,
  ).iterate(...scope.args);
  const copies = yield* mapInSteps(rows, ROWS_PER_STEP, (row) => {
    const { parsed_at, capability_id, capability_url, file_hash, content_sha256 } = row;
    return { row: { parsed_at, capability_id, capability_url, file_hash, content_sha256 }, doc: toDocument(row) };
  });
  // The database would have to hold every whole row to sort them.
  return copies.sort(
    (one, other) => compareText(other.row.parsed_at ?? '', one.row.parsed_at ?? '') || other.doc.id - one.doc.id,
  );
}

export function* invoicesInSteps(mcId: number, options: ListOptions = {}): Steps<StoredDocument[]> {
  const copies = yield* newestFirst({ sql: 'managed_client_id = ?', args: [mcId] }, options, WHOLE);
  return copies.map(({ doc }) => doc);
}

/**
 * The documents of these days, those without a date, and those `also` named: of one managed client, or with `company` of
 * all its banks, each once.
 */
export function invoicesOfDays(
  mcId: number,
  from: string,
  to: string,
  { company = false, also = new Set<number>() } = {},
): StoredDocument[] {
  const scope = company ? scopeSql(mcId) : { sql: 'managed_client_id = ?', args: [mcId] };
  const copies = atOnce(newestFirst(scope, {}, DATED));
  const ids = (company ? oneOfEach(copies, primaryOf(mcId)) : copies)
    .filter(({ doc: { id, issueDate } }) => !issueDate || (issueDate >= from && issueDate <= to) || also.has(id))
    .map(({ doc }) => doc.id);
  return sql<DocumentRow>(`SELECT * FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))`)
    .all(JSON.stringify(ids))
    .map(rowToStored);
}

/** The documents of one managed client, newest first. */
export function listInvoices(mcId: number, options: ListOptions = {}): StoredDocument[] {
  return atOnce(invoicesInSteps(mcId, options));
}

/** One copy of each document, at the place of its newest. The primary managed client's is preferred. */
function oneOfEach<Doc extends Placed>(copies: Copy<Doc>[], primary: number): Copy<Doc>[] {
  const kept = new Map<string, Copy<Doc>>();
  for (const copy of copies) {
    const key = copy.row.capability_id || copy.row.file_hash || `id:${copy.doc.id}`;
    const earlier = kept.get(key);
    if (!earlier || (copy.doc.managedClientId === primary && earlier.doc.managedClientId !== primary))
      kept.set(key, copy);
  }
  return [...kept.values()];
}

/** The documents that a cash box has paid whole. */
function paidInCash(documents: readonly DocumentBrief[]): Set<number> {
  const unlinked = documents.filter(({ linkedTransferId }) => !linkedTransferId);
  const spent = spentOn(unlinked);
  const isPaid = ({ id, total, currency }: DocumentBrief) => {
    const moves = spent.get(id)?.filter((move) => move.currency === currency) ?? [];
    return total !== null && moves.length > 0 && -sumBy(moves, (move) => move.amountMinor) >= toMinor(total, currency);
  };
  return new Set(unlinked.filter(isPaid).map(({ id }) => id));
}

function* companyList<Row extends BriefRow, Doc extends DocumentBrief>(
  mcId: number,
  options: ListOptions,
  form: Form<Row, Doc>,
  scope = scopeSql(mcId),
): Steps<(Doc & ListFacts)[]> {
  const primary = primaryOf(mcId);
  const all = yield* newestFirst(scope, options, form);
  yield;
  const copies = oneOfEach(all, primary);
  const documents = options.records ? yield* recordsOf(copies, primary) : copies.map(({ doc }) => doc);
  const idsOf = (query: string) => new Set(sql<number>(query).pluck().all());
  const [retired, dismissed, providers] = [RETIRED_DOCUMENTS, DISMISSED_DOCUMENTS, PROVIDERS_PAYSLIPS].map(idsOf);
  const inCash = paidInCash(documents);
  const isScan = ({ invoiceNumber, documentType }: Doc) =>
    isScanOfWages({ invoice_number: invoiceNumber, document_type: documentType });
  const listed = documents.map((doc) => ({
    ...doc,
    ...(isScan(doc) && { withoutPayment: 'scan' as const }),
    ...(retired?.has(doc.id) && { retired: true as const }),
    ...(inCash.has(doc.id) && { paidInCash: true as const }),
    ...(dismissed?.has(doc.id) && { withoutPayment: 'dismissed' as const }),
    ...(providers?.has(doc.id) && { withoutPayment: 'provider' as const }),
  }));
  // To hand over a long list is work enough for a turn of its own.
  yield;
  return listed;
}

export function companyInvoicesInSteps(mcId: number, options: ListOptions = {}): Steps<ListedDocument[]> {
  return companyList(mcId, options, WHOLE);
}

/** The documents of all the company's banks, newest first. */
export function listInvoicesCompany(mcId: number, options: ListOptions = {}): ListedDocument[] {
  return atOnce(companyInvoicesInSteps(mcId, options));
}

/** The same list in brief. */
export function listBriefs(mcId: number, options: ListOptions = {}): Promise<ListedBrief[]> {
  return promptly(fromSnapshot(companyList(mcId, options, BRIEF)));
}

/** The newest of a long list, to show while the whole is read. Null when the list is short. */
export function newestBriefs(mcId: number, options: ListOptions = {}): ListedBrief[] | null {
  const scope = scopeSql(mcId);
  const newest = sql<number>(`
    SELECT id FROM parsed_invoices INDEXED BY idx_parsed_invoices_arrived
    WHERE ${scope.sql} ORDER BY parsed_at DESC, id DESC LIMIT ${SHORT_LIST + 1}
  `)
    .pluck()
    .all(...scope.args);
  if (newest.length <= SHORT_LIST) return null;
  const head = newest.slice(0, HEAD_LENGTH);
  return atOnce(companyList(mcId, options, BRIEF, { sql: `id IN (${placeholders(head)})`, args: head }));
}

function sameDocumentKeys({ capability_id: capability, file_hash: hash, content_sha256: sha }: Copy<unknown>['row']) {
  const hashIsOfContent = isSha(hash);
  return [
    capability && `cap:${capability}`,
    hash && `file:${hash}`,
    sha && `sha:${sha}`,
    hashIsOfContent ? `sha:${hash}` : null,
  ];
}

/** The richest copy of each document. Those of To Pay bills are shown with their bill instead. */
function* recordsOf<Doc extends DocumentBrief>(copies: Copy<Doc>[], primary: number): Steps<(Doc & ListFacts)[]> {
  const candidates: Copy<Doc & ListFacts>[] = [];
  for (const [index, slice] of chunk(copies, 4 * ROWS_PER_STEP).entries()) {
    if (index > 0) yield;
    const facts = recordFacts(slice.map(({ doc }) => doc.id));
    for (const { row, doc } of slice) {
      const { vatDirection = null, bill = null } = facts.get(doc.id) ?? {};
      if (!bill)
        candidates.push({ row, doc: { ...doc, contentSha256: row.content_sha256, vatDirection, toPayBill: null } });
    }
  }
  return collapseSameDocuments(
    candidates,
    ({ row }) => sameDocumentKeys(row),
    ({ row, doc }) => recordRichness(doc, row.capability_url) + (doc.managedClientId === primary ? 0.5 : 0),
  ).map(({ doc }) => doc);
}

/** Of items that share a key, directly or through others, keeps the best, or the earliest of the best, in its place. */
export function collapseSameDocuments<Item>(
  items: readonly Item[],
  keysOf: (item: Item) => (string | null | undefined)[],
  score: (item: Item) => number,
): Item[] {
  const parents = items.map((_item, index) => index);
  const parentOf = (index: number): number => parents[index] ?? index;
  function groupOf(index: number): number {
    let at = index;
    while (parentOf(at) !== at) {
      parents[at] = parentOf(parentOf(at));
      at = parentOf(at);
    }
    return at;
  }

  const owners = new Map<string, number>();
  for (const [index, item] of items.entries()) {
    for (const key of keysOf(item)) {
      if (!key) continue;
      const groups = [groupOf(getOrCreate(owners, key, () => index)), groupOf(index)];
      parents[Math.max(...groups)] = Math.min(...groups);
    }
  }

  const best = new Map<number, { index: number; score: number }>();
  for (const [index, item] of items.entries()) {
    const [group, points] = [groupOf(index), score(item)];
    if (points > (best.get(group)?.score ?? -Infinity)) best.set(group, { index, score: points });
  }
  return items.filter((_item, index) => best.get(groupOf(index))?.index === index);
}

const RICHNESS: [points: number, has: (doc: DocumentBrief) => unknown][] = [
  [8, (doc) => doc.linkedTransferId],
  [4, (doc) => doc.total !== null],
  [3, (doc) => doc.source && doc.source !== 'bank_attachment'],
  [2, (doc) => doc.vendor.name],
  [1, (doc) => doc.invoiceNumber],
  [1, (doc) => doc.issueDate],
  [1, (doc) => doc.fiscalVerdict],
];

export function recordRichness(doc: DocumentBrief, capabilityUrl: string | null): number {
  return sumBy(RICHNESS, ([points, has]) => (has(doc) ? points : 0)) + (capabilityUrl ? 1 : 0);
}
