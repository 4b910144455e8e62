/*
 * Asks before removing one or several bank connections, deletes them through the bridge, then has
 * the page catch up. The question carries a warning when the sync overview shows changes still
 * waiting to be sent. Nothing is deleted until the person confirms.
 */
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { raisePageEvent } from '#pages/kit/page-events';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { strong, toned } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { getSelectedManagedClient, setSelectedManagedClient } from '#pages/navigation/selection';
import { sumBy } from '#shared/collections';
import type { ManagedClient } from '#shared/managed-client';
import { refreshSidebar } from './list';
import { removalWords, unsentWords } from './rules';

/** Removes one bank connection from this Mac, or with `company` all of its banks. */
export async function removeManagedClientFlow(
  client: ManagedClient,
  company?: readonly ManagedClient[],
): Promise<void> {
  const ids = (company ?? [client]).map(({ id }) => id);
  // Counted before the question opens, because its text depends on the number.
  const unsent = await unsentChanges(ids);
  const confirmed = await confirmSheet({
    title: company ? 'Remove company?' : 'Remove account?',
    message: stack(
      { gap: 2 },
      el('p', {}, removalWords(client.label, company)),
      unsent > 0 && toned('warn', strong(unsentWords(unsent))),
    ),
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!confirmed) return;
  try {
    // One at a time: the first refusal ends the loop, so later connections stay and the success
    // toast is skipped.
    for (const id of ids) {
      await bridge.deleteManagedClient(id);
      // Cleared only after the deletion went through, so a connection that was refused stays
      // selected.
      if (id === getSelectedManagedClient()) setSelectedManagedClient(null);
    }
    toast(`Removed “${client.label}”`);
  } catch (error) {
    toastError(error, 'Failed to remove account');
  }
  // Also after a refusal: the banks before it are gone.
  raisePageEvent('tc:roster-changed');
  await refreshSidebar();
}

async function unsentChanges(ids: readonly number[]): Promise<number> {
  // An overview that cannot be read counts as nothing waiting, and the question then appears
  // without the warning.
  const overview = await bridge.syncOverview().catch(() => null);
  const accounts = overview?.accounts.filter(({ managedClientId }) => ids.includes(managedClientId)) ?? [];
  return sumBy(accounts, ({ network }) => network.waiting);
}
