/*
 * Builds the form that adds an asset to the register or edits one. The fields start from the held
 * asset or from blanks, and the chosen kind renames the reference field. On a save, recordForm
 * gets the typed texts through check, which hands them to the model for a body or an objection.
 */
import type { NetworkRecord } from '#core/sharing/records/local';
import { amountInput, field, fieldGrid, select, textArea, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import type { Balances } from '#shared/balances';
import { FOCUSED_FIRST, type RecordScreen, recordForm } from '../record-parts';
import { type Asset, CATEGORIES, type Category, centsText, checkAsset, currencyChoices, GROUPS } from './model';

/**
 * Keeps the record next to the fields read from it, since editing and removing need the record
 * itself.
 */
export interface HeldAsset extends Asset {
  stored: NetworkRecord;
}

export interface AssetForm {
  /** Null while adding. */
  recordId: string | null;
}

export function renderForm(screen: RecordScreen<AssetForm>, balances: Balances, edited: HeldAsset | null): HTMLElement {
  const startsAs = edited?.category ?? 'tender';
  const kinds = CATEGORIES.map((value) => ({ value, label: GROUPS[value].title }));
  const category = select(kinds, { value: startsAs, onChange: nameReference });
  const name = textInput({ value: edited?.name, placeholder: 'e.g. Williams 505 tender', attributes: FOCUSED_FIRST });
  const identifier = textInput({ value: edited?.identifier ?? '' });
  const reference = field('', identifier);
  // Null is an unset value and leaves the field empty; 0 is a value and shows as "0".
  const cents = edited?.valueCents ?? null;
  const value = amountInput({ value: cents === null ? '' : centsText(cents), placeholder: 'e.g. 185000.00' });
  // The select gets no starting value and so relies on the order: currencyChoices puts the asset's
  // own currency, or else the default, first.
  const currencies = currencyChoices(edited?.currency ?? null, balances).map((code) => ({ value: code, label: code }));
  const currency = select(currencies, { label: 'Currency' });
  const acquired = textInput({ type: 'date', value: edited?.acquiredOn ?? '' });
  const notes = textArea({
    rows: 2,
    value: edited?.notes ?? '',
    placeholder: 'Anything worth keeping with it — insurer, location, condition',
  });

  // Changes the wording around the identifier but not its text, so what was typed survives a
  // change of kind.
  function nameReference(chosen: Category): void {
    reference.querySelector('label')?.replaceChildren(GROUPS[chosen].reference);
    identifier.placeholder = GROUPS[chosen].hint;
  }

  const check = () =>
    checkAsset({
      category: category.value,
      name: name.value,
      identifier: identifier.value,
      value: value.value,
      currency: currency.value,
      // A half-typed date reads as empty, and would be dropped without a word.
      acquired: acquired.validity.badInput ? 'incomplete' : acquired.value,
      notes: notes.value,
    });

  // onChange runs only when the kind is changed; until this call the reference field has an empty
  // label.
  nameReference(startsAs);
  return recordForm(
    screen,
    {
      label: edited ? `Edit ${edited.name}` : 'Add an asset',
      saveLabel: edited ? 'Save' : 'Add to the register',
      kind: 'asset',
      stored: edited?.stored ?? null,
      fields: { name, value, acquired },
      check,
    },
    fieldGrid(
      2,
      field('Kind', category),
      field('Name', name),
      reference,
      field('Value', row({ class: 'cr-value' }, value, currency)),
      field('Acquired', acquired),
      field('Notes', notes, { wide: true }),
    ),
    muted('The value stays in its own currency — it is never converted or added to another currency.'),
  );
}
