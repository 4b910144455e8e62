/*
 * Fills the host with the card's screen, the QR card and the renewals. The renewals have their own
 * reads, so the page stands before they are done, and a change of the card or a vessel repeats
 * them after a short delay. The returned function aborts the one signal to which the screen's
 * disposal, both subscriptions and the delayed repaint are tied.
 */
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { page } from '#pages/kit/layout';
import { debounced, until } from '#pages/kit/lifetime';
import { muted } from '#pages/kit/text';
import type { Dispose } from '#pages/navigation/modules';
import { readCompanyCard } from '#pages/navigation/stored';
import { companyQrCard } from '#pages/payments/requests/company-qr';
import { renewalTable } from './renewals';
import { companyCardScreen } from './screen';

const REPAINT_AFTER_MS = 300;

/** Draws the company's card, its QR card and its renewals. */
export function renderCompanyCardInto(host: HTMLElement, mcId: number, alive: () => boolean): Dispose {
  const life = new AbortController();
  const renewals = el('div', {}, muted('Reading the company documents…'));

  async function paintRenewals(): Promise<void> {
    // A failed crew read counts as no certificates, so the company's papers still show.
    const [card, crew] = await Promise.all([readCompanyCard(mcId), bridge.crewRenewals(mcId).catch(() => [])]);
    if (!alive()) return;
    fill(renewals, card ? renewalTable(card.documents, crew) : muted('The company documents could not be read.'));
  }

  const screen = companyCardScreen(mcId, { context: 'company', alive });
  fill(host, page({}, screen.el, companyQrCard(mcId, alive), renewals));
  const repaint = debounced(life.signal, REPAINT_AFTER_MS, paintRenewals);
  until(life.signal, screen.dispose, bridge.onCompanyCardChanged(repaint), bridge.onVesselChanged(repaint));
  void paintRenewals();
  return () => life.abort();
}
