import type { Operations, Sender } from '#bridge/operations';
import { dropAllRefused, dropOutboxRow, requeueRefused } from '#core/sharing/outbox/refused';
import { idOf, idOrNull } from '#shared/values';
import { syncNow } from './engine';
import { setPreferred } from './engine/preferred';
import { syncOverview } from './overview';
import { push } from './push';
import { broadcastSyncLog, syncLogStatus } from './status';

export const syncOperations = {
  syncOverview: (_sender: Sender) => syncOverview(),
  syncLogStatus: (_sender: Sender) => syncLogStatus(),
  syncLogPrefer: (_sender: Sender, id: number | null) => setPreferred(idOrNull(id)),

  async syncLogNow(_sender: Sender, id: number | null) {
    await syncNow(idOrNull(id));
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
    if (requeueRefused(which === 'all' ? which : idOf(which)) > 0) await push('send again');
    return syncLogStatus();
  },
} satisfies Operations;
