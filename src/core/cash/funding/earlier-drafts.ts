/** Drafts that the forecast has overtaken. */
import { type CashCall, isSameNeed } from '#shared/cash/forecast';
import { money2 } from '#shared/minor-money';
import { parseCashCalls } from '../forecast/records';
import { callService } from '../forecast/service';

export function pathOf(id: string, step: 'send' | 'cancel'): string {
  return `budget/cashcalls/${encodeURIComponent(id)}/${step}`;
}

/** The owner would be asked twice if one were sent beside the newer draft, which was made at the time given. */
export async function cancelEarlierDrafts(uid: string, newer: CashCall, madeAt: number): Promise<void> {
  const reason = `Replaced by the draft of ${money2(newer.amount_minor, newer.currency)}`;
  const { data } = await callService('GET', uid, 'budget/cashcalls');
  const earlier = parseCashCalls(data.items).filter(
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
