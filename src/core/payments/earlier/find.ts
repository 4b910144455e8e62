/** What has been paid, or is being paid, for one thing. docs/one-purchase.md lists the same rules. */
import { uniqueBy } from '#shared/collections';
import { isOneOf, text } from '#shared/values';
import { declinedAt, lastApprovedAt } from '../approval/decisions';
import { wasReturned } from '../records';
import { certainOf } from './certain';
import { returnedFor } from './ledger';
import { likelyFor } from './likelihood';
import { type Owed, type Wanted, wantedBy } from './owed';
import type { EarlierPayment } from './payment';
import { isSameSum } from './same-invoice';
import { type Sent, toldSince } from './sent';
import { paidByAgents } from './sources/agents';
import { creditedBy, creditsWith, creditTakenOff } from './sources/credits';
import { alikeLines, matchedLines } from './sources/lines';
import { loggedFor } from './sources/logged';
import { isCancelled, isDeclined, isLive, type Recorded, recordedFor } from './sources/own-payments';
import { sentTo } from './sources/to-payee';
import { otherPapersPaid, otherwisePaid, paidInCash, spentInCash } from './sources/without-transfer';

type Own = Recorded & Pick<EarlierPayment, 'isMerelyAlike'>;

interface Found {
  earlier: EarlierPayment[];
  /** Payments that were cancelled here. Only their banks can say whether they were made all the same. */
  cancelled: Own[];
  /** Payments to which the owner said no, and has not said yes since. They pay nothing. */
  declined: Own[];
}

/** The payments that no paper, bill or person ties to what is owed, and that may have been for it all the same. */
function likelyBeside(owed: Wanted, certain: readonly EarlierPayment[], sources: readonly Sent[]): Sent[] {
  const known = new Set(certain.map(({ id }) => id));
  return likelyFor(
    owed,
    uniqueBy(sources, ({ id }) => id).filter(({ id }) => !known.has(id)),
  );
}

/** The payments that were cancelled or declined. As these have most likely paid nothing, they are told apart from the others. */
function calledOffAmong(own: readonly Recorded[], likely: readonly Sent[]): Own[] {
  const calledOff = own.filter((row) => isCancelled(row) || isDeclined(row));
  return calledOff.flatMap((row) => {
    const found = likely.find(({ id }) => id === row.sent.id);
    return row.isForIt || found ? [{ ...row, isMerelyAlike: found?.isMerelyAlike }] : [];
  });
}

/**
 * Whether the owner's no still stands, as they haven't said yes to the same since. Where the payment was perhaps for something else, it
 * also ends once that is cancelled.
 */
function isStillDeclined(declined: Own, own: readonly Recorded[]): boolean {
  if (isCancelled(declined) && declined.isMerelyAlike) return false;
  return !own.some(
    (other) => other.isSure && isSameSum(other, declined) && lastApprovedAt(other) > text(declinedAt(declined)),
  );
}

function cameBack({ documents }: Wanted, own: readonly Recorded[]): boolean {
  return own.some((row) => row.isSure && wasReturned(row)) || returnedFor(documents.map(({ id }) => id)).length > 0;
}

/** What an imported export or To Pay says was paid. Of a payment that is listed already, other papers tell nothing new. */
function merelySaid(owed: Wanted, listed: readonly EarlierPayment[]): EarlierPayment[] {
  const others = otherPapersPaid(owed).filter((other) => !listed.some((payment) => isSameSum(payment, other)));
  return [...(owed.document ? otherwisePaid(owed.document) : []), ...others];
}

export function earlierPayments(given: Owed): Found {
  const owed = wantedBy(given);
  const { mcId, documents } = owed;
  const toPayee = owed.isPay ? [] : sentTo(mcId, owed, toldSince(owed.issued));
  const own = recordedFor(owed, toPayee);
  const logged = loggedFor(owed);

  const certain = certainOf({
    own: own.filter((row) => row.isForIt && isLive(row)),
    lines: matchedLines(owed, own, logged),
    credits: creditsWith(documents.map(({ id }) => id)),
    cash: [...paidInCash(documents).values()].flat(),
  });
  const likely = likelyBeside(owed, certain, [
    ...own.filter(({ isForIt, status }) => !isForIt && status !== 'failed').map(({ sent }) => sent),
    ...logged,
    ...alikeLines(owed, toPayee, own, logged),
    ...spentInCash(owed),
    ...paidByAgents(owed),
    ...creditedBy(owed, own),
  ]);
  const named = likely.filter(
    ({ standing, isMerelyAlike }) => !isMerelyAlike && !isOneOf(standing, ['unsure', 'declined']),
  );
  const credit = creditTakenOff(mcId, { ...owed, ids: documents.map(({ id }) => id), amount: owed.whole }, [
    ...certain,
    ...named,
  ]);

  const calledOff = calledOffAmong(own, likely);
  const apart = new Set(calledOff.map(({ sent }) => sent.id));
  const paid = [...certain, ...credit, ...likely.filter(({ id }) => !apart.has(id))];
  const isKnownPaid = paid.some(({ standing, isMerelyAlike }) => standing === 'paid' && !isMerelyAlike);
  const said = isKnownPaid || cameBack(owed, own) ? [] : merelySaid(owed, paid);
  return {
    earlier: uniqueBy([...paid, ...said], ({ id }) => id),
    cancelled: calledOff.filter((row) => !isDeclined(row)),
    declined: calledOff.filter((row) => isDeclined(row) && isStillDeclined(row, own)),
  };
}
