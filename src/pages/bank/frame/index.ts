/** Sets the Bank tab up, once: the panel is kept alive for as long as the page is. */
import { type Action, runAction } from '#pages/kit/button';
import { isShown } from '#pages/kit/el';
import { isShortcut, swallow } from '#pages/kit/keys';
import { isModalOpen } from '#pages/kit/sheets';
import { loadVatRates } from '#pages/ledger/facts';
import { mergeCategoriesIntoView } from '#pages/ledger/list/renew';
import { initInvoiceDropZone } from '#pages/ledger/row/drops';
import { region } from '#pages/navigation/frame';
import * as actions from '../actions';
import { manualKeepAlive, onConnect, onLogout } from '../actions/connect';
import { setBankChipsSource } from '../chips';
import { pressedRefresh, refreshBank } from '../loading/refresh';
import { bankRights } from '../rights';
import { startSessionIndicator } from '../session-pill';
import { setBankSignals } from '../signals';
import { bankState, litBank, notLiveBanks } from '../state';
import { openBankDrawer, runArchiveVerify, runFetchDocs } from '../wallets/drawer';
import { openHolderSheet } from '../wallets/sheets/holder';
import { refreshWalletStripDom } from '../wallets/strip';
import { openSortMenu } from '../wallets/strip/arrange';
import { isInWorkspace, readPaymentsSetting } from './buttons';
import { followEvents } from './events';
import { closeAccountDrawer, controls } from './markup';
import { startBankSessionPoll } from './sessions';
import { pickBank, reloadScope, showWelcome } from './show';

/** The assistant reads every feature, so the shell says how it is opened. */
export function initPortal(openCopilot: (mcId: number) => Promise<void>): void {
  // Hands out the tab's own functions before the wiring and the first reads below, so that code
  // elsewhere in the tab can ask for them without importing this module.
  setBankSignals({
    walletChanged: refreshWalletStripDom,
    categoryCleared: mergeCategoriesIntoView,
    refreshAsked: pressedRefresh,
    signInAsked: onConnect,
    // The company is read when the signal comes, because the scope changes long after this setup
    // has run.
    otherBankAsked: () => actions.addBank(bankState.scope.company, reloadScope),
  });
  wireHead();
  wireDrawer(openCopilot);
  window.addEventListener('keydown', onKey);
  setBankChipsSource({
    // Given as functions rather than values, so the chips see the present company and the present
    // live state at each call.
    company: () => bankState.scope.company,
    lit: litBank,
    notLive: (id) => notLiveBanks.has(id),
    filter: pickBank,
    signIn: onConnect,
    refreshBank: (id) => refreshBank(id, { forceFresh: true }),
    statement: actions.openStatements,
    addBank: (company) => actions.addBank(company, reloadScope),
    changed: reloadScope,
  });
  startBankSessionPoll();
  startSessionIndicator();
  // Not waited for. When the answer is in, or has failed, it ends by setting the buttons, so the
  // head gets its first state without holding up the setup.
  void readPaymentsSetting();
  // Inside the workspace shell the welcome is left out.
  if (!isInWorkspace()) showWelcome();
  followEvents();
  initInvoiceDropZone();
  void loadVatRates();
}

function onClick(control: HTMLElement, action: Action): void {
  // What the action returns goes to `runAction`, so an arrow that returns its promise behaves
  // differently from one that discards it with `void`.
  control.addEventListener('click', () => runAction(control, action));
}

function wireHead(): void {
  const parts = controls();
  onClick(parts.holder, () => openHolderSheet());
  onClick(parts.fresh, pressFreshness);
  onClick(parts.statement, () => actions.openStatements(bankState.scope.company));
  onClick(parts.connect, () => onConnect());
  onClick(parts.pay, () => actions.startPayment());
  // It shows the busy state of the refresh, which can outlast this click.
  onClick(parts.refresh, () => void pressedRefresh());
  onClick(parts.manage, () => void openBankDrawer());
}

async function pressFreshness(): Promise<void> {
  // Someone without the right to hold the session gets no reaction from the pill, neither a
  // sign-in nor a refresh.
  if (!bankRights().mayHold) return;
  // Signed out, the press connects. Signed in, it refreshes, unless a refresh is already under
  // way, in which case the press does nothing.
  if (!bankState.lastLoggedIn) await onConnect();
  else if (!bankState.bankBusy) await pressedRefresh();
}

function wireDrawer(openCopilot: (mcId: number) => Promise<void>): void {
  const parts = controls();
  // Actions that lead away from the drawer. The controls wired after the loop work inside it and
  // leave it open.
  const leaving: [HTMLElement, Action][] = [
    [parts.signIn, () => onConnect()],
    [parts.stale, () => onConnect(bankState.currentManagedId)],
    [parts.complianceLine, actions.openReconciliation],
    [parts.exportHistory, () => actions.openStatements(bankState.currentManagedId)],
    [parts.invoices, actions.openDocuments],
    [parts.ask, () => actions.openAssistant(openCopilot)],
    [parts.payments, actions.openPayments],
    [parts.vat, actions.openVat],
    [parts.taxes, actions.openTaxes],
    [parts.payroll, actions.openPayroll],
    [parts.budget, actions.openBudget],
    [parts.sync, actions.openSync],
    [parts.addBank, () => actions.addBank(bankState.scope.company, reloadScope)],
    [parts.logout, onLogout],
  ];
  for (const [control, action] of leaving) {
    // Registered before the action, and listeners on one element run in that order, so the drawer
    // is closed by the time the action opens a sheet or another screen.
    control.addEventListener('click', closeAccountDrawer);
    onClick(control, action);
  }
  onClick(parts.session, manualKeepAlive);
  onClick(parts.sort, () => openSortMenu(parts.sort));
  // A second click has to get through while it runs: that one stops it.
  onClick(parts.fetchDocs, () => void runFetchDocs());
  onClick(parts.archiveLine, () => runArchiveVerify());
  onClick(parts.tolvikLine, actions.pairInternalTransfers);
}

function onKey(event: KeyboardEvent): void {
  const isRefresh = isShortcut(event, 'r');
  // Other keys, and both shortcuts while a modal is open, pass through untouched.
  if (!(isRefresh || isShortcut(event, 'p')) || isModalOpen()) return;
  // With the Bank tab out of sight, ⌘R still loses its default effect, which in a web page is a
  // reload, but the event travels on to other listeners. ⌘P is left entirely alone.
  if (!isShown(region('bank-body'))) {
    if (isRefresh) event.preventDefault();
    return;
  }
  swallow(event);
  // Goes through the button instead of calling the action, so the key obeys the same visibility as
  // the mouse. If the refresh button is hidden, for example while signed out, the key is swallowed
  // and nothing happens.
  const control = isRefresh ? controls().refresh : controls().pay;
  if (isShown(control)) control.click();
}
