/** The mark of a bank that a person disconnected. It lasts until a sign-in to that bank is accepted again. */
import { textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';

const disconnectedSetting = (mcId: number) => textSetting(`bank_disconnected:${mcId}`);

export function isDisconnected(mcId: number): boolean {
  return disconnectedAt(mcId) !== null;
}

export function disconnectedAt(mcId: number): string | null {
  return disconnectedSetting(mcId).get();
}

export function markDisconnected(mcId: number): void {
  disconnectedSetting(mcId).set(nowIso());
}

export function clearDisconnected(mcId: number): void {
  disconnectedSetting(mcId).clear();
}
