/** What others have noted of documents: the side that their VAT is on, and the bill that they belong to. */
import { sql } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { isOneOf } from '#shared/values';

const VAT_DIRECTIONS = ['sale', 'purchase'] as const;

export interface RecordFacts {
  vatDirection: (typeof VAT_DIRECTIONS)[number] | null;
  /** The uid of the To Pay bill that the document belongs to; "bill" when that has none. */
  bill: string | null;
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
export function hasFiledBills(): boolean {
  return sql("SELECT 1 FROM sqlite_schema WHERE name = 'bill_documents'").get() !== undefined;
}

/** Documents without any fact are absent. */
export function recordFacts(ids: readonly number[]): Map<number, RecordFacts> {
  if (ids.length === 0) return new Map();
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
