/** Whose word counts on a payment that others make. Many more may write entries of one, since they prepare and cancel them. */
import type { LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import { type Member, memberOf } from '#core/provisioning/members';
import { type CompanyContext, ctxOf } from '#core/sharing/context';
import { loggedObject } from '#core/sharing/objects';
import { isSharedFromHere, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { roleDefaults } from '#shared/abilities';
import { isRecent } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { SYNC_TYPES, syncType } from '#shared/log-types';
import { parseStamp } from '#shared/stamps';
import { isOneOf } from '#shared/values';
import type { PaymentRow } from './records';

type Signer = Pick<LogEntry, 'actor' | 'device'>;

/** Nobody writes them without holding a bank of the company. */
const BANK_FACTS = Object.keys(SYNC_TYPES).filter((type) => SYNC_TYPES[type]?.conflict === 'bank-wins');

/**
 * Whether the signer can know what a bank did with a payment: people who may pay do, and so does whoever has held a bank
 * of the company, whatever their role is now.
 */
export function mayHavePaid({ companyUid, primaryId }: CompanyContext, signer: Signer): boolean {
  const { actor } = signer;
  const member = primaryId === null ? null : memberOf(primaryId, actor);
  if (mayBeService(signer) || roleDefaults(member?.role ?? '').includes('payments.execute')) return true;
  const held = sql(
    'SELECT 1 FROM sync_entries WHERE company_uid = ? AND actor = ? AND type IN (SELECT value FROM json_each(?))',
  );
  return held.get(companyUid, actor, JSON.stringify(BANK_FACTS)) !== undefined;
}

/**
 * Whether the log tells of the payment only by the word of people who, by their role, may not pay. It keeps nobody from
 * paying. But a person can be given the right, and show it only with the bank's next news, so whoever pays is told.
 */
export function isMereWord(companyUid: string, object: string): boolean {
  const signers = sql<Signer>(
    'SELECT DISTINCT actor, device FROM sync_entries WHERE company_uid = ? AND object = ?',
  ).all(companyUid, object);
  const ctx = ctxOf(companyUid);
  return signers.length > 0 && !signers.some((signer) => mayHavePaid(ctx, signer));
}

/**
 * Whether a payment that only the log tells of keeps others from paying the same, since its row is on its way. After an hour
 * it may never come: whoever began it may have been removed from the company, or have lost their Mac.
 */
export function isAwaited(companyUid: string, object: string): boolean {
  const heardAt = parseStamp(loggedObject(companyUid, object)?.updated_at);
  return isRecent(heardAt, HOUR_MS) && !isMereWord(companyUid, object);
}

/** Where the log tells of a payment; null for one that only this Mac speaks of, or whose company has no log. */
function toldElsewhere(row: PaymentRow): { companyUid: string; object: string } | null {
  const companyUid = companyUidOf(row.managed_client_id);
  const recordId = isSharedFromHere(row) ? null : paymentRecordIdOf(row);
  return companyUid && recordId ? { companyUid, object: payQzid(recordId) } : null;
}

/** The same for a payment's row that says that it was begun. */
export function isUnfounded(row: PaymentRow): boolean {
  if (!isOneOf(row.status, ['pending', 'awaiting_bank', 'scheduled'])) return false;
  const told = toldElsewhere(row);
  return told !== null && isMereWord(told.companyUid, told.object);
}

/** By their role they write all that a payment's entry can carry, and so pass on what a colleague has left unsent. */
function mayPassOn({ role }: Member): boolean {
  const rights = roleDefaults(role);
  return syncType('pay')?.write.every((writer) => writer === 'server' || isOneOf(writer, rights)) ?? false;
}

/**
 * Who asked the owner about the payment, as far as the log vouches for it. The name in the request is its writer's own
 * choice, and the owner may approve for that name's sake.
 */
export function askerOf(row: PaymentRow, named: string | null): string | null {
  const told = toldElsewhere(row);
  if (!told) return named;
  const teller = sql<string>(
    'SELECT actor FROM sync_entries WHERE company_uid = @companyUid AND object = @object ORDER BY seq LIMIT 1',
  )
    .pluck()
    .get(told);
  if (!teller) return null;
  const member = memberOf(row.managed_client_id, teller);
  return member && !mayPassOn(member) ? member.name : named;
}
