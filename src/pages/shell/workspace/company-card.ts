import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { page } from '#pages/kit/layout';
import { debounced, until } from '#pages/kit/lifetime';
import { muted } from '#pages/kit/text';
import type { Dispose } from '#pages/navigation/modules';
import { readCompanyCard } from '#pages/navigation/stored';
import { companyQrCard } from '#pages/payments/requests/company-qr';
import { type CrewRenewal, renewalTable } from './renewals';

/** Where the core does not serve it, there are no crew certificates. */
interface CrewOperations {
  capabilities: unknown;
  crewRenewals?(id: number): Promise<CrewRenewal[]>;
}

const REPAINT_AFTER_MS = 300;

/** Draws the company's card, its QR card and its renewals. */
export function renderCompanyCardInto(host: HTMLElement, mcId: number, alive: () => boolean): Dispose {
  const life = new AbortController();
  const renewals = el('div', {}, muted('Reading the company documents…'));

  async function paintRenewals(): Promise<void> {
    const core: CrewOperations = bridge;
    const [card, crew] = await Promise.all([readCompanyCard(mcId), core.crewRenewals?.(mcId).catch(() => [])]);
    if (!alive()) return;
    fill(renewals, card ? renewalTable(card.documents, crew ?? []) : muted('This build has no company card.'));
  }

  // TODO(company): first the card, with the context "company" and alive, disposed of with life (companyCardScreen)
  fill(host, page({}, companyQrCard(mcId, alive), renewals));
  until(life.signal, bridge.onCompanyCardChanged(debounced(life.signal, REPAINT_AFTER_MS, paintRenewals)));
  void paintRenewals();
  return () => life.abort();
}
