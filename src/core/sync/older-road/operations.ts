import type { Operations, Sender } from '#bridge/operations';
import { networkLedgerState } from '#core/bank/entity/answered';
import { assertRole } from '#core/identity/access';
import { idOf, textOrNull } from '#shared/values';
import { type PullOptions, pullFromNetwork } from './ledger-pull';
import { previewDedupe, type ReconcileRunOptions, runReconcileSync } from './ledger-push';

/** The bank, once it is certain that the person may have its rows and documents changed. */
function ledgerKeeper(id: number): number {
  assertRole(idOf(id), 'docs.add');
  return idOf(id);
}

/** Each takes the id of one bank connection, not that of its company. */
export const networkLedgerOperations = {
  syncReconcileDedupePreview: (_sender: Sender, id: number) => previewDedupe(idOf(id)),
  syncReconcileRun: (_sender: Sender, id: number, options?: ReconcileRunOptions) =>
    runReconcileSync(ledgerKeeper(id), {
      applyDedupe: options?.applyDedupe !== false,
      fullMirror: options?.fullMirror === true,
      background: options?.background,
    }),
  syncReconcilePull: (_sender: Sender, id: number, options?: PullOptions) =>
    pullFromNetwork(ledgerKeeper(id), {
      apply: options?.apply,
      documents: options?.documents,
      since: textOrNull(options?.since) ?? undefined,
      passphrase: textOrNull(options?.passphrase) ?? undefined,
    }),
  networkLedgerState: (_sender: Sender, id: number) => networkLedgerState(idOf(id)),
} satisfies Operations;
