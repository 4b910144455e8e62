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

interface Names {
  uidById: Map<unknown, string>;
  idByUid: Map<unknown, number>;
}

/** One for each build or merge. A table's names are read when the first is asked for: many merges have nothing to place. */
export class Maps {
  /** A local path that holds those bytes, or is about to. */
  readonly pathBySha = new Map<string, string>();
  readonly #mcIds: readonly number[];
  readonly #names = new Map<string, Names>();

  constructor({ mcIds }: VaultContext) {
    this.#mcIds = mcIds;
  }

  /** The vault uid of a row; for a payroll run its period, for a payment its idempotency key. */
  uidOf(table: string, id: unknown): string | null {
    return this.#namesIn(table).uidById.get(id) ?? null;
  }

  idOf(table: string, uid: unknown): number | null {
    return this.#namesIn(table).idByUid.get(uid) ?? null;
  }

  connectionOf(mcId: unknown): string | null {
    return this.uidOf(TARGETS.bank, mcId);
  }

  clientOf(connectionUid: string): number | null {
    return this.idOf(TARGETS.bank, connectionUid);
  }

  /** Takes note of a row that was just written, so that the next one may point at it. */
  learn(table: string, id: unknown, row: JsonRecord): void {
    const column = NAMING_COLUMNS.get(table);
    if (column) remember(this.#namesIn(table), id, row[column]);
  }

  /** Before rows are deleted: what pointed at them still has to be known by their names. */
  readAll(): void {
    for (const table of [TARGETS.bank, ...NAMING_COLUMNS.keys()]) this.#namesIn(table);
  }

  #namesIn(table: string): Names {
    return getOrCreate(this.#names, table, () => {
      const names: Names = { uidById: new Map(), idByUid: new Map() };
      for (const { id, uid } of this.#read(table)) remember(names, id, uid);
      return names;
    });
  }

  /** Only the company's own: a part or a reference must never lead into another company. */
  #read(table: string): { id: unknown; uid: unknown }[] {
    if (table === TARGETS.bank) {
      const banks = lite().filter(({ id }) => this.#mcIds.includes(id));
      return banks.map(({ id, connection_uid: uid }) => ({ id, uid }));
    }
    const column = NAMING_COLUMNS.get(table);
    if (!column || !columnsOf(table).has(column)) return [];
    const query = `SELECT id, ${column} AS uid FROM ${table} WHERE managed_client_id IN (${inList(this.#mcIds)}) ORDER BY id`;
    return sql<{ id: number; uid: unknown }>(query).all();
  }
}

function remember({ uidById, idByUid }: Names, id: unknown, uid: unknown): void {
  if (typeof id !== 'number' || typeof uid !== 'string' || !uid) return;
  uidById.set(id, uid);
  idByUid.set(uid, id);
}
