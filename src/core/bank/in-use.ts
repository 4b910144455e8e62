/** Whether something already depends on which bank a connection is. */
import { hasBankCredentials } from '#core/store/bank-credentials';
import { sql } from '#core/store/db';
import { isPortalBank } from './capabilities';
import { connectorStatus } from './router';

/** What was read from a bank, or is to be paid there. It would pass for another bank's once the connection becomes that. */
const TABLES = ['bank_transactions', 'bank_sync_state', 'bank_wallets', 'outgoing_payments'];

/** Whether the connection has keys, a session, a ledger or payments. It asks no bank. */
export async function isBankInUse(mcId: number): Promise<boolean> {
  const status = await connectorStatus(mcId).catch(() => null);
  const hasSignIn = isPortalBank(mcId) ? status?.connected || hasBankCredentials(mcId) : status?.configured !== false;
  return hasSignIn || TABLES.some((table) => sql(`SELECT 1 FROM ${table} WHERE managed_client_id = ?`).get(mcId));
}
