/** From the facts of one bank to its three truths, what the person must do, and the one sentence that says how it stands. */
import { SIGN_IN_AGAIN, SIGN_IN_TO_SHARE } from '#core/identity/one-sign-in';
import { bankPhrase } from '#shared/bank-kinds';
import { agoWords, dayName, localDaysAgo } from '#shared/stamps';
import { plural } from '#shared/text';
import type { HostedDocuments, SyncNeed, SyncTruth, SyncVerdict } from './record';

export const THIS_MAC = 'this Mac';

export interface TruthFacts {
  now: number;
  bankAt: string | null;
  bankWhere: string | null;
  bankLive: boolean;
  /** Two sign-ins at such a bank lock the account. A bank read with keys answers each Mac that has them. */
  takesOneSignIn: boolean;
  heldElsewhere: boolean;
  mayHoldBank: boolean;
  /** Whoever may not see the bank is not told that its data is old: nothing would ever bring it here. */
  mayReadBank: boolean;
  /** It was disconnected on purpose, and the company has other banks. */
  bankEnded: boolean;
  /** Why the company is closed to whoever is signed in, such as a colleague's. Nothing of it is shared. */
  closed: string | null;
  bankName: string | null;
  personOnMac: boolean;
  sessionActive: boolean;
  onNetwork: boolean;
  online: boolean;
  waiting: number;
  dirty: boolean;
  shareError: string | null;
  teamSharedAt: string | null;
  ownerViewCurrent: boolean;
}

/**
 * A null `days` reads as "not answered yet" even when `at` is set. A bank that last answered at a
 * `where` of 'Office' gets ', on Office' after the age; THIS_MAC and null add no place.
 */
export function bankAnsweredText(at: string | null, where: string | null, now: number): string {
  const elsewhere = where === THIS_MAC ? null : where;
  const days = localDaysAgo(at, now);
  if (at === null || days === null) {
    return elsewhere
      ? `The bank has not answered yet — it is connected on ${elsewhere}.`
      : 'The bank has not answered on this Mac yet.';
  }
  return `The bank last answered on ${dayName(at, now)} — ${agoWords(days)}${elsewhere ? `, on ${elsewhere}` : ''}.`;
}

/**
 * The checks follow the order in which the person must act, so at most one need comes back: with
 * an expired session and no network access, only the sign-in is named.
 */
function accessNeeds({ personOnMac, sessionActive, onNetwork }: TruthFacts): SyncNeed[] {
  if (!personOnMac) return [{ kind: 'signin_expired', text: SIGN_IN_TO_SHARE, action: 'sign_in' }];
  if (!sessionActive) return [{ kind: 'signin_expired', text: SIGN_IN_AGAIN, action: 'sign_in' }];
  if (onNetwork) return [];
  const text = 'Only on this Mac — your team and the owner can’t see it yet.';
  return [{ kind: 'not_on_network', text, action: 'ask_tolvik_add' }];
}

/**
 * Being offline hides `shareError`, and so does missing access, because `accessNeeds` has then
 * already said what to do.
 */
function sharingNeeds({ online, shareError, onNetwork, sessionActive }: TruthFacts): SyncNeed[] {
  if (!online) {
    return [
      { kind: 'offline', text: 'Offline — you can keep working; it all goes up when you’re back.', action: null },
    ];
  }
  if (!shareError || !onNetwork || !sessionActive) return [];
  // The kind hangs on how the message begins, so rewording 'Update required' where it is written
  // turns this into an ordinary share problem.
  const kind = shareError.startsWith('Update required') ? 'update_required' : 'share_problem';
  return [{ kind, text: shareError, action: null }];
}

function whatComesIn(days: number | null): string {
  if (days === null) return 'Sign in and its history comes in.';
  return days === 1 ? 'Sign in and the last day comes in.' : `Sign in and the last ${days} days come in.`;
}

function bankNeeds(facts: TruthFacts, days: number | null): SyncNeed[] {
  if (days === 0) return [];
  const text = bankAnsweredText(facts.bankAt, facts.bankWhere, facts.now);
  // If another Mac holds the bank, the person may not hold it, or it is live here, they are told
  // of its age but offered no action. Otherwise two needs with the same action follow: the age,
  // then what signing in brings.
  const maySignIn = !facts.heldElsewhere && facts.mayHoldBank && !facts.bankLive;
  if (!maySignIn) return [{ kind: 'bank_old', text, action: null }];
  const signIn = `This Mac is not signed in to ${bankPhrase(facts.bankName)}. ${whatComesIn(days)}`;
  return [
    { kind: 'bank_old', text, action: 'sign_in_bank' },
    { kind: 'bank_signin', text: signIn, action: 'sign_in_bank' },
  ];
}

function needsOf(facts: TruthFacts, days: number | null): SyncNeed[] {
  const { closed, waiting } = facts;
  // `firstWarning` shows only the first need, so this order decides what the person reads: access,
  // then sharing, then the bank.
  if (closed === null) return [...accessNeeds(facts), ...sharingNeeds(facts), ...bankNeeds(facts, days)];
  if (waiting === 0) return [];
  const changes = plural(waiting, 'change is', 'changes are');
  const text = `${changes} only on this Mac until you have access to this company again.`;
  return [{ kind: 'share_problem', text, action: null }];
}

export function decideTruth(facts: TruthFacts): SyncTruth {
  // 0 means "answered today" and also "does not concern this person": without the right to read,
  // or with the bank ended, `bankFresh` is true and `bankNeeds` stays empty. Null is not 0, so a
  // bank with no known answer counts as old.
  const days = facts.mayReadBank && !facts.bankEnded ? localDaysAgo(facts.bankAt, facts.now) : 0;
  const bankFresh = days === 0;
  const canShare = facts.onNetwork && facts.sessionActive && facts.online && !facts.shareError;
  const teamCurrent = canShare && facts.waiting === 0 && !facts.dirty && facts.teamSharedAt !== null;
  // The owner's view counts as current only while the team's copy is, so `upToDate` needs no test
  // of `teamCurrent` of its own.
  const ownerViewCurrent = teamCurrent && facts.ownerViewCurrent;
  return {
    bankFresh,
    teamCurrent,
    ownerViewCurrent,
    upToDate: bankFresh && ownerViewCurrent && facts.closed === null,
    needs: needsOf(facts, days),
  };
}

/** What may be wrong besides the three truths. */
interface Troubles {
  documents: HostedDocuments;
  receiptQueue: SyncNeed | null;
}

function alarm(facts: TruthFacts, { documents }: Troubles): string | null {
  if (documents.lost > 0) return `${plural(documents.lost, 'document')} not kept safe yet — Tolvik is fixing it`;
  const isSignedInTwice = facts.takesOneSignIn && facts.heldElsewhere && facts.bankLive;
  return isSignedInTwice ? 'The bank is signed in on another Mac' : null;
}

function firstWarning(facts: TruthFacts, truth: SyncTruth, troubles: Troubles): string | null {
  if (facts.closed) return facts.closed;
  const need = troubles.receiptQueue ?? truth.needs[0];
  if (need) return need.text;
  if (facts.waiting > 0 && facts.online) return `Sharing ${plural(facts.waiting, 'change')} with your team…`;
  if (facts.shareError) return facts.shareError;
  // With 5 documents of which 3 are sealed, 2 are named here, and the verdict is a warning even if
  // `truth.upToDate` is true.
  const unsealed = troubles.documents.total - troubles.documents.sealed;
  if (unsealed > 0) return `${plural(unsealed, 'document')} still being kept safe`;
  // With no need open and nothing waiting, this is left for a company that is still `dirty` or has
  // no `teamSharedAt`.
  if (!truth.teamCurrent) return 'Your latest changes are on their way to your team';
  return truth.ownerViewCurrent ? null : 'The owner’s view is being brought up to date';
}

/**
 * `truth` must come from the same `facts`, since the warnings read both. An alarm outranks every
 * warning, and 'ok' is left only when neither finds anything.
 */
export function decideVerdict(facts: TruthFacts, truth: SyncTruth, troubles: Troubles): SyncVerdict {
  const bad = alarm(facts, troubles);
  if (bad) return { level: 'bad', reason: bad };
  const warning = firstWarning(facts, truth, troubles);
  return warning ? { level: 'warn', reason: warning } : { level: 'ok', reason: 'Up to date' };
}
