/** Facts of a managed client and settings, made to look like tables so that they travel like rows. */

import { merchantOf, storedMerchants, takeSharedMerchant } from '#core/ledger/categorize/merchants';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { textSetting } from '#core/store/settings';
import { BANK_SETTINGS, COMPANY_FIELDS } from '#shared/managed-client';
import { isOneOf, isPresent, type JsonRecord, record, recordOrNull, text, textOrNull } from '#shared/values';

/**
 * Stands in for an SQL table that does not exist as such. The rows these methods give have the
 * same shape as stored ones, with `managed_client_id` where the spec has a client column.
 */
export interface VirtualTable {
  columns: readonly string[];
  /**
   * `primaryId` is for what belongs to the whole company, `mcIds` for what each bank has.
   */
  select(mcIds: readonly number[], primaryId: number): JsonRecord[];
  find(mcId: number, values: JsonRecord): JsonRecord | null;
  write(mcId: number, values: JsonRecord): void;
}

const COMPANY_SETTINGS = ['accountant'];

/**
 * The id is renamed because the specs find rows by `managed_client_id`. Null when there is no such
 * client.
 */
function accountRow(mcId: number): JsonRecord | null {
  const query = `SELECT id AS managed_client_id, ${COMPANY_FIELDS.join(', ')} FROM managed_clients WHERE id = ?`;
  return sql<JsonRecord>(query).get(mcId) ?? null;
}

const accountFields: VirtualTable = {
  columns: ['managed_client_id', ...COMPANY_FIELDS],
  select: (mcIds) => mcIds.map(accountRow).filter(isPresent),
  find: accountRow,
  // Replaces all of `COMPANY_FIELDS` at once, so `values` must be the whole row and not just what
  // changed.
  write(mcId, values) {
    const assignments = COMPANY_FIELDS.map((field) => `${field} = ?`).join(', ');
    const facts = COMPANY_FIELDS.map((field) => textOrNull(values[field]));
    sql(`UPDATE managed_clients SET ${assignments} WHERE id = ?`).run(...facts, mcId);
  },
};

/**
 * For client 7, `accountant` is read at `accountant:7`. A setting that is not set gives no row.
 */
function settingRow(mcId: number, name: string): JsonRecord | null {
  const value = textSetting(`${name}:${mcId}`).get();
  return value === null ? null : { managed_client_id: mcId, name, value };
}

/** Only the named settings are ever read or written, whatever an incoming row says. */
function settingsVirtual(names: readonly string[], { perCompany }: { perCompany: boolean }): VirtualTable {
  return {
    columns: ['managed_client_id', 'name', 'value'],
    // With clients 3 and 5 and primary 3, a company setting yields at most the row of 3, a bank
    // setting those of both.
    select: (mcIds, primaryId) =>
      (perCompany ? [primaryId] : mcIds)
        .flatMap((mcId) => names.map((name) => settingRow(mcId, name)))
        .filter(isPresent),
    find: (mcId, { name }) => (isOneOf(name, names) ? settingRow(mcId, name) : null),
    // A row with an unknown name is dropped without an error.
    write(mcId, { name, value }) {
      if (isOneOf(name, names)) textSetting(`${name}:${mcId}`).set(text(value));
    },
  };
}

/** What is decided here serves every company on this device, and what arrives only the one that it came to. */
const merchants: VirtualTable = {
  columns: ['norm_key', 'category', 'source', 'updated_at'],
  select: (_mcIds, primaryId) => [...storedMerchants(primaryId).values()].map(record),
  find: (mcId, { norm_key }) => recordOrNull(merchantOf(mcId, text(norm_key))),
  // Without a company uid there is nobody to file the merchant under, so nothing is written.
  write(mcId, merchant) {
    const uid = companyUidOf(mcId);
    if (uid) takeSharedMerchant(uid, text(merchant.norm_key), merchant);
  },
};

/**
 * The names must match `table` in `SPECS`. `columnsOf` looks here before it asks SQLite.
 */
export const VIRTUAL: ReadonlyMap<string, VirtualTable> = new Map([
  ['account_fields', accountFields],
  ['company_settings', settingsVirtual(COMPANY_SETTINGS, { perCompany: true })],
  ['merchant_categories', merchants],
  ['bank_settings', settingsVirtual(BANK_SETTINGS, { perCompany: false })],
]);
