/** The wizard's cards before the import: the kind of list, the file, its columns and its check. */
import { banner } from '#pages/kit/banner';
import { button, linkButton, turnedOff } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { radioGroup } from '#pages/kit/choice';
import { dropZone } from '#pages/kit/drop-zone';
import { type Content, el } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import { bullets, mono, muted, strong } from '#pages/kit/text';
import { IMPORT_ABILITY } from '#shared/provisioning/vocabulary';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { openCategorySheet } from './category-sheet';
import { check, importChecked, pickFile } from './running';
import { forgetCheck, linesRead, mapColumn, type Wizard, whyNotImported } from './state';
import { type Checked, categoryName, checkWords, KINDS } from './words';

/**
 * Limits the list in the banner and not the count in its title: of 7 problems, 5 are listed under
 * a title that says 7.
 */
const MOST_PROBLEMS = 5;
/**
 * The label of the empty choice, which stands for a field that no column fills.
 */
const NO_COLUMN = 'Not in this file';

/**
 * Redraws after a change. The cards write into the shared wizard object and then call this, so
 * what is on the page follows from that state.
 */
type Draw = () => void;

export function whatCard(wizard: Wizard, draw: Draw): HTMLElement {
  const choices = Object.entries(KINDS).map(([value, { title, text }]) => ({ value, label: title, hint: text }));
  const choose = (kind: string) => {
    // The radio group hands over a plain string; this narrows it to a known kind before it is
    // stored.
    if (!isKeyOf(kind, IMPORT_ABILITY)) return;
    // The last check was made for the former kind, so it must not stand beside the new one.
    forgetCheck(wizard);
    wizard.kind = kind;
    draw();
    // The same file is read anew, as another list.
    void check(wizard, draw);
  };
  const title = 'What to import';
  return card(
    { title, subtitle: wizard.label, class: 'import-kinds' },
    radioGroup(choices, { label: title, value: wizard.kind, cards: true, disabled: wizard.busy, onChange: choose }),
  );
}

export function fileCard(wizard: Wizard, draw: Draw): HTMLElement {
  const { file } = wizard;
  // Undefined means that no count is known, and the words are left out. The test below is against
  // undefined, so a count of 0 is still shown.
  const lines = linesRead(wizard);
  const choose = () => pickFile(wizard, draw);
  const hint = ['or ', el('span', { class: 'k-link' }, 'Choose a file…')];
  return card(
    { title: 'File' },
    dropZone({ title: 'Drop a CSV or XLSX file here', hint, onFiles: choose, onChoose: choose }),
    file && row({ wrap: true }, strong(file.name), lines !== undefined && muted(`${plural(lines, 'line')} read`)),
  );
}

export function failure(wizard: Wizard, draw: Draw): HTMLElement | null {
  const { error, file, answer } = wizard;
  if (!error) return null;
  // Offered only when there is a file to check and no answer yet. Once there is an answer, the
  // check card has its own button for this.
  const again = file && !answer && button('Check again', { onClick: () => check(wizard, draw) });
  return banner({ tone: 'bad', title: 'Not checked', text: error, actions: again });
}

type ColumnRow = ReturnType<typeof checkWords>['rows'][number];

function columnSelect(wizard: Wizard, { field, label, column }: ColumnRow, names: readonly string[], draw: Draw) {
  // The empty value comes first and shows as "Not in this file", so a matched column can also be
  // taken away.
  const choices = ['', ...names].map((name) => ({ value: name, label: name || NO_COLUMN }));
  return select(choices, {
    label: `Column for ${label}`,
    value: column,
    disabled: field === null || wizard.busy,
    onChange(chosen) {
      // A row without a field has no key to map a column to. Its select is disabled, and this test
      // also narrows the type for the call below.
      if (field === null) return;
      // The empty choice is stored as null, which records that the user wants no column here,
      // unlike a field missing from the mapping.
      mapColumn(wizard, field, chosen || null);
      draw();
    },
  });
}

/** The service names a workbook's columns only as far as it has matched them. */
export function columnsCard(wizard: Wizard, answer: Checked, draw: Draw): HTMLElement {
  const header = wizard.file?.header ?? [];
  const { columns, rows } = checkWords(answer, header);
  // Without a header from the file, the choices are the columns that the answer itself names.
  const names = header.length > 0 ? header : rows.map(({ column }) => column);
  // The user's own mapping is shown over the answer's column. The test is `in` and not the value,
  // because null is a choice as well: it turns into the empty value and shows as "Not in this
  // file".
  const shown = rows.map((each) =>
    each.field !== null && each.field in wizard.mapping ? { ...each, column: wizard.mapping[each.field] ?? '' } : each,
  );
  return card(
    {
      title: columns,
      subtitle:
        'Columns are matched by their name in English, French, Italian or Spanish. Change one only if it is wrong.',
      flush: true,
    },
    table<ColumnRow>({
      label: 'Columns',
      rows: shown,
      dense: true,
      columns: [
        { title: 'Tolvik column', cell: ({ label }) => strong(label) },
        { title: 'Key', cell: ({ field }) => field && mono(field) },
        { title: 'State', cell: ({ state, field }) => (field ? chip(state, 'ok') : muted(state)) },
        {
          title: 'From your file',
          cell: (each) => columnSelect(wizard, each, names, draw),
        },
      ],
    }),
  );
}

function unknownTable({ choice, categories }: Wizard, answer: Checked): HTMLElement {
  const stateOf = ({ value, lines }: Checked['not_recognised'][number]) => {
    // Chosen categories count only while the choice is "choose". Under "leave", or for a word
    // without one, the cell falls back to its lines and "not recognised".
    const chosen = choice === 'choose' && categories[value];
    if (chosen) return categoryName(answer, chosen);
    return joinPresent([lines > 0 && plural(lines, 'line'), 'not recognised']);
  };
  return table({
    label: 'Categories',
    rows: answer.not_recognised,
    dense: true,
    columns: [
      { title: 'Category in the file', cell: ({ value }) => strong(value), wrap: true },
      { title: choice === 'choose' ? 'Tolvik category' : 'Lines', cell: stateOf },
    ],
  });
}

function unknownCategories(wizard: Wizard, answer: Checked, draw: Draw): Content {
  // With each category recognised there is no question to put, and the card leaves this part out.
  if (answer.not_recognised.length === 0) return null;
  const label = 'For the lines whose category is not recognised';
  const choices = [
    { value: 'leave', label: 'Leave those lines out' },
    { value: 'choose', label: 'Choose a category for each' },
  ] as const;
  const openSheet = () => openCategorySheet(wizard, answer, draw);
  const radios = radioGroup(choices, {
    label,
    value: wizard.choice,
    disabled: wizard.busy,
    onChange(choice) {
      // The choice is not stored here. The sheet sets it on submit and redraws when it is done, so
      // leaving the sheet without submitting puts the radio back to what the wizard really holds.
      if (choice === 'choose') return openSheet();
      wizard.choice = choice;
      draw();
    },
  });
  // Opens the sheet again while "choose" is already the choice, to change single categories.
  const change = wizard.choice === 'choose' && linkButton('Change the categories…', openSheet);
  return [unknownTable(wizard, answer), muted(label), radios, change];
}

export function checkCard(wizard: Wizard, answer: Checked, draw: Draw): HTMLElement {
  const { problems } = answer;
  const { summary } = checkWords(answer, wizard.file?.header ?? []);
  const again = button('Check again', { onClick: () => check(wizard, draw) });
  // The reason why the import cannot run, or nothing when it can. It is given to the button that
  // is turned off, so the user can read what is in the way.
  const why = whyNotImported(wizard);
  const apply = button('Import', {
    kind: 'primary',
    busyLabel: 'Importing…',
    onClick: () => importChecked(wizard, draw),
  });
  // Both buttons stay in the footer whatever the state. "Check again" is live only once something
  // has changed since the check, and "Import" only while there is no reason against it.
  return card(
    {
      title: 'Check · dry run',
      subtitle: summary,
      chips: chip('Not imported'),
      footer: [wizard.dirty ? again : turnedOff(again, 'Nothing changed yet'), why ? turnedOff(apply, why) : apply],
    },
    muted('Nothing is imported yet. This is the check.'),
    problems.length > 0 &&
      banner({
        tone: 'warn',
        title: plural(problems.length, 'problem'),
        text: bullets(problems.slice(0, MOST_PROBLEMS)),
      }),
    unknownCategories(wizard, answer, draw),
    muted('Import applies exactly this check. If the file changes, check it again first.'),
  );
}
