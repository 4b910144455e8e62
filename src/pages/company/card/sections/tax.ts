/** The company's tax registrations, or the person's tax residence. */
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { section } from '#pages/kit/layout';
import { strong } from '#pages/kit/text';
import { isLocked, isPersonalCard, itemKey } from '#shared/company/card/paths';
import type { CardRegistration } from '#shared/company/card/records';
import { joinPresent } from '#shared/text';
import { type JsonRecord, text } from '#shared/values';
import { itemRow, items } from '../../parts';
import type { CardContext } from '../context';
import { type Editor, editable, itemForm } from '../editors';
import {
  adder,
  deleteItem,
  fieldLine,
  noteAt,
  opener,
  pendingChip,
  pointer,
  removeLink,
  saveItem,
  verifiedChip,
} from '../lines';
import { registrationName, registrationWords } from '../words';

/**
 * The path of the list for saves, deletions and new items, and the first part of each
 * registration's key.
 */
const LIST = 'tax.registrations';
const STATUSES = [
  { value: 'active', label: 'Active' },
  { value: 'inactive', label: 'Inactive' },
];
/**
 * Read-only because the number follows from the primary registration; it is changed there, or by
 * making another one primary.
 */
const ON_INVOICES = {
  label: 'On invoices',
  hint: 'The VAT number invoices print — always the primary registration’s.',
  readOnly: true,
};

/**
 * A person has a country and a number. A company has either its list of registrations or, when the
 * list is empty or the card is not live, the single fields in its place.
 */
export function tax(context: CardContext): HTMLElement {
  const { card, mode } = context.view;
  const country = fieldLine(context, 'tax.tax_country', { input: 'country' });
  const taxNumber = fieldLine(context, 'tax.tax_number');
  if (isPersonalCard(card)) return section({ title: 'Tax' }, country, taxNumber);
  const isLive = mode === 'live';
  const isListed = isLive && card.tax.registrations.length > 0;
  // With an empty list the single fields above already stand for one country, so the button speaks
  // of another one.
  const addLabel = isListed ? 'Add a tax registration' : 'Add a tax registration in another country';
  return section(
    { title: 'Tax' },
    isListed
      ? items(card.tax.registrations.map((registration) => regRow(context, registration)))
      : [fieldLine(context, 'tax.vat_number'), isLive && taxNumber, country],
    isLive && adder(context, LIST, addLabel, (editor) => regForm(context, editor)),
    isLive && fieldLine(context, 'tax.invoice_vat', ON_INVOICES),
    pointer(
      context,
      'VAT settings (what the company does, its right to deduct) → Tax › VAT',
      'vat',
      'Open Tax › VAT from the company’s tabs',
    ),
  );
}

/**
 * The primary registration can't be removed, nor made primary again; another has to take its place
 * first. A locked one loses “Edit” and “Remove”, yet can still be made primary.
 */
function regRow(context: CardContext, item: CardRegistration): HTMLElement {
  const { ref, country, status, is_primary: isPrimary } = item;
  const key = itemKey(LIST, ref);
  const isOpen = !isLocked(context.view.card, key);
  const { number, details } = registrationWords(item);
  // The question names the registration when it has a name to give, so that the person sees which
  // one goes.
  const message = registrationName(item) || 'This tax registration goes from the card.';
  const remove = () => deleteItem(context, LIST, ref);
  // Drawn while the form is closed; `open` swaps the row for the form. An active status goes
  // unsaid, and any other shows as a chip.
  const resting = (open: () => void) =>
    itemRow(
      [
        strong(country || '—'),
        number,
        isPrimary && chip('Primary', 'ok'),
        status && status !== 'active' && chip(status),
        verifiedChip(context, key, item.verification_status),
        pendingChip(context, key),
      ],
      details,
      context.view.can.edit && [
        !isPrimary && linkButton('Make primary', () => saveItem(context, LIST, ref, { is_primary: true })),
        isOpen && opener('Edit', key, open),
        isOpen && !isPrimary && removeLink({ title: 'Remove this registration?', message }, remove),
      ],
      noteAt(context, key),
    );
  // The same key serves the editor, the lock, the note and the chips, so all of them speak of this
  // one registration.
  return editable(context, key, resting, (editor) => regForm(context, editor, item));
}

/**
 * Gives the words that hold back a save, or null to let it through.
 */
function objectionTo(changed: JsonRecord, isNew: boolean): string | null {
  // One of the three is enough: a new registration with just a country passes. An existing one is
  // not asked, as its form may hand over none of them.
  if (isNew && !changed.vat_number && !changed.tax_number && !changed.country) {
    return 'A new registration needs a VAT number, a tax number or a country.';
  }
  // Compared as text, which works for dates written year first: “2024-03-01” sorts before
  // “2024-05-01”, so a start in May with an end in March is refused. The same day for both passes,
  // and so does a missing end.
  const [from, to] = [text(changed.valid_from), text(changed.valid_to)];
  return from && to && to < from ? '“Valid to” can’t be before “valid from”.' : null;
}

/**
 * Adds a registration when `item` is absent and edits it otherwise. A registration without a
 * status is shown as active.
 */
function regForm(context: CardContext, editor: Editor, item?: CardRegistration): HTMLElement {
  // The first registration starts ticked as primary, since there is no other. One that is already
  // primary has no box, so this form can't leave the company without a primary by unticking it.
  const isFirst = context.view.card.tax.registrations.length === 0;
  return itemForm(editor, {
    title: item ? joinPresent(['Tax registration', item.country]) : 'A new tax registration',
    fields: [
      { key: 'country', label: 'Country (two letters)', value: item?.country, input: 'country' },
      { key: 'vat_number', label: 'VAT number', value: item?.vat_number },
      { key: 'tax_number', label: 'Tax number', value: item?.tax_number },
      { key: 'tax_scheme', label: 'Scheme', value: item?.tax_scheme },
      { key: 'local_legal_name', label: 'Legal name there', value: item?.local_legal_name, wide: true },
      { key: 'local_address', label: 'Address there', value: item?.local_address, input: 'multiline', wide: true },
      { key: 'valid_from', label: 'Valid from', value: item?.valid_from, input: 'date' },
      { key: 'valid_to', label: 'Valid to', value: item?.valid_to, input: 'date' },
      { key: 'status', label: 'Status', value: item?.status || 'active', input: 'select', choices: STATUSES },
      !item?.is_primary && {
        key: 'is_primary',
        label: 'The primary — printed on invoices',
        value: isFirst,
        input: 'check',
      },
    ],
    objection: (changed) => objectionTo(changed, !item),
    // The ref is missing for a new registration, which makes this save an addition.
    save: (changed) => saveItem(context, LIST, item?.ref, changed),
  });
}
