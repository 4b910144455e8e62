/** Which local rows are the company's. */
import { normString } from '#core/ledger/categorize/rules';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import { shadowKeys } from '../shadow';
import type { VaultContext } from '../state';
import { inList } from '../tables';
import type { TableSpec } from '../tables/specs';
import { VIRTUAL } from '../tables/virtual';

function merchantKeys(ctx: VaultContext): string[] {
  const ofCompany = `WHERE managed_client_id IN (${inList(ctx.mcIds)})`;
  const merchants = sql<string | null>(`SELECT data FROM bank_transactions ${ofCompany}`)
    .pluck()
    .all()
    .map((data) => {
      const { merchant, partnerName, narrative } = record(parseJson(data));
      return text(merchant || partnerName || narrative);
    });
  const vendors = sql<string | null>(`SELECT DISTINCT vendor_name FROM parsed_invoices ${ofCompany}`).pluck().all();
  return unique([...merchants, ...vendors].map(normString)).filter(Boolean);
}

/** Of a table that all companies share: the rows that this one uses, and those that it once agreed with the vault. */
function sharedRows({ table, key: [column = ''], select }: TableSpec, ctx: VaultContext): JsonRecord[] {
  const withKeys = (keys: string[]) =>
    sql<JsonRecord>(`SELECT * FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?))`).all(
      JSON.stringify(keys),
    );
  const agreed = shadowKeys(ctx.uid, table);
  if (table === 'merchant_categories') return withKeys([...merchantKeys(ctx), ...agreed]);

  const used = select ? sql<JsonRecord>(select.replaceAll('%MC%', inList(ctx.mcIds))).all() : [];
  const usedKeys = new Set(used.map((row) => row[column]));
  return [...used, ...withKeys(agreed.filter((key) => !usedKeys.has(key)))];
}

/** The primary's rows come first: where two banks hold a row of one key, that is the one which a merge writes. */
export function selectRows(spec: TableSpec, ctx: VaultContext): JsonRecord[] {
  const { table, mcCol } = spec;
  const virtual = VIRTUAL.get(table);
  if (virtual) return virtual.select(ctx.mcIds, ctx.primaryId);
  if (!mcCol) return sharedRows(spec, ctx);
  return ctx.mcIds.flatMap((mcId) => sql<JsonRecord>(`SELECT * FROM ${table} WHERE ${mcCol} = ?`).all(mcId));
}
