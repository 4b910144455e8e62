/** What a list from a spreadsheet can bring into a yacht, and how its check and its import are told. */
import type { bridge } from '#pages/kit/bridge';
import { SERVICE_NAME } from '#shared/addresses';
import type { ImportKind } from '#shared/provisioning/vocabulary';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { isKeyOf } from '#shared/values';

/**
 * Keeps the successful branch of the result, since `answer` is read from that one. A refusal is
 * handled where the call is made.
 */
type ImportAnswer = Extract<Awaited<ReturnType<typeof bridge.provImportRun>>, { ok: true }>;
/** The service's answer, to a check as to an import. */
export type Checked = ImportAnswer['answer'];

/** The card of these imports in the Import module. */
export const PROV_IMPORT = {
  title: 'Catalogue · stock · suppliers · budget · maintenance',
  text: `A CSV or XLSX file: checked by ${SERVICE_NAME} first (a dry run), then imported exactly as checked.`,
};

/**
 * The order is the one the stepper shows. The page finds the current step by its place in this
 * list, and `stepOf` may answer these names alone.
 */
export const STEPS = ['What', 'File', 'Columns', 'Check', 'Import'] as const;

interface KindWords {
  title: string;
  text: string;
  /** Where the lines went. */
  done: string;
}

/**
 * Keyed by every `ImportKind`, so a new kind does not compile until it has its words here. `done`
 * follows the number of lines on the last page, as in “3 into the catalogue”.
 */
export const KINDS: Readonly<Record<ImportKind, KindWords>> = {
  catalogue: { title: 'Catalogue', text: 'items, departments, par, prices', done: 'into the catalogue' },
  stock: { title: 'Opening stock', text: 'a count per place', done: 'as opening counts' },
  suppliers: { title: 'Suppliers', text: 'ports, e-mail, WhatsApp, terms', done: 'into the suppliers' },
  budget: { title: 'Budget', text: 'lines by month, for a draft', done: 'into a draft budget' },
  maintenance: {
    title: 'Maintenance',
    text: 'CSV or Excel, or an IDEA Yacht, Deep Blue, Seahub or AMOS export',
    done: 'into the maintenance plan',
  },
};

/**
 * The keys are the field codes in the service's answers, so they must stay as the service spells
 * them. The words beside them are only shown.
 */
const FIELD_NAMES = {
  name: 'Name',
  dept: 'Department',
  category: 'Category',
  unit: 'Unit',
  pack_size: 'Pack',
  pack_unit: 'Pack unit',
  par_min: 'Par minimum',
  par_max: 'Par maximum',
  location: 'Place',
  supplier: 'Supplier',
  last_price: 'Price',
  currency: 'Currency',
  ean: 'Barcode',
  part_no: 'Part number',
  maker: 'Maker',
  item: 'Item',
  qty: 'Quantity',
  type: 'Kind',
  ports: 'Ports',
  email: 'E-mail',
  whatsapp: 'WhatsApp',
  language: 'Language',
  terms: 'Terms',
  markup_pct: 'Mark-up %',
  vat_id: 'VAT number',
  equipment: 'Equipment',
  system: 'System',
  job: 'Job',
  every_hours: 'Every (hours)',
  every_months: 'Every (months)',
  last_done_hours: 'Last done (hours)',
  last_done_on: 'Last done on',
  estimate: 'Estimate',
  line: 'Budget line',
};

interface ColumnRow {
  /** Null for a column of the file that fills nothing. */
  field: string | null;
  label: string;
  column: string;
  state: string;
}

/**
 * A field without a name here is shown by its code, so a field new to the service still gets a
 * row.
 */
function fieldName(field: string): string {
  return isKeyOf(field, FIELD_NAMES) ? FIELD_NAMES[field] : field;
}

/**
 * “PRIX ” and “Prix” are the same name. Accents and spaces inside a name still count as
 * differences.
 */
function sameName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

/** The matched columns in the order of the file, as its first line spells them. */
function matchedColumns({ columns }: Pick<Checked, 'columns'>, header: readonly string[]) {
  // A column that the header lacks gets the place just after the last one. It then sorts behind
  // the others, and looking up that place finds nothing, so the service's own spelling is kept.
  const placeOf = (column: string) => {
    const place = header.findIndex((name) => sameName(name, column));
    return place < 0 ? header.length : place;
  };
  // Fields without a column drop out first. With an empty header every place is 0, and as the sort
  // is stable the columns stay in the service's order.
  return columns
    .flatMap(({ field, column }) => (column ? [{ field, column: header[placeOf(column)] ?? column }] : []))
    .sort((a, b) => placeOf(a.column) - placeOf(b.column));
}

function categoriesWord(count: number): string {
  return pluralWord(count, 'category', 'categories');
}

export function unknownWords(count: number): string {
  return `${count} ${categoriesWord(count)} not recognised`;
}

/**
 * Tells a check in words: a heading, one row for each column and a summary. `header` may be empty,
 * as for a workbook, and then only the columns that the service matched can be listed.
 */
export function checkWords(answer: Pick<Checked, 'columns' | 'lines' | 'not_recognised'>, header: readonly string[]) {
  const used = matchedColumns(answer, header);
  // Compared by name and not by place: of two header columns with the same name, neither is listed
  // as unused once one is matched.
  const unused = header.filter((name) => !used.some(({ column }) => sameName(column, name)));
  const unknown = answer.not_recognised.length;
  const rows: ColumnRow[] = [
    ...used.map(({ field, column }) => ({ field, label: fieldName(field), column, state: 'Matched by name' })),
    ...unused.map((column) => ({ field: null, label: '—', column, state: 'Not matched · left out' })),
  ];
  // An empty header has a length of 0, so the number of matched columns serves as the total: “2 of
  // 2” and not “2 of 0”.
  return {
    columns: `Columns · ${used.length} of ${header.length || used.length} matched`,
    rows,
    summary: joinPresent([plural(answer.lines, 'line'), unknown > 0 ? unknownWords(unknown) : 'every line recognised']),
  };
}

interface Outcome {
  kind: ImportKind;
  /**
   * The answer to the import itself, from which the numbers of lines are taken.
   */
  done: Pick<Checked, 'lines' | 'raw' | 'left_out' | 'mapped'>;
  /**
   * Describes the file and the yacht's categories. On the last page this is the check that was
   * applied, or the import's own answer when there is none.
   */
  check: Pick<Checked, 'columns' | 'categories'>;
  header: readonly string[];
  /** What the person chose for the words of the file. */
  categories: Readonly<Record<string, string>>;
}

/**
 * A code that is not in the list is shown as it stands.
 */
export function categoryName({ categories }: Pick<Checked, 'categories'>, code: string): string {
  return categories.find(({ category }) => category === code)?.name ?? code;
}

/** The service may answer its list of categories where the chosen ones are expected. */
function mappedCategories({ mapped }: Outcome['done'], chosen: Outcome['categories']): [string, string][] {
  // Only pairs whose value is text are a word and its category. The entries of a list of
  // categories have objects as values, so none of them passes.
  const entries = Object.entries(mapped ?? {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  // Nothing usable in the answer means that the person's own choices are told instead, as with `{
  // Vins: 'wine' }` when `mapped` is empty.
  return entries.length > 0 ? entries : Object.entries(chosen);
}

export function doneWords({ kind, done, check, header, categories }: Outcome) {
  const used = matchedColumns(check, header);
  // A number of lines in the raw answer goes before the general one. Anything there that is not a
  // number is ignored.
  const lines = typeof done.raw.lines === 'number' ? done.raw.lines : done.lines;
  // An answer that does not mention lines left out counts as none.
  const out = done.left_out ?? 0;
  return {
    tiles: [
      { label: 'Lines imported', value: String(lines), sub: KINDS[kind].done },
      {
        label: 'Columns',
        value: `${used.length} of ${header.length || used.length}`,
        sub: joinPresent(used.map(({ field }) => fieldName(field))),
      },
      {
        label: 'Left out',
        value: String(out),
        sub: out === 0 ? 'no line left out' : `${pluralWord(out, 'line')} left out`,
      },
    ],
    mapped: mappedCategories(done, categories).map(([text, code]) => ({ text, name: categoryName(check, code) })),
  };
}
