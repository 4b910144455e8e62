/** The cells of a line that change while it is on screen. */
import { MessageSquare, Paperclip } from 'lucide';
import { bankState, complianceMap, noteCountMap, primaryDocMap, rowKey, rowMc, vatAnswerMap } from '#pages/bank/state';
import { type BookedLine, bookedLineOf, cashLineChip } from '#pages/cash/book/bank-rows';
import { amount } from '#pages/kit/amount';
import { chip } from '#pages/kit/chip';
import { copyAndTell } from '#pages/kit/copy-button';
import { type Child, type Content, classes, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { truncated } from '#pages/kit/text';
import type { StoredTransaction } from '#shared/bank-records';
import { readableFileName } from '#shared/file-names';
import { clip, joinPresent } from '#shared/text';
import { resolveLineVat, vatCountryNames } from '../facts';
import { bankBadge, previewBankAttachment, walletCellContent } from './cells';
import { type DocsMark, docsMark, lineVatMark, notesMark, vatAnswerMark } from './marks';
import {
  amountLineOf,
  categoryNotes,
  type Hinted,
  referenceOf,
  stateClass,
  subLineOf,
  titleOf,
  transferIdOf,
  typeIconFor,
  typeLabelOf,
  unsettledState,
} from './words';

/** Everything that a head is drawn from. While these stay the same it need not be drawn again. */
export interface HeadFacts {
  txn: StoredTransaction;
  /**
   * While this is false, a payment without a fee shows nothing about fees; once it is true, the
   * amount cell may say “no fee”.
   */
  feeKnown: boolean;
  docs: DocsMark | null;
  notes: Hinted | null;
  cash: BookedLine | null;
  /**
   * Unlike the documents and notes, this is never null: a line without a stored answer gets a mark
   * worked out from its own VAT.
   */
  vat: Hinted & { dot?: boolean };
}

export interface HeadActions {
  showDocuments(): Promise<void>;
  showNotes(): Promise<void>;
  changeCategory(): void;
}

const ATTACHMENT_NAME_LENGTH = 28;
const BANK_CLOCK = 'The bank’s own clock — the same for everyone who opens this account';

/**
 * Reads the shared maps afresh on each call, so a change to the notes, documents or VAT answers
 * shows up only when somebody calls this again. The result has to survive JSON.stringify with its
 * differences intact, because the line compares that string with the last one to decide whether to
 * redraw.
 */
export function headFactsOf(txn: StoredTransaction, feeKnown: boolean): HeadFacts {
  const key = rowKey(txn);
  const notes = noteCountMap.get(key);
  const answer = vatAnswerMap.get(key);
  return {
    txn,
    feeKnown,
    docs: docsMark(
      complianceMap.get(key),
      bankState.linkedInvoiceCounts.get(key) ?? 0,
      primaryDocMap.get(key),
      txn.category,
    ),
    notes: notes ? notesMark(notes) : null,
    cash: bookedLineOf(txn),
    vat: answer ? vatAnswerMark(answer) : lineVatMark(resolveLineVat(txn), vatCountryNames()),
  };
}

function cell(name: string, ...content: Content[]): HTMLElement {
  return el('div', { class: `txn-cell ${name}` }, ...content);
}

/**
 * Gives false instead of an element when there are no words, so callers can pass a possibly empty
 * line without testing it. The hint falls back to the text itself, which lets a truncated line
 * still be read in full.
 */
function smallLine({ text, title = text, tone }: Hinted): Child {
  return text !== '' && el('span', { class: 'txn-small k-truncate', title, 'data-tone': tone }, text);
}

/**
 * Adds to the class names rather than replacing them, so the styling that chip() gave the element
 * stays. The same element comes back, which allows the call to sit inside a list of children.
 */
function marked(element: HTMLElement, names: string): HTMLElement {
  element.className += ` ${names}`;
  return element;
}

function referenceCell(txn: StoredTransaction): HTMLElement {
  const { text, title, copy } = referenceOf(txn);
  const dot = el('span', {
    class: 'k-dot state-dot',
    'data-tone': stateClass(txn.state),
    title: txn.state ?? undefined,
  });
  // Built with el() because cell() has no way to pass a title. The time keeps its first five
  // characters, so 09:00:30 reads 09:00, and a missing time leaves the dot alone.
  const reference = el(
    'div',
    { class: 'txn-cell txn-ref', title },
    el('span', { class: 'txn-time' }, dot, txn.time && el('span', { title: BANK_CLOCK }, txn.time.slice(0, 5))),
    el('span', { class: 'txn-small k-truncate' }, text),
  );
  // The whole cell is the click target, and the line leaves clicks on .txn-ref alone, so copying
  // does not also open the drawer. Without a reference or an id there is nothing to copy and no
  // listener.
  if (copy) reference.addEventListener('click', () => copyAndTell(copy.what, copy.value));
  return reference;
}

function descriptionCell({ txn, notes }: HeadFacts, actions: HeadActions): HTMLElement {
  const { cardLast4, cardTypeLocator, state } = txn;
  // Without card digits this string would end in “null”, but it is used only behind the cardLast4
  // test below.
  const card = joinPresent([cardTypeLocator, `•• ${cardLast4}`], ' ');
  const unsettled = unsettledState(state);
  // Each part after the first brings its own separator, so two parts read “MT84 •••• 2345 · Teak”.
  // The spans stay separate because each has its own hint.
  const subLine = subLineOf(txn).flatMap(({ text, title }, index) => [index > 0 && ' · ', el('span', { title }, text)]);
  return cell(
    'txn-desc',
    el(
      'div',
      { class: 'txn-title' },
      el('span', { class: 'txn-type', title: typeLabelOf(txn) }, icon(typeIconFor(txn), { size: 14 })),
      truncated(titleOf(txn) || '(no description)'),
      cardLast4 && marked(chip(card, 'neutral', { title: cardTypeLocator ?? undefined }), 'txn-card'),
      notes && chip(notes.text, notes.tone, { icon: MessageSquare, title: notes.title, onClick: actions.showNotes }),
      unsettled && chip(unsettled, stateClass(state)),
    ),
    subLine.length > 0 && el('div', { class: 'txn-small k-truncate' }, subLine),
  );
}

function categoryCell({ txn, cash }: HeadFacts, actions: HeadActions): HTMLElement {
  const { category, categorySource } = txn;
  const title = `${joinPresent(['Category', categorySource])} — click to change`;
  const categoryChip = chip(category || 'Categorize…', 'neutral', { title, onClick: actions.changeCategory });
  // LedgerRow finds the chip again by the class cat-chip to anchor the category menu, so that name
  // is more than styling.
  return cell(
    'txn-category',
    marked(categoryChip, classes('cat-chip', !category && 'cat-empty', categorySource === 'manual' && 'cat-manual')),
    cash && cashLineChip(cash),
    categoryNotes(txn).map(smallLine),
  );
}

function documentsCell({ txn, docs }: HeadFacts, actions: HeadActions): HTMLElement {
  // Left undefined for a mark that does not open documents, such as a bare count of linked
  // invoices, which leaves that chip without an action.
  const onClick = docs?.opensDocuments ? actions.showDocuments : undefined;
  const detail = docs?.detail && el('span', { class: 'txn-docs-detail' }, ` · ${docs.detail}`);
  // These are the bank's own attachments, separate from the documents mark. A name is clipped to
  // 28 characters on the chip, while the hint keeps it whole.
  const attachments = (txn.documents ?? []).map((attachment) => {
    const name = readableFileName(attachment.name);
    return chip(clip(name, ATTACHMENT_NAME_LENGTH), 'neutral', {
      icon: Paperclip,
      title: `Preview “${name}” in QuickLook`,
      onClick: () => previewBankAttachment(rowMc(txn), transferIdOf(txn), attachment),
    });
  });
  return cell(
    'txn-docs',
    docs && marked(chip([docs.text, detail], docs.tone, { icon: docs.icon, title: docs.title, onClick }), 'docs-chip'),
    attachments.map((attachment) => marked(attachment, 'txn-attachment')),
  );
}

/**
 * Builds new elements on each call and keeps no hold on them. Each one must carry the class
 * txn-cell: the line clears its head by that class before it inserts the new set, so a cell
 * without it would stay behind and appear twice after the next redraw. The order of the array is
 * the order on screen.
 */
export function headCells(facts: HeadFacts, actions: HeadActions): HTMLElement[] {
  const { txn, feeKnown, vat } = facts;
  return [
    referenceCell(txn),
    descriptionCell(facts, actions),
    cell(
      'txn-bank',
      txn.bankMc !== undefined && bankBadge(txn),
      el('span', { class: 'txn-wallet txn-small' }, walletCellContent(txn)),
    ),
    categoryCell(facts, actions),
    // The dot and the type's icon say this to the eye.
    el('div', { class: 'txn-cell sr-only' }, joinPresent([txn.state, typeLabelOf(txn)])),
    documentsCell(facts, actions),
    cell('txn-vat', chip(vat.text, vat.tone, { dot: vat.dot, title: vat.title })),
    cell(
      'txn-amount',
      amount(txn.amount, txn.currency, { flow: true }),
      smallLine({ text: amountLineOf(txn, feeKnown) }),
    ),
  ];
}
