/** Turns the core's progress reports into activities. */
import { bridge } from '#pages/kit/bridge';
import { SERVICE_NAME } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { isKeyOf } from '#shared/values';
import { ACTIVITY_KEY, endActivity, setActivity } from './index';

const PUBLISH_WATCHDOG_MS = 90 * SECOND_MS;
const SYNC_PULSE_MS = 2 * SECOND_MS;

const VAT_PHASES = {
  parsing: 'Reading documents…',
  errors: 'Double-checking documents…',
  checking: 'Checking the VAT invoices…',
  computing: 'Working out the VAT…',
};

interface PercentReport {
  phase: string;
  message: string;
  pct: number;
}

export function vatPhaseLabel(phase: string): string {
  // A phase not listed above gets the general wording, so a new one from the core still shows
  // something readable.
  return isKeyOf(phase, VAT_PHASES) ? VAT_PHASES[phase] : 'Working on the VAT…';
}

/**
 * An empty message falls back to the label. With no `watchdogMs`, `setActivity` applies its own
 * default.
 */
function followPercent(key: string, { phase, message, pct }: PercentReport, label: string, watchdogMs?: number): void {
  if (phase === 'done' || phase === 'error') endActivity(key);
  else setActivity(key, { label: message || label, current: pct, total: 100 }, watchdogMs);
}

export function initActivityCenter(): void {
  const { vat, reconcile, netsync, dext, publish, sync } = ACTIVITY_KEY;
  bridge.onVatProgress(({ phase, current, total }) => {
    if (phase === 'done') endActivity(vat);
    else setActivity(vat, { label: vatPhaseLabel(phase), current, total });
  });
  // A second way to end the work, beside the phase 'done'. Ending an activity that is not running
  // does no harm, so the two may come in either order.
  bridge.onVatUpdated(() => endActivity(vat));
  bridge.onReconcileStrictProgress((report) => followPercent(reconcile, report, 'Matching documents to payments…'));
  bridge.onReconcileChanged(() => endActivity(reconcile));
  bridge.onReconcileSyncProgress((report) => followPercent(netsync, report, `Sharing with ${SERVICE_NAME}…`));
  bridge.onDextImportProgress(({ running, phase, downloaded, total }) => {
    const label = phase === 'parsing' ? 'Bringing in the Dext file…' : 'Bringing documents from Dext…';
    // Either sign is enough to end it, so a run that stops without reaching 'done' does not
    // linger.
    if (!running || phase === 'done') endActivity(dext);
    else setActivity(dext, { label, current: downloaded, total });
  });
  bridge.onLanternwickPublishProgress((report) => {
    // Silent reports are skipped whatever their phase, so a background run never appears in the
    // status line.
    if (!report.silent) followPercent(publish, report, 'Updating the owner’s view…', PUBLISH_WATCHDOG_MS);
  });
  // These events have no matching end here. Each one renews the two seconds, and the activity
  // disappears once they stop coming.
  bridge.onSyncEvent(() => setActivity(sync, { label: 'Keeping in step…' }, SYNC_PULSE_MS));
}
