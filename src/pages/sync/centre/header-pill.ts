import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { repaint } from '#pages/kit/redraw/repaint';
import { hasShell } from '#pages/navigation/routes/open-in-shell';
import { cachedSyncStatus, onSyncOverview, syncPillFor } from '../feed';
import { openSyncCenter } from './index';

const PILL_ID = 'bank-sync-pill';

/** The way to the Sync centre from the bank's header, for a layout without the shell and its status line. */
export function mountHeaderSyncPill(currentMcId: () => number | null): void {
  if (hasShell() || document.getElementById(PILL_ID)) return;
  const host = el('span', { id: PILL_ID, hidden: '' });
  document.getElementById('bank-actions')?.prepend(host);
  onSyncOverview(() => {
    const account = cachedSyncStatus(currentMcId());
    host.hidden = !account;
    if (!account) return;
    const { text, title } = syncPillFor(account.managedClientId);
    repaint(host, chip(text, account.level, { dot: true, title, onClick: () => openSyncCenter(currentMcId()) }));
  });
}
