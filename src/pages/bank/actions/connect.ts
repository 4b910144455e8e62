/** Signing in to a bank, keeping its session alive, and signing out. */
import { bridge } from '#pages/kit/bridge';
import { setButtonLabel } from '#pages/kit/button';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { paintChipsAndKinds } from '../chips';
import { openBankSignIn } from '../connect/sign-in';
import { updateButtons } from '../frame/buttons';
import { controls, showText } from '../frame/markup';
import { paintFromMirror, readLocalExtras } from '../frame/mirror';
import { refreshBank } from '../loading/refresh';
import { updateSessionIndicator } from '../session-pill';
import { isSessionAlive } from '../session-pill/words';
import {
  bankNameOf,
  bankState,
  banksInView,
  clearSelection,
  hasSeveralBanks,
  inScopeId,
  isSignedIn,
  notLiveBanks,
  revealedCards,
  setBankWallet,
  signedIn,
  watchCompany,
} from '../state';
import { closeSheet } from '../wallets/side-sheet';
import { refreshWalletStripDom } from '../wallets/strip';
import { showConnectCta } from './connect-cta';

/**
 * The first bank in view that is not signed in, or the current one when all are. With 4 signed in
 * and 7 not, Connect goes to 7.
 */
function connectTarget(): number | null {
  return banksInView().find((id) => !isSignedIn(id)) ?? bankState.currentManagedId;
}

/** Resolves after the first refresh of the connected bank, or when its sheet closes without a connection. */
export async function onConnect(id = connectTarget()): Promise<void> {
  if (id === null) return toast('Select a managed client first');
  // Set before the sheet opens and undone in the finally block, so a cancelled or failed sign-in
  // also gives the buttons back.
  setConnecting(true);
  try {
    // Stops when the sheet ended without a connection, and also when the person has gone to a
    // scope that does not hold this bank.
    if (!(await openBankSignIn(id)) || !inScopeId(id)) return;
    notLiveBanks.delete(id);
    showSession(id, true);
    toast('Bank connected — loading data…');
    await refreshBank(id, { forceFresh: true });
  } catch (error) {
    toastError(error);
  } finally {
    setConnecting(false);
  }
}

/**
 * Both buttons are held, since either could start a second sign-in on top of the first. Only
 * Connect changes its words.
 */
function setConnecting(isConnecting: boolean): void {
  const { connect, signIn } = controls();
  connect.disabled = isConnecting;
  signIn.disabled = isConnecting;
  setButtonLabel(connect, isConnecting ? 'Signing in…' : 'Connect');
}

/**
 * Records the state before anything is repainted. The indicator and the chips are not awaited, so
 * callers go on without them.
 */
function showSession(id: number, isIn: boolean): void {
  signedIn.set(id, isIn);
  updateButtons();
  void updateSessionIndicator();
  void paintChipsAndKinds();
}

/**
 * Ends the session after a confirmation, then clears what the live session had put on the screen.
 * With one bank the stored records are painted again, or the offer to connect if there are none.
 */
export async function onLogout(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  // Taken before the question is asked, because the company can change while the sheet is open or
  // the bank is signing out.
  const isCurrent = watchCompany();
  const message = hasSeveralBanks()
    ? `Disconnect the bank session for ${bankNameOf(id)}?`
    : 'Disconnect the bank session for this client?';
  if (!(await confirmSheet({ title: 'Disconnect bank', message, confirmLabel: 'Disconnect', danger: true }))) return;
  await bridge.bankLogout(id);
  if (!isCurrent()) return;

  revealedCards.clear();
  for (const element of [controls().totals, controls().stale]) showText(element, '');
  showSession(id, false);
  // The other banks remain in view, so the strip is redrawn and the loaded ledger is kept.
  if (hasSeveralBanks()) return refreshWalletStripDom({ animate: false });

  closeSheet();
  clearSelection();
  // The wallet and the loaded pages are emptied before painting from the mirror, or the live
  // figures would stay mixed with the stored ones.
  setBankWallet(id, [], []);
  Object.assign(bankState, { loadedTxns: [], pagesLoaded: 0, totalAvailable: 0 });
  const isStored = await paintFromMirror();
  if (isCurrent()) await (isStored ? readLocalExtras() : showConnectCta());
}

/** The bank that refused the last keep-alive. It may have ended a session whose cookie still looks alive. */
let refusedBy: number | null = null;

/**
 * Pings a session that looks alive, and goes to the sign-in when it does not, or when the last
 * ping for this bank was refused.
 */
export async function manualKeepAlive(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  // Read before it is cleared, so one refusal leads to one sign-in. If bank 4 refuses, the next
  // click on 4 connects anew; a click on bank 9 in between clears the mark and tests 9 in the
  // usual way.
  const wasRefused = refusedBy === id;
  refusedBy = null;
  if (wasRefused || !isSessionAlive(await bridge.bankSessionInfo(id).catch(() => null))) return onConnect(id);
  controls().session.textContent = '● ⟳';
  // A ping that throws counts as a refusal.
  const answered = await bridge.bankPingSession(id).catch(() => false);
  await updateSessionIndicator();
  if (answered) return toast('Session refreshed');
  refusedBy = id;
  toast('Refresh failed — click again to reconnect', { tone: 'error' });
}
