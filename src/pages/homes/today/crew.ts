/** The week's receipts as they came from the crew's phones. */
import { ReceiptText, Smartphone } from 'lucide';
import type { CrewReceipt } from '#core/homes/records';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { icon } from '#pages/kit/icon';
import { truncated } from '#pages/kit/text';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { card, cardHead, chip } from '../blocks/pieces';
import { crewLine } from '../fleet/rows';
import { openReceipts } from '../frame/documents';
import { homeButton } from '../frame/header';
import type { TodayCompany } from './rows';

/**
 * Limits the tiles alone; the line below them is made from all the receipts.
 */
const SHOWN = 4;

interface CrewOptions {
  signal: AbortSignal;
  /** Left out for those who may not add people. */
  onInvite?: () => void;
}

export function crewCard(companies: readonly TodayCompany[], options: CrewOptions): HTMLElement {
  // Each receipt keeps its company's id, which the tile needs to open it. The order is company by
  // company, so with 5 receipts in the first company the 4 tiles all come from there.
  const receipts = companies.flatMap(({ mcId, crew }) => crew.map((receipt) => ({ mcId, receipt })));
  const head = cardHead('From the crew', 'with Mossbinder');
  if (receipts.length === 0) return card('th-crew', 'From the crew', head, noReceipts(companies, options));
  return card(
    'th-crew',
    'From the crew',
    head,
    el(
      'div',
      { class: 'th-receipts' },
      receipts.slice(0, SHOWN).map(({ mcId, receipt }) => receiptTile(receipt, mcId, options.signal)),
    ),
    el('p', { class: 'k-muted' }, crewLine(receipts.map(({ receipt }) => receipt))),
  );
}

/**
 * Returns the tile at once with an icon as its paper; the photo replaces the icon later if there
 * is one.
 */
function receiptTile(receipt: CrewReceipt, mcId: number, signal: AbortSignal) {
  const { invoiceId, merchant, total, currency, matched } = receipt;
  const name = merchant || 'Receipt';
  // The total is compared with null so that a sum of 0 is still written as money. Without a
  // currency the number would mean little, so a dash stands there.
  const sum = total === null || !currency ? '—' : fmtMoney(total, currency);
  const paper = el('span', { class: 'th-paper' }, icon(ReceiptText, { size: 20 }));
  const tile = el(
    'button',
    { type: 'button', class: 'th-receipt', title: joinPresent([name, sum, matched ? 'matched' : 'to match']) },
    paper,
    truncated(name),
    el('span', { class: 'k-amount' }, sum),
    chip(matched ? 'Matched' : 'To match', matched ? 'ok' : 'warn'),
  );
  tile.addEventListener('click', () => openReceipts(mcId, [receipt]));
  // Not awaited, so a slow photo holds up neither its own tile nor the others. A receipt without
  // an invoice id keeps the icon.
  if (invoiceId !== null) void showPhoto(paper, invoiceId, signal);
  return tile;
}

async function showPhoto(paper: HTMLElement, invoiceId: number, signal: AbortSignal): Promise<void> {
  // A failed call becomes null and ends like a preview that is not an image: the icon stays and no
  // error is shown.
  const preview = await bridge.docPreview(invoiceId).catch(() => null);
  // The signal is tested after the wait, because the card may have been closed in the meantime.
  if (signal.aborted || !preview?.ok || preview.kind !== 'image') return;
  // The empty alt text keeps the picture silent for screen readers; the button already carries the
  // name and the sum.
  fill(paper, el('img', { src: preview.dataUrl, alt: '' }));
}

/**
 * The words follow two counts. With 0 of 5 on the app nobody is there yet; with 2 of 5 the week
 * was merely quiet, and the button offers to invite the other 3; with 5 of 5 it falls back to the
 * general invitation.
 */
function noReceipts(companies: readonly TodayCompany[], { onInvite }: CrewOptions): HTMLElement {
  // A company whose extra facts are missing adds 0 to both counts.
  const total = sumBy(companies, ({ extra }) => extra?.crewTotal ?? 0);
  const onApp = sumBy(companies, ({ extra }) => extra?.crewOnApp ?? 0);
  const some = onApp > 0 && onApp < total;
  return el(
    'div',
    { class: 'th-calm' },
    iconTile(Smartphone, { size: 40 }),
    el(
      'div',
      {},
      el('b', {}, onApp > 0 ? 'No receipts this week' : 'No crew on Mossbinder yet'),
      el('p', { class: 'k-muted' }, 'A photo taken on board lands here, read and matched to its card payment.'),
      el(
        'p',
        { class: 'k-muted' },
        total > 0
          ? `${onApp} of ${total} crew use Mossbinder`
          : 'Each crew member signs in with their own Tolvik account',
      ),
    ),
    onInvite &&
      homeButton(some ? `Invite the other ${total - onApp}` : 'Invite the crew', { small: true, onClick: onInvite }),
  );
}
