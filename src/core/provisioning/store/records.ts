/** Reads provisioning's tables. Their rows lie under the company's primary; each reader takes any of its managed clients. */
import { waitsForItsWriter } from '#core/sharing/outbox/batch';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import type { Row } from '#shared/budget/plan/records';
import { indexBy } from '#shared/collections';
import {
  readCount,
  readItem,
  readOrder,
  readPlace,
  readQuote,
  readReceipt,
  readStockMove,
  readSupplier,
} from '#shared/provisioning/bodies';
import { COUNTING } from '#shared/provisioning/order/states';
import { distinctReceipts } from '#shared/provisioning/receiving';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { isOneOf, isRecord, type JsonRecord, parseJson, record } from '#shared/values';
import { hasDeleted, PROV_TABLES, type ProvType } from './tables';

const READERS = {
  'prov.item': readItem,
  'prov.location': readPlace,
  'prov.supplier': readSupplier,
  'prov.order': readOrder,
  'prov.quote': readQuote,
  'prov.receipt': readReceipt,
  'prov.move': readStockMove,
  'prov.count': readCount,
};

export type RowOf<Type extends ProvType> = Row<ReturnType<(typeof READERS)[Type]>>;

/**
 * The live rows in the order in which they were first stored; those with one `value` in the column `where`, if given.
 * A body that cannot be read is passed over. Pause between rows only in a snapshot.
 */
export function* eachRow<Type extends ProvType>(
  mcId: number,
  type: Type,
  where?: { column: 'qzid' | 'order_qzid'; value: string },
): Generator<RowOf<Type>> {
  // The plus keeps the index out of a whole reading, which would then have to be sorted before its first row.
  const company = where ? `managed_client_id = @primary AND ${where.column} = @value` : '+managed_client_id = @primary';
  const live = hasDeleted(type) ? 'AND deleted_at IS NULL' : '';
  const rows = sql<Row<string>>(
    `SELECT qzid, rev, body FROM ${PROV_TABLES[type]} WHERE ${company} ${live} ORDER BY rowid`,
  );
  for (const { qzid, rev, body } of rows.iterate({ primary: primaryOf(mcId), value: where?.value })) {
    const parsed = parseJson(body);
    if (isRecord(parsed)) yield { qzid, rev, body: READERS[type](parsed) } as RowOf<Type>;
  }
}

function ofOrder(order: string | undefined) {
  return order === undefined ? undefined : ({ column: 'order_qzid', value: order } as const);
}

export function itemsOf(mcId: number) {
  return [...eachRow(mcId, 'prov.item')];
}

export function locationsOf(mcId: number) {
  return [...eachRow(mcId, 'prov.location')];
}

export function suppliersOf(mcId: number) {
  return [...eachRow(mcId, 'prov.supplier')];
}

/** Tells who the company's orders are from. */
export function orderSupplierReader(mcId: number): (order: OrderBody) => string | null {
  const suppliers = indexBy(suppliersOf(mcId), ({ qzid }) => qzid);
  return ({ supplier, supplier_name }) => suppliers.get(supplier ?? '')?.body.name ?? supplier_name ?? null;
}

export function quotesOf(mcId: number, order?: string) {
  return [...eachRow(mcId, 'prov.quote', ofOrder(order))];
}

export function receiptsOf(mcId: number, order?: string) {
  return distinctReceipts([...eachRow(mcId, 'prov.receipt', ofOrder(order))]);
}

export function itemOf(mcId: number, qzid: string): RowOf<'prov.item'> | null {
  const [item] = eachRow(mcId, 'prov.item', { column: 'qzid', value: qzid });
  return item ?? null;
}

export function orderOf(mcId: number, qzid: string): OrderRow | null {
  const [order] = eachRow(mcId, 'prov.order', { column: 'qzid', value: qzid });
  return order ?? null;
}

/** How many provisioning entries wait to be sent, and the orders that they concern. Not those that a colleague left here. */
export function pendingProv(mcId: number): { entries: number; orders: Set<string> } {
  const isLeft = waitsForItsWriter();
  const waiting = sql<Pick<OutboxRow, 'actor' | 'company_uid' | 'type'> & { concerned: string | null }>(
    `SELECT actor, company_uid, type, CASE type
       WHEN 'prov.order' THEN object
       WHEN 'prov.receipt' THEN (SELECT order_qzid FROM prov_receipts WHERE qzid = object)
     END AS concerned
     FROM entries_outbox WHERE status = 'queued' AND company_uid = ? AND type GLOB 'prov.*'`,
  )
    .all(companyUidOf(primaryOf(mcId)))
    .filter((row) => !isLeft(row));
  return { entries: waiting.length, orders: new Set(waiting.flatMap(({ concerned }) => concerned ?? [])) };
}

/** A trip's preference sheets as this Mac changed them, while the service does not have them so. */
export function waitingSheets(mcId: number, period: string): JsonRecord[] {
  const waiting = sql<{ object: string; body: string | null }>(
    "SELECT object, body FROM entries_outbox WHERE status = 'queued' AND company_uid = ? AND type = 'prov.prefs' ORDER BY id",
  ).all(companyUidOf(primaryOf(mcId)));
  const sheets = waiting.map(({ object, body }) => ({ ...record(parseJson(body)), prefs: object }));
  return sheets.filter((sheet: JsonRecord) => sheet.period === period);
}

/** The orders that this Mac counts as committed while their entries still wait. */
export function queuedApprovedOrders(mcId: number): number {
  const bodies = [...pendingProv(mcId).orders].map((order) => orderOf(mcId, order)?.body);
  return bodies.filter((body) => isOneOf(body?.state, COUNTING) && body?.approvals?.length).length;
}
