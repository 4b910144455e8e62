/** What people have said of papers that may repeat each other. */
import { sql } from '#core/store/db';
import { likenessOf, PAPER_COLUMNS, type Paper, type Repeated } from './paper';

/**
 * Turns the question around where people had settled a paper's VAT before the other one came. What they said can't have been about
 * that one. So the paper stands, and it is the newcomer that may repeat it.
 */
export function askedOfNewcomers(found: ReadonlyMap<number, Repeated>): Map<number, Repeated> {
  const pairs = [...found].flatMap(([id, { repetition, of }]) => (repetition !== 'sure' && of ? [[id, of.id]] : []));
  const settledBefore = sql<Paper>(`
    SELECT ${PAPER_COLUMNS} FROM json_each(?) AS pair
    JOIN vat_doc_overrides AS said ON said.invoice_id = pair.value ->> 0 AND said.deductible_pct > 0
    JOIN parsed_invoices AS doc ON doc.id = said.invoice_id
    JOIN parsed_invoices AS newcomer ON newcomer.id = pair.value ->> 1
    WHERE datetime(said.updated_at) < datetime(newcomer.parsed_at)
  `).all(JSON.stringify(pairs));
  const asked = new Map(found);
  for (const of of settledBefore) {
    const newcomer = found.get(of.id)?.of;
    if (!newcomer || found.has(newcomer.id)) continue;
    asked.delete(of.id);
    asked.set(newcomer.id, { repetition: likenessOf(newcomer, of), of });
  }
  return asked;
}

/** How much people have said can be deducted of a document, in percent. They say so of few documents, so all are read at once. */
export function settledByPeople(): Map<number, number> {
  const settled = sql<{ id: number; share: number }>(
    'SELECT invoice_id AS id, deductible_pct AS share FROM vat_doc_overrides WHERE deductible_pct IS NOT NULL',
  ).all();
  return new Map(settled.map(({ id, share }) => [id, share]));
}

/** The papers that people have put aside: of two that may be one purchase, they said that nothing can be deducted of this one. */
export function putAside(repeated: ReadonlyMap<number, Repeated>, settled = settledByPeople()): Set<number> {
  const aside = new Set<number>();
  for (const [id, { repetition, of }] of repeated) {
    if (repetition === 'sure' || !settled.has(id)) continue;
    if (settled.get(id) === 0) aside.add(id);
    else if (of && settled.get(of.id) === 0) aside.add(of.id);
  }
  return aside;
}
