/**
 * The vault can take a commit whose answer is lost, or finds the app closed. This device then meets its own rows there.
 * `vault_sent` keeps what the last commit brought until it is answered, so that they do not pass for somebody else's.
 */
import { isTyped, joinRulesOf, KEPT_TABLES, withJson, withoutJson } from '#core/sharing/typed-tables';
import { sql, transaction, uncounted } from '#core/store/db';
import { indexBy, unique } from '#shared/collections';
import { stableStringify } from '#shared/stable-json';
import { isRecord, parseJson, record, recordOrNull } from '#shared/values';
import { typedDifferences } from './apply/typed-rows';
import { type PartBody, rowHash } from './parts';
import { agreedRow, agreeOnSent, type Shadow, type ShadowEntry, shadowOf } from './shadow';

export function forgetSent(companyUid: string): void {
  sql('DELETE FROM vault_sent WHERE company_uid = ?').run(companyUid);
}

export function noteSent(companyUid: string, rows: readonly ShadowEntry[]): void {
  const note = sql(`
    INSERT OR REPLACE INTO vault_sent (company_uid, tbl, rkey, hash, bank, state)
    VALUES (@companyUid, @tbl, @rkey, @hash, @bank, @state)`);
  const write = () => {
    forgetSent(companyUid);
    for (const row of rows) if (KEPT_TABLES.has(row.tbl)) note.run({ state: null, ...row, companyUid });
  };
  uncounted(() => transaction(write));
}

/** What is in the vault as this device sent it, and the rest as it was agreed before. */
function takenOf(before: unknown, mine: unknown, theirs: unknown): unknown {
  if (!isRecord(mine) || !isRecord(theirs)) return stableStringify(mine) === stableStringify(theirs) ? mine : before;
  const agreed = record(before);
  const fields = unique([...Object.keys(agreed), ...Object.keys(mine)]);
  return Object.fromEntries(fields.map((field) => [field, takenOf(agreed[field], mine[field], theirs[field]) ?? null]));
}

/** The row as it is now agreed. Others may have changed it since this device sent it. */
function agreedOn({ v: theirs }: PartBody['rows'][number], sent: ShadowEntry, before: Shadow | null): ShadowEntry[] {
  const mine = recordOrNull(parseJson(sent.state));
  if (!mine || !theirs) return !mine && !theirs ? [sent] : [];
  // Nobody else could name a row by the id that this device had just given it.
  if (!before && mine.vault_uid === sent.rkey) return [sent];
  // Others who close the same pay give its row the same status.
  if (!isTyped(sent.tbl)) return rowHash(theirs) === sent.hash ? [sent] : [];
  const rules = joinRulesOf(sent.tbl);
  const [agreed, ours, others] = [agreedRow(before), mine, theirs].map((row) => withoutJson(row, rules));
  const row = withJson(record(takenOf(agreed, ours, others)), rules);
  if (!row || typedDifferences(sent.tbl, agreedRow(before), row).length === 0) return [];
  return [{ ...sent, hash: rowHash(row), state: JSON.stringify(row) }];
}

/** Before a merge: what the vault took of an unanswered commit is agreed. */
export function settleSent(companyUid: string, parts: readonly PartBody[]): void {
  if (parts.length === 0) return;
  const sent = sql<ShadowEntry>('SELECT tbl, rkey, hash, bank, state FROM vault_sent WHERE company_uid = ?');
  const byKey = indexBy(sent.all(companyUid), ({ tbl, rkey }) => `${tbl} ${rkey}`);
  if (byKey.size === 0) return;
  const taken = parts.flatMap(({ table, rows }) =>
    rows.flatMap((row) => {
      const own = byKey.get(`${table} ${row.k}`);
      return own ? agreedOn(row, own, shadowOf(companyUid, table, row.k)) : [];
    }),
  );
  transaction(() => {
    agreeOnSent(companyUid, taken);
    forgetSent(companyUid);
  });
}
