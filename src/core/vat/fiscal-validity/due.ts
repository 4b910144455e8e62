import { sql } from '#core/store/db';
import { FISCAL_RULES_VERSION } from '../versions';
import { EARLIEST_PLAUSIBLE_DAY } from '.';

const numberOf = (version: string) => `replace(${version}, 'tolvik-fiscal-rules/', '') + 0`;

/**
 * The rows of `parsed_invoices` that wait for a fiscal check. Binds the managed client's id, then the rules' version; null in
 * its place finds every row that can be judged. What a colleague's later release has checked stands: else both devices would
 * check and share all documents in turns, until this one is updated.
 */
export const DUE = `managed_client_id = ?
  AND (fiscal_checked_at IS NULL OR coalesce(${numberOf('fiscal_rules_version')} < ${numberOf('?')}, TRUE))
  AND source IS NOT 'payslip'`;

/** Those that were dated ahead when they were checked, and whose day has come. Binds the client's id, then today. */
export const DAY_HAS_COME = `managed_client_id = ? AND issue_date BETWEEN '${EARLIEST_PLAUSIBLE_DAY}' AND ?
  AND instr(fiscal_flags, 'issue-date-plausible')`;

export function remainingToCheck(managedClientId: number): number {
  const count = sql<{ due: number }>(`SELECT COUNT(*) AS due FROM parsed_invoices WHERE ${DUE}`);
  return count.get(managedClientId, FISCAL_RULES_VERSION)?.due ?? 0;
}
