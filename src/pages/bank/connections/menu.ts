/*
 * Opens the context menu for one client or for a whole company at the given point. Both entry
 * points end in one shared function, where the presence of a bank list alone decides whether
 * removal covers one account or the company.
 */
import { openCompanyCard } from '#pages/company/card/open';
import { openMenu } from '#pages/kit/menu';
import type { ManagedClient } from '#shared/managed-client';
import { openSyncModal } from './index';
import { removeManagedClientFlow } from './remove';

export function openAccountMenu(x: number, y: number, client: ManagedClient): void {
  showClientMenu(x, y, client);
}

export function openCompanyMenu(x: number, y: number, primary: ManagedClient, banks: readonly ManagedClient[]): void {
  // A single bank is passed on as undefined, so the menu says “Remove account…” and removes
  // `primary` alone.
  showClientMenu(x, y, primary, banks.length > 1 ? banks : undefined);
}

function showClientMenu(x: number, y: number, client: ManagedClient, company?: readonly ManagedClient[]): void {
  openMenu(
    { x, y },
    [
      { label: 'Edit company…', onSelect: () => openCompanyCard(client.id) },
      { label: 'Sync to the network service…', onSelect: () => openSyncModal(client) },
      'separator',
      {
        label: company ? 'Remove company…' : 'Remove account…',
        danger: true,
        onSelect: () => removeManagedClientFlow(client, company),
      },
    ],
    { label: client.label, attributes: { id: 'client-ctx-menu' } },
  );
}
