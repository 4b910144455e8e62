/** Which local rows are the company's. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { storedMerchants } from '#core/ledger/categorize/merchants';
import { normString, plainKey } from '#core/ledger/categorize/rules';
import type { VaultContext } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import { shadowKeys } from '../shadow';
import { inList } from '../tables';
import type { TableSpec } from '../tables/specs';
import { VIRTUAL } from '../tables/virtual';

const ROWS_PER_STEP = 1000;

function* merchantKeys(ctx: VaultContext): Steps<string[]> {
  const ofCompany = `WHERE managed_client_id IN (${inList(ctx.mcIds)})`;
  const merchants = new Set<string>();
  const records = sql<string | null>(`SELECT data FROM bank_transactions ${ofCompany}`).pluck().iterate();
  yield* eachInSteps(records, ROWS_PER_STEP, (data) => {
    const { merchant, partnerName, narrative } = record(parseJson(data));
    merchants.add(normString(text(merchant || partnerName || narrative)));
  });
  const vendors = sql<string | null>(`SELECT DISTINCT vendor_name FROM parsed_invoices ${ofCompany}`).pluck().all();
  return unique([...merchants, ...vendors.map(normString)]).filter(Boolean);
}

/** Of a table that all companies share: the rows that this one uses, and those that it once agreed with the vault. */
function* sharedRows({ table, key: [column = ''], select }: TableSpec, ctx: VaultContext): Steps<JsonRecord[]> {
  const withKeys = (keys: string[]) =>
    sql<JsonRecord>(`SELECT * FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?))`).all(
      JSON.stringify(keys),
    );
  const agreed = shadowKeys(ctx.uid, table);
  if (table === 'merchant_categories') {
    const keys = new Set([...(yield* merchantKeys(ctx)), ...agreed.map(plainKey)]);
    const merchants = [...storedMerchants(ctx.primaryId).values()];
    return merchants.filter(({ norm_key }) => keys.has(plainKey(norm_key))).map(record);
  }

  const used = select ? sql<JsonRecord>(select.replaceAll('%MC%', inList(ctx.mcIds))).all() : [];
  const usedKeys = new Set(used.map((row) => row[column]));
  return [...used, ...withKeys(agreed.filter((key) => !usedKeys.has(key)))];
}

/** The primary's rows come first: where two banks hold a row of one key, that is the one which a merge writes. */
export function* rowsOfClients({ table, mcCol }: TableSpec, ctx: VaultContext): Generator<JsonRecord> {
  for (const mcId of ctx.mcIds) yield* sql<JsonRecord>(`SELECT * FROM ${table} WHERE ${mcCol} = ?`).iterate(mcId);
}

/** The rows of an ordinary table are read only as they are taken. */
export function* selectRows(spec: TableSpec, ctx: VaultContext): Steps<Iterable<JsonRecord>> {
  if (!spec.mcCol) return yield* sharedRows(spec, ctx);
  return VIRTUAL.get(spec.table)?.select(ctx.mcIds, ctx.primaryId) ?? rowsOfClients(spec, ctx);
}
