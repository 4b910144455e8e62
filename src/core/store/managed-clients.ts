import { randomInt } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { idSegment, OWNER_ONLY, readTextFile, removePath, userDataPath, writeFileAtomic } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { NETWORK_API_URL } from '#shared/addresses';
import { DEFAULT_PORTAL_URL, isBankKindShape, portalUrlOf } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { normalizeCompanyUid } from '#shared/managed-client';
import { idOf, isUuid, parseJson } from '#shared/values';
import { sql } from './db';
import { canEncrypt, decryptText, encryptText } from './secret-files';

const DEFAULT_CRM = NETWORK_API_URL;
const DEFAULT_BANK_KIND = 'tolvik';

/** Settings keys of the form "<prefix>:<id>" that belong to one managed client. */
export const ACCOUNT_SETTING_PREFIXES = [
  'netsync',
  'annot-key',
  'accountant',
  'wallet_layout',
  'lanternwick_profile',
  'lanternwick_funding',
  'lanternwick_balances',
  'paydir_last_pass',
  'paydir_published',
  'attachments_parsed',
  'machine_restore',
  'internal_sweep',
  'card_fx_sweep',
  'bank_ownership',
  'bank_evidence',
  'bank_add_pending',
] as const;

/** Settings keys of the form "<scope>:<id>:<rest>" that belong to one managed client. */
export const ACCOUNT_SETTING_SCOPES = [
  'missingdoc',
  'missingdoc-batch',
  'link',
  'topay:acts',
  'topay:no-order',
] as const;

/** The fields that `update` changes. */
export const EDITABLE_FIELDS = [
  'label',
  'color',
  'crm_base_url',
  'crm_email',
  'bank_url',
  'bank_kind',
  'legal_name',
  'registration_number',
  'vat_number',
  'tolvik_uid',
  'vat_country',
] as const;

/** An absent or null field keeps its value; empty text blanks it. */
export type ManagedClientPatch = Partial<Record<(typeof EDITABLE_FIELDS)[number], string | null>>;
export type NewManagedClient = ManagedClientPatch & { label: string; crm_email: string };

type ManagedClientRow = Omit<ManagedClient, 'bank_kind' | 'crm_logged_in' | 'counts' | 'total_open_amount'> & {
  bank_kind: string | null;
};

const withoutSession = perRun(() => new Set<number>());

/** Keeps any well-shaped kind, so that a bank added by a newer version survives a visit from this one. */
export function normalizeBankKind(value: string | null | undefined): string {
  const kind = (value ?? '').trim().toLowerCase();
  return isBankKindShape(kind) ? kind : DEFAULT_BANK_KIND;
}

/** A partner portal always has its catalogue address; every other kind takes the given one. */
function bankUrlFor(kind: string, given?: string | null): string | null {
  const fixed = kind === DEFAULT_BANK_KIND ? null : portalUrlOf(kind);
  return fixed ?? (given?.trim() || null);
}

function rowToManaged(row: ManagedClientRow): ManagedClient {
  return {
    id: row.id,
    label: row.label,
    color: row.color,
    crm_base_url: row.crm_base_url,
    crm_email: row.crm_email,
    bank_url: row.bank_url,
    bank_kind: normalizeBankKind(row.bank_kind),
    connection_uid: row.connection_uid,
    bank_partition: row.bank_partition,
    legal_name: row.legal_name,
    registration_number: row.registration_number,
    vat_number: row.vat_number,
    tolvik_uid: row.tolvik_uid,
    vat_country: row.vat_country,
    crm_logged_in: hasSession(row.id),
    last_sync_at: row.last_sync_at,
    counts: { overdue: 0, due_today: 0, due_soon: 0, upcoming: 0, total_open: 0 },
    total_open_amount: 0,
  };
}

export function list(): ManagedClient[] {
  return sql<ManagedClientRow>('SELECT * FROM managed_clients ORDER BY label COLLATE NOCASE, id')
    .all()
    .map(rowToManaged);
}

export function get(id: number): ManagedClient | null {
  const row = sql<ManagedClientRow>('SELECT * FROM managed_clients WHERE id = ?').get(id);
  return row ? rowToManaged(row) : null;
}

export function getOrThrow(id: number): ManagedClient {
  const client = get(id);
  if (!client) throw new Error('Unknown managed client');
  return client;
}

/** Each holds a file or a folder that is named after a managed client's id. */
const FOLDERS_BY_ID = ['managed-clients', 'bank-connectors', 'bank-creds', 'sessions'];

/** A new or restored database knows nothing of the ids under which other companies' files and tokens still lie. */
function unusedId(): number {
  const dealt = sql<number>("SELECT seq FROM sqlite_sequence WHERE name = 'managed_clients'").pluck().get() ?? 0;
  const names = FOLDERS_BY_ID.map((name) => userDataPath(name)).flatMap((folder) =>
    existsSync(folder) ? readdirSync(folder) : [],
  );
  return Math.max(dealt, ...names.map((name) => idOf(name.replace(/\.bin$/, '')))) + 1;
}

export function add(input: NewManagedClient): ManagedClient {
  const label = input.label.trim();
  const email = input.crm_email.trim();
  if (!label) throw new Error('Label is required');
  if (!email) throw new Error('CRM email is required');
  const kind = normalizeBankKind(input.bank_kind);
  const { lastInsertRowid } = sql(`
    INSERT INTO managed_clients (id, label, color, crm_base_url, crm_email, bank_url, bank_kind, bank_partition,
      legal_name, registration_number, vat_number, tolvik_uid, vat_country)
    VALUES (@id, @label, @color, @crm_base_url, @crm_email, @bank_url, @bank_kind, @bank_partition,
      @legal_name, @registration_number, @vat_number, @tolvik_uid, @vat_country)
  `).run({
    id: unusedId(),
    label,
    color: input.color ?? null,
    crm_base_url: input.crm_base_url || DEFAULT_CRM,
    crm_email: email,
    bank_url: bankUrlFor(kind, input.bank_url) ?? DEFAULT_PORTAL_URL,
    bank_kind: kind,
    bank_partition: `persist:bank-${now()}-${randomInt(1_000_000)}`,
    legal_name: input.legal_name?.trim() || null,
    registration_number: input.registration_number?.trim() || null,
    vat_number: input.vat_number?.trim() || null,
    tolvik_uid: input.tolvik_uid?.trim() || null,
    vat_country: input.vat_country?.trim().toUpperCase() || null,
  });
  return getOrThrow(Number(lastInsertRowid));
}

export function update(id: number, patch: ManagedClientPatch): ManagedClient {
  const current = getOrThrow(id);
  const kind = patch.bank_kind ? normalizeBankKind(patch.bank_kind) : null;
  const changes: ManagedClientPatch = {
    ...patch,
    bank_kind: kind,
    bank_url: bankUrlFor(kind ?? current.bank_kind) ?? patch.bank_url,
    vat_country: patch.vat_country?.trim().toUpperCase(),
  };
  const assignments = EDITABLE_FIELDS.map((field) => `${field} = coalesce(?, ${field})`).join(', ');
  const values = EDITABLE_FIELDS.map((field) => changes[field] ?? null);
  sql(`UPDATE managed_clients SET ${assignments} WHERE id = ?`).run(...values, id);
  return getOrThrow(id);
}

export function setLastSync(id: number, iso: string | null): void {
  sql('UPDATE managed_clients SET last_sync_at = ? WHERE id = ?').run(iso, id);
}

/** The company under which a managed client's changes are shared; null when they stay on this Mac. */
export function companyUidOf(mcId: number): string | null {
  try {
    const stored = sql<string | null>('SELECT tolvik_uid FROM managed_clients WHERE id = ?').pluck().get(mcId);
    const uid = normalizeCompanyUid(stored);
    return isUuid(uid) ? uid : null;
  } catch (error) {
    log.warn(`[sync] mc=${mcId}: company not read — ${errorText(error, 120)}`);
    return null;
  }
}

export function setTolvikUid(id: number, uid: string | null): void {
  sql('UPDATE managed_clients SET tolvik_uid = ? WHERE id = ?').run(uid, id);
}

export function setConnectionUid(id: number, uid: string | null): void {
  sql('UPDATE managed_clients SET connection_uid = ? WHERE id = ?').run(uid, id);
}

/** The managed client's own folder, or a path inside it. Nothing is created. */
export function clientFolder(id: number, ...inside: string[]): string {
  return userDataPath('managed-clients', idSegment(id), ...inside);
}

/** Read from the live schema, so that a table added later joins the removal without a change here. */
export function perAccountTables(): string[] {
  return sql<string>(`
    SELECT name FROM sqlite_schema AS owner
    WHERE type = 'table' AND name NOT GLOB 'sqlite_*' AND name <> 'managed_clients'
      AND EXISTS (SELECT 1 FROM pragma_table_info(owner.name) WHERE name = 'managed_client_id')
    ORDER BY rowid
  `)
    .pluck()
    .all();
}

function sessionPath(id: number): string {
  return userDataPath('sessions', `${idSegment(id)}.bin`);
}

/** Saves the back-office session. The core never looks inside it. */
export function setSession(id: number, blob: unknown): void {
  if (!canEncrypt()) throw new Error('Secure storage unavailable; refusing to persist session in plaintext.');
  writeFileAtomic(sessionPath(id), encryptText(JSON.stringify(blob)), OWNER_ONLY);
  withoutSession().delete(id);
}

/** Null when there is no saved session, or none that can be read. */
export function getSession(id: number): unknown {
  try {
    const stored = readTextFile(sessionPath(id));
    return stored === null ? null : parseJson(decryptText(stored));
  } catch {
    return null;
  }
}

/** Nearly no client has one, and every read of a client asks, so the disk is asked only once about a missing file. */
function hasSession(id: number): boolean {
  if (withoutSession().has(id)) return false;
  if (!existsSync(sessionPath(id))) withoutSession().add(id);
  return getSession(id) !== null;
}

export function clearSession(id: number): void {
  removePath(sessionPath(id));
}
