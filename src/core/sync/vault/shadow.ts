/**
 * What makes a merge three-way. `vault_shadow` holds each row's hash as last agreed between this device and the vault, and
 * the row itself where people can change it. `vault_foreign` holds the rows that could not be placed here, which every version
 * written here carries on.
 */
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import { assertStillHere, type VaultContext } from '#core/network/vault/state';
import { sql, uncounted, writeInSteps } from '#core/store/db';
import { chunk } from '#shared/collections';
import { type JsonRecord, parseJson, record, recordOrNull } from '#shared/values';

/** The shadow hash of a deleted row. */
export const DEL = 'DEL';

const ROWS_PER_STEP = 2000;

export interface ShadowEntry {
  tbl: string;
  rkey: string;
  hash: string;
  bank: string | null;
  /** The row as JSON, of a table whose rows are kept. */
  state?: string | null;
}

export interface Shadow extends Omit<ShadowEntry, 'state'> {
  /** Values that came with the row and have no place in the local one. They travel on unchanged. */
  extras: JsonRecord | null;
  /** Of a deleted row, what it was when this device deleted it, or kept it because it had changed here. */
  state: JsonRecord | null;
  /** Whether this device brought the row to the vault, or a change of it, or its deletion. */
  isSentHere: boolean;
  /** What this device's last change of the row was made on. */
  madeOn: JsonRecord | null;
}

export interface ForeignRow {
  tbl: string;
  rkey: string;
  /** The name of the part that it came in. */
  part: string;
  row: JsonRecord;
  reason: string | null;
}

type StoredShadow = ShadowEntry & { extras: string | null; sent_here: number; made_on: string | null };
type StoredForeign = Omit<ForeignRow, 'row'> & { row: string };

const SHADOW_SQL =
  'SELECT tbl, rkey, hash, bank, extras, state, sent_here, made_on FROM vault_shadow WHERE company_uid = ? AND tbl = ?';

function readShadow({ extras, state, sent_here, made_on, ...stored }: StoredShadow): Shadow {
  const rowOf = (json?: string | null) => recordOrNull(parseJson(json));
  const rows = { extras: rowOf(extras), state: rowOf(state), madeOn: rowOf(made_on) };
  return { ...stored, ...rows, isSentHere: Boolean(sent_here) };
}

/** The row as this device and the vault last agreed on it; null where they agreed on none, or it was not kept. */
export function agreedRow(shadow: Shadow | null): JsonRecord | null {
  return shadow && shadow.hash !== DEL ? shadow.state : null;
}

/** False for a row that was agreed before rows were kept, and that has changed here since. */
export function wasKept(shadow: Shadow | null): boolean {
  return !shadow || shadow.hash === DEL || shadow.state !== null;
}

export function shadowOf(companyUid: string, table: string, key: string): Shadow | null {
  const stored = sql<StoredShadow>(`${SHADOW_SQL} AND rkey = ?`).get(companyUid, table, key);
  return stored ? readShadow(stored) : null;
}

export function* shadowsOf(companyUid: string, table: string): Steps<Map<string, Shadow>> {
  const shadows = new Map<string, Shadow>();
  const rows = sql<StoredShadow>(SHADOW_SQL).iterate(companyUid, table);
  yield* eachInSteps(rows, ROWS_PER_STEP, (stored) => shadows.set(stored.rkey, readShadow(stored)));
  return shadows;
}

/** The keys of the rows that the vault holds, as far as this device knows. */
export function shadowKeys(companyUid: string, table: string): string[] {
  const query = 'SELECT rkey FROM vault_shadow WHERE company_uid = ? AND tbl = ? AND hash <> ?';
  return sql<string>(query).pluck().all(companyUid, table, DEL);
}

export function isLiveKey(companyUid: string, table: string, key: string): boolean {
  return (shadowOf(companyUid, table, key)?.hash ?? DEL) !== DEL;
}

/** Whether another company on this device shares the row, of a table that they have in common. */
export function isUsedElsewhere(companyUid: string, table: string, key: string): boolean {
  const query = `
    SELECT 1 FROM (SELECT DISTINCT lower(trim(tolvik_uid)) AS uid FROM managed_clients) AS company
    JOIN vault_shadow ON company_uid = uid AND tbl = ? AND rkey = ? WHERE uid <> ? AND hash <> ?`;
  return sql(query).get(table, key, companyUid, DEL) !== undefined;
}

/** After a merge. */
export function saveShadow(companyUid: string, entry: ShadowEntry, extras: JsonRecord = {}): void {
  const json = Object.keys(extras).length > 0 ? JSON.stringify(extras) : null;
  sql(
    `INSERT INTO vault_shadow (company_uid, tbl, rkey, hash, bank, extras, state)
     VALUES (@companyUid, @tbl, @rkey, @hash, @bank, @extras, @state)
     ON CONFLICT DO UPDATE SET hash = excluded.hash, bank = excluded.bank, extras = excluded.extras,
       state = iif(hash = excluded.hash, coalesce(excluded.state, state), excluded.state),
       sent_here = sent_here AND (hash = excluded.hash OR '${DEL}' NOT IN (hash, excluded.hash))`,
  ).run({ state: null, ...entry, companyUid, extras: json });
}

/** For rows that this device brought to the vault. The extras of earlier merges stay. */
export function agreeOnSent(companyUid: string, entries: readonly ShadowEntry[]): void {
  const upsert = sql(`
    INSERT INTO vault_shadow (company_uid, tbl, rkey, hash, bank, state, sent_here)
    VALUES (@companyUid, @tbl, @rkey, @hash, @bank, @state, 1)
    ON CONFLICT DO UPDATE SET hash = excluded.hash, bank = excluded.bank, state = coalesce(excluded.state, state),
      sent_here = sent_here OR hash <> excluded.hash, made_on = iif(hash = excluded.hash, made_on, state)
  `);
  for (const entry of entries) upsert.run({ state: null, ...entry, companyUid });
}

/** After a push. Each entry is true by itself, so a long list may be cut short. */
export function recordShadow(ctx: Pick<VaultContext, 'uid' | 'mcIds'>, entries: readonly ShadowEntry[]): Promise<void> {
  const write = (rows: readonly ShadowEntry[]) => {
    assertStillHere(ctx);
    uncounted(() => agreeOnSent(ctx.uid, rows));
  };
  return inTurns(writeInSteps(chunk(entries, ROWS_PER_STEP), 1, write));
}

export function foreignRows(companyUid: string, table: string): ForeignRow[] {
  return sql<StoredForeign>('SELECT tbl, rkey, part, row, reason FROM vault_foreign WHERE company_uid = ? AND tbl = ?')
    .all(companyUid, table)
    .map((stored) => ({ ...stored, row: record(parseJson(stored.row)) }));
}

/** Why the row was set aside; undefined for one that was not. */
export function whyAside(companyUid: string, table: string, key: string): string | null | undefined {
  const query = 'SELECT reason FROM vault_foreign WHERE company_uid = ? AND tbl = ? AND rkey = ?';
  return sql<string | null>(query).pluck().get(companyUid, table, key);
}

export function isForeign(companyUid: string, table: string, key: string): boolean {
  return whyAside(companyUid, table, key) !== undefined;
}

export function setAside(companyUid: string, { tbl, rkey, part, row, reason }: ForeignRow): void {
  sql('INSERT OR REPLACE INTO vault_foreign (company_uid, tbl, rkey, part, row, reason) VALUES (?, ?, ?, ?, ?, ?)').run(
    companyUid,
    tbl,
    rkey,
    part,
    JSON.stringify(row),
    reason,
  );
}

export function dropForeign(companyUid: string, table: string, key: string): void {
  sql('DELETE FROM vault_foreign WHERE company_uid = ? AND tbl = ? AND rkey = ?').run(companyUid, table, key);
}
