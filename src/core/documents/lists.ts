/** The stored documents as lists in which no paper appears twice. */
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { getOrCreate, sumBy } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { rowToStored, type StoredDocument } from './ingest/stored';
import type { DocumentRow } from './rows';

const VAT_DIRECTIONS = ['sale', 'purchase'] as const;

export interface RecordFacts {
  vatDirection: (typeof VAT_DIRECTIONS)[number] | null;
  /** The uid of the To Pay bill that the document belongs to; "bill" when that has none. */
  bill: string | null;
}

/** A document as the library shows it. */
export interface DocumentRecord extends StoredDocument {
  contentSha256: string | null;
  vatDirection: RecordFacts['vatDirection'];
  toPayBill: RecordFacts['bill'];
}

interface ListOptions {
  unlinkedOnly?: boolean;
}

function newestFirst(scope: { sql: string; args: number[] }, { unlinkedOnly }: ListOptions): DocumentRow[] {
  return sql<DocumentRow>(
    `SELECT * FROM parsed_invoices WHERE ${scope.sql} ${unlinkedOnly ? 'AND linked_transfer_id IS NULL' : ''}
     ORDER BY parsed_at DESC, id DESC`,
  ).all(...scope.args);
}

/** The documents of one managed client, newest first. */
export function listInvoices(mcId: number, options: ListOptions = {}): StoredDocument[] {
  return newestFirst({ sql: 'managed_client_id = ?', args: [mcId] }, options).map(rowToStored);
}

/** One row for each document, at the place of its newest copy. The primary managed client's copy is preferred. */
function companyRows(mcId: number, options: ListOptions): DocumentRow[] {
  const primary = primaryOf(mcId);
  const kept = new Map<string, DocumentRow>();
  for (const row of newestFirst(scopeSql(mcId), options)) {
    const key = row.capability_id || row.file_hash || `id:${row.id}`;
    const earlier = kept.get(key);
    if (!earlier || (row.managed_client_id === primary && earlier.managed_client_id !== primary)) kept.set(key, row);
  }
  return [...kept.values()];
}

/** The documents of all the company's banks, newest first. With `records`, each is a `DocumentRecord`. */
export function listInvoicesCompany(
  mcId: number,
  options: ListOptions & { records?: boolean } = {},
): (StoredDocument & Partial<DocumentRecord>)[] {
  const rows = companyRows(mcId, options);
  return options.records ? recordsOf(rows, primaryOf(mcId)) : rows.map(rowToStored);
}

function sameDocumentKeys({ capability_id: capability, file_hash: hash, content_sha256: sha }: DocumentRow) {
  const hashIsOfContent = /^[0-9a-f]{64}$/.test(hash ?? '');
  return [
    capability && `cap:${capability}`,
    hash && `file:${hash}`,
    sha && `sha:${sha}`,
    hashIsOfContent ? `sha:${hash}` : null,
  ];
}

/** The richest copy of each document. Those of To Pay bills are shown with their bill instead. */
function recordsOf(rows: DocumentRow[], primary: number): DocumentRecord[] {
  const facts = recordFacts(rows.map((row) => row.id));
  const candidates = rows.map((row) => {
    const { vatDirection = null, bill = null } = facts.get(row.id) ?? {};
    return { row, doc: { ...rowToStored(row), contentSha256: row.content_sha256, vatDirection, toPayBill: bill } };
  });
  return collapseSameDocuments(
    candidates.filter(({ doc }) => !doc.toPayBill),
    ({ row }) => sameDocumentKeys(row),
    ({ doc }) => recordRichness(doc) + (doc.managedClientId === primary ? 0.5 : 0),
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

const RICHNESS: [points: number, has: (doc: StoredDocument) => unknown][] = [
  [8, (doc) => doc.linkedTransferId],
  [4, (doc) => doc.total !== null],
  [3, (doc) => doc.source && doc.source !== 'bank_attachment'],
  [2, (doc) => doc.vendor.name],
  [1, (doc) => doc.invoiceNumber],
  [1, (doc) => doc.issueDate],
  [1, (doc) => doc.fiscalVerdict],
  [1, (doc) => doc.capabilityUrl],
];

export function recordRichness(doc: StoredDocument): number {
  return sumBy(RICHNESS, ([points, has]) => (has(doc) ? points : 0));
}

/** The ids travel as one JSON list, so that a lookup is one statement however many there are. */
const WANTED = '(SELECT value FROM json_each(?))';

/** In each list, a later lookup overrules an earlier one. */
const DIRECTION_LOOKUPS = [
  `SELECT id, parsed_json ->> '$.import.side' AS fact FROM parsed_invoices
   WHERE id IN ${WANTED} AND json_valid(parsed_json)`,
  `SELECT invoice_id AS id, body ->> '$.direction' AS fact FROM vat_determinations
   WHERE invoice_id IN ${WANTED} AND json_valid(body)`,
];
const FILED_BILL_LOOKUP = `SELECT invoice_id AS id, bill_uid AS fact FROM bill_documents WHERE invoice_id IN ${WANTED}`;
const PAID_BILL_LOOKUP = `SELECT id, external_ref AS fact FROM parsed_invoices
  WHERE id IN ${WANTED} AND source = 'bill' AND id IN (SELECT source_invoice_id FROM outgoing_payments)`;

/** The table is made when the first bill is filed. */
function hasFiledBills(): boolean {
  return sql("SELECT 1 FROM sqlite_schema WHERE name = 'bill_documents'").get() !== undefined;
}

/** Documents without any fact are absent. */
export function recordFacts(ids: readonly number[]): Map<number, RecordFacts> {
  const wanted = JSON.stringify(ids);
  const lookUp = (query: string) => sql<{ id: number; fact: string | null }>(query).all(wanted);
  const facts = new Map<number, RecordFacts>();
  const factsOf = (id: number) => getOrCreate(facts, id, (): RecordFacts => ({ vatDirection: null, bill: null }));

  for (const { id, fact } of DIRECTION_LOOKUPS.flatMap(lookUp)) {
    if (isOneOf(fact, VAT_DIRECTIONS)) factsOf(id).vatDirection = fact;
  }
  const billLookups = hasFiledBills() ? [FILED_BILL_LOOKUP, PAID_BILL_LOOKUP] : [PAID_BILL_LOOKUP];
  for (const { id, fact } of billLookups.flatMap(lookUp)) factsOf(id).bill = fact || 'bill';
  return facts;
}
