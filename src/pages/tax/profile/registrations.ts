/*
 * Builds an editable list of VAT registrations, a row of fields for each, with a VIES check of the
 * number in the row. The entries live in one Set: a row writes into its own entry as a person
 * types, and removing the row takes the entry out of the Set. Nothing is saved here. The caller
 * places the element, can ask whether a country is missing, and reads the entries back.
 */
import { Plus } from 'lucide';
import type { VatRegistration } from '#core/vat/profile/record';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { select, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { trimmedOrNull } from '#shared/values';
import { countryInput } from '../parts';
import { choicesOf, countryTyped } from '../words';
import { FILING, freshViesLine, REGISTRATION_KIND, storedViesLine } from './words';

/**
 * The three go together, so that no date or consultation number outlives the verdict it belongs
 * to.
 */
const NEVER_CHECKED = { viesValid: null, viesCheckedAt: null, viesConsultation: null };

const EMPTY: VatRegistration = {
  country: '',
  vatNumber: null,
  kind: 'non_established',
  validFrom: null,
  validTo: null,
  filing: null,
  primary: false,
  derived: false,
  ...NEVER_CHECKED,
};

/** Writes what is entered straight into the registration. */
function registrationRow(companyId: number, entry: VatRegistration, onRemove: () => void): HTMLElement {
  // Changes the very object that the Set holds. Were the entry replaced by a new one, read() would
  // still return the old values.
  const set = (change: Partial<VatRegistration>) => void Object.assign(entry, change);
  const viesLine = el('span', { class: 'k-muted', role: 'status' }, storedViesLine(entry));
  const number = textInput({
    label: 'VAT number',
    placeholder: 'VAT number',
    value: entry.vatNumber ?? '',
    attributes: { spellcheck: 'false' },
    onInput(typed) {
      // What VIES said of one number is no proof of another.
      set({ vatNumber: trimmedOrNull(typed), ...NEVER_CHECKED });
      viesLine.textContent = '';
    },
  });
  // A date that is cleared arrives as an empty string and is kept as null.
  const day = (label: string, key: 'validFrom' | 'validTo') =>
    el(
      'label',
      { class: 'k-row' },
      muted(label),
      textInput({ type: 'date', value: entry[key] ?? '', onInput: (typed) => set({ [key]: typed || null }) }),
    );

  async function check(): Promise<void> {
    const asked = number.value;
    const answer = await bridge.vatViesCheck(companyId, asked).catch(() => null);
    if (!answer?.ok) return toastError(answer?.error, 'VIES did not answer');
    // The number can be edited while VIES is still answering. An answer about the earlier text is
    // dropped, as it would otherwise be stored beside a number it says nothing of.
    if (number.value !== asked) return;
    set({ viesValid: answer.valid, viesCheckedAt: answer.checkedAt, viesConsultation: answer.consultation });
    viesLine.textContent = freshViesLine(answer);
  }

  return row(
    { wrap: true, class: 'tax-registration' },
    row(
      {},
      countryInput({
        label: 'Country',
        value: entry.country,
        onInput: (typed) => set({ country: countryTyped(typed) }),
      }),
      number,
    ),
    select(choicesOf(REGISTRATION_KIND), { label: 'Kind', value: entry.kind, onChange: (kind) => set({ kind }) }),
    row({ wrap: true }, day('from', 'validFrom'), day('to', 'validTo')),
    select(choicesOf(FILING), {
      label: 'Filing',
      value: entry.filing ?? '',
      // The empty option means that no filing period is set, which the record holds as null.
      onChange: (filing) => set({ filing: filing || null }),
    }),
    button('Check with VIES', { onClick: check }),
    button('Remove', { kind: 'quiet', onClick: onRemove }),
    viesLine,
  );
}

/** Edits a copy, so that a form that is closed unsaved changes nothing. */
export function registrationsEditor(
  companyId: number,
  stored: readonly VatRegistration[],
): { element: HTMLElement; read(): VatRegistration[]; lacksCountry(): boolean } {
  // Entries are told apart by identity, so two rows with the same values both stay. The order is
  // that of the rows, as both grow at the end.
  const entries = new Set<VatRegistration>();
  const add = button('Add a registration', {
    icon: Plus,
    onClick: () =>
      append({ ...EMPTY, primary: entries.size === 0 })
        .querySelector('input')
        ?.focus(),
  });
  const element = stack({ gap: 2 }, add);

  function append(entry: VatRegistration): HTMLElement {
    const line = registrationRow(companyId, entry, () => {
      entries.delete(entry);
      line.remove();
      // The button that had the focus is gone with its row.
      add.focus();
    });
    entries.add(entry);
    add.before(line);
    return line;
  }

  for (const entry of stored) append({ ...entry });
  return {
    element,
    // An entry counts only with a country of two characters; a new row left untouched is dropped
    // here.
    read: () => [...entries].filter(({ country }) => country.length === 2),
    /** Without its country a registration is not saved, and one that names a number must not be lost so. */
    lacksCountry: () => [...entries].some(({ country, vatNumber }) => (country ? country.length !== 2 : vatNumber)),
  };
}
