/** One payment that a document may belong to, with the signals behind its score. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { amount } from '#pages/kit/amount';
import { el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { autoAllocateProforma, linkByHand, linkConflictMessage, maybeOfferProformaSuccession } from '../links';
import { type Candidate, percent, SIGNALS, scoreTier, signalTier, WIDE_DOT } from './model';

/**
 * The one visible letter says little, so the same words with the percentage go to the tooltip and
 * to screen readers. The tier comes from the raw share, not the rounded one: 0.849 is written as
 * 85% and still gets the `mid` tier.
 */
function signalDot(letter: string, value: number, label: string): HTMLElement {
  const title = `${label}: ${percent(value)}%`;
  return el('span', { role: 'img', 'aria-label': title, title, 'data-tier': signalTier(value) }, letter);
}

export function candidateRow(doc: StoredDocument, candidate: Candidate, refresh: () => Promise<void>): HTMLElement {
  // `reasons` holds a share for each `reason` key in `SIGNALS`, so the dots follow that list's
  // order in each row and can be compared down the list.
  const { txn, score, reasons } = candidate;
  const dots = SIGNALS.map(({ letter, label, reason }) => signalDot(letter, reasons[reason], label));
  const party = partyName(txn);
  // Of equal payments only the words tell which is whose.
  const facts = [txn.date && dayWord(txn.date), txn.bankReference, txn.bankName, party && txn.narrative];
  return listRow({
    start: el(
      'div',
      { class: 'match-score' },
      el('strong', { 'data-tier': scoreTier(score) }, `${percent(score)}%`),
      el('div', { class: 'match-signals' }, dots),
    ),
    title: party || txn.narrative || '(no description)',
    subtitle: joinPresent(facts, WIDE_DOT),
    end: amount(txn.amount, txn.currency, { flow: true }),
    // A question answered with no, or a refused link, leaves the list as it is. The refresh waits
    // until `linkTo` has finished its follow-up work too.
    async onOpen() {
      if (await linkTo(doc, txn)) await refresh();
    },
  });
}

/** Asks first, and answers whether the document was linked. */
async function linkTo(doc: StoredDocument, txn: StoredTransaction): Promise<boolean> {
  const name = doc.vendor.name || doc.invoiceNumber || 'this invoice';
  const message = `Link invoice "${name}" to transaction ${txn.bankReference || txn.id}?`;
  // Of one that is linked, the next question asks more.
  const isNew = !doc.linkedTransferId;
  if (isNew && !(await confirmSheet({ title: 'Link invoice', message, confirmLabel: 'Link' }))) return false;
  // This comes before `String(txn.id)`, which would turn a missing id into the word "undefined"
  // and pass it on as a real one.
  if (!txn.id) {
    toastError('Transaction has no id to link to');
    return false;
  }
  const transferId = String(txn.id);
  // A payment that names no bank of its own is taken to be of the document's company.
  const bank = txn.bankMc ?? doc.managedClientId;
  const answer = await linkByHand(doc, bank, transferId, txn);
  // No answer differs from a refused one: nothing is reported, and the caller is told that nothing
  // was linked.
  if (!answer) return false;
  if (!answer.ok) {
    toastError(linkConflictMessage(answer));
  } else if (doc.documentType === 'proforma') {
    toast('Pro-forma linked — not valid for VAT filing; the final invoice is still needed');
    // Awaited, so that the caller redraws after the allocation and not before it.
    await autoAllocateProforma(bank, doc.id, transferId, txn, doc);
  } else {
    toast('Linked');
    await maybeOfferProformaSuccession(bank, doc.id, transferId);
  }
  return answer.ok;
}
