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

/** Null when the person thought better of it. */
export async function takeOver(
  mcId: number,
  label: string,
): Promise<{ ok: true } | { ok: false; error: string } | null> {
  const isSure = await confirmSheet({
    title: 'Take over the bank connection?',
    message: `The other app disconnects from ${label}’s bank first, then this Mac connects. Payments queued there stay there.`,
    confirmLabel: 'Take over',
  });
  if (!isSure) return null;
  const lease = await bridge.bankLeaseTakeover(mcId);
  return lease.ok ? { ok: true } : { ok: false, error: lease.message || 'Could not take over the bank connection.' };
}
