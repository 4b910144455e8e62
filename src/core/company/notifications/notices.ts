/** When a notice may be shown, and how its amounts are written. */

import { host } from '#core/base/host';
import { transaction } from '#core/store/db';
import { hasFired, recordFired } from '#core/store/notifications-log';
import type { DesktopNotification } from '#host/host';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import type { Settings } from '#shared/settings';
import { list } from '#shared/values';
import { inCurrency, moneyWord } from '#shared/written-money';

export interface Notice extends DesktopNotification {
  /** A key is shown once, ever. */
  key: string;
  kind: string;
  invoiceId?: number;
  /** The notices that this one stands for. */
  covers?: Pick<Notice, 'key' | 'kind'>[];
}

export function canNotify(): boolean {
  return host().notifications.isSupported();
}

export function isMuted(settings: Settings, mcId: number): boolean {
  return list(settings.muted_managed_client_ids).includes(mcId);
}

export function isQuietHour({ quiet_hours_start: start, quiet_hours_end: end }: Settings): boolean {
  const hour = new Date(now()).getHours();
  return start <= end ? hour >= start && hour < end : hour >= start || hour < end;
}

/** A notice that quiet hours hold back is not logged, so that it can be shown when they are over. */
export function fire(settings: Settings, { key, kind, invoiceId, covers = [], ...notification }: Notice): void {
  if (hasFired(key) || (!notification.urgent && isQuietHour(settings))) return;
  transaction(() => {
    recordFired(kind, invoiceId ?? null, key);
    for (const covered of covers) recordFired(covered.kind, null, covered.key);
  });
  host().notifications.show(notification);
}

/** "2026w25", which begins on a Saturday and ends with its year. */
export function weekKey(): string {
  const today = new Date(now());
  const year = today.getFullYear();
  const newYear = new Date(year, 0, 1);
  const days = (today.getTime() - newYear.getTime()) / DAY_MS;
  return `${year}w${Math.ceil((days + newYear.getDay() + 1) / 7)}`;
}

export function wholeEuros(amount: number | null): string {
  return (amount !== null && inCurrency(amount, 'EUR', 0)) || '—';
}

export function moneyText(amount: number, currency: string | null): string {
  return moneyWord(amount, currency || 'EUR');
}
