/** The documents that have a likely payment, each beside its file, for a person to decide. */
import { CircleCheck } from 'lucide';
import type { QueueItem } from '#core/reconcile/auto';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { classes, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { sheetSurface } from '#pages/kit/surfaces';
import { muted, strong, truncated } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { bestMatchLine, type Candidate, documentLine } from './model';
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
  const read = () => bridge.reconcileQueue(mcId, MOST_SHOWN);
  let shown = await read();
  const surface = sheetSurface({ title: TITLE, width: 1280, height: 860, className: 'review' });
  const list = el('div', { class: 'review-list' });
  const pane = el('div', { class: 'review-preview' });
  let previewing = new AbortController();

  function select(item: QueueItem, chosen: Element | null): void {
    for (const other of list.children) {
      other.ariaCurrent = other === chosen ? 'true' : null;
      other.querySelector('.review-link')?.classList.toggle('primary', other === chosen);
    }
    previewing.abort();
    previewing = new AbortController();
    void showPreview(pane, item.invoice, AbortSignal.any([previewing.signal, surface.signal]));
  }

  function draw(items: QueueItem[]): void {
    shown = items;
    const flagged = items.filter(({ flags }) => flags.length > 0).length;
    const count = items.length < MOST_SHOWN ? `${items.length} invoice(s)` : `The first ${MOST_SHOWN} invoices that`;
    surface.setTitle(TITLE, null, `${count} need a decision — click one to see its document`);
    fill(surface.actions, flagged > 0 && chip(`${flagged} AI-flagged`, 'bad'));
    const [top] = items;
    if (!top) {
      previewing.abort();
      const text = 'Nothing to review — every invoice is linked or dismissed.';
      fill(list, emptyState({ icon: CircleCheck, tone: 'ok', text }));
      fill(pane, emptyState({ compact: true, text: 'No documents to preview.' }));
      return;
    }
    fill(
      list,
      ...items.map((item) => reviewRow(item, { refresh, transactions, select, decided: () => without(item) })),
    );
    select(top, list.firstElementChild);
  }

  const refresh = async () => draw(await read());
  /** A decision on one document changes nothing for the others, so they are not looked for again. */
  async function without(item: QueueItem): Promise<void> {
    const others = shown.filter((other) => other !== item);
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
  /** Takes the row's document from the list. */
  decided: Refresh;
  transactions: StoredTransaction[];
  select(item: QueueItem, row: HTMLElement): void;
}

function reviewRow(item: QueueItem, { refresh, decided, transactions, select }: RowActions): HTMLElement {
  const { invoice, candidates, flags } = item;
  const [best] = candidates;
  const words = el(
    'button',
    { type: 'button', class: 'review-words' },
    strong(truncated(invoice.vendor.name || '(no vendor)')),
    muted(documentLine(invoice)),
    flags.length > 0 && chip(`AI flag: ${flags.map(({ field }) => field).join(', ')}`, 'bad'),
    best && el('span', { class: 'review-best' }, bestMatchLine(best)),
  );
  const buttons = row(
    { class: 'review-buttons' },
    best?.txn.id
      ? button('Link best', {
          size: 'small',
          attributes: { class: 'review-link' },
          onClick: () => linkBest(invoice.id, best, decided),
        })
      : null,
    button('Choose…', { size: 'small', onClick: () => openCandidatesPicker(invoice, transactions, refresh) }),
    button('Dismiss', { kind: 'quiet', size: 'small', onClick: () => dismiss(invoice.id, decided) }),
  );
  const element = stack({ gap: 2, class: classes('review-row', flags.length > 0 && 'flagged') }, words, buttons);
  words.addEventListener('click', () => select(item, element));
  return element;
}

async function linkBest(invoiceId: number, { txn }: Candidate, decided: Refresh): Promise<void> {
  const answer = await bridge.reconcileResolve(invoiceId, String(txn.id), txn.bankMc);
  if (!answer.ok) {
    return toastError(
      answer.conflict
        ? `That transaction already has a linked invoice (#${answer.conflict.existingInvoiceId}). Unlink it first.`
        : 'Could not link to that transaction',
    );
  }
  toast(`Linked to ${partyName(txn) || 'transaction'}`);
  await decided();
}

async function dismiss(invoiceId: number, decided: Refresh): Promise<void> {
  await bridge.reconcileResolve(invoiceId, null);
  toast('Dismissed');
  await decided();
}
