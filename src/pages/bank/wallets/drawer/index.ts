/** The Account drawer's title and its lines on the company's documents. */

import { bridge } from '#pages/kit/bridge';
import { setButtonLabel } from '#pages/kit/button';
import { toast, toastError } from '#pages/kit/toast';
import { refreshComplianceMap } from '#pages/ledger/documentation';
import { SERVICE_NAME } from '#shared/addresses';
import { controls, showAccountDrawer, showText } from '../../frame/markup';
import { panelHolderName } from '../../holder-name';
import { bankRights } from '../../rights';
import { bankNameOf, bankState, capsByBank, isSignedIn, showsAllBanks, watchCompany } from '../../state';
import {
  archiveWords,
  drawerWords,
  fetchWords,
  type SweepCounts,
  sweepNote,
  transferWords,
  verifiedWords,
} from './words';

/**
 * A stop request or a change of bank is looked at only between batches, so this size also bounds
 * how much is still asked after a press.
 */
const BATCH_SIZE = 25;

/**
 * The one running fetch, whatever its bank, or null. While it is set, `refreshFetchDocsButton`
 * leaves the button alone, because the run writes its own progress there.
 */
let fetching: (SweepCounts & { bank: number; shouldStop: boolean }) | null = null;
/** The company whose documents are being checked, and how far that is. */
let verifying: { company: number; words: string } | null = null;

/**
 * Title and subtitle come from state already at hand, so the drawer opens at once. The two
 * refreshes are not awaited and fill in their lines when the answers arrive.
 */
export function openBankDrawer(): void {
  const { drawerTitle, drawerSub } = controls();
  drawerTitle.textContent = panelHolderName();
  drawerSub.textContent = drawerWords(bankState.lastLoggedIn, bankRights().mayHold);
  showAccountDrawer();
  void refreshFetchDocsButton();
  void refreshArchiveLine();
}

/**
 * An empty string means nothing stands in the way. Only an explicit `attachments === false` counts
 * as unable, so a bank with no entry in `capsByBank` still gets its button.
 */
function fetchHindrance(bank: number): string {
  if (showsAllBanks()) return 'To fetch the documents a bank holds, pick that bank above first.';
  return capsByBank.get(bank)?.attachments === false ? `Tolvik cannot fetch documents from ${bankNameOf(bank)}.` : '';
}

async function refreshFetchDocsButton(): Promise<void> {
  if (fetching) return;
  const { fetchDocs, fetchDocsNote } = controls();
  const bank = bankRights().mayHold ? bankState.currentManagedId : null;
  const hindrance = bank === null ? '' : fetchHindrance(bank);
  // Without a bank, or without the right to hold, the button goes and the note is empty. With a
  // hindrance the note gives the reason.
  if (bank === null || hindrance) {
    fetchDocs.hidden = true;
    return showText(fetchDocsNote, hindrance);
  }
  // A failed count becomes null, which `fetchWords` words differently from zero, and the button
  // still appears.
  const count = await bridge.bankSweepCount(bank).catch(() => null);
  // A run may have started or another bank been picked during the count. Painting now would
  // overwrite the run's progress or show the wrong bank's number.
  if (fetching || bank !== bankState.currentManagedId) return;
  const { label, note } = fetchWords(count, isSignedIn(bank));
  setButtonLabel(fetchDocs, label);
  fetchDocs.hidden = false;
  showText(fetchDocsNote, note);
}

/** Fetches what the bank keeps with its transfers, batch after batch. A second press stops after the running one. */
export async function runFetchDocs(): Promise<void> {
  const { fetchDocs, fetchDocsNote } = controls();
  const bank = bankState.currentManagedId;
  if (bank === null) return;
  if (fetching) {
    fetching.shouldStop = true;
    return setButtonLabel(fetchDocs, 'Stopping after this batch…');
  }
  if (!isSignedIn(bank)) return toast('Connect to the bank first — the documents are fetched from your bank session');

  // One object shared by three parties: `runBatches` adds to its totals, the listener reads them,
  // and a second press sets `shouldStop` on it through `fetching`.
  const run = { bank, asked: 0, withFile: 0, linked: 0, shouldStop: false };
  fetching = run;
  const stopListening = bridge.onBankSweepProgress(({ managedClientId, phase, index, total, linked }) => {
    // Events after a stop are dropped too, so that “Stopping after this batch…” stays on the
    // button.
    if (managedClientId !== bank || phase !== 'asking' || run.shouldStop) return;
    // The progress counts within the batch, so the finished batches are added: with 25 already
    // asked, item 3 of 25 shows as 28/50.
    const place = `${run.asked + index}/${run.asked + total}`;
    setButtonLabel(fetchDocs, `Asking the bank… ${place} · ${run.linked + linked} linked — click to stop`);
  });
  const bankError = await runBatches(run).catch(toastError);
  stopListening();
  // Has to be cleared before the refresh, which returns early while a run is set and would leave
  // the last progress text on the button.
  fetching = null;
  await refreshFetchDocsButton();
  // Written after the refresh, because that sets the same note.
  if (bankError && bank === bankState.currentManagedId) {
    showText(fetchDocsNote, `Stopped — ${bankError}. Click to try again; nothing was skipped.`);
  }
}

/** Ends in one toast: the failure, or else the summary. Answers the bank's error, when it stopped answering. */
async function runBatches(run: NonNullable<typeof fetching>): Promise<string | undefined> {
  const { fetchDocs, fetchDocsNote } = controls();
  let goesOn = true;
  while (goesOn) {
    setButtonLabel(fetchDocs, `Asking the bank… ${run.asked} checked · ${run.linked} linked — click to stop`);
    const { probed, withDocs, linked, remaining, sessionDead, paused, error } = await bridge.bankSweepRun(
      run.bank,
      BATCH_SIZE,
    );
    run.asked += probed;
    run.withFile += withDocs;
    run.linked += linked;
    showText(fetchDocsNote, sweepNote(run, remaining));
    await Promise.all([refreshComplianceMap(run.bank), refreshArchiveLine()]);
    // An ended session and a pause answer undefined. Only a bank error returns its text, which
    // `runFetchDocs` then puts in the note.
    if (sessionDead) return void toast('The bank session ended — reconnect and run it again', { tone: 'error' });
    if (paused) return void toast(`Bank documents: ${run.asked} checked, ${run.linked} linked. ${error}.`);
    if (error) {
      toast(`The bank stopped answering: ${error}`, { tone: 'error' });
      return error;
    }
    // `probed > 0` ends the loop when a batch gets nowhere although some remain; without it the
    // same request could repeat without end.
    goesOn = remaining > 0 && probed > 0 && !run.shouldStop && run.bank === bankState.currentManagedId;
  }
  toast(`Bank documents: ${run.asked} checked, ${run.linked} linked`);
  return undefined;
}

/** Reads a fact of the company on screen: null when that fails, undefined when another is shown by then. */
async function readOfCompany<Fact>(read: (company: number) => Promise<Fact>): Promise<Fact | null | undefined> {
  const { company } = bankState.scope;
  // Taken before the read starts, so that the answer is checked against the company that asked for
  // it.
  const isCurrent = watchCompany();
  const fact = company === null ? null : await read(company).catch(() => null);
  return isCurrent() ? fact : undefined;
}

/**
 * Starts the transfer line's refresh as well, so callers need only this one. An undefined status
 * leaves the line untouched; a null one hides it.
 */
export async function refreshArchiveLine(): Promise<void> {
  void refreshTolvikLine();
  const status = await readOfCompany(bridge.docIntegrityStatus);
  if (status === undefined) return;
  const { archiveLine } = controls();
  // While this company is being verified, its progress words take the place of the status, so
  // reopening the drawer does not wipe them.
  const progress = verifying?.company === bankState.scope.company ? verifying?.words : null;
  archiveLine.hidden = !status?.documents;
  archiveLine.textContent = progress ?? (status && archiveWords(status));
  archiveLine.classList.toggle('err', Boolean(status?.needsAttention));
}

/**
 * Verifies in passes until none remain. One run at a time is allowed across companies, and it
 * keeps the company it began with even when another is shown.
 */
export async function runArchiveVerify(): Promise<void> {
  const { company } = bankState.scope;
  if (verifying || company === null) return;
  // The words are stored even while another company is on screen, so a refresh after switching
  // back can show them.
  const say = (words: string) => {
    verifying = { company, words };
    if (company === bankState.scope.company) controls().archiveLine.textContent = words;
  };
  say(`Checking hashes and links on ${SERVICE_NAME}…`);
  const sums = { checked: 0, requeued: 0, lost: 0 };
  try {
    for (let isFirst = true; ; isFirst = false) {
      const { checked, requeued, lost, remaining } = await bridge.docIntegrityVerify(company, isFirst);
      sums.checked += checked;
      sums.requeued += requeued;
      sums.lost += lost;
      say(`Checked ${sums.checked} · ${sums.requeued} re-uploaded · ${remaining} left`);
      // A pass that checked nothing also ends the loop, or documents that stay remaining would
      // keep it going forever.
      if (checked === 0 || remaining === 0) break;
    }
    toast(verifiedWords(sums), { tone: sums.lost > 0 ? 'error' : 'info' });
  } catch (error) {
    toastError(error, 'Verification failed');
  }
  // Cleared before the refresh, which would otherwise repeat the last progress words instead of
  // the new status.
  verifying = null;
  await refreshArchiveLine();
}

export async function refreshTolvikLine(): Promise<void> {
  const stats = await readOfCompany(bridge.internalTransferStats);
  if (stats === undefined) return;
  const { tolvikLine } = controls();
  // Covers a failed read, no company and a total of zero alike.
  tolvikLine.hidden = !stats?.total;
  tolvikLine.textContent = stats && transferWords(stats);
}
