/**
 * Versions before this one kept only the hash of an agreed row. Whoever then changes it needs the row itself, so that what
 * colleagues change meanwhile can be joined with it.
 */
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import { once, type VaultContext, vaultCtx } from '#core/network/vault/state';
import { KEPT_TABLES } from '#core/sharing/typed-tables';
import { listEntities } from '#core/store/companies';
import { sql, uncounted } from '#core/store/db';
import { isPresent, type JsonRecord } from '#shared/values';
import { toPortable, withExtras } from './build/portable';
import { selectRows } from './build/select';
import { Maps } from './maps';
import { canonical, rowHash } from './parts';
import { DEL, shadowOf } from './shadow';
import { specOf } from './tables';
import type { TableSpec } from './tables/specs';

const ROWS_PER_STEP = 100;

function keepIfAgreed(ctx: VaultContext, spec: TableSpec, maps: Maps, local: JsonRecord): void {
  const portable = toPortable(spec, local, ctx, maps);
  const shadow = portable && shadowOf(ctx.uid, spec.table, portable.key);
  if (!portable || !shadow || shadow.state) return;
  const { key, row } = withExtras(spec, portable, shadow.extras);
  if (rowHash(row) !== shadow.hash) return;
  const keep = sql('UPDATE vault_shadow SET state = ? WHERE company_uid = ? AND tbl = ? AND rkey = ?');
  uncounted(() => keep.run(canonical(row), ctx.uid, spec.table, key));
}

function* keepAgreed(ctx: VaultContext, specs: readonly TableSpec[]): Steps {
  const maps = new Maps(ctx);
  for (const spec of specs) {
    yield* eachInSteps([...(yield* selectRows(spec, ctx))], ROWS_PER_STEP, (row) => keepIfAgreed(ctx, spec, maps, row));
  }
}

/**
 * For the first start after the update. A row that has changed here since it was agreed is kept with the next push. Every launch
 * looks for them, so it passes over a ledger's hundred thousand rows, which are never kept.
 */
export async function keepAgreedRows(): Promise<void> {
  const lacking = sql<string>(
    `SELECT DISTINCT tbl FROM vault_shadow
     WHERE company_uid = ? AND tbl IN (SELECT value FROM json_each(?)) AND state IS NULL AND hash <> ?`,
  ).pluck();
  const work = listEntities().map(({ id }) => {
    const ctx = vaultCtx(id, false);
    const tables = ctx ? lacking.all(ctx.uid, JSON.stringify([...KEPT_TABLES]), DEL) : [];
    const specs = tables.map(specOf).filter(isPresent);
    return ctx && specs.length > 0 && once(ctx.uid, () => inTurns(keepAgreed(ctx, specs)));
  });
  await Promise.all(work);
}
