/** The line that says that a company is still arriving on this Mac. */
import '#pages/navigation/workspace.css';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import type { Dispose } from '#pages/navigation/modules';
import { isKeyOf } from '#shared/values';
import { arrivingNow } from './first-launch';

interface VaultReport {
  managedClientId: number;
  phase: string;
  filesDone?: number | null;
}

const RELOAD_EVERY_FILES = 25;
const SENTENCES = {
  empty: 'Nothing on the network service for this company yet — its history arrives once its bank is connected.',
  waiting: 'The network service is busy — this company arrives by itself in a moment.',
  failed: 'This company couldn’t be brought from the network service just now — it tries again by itself.',
};

/**
 * Null means that there is nothing to say, and the strip then hides. The ledger phase speaks only
 * while the company is arriving; phases without an entry in `SENTENCES`, such as "documents" and
 * "done", give null.
 */
export function vaultSentence(report: VaultReport | null, arriving: boolean): string | null {
  const phase = report?.phase;
  if (phase === 'ledger' && arriving) return 'Bringing this company to this Mac — its lines fill in as they arrive.';
  return isKeyOf(phase, SENTENCES) ? SENTENCES[phase] : null;
}

/** Whether enough has come since the report before for a screen to read again. */
export function hasArrived(before: VaultReport | null, report: VaultReport): boolean {
  // A repeated "done" does not count again, but a "done" with no report before it does.
  if (report.phase === 'done') return before?.phase !== 'done';
  if (report.phase !== 'documents') return false;
  // The first step out of the ledger phase counts whatever the number of files. A missing count is
  // read as 0.
  return before?.phase === 'ledger' || (report.filesDone ?? 0) - (before?.filesDone ?? 0) >= RELOAD_EVERY_FILES;
}

/**
 * The caller places `el` in the page and has to call `dispose`, which ends the subscription.
 */
export function vaultStrip(mcId: number, onArrived: () => void): { el: HTMLElement; dispose: Dispose } {
  const strip = el('div', { class: 'tc-vault-strip', role: 'status', 'aria-live': 'polite', hidden: '' });
  let painted: VaultReport | null = null;
  let isDisposed = false;

  function paint(report: VaultReport): void {
    const sentence = vaultSentence(report, arrivingNow(mcId));
    painted = report;
    strip.hidden = !sentence;
    strip.dataset.phase = report.phase;
    fill(strip, el('span', { class: 'k-dot' }), sentence);
  }

  bridge.vaultFocus(mcId).catch(() => null);
  const stop = bridge.onVaultProgress((report) => {
    if (report.managedClientId !== mcId) return;
    // Must be decided before `paint`, which replaces `painted` with this very report; compared
    // with itself, no report would count as arrived.
    const shouldReload = hasArrived(painted, report);
    paint(report);
    if (shouldReload) onArrived();
  });
  // This answer may come after a live report, so it is painted only while nothing else has been.
  // It never calls `onArrived`, but the next live report is compared with it.
  bridge.vaultProgress(mcId).then(
    (report) => report && !painted && !isDisposed && paint(report),
    () => null,
  );
  return {
    el: strip,
    dispose() {
      isDisposed = true;
      stop();
    },
  };
}
