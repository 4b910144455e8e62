/** The registered address, and those at which the company trades. */
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { section } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { isPersonalCard, itemKey } from '#shared/company/card/paths';
import type { CardAddress } from '#shared/company/card/records';
import { joinPresent, oneLine } from '#shared/text';
import { itemRow, items, orDash, subheading } from '../../parts';
import type { CardContext } from '../context';
import { type Editor, editable, itemForm } from '../editors';
import { adder, deleteItem, fieldLine, noteAt, opener, pendingChip, removeLink, saveItem } from '../lines';

/**
 * The list's path on the card. It addresses the saves and deletions, and with an item's ref it
 * makes the key for that item's editor, note and pending chip.
 */
const LIST = 'addresses.list';
const INTRODUCTION =
  'The registered address is the one on the register; business addresses are where the company trades — the default prints on invoices.';

/**
 * Three shapes: a personal card and a card that is not live show just the registered address,
 * under different titles; a live company card adds the business addresses and the form for a new
 * one.
 */
export function addresses(context: CardContext): HTMLElement {
  const { card, mode } = context.view;
  const registered = fieldLine(context, 'addresses.registered', { input: 'multiline', show: oneLine });
  if (isPersonalCard(card)) return section({ title: 'Address' }, registered);
  if (mode !== 'live') return section({ title: 'Addresses' }, registered);
  const rows = card.addresses.list.map((address) => addressRow(context, address));
  return section(
    { title: 'Addresses', subtitle: INTRODUCTION },
    registered,
    subheading('Business addresses'),
    rows.length > 0 ? items(rows) : muted('No business address yet. The default one is the address invoices print.'),
    adder(context, LIST, 'Add a business address', (editor) => addressForm(context, editor)),
  );
}

function addressRow(context: CardContext, item: CardAddress): HTMLElement {
  const { ref, location, country, tax_name: taxName, tax_number: taxNumber, is_default: isDefault } = item;
  const key = itemKey(LIST, ref);
  // Put on one line for the row and for the question. When it is empty, the row shows a dash and
  // the question falls back to a general sentence.
  const address = oneLine(item.address ?? '');
  const question = { title: 'Remove this address?', message: address || 'This business address goes from the card.' };
  // The default address offers neither “Make default” nor “Remove”: another address has to be made
  // the default first. A tax name shows only along with a number, so “VAT” and “123” give “VAT
  // 123”, and “VAT” alone gives nothing.
  const resting = (open: () => void) =>
    itemRow(
      [orDash(address), isDefault && chip('Default · on invoices', 'ok'), pendingChip(context, key)],
      joinPresent([location, country, taxNumber && joinPresent([taxName, taxNumber], ' ')]),
      context.view.can.edit && [
        !isDefault && linkButton('Make default', () => saveItem(context, LIST, ref, { is_default: true })),
        opener('Edit', key, open),
        !isDefault && removeLink(question, () => deleteItem(context, LIST, ref)),
      ],
      noteAt(context, key),
    );
  // The row and its form share one key, so the “Edit” link in the resting row opens the form in
  // that row's place.
  return editable(context, key, resting, (editor) => addressForm(context, editor, item));
}

/**
 * Serves both cases: with `item` it edits that address, without it the form adds one.
 */
function addressForm(context: CardContext, editor: Editor, item?: CardAddress): HTMLElement {
  // The first address starts ticked as the default. With one already in the list, the box starts
  // empty. An address that is the default has no box, so it can't be unticked here.
  const isFirst = context.view.card.addresses.list.length === 0;
  return itemForm(editor, {
    title: item ? 'Business address' : 'A new business address',
    fields: [
      { key: 'address', label: 'Address', value: item?.address, input: 'multiline', wide: true },
      { key: 'location', label: 'Place', value: item?.location },
      { key: 'country', label: 'Country (two letters)', value: item?.country, input: 'country' },
      { key: 'tax_name', label: 'Tax name (e.g. VAT)', value: item?.tax_name },
      { key: 'tax_number', label: 'Tax number', value: item?.tax_number },
      !item?.is_default && {
        key: 'is_default',
        label: 'The default — prints on invoices',
        value: isFirst,
        input: 'check',
      },
    ],
    // Only a new address is held back for want of its text; an existing one may be saved when the
    // form hands over other fields alone.
    objection: ({ address }) => (item || address ? null : 'A new address needs the address itself.'),
    // Without an item there is no ref, and that is how a new address differs from a change to an
    // old one.
    save: (changed) => saveItem(context, LIST, item?.ref, changed),
  });
}
