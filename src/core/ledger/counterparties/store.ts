/** The counterparties that this device has met, shared by all its companies, and the transactions that point to them. */

import { emit } from '#bridge/events';
import { eachInSteps, type Steps } from '#core/base/steps';
import { sql } from '#core/store/db';
import type { Counterparty, CounterpartyRow } from './records';
import { withRelationship } from './relationship';
import { readProfile } from './stored-profile';

const ROWS_PER_STEP = 2000;

/** A condition on `counterparties` that keeps those of one managed client's transactions. Bind its id. */
export const OF_CLIENT =
  'EXISTS (SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND counterparty_uid = tolvik_uid)';

/** An answer that lacks one of these does not take away what is known. */
const KEPT_WHEN_ABSENT = ['bic', 'name', 'country', 'city', 'address', 'merchant_key', 'enrichment', 'enriched_at'];

export function broadcast(mcId: number): void {
  emit('counterpartiesChanged', mcId);
}

export function toCounterparty(row: CounterpartyRow): Counterparty {
  return {
    tolvikUid: row.tolvik_uid,
    kind: row.kind,
    iban: row.iban_norm,
    bic: row.bic,
    name: row.name,
    country: row.country,
    city: row.city,
    address: row.address,
    merchantKey: row.merchant_key,
    enrichment: readProfile(row.enrichment),
    enrichedAt: row.enriched_at,
    syncedAt: row.synced_at,
  };
}

/** The counterparty, if a transaction of the managed client points to it. */
export function rowOfClient(mcId: number, uid: string): CounterpartyRow | null {
  const query = `SELECT * FROM counterparties WHERE ${OF_CLIENT} AND tolvik_uid = ?`;
  return sql<CounterpartyRow>(query).get(mcId, uid) ?? null;
}

export function byLocalKey(key: string): CounterpartyRow | null {
  return sql<CounterpartyRow>('SELECT * FROM counterparties WHERE local_key = ? ORDER BY rowid').get(key) ?? null;
}

export function upsertLocal(row: Omit<CounterpartyRow, 'updated_at'>): void {
  sql(`
    INSERT INTO counterparties (tolvik_uid, kind, local_key, iban_norm, synced_at, ${KEPT_WHEN_ABSENT.join(', ')})
    VALUES (@tolvik_uid, @kind, @local_key, @iban_norm, @synced_at, @${KEPT_WHEN_ABSENT.join(', @')})
    ON CONFLICT (tolvik_uid) DO UPDATE SET
      kind = excluded.kind, local_key = excluded.local_key, iban_norm = excluded.iban_norm,
      synced_at = excluded.synced_at, updated_at = CURRENT_TIMESTAMP,
      ${KEPT_WHEN_ABSENT.map((column) => `${column} = coalesce(excluded.${column}, ${column})`).join(', ')}
  `).run(row);
}

/** Once companies have left this device. Among those whom they paid are people, with their accounts. */
export function forgetUnusedCounterparties(): void {
  sql(`
    DELETE FROM counterparties WHERE tolvik_uid NOT IN
      (SELECT counterparty_uid FROM bank_transactions WHERE counterparty_uid IS NOT NULL)
  `).run();
}

export function assignCounterparty(mcId: number, transferIds: readonly string[], uid: string): void {
  const update = sql(
    'UPDATE bank_transactions SET counterparty_uid = ? WHERE managed_client_id = ? AND transfer_id = ?',
  );
  for (const transferId of transferIds) update.run(uid, mcId, transferId);
}

export function counterpartyFor(mcId: number, transferId: string): Counterparty | null {
  const row = sql<CounterpartyRow>(`
    SELECT party.* FROM bank_transactions AS txn JOIN counterparties AS party ON party.tolvik_uid = txn.counterparty_uid
    WHERE txn.managed_client_id = ? AND txn.transfer_id = ?
  `).get(mcId, transferId);
  return row ? withRelationship(toCounterparty(row)) : null;
}

export function listCounterparties(mcId: number): Counterparty[] {
  return sql<CounterpartyRow>(`SELECT * FROM counterparties WHERE ${OF_CLIENT} ORDER BY name`)
    .all(mcId)
    .map(toCounterparty);
}

/** The counterparty uid by transfer id. */
export function* txnCounterpartyMap(mcId: number): Steps<Record<string, string>> {
  const rows = sql<{ id: string; uid: string }>(`
    SELECT transfer_id AS id, counterparty_uid AS uid FROM bank_transactions
    WHERE managed_client_id = ? AND counterparty_uid IS NOT NULL
  `).iterate(mcId);
  const byTransfer: Record<string, string> = Object.create(null);
  yield* eachInSteps(rows, ROWS_PER_STEP, ({ id, uid }) => {
    byTransfer[id] = uid;
  });
  return byTransfer;
}
