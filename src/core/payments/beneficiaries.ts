/** The company's saved payees. */
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { compactIban, hasIbanShape } from '#shared/iban';
import { compareText } from '#shared/text';
import { text, textOrNull, trimmedOrNull } from '#shared/values';

export interface SavedBeneficiary {
  id: number;
  name: string;
  iban: string;
  bic: string | null;
  bank: string | null;
  currency: string | null;
  lastUsedAt: string | null;
  /** The payee's company on the network service. */
  tolvikUid: string | null;
}

export type NewBeneficiary = Pick<SavedBeneficiary, 'name' | 'iban'> &
  Partial<Pick<SavedBeneficiary, 'bic' | 'bank' | 'currency' | 'tolvikUid'>>;

/** Each IBAN once, as the primary bank holds it if it does. The last used come first, then by name. */
export function listBeneficiaries(mcId: number): SavedBeneficiary[] {
  const scope = scopeSql(mcId);
  const saved = sql<SavedBeneficiary>(
    `SELECT id, name, iban, bic, bank, currency, last_used_at AS lastUsedAt, tolvik_uid AS tolvikUid
     FROM saved_beneficiaries WHERE ${scope.sql}
     ORDER BY managed_client_id = ? DESC, last_used_at DESC NULLS LAST, name`,
  ).all(...scope.args, primaryOf(mcId));
  return uniqueBy(saved, ({ iban }) => iban).sort(
    (one, other) => compareText(other.lastUsedAt ?? '', one.lastUsedAt ?? '') || one.name.localeCompare(other.name),
  );
}

/** A payee without a name or an IBAN is not saved. One that is known keeps what is not given anew. */
export function addBeneficiary(mcId: number, payee: NewBeneficiary): SavedBeneficiary[] {
  const name = text(payee.name).trim();
  const iban = compactIban(text(payee.iban));
  if (name && hasIbanShape(iban)) {
    const details = [payee.bic, payee.bank, payee.currency].map(textOrNull);
    sql(
      `INSERT INTO saved_beneficiaries (managed_client_id, name, iban, bic, bank, currency, tolvik_uid)
       VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (managed_client_id, iban) DO UPDATE SET
         name = excluded.name, bic = coalesce(excluded.bic, bic), bank = coalesce(excluded.bank, bank),
         currency = coalesce(excluded.currency, currency), tolvik_uid = coalesce(excluded.tolvik_uid, tolvik_uid)`,
    ).run(mcId, name, iban, ...details, trimmedOrNull(payee.tolvikUid));
  }
  return listBeneficiaries(mcId);
}

/** Removes the payee's IBAN from all the company's banks. */
export function removeBeneficiary(mcId: number, id: number): SavedBeneficiary[] {
  const scope = scopeSql(mcId);
  sql(
    `DELETE FROM saved_beneficiaries
     WHERE ${scope.sql} AND iban = (SELECT iban FROM saved_beneficiaries WHERE id = ? AND ${scope.sql})`,
  ).run(...scope.args, id, ...scope.args);
  return listBeneficiaries(mcId);
}
