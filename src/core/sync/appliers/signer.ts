/** Who wrote an entry. The service vouches for its signer, while the names in its body are the writer's own choice. */
import { isWagesPaper } from '#core/documents/rights';
import type { LogEntry } from '#core/network/entry';
import { mayBeService, serverDevice } from '#core/network/registry';
import { memberOf } from '#core/provisioning/members';
import type { CompanyContext } from '#core/sharing/context';
import { sql } from '#core/store/db';
import { roleDefaults } from '#shared/abilities';
import { SYNC_TYPES } from '#shared/log-types';
import { isOneOf, text } from '#shared/values';
import { stateOf } from '../apply/result';
import { docKeyOfEntry, docRowOf } from './documents/rows';

function typesOf(role: string): string[] {
  const writers = ['member', 'self', ...roleDefaults(role)];
  return Object.keys(SYNC_TYPES).filter((type) => SYNC_TYPES[type]?.write.some((writer) => isOneOf(writer, writers)));
}

/**
 * Whether the signer has written more in this company than their role of today may. They had a further part in it, or were given
 * a further right, and are taken at their word. What the service writes in their name, such as a bill that they add, tells neither.
 */
function hadFurtherPart({ companyUid }: CompanyContext, { actor }: LogEntry, role: string): boolean {
  const more = sql(
    `SELECT 1 FROM sync_entries
     WHERE company_uid = ? AND actor = ? AND device IS NOT ? AND applied = 'applied'
       AND type NOT IN (SELECT value FROM json_each(?))`,
  );
  return more.get(companyUid, actor, serverDevice()?.qzid ?? null, JSON.stringify(typesOf(role))) !== undefined;
}

/**
 * Whether the signer has a say in what pays the entry's document. A salary counts as paid once its payslip is matched to a
 * payment, so that is left to those who see what people earn.
 */
export function mayMatch(ctx: CompanyContext, entry: LogEntry): boolean {
  const key = mayBeService(entry) ? null : docKeyOfEntry(entry, stateOf(entry));
  const document = key && docRowOf(ctx, key);
  if (!document || ctx.primaryId === null || !isWagesPaper(document)) return true;
  const role = memberOf(ctx.primaryId, entry.actor)?.role;
  return !role || roleDefaults(role).includes('payroll.read') || hadFurtherPart(ctx, entry, role);
}

/** The name given in the body stands only for a signer whom the company's memberships do not name. */
export function authorName({ primaryId }: CompanyContext, { actor }: LogEntry, given: unknown): string | null {
  const member = primaryId === null ? null : memberOf(primaryId, actor);
  return member?.name ?? (text(given) || null);
}

/** Whether the signer is one of the crew, who send receipts and nothing else. */
export function onlySendsReceipts(ctx: CompanyContext, entry: LogEntry): boolean {
  const isCrew = ctx.primaryId !== null && memberOf(ctx.primaryId, entry.actor)?.role === 'crew';
  return isCrew && !hadFurtherPart(ctx, entry, 'crew');
}
