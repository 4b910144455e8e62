/** Asks the bank which files it holds for a transfer, and downloads them. Only portal banks hold any. */

import { recordAccessEvent } from '#core/bank/access-events';
import { bankSaidStop } from '#core/bank/errors';
import { getTransferAttachments } from '#core/bank/router';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { sql } from '#core/store/db';
import { SingleFlights } from '#shared/async';
import type { BankDocument } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { txnKey } from '#shared/txn-key';
import { scheduleDocHostFlush } from '../hosting';
import { reparseRow } from '../ingest';
import { documentRow } from '../rows';
import { bankAttachmentLink, ensureBankAttachmentCached } from '../transaction-links';
import { activelyLinkedTo, ingestBankAttachments } from './ingest';
import { demoteDuplicateBankPrimaries, relinkByType } from './roles';

// A failed download comes back as words only, so these go by the words of the bank and of the request budget.
const SIGNED_OUT = /\b401\b|not logged in|NO_COOKIE/i;
const NO_SESSION = /no token|session/i;
const TOLD_TO_STOP = /BUDGET_|HTTP (423|429|5\d\d)|slow down|its limit|Tolvik waits/;
const UNREACHABLE = /timed out|network error/i;

/** Why the bank could not be asked to the end. `error` without `stopped` is a passing failure. */
export interface Interruption {
  sessionDead: boolean;
  stopped?: boolean;
  error?: string;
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
}

const transferFetchInFlight = perRun(() => new SingleFlights<string, TransferFetch>());

/** Null for a failure that only means that this transfer has nothing to list. */
function interruptionBy(error: unknown): Partial<Interruption> | null {
  const message = errorText(error);
  if (SIGNED_OUT.test(message) || NO_SESSION.test(message)) return { sessionDead: true };
  if (bankSaidStop(error)) return { stopped: true, error: message.slice(0, 160) };
  return UNREACHABLE.test(message) ? { error: message.slice(0, 120) } : null;
}

/** Downloads the listed attachments that are not held yet, until the bank ends the session or asks for a pause. */
async function downloadNew(mcId: number, transferId: string, listed: BankDocument[]) {
  const tally: Interruption & { downloaded: number; failed: number } = { downloaded: 0, failed: 0, sessionDead: false };
  for (const { id, name } of listed) {
    if (bankAttachmentLink(mcId, transferId, id)) continue;
    const cached = await ensureBankAttachmentCached(mcId, transferId, id, name);
    tally[cached.ok ? 'downloaded' : 'failed']++;
    if (cached.ok) continue;
    if (SIGNED_OUT.test(cached.error)) return { ...tally, sessionDead: true };
    if (TOLD_TO_STOP.test(cached.error)) return { ...tally, stopped: true };
  }
  return tally;
}

function writeProbe(mcId: number, transferId: string, count: number): void {
  sql(`
    INSERT INTO bank_attachment_probes (managed_client_id, transfer_id, probed_at, count) VALUES (?, ?, CURRENT_TIMESTAMP, ?)
    ON CONFLICT (managed_client_id, transfer_id) DO UPDATE SET probed_at = excluded.probed_at, count = excluded.count
  `).run(mcId, transferId, count);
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
  const nothing: TransferFetch = { attachments: 0, downloaded: 0, linked: 0, parsed: 0, sessionDead: false, names: [] };
  let listed: BankDocument[] = [];
  try {
    listed = await getTransferAttachments(mcId, transferId);
  } catch (error) {
    const interruption = interruptionBy(error);
    if (interruption) return { ...nothing, ...interruption };
  }
  if (listed.length === 0) {
    writeProbe(mcId, transferId, 0);
    return nothing;
  }
  const { failed: _failed, ...downloads } = await downloadNew(mcId, transferId, listed);
  // The sweep never returns to a transfer with attachments, so one that was cut short stays unasked.
  if (!downloads.sessionDead && !downloads.stopped) writeProbe(mcId, transferId, listed.length);
  const names = listed.map(({ name }) => name);
  return { attachments: listed.length, names, ...downloads, ...(await fileAndRead(mcId, transferId)) };
}

/** Calls for one transfer share a run. */
export function fetchTransferDocuments(mcId: number, transferId: string): Promise<TransferFetch> {
  return transferFetchInFlight().run(txnKey(mcId, transferId), () => fetchTransfer(mcId, transferId));
}

/** Asks about every stored transaction and downloads what is new. It makes no documents and leaves no probes. */
export async function downloadAllBankAttachments(
  mcId: number,
  onProgress?: (probed: number, total: number, downloaded: number) => void,
): Promise<FullDownload> {
  const query = 'SELECT transfer_id FROM bank_transactions WHERE managed_client_id = ? ORDER BY transfer_id';
  const transferIds = sql<string>(query).pluck().all(mcId);
  const run: FullDownload = { probed: 0, withAttachments: 0, found: 0, downloaded: 0, failed: 0, sessionDead: false };
  for (const transferId of transferIds) {
    try {
      const listed = await getTransferAttachments(mcId, transferId);
      const downloads = await downloadNew(mcId, transferId, listed);
      if (listed.length > 0) run.withAttachments++;
      run.found += listed.length;
      run.downloaded += downloads.downloaded;
      run.failed += downloads.failed;
    } catch (error) {
      run.sessionDead = bankSaidStop(error) || SIGNED_OUT.test(errorText(error));
      if (bankSaidStop(error)) break;
    }
    run.probed++;
    onProgress?.(run.probed, transferIds.length, run.downloaded);
    if (run.sessionDead) break;
  }
  const { withAttachments: _withAttachments, ...detail } = run;
  background('[bankReceipts] access event', () => recordAccessEvent(mcId, 'bank.documents', detail));
  return run;
}
