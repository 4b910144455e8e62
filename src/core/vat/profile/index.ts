/** The VAT profile in force: the one a person saved, or else the one read from the company's records. */
import { markDirtyLazy } from '#core/sharing/changed';
import { savedFrom } from '#core/sharing/opened';
import { WHOLE_COMPANY } from '#core/sharing/typed-tables';
import { primaryOf } from '#core/store/companies';
import { databaseNow, sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { isPresent, type JsonRecord, parseJson, record, recordOrNull, text } from '#shared/values';
import { profileConfirmed } from '../law/activities';
import { clean, cleanRules } from './clean';
import { deriveVatProfile } from './derive';
import type { SupplierRule, VatProfile, VatProfileInput } from './record';

function storedFor(primary: number) {
  const row = sql<{ body: string; updated_at: string; updated_by: string | null }>(
    'SELECT body, updated_at, updated_by FROM vat_profiles WHERE managed_client_id = ?',
  ).get(primary);
  const body = recordOrNull(parseJson(row?.body));
  if (!row || !body) return null;
  // Earlier releases leave the mark on a profile that was joined with a colleague's rules.
  const { rulesOnly, ...profile } = body;
  return { ...row, body: isPresent(profile.taxable) ? profile : body };
}

export function getVatProfile(mcId: number): VatProfile {
  const primary = primaryOf(mcId);
  const row = storedFor(primary);
  if (!row) return deriveVatProfile(primary);
  const { body, updated_at, updated_by } = row;
  if (body.rulesOnly) return { ...deriveVatProfile(primary), supplierRules: cleanRules(body.supplierRules) };
  return { ...clean(body, primary), updatedAt: updated_at, updatedBy: updated_by };
}

function store(mcId: number, body: object, by: string | null, at = databaseNow()): VatProfile {
  const primary = primaryOf(mcId);
  sql(`
    INSERT INTO vat_profiles (managed_client_id, body, rev, updated_by, updated_at) VALUES (?, ?, 1, ?, ?)
    ON CONFLICT (managed_client_id) DO UPDATE SET
      body = excluded.body, rev = rev + 1, updated_by = excluded.updated_by, updated_at = excluded.updated_at
  `).run(primary, JSON.stringify(body), by, at);
  markDirtyLazy(primary, 'vat-profile');
  return getVatProfile(primary);
}

/** The profile as the vault has it. */
function rowOf(mcId: number, input: VatProfileInput): JsonRecord {
  const { mcId: _mcId, updatedAt: _updatedAt, updatedBy: _updatedBy, ...body } = clean(input, mcId);
  return { body: JSON.stringify(body) };
}

/**
 * An input that says nothing of supplier rules keeps those in force. `opened` is the profile as the form was opened with it,
 * and what others have changed since stays.
 */
export function saveVatProfile(
  mcId: number,
  { opened, ...input }: VatProfileInput & { opened?: VatProfileInput | null },
  by: string | null,
): VatProfile {
  return transaction(() => {
    const now = getVatProfile(mcId);
    const { supplierRules } = now;
    const saved = savedFrom(
      { companyUid: companyUidOf(primaryOf(mcId)), kind: 'vat_profiles', object: WHOLE_COMPANY },
      {
        opened: opened && rowOf(mcId, { supplierRules, ...opened }),
        typed: rowOf(mcId, { supplierRules, ...input }),
        now: profileConfirmed(now) ? rowOf(mcId, now) : null,
      },
    );
    return store(mcId, record(parseJson(text(saved.body))), by);
  });
}

/** Changes the profile that somebody has saved. It stays saved by whom it was, and when. `revise` answers null to leave it. */
export function reviseVatProfile(mcId: number, revise: (body: JsonRecord) => JsonRecord | null): void {
  const row = storedFor(primaryOf(mcId));
  const body = row && !row.body.rulesOnly && revise(row.body);
  if (body) store(mcId, body, row.updated_by, row.updated_at);
}

/** Whoever stores rules confirms no profile, neither a derived one nor anew what somebody has saved. */
export function saveSupplierRules(mcId: number, rules: SupplierRule[], by: string | null): void {
  const supplierRules = cleanRules(rules);
  if (profileConfirmed(getVatProfile(mcId))) reviseVatProfile(mcId, (body) => ({ ...body, supplierRules }));
  else store(mcId, { rulesOnly: true, supplierRules }, by);
}
