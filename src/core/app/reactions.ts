/** What follows from each signal. */

import { forgetResults } from '#core/ai/results';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { schedulePublishDebounced } from '#core/archive/owner-view/publish';
import { afterGoodAccountsRead } from '#core/bank/ownership/check';
import { attempt, background, defer } from '#core/base/background';
import type { DeletedClient, Signals } from '#core/base/signals';
import { gapFillSoon } from '#core/company/card/edits/gap-fill';
import { flushInBackground } from '#core/company/card/edits/sending';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { takeWaitingLinks } from '#core/documents/links';
import { bookMoneyReceived } from '#core/invoicing/money-received';
import { scheduleLinked } from '#core/ledger/allocations';
import { categorizeStored } from '#core/ledger/categorize';
import { kick as kickCounterparties } from '#core/ledger/counterparties/resolve';
import { kickInternalTransfers } from '#core/ledger/internal-transfers';
import { afterBankRead } from '#core/ledger/repairs/reread';
import { matchMarkedBills } from '#core/payments/bills/filing/marked';
import { followWaiting } from '#core/payments/follow';
import { takeHoldersWord } from '#core/payments/from-log';
import { settleFromLedger } from '#core/payments/settle';
import { followPayments } from '#core/payroll/matched';
import { takeWaitingNotes } from '#core/reconcile/notes';
import { shortUid } from '#core/sharing/context';
import { forgetLost } from '#core/sharing/lost-changes';
import { forgetSettled } from '#core/sharing/outbox/rows';
import { primaryOf } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import { kick as kickAnnotations } from '#core/sync/annotation-sync';
import { judgeSoon } from '#core/sync/appliers/documents/readings';
import { SINGLETON_KINDS } from '#core/sync/appliers/records';
import { takePassedOver } from '#core/sync/apply/passed-over';
import { fileReceiptsAgain } from '#core/sync/consumers/receipts';
import { syncWanted } from '#core/sync/engine';
import { dropCompanyLog } from '#core/sync/launch/absent';
import { repairDuplicateBanks } from '#core/sync/merge-banks';
import { forgetMerges } from '#core/sync/merge-banks/merge';
import { markKeyringDirty } from '#core/sync/older-road/keyring';
import { readTablesNow, sendTablesNow, tablesAwaited } from '#core/sync/pass/companions/areas';
import { forget, markDirty } from '#core/sync/pass/dirty';
import { setMinimumVersionGate } from '#core/sync/pass/status';
import { pullInBackground } from '#core/sync/pull';
import { honourRewind } from '#core/sync/pull/rewind';
import { kickBlobs } from '#core/sync/push';
import { placeWhatWaitsFor } from '#core/sync/vault/pull';
import { forgetBankInVault, forgetCompanyVault } from '#core/sync/vault/scope';
import { keepSaidOf } from '#core/sync/vault/without-document';
import { runVatPass, vatPassAfterSync } from '#core/vat/passes';
import { PARTICULARS_KIND } from '#core/vessel/particulars';
import { refreshSoon } from '#core/vessel/track/refresh';
import { companyUidOf } from '#shared/managed-client';

/**
 * The core installs this table with setSignals before it opens the database. An entry that names a
 * function passes the signal's arguments straight on; the inline ones add a condition or an order
 * of steps.
 */
export const reactions: Signals = {
  dataChanged: markDirty,
  keyringChanged: markKeyringDirty,
  clientLeft: forget,
  clientDeleted: forgetSyncState,
  rewindAsked: honourRewind,
  versionChecked: setMinimumVersionGate,
  rowAwaited: tablesAwaited,
  rowsWanted: readTablesNow,
  rowsTyped: sendTablesNow,
  accountsRead: afterGoodAccountsRead,
  transactionsWritten: scheduleLinked,
  historySynced: afterHistorySync,
  bankConnected(mcId) {
    // The repair works on a whole company, so the bank's id is first turned into the company's
    // uid. Without one there is nothing to compare, and the signal ends here.
    const uid = companyUidOf(get(mcId));
    // One that was disconnected and then added anew would count the company's money twice.
    if (uid) repairDuplicateBanks(uid);
  },
  // takePassedOver begins only after takeHoldersWord has returned; if that throws, the promise
  // rejects and the second step is not reached.
  async leaseGivenUp(mcId) {
    takeHoldersWord(mcId);
    await takePassedOver(mcId);
  },
  // The order counts: receipts are filed again only once the waiting links and the passed-over
  // records have been taken. A rejection in either of those skips the steps after it.
  async bankPlaced(mcId) {
    takeWaitingNotes(mcId);
    await takeWaitingLinks(mcId);
    await takePassedOver(mcId);
    fileReceiptsAgain(mcId);
  },
  linksSettled: learnFromLinks,
  // The two conditions are independent, so a kind may set off both, one or neither.
  recordApplied(mcId, kind) {
    if (kind === PARTICULARS_KIND) refreshSoon(mcId);
    if (SINGLETON_KINDS.has(kind)) judgeSoon(mcId);
  },
  documentDeleted: keepSaidOf,
  // At once: whoever no longer sees what they had said would say it anew.
  documentReturned: (uid) => background('[vault] what waited for a document', () => placeWhatWaitsFor(uid)),
  documentsFolded: runVatPass,
  profileChanged: gapFillSoon,
  cardEditsWaiting: flushInBackground,
  filesWaiting: kickBlobs,
  annotationQueued: kickAnnotations,
  // The shortened uid serves only as the reason given for the pull; it does not tell the pull
  // which company to read.
  historyArrived: (uid) => pullInBackground(`history in (${shortUid(uid)})`),
  syncWanted,
};

/**
 * Three cases. For the last bank, the log and all that is kept by company go. For a primary with
 * other banks left, the log goes and the vault forgets that bank, told that it was primary. For
 * any other bank, only the vault's part for it goes.
 */
function forgetSyncState({ companyUid, connectionUid, wasPrimary, wasLast }: DeletedClient): void {
  // The company's records lay with its primary, and are read again for the bank that takes its place.
  if (wasLast || wasPrimary) dropCompanyLog(companyUid);
  // These stores are keyed by company, so they must stay for as long as one of its banks remains.
  if (wasLast) {
    forgetCompanyVault(companyUid);
    forgetSettled(companyUid);
    forgetResults(companyUid);
    forgetLost(companyUid);
    forgetMerges(companyUid);
  } else forgetBankInVault(companyUid, connectionUid, wasPrimary);
}

/** The work that follows a history sync of any kind of bank. None of it delays the caller. */
function afterHistorySync(mcId: number): void {
  // Called directly, so it comes before everything queued below, and an error thrown here would
  // end the function at this point.
  afterBankRead(mcId);
  background('[payments] settling from the ledger', () => settleFromLedger(mcId));
  background('[payments] asking about those that wait at the bank', () => followWaiting(mcId));
  // Deferred steps start after the immediate ones and in the order given, so the two payment steps
  // above go first and the VAT pass below comes after this one.
  defer('[bank] follow-up of the sync', async () => {
    // Awaited before the counterparties are kicked, since those are resolved from rows that have
    // their categories. With attempt, a failure is logged and the steps after it still run.
    await attempt('[categorize] pass', () => categorizeStored(mcId));
    kickCounterparties(mcId);
    await attempt('[invoices] money received', async () => bookMoneyReceived(mcId));
    schedulePublishDebounced(mcId);
    scheduleComplianceRecompute(mcId);
  });
  defer('[vat] pass after the sync', async () => {
    // Not wrapped in attempt: if the VAT pass fails, the marked bills are not matched in this
    // round.
    await vatPassAfterSync(mcId);
    // Bills are matched through the company's primary bank, whichever of its banks was synced.
    await matchMarkedBills(primaryOf(mcId));
  });
}

/**
 * Each bank with changed documents gets a VAT pass and a wages pass, and each bank with changed
 * transfers a counterparties pass. Own transfers and the flush come once per signal, even when
 * both lists are empty. With documentBanks [3, 4] and transferBanks [4], that makes 4 + 1 + 1 = 6
 * background tasks and one flush.
 */
function learnFromLinks(documentBanks: number[], transferBanks: number[]): void {
  for (const mcId of documentBanks) {
    background('[documentLinks] VAT pass', () => runVatPass(mcId));
    background('[documentLinks] wages', () => followPayments(mcId));
  }
  for (const mcId of transferBanks) background('[documentLinks] counterparties', () => kickCounterparties(mcId));
  background('[documentLinks] own transfers', () => kickInternalTransfers());
  scheduleDocHostFlush();
}
