/** Gives a category to each word of the file that is not recognised. */
import { field, select } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { p6Sheet } from '#pages/provisioning/kit/form-sheet';
import { joinPresent, plural } from '#shared/text';
import type { Wizard } from './state';
import { type Checked, KINDS, unknownWords } from './words';

/** `draw` shows what was chosen, or that nothing was. */
export function openCategorySheet(wizard: Wizard, answer: Checked, draw: () => void): void {
  const { kind, file, categories } = wizard;
  const unknown = answer.not_recognised;
  const choices = answer.categories.map(({ category, name }) => ({ value: category, label: name }));
  // Each select is kept beside the word it answers for; the page, the test for completeness and
  // the submit all read from these same pairs.
  const fields = unknown.map(({ value }) => {
    // A category chosen earlier is filled in, so reopening the sheet to change one word does not
    // mean choosing the rest again. A word without one has no value yet.
    const input = select(choices, { placeholder: 'Choose a category', value: categories[value] });
    return { value, input };
  });
  const names = joinPresent(file?.header ?? []);
  const count = unknown.length === 3 ? 'three' : String(unknown.length);
  const sheet = p6Sheet({
    eyebrow: `Import · ${KINDS[kind].title} · dry run`,
    title: 'Choose a category for each',
    sub: joinPresent([file?.name, plural(answer.lines, 'line'), unknownWords(unknown.length)]),
    fields: [
      muted(
        joinPresent(
          [
            names && `Columns in the file: ${names}.`,
            `Every line whose category is one of these ${count} takes the category you choose.`,
          ],
          ' ',
        ),
      ),
      ...fields.map(({ value, input }) =>
        stack(
          { gap: 1 },
          strong(`“${value}”`),
          muted('category in your file · not recognised'),
          field(`Tolvik category for “${value}”`, input, { wide: true }),
        ),
      ),
    ],
    note: 'Nothing is imported yet. After this the check runs again with your categories; Import then applies exactly that check.',
    primary: 'Use these categories',
    width: 600,
    // Null means ready. One select still empty is enough to give the sentence instead.
    why: () => (fields.every(({ input }) => input.value) ? null : 'Choose a category for each first'),
    async submit() {
      // The wizard is written to here and not while choosing, so a sheet that is left changes
      // nothing. The whole map is replaced, which drops words that are not on this sheet.
      wizard.categories = Object.fromEntries(fields.map(({ value, input }) => [value, input.value]));
      // Set together with the categories, so the choice does not become "choose" before there are
      // any.
      wizard.choice = 'choose';
    },
  });
  // Not awaited: the function returns while the sheet is still open, and the redraw follows once
  // it is done.
  void sheet.done.then(draw);
}
