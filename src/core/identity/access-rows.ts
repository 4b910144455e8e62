/** The table `account_access`: one row for each company that the service grants the signed-in person. */

import { entityMcIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';

/** A membership, the administrators' pass-through, or an older company key. */
export type AccessVia = 'member' | 'godmode' | 'key';

/** `frozen`: access has ended and the copy is read-only. `lazy`: listed for an administrator, not yet on this Mac. */
export type AccessState = 'active' | 'frozen' | 'lazy';

export interface AccessRow {
  company_uid: string;
  managed_client_id: number | null;
  person_uid: string;
  company_name: string | null;
  company_type: string | null;
  membership_uid: string | null;
  role: string | null;
  title: string | null;
  /** A JSON list of ability ids. */
  abilities: string;
  can_admin: number;
  via: AccessVia;
  state: AccessState;
  bank_kind: string | null;
  granted_at: string | null;
  frozen_at: string | null;
}

/** A row as the service has just confirmed it. */
export type GrantedRow = Omit<AccessRow, 'granted_at' | 'frozen_at' | 'state'> & { state: 'active' | 'lazy' };

/** Whoever's row it is. */
export function rowOfCompany(companyUid: string): AccessRow | null {
  return sql<AccessRow>('SELECT * FROM account_access WHERE company_uid = ?').get(companyUid.toLowerCase()) ?? null;
}

/** The person's row for the managed client's company; failing that, the one that names the managed client. */
export function rowOfManagedClient(personUid: string, mcId: number): AccessRow | null {
  const byCompany = sql<AccessRow>(
    `SELECT * FROM account_access
     WHERE person_uid = ? AND company_uid = (SELECT lower(trim(tolvik_uid)) FROM managed_clients WHERE id = ?)`,
  ).get(personUid, mcId);
  if (byCompany) return byCompany;
  return (
    sql<AccessRow>('SELECT * FROM account_access WHERE person_uid = ? AND managed_client_id = ?').get(
      personUid,
      mcId,
    ) ?? null
  );
}

/** Whether the service has listed the managed client's company for somebody else who signed in on this Mac. Nobody is null. */
export function isListedForAnother(personUid: string | null, mcId: number): boolean {
  const found = sql(
    `SELECT 1 FROM account_access
     WHERE person_uid IS NOT ? AND via <> 'key'
       AND company_uid = (SELECT lower(trim(tolvik_uid)) FROM managed_clients WHERE id = ?)`,
  ).get(personUid, mcId);
  return found !== undefined;
}

export function rowsOfPerson(personUid: string): AccessRow[] {
  return sql<AccessRow>('SELECT * FROM account_access WHERE person_uid = ? ORDER BY company_name').all(personUid);
}

export function saveGrantedRow(row: GrantedRow): void {
  sql(
    `INSERT OR REPLACE INTO account_access
       (company_uid, managed_client_id, person_uid, company_name, company_type, membership_uid, role, title,
        abilities, can_admin, via, state, bank_kind, granted_at, frozen_at, updated_at)
     VALUES
       (@company_uid, @managed_client_id, @person_uid, @company_name, @company_type, @membership_uid, @role, @title,
        @abilities, @can_admin, @via, @state, @bank_kind, @granted_at, NULL, CURRENT_TIMESTAMP)`,
  ).run({ ...row, granted_at: nowIso() });
}

export function markRowOpened(companyUid: string, mcId: number): void {
  sql(
    `UPDATE account_access SET managed_client_id = ?, state = 'active', updated_at = CURRENT_TIMESTAMP
     WHERE company_uid = ?`,
  ).run(mcId, companyUid);
}

export function markRowFrozen(companyUid: string): void {
  sql(
    `UPDATE account_access SET state = 'frozen', frozen_at = coalesce(frozen_at, CURRENT_TIMESTAMP), updated_at = CURRENT_TIMESTAMP
     WHERE company_uid = ?`,
  ).run(companyUid);
}

/** Turns access by an older company key into the pass-through. Answers whether there was any. */
export function retireKeyRows(): boolean {
  return (
    sql("UPDATE account_access SET via = 'godmode', updated_at = CURRENT_TIMESTAMP WHERE via = 'key'").run().changes > 0
  );
}

export function dropAccessRow(companyUid: string): void {
  sql('DELETE FROM account_access WHERE company_uid = ?').run(companyUid);
}

/** A company that is still on this Mac keeps its row: without one it would be open to everybody. */
export function dropAccessRows(personUid: string): void {
  sql(
    `DELETE FROM account_access WHERE person_uid = ?
       AND NOT EXISTS (SELECT 1 FROM managed_clients WHERE id = account_access.managed_client_id)`,
  ).run(personUid);
}

function accountIdsOf(rows: AccessRow[]): number[] {
  return unique(
    rows.flatMap(({ via, managed_client_id: mcId }) => (via === 'key' || mcId === null ? [] : entityMcIds(mcId))),
  );
}

/** Every bank of the companies that the person reaches by signing in. */
export function signedInAccountIds(personUid: string): number[] {
  return accountIdsOf(rowsOfPerson(personUid));
}

/** The same for all who have signed in on this Mac. */
export function everybodysAccountIds(): number[] {
  return accountIdsOf(sql<AccessRow>('SELECT * FROM account_access').all());
}
