/** The fixed controls of the Bank tab: its head, its chips row and the Account drawer. They live as long as the page. */
import { SERVICE_NAME } from '#shared/addresses';
import './frame.css';
import {
  ArrowUpDown,
  Banknote,
  ChartPie,
  CloudDownload,
  Download,
  Files,
  FileText,
  Landmark,
  LogIn,
  LogOut,
  Percent,
  Plus,
  RefreshCw,
  RotateCw,
  Send,
  SlidersHorizontal,
  Sparkles,
  Users,
} from 'lucide';
import { type ButtonOptions, button, iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { eyebrow } from '#pages/kit/text';
import { region } from '#pages/navigation/frame';

/**
 * Controls made here start hidden and stay so until the state is known; `updateButtons` reveals
 * most of them. The attributes are set after the spread, so any that a caller puts in `options`
 * are replaced, not merged.
 */
function control(id: string, label: string, options: ButtonOptions = {}): HTMLButtonElement {
  return button(label, { ...options, attributes: { id, hidden: '' } });
}

function action(id: string, label: string, icon: Icon, title?: string): HTMLButtonElement {
  return control(id, label, { kind: 'quiet', icon, title });
}

/**
 * Made without words: it is empty and hidden until other code fills it and shows it.
 */
function plainButton(id: string, className: string, title?: string): HTMLButtonElement {
  return el('button', { type: 'button', id, class: className, title, hidden: '' });
}

/**
 * Creates the elements detached; `placeHead` puts them into the page.
 */
function headControls() {
  // A separate element, so the words can be rewritten without removing the dot beside them.
  const freshText = el('span', { id: 'bank-fresh-text' });
  const fresh = plainButton('bank-fresh', 'bank-fresh');
  fresh.append(el('span', { class: 'k-dot' }), freshText);
  const manageDot = el('span', { id: 'bank-manage-dot', class: 'k-dot', hidden: '' });
  const manage = iconButton(SlidersHorizontal, 'Account — session, documentation and actions', {
    attributes: { id: 'bank-manage', hidden: '' },
  });
  // The dot lives inside the button, so it also disappears whenever the button is hidden, whatever
  // its own state.
  manage.append(manageDot);
  return {
    holder: el('button', { type: 'button', class: 'tc-kind-link k-truncate' }),
    name: el('span', { class: 'tc-title-text' }, 'Banking'),
    status: Object.assign(chip(''), { id: 'bank-status-chip', hidden: true }),
    ledgerAge: el('span', { id: 'bank-ledger-age', class: 'k-muted', hidden: '' }),
    // The strip and the chips show the same figures to the eye.
    totals: el('span', { id: 'bank-totals', class: 'sr-only' }),
    fresh,
    freshText,
    statement: control('bank-statement', 'Statement', { icon: FileText }),
    connect: control('bank-connect', 'Connect', { kind: 'primary' }),
    pay: control('bank-pay', 'Pay', { kind: 'primary', icon: Send }),
    refresh: iconButton(RotateCw, 'Refresh balances & transactions (⌘R)', {
      attributes: { id: 'bank-refresh', hidden: '' },
    }),
    manage,
    manageDot,
    chips: el('div', { id: 'bank-chips', role: 'group', 'aria-label': 'Banks', hidden: '' }),
  };
}

/**
 * These exist from the first call of `controls` on, even if the drawer has never been opened. Code
 * can therefore set their words, visibility and listeners at any time, and the drawer shows the
 * result when it opens.
 */
function drawerControls() {
  return {
    drawerTitle: el('h3', { id: 'bank-drawer-title' }),
    drawerSub: el('div', { id: 'bank-drawer-sub', class: 'sheet-subtitle' }),
    session: plainButton('bank-session', 'k-chip'),
    stale: plainButton('bank-stale', 'k-chip'),
    updated: el('span', { id: 'bank-updated', class: 'k-muted', hidden: '' }),

    complianceLine: plainButton('bank-compliance-line', 'bank-line'),
    fetchDocs: control('bank-fetch-docs', 'Fetch bank documents', {
      icon: CloudDownload,
      title:
        'The bank keeps the invoice or contract uploaded with each transfer — fetch, link and parse them for every undocumented outgoing transfer (needs a live bank session; runs in batches you can stop)',
    }),
    fetchDocsNote: el('div', { id: 'bank-fetch-docs-note', class: 'k-muted', hidden: '' }),
    archiveLine: plainButton(
      'bank-archive-line',
      'bank-line',
      `Every document is sealed on ${SERVICE_NAME} under its QR link — click to verify hashes and links now`,
    ),
    tolvikLine: plainButton(
      'bank-tolvik-line',
      'bank-line',
      'Tolvik → Tolvik transfers are logged as pairs and share the invoice the payee issued — click to re-run the pairing',
    ),

    signIn: action('bank-signin', 'Sign in to the bank…', LogIn, 'Sign in to this bank on this Mac'),
    exportHistory: action('bank-export', 'Export…', Download),
    invoices: action('bank-invoices', 'Invoices & documents…', Files),
    ask: action('bank-ask', 'Ask AI…', Sparkles),
    payments: action('bank-payments', 'Payments…', Banknote),
    vat: action('bank-vat', 'VAT…', Percent),
    taxes: action('bank-taxes', 'Taxes…', Landmark),
    payroll: action('bank-payroll', 'Payroll…', Users),
    budget: action('bank-budget', 'Budget…', ChartPie),
    sync: action('bank-tolvik-sync', `Sync with ${SERVICE_NAME}`, RefreshCw),
    sort: action('bank-sort', 'Sort wallet…', ArrowUpDown),
    addBank: action('bank-add-bank', 'Add a bank…', Plus, 'Add a bank to this company'),
    logout: action('bank-logout', 'Disconnect', LogOut),
    done: button('Done', { attributes: { id: 'bank-drawer-done' }, onClick: closeAccountDrawer }),
  };
}

/**
 * Derived from the two builders, so a control added to either is typed without a second list to
 * maintain.
 */
export type BankControls = ReturnType<typeof headControls> & ReturnType<typeof drawerControls>;

/**
 * Filled once and never reset: the same elements serve for the life of the page, and listeners
 * attached to them stay valid.
 */
let built: BankControls | undefined;
/**
 * The handle doubles as the sign that the drawer is open; null means closed.
 */
let drawer: SheetHandle | null = null;

/** The drawer's controls are in the document only while it is open. */
export function controls(): BankControls {
  // Built on first use rather than on import, because placing the head needs the page's regions to
  // be there.
  if (!built) {
    // The second spread would win over the first, so a key must not appear in both builders.
    built = { ...headControls(), ...drawerControls() };
    placeHead(built);
  }
  return built;
}

/**
 * Runs once, from `controls`. Only the head and the chips row are placed here; the drawer's
 * controls wait for `drawerCard`.
 */
function placeHead(parts: BankControls): void {
  fill(region('bank-holder-line'), el('span', { class: 'bank-eyebrow on' }, 'Banking'), parts.holder);
  fill(region('bank-name'), parts.name);
  region('bank-name').after(el('div', { class: 'bank-head-meta' }, parts.status, parts.ledgerAge, parts.totals));
  fill(region('bank-actions'), parts.fresh, parts.refresh, parts.statement, parts.connect, parts.pay, parts.manage);
  // The chips go before the body, not into it, so replacing the body's content in `showInBody`
  // leaves them standing.
  region('bank-body').before(parts.chips);
}

export function showAccountDrawer(): void {
  // A second call while it is open does nothing. Building another card would pull the shared
  // controls out of the one on screen.
  if (drawer) return;
  // The card is new at each opening, but the controls in it are the same elements. They move in
  // with their listeners, words and hidden state as they were last set.
  const card = drawerCard(controls());
  drawer = openSheet({ card, focus: card, onDismiss: closeAccountDrawer });
}

/**
 * Serves the Done button, the sheet's dismissal and the actions that leave the drawer. Calling it
 * with nothing open has no effect, and clearing the handle is what lets `showAccountDrawer` open
 * it again.
 */
export function closeAccountDrawer(): void {
  drawer?.close();
  drawer = null;
}

function drawerCard(parts: BankControls): HTMLElement {
  const { signIn, exportHistory, invoices, ask, payments, vat, taxes, payroll, budget, sync, sort, addBank } = parts;
  // The order here is the order on screen. A new action has to be added to this list as well as to
  // `drawerControls`, or it is built and never shown. `logout` is left out because it stands in
  // the footer.
  const actions = [signIn, exportHistory, invoices, ask, payments, vat, taxes, payroll, budget, sync, sort, addBank];
  const { complianceLine, archiveLine, tolvikLine, fetchDocs, fetchDocsNote } = parts;
  return el(
    'div',
    { class: 'modal sheet k-drawer bank-drawer' },
    el('div', { class: 'sheet-head' }, parts.drawerTitle),
    parts.drawerSub,
    el(
      'div',
      { class: 'sheet-body' },
      drawerSection('Session', row({ wrap: true }, parts.session, parts.stale, parts.updated)),
      drawerSection('Documentation', [complianceLine, archiveLine, tolvikLine, fetchDocs, fetchDocsNote]),
      drawerSection('Actions', el('div', { class: 'bank-drawer-actions' }, actions)),
    ),
    el('div', { class: 'sheet-footer' }, el('div', { class: 'k-footer-aside' }, parts.logout), parts.done),
  );
}

/**
 * The content may be one element or a list of them; hidden controls in it take their place but the
 * section's heading shows regardless.
 */
function drawerSection(title: string, content: Content): HTMLElement {
  return el('section', { class: 'bank-drawer-section' }, eyebrow(title), content);
}

/** Writes an element's words, and hides it while it has none. */
export function showText(element: HTMLElement, words: string, title = ''): void {
  // The title is written every time, so leaving it out clears an earlier one. `showText(element,
  // '')` thus empties the words and the title and hides the element, and a later call with words
  // shows it again.
  Object.assign(element, { title, hidden: words === '' });
  fill(element, words);
}

/**
 * Swaps what the tab shows below its head; the head and the chips lie outside this region and are
 * not touched.
 */
export function showInBody(content: Content): void {
  fill(region('bank-body'), content);
}
