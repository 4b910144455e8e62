/*
 * Puts the status and settings of reconcile sync on the bridge, checked by `satisfies` against
 * Operations.
 */
import type { Operations, Sender } from '#bridge/operations';
import { textOrNull } from '#shared/values';
import { getReconcileSyncStatus, type ReconcileSyncPatch, setReconcileSyncConfig } from './endpoint';

export const networkOperations = {
  syncReconcileStatus: () => getReconcileSyncStatus(),
  // What textOrNull turns into null is passed on as undefined.
  syncReconcileConfigSet: (_sender: Sender, patch: ReconcileSyncPatch) =>
    setReconcileSyncConfig({
      endpoint: textOrNull(patch?.endpoint) ?? undefined,
      token: textOrNull(patch?.token) ?? undefined,
    }),
} satisfies Operations;
