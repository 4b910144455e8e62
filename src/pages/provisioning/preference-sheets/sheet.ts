/** The form of one guest's preference sheet. */
import { X } from 'lucide';
import type { PreferenceSheet } from '#core/provisioning/preference-sheets';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { field, fieldGrid, select, textArea, textInput } from '#pages/kit/field';
import { keepNumber } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { OrderBody } from '#shared/provisioning/records';
import { LONGEST_LABEL } from '#shared/provisioning/vocabulary';
import type { ProvContext } from '../frame/context';
import { p6Sheet } from '../kit/form-sheet';
import { part } from '../kit/marks';
import { ALLERGEN_CHOICES, allergyWords, SEVERITIES } from '../words/preferences';
import { type Allergy, allergyChip, whoSees } from './marks';
import { type SheetsTrip, sheetsIn } from './trip';
import { prefsOrderNote } from './words';

/**
 * Pairs of a field's name on the sheet and its heading, in the order in which the inputs are
 * drawn. `as const` keeps the names as literal types, which lets the form read `sheet?.[name]` and
 * lets `body` type its result by them. A new pair here is therefore drawn and saved without
 * further code.
 */
const WISHES = [
  ['likes', 'Likes'],
  ['beverages', 'Drinks'],
  ['flowers', 'Flowers'],
  ['dislikes', 'Dislikes'],
  ['brands', 'Brands'],
  ['amenities', 'Amenities'],
  ['notes', 'Notes'],
] as const;

/** The allergies on the sheet, each with a way to take it off, and a row that adds one. It counts when saved as it stands. */
function allergiesField(own: readonly Allergy[], note: string | null, onChange: () => void) {
  // A copy, and later changes put a new array in its place, so the sheet that was passed in keeps
  // its own list.
  let allergies = [...own];
  const shown = el('div', { class: 'k-row', 'data-wrap': '' });
  const allergen = select(ALLERGEN_CHOICES, { placeholder: 'Choose an allergen' });
  const severity = select(SEVERITIES, { placeholder: 'Choose a severity' });
  const remark = textInput();
  const reason = muted();
  // The row as it would be saved, whether or not it is complete. A note of nothing but spaces
  // becomes null.
  const typed = () => ({ allergen: allergen.value, severity: severity.value, note: remark.value.trim() || null });

  // Null means that the typed row can be added. Only the allergen is compared, so the same
  // allergen cannot be on the sheet twice with different severities: the first has to be removed.
  function whyNot(): string | null {
    if (!allergen.value || !severity.value) return 'Fill in the form first';
    const isThere = allergies.some((each) => each.allergen === allergen.value);
    return isThere ? 'That allergy is on the sheet already' : null;
  }

  // Ends with `check`, because a removal can make the typed allergen acceptable again. It reaches
  // `add` through `check`, so it must not run before that button has been made further down.
  function draw(): void {
    const chips = allergies.map((allergy) =>
      row(
        { gap: 0 },
        allergyChip(allergy),
        iconButton(X, `Remove ${allergyWords(allergy)}`, { size: 'small', onClick: () => change(without(allergy)) }),
      ),
    );
    fill(shown, chips.length > 0 ? chips : muted('None given.'));
    check();
  }

  function check(): void {
    const why = whyNot();
    add.disabled = why !== null;
    fill(reason, why);
  }

  // Compares by identity, so just the entry whose button was pressed goes, even if another one
  // reads the same.
  const without = (allergy: Allergy) => allergies.filter((each) => each !== allergy);

  // Adding and removing both pass through here. The list is replaced first, since `onChange` makes
  // the form read it again through `value`.
  function change(next: Allergy[]): void {
    allergies = next;
    draw();
    onChange();
  }

  const add = button('Add an allergy', {
    onClick() {
      // Read before the inputs are cleared, or the added entry would be empty. The clearing in
      // turn comes before `change`, whose `check` would otherwise find the new allergen both on
      // the sheet and in the row and say that it is there already.
      const added = typed();
      for (const input of [allergen, severity, remark]) input.value = '';
      change([...allergies, added]);
      allergen.focus();
    },
  });
  // Setting a value from code fires no change event, so this covers only what the user chooses.
  // The clearing after an addition relies on `draw` to call `check`.
  for (const choice of [allergen, severity]) choice.addEventListener('change', check);
  draw();
  const element = part(
    'Allergies',
    shown,
    fieldGrid(
      2,
      field('Allergen', allergen),
      field('Severity', severity),
      field('Note', remark, { hint: 'For example an EpiPen, or how strict.', wide: true }),
    ),
    row({ wrap: true }, add, reason),
    muted('An allergy shows as a red badge on order lines and at receiving. A line typed by hand shows none.'),
    note && muted(keepNumber(note)),
  );
  return {
    element,
    // A complete row counts even if the button was not pressed. An incomplete or repeated one is
    // left out here, and `lack` gives the form a reason not to save, so that it is not dropped
    // unnoticed.
    value: () => (whyNot() ? allergies : [...allergies, typed()]),
    /** Why an allergy that was begun cannot be saved. */
    lack(): string | null {
      // An untouched row is no lack. A note without an allergen is one, since the text would be
      // lost on saving.
      if (!allergen.value) return remark.value.trim() ? 'Choose the allergen first' : null;
      // Both choices are made by now, so `whyNot` can only object to an allergen that is on the
      // sheet already.
      return severity.value ? whyNot() : 'Choose how severe the allergy is';
    },
  };
}

interface Shown {
  trip: SheetsTrip;
  sheets: readonly PreferenceSheet[];
  built: OrderBody | null;
}

/** Without a sheet, one is added. */
export function openPrefSheet(ctx: ProvContext, { trip, sheets, built }: Shown, sheet: PreferenceSheet | null): void {
  const label = textInput({ value: sheet?.guest, maxLength: LONGEST_LABEL });
  const diet = textInput({ value: sheet?.diet.join(', ') });
  // Only for a sheet that exists, and narrowed to its guest, so the form does not tell what was
  // left out for others.
  const note = sheet && built && prefsOrderNote(built, sheet.guest);
  // The callback names `form`, which is declared further down. That works because the field calls
  // it only on a change and not during its own first drawing.
  const allergies = allergiesField(sheet?.allergies ?? [], note, () => form.check());
  const wishes = WISHES.map(([name, title]) => {
    return { name, title, input: textArea({ rows: 2, value: sheet?.[name] ?? '' }) };
  });

  // Reads the inputs as they are at that moment. It serves as the starting state, for the
  // comparison and for saving, so all three are tidied alike. A diet of "Vegan, , no pork" gives
  // two entries: the blank between the commas becomes an empty array, which flatMap drops.
  function body() {
    const typed = wishes.map(({ name, input }) => [name, input.value.trim() || null]);
    return {
      guest: label.value.trim(),
      diet: diet.value.split(',').flatMap((part) => part.trim() || []),
      allergies: allergies.value(),
      ...(Object.fromEntries(typed) as Record<(typeof WISHES)[number][0], string | null>),
      delete_after: sheet?.delete_after ?? null,
    };
  }

  // Taken from the form and not from the sheet, so that trimming alone does not count as a change.
  // It has to be taken after the inputs are filled and before anybody types.
  const opened = body();

  // The gaps in the form are told first, and the comparison comes last. Comparing as JSON works
  // because both sides come from `body` and so have their keys in the same order. A new sheet is
  // not compared, as it has nothing to differ from.
  function why(): string | null {
    const lack = label.value.trim() ? allergies.lack() : 'Fill in the guest first';
    if (lack) return lack;
    return sheet && JSON.stringify(body()) === JSON.stringify(opened) ? 'Nothing changed yet' : null;
  }

  // Being queued outranks the rest: the words then have to say that the sheet is so far only on
  // this Mac.
  function said(guest: string, isQueued: boolean): string {
    if (isQueued) return `Saved on this Mac · it goes to ${SERVICE_NAME} with the next sync`;
    return sheet ? 'Sheet saved' : `${guest}’s sheet added`;
  }

  const form = p6Sheet({
    eyebrow: `${sheet ? 'Preference sheet' : 'Preference sheets'} · ${trip.label}`,
    title: sheet?.guest ?? 'Add a guest’s sheet',
    sub: row({ wrap: true }, chip(trip.label), chip(sheetsIn(trip, sheets), 'ok')),
    fields: [
      fieldGrid(
        2,
        field('Label', label, {
          wide: true,
          hint: sheet ? 'A label instead of a name.' : 'A label instead of a name, for example Guest 11.',
        }),
        field('Diet', diet, { wide: true }),
      ),
      allergies.element,
      fieldGrid(
        2,
        wishes.map(({ title, input }) => field(title, input, { wide: title === 'Notes' })),
      ),
      part('Who sees it', ...whoSees(trip, sheet?.delete_after ?? null)),
    ],
    primary: sheet ? 'Save' : 'Add the sheet',
    width: 640,
    why,
    async submit() {
      const saved = body();
      // A new sheet goes with null for its id and null for its earlier state. An existing one goes
      // with both its id and the state in which the form opened, next to what is saved now.
      const answer = await bridge.provPrefsSave(ctx.mcId, trip.file, sheet?.prefs ?? null, saved, sheet && opened);
      // Returning the error hands its text to the form and skips the toast and the repaint.
      if (!answer.ok) return answer.error;
      toast(said(saved.guest, answer.queued));
      ctx.paint();
    },
  });
}
