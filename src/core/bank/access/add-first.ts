/** A portal bank can be added first: once the person has signed in to it, its holder tells whose it is. */
import { randomInt } from 'node:crypto';
import { EVERY_COMPANY, emit } from '#bridge/events';
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { hasFeature } from '#core/identity/features';
import { sessionActive } from '#core/identity/session-store';
import { uidOf } from '#core/network/company-calls';
import { primaryOf } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import { PLACEHOLDER_MAIL_DOMAIN, SERVICE_NAME } from '#shared/addresses';
import { bankName, isKnownBankKind, isPortalKind } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import { companyUidOf, normalizeCompanyUid } from '#shared/managed-client';
import { releaseBankConnection } from '../lease';
import { logoutFromBank } from '../router';
import { markPending, pendingAdd } from './pending-add';

/** The tables in which a sign-in to the bank leaves rows. Any other holds somebody's work, such as a document. */
const FILLED_BY_SIGN_IN = ['bank_transactions', 'bank_wallets', 'bank_sync_state', 'access_event_outbox'];

function refusalOf(kind: string): string | null {
  if (!sessionActive() || !hasFeature('entity_matching')) return `Sign in to ${SERVICE_NAME} to add a bank.`;
  if (!isKnownBankKind(kind)) return 'This version of Tolvik does not know that bank yet — update the app.';
  return isPortalKind(kind) ? null : 'This bank is connected under a company (its keys are the company’s).';
}

/** `from` is a bank of the company that the person started from. */
export function addBankFirst(
  kind: string,
  from: number | null,
): { ok: true; managedClientId: number; label: string } | { ok: false; error: string } {
  const refusal = refusalOf(kind);
  if (refusal) return { ok: false, error: refusal };
  const hint = from === null ? null : normalizeCompanyUid(uidOf(primaryOf(from)));
  const placeholderEmail = `bank-${now()}-${randomInt(1_000_000)}@${PLACEHOLDER_MAIL_DOMAIN}`;
  try {
    const { id, label } = transaction(() => {
      const client = managed.add({ label: bankName(kind), bank_kind: kind, crm_email: placeholderEmail });
      markPending(client.id, hint);
      return client;
    });
    const origin = hint ? ' (started from a company)' : '';
    log.info(`[add-bank] mc=${id}: ${kind} — the bank first, its company from identify${origin}`);
    return { ok: true, managedClientId: id, label };
  } catch (error) {
    return { ok: false, error: errorText(error, 200) };
  }
}

/** Removes a bank that no company took. Its marker goes with its other settings. */
export async function discardPending(mcId: number): Promise<{ ok: boolean }> {
  const client = managed.get(mcId);
  if (!client || companyUidOf(client) || !pendingAdd(mcId)) return { ok: false };
  await attempt(`[add-bank] mc=${mcId}: signing out`, () => logoutFromBank(mcId));
  await attempt(`[add-bank] mc=${mcId}: giving up the bank lease`, () => releaseBankConnection(mcId));
  remove(mcId);
  log.info(`[add-bank] mc=${mcId}: no company took it — signed out, nothing kept`);
  return { ok: true };
}

function holdsWork(mcId: number): boolean {
  const hasRows = (table: string) =>
    sql(`SELECT 1 FROM "${table}" WHERE managed_client_id = ?`).get(mcId) !== undefined;
  return managed.perAccountTables().some((table) => !FILLED_BY_SIGN_IN.includes(table) && hasRows(table));
}

/** The end of the app in the middle of an adding leaves a bank that nobody is asked about any more. */
export async function discardLeftBehind(): Promise<void> {
  const left = managed.list().filter((bank) => pendingAdd(bank.id) && !companyUidOf(bank) && !holdsWork(bank.id));
  for (const { id } of left) await discardPending(id);
  if (left.length > 0) emit('recordsChanged', EVERY_COMPANY, 'account_profile');
}
