/** Asks the bank which files it holds for a transfer, and downloads them. Only portal banks hold any. */

import { scheduleDocHostFlush } from '#core/archive/hosting';
import { recordAccessEvent } from '#core/bank/access-events';
import { bankSaidStop, bankStatusOf } from '#core/bank/errors';
import { getTransferAttachments } from '#core/bank/router';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { SingleFlights } from '#shared/async';
import type { BankDocument } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { txnKey } from '#shared/txn-key';
import { reparseRow } from '../ingest';
import { documentRow } from '../rows';
import { bankAttachmentLink, ensureBankAttachmentCached, SIGNED_OUT } from '../transaction-links';
import { activelyLinkedTo, ingestBankAttachments } from './ingest';
import { countWhere, DUE_OR_INCOMPLETE, holdsAttachments, mustLeaveRequests, newestWhere, writeProbe } from './probes';
import { demoteDuplicateBankPrimaries, relinkByType } from './roles';

// These, too, go by the words of the bank and of the request budget.
const NO_SESSION = /no token|session/i;
const TOLD_TO_STOP = /BUDGET_|HTTP (423|429|5\d\d)|slow down|its limit|Tolvik waits/;
const BROKEN_FILE = /^HTTP 5\d\d/;
const UNREACHABLE = /timed out|network error/i;

/** Why the bank could not be asked to the end. `error` without `stopped` is a passing failure. */
export interface Interruption {
  sessionDead: boolean;
  stopped?: boolean;
  error?: string;
}

interface Downloads extends Interruption {
  downloaded: number;
  failed: number;
}

export interface TransferFetch extends Interruption {
  attachments: number;
  downloaded: number;
  linked: number;
  parsed: number;
  names: string[];
}

export interface FullDownload {
  probed: number;
  withAttachments: number;
  found: number;
  downloaded: number;
  failed: number;
  sessionDead: boolean;
  /** Transactions that the bank has still to be asked about. */
  remaining: number;
}

const transferFetchInFlight = perRun(() => new SingleFlights<string, TransferFetch>());

/** Null for a failure that only means that this transfer has nothing to list. */
function interruptionBy(error: unknown): Partial<Interruption> | null {
  const message = errorText(error);
  if (SIGNED_OUT.test(message) || bankStatusOf(error) === 401) return { sessionDead: true };
  if (bankSaidStop(error)) return { stopped: true, error: message.slice(0, 160) };
  if (NO_SESSION.test(message)) return { sessionDead: true };
  return UNREACHABLE.test(message) ? { error: message.slice(0, 120) } : null;
}

/** Downloads the listed attachments that are not held yet, until the bank ends the session or asks for a pause. */
async function downloadNew(mcId: number, transferId: string, listed: BankDocument[]): Promise<Downloads> {
  const tally: Downloads = { downloaded: 0, failed: 0, sessionDead: false };
  for (const { id, name } of listed) {
    if (bankAttachmentLink(mcId, transferId, id)) continue;
    const cached = await ensureBankAttachmentCached(mcId, transferId, id, name);
    tally[cached.ok ? 'downloaded' : 'failed']++;
    if (cached.ok) continue;
    if (SIGNED_OUT.test(cached.error)) return { ...tally, sessionDead: true };
    if (!TOLD_TO_STOP.test(cached.error)) continue;
    if (BROKEN_FILE.test(cached.error)) writeProbe(mcId, transferId, listed.length);
    return { ...tally, stopped: true };
  }
  writeProbe(mcId, transferId, listed.length);
  return tally;
}

/**
 * Lists a transfer's attachments and downloads the new ones. A transfer that was cut short stays due, unless the bank
 * fails on it with a server error: it may always do so, and would then end every later sweep.
 */
async function askAbout(mcId: number, transferId: string): Promise<Downloads & { listed: BankDocument[] }> {
  let listed: BankDocument[] = [];
  try {
    listed = await getTransferAttachments(mcId, transferId);
  } catch (error) {
    const interruption = interruptionBy(error);
    if (bankStatusOf(error) === 500) writeProbe(mcId, transferId, 0);
    if (interruption) return { listed, downloaded: 0, failed: 0, sessionDead: false, ...interruption };
  }
  return { listed, ...(await downloadNew(mcId, transferId, listed)) };
}

/** Makes documents of the transfer's downloaded files, and has the unread ones read. */
async function fileAndRead(mcId: number, transferId: string): Promise<{ linked: number; parsed: number }> {
  const linkedBefore = activelyLinkedTo(mcId, transferId);
  await attempt('[bankReceipts] ingest', () => ingestBankAttachments(mcId, transferId));
  const documents = activelyLinkedTo(mcId, transferId)
    .flatMap((id) => documentRow(id) ?? [])
    .filter((document) => document.source === 'bank_attachment');
  demoteDuplicateBankPrimaries(mcId, transferId);

  let parsed = 0;
  for (const { id } of documents.filter((document) => !document.vision_parsed_at)) {
    await attempt('[bankReceipts] reading', async () => {
      if (!(await reparseRow(id, { origin: 'user' }))) return;
      parsed++;
      relinkByType(mcId, transferId, id);
    });
  }
  demoteDuplicateBankPrimaries(mcId, transferId);
  scheduleDocHostFlush();
  return { linked: documents.filter(({ id }) => !linkedBefore.includes(id)).length, parsed };
}

async function fetchTransfer(mcId: number, transferId: string): Promise<TransferFetch> {
  const { listed, failed: _failed, ...downloads } = await askAbout(mcId, transferId);
  const filed = listed.length > 0 ? await fileAndRead(mcId, transferId) : { linked: 0, parsed: 0 };
  return { attachments: listed.length, names: listed.map(({ name }) => name), ...downloads, ...filed };
}

/** Calls for one transfer share a run. */
export function fetchTransferDocuments(mcId: number, transferId: string): Promise<TransferFetch> {
  return transferFetchInFlight().run(txnKey(mcId, transferId), () => fetchTransfer(mcId, transferId));
}

/** Asks about the transactions that are due, newest first, and downloads what is new. It makes no documents. */
export async function downloadAllBankAttachments(
  mcId: number,
  onProgress?: (probed: number, total: number, downloaded: number) => void,
): Promise<FullDownload> {
  const total = holdsAttachments(mcId) ? countWhere(DUE_OR_INCOMPLETE, mcId) : 0;
  const run = { probed: 0, withAttachments: 0, found: 0, downloaded: 0, failed: 0, sessionDead: false };
  for (const transferId of newestWhere(DUE_OR_INCOMPLETE, mcId, total)) {
    if (mustLeaveRequests(mcId)) break;
    const { listed, downloaded, failed, sessionDead, stopped } = await askAbout(mcId, transferId);
    if (listed.length > 0) run.withAttachments++;
    run.found += listed.length;
    run.downloaded += downloaded;
    run.failed += failed;
    run.sessionDead = sessionDead;
    if (sessionDead || stopped) break;
    run.probed++;
    onProgress?.(run.probed, total, run.downloaded);
  }
  const { withAttachments: _withAttachments, ...detail } = run;
  background('[bankReceipts] access event', () => recordAccessEvent(mcId, 'bank.documents', detail));
  return { ...run, remaining: total - run.probed };
}
