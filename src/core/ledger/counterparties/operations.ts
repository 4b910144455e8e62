import type { Operations, Sender } from '#bridge/operations';
import { text } from '#shared/values';
import { enrichNow } from './enrich';
import { resolveRow, runPass } from './resolve';
import { counterpartyFor, listCounterparties } from './store';

/** Each concerns the one bank whose id it is given. */
export const counterpartyOperations = {
  counterpartyFor: (_sender: Sender, id: number, transferId: string | number) =>
    counterpartyFor(Number(id), text(transferId)),
  counterpartiesList: (_sender: Sender, id: number) => listCounterparties(Number(id)),
  counterpartiesRun: (_sender: Sender, id: number) => runPass(Number(id), { origin: 'user' }),
  counterpartyResolveRow: (_sender: Sender, id: number, transferId: string | number) =>
    resolveRow(Number(id), text(transferId)),
  counterpartyEnrich: (_sender: Sender, id: number, uid: string, force?: boolean) =>
    enrichNow(Number(id), text(uid), Boolean(force)),
} satisfies Operations;
