import type { Operations, Sender } from '#bridge/operations';
import { networkLedgerState } from '#core/bank/entity/answered';
import { idOf, textOrNull } from '#shared/values';
import { type PullOptions, pullFromNetwork } from './ledger-pull';
import { previewDedupe, type ReconcileRunOptions, runReconcileSync } from './ledger-push';

/** Each takes the id of one bank connection, not that of its company. */
export const networkLedgerOperations = {
  syncReconcileDedupePreview: (_sender: Sender, id: number) => previewDedupe(idOf(id)),
  syncReconcileRun: (_sender: Sender, id: number, options?: ReconcileRunOptions) =>
    runReconcileSync(idOf(id), {
      applyDedupe: options?.applyDedupe !== false,
      fullMirror: options?.fullMirror === true,
      background: options?.background,
    }),
  syncReconcilePull: (_sender: Sender, id: number, options?: PullOptions) =>
    pullFromNetwork(idOf(id), {
      apply: options?.apply,
      documents: options?.documents,
      since: textOrNull(options?.since) ?? undefined,
      passphrase: textOrNull(options?.passphrase) ?? undefined,
    }),
  networkLedgerState: (_sender: Sender, id: number) => networkLedgerState(idOf(id)),
} satisfies Operations;
