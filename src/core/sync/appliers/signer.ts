/** Who wrote an entry. The service vouches for its signer, while the names in its body are the writer's own choice. */
import { isWagesPaper } from '#core/documents/rights';
import type { LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import { memberOf } from '#core/provisioning/members';
import type { CompanyContext } from '#core/sharing/context';
import { sql } from '#core/store/db';
import { roleDefaults } from '#shared/abilities';
import { SYNC_TYPES } from '#shared/log-types';
import { isOneOf, text } from '#shared/values';
import { stateOf } from '../apply/result';
import { docKeyOfEntry, docRowOf } from './documents/rows';

/**
 * Whether the signer has a say in what pays the entry's document. A salary counts as paid once its payslip is matched to a
 * payment, so that is left to those who see what people earn.
 */
export function mayMatch(ctx: CompanyContext, entry: LogEntry): boolean {
  const key = mayBeService(entry) ? null : docKeyOfEntry(entry, stateOf(entry));
  const document = key && docRowOf(ctx, key);
  if (!document || ctx.primaryId === null || !isWagesPaper(document)) return true;
  const member = memberOf(ctx.primaryId, entry.actor);
  return !member || roleDefaults(member.role).includes('payroll.read');
}

/** The name given in the body stands only for a signer whom the company's memberships do not name. */
export function authorName({ primaryId }: CompanyContext, { actor }: LogEntry, given: unknown): string | null {
  const member = primaryId === null ? null : memberOf(primaryId, actor);
  return member?.name ?? (text(given) || null);
}

function crewTypes(): string[] {
  const writers = ['member', 'self', ...roleDefaults('crew')];
  return Object.keys(SYNC_TYPES).filter((type) => SYNC_TYPES[type]?.write.some((writer) => isOneOf(writer, writers)));
}

/**
 * Whether the signer is one of the crew, who send receipts and nothing else. Whoever has written anything more in this
 * company had a further part in it, or was given a further right, and is taken at their word.
 */
export function onlySendsReceipts({ companyUid, primaryId }: CompanyContext, { actor }: LogEntry): boolean {
  if (primaryId === null || memberOf(primaryId, actor)?.role !== 'crew') return false;
  const more = sql(
    `SELECT 1 FROM sync_entries
     WHERE company_uid = ? AND actor = ? AND applied = 'applied' AND type NOT IN (SELECT value FROM json_each(?))`,
  );
  return more.get(companyUid, actor, JSON.stringify(crewTypes())) === undefined;
}
