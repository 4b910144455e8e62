/** The company's papers, or a person's own. */
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { chip, wordsChip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { row, section } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { isLocked, isPersonalCard, itemKey } from '#shared/company/card/paths';
import type { CardDocument } from '#shared/company/card/records';
import { capitalize } from '#shared/text';
import { itemRow, items, orDash, statusNote } from '../../parts';
import type { CardContext } from '../context';
import { type Editor, editable, itemForm } from '../editors';
import { noteAt, opener, pendingChip, removeLink, saveItem, verifiedChip } from '../lines';
import { documentDetails, expiryWords, registrationName } from '../words';

const LIST = 'documents';
const READING = 'Reading the document…';

const DOC_TYPES = [
  { value: 'incorporation', label: 'Certificate of incorporation' },
  { value: 'vat_tax', label: 'VAT or tax certificate' },
  { value: 'ubo', label: 'Beneficial owners' },
  { value: 'banking', label: 'Bank letter' },
  { value: 'other', label: 'Other' },
];

/**
 * A person has no incorporation or beneficial owners, so those two are dropped from the company's
 * kinds. What remains is identity, proof of address, VAT or tax, bank letter and other.
 */
const PERSONAL_DOC_TYPES = [
  { value: 'identity', label: 'ID or passport' },
  { value: 'proof_of_address', label: 'Proof of address' },
  ...DOC_TYPES.filter(({ value }) => value !== 'incorporation' && value !== 'ubo'),
];

/**
 * Looks through both lists, whichever card it is. A kind in neither is made readable:
 * `board_minutes` becomes “Board minutes”.
 */
function docTypeWord(kind: string): string {
  const known = [...DOC_TYPES, ...PERSONAL_DOC_TYPES].find(({ value }) => value === kind);
  return known?.label ?? capitalize(kind.replaceAll('_', ' '));
}

export function documents(context: CardContext): HTMLElement {
  const { card, mode, can } = context.view;
  const rows = (card.documents ?? []).map((paper) => docRow(context, paper));
  const none = isPersonalCard(card)
    ? 'No documents yet. Add your ID or a proof of address — they stay with your personal account.'
    : 'No company documents yet. Add the certificate of incorporation or a VAT certificate — what it says fills the card’s gaps.';
  const subtitle = mode === 'live' && 'PDF, JPEG or PNG, up to 15 MB. A verified document stays on the card.';
  // One element for two uses: it is placed at the end of the section, and `addRow` writes to it
  // directly while a document is being read.
  const note = statusNote(context.adding.note);
  return section(
    { title: 'Documents', subtitle },
    rows.length > 0 ? items(rows) : muted(none),
    can.docs ? addRow(context, note) : muted(can.docsWhy || 'Your role doesn’t add documents.'),
    note,
  );
}

/**
 * The choice, the note and the busy mark live in `context.adding`, not in these elements, so a
 * repaint in the middle of an upload draws them as they were.
 */
function addRow(context: CardContext, note: HTMLElement): HTMLElement {
  const { mcId, adding } = context;

  async function add(): Promise<void> {
    // Written in both places on purpose: the state is for the next paint, the element for now, as
    // nothing repaints until the answer is there.
    Object.assign(adding, { isBusy: true, note: READING });
    note.textContent = READING;
    try {
      // The answer can be empty. Then the note is cleared, and neither the view nor the other
      // screens hear of a change.
      const answer = await bridge.companyCardDocAdd(mcId, { docType: adding.docType });
      adding.note = answer?.words ?? '';
      if (answer) {
        // Set directly and not through `show`, because the paint at the end runs in every case.
        context.view = answer.view;
        context.announce();
      }
    } catch (error) {
      adding.note = ipcErrorText(error);
    }
    // Reached after a failure too, since the catch above keeps the error as a note. Left out, the
    // button would be drawn disabled from then on.
    adding.isBusy = false;
    note.textContent = adding.note;
    context.paint();
  }

  // The screen starts with “other”, which is in both lists, so the first choice is valid for a
  // person and for a company.
  const kinds = select(isPersonalCard(context.view.card) ? PERSONAL_DOC_TYPES : DOC_TYPES, {
    label: 'What kind of document',
    value: adding.docType,
    attributes: { 'data-key': 'document kind' },
    onChange: (docType) => Object.assign(adding, { docType }),
  });
  const attributes = { 'data-key': 'add document' };
  return row(
    { class: 'cc-add' },
    kinds,
    button('Add document…', { disabled: adding.isBusy, onClick: add, attributes }),
  );
}

/**
 * The kind is left out when the name already says it, capitals aside: a paper named “bank letter”
 * gets no “Bank letter” chip. A local paper is said to be missing from the card only when the card
 * is live.
 */
function docChips(context: CardContext, paper: CardDocument, key: string): Content {
  const kind = docTypeWord(paper.doc_type);
  const expiry = expiryWords(paper.expiry_date, now());
  const here = context.view.mode === 'live' ? 'On this Mac — not on the card yet' : 'On this Mac';
  return [
    kind.toLowerCase() !== paper.name.toLowerCase() && chip(kind),
    verifiedChip(context, key, paper.verification_status),
    paper.local && chip(here, 'warn', { title: 'Kept on this Mac; it goes to the company card with the next sync.' }),
    expiry && wordsChip(expiry),
    pendingChip(context, key),
  ];
}

function docRow(context: CardContext, paper: CardDocument): HTMLElement {
  const { mcId, view } = context;
  const key = itemKey(LIST, paper.ref);
  // A lock takes away “Details” and “Remove”, but the file can still be opened.
  const isOpen = !isLocked(view.card, key);
  const question = {
    title: `Remove “${paper.name}”?`,
    message: paper.local
      ? 'It goes from this Mac’s company record.'
      : `It goes from the company card on ${SERVICE_NAME}, with its file.`,
  };

  // A refusal comes back as an answer with `ok` false, so it can be told in a toast. Opening
  // changes nothing on the card, hence no paint.
  async function openFile(): Promise<void> {
    const answer = await orRefusal(bridge.companyCardDocOpen(mcId, paper.ref));
    if (!answer.ok) toastError(answer.error, 'Could not open it');
  }

  // The answer carries the card without the paper, so it is shown at once with no second read; the
  // announcement then tells the other screens.
  async function remove(): Promise<void> {
    const answer = await bridge.companyCardDocRemove(mcId, paper.ref);
    toast(answer.words);
    context.show(answer.view);
    context.announce();
  }

  // Each link has its own condition. A paper kept on this Mac, on a live card, can be removed by
  // someone who may change documents, but has no “Details”: those can be edited only once it is on
  // the card.
  const resting = (open: () => void) =>
    itemRow(
      [orDash(paper.name), docChips(context, paper, key)].flat(),
      documentDetails(paper),
      [
        (paper.has_file || paper.external_url) && linkButton('Open', openFile),
        isOpen && view.can.edit && view.mode === 'live' && !paper.local && opener('Details', key, open),
        isOpen && view.can.docs && removeLink(question, remove),
      ],
      noteAt(context, key),
    );
  return editable(context, key, resting, (editor) => docForm(context, editor, paper));
}

function docForm(context: CardContext, editor: Editor, paper: CardDocument): HTMLElement {
  // Offers the card's tax registrations by ref, so that a certificate can be tied to one. With no
  // registrations the field is left out; otherwise a dash stands for none.
  const registrations = context.view.card.tax.registrations.map((registration) => ({
    value: registration.ref,
    label: registrationName(registration),
  }));
  return itemForm(editor, {
    title: paper.name || 'Document',
    fields: [
      { key: 'name', label: 'Name', value: paper.name, wide: true },
      { key: 'doc_type', label: 'Kind', value: paper.doc_type, input: 'select', choices: DOC_TYPES },
      { key: 'document_number', label: 'Number', value: paper.document_number },
      { key: 'issue_date', label: 'Issued', value: paper.issue_date, input: 'date' },
      { key: 'expiry_date', label: 'Expires', value: paper.expiry_date, input: 'date' },
      registrations.length > 0 && {
        key: 'fiscal_registration_ref',
        label: 'For the registration',
        value: paper.fiscal_registration_ref,
        input: 'select',
        choices: [{ value: '', label: '—' }, ...registrations],
      },
    ],
    // Refuses a name that comes as null, which is an emptied one. A name missing from the values
    // passes, so other fields can be saved without touching it.
    objection: ({ name }) => (name === null ? 'A document needs a name.' : null),
    save: (changed) => saveItem(context, LIST, paper.ref, changed),
  });
}
