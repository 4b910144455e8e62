/** One request for the same weeks: which drafts a newer one replaces, and which come too late. */
import { SERVICE_NAME } from '#shared/addresses';
import { type CashCall, isAsked, isSameDues, isSameNeed } from '#shared/cash/forecast';
import { localDay } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { shortDayText } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { parseCashCalls } from '../forecast/records';
import { callService } from '../forecast/service';

const NOT_KNOWN = `${SERVICE_NAME} did not say whether the owner was asked for these weeks already — try again once it answers`;

export function pathOf(id: string, step: 'send' | 'cancel'): string {
  return `budget/cashcalls/${encodeURIComponent(id)}/${step}`;
}

/** As the service has them now; null when it gives none. */
async function callsNow(uid: string): Promise<CashCall[] | null> {
  const { ok, data } = await callService('GET', uid, 'budget/cashcalls');
  return ok ? parseCashCalls(data.items) : null;
}

type Draft = Pick<CashCall, 'due_on' | 'covers' | 'amount_minor'>;

interface Since {
  /** When the draft was made. */
  drafted: number;
  /** When the forecast was made from which it follows, which knows of no later request. */
  forecast: number;
}

/** Another request for the same weeks that somebody has made since. Null when there is none. */
function madeSince(draft: Draft, since: Since, calls: readonly CashCall[]): CashCall | null {
  const isNewer = ({ sent, drafted }: CashCall) =>
    sent ? parseStamp(sent.at) > since.forecast : parseStamp(drafted?.at) > since.drafted;
  const isRival = (call: CashCall) => call.state !== 'cancelled' && !isSameDues(call, draft) && isSameNeed(call, draft);
  return calls.find((call) => isRival(call) && isNewer(call)) ?? null;
}

/** Whether a draft that waited here for a connection comes too late. Null when the service does not say. */
export async function isOvertaken(uid: string, draft: Draft, since: Since): Promise<boolean | null> {
  const calls = await callsNow(uid);
  return calls && madeSince(draft, since, calls) !== null;
}

function askedWords({ amount_minor, currency, sent }: CashCall): string {
  const on = sent ? ` on ${shortDayText(localDay(parseStamp(sent.at)))}` : '';
  return `The owner was asked for ${money2(amount_minor, currency)} for the same weeks${on}`;
}

/** Why a top-up is not drafted: the owner was asked since its forecast was made, and would be asked twice. */
export async function askedMeanwhile(uid: string, draft: Draft, forecast: number): Promise<string | null> {
  const asked = ((await callsNow(uid)) ?? []).filter(isAsked);
  const rival = madeSince(draft, { drafted: forecast, forecast }, asked);
  return rival && `${askedWords(rival)}, after this forecast was made — look at the new one first`;
}

/** Why a draft is not sent: the owner would be asked twice for the same weeks. */
export async function askedSinceRefusal(uid: string, held: CashCall): Promise<string | null> {
  const calls = await callsNow(uid);
  if (!calls) return NOT_KNOWN;
  const drafted = parseStamp(held.drafted?.at);
  const rival = madeSince(held, { drafted, forecast: drafted }, calls.filter(isAsked));
  return (
    rival && `${askedWords(rival)}, after this was drafted — cancel this draft, and prepare a new one if more is needed`
  );
}

/** The owner would be asked twice if one were sent beside the newer draft, which was made at the time given. */
export async function cancelEarlierDrafts(uid: string, newer: CashCall, madeAt: number): Promise<void> {
  const reason = `Replaced by the draft of ${money2(newer.amount_minor, newer.currency)}`;
  const earlier = ((await callsNow(uid)) ?? []).filter(
    (call) =>
      call.state === 'drafted' &&
      // A state that only a later release knows reads as drafted too.
      !call.sent &&
      call.id !== newer.id &&
      Date.parse(call.drafted?.at ?? '') <= madeAt &&
      isSameNeed(call, newer),
  );
  for (const { id } of earlier) await callService('POST', uid, pathOf(id, 'cancel'), { body: { reason } });
}
