/**
 * A company is every managed client that carries one company uid; each of them is one of its banks. The primary can
 * change (a new grant, a removed bank), so nothing here is cached and callers ask again rather than keep it.
 */
import { companyName } from '#shared/company-groups';
import { COMPANY_FIELDS, companyUidOf, type ManagedClient, normalizeCompanyUid } from '#shared/managed-client';
import { placeholders, sql } from '../db';
import { get, list, type ManagedClientPatch, update } from '../managed-clients';

export interface CompanyEntity {
  /** Trimmed and in lower case. Null for a managed client that is a company of its own. */
  uid: string | null;
  primaryId: number;
  /** The primary first, then the others by id. */
  mcIds: number[];
}

export type LiteClient = Pick<ManagedClient, 'id' | 'tolvik_uid' | 'connection_uid' | 'label'>;

/** Every managed client by id, without the cost of full records. */
export function lite(): LiteClient[] {
  return sql<LiteClient>('SELECT id, tolvik_uid, connection_uid, label FROM managed_clients ORDER BY id').all();
}

/** The managed client that the signed-in person's access record names for the company. */
function grantedClientId(uid: string): number | null {
  try {
    const query = 'SELECT managed_client_id FROM account_access WHERE company_uid = ?';
    return sql<number | null>(query).pluck().get(uid) ?? null;
  } catch {
    // The table is missing after a failed migration; the companies must still be listed.
    return null;
  }
}

function membersOf(uid: string, clients: LiteClient[]): number[] {
  const ids = clients.filter((client) => companyUidOf(client) === uid).map((client) => client.id);
  const granted = ids.length > 1 ? grantedClientId(uid) : null;
  return granted !== null && ids.includes(granted) ? [granted, ...ids.filter((id) => id !== granted)] : ids;
}

/** The managed client that the person's grant names when it is one of the company's, else the lowest id. */
export function primaryIdForUid(uid: string | null | undefined): number | null {
  const companyUid = normalizeCompanyUid(uid);
  return companyUid ? (membersOf(companyUid, lite())[0] ?? null) : null;
}

export function entityOf(mcId: number): CompanyEntity {
  const clients = lite();
  const uid = companyUidOf(clients.find((client) => client.id === mcId));
  const mcIds = uid ? membersOf(uid, clients) : [mcId];
  return { uid, primaryId: mcIds[0] ?? mcId, mcIds };
}

export function primaryOf(mcId: number): number {
  return entityOf(mcId).primaryId;
}

export function isPrimary(mcId: number): boolean {
  return primaryOf(mcId) === mcId;
}

export function entityMcIds(mcId: number): number[] {
  return entityOf(mcId).mcIds;
}

/** The managed clients that a company-wide query covers. */
export function scopeIds(mcId: number): number[] {
  return entityMcIds(mcId);
}

/** A condition that keeps a query to the company's banks. `column` is a name from our own code, never from outside. */
export function scopeSql(mcId: number, column = 'managed_client_id'): { sql: string; args: number[] } {
  const args = scopeIds(mcId);
  return { sql: args.length === 1 ? `${column} = ?` : `${column} IN (${placeholders(args)})`, args };
}

/** The records of the company's banks, the primary first. */
export function companyBanks(mcId: number): ManagedClient[] {
  return entityMcIds(mcId).flatMap((id) => get(id) ?? []);
}

/** Each company once, as its primary, at the place of its alphabetically first bank. */
export function listEntities(): ManagedClient[] {
  const clients = list();
  const primaryIds = new Set(clients.map((client) => primaryOf(client.id)));
  return [...primaryIds].flatMap((id) => clients.find((client) => client.id === id) ?? []);
}

export function companyNameOf(mcId: number): string {
  return companyName(companyBanks(mcId)) || (get(mcId)?.label ?? '');
}

/** Copies the company facts that the patch carries to the company's other banks. */
export function propagateCompanyFields(mcId: number, patch: ManagedClientPatch): void {
  const carried = COMPANY_FIELDS.filter((field) => field in patch);
  if (carried.length === 0) return;
  const facts = Object.fromEntries(carried.map((field) => [field, patch[field]]));
  for (const id of entityMcIds(mcId)) {
    if (id !== mcId) update(id, facts);
  }
}
