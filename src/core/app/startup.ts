/**
 * The order in which the core comes up. The database exists before anything reads it, the operations
 * before a page can call them, and the background jobs start only after the window.
 */

import { registerIpc } from '#bridge/register';
import { installFederationWatch } from '#core/ai/credentials/tokens';
import { startAutoReader } from '#core/ai-jobs/background-reader';
import { flushDocHost } from '#core/archive/hosting';
import { importUploadRecords, pollAllOnLaunch } from '#core/archive/owner-view/uploads';
import { startArchiveFlush } from '#core/archive/statements/flush';
import { discardLeftBehind } from '#core/bank/access/add-first';
import { reclaimLeases } from '#core/bank/lease';
import { releaseLocalLocksOnQuit } from '#core/bank/lease/local-lock';
import { giveUpCopiedBanks } from '#core/bank/lease/state';
import { loadOwnershipRechecks } from '#core/bank/ownership/check';
import { installRelayWatch } from '#core/bank/relay';
import { attempt, background, backgroundAfter, backgroundEvery, defer } from '#core/base/background';
import { installFetchGuard } from '#core/base/guarded-fetch';
import { host } from '#core/base/host';
import { onStop } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { setSignals } from '#core/base/signals';
import { inTurns, type Steps } from '#core/base/steps';
import { removeTemporaryFiles } from '#core/base/temporary-files';
import { installBudgetClient } from '#core/budget/network/client';
import { startCashBook } from '#core/cash/book/background';
import { startFundingDrafts } from '#core/cash/funding/queue';
import { installCompanyCard } from '#core/company/card/timers';
import { startNotifications } from '#core/company/notifications/schedule';
import { attachUnfinished } from '#core/documents/attach';
import { installCompliance } from '#core/documents/compliance';
import { startInboxWatcher } from '#core/documents/inbox-watcher';
import { foldAtLaunch, putBankCopiesSecond, remarkRestoredDocuments } from '#core/documents/launch';
import { kickPendingDownloads } from '#core/import/downloads';
import { recomputeAllAllocations } from '#core/ledger/allocations';
import { categorizeAtLaunch } from '#core/ledger/categorize';
import { runPass } from '#core/ledger/counterparties/resolve';
import { kickInternalTransfers } from '#core/ledger/internal-transfers';
import { startQzids } from '#core/ledger/program-id-pass';
import { repairThinRowsAtLaunch, startWalletTruth } from '#core/ledger/repairs';
import { readsBankHere } from '#core/ledger/repairs/reads-here';
import { onReadsBankHere } from '#core/ledger/wallets';
import { installNetworkIdentity } from '#core/network/installation';
import { migrateEncEndpointSemantics } from '#core/network/passphrases';
import { syncLogEnabled } from '#core/network/registry';
import { addUnfinished } from '#core/payments/bills/files';
import { importCrewRecords } from '#core/payroll/crew/adopt';
import { installLocalRecords } from '#core/sharing/records/local';
import { installSessionWatch, startIdentity } from '#core/sign-in/session';
import { db } from '#core/store/db';
import { list as listManagedClients } from '#core/store/managed-clients';
import { followMovedFolder } from '#core/store/moved-folder';
import { startAnnotationSync } from '#core/sync/annotation-sync';
import { sendBeforeQuit } from '#core/sync/at-quit';
import { registerImporters } from '#core/sync/consumers/imports';
import { startSyncLog } from '#core/sync/engine';
import { startNetworkSync } from '#core/sync/pass';
import { initUpdater } from '#core/updater';
import { runVatPassesAtLaunch } from '#core/vat/passes';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { appBundleId } from '#shared/edition';
import { installLinkPolicy } from './link-policy';
import { createWindow } from './main-window';
import { buildAppMenu } from './menu';
import { reactions } from './reactions';

export interface StartOptions {
  /** Whether the menu is built and the main window opens, unless one is open. */
  window: boolean;
  /** Whether the loops, timers and launch-time passes start. Operations are served either way. */
  jobs: boolean;
}

/** A step that throws ends the start there. What was started, deferred or scheduled before it stays. */
export async function startCore({ window, jobs }: StartOptions): Promise<void> {
  listenForQuit();
  await host().app.whenReady();
  installServices();
  if (window) {
    buildAppMenu();
    reopenWindow();
  }
  if (jobs) startJobs();
  if (window) onStop(host().on('activate', reopenWindow));
}

/** The bank locks go first: the updater's listener, added later, may hold the quit back. */
function listenForQuit(): void {
  onStop(host().on('will-quit', () => background('[bankLease] dropping the local locks', releaseLocalLocksOnQuit)));
  onStop(host().on('will-quit', sendBeforeQuit));
  onStop(host().on('window-all-closed', quitUnlessOnMac));
}

function quitUnlessOnMac(): void {
  if (host().app.platform !== 'darwin') host().app.quit();
}

function reopenWindow(): void {
  if (host().windows.all().length === 0) createWindow();
}

/** What every operation relies on. */
function installServices(): void {
  setSignals(reactions);
  host().app.setIdentifier(appBundleId());
  migrateEncEndpointSemantics();
  installLinkPolicy();
  forgetTemporaryFiles();
  db();
  background('[files] following a moved folder', followMovedFolder);
  defer('[ownership] loading the re-check marks', loadOwnershipRechecks);
  installNetworkIdentity();
  installFetchGuard();
  installSessionWatch();
  onReadsBankHere(readsBankHere);
  installCompliance();
  installFederationWatch();
  installRelayWatch();
  installLocalRecords();
  installBudgetClient();
  registerImporters({ uploads: importUploadRecords, crew: importCrewRecords });
  background('[bankLease] giving up copied banks', giveUpCopiedBanks);
  for (const client of listManagedClients()) host().partition(client.bank_partition);
  registerIpc();
}

/** A crash leaves them behind. */
function forgetTemporaryFiles(): void {
  defer('[files] removing temporary copies', removeTemporaryFiles);
  onStop(removeTemporaryFiles);
}

/** What runs by itself. `defer`, `background` and `attempt` log a failure and let the other steps go on. */
export function startJobs(): void {
  initUpdater();
  startInboxWatcher();
  repairThinRowsAtLaunch(startWalletTruth().map(({ mcId }) => mcId));
  startSyncLog();
  if (!syncLogEnabled()) defer('[annotations] start', startAnnotationSync);
  if (!syncLogEnabled()) defer('[uploads] launch', pollAllOnLaunch);
  startIdentity();
  startNotifications();
  installCompanyCard();
  startCashBook();
  startFundingDrafts();
  defer('[netsync] start', startNetworkSync);
  defer('[qzids] start', startQzids);
  kickInternalTransfers();
  backgroundAfter(15 * SECOND_MS, '[documents] launch passes', settleDocuments);
  backgroundAfter(15 * SECOND_MS, '[bills] files of the last run', addUnfinished);
  backgroundEvery(5 * MINUTE_MS, '[bills] files that could not be sent', addUnfinished);
  backgroundAfter(15 * SECOND_MS, '[payment-document] files of the last run', attachUnfinished);
  background('[add-bank] what the last run left', discardLeftBehind);
  backgroundAfter(8 * SECOND_MS, '[bankLease] reclaim', reclaimLeases);
  startArchiveFlush();
  defer('[import] pending downloads', kickPendingDownloads);
  background('[core] launch passes', () => inTurns(launchPasses()));
}

/** Each looks through a whole company, so they begin one after the other, and after the window has what it needs. */
function* launchPasses(): Steps {
  yield;
  background('[bankReceipts] launch pass', putBankCopiesSecond);
  yield;
  background('[documentLinks] launch pass', remarkRestoredDocuments);
  yield;
  background('[categorize] launch passes', sortLedgers);
  yield;
  background('[docHost] flush', flushDocHost);
  yield;
  background('[vat] launch passes', runVatPassesAtLaunch);
}

/** Duplicates are folded first, so that none of them is counted in a split or paid for to be read. */
async function settleDocuments(): Promise<void> {
  await foldAtLaunch();
  await attempt('[categories] split at start', async () => {
    const count = await recomputeAllAllocations();
    if (count > 0) log.info(`[categories] ${count} payment(s) split by their invoice lines`);
  });
  startAutoReader();
}

/** Counterparties are resolved only when every bank's rows have their categories. */
async function sortLedgers(): Promise<void> {
  await categorizeAtLaunch();
  for (const { id } of listManagedClients()) await attempt('[counterparties] pass', () => runPass(id));
}
