/** The documents panel: the library, reconciliation and the company card, one at a time. */

import { renderCompanyCardInto } from '#pages/company/card/page';
import { linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { type Surface, showProgressOverlay, type WindowSurface } from '#pages/kit/surfaces';
import { tabs } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { type LedgerFilter, ledgerFilterOf } from '#pages/navigation/ledger-link';
import type { MountContext } from '#pages/navigation/modules';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { storedLedger } from '#pages/navigation/stored';
import { childSurface, clearSlots, guard } from '#pages/navigation/surfaces';
import type { StoredTransaction } from '#shared/bank-records';
import { oneOf } from '#shared/values';
import { renderReconcileWorkspace } from '../reconcile';
import { renderInvoiceLibrary } from './library';

/**
 * The strip follows this order, whatever the order of `only`.
 */
const DOC_TABS = ['library', 'reconcile', 'card'] as const;

type DocTab = (typeof DOC_TABS)[number];

/** What a count leads to. */
interface Counted {
  /**
   * Goes to reconciliation, while `documents` goes to the library.
   */
  payments?: LedgerFilter;
  /** The ids of documents. */
  documents?: readonly number[];
}

const TAB_LABELS: Record<DocTab, string> = { library: 'Library', reconcile: 'Reconciliation', card: 'Company card' };

interface PanelOptions {
  managedClientId: number;
  clientLabel: string;
  tab?: DocTab;
  /** Where the person came from a count, this names what that had counted. */
  params?: RouteParams;
  /** The tabs offered; all three unless given. */
  only?: readonly DocTab[];
  /** Shows the library in its records form. */
  records?: boolean;
}

/**
 * A missing or unknown tab in the route opens the library. The company card has a module of its
 * own, so asking for it here leads there and nothing is drawn.
 */
export async function mountDocuments(surface: Surface, { mcId, label, params, signal }: MountContext): Promise<void> {
  const tab = oneOf(params.tab, DOC_TABS) ?? 'library';
  if (tab === 'card') return navigate({ mcId, module: 'company' }, 'event');
  const options = { managedClientId: mcId, clientLabel: label, tab, params, only: ['library', 'reconcile'] } as const;
  await renderDocumentsPanel(guard(surface, signal), options);
}

/**
 * Dates are named only when both ends are given; with one missing, the words fall back to payments
 * without a receipt.
 */
function countedWords(tab: DocTab, { dateFrom, dateTo }: LedgerFilter): string {
  if (tab === 'library') return 'Only receipts that the crew sent';
  if (dateFrom && dateTo) return `Only payments from ${dayWord(dateFrom)} to ${dayWord(dateTo)}`;
  return 'Only payments without a receipt';
}

/**
 * The strip, the narrowing line and the host are made once and stay, while `show` swaps what is
 * inside them. The ledger is kept out here as well, so changing tabs does not read it again.
 */
export async function renderDocumentsPanel(surface: Surface, options: PanelOptions): Promise<void> {
  const { managedClientId: mcId, tab: asked = 'library', params = {}, only = DOC_TABS } = options;
  const choices = DOC_TABS.filter((tab) => only.includes(tab)).map((value) => ({ value, label: TAB_LABELS[value] }));
  const strip = el('div', { class: 'tc-doc-tabs' });
  const narrowed = row({ class: 'tc-doc-narrowed' });
  const host = el('div', { class: 'tc-doc-host' });
  let child: WindowSurface | undefined;
  let ledger: StoredTransaction[] | undefined;

  /** Read when a document is first matched, so that the lists do not wait for a long ledger. */
  async function transactions(): Promise<StoredTransaction[]> {
    if (ledger) return ledger;
    const overlay = showProgressOverlay('Reading the stored ledger…');
    // A failed reading leaves `ledger` unset, so the next request tries again; the overlay goes
    // either way.
    ledger = await storedLedger(mcId).finally(() => overlay.remove());
    return ledger;
  }

  // Draws one tab in place of the last. The narrowing lasts for a single call: choosing a tab or
  // "Show all" passes none, and so brings back the full list.
  async function show(tab: DocTab, { payments, documents }: Counted = {}): Promise<void> {
    fill(strip, tabs(choices, { label: 'Documents', value: tab, onChange: (chosen) => show(chosen) }));
    // An empty list of documents still counts as narrowed, so the way back to everything remains
    // in view.
    narrowed.hidden = !payments && !documents;
    fill(
      narrowed,
      muted(countedWords(tab, payments ?? {})),
      linkButton('Show all', () => show(tab)),
    );
    // The library has its own way to reconciliation.
    strip.hidden = tab === 'library' && only.includes('reconcile');
    // The former view is disposed of before its host and footer are emptied, and the next is made
    // after that. Emptying them later would wipe what the new view had drawn.
    child?.dispose();
    clearSlots({ root: host, footer: surface.footer });
    const view = childSurface(surface, host, { keepTitle: true });
    child = view;
    // The card gets a test of whether its view still stands, so that work finishing late can tell
    // that the tab was left.
    if (tab === 'card') return view.onClose(renderCompanyCardInto(host, mcId, () => !view.signal.aborted));
    if (tab === 'reconcile') {
      const onOpenLibrary = only.includes('library') ? () => show('library') : undefined;
      return renderReconcileWorkspace(view, mcId, { transactions, onOpenLibrary, filter: payments });
    }
    // The way across is offered only where the panel has the other tab; otherwise the library gets
    // undefined.
    const onOpenReconcile = only.includes('reconcile') ? () => show('reconcile') : undefined;
    renderInvoiceLibrary(view, mcId, { transactions, onOpenReconcile, records: options.records, only: documents });
  }

  surface.root.classList.add('tc-doc-panel');
  fill(surface.root, strip, narrowed, host);
  // A tab that is not offered gives way to the first that is: "card" asked of library and
  // reconcile opens the library. A `docs` parameter of "12,15" becomes the ids 12 and 15, and
  // without one the library is not narrowed.
  await show(only.includes(asked) ? asked : (only[0] ?? asked), {
    payments: ledgerFilterOf(params) ?? undefined,
    documents: params.docs?.split(',').map(Number),
  });
}
