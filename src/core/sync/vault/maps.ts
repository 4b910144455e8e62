/** Translates between this device's row ids and the values under which rows travel. */
import { randomUUID } from 'node:crypto';
import type { VaultContext } from '#core/network/vault/state';
import { lite } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { columnsOf, inList } from './tables';
import { type Reference, UID_TABLES } from './tables/specs';

/** For each table that other rows point at, the column that names its rows on every device. */
const NAMING_COLUMNS = new Map([
  ...UID_TABLES.map((table) => [table, 'vault_uid'] as const),
  ['payroll_runs', 'period'],
  ['outgoing_payments', 'idempotency_key'],
]);

const TARGETS = { run: 'payroll_runs', payment: 'outgoing_payments', bank: 'managed_clients' };

export type RowReference = Exclude<Reference, { kind: 'file' }>;

export function targetOf(reference: RowReference): string {
  return reference.kind === 'uid' ? reference.table : TARGETS[reference.kind];
}

/** Gives a UUID to every row of the company that needs one and has none. */
export function ensureVaultUids(ctx: VaultContext): void {
  for (const table of UID_TABLES.filter((name) => columnsOf(name).has('vault_uid'))) {
    const query = `SELECT rowid FROM ${table} WHERE managed_client_id IN (${inList(ctx.mcIds)}) AND vault_uid IS NULL`;
    transaction(() => {
      for (const rowid of sql<number>(query).pluck().all()) {
        sql(`UPDATE ${table} SET vault_uid = ? WHERE rowid = ?`).run(randomUUID(), rowid);
      }
    });
  }
}

/** One for each build or merge. */
export class Maps {
  /** A local path that holds those bytes, or is about to. */
  readonly pathBySha = new Map<string, string>();
  readonly #uidById = new Map<string, Map<unknown, string>>();
  readonly #idByUid = new Map<string, Map<unknown, number>>();

  constructor({ mcIds }: VaultContext) {
    // Only the company's own banks: a part or a reference must never lead into another company.
    for (const { id, connection_uid } of lite()) {
      if (connection_uid && mcIds.includes(id)) this.#remember(TARGETS.bank, id, connection_uid);
    }
    for (const [table, column] of NAMING_COLUMNS) {
      if (!columnsOf(table).has(column)) continue;
      const query = `SELECT id, ${column} FROM ${table} WHERE managed_client_id IN (${inList(mcIds)}) ORDER BY id`;
      for (const row of sql<JsonRecord>(query).all()) this.learn(table, row.id, row);
    }
  }

  /** The vault uid of a row; for a payroll run its period, for a payment its idempotency key. */
  uidOf(table: string, id: unknown): string | null {
    return this.#uidById.get(table)?.get(id) ?? null;
  }

  idOf(table: string, uid: unknown): number | null {
    return this.#idByUid.get(table)?.get(uid) ?? null;
  }

  connectionOf(mcId: unknown): string | null {
    return this.uidOf(TARGETS.bank, mcId);
  }

  clientOf(connectionUid: string): number | null {
    return this.idOf(TARGETS.bank, connectionUid);
  }

  /** Takes note of a row that was just written, so that the next one may point at it. */
  learn(table: string, id: unknown, row: JsonRecord): void {
    const uid = row[NAMING_COLUMNS.get(table) ?? ''];
    if (typeof id === 'number' && typeof uid === 'string' && uid) this.#remember(table, id, uid);
  }

  #remember(table: string, id: number, uid: string): void {
    getOrCreate(this.#uidById, table, () => new Map()).set(id, uid);
    getOrCreate(this.#idByUid, table, () => new Map()).set(uid, id);
  }
}
