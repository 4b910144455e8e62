/** How long ago something happened, in words. */

import { dayWord } from '#pages/kit/format';
import { ago } from '#pages/sync/time-words';
import { now } from '#shared/clock';
import { localDay, MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';

/** "5m ago", and the date from a week on. A time that cannot be read is shown as it is. */
export function fmtAgo(stamp: string | null | undefined): string {
  const time = parseStamp(stamp);
  if (Number.isNaN(time)) return stamp ?? '';
  const minutes = Math.round((now() - time) / MINUTE_MS);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.round(hours / 24);
  return days < 7 ? `${days}d ago` : dayWord(localDay(time));
}

/** "5 min ago", as the status lines write it. Empty without a time. */
export function fmtAgoShort(stamp: string | null | undefined): string {
  return stamp ? ago(stamp) : '';
}
