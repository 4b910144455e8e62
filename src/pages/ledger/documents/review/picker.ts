/** One document's reading in full, with the payments that may be its own. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { can } from '#pages/companies/access';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, markBusy } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el, fill } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { row, spacer, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { table } from '#pages/kit/table';
import { eyebrow, muted, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { companyOf } from '#pages/navigation/routes';
import type { StoredTransaction } from '#shared/bank-records';
import { moneyDirectionOf } from '#shared/document-kinds';
import { docWriteMode } from '../chain/context';
import { correctFigures } from '../figures';
import { askAgain } from '../force';
import { openDocumentFile } from '../open-file';
import { candidateRow } from './candidate';
import { foldedPapers } from './folded';
import { type Candidate, confidenceMark, summaryFields } from './model';
import './review.css';
import { isLinkedTo, linkedBankOf, unlinkFrom } from '../links';

type Refresh = () => Promise<void>;

/** `onChanged` runs when the picker closes, if the document was changed in it. */
export async function openCandidatesPicker(
  opened: StoredDocument,
  transactions: StoredTransaction[],
  onChanged?: () => unknown,
): Promise<void> {
  // The suggestions come from the transactions passed in when the picker was opened, also after a
  // refresh. Payments loaded since then are not among them.
  const findCandidates = () => bridge.invoiceFindCandidates(opened.id, transactions);
  // Awaited before the sheet is made, so a failed search rejects without leaving an empty sheet
  // open.
  const first = await findCandidates();
  const surface = sheetSurface({ title: 'Reconcile invoice', width: 640, height: 660 });
  // Shared by `refresh` and `leaveDeleted`, and read once, when the sheet closes.
  let changed = false;

  // Rebuilds head, footer and body from one document. The handlers made here hold on to that
  // document, so after a change all three have to be drawn again, or a button would act on the old
  // state.
  function draw(doc: StoredDocument, candidates: Candidate[]): void {
    fill(surface.actions, headActions(doc, refresh));
    fill(surface.footer, footer(surface, doc, leaveDeleted));
    fill(
      surface.root,
      withoutAmount(doc, refresh),
      summary(doc),
      vatBreakdown(doc),
      linkedLine(doc, refresh),
      foldedPapers(doc.id, mayChange(), refresh),
      matches(doc, candidates, refresh),
    );
  }

  async function refresh(): Promise<void> {
    // Set before the reads: the change has already been made when this runs, and `onChanged` must
    // hear of it even if reading the document again fails.
    changed = true;
    // Read anew instead of patched, since an action here can change the reading, the link and the
    // folded papers. A document that is gone closes the sheet.
    const doc = await bridge.invoiceGet(opened.id);
    if (doc) draw(doc, await findCandidates());
    else surface.close();
  }

  function leaveDeleted(): void {
    // This must come before the close, which runs the handler that looks at `changed`.
    changed = true;
    surface.close();
  }

  surface.onEscape(() => {});
  surface.onClose(() => changed && onChanged?.());
  draw(opened, first);
}

/**
 * Decides whether anything can be changed from this picker at all. `mayCorrect` adds the person's
 * right in the document's own company.
 */
function mayChange(): boolean {
  return docWriteMode() === 'full';
}

/** The crew only send receipts. What these say is for those who keep the books. */
function mayCorrect({ managedClientId }: StoredDocument): boolean {
  // Both are needed: the page's write mode, and the right in the company that the document belongs
  // to, which need not be the one on screen.
  return mayChange() && can(managedClientId, 'docs.add');
}

/**
 * A right to draft payments is enough, as well as one to execute them.
 */
function mayPay({ managedClientId }: StoredDocument): boolean {
  return can(managedClientId, 'payments.execute') || can(managedClientId, 'payments.draft');
}

/**
 * A document without a total gets no "Correct…" here, because `withoutAmount` offers the same form
 * in its banner. "Check again" needs an earlier check, which `aiCheckStatus` shows.
 */
function headActions(doc: StoredDocument, refresh: Refresh): Content {
  const { text, tone } = confidenceMark(doc.confidence);
  const older = 'Read by an earlier version of Tolvik’s reader — it stays as it is until you read it again';
  return [
    doc.readingOlder && chip('Older reading', 'warn', { title: older }),
    chip(text, tone),
    mayCorrect(doc) && readAgainButton(doc.id, refresh),
    mayCorrect(doc) && doc.aiCheckStatus && checkAgainButton(doc.id, refresh),
    mayCorrect(doc) &&
      doc.total !== null &&
      button('Correct…', {
        size: 'small',
        title: 'Type what the document says',
        onClick: () => correct(doc, refresh),
      }),
  ];
}

async function correct(doc: StoredDocument, refresh: Refresh): Promise<void> {
  // A form that was left without a result changes nothing, so the picker is not marked as changed
  // either.
  if (await correctFigures(doc)) await refresh();
}

/** No payment can be found for a document without an amount. */
function withoutAmount(doc: StoredDocument, refresh: Refresh): Child {
  // A total of 0 is an amount that was read, so it brings no banner.
  if (doc.total !== null || !mayChange()) return null;
  const title = 'Its amount could not be read';
  // A person who may change things here but may not correct this company's documents learns who
  // can, and gets no button.
  if (!mayCorrect(doc)) return banner({ tone: 'warn', title, text: 'Whoever keeps the company’s books types it.' });
  return banner({
    tone: 'warn',
    title,
    text: 'Type what the document says, and its payment can be found.',
    actions: button('Add its figures…', { kind: 'primary', onClick: () => correct(doc, refresh) }),
  });
}

function readAgainButton(invoiceId: number, refresh: Refresh): HTMLElement {
  return button('Read again', {
    size: 'small',
    title: 'Tolvik’s AI reads this document once more (about 3 cents); the other devices see the new reading',
    async onClick(control) {
      const agreed = await confirmSheet({
        title: 'Read this document again?',
        message:
          'Tolvik’s AI reads the file once more — a few cents. The new reading replaces this one on every device.',
        confirmLabel: 'Read again',
      });
      if (!agreed) return;
      // The button turns busy only after the person has agreed, so a cancelled question does not
      // show "Reading…". That is why it is marked by hand here, where `checkAgainButton`, which
      // asks nothing first, just names a `busyLabel`.
      const rest = markBusy(control, 'Reading…');
      // `finally` restores the button whether the reading succeeds, is refused or throws. Without
      // it a failure would leave the button busy.
      if (!(await askAgain({ task: 'read.doc', invoiceId }, 'Could not read it again').finally(rest))) return;
      toast('Read again');
      await refresh();
    },
  });
}

function checkAgainButton(invoiceId: number, refresh: Refresh): HTMLElement {
  return button('Check again', {
    size: 'small',
    title: 'Tolvik’s AI compares this document with its record once more (a few cents)',
    busyLabel: 'Checking…',
    async onClick() {
      // A result that is not truthy ends it here, with no toast of success and no redraw.
      if (!(await askAgain({ task: 'check.doc', invoiceId }, 'Could not check it again'))) return;
      toast('Checked again');
      await refresh();
    },
  });
}

function summary(doc: StoredDocument): HTMLElement {
  // A null and an empty string both become a dash, so the fields keep their places from one
  // document to the next.
  const fields = summaryFields(doc).map(([label, value]) =>
    el('div', {}, el('dt', {}, label), el('dd', {}, truncated(value || '—'))),
  );
  return el('dl', { class: 'reading-summary' }, fields);
}

function vatBreakdown({ vatLines, currency }: StoredDocument): Child {
  // With one line or none there is nothing to break down, and the VAT row of the summary stands
  // alone.
  if (vatLines.length < 2) return null;
  return stack(
    { gap: 1 },
    eyebrow('VAT breakdown'),
    table({
      label: 'VAT breakdown',
      dense: true,
      rows: vatLines,
      columns: [
        { title: 'Rate', grow: true, cell: ({ rate }) => `${rate}%` },
        { title: 'Taxable base', numeric: true, cell: ({ taxable }) => fmtMoney(taxable, currency) },
        { title: 'VAT', numeric: true, cell: ({ tax }) => fmtMoney(tax, currency) },
      ],
    }),
  );
}

function linkedLine(doc: StoredDocument, refresh: Refresh): Child {
  const { linkedTransferId } = doc;
  if (!linkedTransferId) return null;
  const onClick = async () => {
    // The bank is worked out from the same document as the transfer id, because an id alone does
    // not say at which bank the payment is.
    await unlinkFrom(linkedBankOf(doc), linkedTransferId, doc.id);
    toast('Unlinked');
    await refresh();
  };
  return row(
    { class: 'reading-linked' },
    chip('Linked', 'ok'),
    truncated(`Linked to transaction ${linkedTransferId}`),
    spacer(),
    mayCorrect(doc) && button('Unlink', { size: 'small', attributes: { id: 'inv-unlink' }, onClick }),
  );
}

/** A bank's statement, or an export for the auditors. */
const isOfNoPayment = (doc: StoredDocument) => doc.total === null && moneyDirectionOf(doc) === null;

/**
 * Lists the payments that the document could be linked to, apart from the one it has. The list
 * stays for a document that is already linked, so that a person can move it to another payment.
 */
function matches(doc: StoredDocument, candidates: Candidate[], refresh: Refresh): Child {
  if (!mayChange() || isOfNoPayment(doc)) return null;
  // A candidate without a bank is compared under the document's own company, the same fallback
  // that linking uses.
  const others = candidates.filter(({ txn }) => !isLinkedTo(doc, txn.bankMc ?? doc.managedClientId, String(txn.id)));
  // The reason for an empty list is chosen by what fits best. Being linked comes first, then
  // lacking the right to read transactions, and the hint to load more is left for the rest.
  let none = 'No suggested matches. Load more transactions in Banking, then try again.';
  if (doc.linkedTransferId) none = 'No suggested matches in the loaded transactions.';
  else if (!can(doc.managedClientId, 'txn.read')) none = 'Whoever keeps the company’s books matches it to its payment.';
  return stack(
    { gap: 1 },
    eyebrow(doc.linkedTransferId ? 'Other suggested matches' : 'Suggested matches'),
    others.length > 0 ? list(others.map((candidate) => candidateRow(doc, candidate, refresh))) : muted(none),
    mayCorrect(doc) && !doc.linkedTransferId && dismissal(doc, refresh),
  );
}

/** Nobody looks for a payment of a dismissed document, which can still be linked to one. */
function dismissal(doc: StoredDocument, refresh: Refresh): HTMLElement {
  // These words replace the button alone. The suggestions above them keep working.
  if (doc.linkedBy === 'dismissed') return muted('Dismissed: it belongs to no payment.');
  return button('Dismiss', {
    kind: 'quiet',
    size: 'small',
    title: 'It belongs to no payment of the company',
    async onClick() {
      // Null in place of a transfer id records that the document belongs to no payment.
      await bridge.reconcileResolve(doc.id, null);
      toast('Dismissed');
      await refresh();
    },
  });
}

function footer(surface: Surface, doc: StoredDocument, onDeleted: () => void): Content {
  const onDelete = () => deleteDocument(doc.id, onDeleted);
  // What a supplier credits is not paid to the supplier.
  const isOwed = moneyDirectionOf(doc) !== 'in' && !isOfNoPayment(doc);
  return [
    mayChange() && button('Delete', { kind: 'caution', attributes: { id: 'inv-delete' }, onClick: onDelete }),
    spacer(),
    isOwed && mayChange() && mayPay(doc) && payButton(doc),
    button('Preview', { onClick: () => openDocumentFile(doc.id) }),
    button('Done', { kind: 'primary', onClick: surface.close }),
  ];
}

async function deleteDocument(invoiceId: number, onDeleted: () => void): Promise<void> {
  const message =
    'Delete this parsed invoice? The original file will be removed too.\n\n' +
    'Both go from this Mac only. The company’s other devices keep the invoice, matched to no payment, and count it for VAT until it is deleted there too.';
  // The question comes before any call, so a no leaves the file and the record untouched.
  if (!(await confirmSheet({ title: 'Delete invoice', message, confirmLabel: 'Delete', danger: true }))) return;
  await bridge.invoiceDelete(invoiceId);
  toast('Deleted');
  // Runs last, because it closes the sheet. If the deletion throws, the picker stays open.
  onDeleted();
}

/**
 * Its own company pays: the person may have gone to another one before the document was read and shown. The button keeps its
 * place while unseen, so that those beside it do not jump when the settings answer.
 */
function payButton({ id: invoiceId, managedClientId }: StoredDocument): HTMLElement {
  const pay = button('Pay…', {
    async onClick() {
      // The payment form is loaded on the first press, so opening the picker does not have to wait
      // for it.
      (await import('#pages/payments/sheet/form')).openPaymentModal(companyOf(managedClientId), { invoiceId });
    },
  });
  pay.style.visibility = 'hidden';
  // The button is returned before the settings are known. If reading them fails, it counts as
  // payments being off and the button stays hidden.
  void bridge
    .getSettings()
    .catch(() => null)
    .then((settings) => settings?.payments_enabled && pay.style.removeProperty('visibility'));
  return pay;
}
