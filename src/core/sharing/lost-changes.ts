/**
 * The table `lost_changes`: what a person changed while others changed the same, so that theirs stands. Sync lists it
 * until the person sends it again or lets it go.
 */
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { parseJson, recordOrNull } from '#shared/values';
import type { Row } from './join';

export interface LostChange {
  id: number;
  companyUid: string;
  /** The type of the log entry, or the table of the vault. */
  kind: string;
  /** The object's program id, or the row's key in the vault. */
  object: string;
  /** The row as it stands, and as it would be with the lost changes in it: `row` and `wished` of `joinRows`. */
  stands: Row;
  wished: Row;
  at: string;
  /** Who made it, where nobody else may make it again: they would speak for that person. */
  actor: string | null;
}

interface StoredChange {
  id: number;
  company_uid: string;
  kind: string;
  object: string;
  stands: string | null;
  wished: string | null;
  at: string;
  actor: string | null;
}

type Told = Omit<LostChange, 'id' | 'at' | 'actor'> & Partial<Pick<LostChange, 'actor'>>;

function readChange({ company_uid, stands, wished, ...stored }: StoredChange): LostChange {
  const rowOf = (json: string | null) => recordOrNull(parseJson(json));
  return { ...stored, companyUid: company_uid, stands: rowOf(stands), wished: rowOf(wished) };
}

/** Call it in the transaction in which the row takes the others' value. */
export function tellLost({ companyUid, kind, object, stands, wished, actor = null }: Told): void {
  sql(
    'INSERT INTO lost_changes (company_uid, kind, object, stands, wished, at, actor) VALUES (?, ?, ?, ?, ?, ?, ?)',
  ).run(companyUid, kind, object, stands && JSON.stringify(stands), wished && JSON.stringify(wished), nowIso(), actor);
}

/** The newest first. */
export function listLost(): LostChange[] {
  return sql<StoredChange>('SELECT * FROM lost_changes ORDER BY id DESC').all().map(readChange);
}

export function lostOf(companyUid: string, object: string): LostChange[] {
  const find = sql<StoredChange>('SELECT * FROM lost_changes WHERE company_uid = ? AND object = ?');
  return find.all(companyUid, object).map(readChange);
}

export function forgetLost(companyUid: string): void {
  sql('DELETE FROM lost_changes WHERE company_uid = ?').run(companyUid);
}

/** Takes a change off the list, to be made again or let go; null when it is not there any more. */
export function takeLost(id: number): LostChange | null {
  const taken = sql<StoredChange>('DELETE FROM lost_changes WHERE id = ? RETURNING *').get(id);
  return taken ? readChange(taken) : null;
}
