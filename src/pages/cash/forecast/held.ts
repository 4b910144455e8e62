/** What the Cash tab makes of the answers it holds, before any page is built from them. */
import type { CashRead } from '#core/cash/forecast/read';
import { SERVICE_NAME } from '#shared/addresses';
import type { CashCall } from '#shared/cash/forecast';
import { MINUTE_MS } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayTime } from '#shared/written-days';
import type { CashPlace } from './state';

/** A fresh read lends the page its time, so that every time on the page agrees with it. */
export function screenNow(readAt: string | null, clockMs: number): string {
  return readAt && Date.parse(readAt) > clockMs - MINUTE_MS ? readAt : new Date(clockMs).toISOString();
}

/** The request that was sent last on the UTC day of `now`. */
export function sentToday(calls: readonly CashCall[], now: string): CashCall | undefined {
  const sentAt = (call: CashCall) => call.sent?.at ?? '';
  return calls
    .filter((call) => call.state === 'sent' && sentAt(call).startsWith(now.slice(0, 10)))
    .sort((first, second) => sentAt(first).localeCompare(sentAt(second)))
    .at(-1);
}

/** Where a request's page leads by now: a draft has none, and a cancelled one is told of among the others. */
export function placeNow(page: CashPlace, calls: readonly CashCall[]): CashPlace {
  if (page.kind !== 'request') return page;
  const state = calls.find(({ id }) => id === page.id)?.state ?? 'drafted';
  if (state === 'cancelled') return { kind: 'requests', focus: page.id };
  return state === 'drafted' ? { kind: 'cash' } : page;
}

export function asReadWords(at: number | null, timeZone: string): string {
  return `as read ${at === null ? 'earlier' : dayTime(new Date(at).toISOString(), timeZone)}`;
}

/** The words over a forecast that is this Mac's kept copy. */
export function keptLine(
  { at, error }: Pick<CashRead, 'at' | 'error'>,
  calls: readonly CashCall[],
  timeZone: string,
): { lead: string; words: string } {
  const queued = calls.filter((call) => call.queued).length;
  return {
    lead: `Cash ${asReadWords(at, timeZone)}. `,
    words: joinPresent(
      [error ?? `${SERVICE_NAME} did not answer just now.`, queued > 0 && `Sends when online · ${queued} queued.`],
      ' ',
    ),
  };
}
