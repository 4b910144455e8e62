/** What the person can do from the Sync centre to mend a company's state. */
import type { SyncAccount } from '#core/sync/overview/record';
import { openThereFirst } from '#pages/bank/connect/take-over';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { raisePageEvent } from '#pages/kit/page-events';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { INFO_EMAIL, SERVICE_NAME } from '#shared/addresses';
import { after, now } from '#shared/clock';
import { mailtoLink } from '#shared/mailto';
import type { ManagedClient } from '#shared/managed-client';
import { lastSyncOverview, loadSyncOverview } from '../feed';
import { shareOutcome } from '../status-words';
import { addRequest, refreshOutcome } from './words';

/** Lets the Bank tab show the bank before it is asked to sign in. */
const BANK_SHOWN_MS = 60;

/**
 * The shell is asked first. Only when `openInShell` reports that it did not take the request does
 * the page event carry it, so a layout without a shell still reaches the bank.
 */
export function openBank(managedClientId: number): void {
  if (!openInShell('bank', managedClientId)) raisePageEvent('quendrill:open-bank', { managedClientId });
}

/** Opens the bank, and there refreshes it when its session is `live` or else starts its sign-in. */
export function signInToBank(managedClientId: number, live: boolean): void {
  openBank(managedClientId);
  // The event passes `live` on as `refresh`, so one event serves both cases: true asks for a
  // refresh, false for a sign-in.
  after(BANK_SHOWN_MS, () => raisePageEvent('quendrill:bank-sign-in', { managedClientId, refresh: live }));
}

export async function askTolvikToAdd(label: string, client: ManagedClient | undefined): Promise<void> {
  const { subject, body } = addRequest(label, client);
  try {
    await bridge.openExternal(mailtoLink(INFO_EMAIL, subject, body));
    toast('Your mail to Tolvik is ready — send it and Tolvik adds the company');
  } catch {
    // The way out when the mail link could not be opened: subject and body are copied with an
    // empty line between them. The second handler covers a refused clipboard, so the person still
    // learns the address to write to.
    await navigator.clipboard.writeText(`${subject}\n\n${body}`).then(
      () => toast(`Write to ${INFO_EMAIL} — the request is copied, paste it into the mail`),
      () => toast(`Write to ${INFO_EMAIL} and ask them to add the company on ${SERVICE_NAME}`),
    );
  }
}

/**
 * Nothing changes until the person confirms. The message waits for `openThereFirst`, so the sheet
 * opens only once that answer is there to be added to its text.
 */
export async function takeOverBank({ managedClientId, lease }: SyncAccount, company: string): Promise<void> {
  // `||` rather than `??`, so that an empty device label also gets the general words.
  const device = lease.heldBy?.deviceLabel || 'The other computer';
  const isSure = await confirmSheet({
    title: 'Take over the bank connection?',
    message: `${device} disconnects from ${company}’s bank first, then you can connect here.${await openThereFirst(managedClientId)} Payments queued there stay there.`,
    confirmLabel: 'Take over',
  });
  if (!isSure) return;
  const answer = await bridge.bankLeaseTakeover(managedClientId);
  if (answer.ok) {
    toast(`The bank connection is now on this Mac — open ${company}’s Banking and choose Sign in… on the bank`);
  } else {
    toastError(answer.message, 'Could not take over');
  }
  // Read again after a refusal as well as after a success, so the sheet shows the lease as it
  // stands now.
  await loadSyncOverview();
}

/**
 * Reports its own failure in a toast and does not pass it on. `SyncCentre.refreshBanks` counts on
 * that to release its button afterwards.
 */
export async function runBankRefresh(): Promise<void> {
  try {
    const run = await bridge.syncAllNow({ banks: true });
    toast(refreshOutcome(run));
    // Raised for each company in the results, including one whose bank did not answer.
    for (const { managedClientId } of run.results) raisePageEvent('quendrill:ledger-changed', { managedClientId });
  } catch (error) {
    toastError(error, 'Could not refresh just now');
  }
  void loadSyncOverview();
}

/**
 * Asks the companies one after another, and one that throws does not stop the rest. Without an
 * overview, or with no company connected to the network, the list is empty and the outcome is told
 * for 0 asked.
 */
export async function shareNow(): Promise<void> {
  const accounts = lastSyncOverview()?.accounts.filter(({ network }) => network.configured) ?? [];
  const errors: string[] = [];
  let failed = 0;
  for (const { managedClientId } of accounts) {
    try {
      const { push, lastError, needsPassphrase } = await bridge.networkSyncNow(managedClientId);
      // The first error that is not empty wins: the push, then the company's last error, then the
      // missing passphrase. A company without trouble adds an empty string, so `errors` holds one
      // entry per company asked, while `failed` counts only the calls that threw.
      errors.push(push.lastError || lastError || (needsPassphrase ? 'the sync passphrase is needed' : ''));
    } catch (error) {
      failed += 1;
      errors.push(ipcErrorText(error, ''));
    }
  }
  // The log status is only an extra for the message, so a failed read becomes null and the outcome
  // is still told.
  const log = await bridge.syncLogStatus().catch(() => null);
  toast(shareOutcome({ asked: accounts.length, failed, errors, log }, now()));
  void loadSyncOverview();
}
