/** The documents that have a likely payment, each beside its file, for a person to decide. */
import { CircleCheck, SearchX } from 'lucide';
import type { StoredDocument } from '#core/documents/ingest/stored';
import type { QueueItem } from '#core/reconcile/queue';
import { bridge } from '#pages/kit/bridge';
import { button, pressedOnce } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { classes, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { steady } from '#pages/kit/redraw/repaint';
import { emptyState } from '#pages/kit/states';
import { sheetSurface } from '#pages/kit/surfaces';
import { muted, strong, truncated } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { linkByHand } from '../links';
import { lacksPayment } from '../needs';
import { bestMatchLine, type Candidate, documentLine, nothingToReview, withoutPayment } from './model';
import { openCandidatesPicker } from './picker';
import { showPreview } from './preview';
import './review.css';

type Refresh = () => Promise<void>;

const TITLE = 'Reconciliation review';
/** The next ones come when these are decided. */
const MOST_SHOWN = 200;

export async function openReviewQueue(
  mcId: number,
  transactions: StoredTransaction[],
  onClose: () => unknown,
): Promise<void> {
  // Counted only when a read finds the queue empty, as nothing else uses it. While there are rows
  // it may be out of date.
  let unmatched = 0;
  async function read(): Promise<QueueItem[]> {
    const items = await bridge.reconcileQueue(mcId, MOST_SHOWN);
    if (items.length === 0)
      unmatched = (await bridge.invoiceBriefs(mcId, { records: true })).filter(lacksPayment).length;
    return items;
  }
  // The first read happens before the sheet exists, so a failure opens nothing. Later, `shown` is
  // the list as drawn last.
  let shown = await read();
  const surface = sheetSurface({ title: TITLE, width: 1280, height: 860, className: 'review' });
  const list = el('div', { class: 'review-list' });
  const pane = el('div', { class: 'review-preview' });
  // Belongs to the one preview that holds the pane. Each selection replaces it.
  let previewing = new AbortController();

  // Marks one row and clears the rest in the same pass, so a single row is current and a single
  // "Link best" stands out. Then it gives the pane to that row's document.
  function select(item: QueueItem, chosen: Element | null): void {
    for (const other of list.children) {
      other.ariaCurrent = other === chosen ? 'true' : null;
      other.querySelector('.review-link')?.classList.toggle('primary', other === chosen);
    }
    // The old preview is stopped before the new one starts, or a slow answer for the earlier
    // document could land on top of the new one.
    previewing.abort();
    previewing = new AbortController();
    // Either event ends the preview: another selection, or the sheet closing. It is not awaited,
    // so the list can be used while the file loads.
    void showPreview(pane, item.invoice, AbortSignal.any([previewing.signal, surface.signal]));
  }

  function draw(items: QueueItem[]): void {
    // `without` filters this list by identity, so the rows must be built from these very objects
    // and not from copies.
    shown = items;
    const flagged = items.filter(({ flags }) => flags.length > 0).length;
    // A full batch of 200 may have more behind it, so it is called "the first 200" and not given
    // as the total.
    const count = items.length < MOST_SHOWN ? `${items.length} invoice(s)` : `The first ${MOST_SHOWN} invoices that`;
    const subtitle = items.length > 0 ? `${count} need a decision — click one to see its document` : null;
    surface.setTitle(TITLE, null, subtitle);
    fill(surface.actions, flagged > 0 && chip(`${flagged} AI-flagged`, 'bad'));
    const [top] = items;
    if (!top) {
      // Nothing is selected any more, and a preview still loading would otherwise overwrite the
      // empty pane.
      previewing.abort();
      const text = nothingToReview(unmatched);
      fill(list, emptyState(unmatched > 0 ? { icon: SearchX, text } : { icon: CircleCheck, tone: 'ok', text }));
      fill(pane, emptyState({ compact: true, text: 'No documents to preview.' }));
      return;
    }
    fill(
      list,
      ...items.map((item) =>
        reviewRow(item, { refresh, transactions, select, decided: (taken) => without(item, taken) }),
      ),
    );
    steady(
      list,
      items.map(({ invoice }) => invoice.id),
    );
    // After each draw the top row is chosen again, so a person can work down the list without
    // clicking rows.
    select(top, list.firstElementChild);
  }

  // Reads the whole queue anew. The picker gets this one, because what was changed in it may
  // affect more than one row.
  const refresh = async () => draw(await read());
  /** For the others, a decision on one document only takes away its payment, so they are not looked for again. */
  async function without(item: QueueItem, taken?: StoredTransaction): Promise<void> {
    // A pro-forma does not use up its payment: the others keep it as a candidate, as the final
    // invoice may be among them. For any other document the payment is taken from the rest.
    const others = withoutPayment(
      shown.filter((other) => other !== item),
      item.invoice.documentType === 'proforma' ? undefined : taken,
    );
    // An empty list is read again, not just drawn. That brings the next batch if the first was cut
    // at 200, or the count that the closing message needs.
    if (others.length > 0) draw(others);
    else await refresh();
  }
  surface.onEscape(() => {});
  surface.onClose(onClose);
  fill(surface.root, el('div', { class: 'review-columns' }, list, pane));
  fill(
    surface.footer,
    muted('Click a row to preview its document alongside the best match.'),
    button('Close', { onClick: surface.close }),
  );
  draw(shown);
}

interface RowActions {
  refresh: Refresh;
  /** Takes the row's document from the list, and from the others the payment that it got. */
  decided(taken?: StoredTransaction): Promise<void>;
  transactions: StoredTransaction[];
  select(item: QueueItem, row: HTMLElement): void;
}

/**
 * The words are a button of their own, beside the actions and not around them. A press on "Link
 * best" or "Dismiss" therefore does not also select the row.
 */
function reviewRow(item: QueueItem, { refresh, decided, transactions, select }: RowActions): HTMLElement {
  const { invoice, candidates, flags } = item;
  // The queue's first candidate is taken as the best, without sorting here.
  const [best] = candidates;
  const words = el(
    'button',
    { type: 'button', class: 'review-words' },
    strong(truncated(invoice.vendor.name || '(no vendor)')),
    muted(documentLine(invoice)),
    flags.length > 0 && chip(`AI flag: ${flags.map(({ field }) => field).join(', ')}`, 'bad'),
    best && el('span', { class: 'review-best' }, bestMatchLine(best)),
  );
  // A payment without an id cannot be linked to, so such a row offers no "Link best". Its other
  // two buttons stay.
  const buttons = row(
    { class: 'review-buttons' },
    best?.txn.id
      ? pressedOnce(
          button('Link best', {
            size: 'small',
            attributes: { class: 'review-link' },
            onClick: () => linkBest(invoice, best, decided),
          }),
        )
      : null,
    button('Choose…', { size: 'small', onClick: () => openCandidatesPicker(invoice, transactions, refresh) }),
    pressedOnce(button('Dismiss', { kind: 'quiet', size: 'small', onClick: () => dismiss(invoice.id, decided) })),
  );
  const element = stack({ gap: 2, class: classes('review-row', flags.length > 0 && 'flagged') }, words, buttons);
  words.addEventListener('click', () => select(item, element));
  return element;
}

/**
 * Links the top candidate in one press, without the question that the picker asks first. The row
 * leaves the list only when the answer is `ok`.
 */
async function linkBest(doc: StoredDocument, { txn }: Candidate, decided: RowActions['decided']): Promise<void> {
  const [transferId, bank] = [String(txn.id), txn.bankMc ?? doc.managedClientId];
  // A colleague may have linked it since the list was drawn. What a pass has linked gives way.
  const isColleagues = (await bridge.invoiceGet(doc.id))?.linkedBy === 'manual';
  const answer = isColleagues
    ? await linkByHand(doc, bank, transferId, txn)
    : await bridge.reconcileResolve(doc.id, transferId, bank);
  // No answer means that nothing was decided, so the row stays and no error is shown.
  if (!answer) return;
  if (!answer.ok) {
    return toastError(
      answer.conflict
        ? `That transaction already has a linked invoice (#${answer.conflict.existingInvoiceId}). Unlink it first.`
        : 'Could not link to that transaction',
    );
  }
  toast(`Linked to ${partyName(txn) || 'transaction'}`);
  // The payment goes along so that the other rows lose it. `dismiss` passes none, since a
  // dismissed document leaves its candidates free for the rest.
  await decided(txn);
}

async function dismiss(invoiceId: number, decided: RowActions['decided']): Promise<void> {
  await bridge.reconcileResolve(invoiceId, null);
  toast('Dismissed');
  await decided();
}
