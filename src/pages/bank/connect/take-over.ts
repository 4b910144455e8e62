/** Taking a bank connection over from the computer that holds it. */
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';

export const TAKE_OVER = 'Take over the bank connection…';

/** Of all that can refuse a connection, a takeover only helps against another computer's. */
export async function canTakeOver(mcId: number): Promise<boolean> {
  const lease = await orNull(bridge.bankLeaseStatus(mcId));
  return lease?.status === 'held-elsewhere' && !lease.shared;
}

/**
 * The other computer ends its session at a portal only once it hears of the takeover. A bank that is read with keys answers
 * both.
 */
export async function openThereFirst(mcId: number): Promise<string> {
  const caps = await orNull(bridge.bankCapabilities(mcId));
  if (caps?.auth !== 'portal') return '';
  return ' If Tolvik is closed there, or that computer is asleep, open it first or wait half an hour: two connections lock the account.';
}

/** Null when the person thought better of it. */
export async function takeOver(
  mcId: number,
  label: string,
): Promise<{ ok: true } | { ok: false; error: string } | null> {
  const isSure = await confirmSheet({
    title: 'Take over the bank connection?',
    message: `The other app disconnects from ${label}’s bank first, then this Mac connects.${await openThereFirst(mcId)} Payments queued there stay there.`,
    confirmLabel: 'Take over',
  });
  if (!isSure) return null;
  const lease = await bridge.bankLeaseTakeover(mcId);
  return lease.ok ? { ok: true } : { ok: false, error: lease.message || 'Could not take over the bank connection.' };
}
