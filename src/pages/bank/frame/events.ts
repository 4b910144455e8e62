/** What the Bank tab does when the core or another screen has news. */
import type { BudgetNotice } from '#core/bank/request-budget/refusals';
import { bridge } from '#pages/kit/bridge';
import { onPageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { refreshComplianceMap, refreshNoteCounts } from '#pages/ledger/documentation';
import { mergeCategoriesIntoView, mergeVatIntoView } from '#pages/ledger/list/renew';
import { refreshNetworkPill } from '#pages/ledger/network-inbox';
import { initSyncLogFeed, onSyncLog } from '#pages/sync/feed';
import { onConnect } from '../actions/connect';
import { updateBankChips } from '../chips';
import { followPayment } from '../loading/executed-payment';
import { refreshBank } from '../loading/refresh';
import { setBankNotLive } from '../session-pill';
import { banksInView, drawerDocsRefresh, hasSeveralBanks, inScopeId, notLiveBanks, signedIn } from '../state';
import { refreshArchiveLine, refreshTolvikLine } from '../wallets/drawer';
import { readPaymentsSetting } from './buttons';
import { catchUpWithMirror } from './mirror';
import { filterBank, reloadScope, showForClient } from './show';

/**
 * Codes that never raise a toast, whichever bank they concern.
 */
const QUIET_NOTICES: readonly BudgetNotice['code'][] = ['RESUMED', 'BACKGROUND_WAIT', 'IDLE'];

/** Hears only of the banks of the company on screen. */
function inScope<Rest extends unknown[]>(listener: (id: number, ...rest: Rest) => unknown) {
  // The scope is checked when the news arrives, not when the listener is registered, so the same
  // listener stays right after the user moves to another company.
  return (id: number, ...rest: Rest): void => {
    if (inScopeId(id)) listener(id, ...rest);
  };
}

/**
 * Called once, from the tab's setup. Nothing here is unsubscribed, since the panel lives as long
 * as the page.
 */
export function followEvents(): void {
  bridge.onBankNotLive(inScope(markNotLive));
  bridge.onBankSyncState(inScope(catchUpWithMirror));
  // While `running` is true nothing is read; the stored copy is taken up only once the refresh
  // reports that it has stopped.
  bridge.onCompanyRefreshChanged(({ running }) => running || catchUpWithMirror());
  bridge.onBankBudget(showBudgetNotice);
  bridge.onBankCategorized(inScope(() => mergeCategoriesIntoView()));
  bridge.onComplianceChanged(inScope(refreshComplianceMap));
  bridge.onNetworkSyncChanged(inScope(() => refreshNetworkPill()));
  bridge.onNotesChanged(inScope(followNotes));
  bridge.onNetworkEventsChanged(inScope(followNotes));
  bridge.onVatUpdated(inScope(() => mergeVatIntoView()));
  bridge.onDocHostChanged(followHosting);
  bridge.onInternalTransfersChanged(() => refreshTolvikLine());
  // A colleague's bank, or one that was set up for the company, comes with the news of any record.
  bridge.onRecordsChanged(() => reloadScope({ onlyOtherBanks: true }));

  onPageEvent('quendrill:bank-sign-in', ({ managedClientId }) => void signInOrRefresh(managedClientId));
  onPageEvent('quendrill:payment-executed', followPayment);
  onPageEvent('quendrill:settings-changed', readPaymentsSetting);
  onPageEvent('tc:roster-changed', () => reloadScope());
  // This event carries an object, so the id is taken out of it before the scope check that the
  // bridge listeners get directly.
  onPageEvent('quendrill:ledger-changed', ({ managedClientId }) => inScope(catchUpWithMirror)(managedClientId));
  onPageEvent('quendrill:bank-live', catchUpWithMirror);

  initSyncLogFeed();
  onSyncLog(() => void refreshNetworkPill());
}

/**
 * The bank is remembered as not live even when a filter keeps it out of view. The session pill
 * changes only for a bank in view, while the chips are updated either way.
 */
function markNotLive(id: number): void {
  notLiveBanks.add(id);
  if (banksInView().includes(id)) setBankNotLive(true);
  updateBankChips();
}

function showBudgetNotice({ code, mcId, message }: BudgetNotice): void {
  // A request for the user is held back only when it names a bank outside the company on screen.
  // With `mcId` null it belongs to no particular bank and is shown.
  const waitsElsewhere = code === 'NEEDS_USER' && mcId !== null && !inScopeId(mcId);
  if (!QUIET_NOTICES.includes(code) && !waitsElsewhere) toast(message);
}

function followNotes(id: number): void {
  void refreshNoteCounts(id);
  void refreshNetworkPill();
}

function followHosting(): void {
  void refreshArchiveLine();
  // Only rows whose drawer is open are refreshed. A drawer without a registered refresh is passed
  // over by the optional call.
  for (const drawer of document.querySelectorAll('#txn-list .txn-row-drawer:not([hidden])')) {
    void drawerDocsRefresh.get(drawer)?.();
  }
}

async function signInOrRefresh(id: number): Promise<void> {
  // The bank may belong to another company, which has to be on screen before anything is filtered
  // or refreshed.
  if (!inScopeId(id)) await showForClient(id, { bank: id, live: false });
  // Checked again after the wait: if the bank is still not in scope, signing in here would act on
  // a company that is not shown.
  if (!inScopeId(id)) return;
  if (hasSeveralBanks()) await filterBank(id);
  // A failed question counts as signed out, so the flow goes on to the sign-in instead of
  // stopping.
  const isIn = await bridge.bankIsLoggedIn(id).catch(() => false);
  signedIn.set(id, isIn);
  await (isIn ? refreshBank(id, { forceFresh: true }) : onConnect(id));
}
