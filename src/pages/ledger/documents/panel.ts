/** The documents panel: the library, reconciliation and the company card, one at a time. */

import { renderCompanyCardInto } from '#pages/company/card/page';
import { el, fill } from '#pages/kit/el';
import { type Surface, showProgressOverlay, type WindowSurface } from '#pages/kit/surfaces';
import { tabs } from '#pages/kit/tabs';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { storedLedger } from '#pages/navigation/stored';
import { childSurface, clearSlots, guard } from '#pages/navigation/surfaces';
import type { StoredTransaction } from '#shared/bank-records';
import { oneOf } from '#shared/values';
import { renderReconcileWorkspace } from '../reconcile';
import { renderInvoiceLibrary } from './library';

const DOC_TABS = ['library', 'reconcile', 'card'] as const;

type DocTab = (typeof DOC_TABS)[number];

const TAB_LABELS: Record<DocTab, string> = { library: 'Library', reconcile: 'Reconciliation', card: 'Company card' };

interface PanelOptions {
  managedClientId: number;
  clientLabel: string;
  tab?: DocTab;
  /** The tabs offered; all three unless given. */
  only?: readonly DocTab[];
  /** Shows the library in its records form. */
  records?: boolean;
}

export async function mountDocuments(surface: Surface, { mcId, label, params, signal }: MountContext): Promise<void> {
  const tab = oneOf(params.tab, DOC_TABS) ?? 'library';
  if (tab === 'card') return navigate({ mcId, module: 'company' }, 'event');
  const options = { managedClientId: mcId, clientLabel: label, tab, only: ['library', 'reconcile'] } as const;
  await renderDocumentsPanel(guard(surface, signal), options);
}

export async function renderDocumentsPanel(surface: Surface, options: PanelOptions): Promise<void> {
  const { managedClientId: mcId, tab: asked = 'library', only = DOC_TABS } = options;
  const choices = DOC_TABS.filter((tab) => only.includes(tab)).map((value) => ({ value, label: TAB_LABELS[value] }));
  const strip = el('div', { class: 'tc-doc-tabs' });
  const host = el('div', { class: 'tc-doc-host' });
  let child: WindowSurface | undefined;
  let ledger: StoredTransaction[] | undefined;

  /** Read when a document is first matched, so that the lists do not wait for a long ledger. */
  async function transactions(): Promise<StoredTransaction[]> {
    if (ledger) return ledger;
    const overlay = showProgressOverlay('Reading the stored ledger…');
    ledger = await storedLedger(mcId).finally(() => overlay.remove());
    return ledger;
  }

  async function show(tab: DocTab): Promise<void> {
    fill(strip, tabs(choices, { label: 'Documents', value: tab, onChange: show }));
    // The library has its own way to reconciliation.
    strip.hidden = tab === 'library' && only.includes('reconcile');
    child?.dispose();
    clearSlots({ root: host, footer: surface.footer });
    const view = childSurface(surface, host, { keepTitle: true });
    child = view;
    if (tab === 'card') return view.onClose(renderCompanyCardInto(host, mcId, () => !view.signal.aborted));
    if (tab === 'reconcile') {
      const onOpenLibrary = only.includes('library') ? () => show('library') : undefined;
      return renderReconcileWorkspace(view, mcId, { transactions, onOpenLibrary });
    }
    const onOpenReconcile = only.includes('reconcile') ? () => show('reconcile') : undefined;
    renderInvoiceLibrary(view, mcId, { transactions, onOpenReconcile, records: options.records });
  }

  surface.root.classList.add('tc-doc-panel');
  fill(surface.root, strip, host);
  await show(only.includes(asked) ? asked : (only[0] ?? asked));
}
