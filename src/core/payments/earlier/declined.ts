/** Payments to which the owner said no. They pay nothing, and whoever wants to pay the same has to ask the owner again. */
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
 * Why the same can't simply be paid after the owner's no; null where it can. A bill may have been approved since, and that counts. An owner
 * who pays it has changed their mind. They are only told of their no, and so is everybody once the declined payment was cancelled.
 */
export async function declinedRefusal(owed: Owed, approvedAt = Number.NaN): Promise<string | null> {
  if (accessOf(owed.mcId)?.role === 'owner') return null;
  const declined = earlierPayments(owed).declined.filter(
    (row) => !row.isMerelyAlike && !isCancelled(row) && !(approvedAt > parseStamp(declinedAt(row))),
  );
  const isAskedAgain = declined.length > 0 && (await hasDecider(owed.mcId, true));
  return isAskedAgain ? `${wordsOf(declined, owed)} — ask the owner again` : null;
}

/** What whoever pays or asks the owner is told of the no. A payment on which the owner has decided since needs no such news. */
export function declinedNews(owed: Owed, itself: PaymentRow | null, declined: Declined) {
  if (owed.paper || itself?.approval_request_json || declined.length === 0) return null;
  return { id: declined.map(({ sent }) => sent.id).join(), words: wordsOf(declined, owed) };
}
