/*
 * Passes calls from a sender on to the store, the resolver and the enricher, after putting ids
 * through `idOf` and other values through `text` or `Boolean`. What those return goes back
 * unchanged, as a promise where the work is asynchronous.
 */
import type { Operations, Sender } from '#bridge/operations';
import { assertRole } from '#core/identity/access';
import { idOf, text } from '#shared/values';
import { enrichNow } from './enrich';
import { resolveRow, runPass } from './resolve';
import { counterpartyFor, listCounterparties } from './store';

/** Each concerns the one bank whose id it is given. */
export const counterpartyOperations = {
  counterpartyFor: (_sender: Sender, id: number, transferId: string | number) =>
    counterpartyFor(idOf(id), text(transferId)),
  counterpartiesList: (_sender: Sender, id: number) => listCounterparties(idOf(id)),
  counterpartiesRun(_sender: Sender, id: number) {
    // Comes first, so that a refused role starts no pass.
    assertRole(idOf(id), 'docs.add');
    // A pass without this option counts as 'auto'.
    return runPass(idOf(id), { origin: 'user' });
  },
  counterpartyResolveRow: (_sender: Sender, id: number, transferId: string | number) =>
    resolveRow(idOf(id), text(transferId)),
  counterpartyEnrich: (_sender: Sender, id: number, uid: string, force?: boolean) =>
    enrichNow(idOf(id), text(uid), Boolean(force)),
} satisfies Operations;
