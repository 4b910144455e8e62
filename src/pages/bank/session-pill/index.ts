/** The indicators of the bank's session and of the data's age. None of them asks the bank anything. */

import { bridge } from '#pages/kit/bridge';
import { raisePageEvent } from '#pages/kit/page-events';
import { fmtAgo } from '#pages/ledger/facts/ago';
import { SERVICE_NAME } from '#shared/addresses';
import { every } from '#shared/clock';
import { minBy } from '#shared/collections';
import { localDay, SECOND_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { updateBankChips } from '../chips';
import { controls, showText } from '../frame/markup';
import { bankRights } from '../rights';
import { bankState, banksInView, isSignedIn, notLiveBanks } from '../state';
import { bankFreshness, freshWords, isSessionAlive, momentWords, offlineWords, sessionWords } from './words';

/**
 * The pills show ages and remaining minutes, which go out of date even when nothing else happens,
 * so they are drawn again at this pace.
 */
const REPAINT_MS = 30 * SECOND_MS;

/**
 * Meant to be called once: each call adds another timer and another listener, and nothing here
 * removes them.
 */
export function startSessionIndicator(): void {
  const repaint = () => {
    // The three run side by side and are not awaited. Each one reads `bankState` for itself and
    // guards against a change of bank or scope during its own wait.
    for (const indicator of [updateSessionIndicator, refreshStalePill, refreshUpdatedLabel]) void indicator();
  };
  repaint();
  every(REPAINT_MS, repaint);
  document.addEventListener('visibilitychange', () => {
    // Timers may be slowed down while a page is hidden, so the words are brought up to date the
    // moment it is seen again.
    if (!document.hidden) repaint();
  });
}

/**
 * Paints the session pill and the account button from one read. A failed read becomes null, which
 * `sessionWords` turns into the neutral look without a pill.
 */
export async function updateSessionIndicator(): Promise<void> {
  const { session, manage, manageDot } = controls();
  const id = bankState.currentManagedId;
  manageDot.hidden = id === null;
  if (id === null) return showText(session, '');
  const { mark, pill, pillTitle, buttonTitle } = sessionWords(await bridge.bankSessionInfo(id).catch(() => null));
  // Another bank may have been chosen during the wait. The late answer would then describe the
  // wrong one, so it is dropped.
  if (id !== bankState.currentManagedId) return;
  showText(session, pill, pillTitle);
  manage.title = buttonTitle;
  for (const element of [session, manageDot]) element.dataset.tone = mark === 'off' ? 'neutral' : mark;
}

/**
 * Draws from `bankState` alone and reads nothing from the bridge. Whoever changes one of these
 * fields must set it first and then call this, as `setBankNotLive` and `refreshUpdatedLabel` do.
 */
export function paintFresh(): void {
  const { fresh, freshText } = controls();
  const { freshAt, lacksUntil, busyWords, bankNotLiveNow: notLive, lastLoggedIn: signedIn } = bankState;
  const { text, title, isOld } = freshWords({
    freshAt,
    lacksUntil,
    today: localDay(),
    busyWords,
    notLive,
    signedIn,
    mayHold: bankRights().mayHold,
  });
  freshText.textContent = text;
  fresh.title = title;
  fresh.classList.toggle('old', isOld);
  fresh.classList.toggle('none', freshAt === null);
}

/**
 * Only the network state may fail without harm. A rejected `bankSyncState` passes through and
 * makes the caller treat the whole set of banks as unread.
 */
async function readFreshness(id: number) {
  const [sync, network] = await Promise.all([
    bridge.bankSyncState(id),
    bridge.networkLedgerState(id).catch(() => null),
  ]);
  const freshness = bankFreshness({
    answered: parseStamp(sync.answeredAt),
    bankAt: parseStamp(sync.syncedAt),
    networkAt: parseStamp(network?.networkUpdatedAt),
  });
  // What was read since then lacks the last payment, or its balance.
  const at = sync.readBeforePayment ? parseStamp(sync.readBeforePayment) : freshness.at;
  // This `at` overrides the one from `bankFreshness`. The `id` travels along so that the label can
  // later ask whether the stalest bank is signed in.
  return { ...freshness, at, id, pulledAt: network?.pulledAt, lacksUntil: sync.lacksUntil };
}

export async function refreshUpdatedLabel(): Promise<void> {
  const { updated, ledgerAge } = controls();
  // The scope is compared again after the wait, because `bankState` may by then show other banks,
  // whose `freshAt` must not be overwritten with these times.
  const { scope } = bankState;
  const banks = await Promise.all(banksInView().map(readFreshness)).catch(() => null);
  if (scope !== bankState.scope) return;
  // A company is as fresh as its stalest bank.
  const stalest = minBy(banks ?? [], ({ at }) => at ?? Number.MAX_VALUE);
  // While a bank is busy and nothing could be read, the former time stays on screen. When idle,
  // the lack of an answer clears it. A bank without a time ranks as the largest number, so of 100
  // and null the 100 is taken, and null wins only if no bank has a time.
  if (stalest || !bankState.bankBusy) bankState.freshAt = stalest?.at ?? null;
  // Takes the latest day among the banks. Days written year first sort correctly as text, so of
  // 2026-03-03 and 2026-05-01 the second stands, and it covers the gap of the first as well.
  bankState.lacksUntil =
    (banks ?? [])
      .flatMap(({ lacksUntil }) => lacksUntil ?? [])
      .sort()
      .at(-1) ?? null;
  paintFresh();

  if (!stalest?.at || stalest.source === 'none') {
    for (const element of [updated, ledgerAge]) showText(element, '');
  } else if (stalest.source === 'network') {
    const asOf = momentWords(stalest.at);
    // The hint looks at the stalest bank only, since that is the one whose age the label shows. It
    // is kept from people who may not hold a session.
    const canConnect = bankRights().mayHold && !isSignedIn(stalest.id);
    const title = joinPresent(
      [
        stalest.pulledAt && `Checked with ${SERVICE_NAME} ${fmtAgo(stalest.pulledAt)}.`,
        canConnect && 'Connect for live data.',
      ],
      ' ',
    );
    showText(updated, `From ${SERVICE_NAME} · updated ${asOf}`, title);
    showText(ledgerAge, ` · from ${SERVICE_NAME}, updated ${asOf}`, title);
  } else {
    const age = fmtAgo(new Date(stalest.at).toISOString());
    showText(updated, `Updated ${age}`);
    showText(ledgerAge, ` · from the bank, ${age}`);
  }
}

/**
 * Shows the offline pill only to someone who could reconnect. It then passes on to the late banks,
 * but not when the two reads failed or the bank changed meanwhile.
 */
export async function refreshStalePill(): Promise<void> {
  const { stale } = controls();
  const id = bankState.currentManagedId;
  if (id === null) return showText(stale, '');
  const facts = await Promise.all([bridge.bankCacheStaleness(id), bridge.bankSessionInfo(id)]).catch(() => null);
  if (id !== bankState.currentManagedId) return;
  if (!facts) return showText(stale, '');
  const [{ hasAnyData }, session] = facts;
  stale.dataset.tone = 'warn';
  if (isSessionAlive(session) || !bankRights().mayHold) showText(stale, '');
  else showText(stale, ...offlineWords(hasAnyData));
  await followLateBanks();
}

/** "Not live" stands while any bank in view still owes its answer, not only the one that the tab acts on. */
async function followLateBanks(): Promise<void> {
  const { scope } = bankState;
  const lastErrorOf = async (id: number) => ({ id, lastError: (await bridge.bankCacheStaleness(id)).lastError });
  const banks = await Promise.all(banksInView().map(lastErrorOf)).catch(() => null);
  if (!banks || scope !== bankState.scope) return;
  // Lateness is recognised by the wording of the stored error, in any letter case. A change to
  // that message has to be matched here. A bank without an error counts as answered.
  const isLate = banks.some(({ lastError }) => /did not answer/i.test(lastError ?? ''));
  if (bankState.bankNotLiveNow && !isLate) {
    // Only banks whose error is gone lose their mark. One that now fails for a different reason is
    // not late any more, yet it stays in `notLiveBanks`.
    for (const { id } of banks.filter(({ lastError }) => lastError === null)) notLiveBanks.delete(id);
    updateBankChips();
  }
  setBankNotLive(isLate);
}

/**
 * Acts on a change only, so repeated calls with the same value neither repaint nor raise the
 * event. The flag is set before `paintFresh`, which reads it. The event goes out only on the way
 * back to live, and only while a bank is selected.
 */
export function setBankNotLive(on: boolean): void {
  if (on === bankState.bankNotLiveNow) return;
  bankState.bankNotLiveNow = on;
  paintFresh();
  const managedClientId = bankState.currentManagedId;
  if (!on && managedClientId !== null) raisePageEvent('quendrill:bank-live', { managedClientId });
}
