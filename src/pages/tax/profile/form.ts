/*
 * Builds the form in which a person confirms a company's VAT profile, and saves it. The controls
 * themselves hold the values: companyFields and the registrations editor each return an element
 * with functions that read it, and nothing is copied out until save. Save first runs its checks,
 * stopping at the first that fails with a message, then sends the whole profile and calls done.
 * Some fields act on each other, so that a right to deduct does not stand beside an unticked
 * taxable business.
 */
import type { VatProfile, VatProfileInput } from '#core/vat/profile/record';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { UNREAD_DAY, unreadDay } from '#pages/kit/date-field';
import { type Child, type Content, el, uniqueId } from '#pages/kit/el';
import { select, textArea, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { sinceOpened } from '#pages/kit/opened';
import { bullets, muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { isKeyOf, isOneOf, trimmedOrNull } from '#shared/values';
import { countryInput, subhead, typedCountry } from '../parts';
import { choicesOf } from '../words';
import { registrationsEditor } from './registrations';
import { ACTIVITY, ARTICLE_148, DEDUCTION } from './words';

/**
 * Returns the label and its row as two separate children, so that both become direct children of
 * the fields' container.
 */
function labelled(label: string, control: HTMLElement, ...beside: Content[]): Child[] {
  // The label points at its control by id, so the id has to be unique even with several forms on
  // the page.
  control.id = uniqueId('vat-profile');
  return [el('label', { for: control.id }, label), row({ wrap: true }, control, ...beside)];
}

/**
 * Makes the fields about the company itself and returns three things: the element to show, read
 * for the present values, and isShare, which has to be asked before read can be relied on for the
 * percentage.
 */
function companyFields(profile: VatProfile) {
  const qualifies = profile.vesselQualifiesArt148;
  const seat = countryInput({ value: profile.establishment ?? '', placeholder: 'MT' });
  const taxable = checkbox('', { checked: profile.taxable }).input;
  const activity = select(choicesOf({ '': 'Not set', ...ACTIVITY }), { value: profile.activity ?? '' });
  // Choosing a right to deduct by hand ticks the taxable business through the same function that
  // typing a percentage does.
  const deduction = select(choicesOf(DEDUCTION), { value: profile.deduction, onChange: tickIfDeducting });
  const share = textInput({
    type: 'number',
    label: 'Pro-rata percentage',
    value: String(profile.proRataPct ?? ''),
    attributes: { min: 0, max: 100, step: 1 },
    onInput(typed) {
      // Beside "Full" it would count for nothing.
      if (typed) deduction.value = 'pro_rata';
      // Called by hand because setting a select's value from code fires no change event. Clearing
      // the percentage leaves the chosen deduction as it is.
      tickIfDeducting();
    },
  });
  /** Only a taxable business deducts. Before its VAT number is known, Tolvik takes a company for none. */
  function tickIfDeducting(): void {
    // Only ever ticks. Going back to another choice does not untick, since a business can be
    // taxable without deducting.
    if (isOneOf(deduction.value, ['full', 'pro_rata'])) taxable.checked = true;
  }
  // Three answers, not two: empty stands for null, not yet known, and read turns it back the same
  // way.
  const vessel = select(choicesOf(ARTICLE_148), { value: qualifies === null ? '' : qualifies ? 'yes' : 'no' });
  const element = el(
    'div',
    { class: 'tax-profile-fields' },
    labelled('Established in (its seat)', seat, muted('the place of supply of most services it buys (art. 44)')),
    labelled('A taxable business', taxable, muted('off for a private owner')),
    labelled('What it does', activity),
    labelled('Right to deduct', deduction, share, muted('% when pro-rata (arts. 173–175)')),
    labelled('Vessel qualifies for art. 148', vessel),
  );
  // Turns the controls back into a profile. Empty choices become null, except the deduction, which
  // falls back to unknown. Anything that is not a key of its table is treated as not chosen.
  const read = (): VatProfileInput => ({
    establishment: typedCountry(seat) || null,
    taxable: taxable.checked,
    activity: isKeyOf(activity.value, ACTIVITY) ? activity.value : null,
    deduction: isKeyOf(deduction.value, DEDUCTION) ? deduction.value : 'unknown',
    proRataPct: share.value === '' ? null : Number(share.value),
    vesselQualifiesArt148: vessel.value === '' ? null : vessel.value === 'yes',
  });
  /** The core would take 150 as 100, and deduct everything. */
  const isShare = () => {
    // A number field reports an empty value when its text is no number, which read would take for
    // no percentage at all. badInput tells the two apart, and an empty field passes.
    const { badInput, rangeOverflow, rangeUnderflow } = share.validity;
    return !(badInput || rangeOverflow || rangeUnderflow);
  };
  return { element, read, isShare };
}

/**
 * Two profiles come in: profile fills the fields, while derived supplies only the facts listed
 * under what was read from the records.
 */
export function profileForm(
  companyId: number,
  profile: VatProfile,
  derived: VatProfile,
  done: () => unknown,
): HTMLElement {
  const company = companyFields(profile);
  const registrations = registrationsEditor(companyId, profile.registrations);
  const notes = textArea({ label: 'Notes', rows: 2, value: profile.notes ?? '' });

  // Handed over as a function, so that the fields can be read when saving and not just when the
  // form is built. Blank notes become null.
  const values = sinceOpened(profile, () => ({
    ...company.read(),
    registrations: registrations.read(),
    notes: trimmedOrNull(notes.value),
  }));

  async function save(): Promise<void> {
    // These checks come before values is called, because reading alone would let a wrong
    // percentage through as null or as a number out of range.
    if (!company.isShare()) return toastError('A pro-rata percentage lies between 0 and 100');
    if (unreadDay(registrations.element)) return toastError(UNREAD_DAY);
    // An empty seat is allowed and saved as null; only one that was filled in without ending up as
    // two letters is refused.
    const { establishment } = company.read();
    if (establishment && establishment.length !== 2)
      return toastError('Give the seat’s country in two letters, for example MT');
    if (registrations.lacksCountry()) return toastError('Each VAT registration needs its country, in two letters');
    try {
      await bridge.vatProfileSave(companyId, values());
    } catch (error) {
      // Leaves before the toast and done, so the form stays open with everything that was entered.
      return toastError(error, 'Could not save the profile');
    }
    toast('VAT profile confirmed — every document’s VAT determined again');
    // Comes only after a successful save, so the caller can rely on the new profile being stored.
    await done();
  }

  // The element returned to the caller; the company's fields, the registrations and the notes in
  // it are the ones that save reads.
  const form = stack(
    { gap: 4, class: 'tax-ruled tax-inline' },
    company.element,
    stack({ gap: 2 }, subhead('VAT registrations'), registrations.element),
    stack({ gap: 2 }, subhead('Notes'), notes),
    stack(
      { gap: 1 },
      subhead('What Tolvik read from the records'),
      bullets(derived.derivedFrom.map((fact) => muted(fact))),
    ),
    muted(
      'Runs that were kept stay as they are. If the profile was wrong for their time, prepare those periods again and keep them.',
    ),
    row({ justify: 'end' }, button('Confirm the profile', { kind: 'primary', onClick: save })),
  );
  // Most of it is chosen rather than typed.
  form.addEventListener('input', () => Object.assign(form.dataset, { unsaved: '', form: 'filled' }));
  return form;
}
