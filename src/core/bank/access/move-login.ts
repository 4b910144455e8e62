/** Moves a portal login that only this Mac has to the network service. The Mac's copy goes only once that is safe. */
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { clearBankCredentials, getBankCredentials } from '#core/store/bank-credentials';
import { SERVICE_NAME } from '#shared/addresses';
import { savedStatus, saveLogin } from '../saved-logins';
import { touchId } from './touch-id';

const NOTHING_TO_MOVE = 'There is no login on this Mac to move.';

/** With `needsProof`, the person confirms who they are and the page retries the save. */
export type MoveResult = { ok: true } | { ok: false; error: string; cancelled?: true; needsProof?: true };

export async function moveOffer(mcId: number): Promise<{ offer: true; username: string } | { offer: false }> {
  const { available, state } = savedStatus(mcId);
  const login = available ? getBankCredentials(mcId) : null;
  if (!login?.username || !login.password) return { offer: false };
  if (state !== 'active') return { offer: true, username: login.username };
  await attempt(`[bank-login] mc=${mcId}: removing this Mac's login`, () => clearBankCredentials(mcId));
  return { offer: false };
}

export async function moveToNetwork(mcId: number): Promise<MoveResult> {
  if (!(await moveOffer(mcId)).offer) return { ok: false, error: NOTHING_TO_MOVE };
  if (!(await touchId('move your saved bank login to Tolvik'))) {
    return { ok: false, cancelled: true, error: 'Not moved.' };
  }
  const login = getBankCredentials(mcId);
  if (!login) return { ok: false, error: NOTHING_TO_MOVE };
  // A save that succeeds deletes this Mac's copy.
  const saved = await saveLogin(mcId, login.username, login.password);
  if (!saved.ok) return saved;
  log.info(`[bank-login] mc=${mcId}: the login saved on this Mac moved to ${SERVICE_NAME} (the Keychain copy deleted)`);
  return { ok: true };
}
