/**
 * The order in which the core comes up, and how it stops. The database exists before anything reads it, the operations
 * before a page can call them, and the background jobs start only after the window.
 */

import { writeSync } from 'node:fs';
import { registerIpc } from '#bridge/register';
import { installFederationWatch } from '#core/ai/credentials/tokens';
import { startAutoReader } from '#core/ai-jobs/background-reader';
import { flushDocHost } from '#core/archive/hosting';
import { importUploadRecords, pollAllOnLaunch } from '#core/archive/owner-view/uploads';
import { startArchiveFlush } from '#core/archive/statements/flush';
import { reclaimLeasesAtLaunch } from '#core/bank/lease';
import { releaseLocalLocksOnQuit } from '#core/bank/lease/local-lock';
import { loadOwnershipRechecks } from '#core/bank/ownership/check';
import { installRelayWatch } from '#core/bank/relay';
import { abandonBackground, attempt, background, backgroundAfter, defer } from '#core/base/background';
import { installFetchGuard } from '#core/base/guarded-fetch';
import { host } from '#core/base/host';
import { endRun, onStop } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { setSignals } from '#core/base/signals';
import { holdTurns } from '#core/base/steps';
import { installBudgetClient } from '#core/budget/network/client';
import { startCashBook } from '#core/cash/book/background';
import { installCompanyCard } from '#core/company/card/timers';
import { startNotifications } from '#core/company/notifications/schedule';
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
import { importCrewRecords } from '#core/payroll/crew/adopt';
import { installLocalRecords } from '#core/sharing/records/local';
import { installSessionWatch, startIdentity } from '#core/sign-in/session';
import { closeDb, db } from '#core/store/db';
import { list as listManagedClients } from '#core/store/managed-clients';
import { startAnnotationSync } from '#core/sync/annotation-sync';
import { registerImporters } from '#core/sync/consumers/imports';
import { startSyncLog } from '#core/sync/engine';
import { startNetworkSync } from '#core/sync/pass';
import { initUpdater } from '#core/updater';
import { runVatPassesAtLaunch } from '#core/vat/passes';
import { after, cancelAllTimers } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { appBundleId, appDisplayName, isThistlecomb } from '#shared/edition';
import { errorText } from '#shared/errors';
import { installCrashLog } from './crash-log';
import { claimDataFolder } from './data-folder';
import { keepHeapSmall } from './heap';
import { installLinkPolicy } from './link-policy';
import { createWindow } from './main-window';
import { buildAppMenu } from './menu';
import { reactions } from './reactions';
import { runSelfCheck, selfCheckLine, selfCheckRequested } from './self-check';

/** Counted from when the window has its page, since a cold browser alone can take seconds to start. */
const WINDOW_HEAD_START_MS = 2.5 * SECOND_MS;

export interface StartOptions {
  /** Whether the menu is built and the main window opens. */
  window: boolean;
  /** Whether the loops, timers and launch-time passes start. Operations are served either way. */
  jobs: boolean;
}

/** Runs the app in this process. The host has been set and is not ready yet. */
export async function launch(): Promise<void> {
  if (selfCheckRequested()) exitWithSelfCheck();
  const { app } = host();
  if (isThistlecomb()) app.setName(appDisplayName());
  // A terminal that went away must not end the process at its next log line.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  installCrashLog();
  keepHeapSmall();
  if (process.env.QUENDRILL_USER_DATA) app.setUserDataPath(process.env.QUENDRILL_USER_DATA);
  process.once('exit', stopCore);
  // The window's files and its first answers all pass through this event loop.
  const releaseTurns = holdTurns();
  try {
    await app.whenReady();
    if (!claimDataFolder()) return refuseSecondCopy();
    await startCore({ window: true, jobs: true });
    const windows = host().windows.all();
    await Promise.all(windows.map(({ loaded }) => loaded));
  } catch (error) {
    if (host().windows.all().length > 0) throw error;
    await giveUpStarting(error);
  } finally {
    after(WINDOW_HEAD_START_MS, releaseTurns);
  }
}

/** A step that throws ends the start there. What was started, deferred or scheduled before it stays. */
export async function startCore({ window, jobs }: StartOptions): Promise<void> {
  listenForQuit();
  await host().app.whenReady();
  installServices();
  if (window) {
    buildAppMenu();
    createWindow();
  }
  if (jobs) startJobs();
  if (window) onStop(host().on('activate', reopenWindow));
}

/** Ends the timers, forgets the run's state and closes the database. The core can then be started again. */
export function stopCore(): void {
  cancelAllTimers();
  abandonBackground();
  endRun((error) => log.warn('[app] a step of stopping failed', error));
  closeDb();
}

function refuseSecondCopy(): void {
  const { app } = host();
  console.error(`${appDisplayName()} is running already, on the data in ${app.path('userData')}.`);
  app.exit(1);
}

/** The terminal is told first, since a dialog may need the very folder that cannot be used. */
async function giveUpStarting(error: unknown): Promise<void> {
  const { app, dialogs } = host();
  const message = `${appDisplayName()} cannot start, because it cannot use its data in ${app.path('userData')}.`;
  const detail = errorText(error, 200);
  console.error(`${message} (${detail})`);
  stopCore();
  try {
    await dialogs.message({ message, detail, buttons: ['Quit'] });
  } finally {
    app.exit(1);
  }
}

function exitWithSelfCheck(): never {
  const check = runSelfCheck();
  try {
    writeSync(process.stdout.fd, `${selfCheckLine(check)}\n`);
  } catch {
    // With nobody reading, the status still tells.
  }
  process.exit(check.ok ? 0 : 1);
}

/** The bank locks go first: the updater's listener, added later, may hold the quit back. */
function listenForQuit(): void {
  onStop(host().on('will-quit', () => background('[bankLease] dropping the local locks', releaseLocalLocksOnQuit)));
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
  db();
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
  for (const client of listManagedClients()) host().partition(client.bank_partition);
  registerIpc();
}

/** What runs by itself. `defer`, `background` and `attempt` log a failure and let the other steps go on. */
function startJobs(): void {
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
  defer('[netsync] start', startNetworkSync);
  defer('[qzids] start', startQzids);
  kickInternalTransfers();
  defer('[bankReceipts] launch pass', putBankCopiesSecond);
  backgroundAfter(15 * SECOND_MS, '[documents] launch passes', settleDocuments);
  defer('[documentLinks] launch pass', remarkRestoredDocuments);
  backgroundAfter(8 * SECOND_MS, '[bankLease] reclaim', reclaimLeasesAtLaunch);
  startArchiveFlush();
  background('[categorize] launch passes', sortLedgers);
  defer('[import] pending downloads', kickPendingDownloads);
  background('[docHost] flush', flushDocHost);
  defer('[vat] launch passes', runVatPassesAtLaunch);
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
