/** The payments that still lack their documents, beside the documents of the one chosen. */
import { CircleCheck, ReceiptText } from 'lucide';
import { amountText } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { row, spacer } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { emptyState, failedState, loadInto } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import type { StoredTransaction } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { docWriteMode } from '../documents/chain/context';
import { openInvoiceLibrary } from '../documents/library';
import { openReviewQueue } from '../documents/review/queue';
import { paymentLabel, paymentPane, unsignedAmount } from './pane';
import './reconcile.css';

/**
 * Lets the host of the workspace replace parts of it; with no options it works on the undocumented
 * payments of the company.
 */
interface WorkspaceOptions {
  /** What the review queue may choose among; the payments listed here unless given. */
  transactions?: () => Promise<StoredTransaction[]>;
  /**
   * Takes the place of opening the invoice library when the import button is pressed.
   */
  onOpenLibrary?: () => unknown;
  /** Lists only these of the payments. */
  filter?: LedgerFilter;
}

/**
 * A listed transaction with its identity worked out once. The bank is the one the transaction
 * belongs to, which need not be the id the workspace was opened with.
 */
interface Payment {
  key: string;
  bank: number;
  txn: StoredTransaction;
}

/**
 * The list is read in one page. With more payments than this, the chip still gives the full total
 * while the rows stop here.
 */
const MOST_LISTED = 500;

export function openReconcileWorkspace(mcId: number): void {
  const surface = sheetSurface({
    title: 'Documents & reconciliation',
    subtitle: 'Everything that needs a receipt, in one place — attach, parse and match without leaving this screen.',
    width: 960,
    height: 640,
  });
  fill(surface.footer, button('Done', { kind: 'primary', onClick: surface.close }));
  renderReconcileWorkspace(surface, mcId);
}

/**
 * Builds the list on the left and the pane on the right, and keeps both current. Choosing a row
 * draws the pane; changes made in the pane, in the bulk bar or in the review queue come back
 * through repaint; changes reported by the core come through follow.
 */
export function renderReconcileWorkspace(surface: Surface, mcId: number, options: WorkspaceOptions = {}): void {
  const mayChange = docWriteMode() === 'full';
  // The given filter is spread last, so it can narrow the list further or replace the compliance
  // condition itself.
  const filter = { compliance: 'undocumented', ...options.filter };
  const count = el('span', { class: 'recon-count' }, chip('…', 'warn'));
  const listHost = el('div', { class: 'recon-list' });
  const text = 'Select a transaction on the left to attach or match its documents.';
  const pane = el('div', { class: 'recon-pane' }, emptyState({ icon: ReceiptText, text }));
  let listed: StoredTransaction[] = [];
  let selected: Payment | undefined;
  // The compliance record the visible pane was drawn from, as text. followPane compares against it
  // to tell whether a redraw is needed.
  let shownRecord = '';
  // Counts the draws of the pane. A draw that finds a higher number when it is done has been
  // overtaken and is dropped.
  let paneTurn = 0;

  const loadAttention = loadInto(listHost, {
    signal: surface.signal,
    read: () => bridge.bankStoredTransactions(mcId, { limit: MOST_LISTED, filter, scope: 'company' }),
    failed: (_error, onRetry) => failedState('Could not load transactions.', { onRetry }),
    draw({ transfers, total }) {
      listed = transfers;
      fill(count, listed.length > 0 ? chip(`${total} need documents`, 'warn') : chip('All documented', 'ok'));
      return attentionList();
    },
  });
  const picks = bulkBar(repaint);

  function attentionList(): Content {
    // A transaction that names no bank of its own belongs to the one the workspace was opened for.
    const payments = listed.map((txn) => ({ txn, bank: txn.bankMc ?? mcId, key: txnKey(txn.bankMc ?? mcId, txn.id) }));
    // Must come before the rows are built, because each checkbox takes its state from the ticks
    // that remain.
    picks.keepListed(payments);
    if (payments.length === 0) {
      const text = 'Every transaction in the period is documented or exempt. Nothing to reconcile. 🎉';
      return emptyState({ icon: CircleCheck, tone: 'ok', text });
    }
    // The bank's name is added to the rows only when at least one payment comes from another bank.
    const spansBanks = payments.some(({ bank }) => bank !== mcId);
    return list(payments.map((payment) => paymentRow(payment, spansBanks)));
  }

  function paymentRow(payment: Payment, namesBank: boolean): HTMLElement {
    const { txn, key } = payment;
    const element = listRow({
      start: mayChange && picks.tickFor(payment),
      title: paymentLabel(txn),
      subtitle: joinPresent([txn.date && dayWord(txn.date), namesBank && txn.ownBankName, txn.bankReference]),
      end: amountText(unsignedAmount(txn)),
      selected: key === selected?.key,
      onOpen() {
        // Moves the mark by hand, so that choosing a row does not redraw the list. When the list
        // is drawn anew, the comparison of keys above restores it.
        listHost.querySelector('[aria-current]')?.removeAttribute('aria-current');
        element.querySelector('.k-list-words')?.setAttribute('aria-current', 'true');
        return selectTxn(payment);
      },
    });
    return element;
  }

  async function selectTxn(payment: Payment): Promise<void> {
    selected = payment;
    paneTurn += 1;
    const turn = paneTurn;
    // Read before the pane is drawn. If the record changes in between, the older text is kept and
    // the next followPane redraws; the other way round, that change could go unnoticed.
    const record = await recordKey(payment);
    const drawn = await paymentPane(payment.bank, payment.txn, repaint);
    // Clicking A and then B may finish B first. A then holds turn 1 while paneTurn is 2, so its
    // late result does not replace B.
    if (turn !== paneTurn) return;
    shownRecord = record;
    fill(pane, drawn);
  }

  /** The core judges and hosts a document a moment after it is linked. A pane that this leaves as it was stays. */
  async function followPane(): Promise<void> {
    const payment = selected;
    // The selection is checked again after the read, since another row may have been chosen
    // meanwhile and has its own draw under way.
    if (payment && (await recordKey(payment)) !== shownRecord && payment === selected) await selectTxn(payment);
  }

  // Redraws the chosen payment even when it is about to leave the list, so its pane stays open
  // after its last document is attached.
  async function repaint(): Promise<void> {
    await Promise.all([selected && selectTxn(selected), loadAttention()]);
  }

  async function review(): Promise<void> {
    await openReviewQueue(mcId, (await options.transactions?.()) ?? listed, repaint);
  }

  // The list is reloaded first and the pane checked after it. A change of document hosting does
  // not touch the list, so that event checks the pane alone.
  const follow = coalesced(() => loadAttention().then(followPane));
  until(surface.signal, bridge.onComplianceChanged(follow), bridge.onDocHostChanged(coalesced(followPane)));

  const buttons = [
    button('Invoices & import…', { onClick: options.onOpenLibrary ?? (() => openInvoiceLibrary(mcId, [])) }),
    mayChange && button('Review matches…', { onClick: review }),
  ];
  // In a sheet the buttons go in a row above the columns; on any other surface they join the count
  // among the surface's actions.
  const isSheet = surface.kind === 'sheet';
  const columns = el('div', { class: 'recon-columns' }, el('div', { class: 'recon-side' }, listHost, picks.bar), pane);
  fill(surface.actions, count, !isSheet && buttons);
  fill(surface.root, el('div', { class: 'recon' }, isSheet && row({}, buttons), columns));
}

/** Differs whenever the payment's documents would be drawn differently. */
async function recordKey({ bank, txn }: Payment): Promise<string> {
  // A failed read gives the text "null", so two failures in a row count as no change and leave the
  // pane alone.
  return JSON.stringify(await bridge.complianceGet(bank, String(txn.id)).catch(() => null));
}

/** The ticked payments and what can be done with them together. A tick lasts as long as its payment is listed. */
function bulkBar(reload: () => Promise<void>) {
  // Keyed by transaction key and not by object, because each reload brings new objects for the
  // same payments.
  const picked = new Map<string, Payment>();
  const words = strong();

  // Uses bar, which is assigned further down, so it must not run before that; the first call
  // stands at the end for this reason.
  function paint(): void {
    bar.hidden = picked.size === 0;
    fill(words, `${picked.size} selected`);
  }

  /** What has got its document since would be marked with the others, though nobody sees it any more. */
  function keepListed(payments: readonly Payment[]): void {
    for (const key of picked.keys()) if (!payments.some((listed) => listed.key === key)) picked.delete(key);
    paint();
  }

  // The reload is what unticks the boxes on screen, as they read their state only when their row
  // is built.
  function deselect(): Promise<void> {
    picked.clear();
    paint();
    return reload();
  }

  /** After a failure, those not yet marked stay ticked. */
  async function markAsOwnFunds(): Promise<void> {
    // A copy, because the loop removes from the map as it goes and the message afterwards needs
    // the full count.
    const payments = [...picked.values()];
    try {
      // One at a time, stopping at the first failure. With three ticked and the second failing,
      // the first is marked and unticked, two stay ticked, and the error passes on without the
      // message of success.
      for (const { key, bank, txn } of payments) {
        await bridge.complianceOverride(bank, String(txn.id), 'exempt_own_funds');
        picked.delete(key);
      }
      toast(`Marked ${payments.length} as own funds`);
    } finally {
      paint();
      await reload();
    }
  }

  // A payment without an id cannot be ticked, since marking it needs the id.
  function tickFor(payment: Payment): HTMLElement {
    return checkbox(`Select ${paymentLabel(payment.txn)}`, {
      labelHidden: true,
      checked: picked.has(payment.key),
      disabled: !payment.txn.id,
      onChange(checked) {
        if (checked) picked.set(payment.key, payment);
        else picked.delete(payment.key);
        paint();
      },
    });
  }

  const bar = row(
    { class: 'recon-bulk' },
    words,
    spacer(),
    button('Mark as own funds', { size: 'small', onClick: markAsOwnFunds }),
    button('Deselect', { kind: 'quiet', size: 'small', onClick: deselect }),
  );
  paint();
  return { bar, tickFor, keepListed };
}
