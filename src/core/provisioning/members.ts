/** The departments of a company's people, as its membership records give them. */
import { log } from '#core/base/log';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { errorText } from '#shared/errors';
import { type JsonRecord, parseJson, record, recordOrNull, textOrNull } from '#shared/values';

export interface Department {
  dept: string | null;
  /** The person heads the department. */
  lead: boolean;
}

/** In stored order; none when they cannot be read. */
function memberships(mcId: number): JsonRecord[] {
  try {
    const bodies = sql<string>(
      "SELECT body FROM records WHERE managed_client_id = ? AND kind = 'membership' AND deleted_at IS NULL ORDER BY rowid",
    )
      .pluck()
      .all(primaryOf(mcId));
    return bodies.map((body) => record(parseJson(body))).map((stored) => recordOrNull(stored.body) ?? stored);
  } catch (error) {
    log.warn(`[prov] mc=${mcId}: members not read — ${errorText(error, 120)}`);
    return [];
  }
}

/** The bare uid, in lower case. */
function personOf({ person, person_uid }: JsonRecord): string | undefined {
  const named = [person, person_uid, record(person).uid].map(textOrNull).find(Boolean);
  return named?.replace(/^qz:person:/, '').toLowerCase();
}

export function myDepartment(mcId: number, person: string | null): Department {
  const own = person ? memberships(mcId).filter((membership) => personOf(membership) === person.toLowerCase()) : [];
  const seat = own.map(({ prov }) => record(prov)).find(({ dept }) => typeof dept === 'string');
  return { dept: textOrNull(seat?.dept), lead: seat?.lead === true };
}
