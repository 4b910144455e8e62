/** Turns the empty page into the workspace. What is started here lives until the page is reloaded. */

import { Fingerprint } from 'lucide';
import type { SignedIn } from '#core/sign-in/session';
import { addAccountMenuItem, initAccountChip } from '#pages/account/chip';
import { claimPage, getStatus, initIdentity, reloadIdentity } from '#pages/account/identity';
import { setSignInOpener } from '#pages/account/identity/opener';
import { hasLapsed } from '#pages/account/identity/words';
import { openPaymentKeySheet } from '#pages/account/payment-key';
import { showSettingUp } from '#pages/account/setting-up';
import { openSettingsModal } from '#pages/account/settings/window';
import { showSignIn } from '#pages/account/sign-in/sheet';
import { showWelcomeBeforeSignIn } from '#pages/account/sign-in/welcome';
import { keychainWords } from '#pages/account/sign-in/words';
import { openStepUpSheet } from '#pages/account/step-up';
import { playLaunchIntro } from '#pages/account/welcome/intro';
import { installBankAccessAsks } from '#pages/bank/connect/access-asks';
import { installBankIdentifySheet } from '#pages/bank/connect/identify';
import { initPortal } from '#pages/bank/frame';
import { initBudgetSwitch, readBudgetSwitch } from '#pages/budget/tab-switch';
import { initCashLines } from '#pages/cash/book/bank-rows';
import { initCashSwitches, readCashSwitches } from '#pages/cash/book/tab-switch';
import { initPersonalState } from '#pages/companies/personal-state';
import { keepRosterFresh, refreshRoster } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { initCutWords } from '#pages/kit/cut-words';
import { runApart } from '#pages/kit/listeners';
import { initModalKeys } from '#pages/kit/modal-keys';
import { confirmLeaving } from '#pages/kit/sheets/ask';
import { initTheme } from '#pages/kit/theme';
import { initUnsaved } from '#pages/kit/unsaved';
import { pageEdition } from '#pages/navigation/edition';
import { drawFrame, region } from '#pages/navigation/frame';
import { forgetRoute, navigate, restoredRoute } from '#pages/navigation/routes';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { initToPaySwitches, readToPaySwitches } from '#pages/payments/to-pay/tab-switch';
import { initProvSwitches, readProvSwitches } from '#pages/provisioning/frame/tab-switch';
import { initActivityCenter } from '#pages/sync/activity/core-work';
import { loadSyncOverview } from '#pages/sync/feed';
import { initFirstLaunch } from '#pages/sync/first-launch';
import { initSyncSummary } from '#pages/sync/status-line';
import { initShellControls } from './frame/controls';
import { initUpdateRequired } from './frame/update-required';
import { redrawUnlessWriting } from './header-refresh';
import { initHost } from './main-panel';
import { installShellNavigator } from './screen-keys';
import { registerScreens } from './screens';
import { initShellSearch } from './search';
import { initSeats, readSeats } from './seats';
import { initNav } from './sidebar';
import { initAccountList } from './sidebar/account-list';

/** The page's long-lived parts, in the order in which they are installed. */
function parts(): (() => void)[] {
  return [
    () => initPortal(async (mcId) => (await import('#pages/ask/screen')).openCopilot(mcId)),
    initActivityCenter,
    initUpdateRequired,
    initSyncSummary,
    initFirstLaunch,
    installShellNavigator,
    initSeats,
    initBudgetSwitch,
    initToPaySwitches,
    initCashSwitches,
    initProvSwitches,
    initCashLines,
    initNav,
    initAccountList,
    initHost,
    initShellControls,
    initShellSearch,
    initAccountChip,
    initAccountEntries,
  ];
}

/** The parts that only the editions which operate a bank have. */
function bankPrompts(): (() => void)[] {
  return [installBankIdentifySheet, installBankAccessAsks];
}

export async function boot(): Promise<void> {
  void playLaunchIntro();
  initTheme();
  drawFrame();
  registerScreens();
  initModalKeys();
  initUnsaved(confirmLeaving);
  initCutWords();
  initIdentity();
  bridge.onStepUpOpen(openStepUpSheet);
  bridge.onPaymentKeyWanted(openPaymentKeySheet);
  bridge.onRecordsWanted((mcId) => navigate({ mcId, module: 'documents', params: { tab: 'library' } }));
  // Notices of the desktop name any company, whatever is on screen.
  bridge.onFocusTransaction((mcId, transferId) => openInShell('bankTxn', mcId, { transferId }));
  bridge.onNetworkEventsChanged((mcId, _unread, opensInbox) => opensInbox && openInShell('bankInbox', mcId));
  setSignInOpener(signInAgain);
  const firstSignIn = await signInIfSignedOut();

  for (const install of parts()) runApart(install);
  // The start route is judged by the person's tabs, so all that decides them is read first.
  await Promise.all([readTabRules(), initPersonalState()]);
  claimPage();
  const clients = await refreshRoster();
  keepRosterFresh();
  if (pageEdition() !== 'lanternwick') for (const install of bankPrompts()) runApart(install);

  navigate(firstSignIn ? { mcId: null, module: 'home' } : restoredRoute(clients.map(({ id }) => id)), 'restore');
  region('tc-main').removeAttribute('aria-busy');
  void loadSyncOverview();
  if (firstSignIn) await setUp(firstSignIn);
}

async function readTabRules(): Promise<void> {
  await Promise.all([
    reloadIdentity(),
    readSeats(),
    readBudgetSwitch(),
    readToPaySwitches(),
    readCashSwitches(),
    readProvSwitches(),
  ]);
}

function initAccountEntries(): void {
  addAccountMenuItem('Touch ID for payments…', openPaymentKeySheet, Fingerprint);
  region('btn-settings').addEventListener('click', () => openSettingsModal());
}

/** An expired or revoked sign-in does not stop the start: the person works on, under a banner. */
async function signInIfSignedOut(): Promise<SignedIn | null> {
  const status = await bridge.sessionStatus().catch(() => null);
  if (status?.state !== 'signed-out') return null;
  if (status.secureStorage) await showWelcomeBeforeSignIn();
  const result = await showSignIn({ reason: status.secureStorage ? null : keychainWords() });
  return result.outcome === 'signed-in' ? result.verified : null;
}

/**
 * Whoever did not sign out goes back to their work, as it was left: signed in again, or because there turns out to be no
 * connection. For anybody else the page starts anew.
 */
async function signInAgain(email?: string, reason?: string): Promise<void> {
  const before = getStatus();
  const result = await showSignIn({ email, reason, offlineAvailable: hasLapsed(before) });
  if (result.outcome !== 'signed-in') return;
  const { person } = result.verified.status;
  const isTheirPage = hasLapsed(before) && before?.person?.uid === person?.uid;
  if (!isTheirPage) {
    // The address is that of whoever was signed in last.
    if (!person?.emails.some((own) => own.email === email)) forgetRoute();
    // Nobody is asked about a form that somebody else was filling in.
    document.body.hidden = true;
    return location.reload();
  }
  await readTabRules();
  await refreshRoster();
  redrawUnlessWriting();
}

async function setUp({ status, companies }: SignedIn): Promise<void> {
  const current = await bridge.sessionStatus().catch(() => status);
  const chosen = await showSettingUp(current, companies.godmodeListed);
  await refreshRoster();
  if (chosen !== null) navigate({ mcId: chosen, module: 'dashboard' });
}
