/** What VIES, the EU's register of VAT numbers, last said of each number. */
import { sql, transaction } from '#core/store/db';
import type { ViesProof } from '../determinations';

/** An answer younger than this is not asked for again. */
const FRESH_DAYS = 90;

/** How many numbers one pass asks, unless its caller says otherwise. */
export const PER_RUN = 40;

interface ViesCheckRow {
  vat_id: string;
  valid: number;
  name: string | null;
  address: string | null;
  checked_at: string;
  consultation: string | null;
  requester: string | null;
}

export interface StoredViesAnswer {
  valid: boolean;
  name: string | null;
  /** The database's UTC time, "YYYY-MM-DD HH:MM:SS". */
  checkedAt: string;
}

/** The stored answer for a canonical VAT number; null when it was never answered. */
export function viesAnswer(vatId: string): StoredViesAnswer | null {
  const row = sql<ViesCheckRow>('SELECT * FROM vies_checks WHERE vat_id = ?').get(vatId);
  return row ? { valid: row.valid === 1, name: row.name, checkedAt: row.checked_at } : null;
}

/** Every stored answer by its number, with the consultation number that proves it. */
export function viesProofs(): Map<string, ViesProof> {
  const rows = sql<ViesCheckRow & { valid_on: string | null }>(`
    SELECT *, (SELECT max(checked_at) FROM vies_log AS log WHERE log.vat_id = vies_checks.vat_id AND log.valid) AS valid_on
    FROM vies_checks
  `).all();
  return new Map(
    rows.map(({ vat_id, valid, valid_on: validOn, checked_at: checkedAt, consultation }) => [
      vat_id,
      { valid: valid === 1, validOn, checkedAt, consultation },
    ]),
  );
}

export function freshlyCheckedNumbers(): Set<string> {
  const fresh = sql<string>('SELECT vat_id FROM vies_checks WHERE checked_at > datetime(CURRENT_TIMESTAMP, ?)');
  return new Set(fresh.pluck().all(`-${FRESH_DAYS} days`));
}

export interface ViesAnswer {
  vatId: string;
  valid: boolean;
  name: string | null;
  address: string | null;
  checkedAt: string;
  /** Given only when the company named itself as the requester. */
  consultation: string | null;
  requester: string | null;
}

/** Keeps the answer as its number's latest, and adds it to the log of all answers. */
export function storeVies({ vatId, valid, name, address, consultation, requester }: ViesAnswer): void {
  const row =
    '(vat_id, valid, name, address, consultation, requester, checked_at) VALUES (?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)';
  const values = [vatId, Number(valid), name, address, consultation, requester];
  transaction(() => {
    sql(`INSERT OR REPLACE INTO vies_checks ${row}`).run(...values);
    sql(`INSERT INTO vies_log ${row}`).run(...values);
  });
}
