/** "Where she was", in a payment's drawer. */
import './where.css';
import type { WhereAt } from '#core/vessel/voyage/where-at';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { muted, strong, toned } from '#pages/kit/text';
import { factsPane } from '#pages/ledger/facts/lines';
import { sketch } from '../map/sketch';
import { thumbnail } from '../map/thumbnail';
import { openVoyage } from '../track';

/**
 * The sketch is there at once and stays if no thumbnail comes, as happens offline. A source of
 * none asks for no thumbnail, even with coordinates.
 */
function picture({ source, lat, lon }: WhereAt): HTMLElement {
  const point = lat !== null && lon !== null ? { lat, lon } : null;
  const data = { track: [], ...(source === 'ais' ? { current: point } : { approx: point }) };
  const box = el('div', { class: 'tc-where-thumb' }, sketch(data, 80, 48));
  if (point && source !== 'none') {
    void thumbnail(point, source).then((src) => src && fill(box, el('img', { src, alt: '' })));
  }
  return box;
}

export async function appendWhereSheWas(facts: HTMLElement, bankId: number, transferId: string): Promise<void> {
  const where = await bridge.vesselWhereAt(bankId, transferId).catch(() => null);
  // The drawer may have closed or moved on during the wait, and then there is nothing to append
  // to.
  if (!where?.isVessel || !facts.isConnected) return;
  const open = linkButton('See that day on the voyage →', async () => {
    // The voyage opens for the first company in the scope. An empty or failed answer falls back to
    // the id the payment came with.
    const [company = bankId] = await bridge.companyScope(bankId).catch(() => []);
    openVoyage(company, where.date);
  });
  // Keeps the click from reaching handlers on the elements around the link.
  open.addEventListener('click', (event) => event.stopPropagation());
  const detail = where.source === 'approx' ? toned('warn', where.detail) : muted(where.detail);
  const words = stack({ gap: 0 }, strong(where.place), detail);
  const pane = factsPane('Where she was', row({ gap: 3 }, picture(where), words), row({}, open));
  pane.classList.add('tc-where-pane');
  // Without the drawer's row of panes, the pane goes at the end of the facts.
  (facts.querySelector('.drawer-info .drawer-panes') ?? facts).append(pane);
}
