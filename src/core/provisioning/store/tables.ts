/** The rows of provisioning's tables, written alike for this Mac's changes, the service's answers and the log's entries. */
import { budgetChanged } from '#core/budget/change-notice';
import { sql } from '#core/store/db';
import { type JsonRecord, record, text, textOrNull } from '#shared/values';

export const PROV_TABLES = {
  'prov.item': 'prov_items',
  'prov.location': 'prov_locations',
  'prov.supplier': 'prov_suppliers',
  'prov.order': 'prov_orders',
  'prov.quote': 'prov_quotes',
  'prov.receipt': 'prov_receipts',
  'prov.move': 'prov_moves',
  'prov.count': 'prov_counts',
} as const;

export type ProvType = keyof typeof PROV_TABLES;

/** The columns beside a body, which are copies of its fields. */
const COPIES: Record<ProvType, (body: JsonRecord) => JsonRecord> = {
  'prov.item': ({ dept, cat, master }) => ({
    dept: textOrNull(dept),
    cat: textOrNull(cat),
    master: textOrNull(master),
  }),
  'prov.location': () => ({}),
  'prov.supplier': ({ name }) => ({ name }),
  'prov.order': ({ number, state, dept }) => ({ number: textOrNull(number), state, dept: textOrNull(dept) }),
  'prov.quote': (body) => ({
    order_qzid: textOrNull(record(body.for).order) || null,
    state: text(body.state) || 'requested',
  }),
  'prov.receipt': ({ order }) => ({ order_qzid: order }),
  'prov.move': ({ item }) => ({ item }),
  'prov.count': ({ location }) => ({ location }),
};

const DELETABLE: readonly ProvType[] = ['prov.item', 'prov.location', 'prov.supplier', 'prov.order'];
/** What happened stays as it was first told. */
const WRITTEN_ONCE: readonly ProvType[] = ['prov.receipt', 'prov.move', 'prov.count'];

export function hasDeleted(type: ProvType): boolean {
  return DELETABLE.includes(type);
}

/** Null when there is no such row. A deleted row keeps its revision. */
export function storedRev(type: ProvType, qzid: string): number | null {
  return sql<number>(`SELECT rev FROM ${PROV_TABLES[type]} WHERE qzid = ?`).pluck().get(qzid) ?? null;
}

/** Whether a record of this revision is to be stored. An equal one replaces. */
export function keep(type: ProvType, qzid: string, rev: number): boolean {
  return (storedRev(type, qzid) ?? rev) <= rev;
}

/** A deletion wins over the row that it finds, whatever their revisions. */
export function tombstone(type: ProvType, primary: number, qzid: string, rev: number, at: string): void {
  sql(
    `UPDATE ${PROV_TABLES[type]} SET deleted_at = ?, rev = max(rev, ?), updated_at = CURRENT_TIMESTAMP
     WHERE qzid = ? AND managed_client_id = ?`,
  ).run(at, rev, qzid, primary);
  budgetChanged(primary);
}

/** For what the company does not have. */
export function drop(type: 'prov.order' | 'prov.receipt', primary: number, qzid: string): void {
  sql(`DELETE FROM ${PROV_TABLES[type]} WHERE qzid = ? AND managed_client_id = ?`).run(qzid, primary);
  budgetChanged(primary);
}

/** Checks no revision. A row of another company is never taken over. Screens of orders and stock follow the budget's news. */
export function upsert(type: ProvType, primary: number, qzid: string, rev: number, body: object): void {
  const changing = {
    rev,
    body: JSON.stringify(body),
    ...COPIES[type](record(body)),
    ...(hasDeleted(type) && { deleted_at: null }),
  };
  const columns = Object.keys(changing);
  const replace = `UPDATE SET ${columns.map((name) => `${name} = @${name}`).join(', ')}, updated_at = CURRENT_TIMESTAMP
                   WHERE managed_client_id = @primary`;
  sql(
    `INSERT INTO ${PROV_TABLES[type]} (qzid, managed_client_id, ${columns.join(', ')})
     VALUES (@qzid, @primary, @${columns.join(', @')})
     ON CONFLICT (qzid) DO ${WRITTEN_ONCE.includes(type) ? 'NOTHING' : replace}`,
  ).run({ qzid, primary, ...changing });
  budgetChanged(primary);
}
