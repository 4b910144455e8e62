/** The accountant who receives the tax packs. */
import type { Accountant } from '#core/statements/accountant';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { type Child, el } from '#pages/kit/el';
import { field, fieldGrid, textInput } from '#pages/kit/field';
import { sinceOpened } from '#pages/kit/opened';
import type { SheetHandle } from '#pages/kit/sheets';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { joinPresent } from '#shared/text';
import { trimmedOrNull } from '#shared/values';
import { countryInput, typedCountry } from '../parts';

/**
 * The button reads "Edit" or "Add" by the same test that chooses the text, so the two can't
 * disagree. The tooltip prefers the notes and otherwise repeats the text, which may be cut short
 * on the line.
 */
export function accountantLine(accountant: Accountant | null, onEdit: () => void): Child[] {
  const named = accountant && joinPresent([accountant.firm, accountant.contact, accountant.email]);
  return [
    muted('Accountant'),
    named
      ? el('span', { class: 'k-truncate', title: accountant.notes ?? named }, named)
      : muted('No accountant on file —'),
    linkButton(named ? 'Edit' : 'Add', onEdit),
  ];
}

interface FormOptions {
  mcId: number;
  accountant: Accountant | null;
  /**
   * Used only while `accountant` is null.
   */
  homeCountry: string | null;
  /**
   * Gets the bridge's answer, not the values as typed.
   */
  onSaved(accountant: Accountant): void;
}

export function openAccountantForm({ mcId, accountant, homeCountry, onSaved }: FormOptions): SheetHandle {
  const input = (key: keyof Accountant, placeholder: string, type?: string) =>
    textInput({ value: accountant?.[key] ?? '', placeholder, type, attributes: { spellcheck: 'false' } });
  const firm = input('firm', 'Accounting firm');
  const contact = input('contact', 'Contact person');
  const email = input('email', 'name@accountants.example', 'email');
  // The home country is only proposed for a new accountant. An existing one without a country
  // keeps an empty field, so that editing something else does not slip a country in.
  const country = countryInput({ value: (accountant ? accountant.country : homeCountry) ?? '', placeholder: 'ISO-2' });
  const notes = input('notes', 'Portal, preferred format, deadlines…');

  // The inputs are read inside a function, so that `save` gets what they hold at that moment.
  // Blank optional fields become null; `firm` stays a string, as the submit check below has
  // already refused an empty one.
  const values = sinceOpened(accountant, () => ({
    firm: firm.value.trim(),
    contact: trimmedOrNull(contact.value),
    email: trimmedOrNull(email.value),
    country: typedCountry(country) || null,
    notes: trimmedOrNull(notes.value),
  }));

  // `onSaved` runs only once the bridge has answered; a failure rejects the promise that the form
  // sheet was given.
  async function save(): Promise<void> {
    onSaved(await bridge.taxesAccountantSet(mcId, values()));
  }

  return formSheet({
    title: accountant ? 'Edit accountant' : 'Add your accountant',
    note: 'Who receives the tax packs. The email is used to draft the covering message when you prepare a period — nothing is sent on its own.',
    width: 540,
    body: fieldGrid(
      2,
      field('Firm', firm),
      field('Contact', contact),
      field('Email', email),
      field('Country (ISO-2)', country),
      field('Notes', notes, { wide: true }),
    ),
    // A firm of nothing but spaces counts as missing. The refusal names its field, and the bridge
    // is not called.
    onSubmit: () => (firm.value.trim() ? save() : { error: 'Accountant firm name is required', field: firm }),
  });
}
