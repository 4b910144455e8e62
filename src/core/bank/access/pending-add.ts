/** The mark of a portal bank that was added before its company is known. */
import { jsonSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { isUuid } from '#shared/values';

const marker = (mcId: number) => jsonSetting<{ hint: string | null; at: string }>(`bank_add_pending:${mcId}`);

/** `hint` is the uid of the company that the person started from. */
export function pendingAdd(mcId: number): { hint: string | null } | null {
  const stored = marker(mcId).get();
  return stored && { hint: isUuid(stored.hint) ? stored.hint.toLowerCase() : null };
}

export function markPending(mcId: number, hint: string | null): void {
  marker(mcId).set({ hint, at: nowIso() });
}

export function clearPending(mcId: number): void {
  marker(mcId).clear();
}
