/** Checks a few hosted documents at a time, and has the files that are missing or changed uploaded again. */
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { verifyHostedDocuments } from '#core/documents/hosted-check';
import { updateGateOn } from '#core/network/registry';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';

const ARCHIVE_FIRST_MS = 3 * MINUTE_MS;
const ARCHIVE_EVERY_MS = 10 * MINUTE_MS;
const ARCHIVE_MAX = 40;

/**
 * Until startArchiveCheck hands over the real probe, the default counts as online.
 */
const state = perRun(() => ({ online: (): boolean => true, scheduled: false, running: false }));

async function runArchiveCheck(): Promise<void> {
  const check = state();
  // A run that finds another still going, no connection or the update gate on is skipped, not
  // queued; the next interval tries again.
  if (check.running || !check.online() || updateGateOn()) return;
  check.running = true;
  try {
    const { checked, requeued, lost } = await verifyHostedDocuments({ max: ARCHIVE_MAX });
    if (requeued + lost > 0) log.info(`[docIntegrity] ${checked} checked · ${requeued} re-uploaded · ${lost} lost`);
  } catch (error) {
    log.warn(`[docIntegrity] the archive check did not run: ${errorText(error, 160)}`);
  } finally {
    // Must be reset after a failure too, or each later run would return at once.
    check.running = false;
  }
}

export function startArchiveCheck(online: () => boolean): void {
  const check = state();
  // Set before the scheduled test, so a repeated call replaces the probe without starting a second
  // timer.
  check.online = online;
  if (check.scheduled) return;
  check.scheduled = true;
  // The first check comes after 3 minutes, then one every 10, with at most 40 documents asked for
  // in each.
  backgroundAfter(ARCHIVE_FIRST_MS, '[docIntegrity] schedule', () => {
    background('[docIntegrity] check', runArchiveCheck);
    backgroundEvery(ARCHIVE_EVERY_MS, '[docIntegrity] check', runArchiveCheck);
  });
}
