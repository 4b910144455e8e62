/** How the export was read, for the person to check and correct before an import starts from it. */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, flag } from '#pages/kit/el';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { dayWord } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import { bullets, muted, strong, truncated } from '#pages/kit/text';
import type { ImportLine, ImportReadAnswer } from '#shared/import/lines';
import type { ReadOptions } from '#shared/import/platforms';
import { formatCount } from '#shared/written-money';
import type { ImportPage } from '../context';
import { kindWords, moneyWords } from '../words';
import { readAsPlatform, readWithColumn, readWithOption } from './reading';
import {
  dateOrderLabels,
  datesWords,
  FIELD_ROWS,
  fileWords,
  isMissing,
  otherSheetsWords,
  PLATFORMS,
  recognisedWords,
  sampleOf,
} from './words';

/**
 * The keys are the values sent to the core as the answer, and their order is the order of the
 * buttons; only the words may be changed freely.
 */
const DECIMAL_LABELS = { dot: '1,234.56 (point)', comma: '1.234,56 (comma)' };
const MINUS_LABELS = { credit: 'Credit notes (money back)', spent: 'Invoices (money spent)' };
/**
 * `as const` keeps the values as the literals `purchase` and `sales`, which the `defaultSide`
 * option takes, instead of plain strings.
 */
const SIDES = [
  { value: 'purchase', label: 'Purchases (money out)' },
  { value: 'sales', label: 'Sales (money in)' },
] as const;
/**
 * Column values are places counted from 0, so this text can never equal one of them.
 */
const NO_COLUMN = '-1';

/** A question that the file itself leaves open. What holds until it is answered is the primary button. */
function question<Value extends string>(
  words: string,
  why: string,
  labels: Record<Value, string>,
  inForce: string,
  choose: (value: Value) => unknown,
): HTMLElement {
  // `Object.keys` is typed as plain strings, hence the cast. `inForce` may be none of these: with
  // a date order of `ymd`, neither the day-first nor the month-first button is primary.
  const values = Object.keys(labels) as Value[];
  return stack(
    { gap: 2, class: 'iw-question' },
    el('div', {}, strong(words), ` ${why}.`),
    row(
      { wrap: true },
      values.map((value) =>
        button(labels[value], { kind: value === inForce ? 'primary' : undefined, onClick: () => choose(value) }),
      ),
    ),
  );
}

/**
 * `options` holds everything in force, whereas `answers` holds what the person has said. The
 * controls show the first, and each change adds to the second through `readWithOption`.
 */
function howCard(page: ImportPage, read: ImportReadAnswer): HTMLElement {
  const { options, date, decimal, minus, platform } = read;
  const { answers } = page.state;
  const change = (option: Partial<ReadOptions>) => readWithOption(page, read, option);
  // An answered question stays on the card even if the new reading no longer calls the dates
  // ambiguous. Otherwise a wrong click on "Month first" would take away the buttons needed to go
  // back. The next two follow the same rule.
  const asksOrder = date.ambiguous || answers.dateOrder !== undefined;
  const asksMark = decimal.ambiguous || answers.decimal !== undefined;
  const asksMinus = minus.ambiguous || answers.minus !== undefined;
  const currency = textInput({
    value: options.defaultCurrency ?? '',
    placeholder: 'EUR',
    maxLength: 3,
    attributes: { 'data-field': 'currency' },
  });
  // The `change` event comes when the edit is finished, not at each key, so typing `usd` causes
  // one reading with `USD`. An emptied field sends null, meaning no default currency.
  currency.addEventListener('change', () => change({ defaultCurrency: currency.value.trim().toUpperCase() || null }));
  return card(
    { title: truncated(read.fileName) },
    el('p', {}, recognisedWords(read)),
    read.otherSheets > 0 && banner({ tone: 'warn', text: otherSheetsWords(read.otherSheets) }),
    asksOrder
      ? question(
          'How are the dates written?',
          date.why,
          dateOrderLabels(date.samples),
          options.dateOrder,
          (dateOrder) => change({ dateOrder }),
        )
      : muted(datesWords(read)),
    asksMark &&
      question('The decimal mark?', decimal.why, DECIMAL_LABELS, options.decimal, (mark) => change({ decimal: mark })),
    asksMinus &&
      question('What does the minus mean?', minus.why, MINUS_LABELS, minus.meaning, (meaning) =>
        change({ minus: meaning }),
      ),
    fieldGrid(
      3,
      field(
        'Exported from',
        select(PLATFORMS, {
          value: platform,
          attributes: { 'data-field': 'platform' },
          // Goes without the present mapping, so columns corrected by hand are not carried over to
          // the new platform, while the answers given so far are sent again.
          onChange: (chosen) => readAsPlatform(page, read, chosen),
        }),
      ),
      field(
        'Lines that do not say',
        select(SIDES, {
          value: options.defaultSide,
          attributes: { 'data-field': 'side' },
          onChange: (defaultSide) => change({ defaultSide }),
        }),
      ),
      field('Currency if none', currency),
    ),
  );
}

function columnsCard(page: ImportPage, read: ImportReadAnswer): HTMLElement {
  const { headers, mapping, samples } = read;
  // The value is the column's place from 0, the label counts from 1: an empty third header has the
  // value 2 and reads "Column 3". Two columns with the same header therefore stay apart.
  const columns = headers.map((header, index) => ({ value: String(index), label: header || `Column ${index + 1}` }));
  const choices = [{ value: NO_COLUMN, label: '— not in the file —' }, ...columns];
  const rows = FIELD_ROWS.map(({ field: name, label, hint }) => {
    // Undefined means that the field has no column. Column 0 is a real one, so test for undefined
    // and not for a falsy value.
    const column = mapping[name];
    // "Not in the file" becomes undefined, which takes the field out of the mapping; "2" becomes
    // the number 2.
    const choose = (value: string) => readWithColumn(page, read, name, value === NO_COLUMN ? undefined : Number(value));
    // Lets the person check the choice against a real value from the file; it is empty when the
    // column is unset or blank in the samples.
    const sample = sampleOf(column, samples);
    return el(
      'div',
      { class: 'iw-column', 'data-missing': flag(isMissing(name, read)) },
      el('span', { title: hint }, label),
      select(choices, {
        label,
        value: column === undefined ? NO_COLUMN : String(column),
        attributes: { 'data-field': `column ${name}` },
        onChange: choose,
      }),
      el('span', { class: 'k-muted k-truncate', title: sample || undefined }, sample),
    );
  });
  const subtitle = 'Remembered for the next file with the same columns.';
  return card({ title: 'Columns', subtitle }, el('div', { class: 'iw-columns' }, rows));
}

function previewCard({ preview, lines, problems }: ImportReadAnswer): HTMLElement {
  // A null amount leaves the cell empty, while 0 is written out as money, so a VAT of nothing and
  // a VAT that was not found look different.
  const money = (line: ImportLine, amount: number | null): Content =>
    amount === null ? null : moneyWords(amount, line.currency);
  const lineTable = table<ImportLine>({
    label: 'The first lines',
    dense: true,
    rows: preview,
    columns: [
      { title: 'Date', cell: (line) => dayWord(line.date) },
      { title: 'Supplier', cell: (line) => line.supplier ?? '—', grow: true },
      { title: 'Number', cell: (line) => line.number },
      { title: 'Total', cell: (line) => moneyWords(line.total, line.currency), numeric: true },
      { title: 'VAT', cell: (line) => money(line, line.vat), numeric: true },
      { title: 'Kind', cell: kindWords },
      { title: 'File', cell: fileWords },
      { title: 'Problems', titleHidden: true, cell: (line) => line.problems.join('; '), wrap: true },
    ],
  });
  // The title counts all lines of the file, not the few in `preview`. Problems are shown even when
  // no line could be read, and the table is then left out.
  return card(
    { title: `The first lines, as read (${formatCount(lines)} in all)`, flush: true },
    problems.length > 0 && el('div', { class: 'iw-problems' }, bullets(problems)),
    preview.length > 0 && el('div', { class: 'iw-scroll', tabindex: 0 }, lineTable),
  );
}

export function readPanel(page: ImportPage, read: ImportReadAnswer): HTMLElement[] {
  return [howCard(page, read), columnsCard(page, read), previewCard(read)];
}
