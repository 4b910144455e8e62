/** The single-operator edition's list of bank connections. The workspace keeps its container hidden. */

import { openAccountMenu } from '#pages/bank/connections/menu';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { onPageEvent } from '#pages/kit/page-events';
import { getSelectedManagedClient, onSelectedChange, setSelectedManagedClient } from '#pages/navigation/selection';
import { onSyncOverview, syncDot } from '#pages/sync/feed';
import type { RosterEntry } from '#shared/managed-client';
import { line, lineName } from './line';

/**
 * The last roster that was read. A failed read falls back to it, so the list keeps its rows
 * instead of turning empty.
 */
let cache: RosterEntry[] = [];
let isFollowing = false;

export function initAccountList(): void {
  onPageEvent('tc:roster-changed', refreshSidebar);
}

async function refreshSidebar(): Promise<void> {
  cache = await bridge.listManagedClients().catch(() => cache);
  // These two listeners are added after the first read has settled, so they don't paint before a
  // roster was asked for. The flag keeps later roster changes from adding them again, which would
  // paint several times for one change.
  if (!isFollowing) {
    isFollowing = true;
    onSelectedChange(paint);
    onSyncOverview(paint);
  }
  paint();
}

function paint(): void {
  const list = document.getElementById('sidebar-body');
  // Each row asks after its bank's session, which nobody would see.
  if (!list || list.hidden) return;
  // Sorting makes a copy, so the cache keeps the order in which the bridge gave it.
  const rows = cache.toSorted((a, b) => a.label.localeCompare(b.label)).map(managedRow);
  fill(list, allRow(), rows.length > 0 ? rows : el('p', { class: 'tcn-note' }, 'No accounts yet — click “+” below.'));
}

function allRow(): HTMLElement {
  // With an empty roster this line stays unlit, although nothing is selected then either.
  const current = getSelectedManagedClient() === null && cache.length > 0;
  return line({ key: 'accounts', current, onOpen: () => setSelectedManagedClient(null) }, lineName('All accounts'));
}

function managedRow(client: RosterEntry): HTMLElement {
  const { id, label } = client;
  const row = line(
    {
      key: `account:${id}`,
      title: label,
      current: getSelectedManagedClient() === id,
      onOpen: () => setSelectedManagedClient(id),
      end: [el('span', { class: 'tcn-mark' }, syncDot(id)), bankDot(id)],
    },
    lineName(label),
  );
  row.addEventListener('contextmenu', ({ clientX, clientY }) => openAccountMenu(clientX, clientY, client));
  return row;
}

/**
 * Returns the dot at once in its neutral state and colours it when the bridge answers. Every paint
 * makes new dots, so every paint asks again for each account.
 */
function bankDot(id: number): HTMLElement {
  const dot = el('span', { class: 'tcn-mark k-toned', 'data-tone': 'neutral', title: 'Checking bank session…' }, 'B');
  const show = (isOn: boolean) => {
    dot.title = isOn ? 'Bank session active' : 'Bank not connected';
    dot.classList.toggle('on', isOn);
    dot.dataset.tone = isOn ? 'ok' : 'neutral';
  };
  // A check that fails is shown the same way as a bank that is not connected.
  bridge.bankIsLoggedIn(id).then(show, () => show(false));
  return dot;
}
