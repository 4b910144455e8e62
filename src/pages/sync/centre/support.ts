/** The folded details at the foot of the Sync centre. */
import type { SyncAccount } from '#core/sync/overview/record';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { disclosure } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import type { PlainCompany } from '../company-words';
import { cachedSyncStatus } from '../feed';
import { isViewer } from '../viewer';
import { shareNow, takeOverBank } from './actions';
import { supportLines, vaultWords } from './support-lines';

/** Only its lines are drawn again, so it stays as folded as the person left it, and a share under way stays busy. */
export function supportDetails(): { root: HTMLElement; paint(companies: PlainCompany[]): void } {
  const lines = stack({});
  const links = row(
    { gap: 4 },
    linkButton(`Share with ${SERVICE_NAME} now`, shareNow, { busyLabel: 'Sharing…' }),
    linkButton('Open logs folder', () => bridge.logsOpenFolder()),
  );
  return {
    root: disclosure({ summary: 'Details for Tolvik support' }, lines, !isViewer() && links),
    // Takes only names and record ids from the companies. The figures come from the cached status,
    // read afresh at each paint, so the feed must hold the overview before this is called.
    paint: (companies) => repaint(lines, companies.flatMap(companyDetails)),
  };
}

/**
 * A record without a cached status is left out. The bank's name is added only when the company has
 * several: one bank gives “Label”, two give “Label · first bank” and “Label · second bank”, with
 * “bank” for one that has no name.
 */
function companyDetails({ label, banks }: PlainCompany): HTMLElement[] {
  return banks.flatMap(({ mcId, name }) => {
    const account = cachedSyncStatus(mcId);
    return account ? accountDetails(account, label, banks.length > 1 ? `${label} · ${name ?? 'bank'}` : label) : [];
  });
}

function accountDetails(account: SyncAccount, company: string, name: string): HTMLElement {
  const { vault, lease, managedClientId } = account;
  // Offered only for a connection that another computer holds and that is not shared, and not to a
  // viewer. `takeOverBank` receives the same account, so the device it names is the one known when
  // these lines were painted.
  const canTakeOver = lease.status === 'held-elsewhere' && !lease.shared && !isViewer();
  return el(
    'div',
    { class: 'sync-lines sync-support' },
    el('div', {}, strong(name), vault && ` · ${vaultWords(vault)}`),
    supportLines(account, now()).map((line) => el('div', {}, line)),
    canTakeOver &&
      linkButton('Take over the bank connection…', () => takeOverBank(account, company), {
        attributes: { 'data-key': `take:${managedClientId}` },
      }),
  );
}
