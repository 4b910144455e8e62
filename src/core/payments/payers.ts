/** Whose word counts on a payment that others make. Many more may write entries of one, since they prepare and cancel them. */
import type { LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import { memberOf } from '#core/provisioning/members';
import { type CompanyContext, ctxOf } from '#core/sharing/context';
import { companyUidOf } from '#core/sharing/outbox';
import { isSharedFromHere, paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { roleDefaults } from '#shared/abilities';
import { SYNC_TYPES } from '#shared/log-types';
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

/** The same for a payment's row that says that it was begun. */
export function isUnfounded(row: PaymentRow): boolean {
  if (!isOneOf(row.status, ['pending', 'awaiting_bank', 'scheduled']) || isSharedFromHere(row)) return false;
  const companyUid = companyUidOf(row.managed_client_id);
  const recordId = paymentRecordIdOf(row);
  return companyUid !== null && recordId !== null && isMereWord(companyUid, payQzid(recordId));
}
