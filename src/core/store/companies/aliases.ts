/**
 * One bank can be known under two connection uids, when two devices each named it before they met. The retired uid
 * points at the kept one for good.
 */
import { nowIso } from '#shared/clock';
import { sql } from '../db';

export interface BankAlias {
  company_uid: string;
  alias_uid: string;
  canonical_uid: string;
  reason: string | null;
  created_at: string;
}

const MAX_REASON_LENGTH = 200;

export function aliasesOf(companyUid: string): BankAlias[] {
  try {
    const query = 'SELECT * FROM bank_uid_alias WHERE company_uid = ? ORDER BY alias_uid';
    return sql<BankAlias>(query).all(companyUid.toLowerCase());
  } catch {
    // The table is missing after a failed migration; every uid then stands for itself.
    return [];
  }
}

/** The uid that a chain of aliases ends in. */
export function canonicalUid(companyUid: string, uid: string): string {
  const targets = new Map(aliasesOf(companyUid).map((row) => [row.alias_uid, row.canonical_uid]));
  const visited = new Set<string>();
  let current = uid;
  while (!visited.has(current)) {
    const next = targets.get(current);
    if (next === undefined) return current;
    visited.add(current);
    current = next;
  }
  // Rows from two devices can form a cycle; the smallest uid is one that both will pick.
  return [...visited].sort()[0] ?? uid;
}

/** Every uid that was retired in favour of this one. */
export function retiredInto(companyUid: string, canonical: string): string[] {
  const aliases = aliasesOf(companyUid).map((row) => row.alias_uid);
  return aliases.filter((uid) => uid !== canonical && canonicalUid(companyUid, uid) === canonical);
}

export function isRetired(companyUid: string, uid: string | null | undefined): boolean {
  return !!uid && canonicalUid(companyUid, uid) !== uid;
}

/** Whether a link was added. An alias keeps its first link, and a link that would close a cycle is refused. */
export function recordAlias(
  companyUid: string,
  alias: string,
  canonical: string,
  reason: string,
  at?: string | null,
): boolean {
  if (!alias || !canonical || alias === canonical) return false;
  if (canonicalUid(companyUid, canonical) === alias) return false;
  const { changes } = sql(`
    INSERT OR IGNORE INTO bank_uid_alias (company_uid, alias_uid, canonical_uid, reason, created_at)
    VALUES (?, ?, ?, ?, ?)
  `).run(companyUid.toLowerCase(), alias, canonical, reason.slice(0, MAX_REASON_LENGTH), at || nowIso());
  return changes > 0;
}
