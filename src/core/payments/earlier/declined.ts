/** What the owner said no to. It pays nothing, and whoever would pay the same asks them again. */
import { accessOf } from '#core/identity/access';
import { parseStamp } from '#shared/stamps';
import { hasDecider } from '../approval/deciders';
import { declinedAt } from '../approval/decisions';
import type { PaymentRow } from '../records';
import { earlierPayments } from './find';
import type { Owed } from './owed';
import { isCancelled } from './sources/own-payments';
import { earlierWords } from './words';

export type Declined = ReturnType<typeof earlierPayments>['declined'];

function wordsOf(declined: Declined, owed: Owed): string {
  const payments = declined.map(({ sent }) => sent);
  return earlierWords(payments, owed);
}

/**
 * Why it isn't simply paid. An approval that came later counts, which only a bill can have. Owners who pay it themselves have
 * thought again, and are only told. So is whoever pays what they declined of a request that was cancelled since.
 */
export async function declinedRefusal(owed: Owed, approvedAt = Number.NaN): Promise<string | null> {
  if (accessOf(owed.mcId)?.role === 'owner') return null;
  const declined = earlierPayments(owed).declined.filter(
    (row) => !row.isMerelyAlike && !isCancelled(row) && !(approvedAt > parseStamp(declinedAt(row))),
  );
  const isAskedAgain = declined.length > 0 && (await hasDecider(owed.mcId, true));
  return isAskedAgain ? `${wordsOf(declined, owed)} — ask the owner again` : null;
}

/** What is told to whoever pays or asks. The owner has decided on a payment about which they were asked. */
export function declinedNews(owed: Owed, itself: PaymentRow | null, declined: Declined) {
  if (owed.paper || itself?.approval_request_json || declined.length === 0) return null;
  return { id: declined.map(({ sent }) => sent.id).join(), words: wordsOf(declined, owed) };
}
