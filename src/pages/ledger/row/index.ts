/** One line of the ledger. It asks the core nothing until it is opened or a file is dropped on it. */
import { ChevronDown } from 'lucide';
import { bankKindOf, drawerDocsRefresh, rowHeadRepaint, rowKey, rowMc } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { iconButton } from '#pages/kit/button';
import { cameThrough, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { moreButton } from '#pages/kit/menu';
import { skeletonRows } from '#pages/kit/progress';
import { toast, toastError } from '#pages/kit/toast';
import type { BankTransaction, StoredTransaction } from '#shared/bank-records';
import { renderDetails } from '../drawer';
import { keepingFocus } from '../keep-focus';
import { openCategoryMenu } from './category-menu';
import { acceptRowDrops } from './drops';
import { type HeadActions, headCells, headFactsOf } from './head';
import { rowMenuEntries } from './menu';
import { expanderLabel, tellsFee, titleOf, transferIdOf, withDetail } from './words';
import './row.css';

/** A click on one of these is not a click on the line. */
const OWN_CLICKS = 'button, a, input, select, .txn-ref, :is(.txn-docs, .txn-vat) > .k-chip, .txn-row-drawer';

/**
 * Holds one payment and its drawer. The stored record never changes here; the bank's detail is
 * laid over it on reading, and the head is redrawn only when the resulting facts differ. The
 * drawer is created at the first opening and afterwards only hidden or shown, unless loading it
 * fails.
 */
class LedgerRow {
  readonly element: HTMLElement;
  readonly #stored: StoredTransaction;
  readonly #mcId: number;
  readonly #transferId: string;
  readonly #head = el('div', { class: 'txn-head' });
  readonly #expander: HTMLButtonElement;
  /**
   * Made once and handed to each new set of cells and to the menu. The arrow functions look up the
   * drawer and head when they run, so they keep working after a redraw.
   */
  readonly #actions: HeadActions = {
    showDocuments: () => this.#reveal('.drawer-chain'),
    showNotes: () => this.#reveal('.drawer-notes', 'textarea'),
    changeCategory: () => this.#openCategories(),
  };
  /** What the bank answered when the drawer first opened. */
  #detail: BankTransaction | null = null;
  /**
   * Null before the first opening and again after a failed load. A closed drawer stays here with
   * its hidden flag set.
   */
  #drawer: HTMLElement | null = null;
  /**
   * Settles when the first load has ended, so that later callers can wait for the drawer's content
   * without loading it again.
   */
  #drawerLoaded: Promise<void> | undefined;
  /**
   * The facts of the last drawing as JSON. No object is written as an empty string, so the first
   * drawing is never skipped.
   */
  #paintedFacts = '';

  constructor(stored: StoredTransaction) {
    this.#stored = stored;
    this.#mcId = rowMc(stored);
    this.#transferId = transferIdOf(stored);
    this.#expander = iconButton(ChevronDown, 'Show full details + attachments', {
      size: 'small',
      attributes: { class: 'txn-expander' },
      onClick: () => void this.#toggle(),
    });
    // The entries are built inside the callback, so the label for showing or hiding details
    // follows the drawer's state at that moment.
    const more = moreButton('Row actions', () =>
      rowMenuEntries(this.#txn, { ...this.#actions, detailsOpen: this.#isOpen, toggleDetails: () => this.#toggle() }),
    );
    this.#head.append(el('div', { class: 'txn-actions' }, this.#expander, more));
    const naming = { 'data-txn-id': this.#transferId, 'data-txn-key': rowKey(stored), 'data-bank': this.#mcId };
    this.element = el('div', { class: 'txn-row', ...naming }, this.#head);
    this.element.addEventListener('click', (event) => this.#onClick(event));
    // A row without an id has nothing that a document could be linked to, so it takes no drops.
    // Repainting after a link does nothing while the drawer has not been created.
    if (this.#transferId) acceptRowDrops(this.element, this.#mcId, this.#stored, () => this.#paintDrawer());
    // Lets code that knows only the element ask for a redraw when the shared maps have changed.
    rowHeadRepaint.set(this.element, () => this.#renderHead());
    this.#renderHead();
  }

  get #txn(): StoredTransaction {
    return withDetail(this.#stored, this.#detail);
  }

  /**
   * Stays false until the bank's detail has arrived, and also when fetching it failed.
   */
  get #feeKnown(): boolean {
    return this.#detail !== null && tellsFee(this.#detail, this.#stored.bankKind ?? bankKindOf(this.#mcId));
  }

  get #isOpen(): boolean {
    return this.#drawer !== null && !this.#drawer.hidden;
  }

  #renderHead(): void {
    const facts = headFactsOf(this.#txn, this.#feeKnown);
    const written = JSON.stringify(facts);
    // Equal facts end the call here, which also spares the drawer a refresh of its documents.
    if (written === this.#paintedFacts) return;
    this.#paintedFacts = written;
    // The buttons inside the cells are replaced, so focus on one of them would otherwise be lost.
    // The expander and the menu button are not cells and stay in place; prepend puts the new cells
    // ahead of them.
    keepingFocus(this.#head, 'button', () => {
      for (const cell of this.#head.querySelectorAll('.txn-cell')) cell.remove();
      this.#head.prepend(...headCells(facts, this.#actions));
    });
    this.#markOpen();
    // What changed the head may have changed the documents under it.
    if (this.#drawer) void drawerDocsRefresh.get(this.#drawer)?.();
  }

  #markOpen(): void {
    const txn = this.#txn;
    const open = this.#isOpen;
    this.element.classList.toggle('txn-open', open);
    this.#expander.ariaExpanded = String(open);
    this.#expander.ariaLabel = expanderLabel(titleOf(txn), fmtMoney(txn.amount, txn.currency), txn.date, open);
  }

  #onClick(event: MouseEvent): void {
    // Dragging over text to select it ends in a click, which must not open the line. A click made
    // by script is not trusted and passes even while text is selected.
    const isSelecting = event.isTrusted && Boolean(getSelection()?.toString());
    if (!isSelecting && !cameThrough(event, OWN_CLICKS)) void this.#toggle();
  }

  async #toggle(): Promise<void> {
    if (!this.#transferId) return toast('No transaction id to attach to');
    if (this.#drawer) {
      // Opening again shows what is already there and asks the bank nothing.
      this.#drawer.hidden = !this.#drawer.hidden;
    } else {
      this.#drawer = el('div', { class: 'txn-row-drawer' }, skeletonRows(3));
      this.element.append(this.#drawer);
      // The promise is kept before anything waits, so closing and reopening during the load joins
      // the same load.
      this.#drawerLoaded = this.#loadDrawer(this.#drawer);
    }
    this.#markOpen();
    await this.#drawerLoaded;
  }

  async #loadDrawer(drawer: HTMLElement): Promise<void> {
    try {
      // A failed request counts as no detail, and the drawer is then painted from the stored
      // record. The catch below is therefore left with errors from drawing.
      this.#detail = await bridge.bankTransactionDetail(this.#mcId, this.#transferId).catch(() => null);
      this.#renderHead();
      await this.#paintDrawer();
    } catch (error) {
      toastError(error, 'Could not load details');
      drawer.remove();
      // Forgetting the drawer makes the next click start a new load instead of unhiding an element
      // that has left the page.
      this.#drawer = null;
      this.#markOpen();
    }
  }

  async #paintDrawer(): Promise<void> {
    if (!this.#drawer) return;
    const payment = { managedId: this.#mcId, transferId: this.#transferId, txn: this.#txn };
    await renderDetails(this.#drawer, { ...payment, feeKnown: this.#feeKnown });
  }

  async #reveal(part: string, control?: string): Promise<void> {
    // An open drawer is only waited for, since toggling would close it. The part can be looked up
    // only after the load, because until then the drawer holds placeholders. If the row has no id,
    // no drawer appears and the steps below do nothing.
    await (this.#isOpen ? this.#drawerLoaded : this.#toggle());
    const slot = this.#drawer?.querySelector(part);
    slot?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
    // Focusing would normally jump to the control and disturb the smooth scroll just started.
    if (control) slot?.querySelector<HTMLElement>(control)?.focus({ preventScroll: true });
  }

  #openCategories(): void {
    // Looked up at the moment of use, because each redraw replaces the chip.
    const chip = this.#head.querySelector<HTMLElement>('.cat-chip');
    if (chip) openCategoryMenu(chip, this.#stored);
  }
}

export function txnRow(txn: StoredTransaction): HTMLElement {
  return new LedgerRow(txn).element;
}
