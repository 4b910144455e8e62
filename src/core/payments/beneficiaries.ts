/** The company's saved payees. */
import type { EntryOp } from '#core/network/entry';
import { savedFrom } from '#core/sharing/opened';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { uniqueBy } from '#shared/collections';
import { compactIban, hasIbanShape } from '#shared/iban';
import { compareText } from '#shared/text';
import { parseJson, record, text, textOrNull, trimmedOrNull } from '#shared/values';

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

/** What people type of a payee. */
type Typed = Omit<SavedBeneficiary, 'id' | 'lastUsedAt'>;

export type NewBeneficiary = Pick<Typed, 'name' | 'iban'> & Partial<Typed>;

export type BeneficiaryForm = NewBeneficiary & { opened?: Partial<NewBeneficiary> | null };

const COLUMN_OF = {
  name: 'name',
  iban: 'iban',
  bic: 'bic',
  bank: 'bank',
  currency: 'currency',
  tolvikUid: 'tolvik_uid',
} as const satisfies Record<keyof Typed, string>;

const COLUMNS = Object.values(COLUMN_OF);

/** What was typed, by the table's columns. */
type Payee = { [Field in keyof Typed as (typeof COLUMN_OF)[Field]]: Typed[Field] };

/** Each IBAN once, as the primary bank holds it if it does. The last used come first, then by name. */
export function listBeneficiaries(mcId: number): SavedBeneficiary[] {
  const scope = scopeSql(mcId);
  const fields = Object.entries(COLUMN_OF).map(([field, column]) => `${column} AS ${field}`);
  const saved = sql<SavedBeneficiary>(
    `SELECT id, ${fields.join(', ')}, last_used_at AS lastUsedAt
     FROM saved_beneficiaries WHERE ${scope.sql}
     ORDER BY managed_client_id = ? DESC, last_used_at DESC NULLS LAST, name`,
  ).all(...scope.args, primaryOf(mcId));
  return uniqueBy(saved, ({ iban }) => iban).sort(
    (one, other) => compareText(other.lastUsedAt ?? '', one.lastUsedAt ?? '') || one.name.localeCompare(other.name),
  );
}

function payeeOf({ name, iban, bic, bank, currency, tolvikUid }: Partial<NewBeneficiary>): Payee {
  const details = { bic: textOrNull(bic), bank: textOrNull(bank), currency: textOrNull(currency) };
  return { name: text(name).trim(), iban: compactIban(text(iban)), ...details, tolvik_uid: trimmedOrNull(tolvikUid) };
}

function storedPayee(mcId: number, iban: string): Payee | undefined {
  return sql<Payee>(
    `SELECT ${COLUMNS.join(', ')} FROM saved_beneficiaries WHERE managed_client_id = ? AND iban = ?`,
  ).get(mcId, iban);
}

/** What is not given anew stays as it is known. */
function completed(payee: Payee, known: Payee): Payee {
  return { ...known, ...Object.fromEntries(Object.entries(payee).filter(([, value]) => value !== null)) };
}

/**
 * A payee without a name or an IBAN is not saved. `opened` is the payee as the person was shown it: what others have
 * changed since then stays.
 */
export function addBeneficiary(mcId: number, { opened, ...given }: BeneficiaryForm): SavedBeneficiary[] {
  const payee = payeeOf(given);
  if (payee.name && hasIbanShape(payee.iban)) {
    transaction(() => {
      const now = storedPayee(mcId, payee.iban);
      const seen = opened ? payeeOf(opened) : undefined;
      const thing = { companyUid: companyUidOf(mcId), kind: 'saved_beneficiaries', object: payee.iban };
      const typed = completed(payee, seen ?? now ?? payee);
      sql(
        `INSERT INTO saved_beneficiaries (managed_client_id, ${COLUMNS.join(', ')}) VALUES (@mcId, @${COLUMNS.join(', @')})
         ON CONFLICT (managed_client_id, iban) DO UPDATE
           SET ${COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')}`,
      ).run({ ...savedFrom(thing, { opened: seen, typed, now }), mcId });
    });
  }
  return listBeneficiaries(mcId);
}

export interface ToldPayee {
  name: string;
  iban: string;
  /** The people’s program ids. */
  savedBy: string;
  /** Missing while the payee is there. */
  removedBy?: string;
}

/**
 * The payees of which others have told in the log. Each device passes on what it hears of, so whoever was the first to tell of a
 * step took it.
 */
export function payeesToldOf(mcId: number): ToldPayee[] {
  const steps = sql<{ record_id: string; body: string; op: EntryOp; actor: string }>(
    `SELECT record_id, body, op, actor FROM records
     JOIN sync_entries ON company_uid = ? AND object = 'qz:rec:' || record_id
     WHERE managed_client_id = ? AND kind = 'beneficiary' ORDER BY record_id, seq`,
  ).all(companyUidOf(mcId), primaryOf(mcId));
  return [...Map.groupBy(steps, ({ record_id }) => record_id).values()].map((told) => {
    const { name, iban } = record(parseJson(told[0]?.body));
    const removal = told[told.findLastIndex(({ op }) => op === 'upsert') + 1];
    return { name: text(name), iban: text(iban), savedBy: text(told[0]?.actor), removedBy: removal?.actor };
  });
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
