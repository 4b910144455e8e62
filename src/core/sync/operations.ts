/*
 * Answers the bridge's sync requests by handing each to the sync engine, the pass, the outbox or
 * the overview. The sender is ignored throughout, and ids go through `idOf` or `idOrNull` before
 * they reach the code behind. Handlers that change the log do so first and then answer with a new
 * `syncLogStatus()`, so the caller sees the state after its own request.
 */
import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { flushAll } from '#core/company/card/edits/sending';
import { syncLogEnabled } from '#core/network/registry';
import { dropAllRefused, dropOutboxRow, requeueRefused } from '#core/sharing/outbox/refused';
import { primaryIds } from '#core/sharing/pass/companies';
import { idOf, idOrNull } from '#shared/values';
import { type NetworkStatus, status, syncClient } from './annotation-sync';
import { syncNow } from './engine';
import { setPreferred } from './engine/preferred';
import { letLostGo, sendLostAgain } from './lost-changes';
import { syncOverview } from './overview';
import { syncNow as runPassNow } from './pass';
import { sendTablesNow } from './pass/companions/areas';
import { push } from './push';
import { readAhead } from './read-ahead';
import { readCompanies } from './refresh/steps';
import { broadcastSyncLog, syncLogStatus } from './status';

/**
 * The pass is awaited first, so the answer describes what it left behind. With the log enabled the
 * status is merely read; otherwise `syncClient` has to run to give one.
 */
async function syncCompanyNow(mcId: number): Promise<NetworkStatus> {
  await runPassNow(mcId);
  return syncLogEnabled() ? status(mcId) : syncClient(mcId);
}

export const syncOperations = {
  syncOverview: (_sender: Sender) => syncOverview(),
  syncLogStatus: (_sender: Sender) => syncLogStatus(),
  syncLogPrefer: (_sender: Sender, id: number | null) => {
    setPreferred(idOrNull(id));
    readAhead(idOrNull(id));
  },

  async syncLogNow(_sender: Sender, id: number | null) {
    const mcId = idOrNull(id);
    // Null stands for all companies. They are read before `primaryIds()` is asked below, so that
    // newly listed ones can take part.
    if (mcId === null) await readCompanies();
    await Promise.all([syncNow(mcId), flushAll({ now: true })]);
    // Not awaited: the status returned below may be older than what these sends achieve.
    for (const each of mcId === null ? primaryIds() : [mcId])
      background('[netsync] reading the vault', () => sendTablesNow(each));
    return syncLogStatus();
  },

  syncLogDrop(_sender: Sender, entryId: number) {
    dropOutboxRow(idOf(entryId));
    broadcastSyncLog();
    return syncLogStatus();
  },

  syncLogDropAll(_sender: Sender) {
    dropAllRefused();
    broadcastSyncLog();
    return syncLogStatus();
  },

  async syncLogRetry(_sender: Sender, which: number | 'all') {
    // A push is made only if at least one entry went back into the queue; a count of 0 leaves the
    // network alone.
    if (requeueRefused(which === 'all' ? which : idOf(which)) > 0) await push('send again');
    return syncLogStatus();
  },

  async syncLostAgain(_sender: Sender, id: number) {
    if (sendLostAgain(idOf(id))) await push('send again');
    broadcastSyncLog();
    return syncLogStatus();
  },

  syncLostDrop(_sender: Sender, id: number) {
    letLostGo(idOf(id));
    broadcastSyncLog();
    return syncLogStatus();
  },

  networkStatus: (_sender: Sender, id: number) => status(idOf(id)),
  annotationsSyncNow: (_sender: Sender, id: number) => syncClient(idOf(id)),
  networkSyncNow: (_sender: Sender, id: number) => syncCompanyNow(idOf(id)),
} satisfies Operations;
