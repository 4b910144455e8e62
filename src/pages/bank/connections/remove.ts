/*
 * Asks for confirmation, deletes one connection or a company's banks through the bridge, and then
 * raises a page event on which the Bank tab reloads its scope. Cancelling the sheet ends it
 * without a deletion or an event.
 */
import { bridge } from '#pages/kit/bridge';
import { raisePageEvent } from '#pages/kit/page-events';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { getSelectedManagedClient, setSelectedManagedClient } from '#pages/navigation/selection';
import { removalMessage } from '#pages/sync/unsent';
import type { ManagedClient } from '#shared/managed-client';
import { removalWords } from './rules';

/** Removes one bank connection from this Mac, or with `company` all of its banks. */
export async function removeManagedClientFlow(
  client: ManagedClient,
  company?: readonly ManagedClient[],
): Promise<void> {
  const ids = (company ?? [client]).map(({ id }) => id);
  const words = removalWords(client.label, company);
  const confirmed = await confirmSheet({
    title: company ? 'Remove company?' : 'Remove account?',
    message: await removalMessage(words, ({ managedClientId }) => ids.includes(managedClientId)),
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!confirmed) return;
  try {
    // One after the other: with three banks and a refusal at the second, the first is gone and the
    // third is not tried.
    for (const id of ids) {
      await bridge.deleteManagedClient(id);
      // Done right after its own deletion, so a later refusal cannot leave a deleted bank
      // selected.
      if (id === getSelectedManagedClient()) setSelectedManagedClient(null);
    }
    toast(`Removed “${client.label}”`);
  } catch (error) {
    toastError(error, 'Failed to remove account');
  }
  // Also after a refusal: the banks before it are gone.
  raisePageEvent('tc:roster-changed');
}
