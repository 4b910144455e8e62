import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { page, row } from '#pages/kit/layout';
import { emptyState, loadInto } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { openPaymentsPanel } from '#pages/payments/panel';
import { companyQrCard } from '#pages/payments/requests/company-qr';
import { openRequestSheet } from '#pages/payments/requests/sheet';
import { showToPayer } from '#pages/payments/requests/show-to-payer';
import type { RosterEntry } from '#shared/managed-client';

/** The sheets and cards of payments, on the first company by name. */
export function paymentsSection({ signal }: Surface): Content {
  const host = el('div');
  loadInto(host, {
    signal,
    read: () => bridge.listManagedClients(),
    draw(clients) {
      const [first] = clients.toSorted((one, other) => one.label.localeCompare(other.label));
      return first ? samples(first, signal) : emptyState({ text: 'Sign in to see these.' });
    },
  });
  return host;
}

function samples({ id, label: companyName }: RosterEntry, signal: AbortSignal): HTMLElement {
  async function request(): Promise<void> {
    const payreq = await openRequestSheet(id, { companyName });
    if (payreq) await showToPayer(id, { payreq }, { companyName, canRequest: true });
  }
  const openers = row(
    {},
    button('Payments sheet', { onClick: () => openPaymentsPanel(id) }),
    button('Request payment', { onClick: request }),
  );
  return page(
    {},
    openers,
    companyQrCard(id, () => !signal.aborted),
  );
}
