/** Receives the documents that people send from the view-only edition, and keeps track of what became of them. */
import { isConfigured } from '#core/ai/credentials';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { reparseRow } from '#core/documents/ingest';
import { personModeFor } from '#core/identity/access';
import { withCompany } from '#core/identity/company-context';
import { getLanternwickPassphrase } from '#core/network/passphrases';
import { primaryOf } from '#core/store/companies';
import { transferResolver } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { scheduleDocHostFlush } from '../../hosting';
import type { Taken } from './filing';
import { ingestFromVault, ingestUploadRecords, type UploadRecord } from './from-records';
import { ingestFromOutbox } from './from-store';
import {
  echoMaintenance,
  type LanternwickUpload,
  markSuggested,
  newestUploads,
  pendingUploads,
  unreadUploads,
} from './rows';

const MAX_AI_PARSE_PER_POLL = 10;
const MAX_LISTED = 200;
const NOTHING = { ingested: 0, parsed: 0, skipped: 0, pending: 0 };

export interface UploadPollResult extends Taken {
  ok: boolean;
  /** Read by the AI. */
  parsed: number;
  /** Neither accepted nor rejected yet. */
  pending: number;
  error?: string;
  /** The records were not looked at, because the company's uploads are being read already. */
  busy?: true;
}

const running = perRun(() => new Set<number>());

/** An upload that is not read now, for whatever reason, is offered again by the next poll. */
async function parseReceived(companyId: number): Promise<number> {
  if (!isConfigured()) return 0;
  let parsed = 0;
  for (const { uploadId, invoiceId } of unreadUploads(companyId, MAX_AI_PARSE_PER_POLL)) {
    if (!(await reparseRow(invoiceId, { origin: 'auto' }).catch(() => false))) continue;
    markSuggested(companyId, uploadId, invoiceId);
    parsed += 1;
  }
  return parsed;
}

async function receive(companyId: number, take: (companyId: number) => Promise<Taken>): Promise<UploadPollResult> {
  const busy = running();
  busy.add(companyId);
  try {
    const taken = await take(companyId);
    const parsed = await withCompany(companyId, () => parseReceived(companyId));
    echoMaintenance(companyId);
    if (taken.ingested > 0) scheduleComplianceRecompute(companyId);
    if (parsed > 0) scheduleConsolidate(companyId);
    return { ok: true, ...taken, parsed, pending: pendingUploads(companyId) };
  } catch (error) {
    return { ok: false, ...NOTHING, error: errorText(error, 200) };
  } finally {
    busy.delete(companyId);
  }
}

export async function pollLanternwickUploads(mcId: number): Promise<UploadPollResult> {
  const companyId = primaryOf(mcId);
  if (running().has(companyId)) return { ok: true, ...NOTHING };
  return receive(companyId, personModeFor(companyId) ? ingestFromVault : ingestFromOutbox);
}

/** Files the upload records that the sync log brought. */
export async function importUploadRecords(mcId: number, sent: readonly UploadRecord[]): Promise<UploadPollResult> {
  const companyId = primaryOf(mcId);
  if (running().has(companyId)) return { ok: true, ...NOTHING, busy: true };
  const result = await receive(companyId, () => ingestUploadRecords(companyId, sent));
  if (result.ingested > 0) scheduleDocHostFlush();
  return result;
}

export function pollAllOnLaunch(): void {
  const withPassphrase = managed.list().filter(({ id, tolvik_uid }) => tolvik_uid && getLanternwickPassphrase(id));
  for (const companyId of unique(withPassphrase.map(({ id }) => primaryOf(id)))) {
    background('[uploads] poll at launch', () => pollLanternwickUploads(companyId));
  }
}

/** One bank's uploads, newest first and with that bank's own transfer ids. Those without a transfer are the primary's. */
export function listLanternwickUploads(mcId: number): LanternwickUpload[] {
  const companyId = primaryOf(mcId);
  const resolve = transferResolver(companyId);
  return newestUploads(companyId, MAX_LISTED).flatMap((upload) => {
    const local = upload.transferId ? resolve(upload.transferId) : { mcId: companyId, transferId: null };
    return local.mcId === mcId ? { ...upload, transferId: local.transferId } : [];
  });
}
