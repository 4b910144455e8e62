/** What a bank's card can do. The room never connects a bank itself. */
import { openBankMismatchSheet } from '#pages/bank/connect/mismatch';
import { openThereFirst } from '#pages/bank/connect/take-over';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { signInToBank } from '#pages/sync/centre/actions';
import { SERVICE_NAME } from '#shared/addresses';
import type { RoomContext } from '../window/blocks';

/** Leaves for the Bank tab, which refreshes the bank when its session is live and else starts its sign-in. */
export function handToBank(ctx: RoomContext, mcId: number, { live }: { live: boolean }): void {
  // The room's window closes before the hand-over, so it is no longer open when the Bank tab takes
  // charge.
  ctx.close();
  signInToBank(mcId, live);
}

/**
 * Asks first, then takes the lease, then checks the session. `mcId` alone picks the bank; `bank`
 * serves only the wording.
 */
export async function moveHere(ctx: RoomContext, mcId: number, bank: string): Promise<void> {
  // The message awaits `openThereFirst`, so the sheet opens only once that sentence is known.
  const agreed = await confirmSheet({
    title: 'Move the bank to this Mac?',
    message: `The other Mac disconnects from ${bank} first, then you sign in here.${await openThereFirst(mcId)} Payments queued there stay there.`,
    confirmLabel: 'Move it here',
  });
  if (!agreed) return;
  const answer = await orNull(bridge.bankLeaseTakeover(mcId));
  // The session is asked about only after a successful takeover. A check that fails counts as
  // signed out, so the toast then adds the hint to sign in.
  const isIn = answer?.ok && (await orNull(bridge.bankIsLoggedIn(mcId)));
  if (!answer?.ok) toast(answer?.message || 'Could not move it', { tone: 'error' });
  else toast(`The bank is on this Mac now${isIn ? '' : ' — sign in to it in Banking'}`);
  // Runs after a refusal as well, so the card is drawn afresh whichever way the move ended.
  ctx.repaint();
}

export async function forgetLogin(ctx: RoomContext, mcId: number, bank: string): Promise<void> {
  const agreed = await confirmSheet({
    title: `Forget the bank login kept on ${SERVICE_NAME}?`,
    message: `Tolvik deletes the login you saved for ${bank}; no device can use it any more, and ${bank} will ask for your username and password again.`,
    confirmLabel: 'Forget it',
    danger: true,
  });
  if (!agreed) return;
  // The answer is read without a null check, so this needs `orRefusal`, which yields an object
  // with `ok` and `error`, where `orNull` could yield null.
  const answer = await orRefusal(bridge.bankLoginRemove(mcId));
  if (answer.ok) toast(`The bank login is no longer kept on ${SERVICE_NAME}`);
  else toast(answer.error || 'Could not remove it — try again', { tone: 'error' });
  ctx.repaint();
}

export async function renewPermission(ctx: RoomContext, mcId: number, bank: string): Promise<void> {
  // A rejected call goes to `toastError`; the optional chaining below then skips both follow-ups,
  // and the repaint still runs.
  const answer = await bridge.bankConnectorAuthorize(mcId).catch(toastError);
  if (answer?.connected) toast(`${bank}’s permission is renewed`);
  // Only some answers carry a `refusal`, hence the `in` test. The sheet is not awaited, so the
  // repaint does not wait for the person to close it.
  if (answer && 'refusal' in answer && answer.refusal) void openBankMismatchSheet(answer.refusal);
  ctx.repaint();
}
