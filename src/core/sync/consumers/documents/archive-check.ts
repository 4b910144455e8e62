/** Checks a few hosted documents at a time, and has the files that are missing or changed uploaded again. */
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { verifyHostedDocuments } from '#core/documents/hosted-check';
import { updateGateOn } from '#core/network/registry';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { kickBlobs } from '../../push';

const ARCHIVE_FIRST_MS = 3 * MINUTE_MS;
const ARCHIVE_EVERY_MS = 10 * MINUTE_MS;
const ARCHIVE_MAX = 40;

const state = perRun(() => ({ online: (): boolean => true, scheduled: false, running: false }));

async function runArchiveCheck(): Promise<void> {
  const check = state();
  if (check.running || !check.online() || updateGateOn()) return;
  check.running = true;
  try {
    const { checked, requeued, lost } = await verifyHostedDocuments({ max: ARCHIVE_MAX });
    if (requeued + lost > 0) log.info(`[docIntegrity] ${checked} checked · ${requeued} re-uploaded · ${lost} lost`);
  } catch (error) {
    log.warn(`[docIntegrity] the archive check did not run: ${errorText(error, 160)}`);
  } finally {
    check.running = false;
  }
}

export function startArchiveCheck(online: () => boolean): void {
  const check = state();
  check.online = online;
  if (check.scheduled) return;
  check.scheduled = true;
  backgroundAfter(ARCHIVE_FIRST_MS, '[docIntegrity] schedule', () => {
    background('[docIntegrity] check', runArchiveCheck);
    backgroundEvery(ARCHIVE_EVERY_MS, '[docIntegrity] check', runArchiveCheck);
  });
}

/** Puts the documents' files back into the upload queue, and answers how many upload records that changed. */
export function archiveRequeued(invoiceIds: readonly number[]): number {
  const ids = invoiceIds.filter(Number.isInteger);
  if (ids.length === 0) return 0;
  const { changes } = sql(
    `UPDATE sync_blobs SET uploaded_at = NULL, next_at = NULL, attempts = 0, last_error = 're-upload: the archive check'
     WHERE (company_uid, sha256) IN (
       SELECT lower(trim(bank.tolvik_uid)), ${docKeySql()}
       FROM parsed_invoices p JOIN managed_clients bank ON bank.id = p.managed_client_id
       WHERE p.id IN (SELECT value FROM json_each(?)))`,
  ).run(JSON.stringify(ids));
  kickBlobs();
  return changes;
}
