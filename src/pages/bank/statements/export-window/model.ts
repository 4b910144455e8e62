/** The choices of the export window, and the days and words that follow from them. */
import type { AccountHolder, StatementAccount, StatementFormat } from '#core/statements/records';
import { quarterOf, quarterRange } from '#pages/kit/periods';
import type { BankTransaction } from '#shared/bank-records';
import { addDays, dayParts, makeDay } from '#shared/days';
import { type Dated, type Period, rowsIn } from '../periods';
import type { EnrichAccounts } from '../reads';

export interface ExportArguments {
  managedClientId: number;
  clientLabel: string;
  /** What is loaded, its parts joined by " · ". */
  walletLabel: string;
  transactions: readonly BankTransaction[];
  /** How many rows the bank holds in all. */
  totalAvailable: number;
  accountHolder?: AccountHolder | null;
  accounts?: readonly StatementAccount[];
  bankName?: string;
  /** Counts only when it names more than one bank. */
  company?: { id: number; label: string; banks: readonly string[]; holder?: AccountHolder | null };
  enrichAccounts?: EnrichAccounts;
}

export const FORMATS = [
  { value: 'pdf', label: 'PDF', hint: 'Branded statement' },
  { value: 'xlsx', label: 'Excel', hint: 'Sortable workbook' },
  { value: 'csv', label: 'CSV', hint: 'Plain text data' },
] as const;

/**
 * The `value` of each entry becomes the `docType` of `ExportChoices`, so a new entry also needs a
 * title in `TITLES` to compile, and a place in the rules of `refusalOf` and `saveBank`.
 */
export const EXPORT_DOCUMENTS = [
  { value: 'bank', label: 'Bank statement', hint: 'Accounts, cards & ledger' },
  { value: 'vat', label: 'VAT statement', hint: 'Per-country input/output VAT' },
  { value: 'account_certificate', label: 'Account certificate', hint: 'Holder + IBANs, signed' },
  { value: 'account_card', label: 'Account card', hint: 'Shareable: UID + IBANs + QR, signed' },
  { value: 'period_close', label: 'Period-close pack', hint: 'Statement + VAT + certificate + exceptions' },
] as const;

/**
 * With the 'company' scope, `docType` and `deepFields` keep their values but have no effect on the
 * export. `custom` likewise keeps its days while another preset is chosen. `preset` is plain text
 * because the quarter keys are made from the year.
 */
export interface ExportChoices {
  format: StatementFormat;
  docType: (typeof EXPORT_DOCUMENTS)[number]['value'];
  scope: 'bank' | 'company';
  preset: string;
  custom: { from: string; to: string };
  deepFields: boolean;
}

const TITLES: Record<ExportChoices['docType'], string> = {
  bank: 'Export transaction history',
  vat: 'Export VAT statement',
  account_certificate: 'Export account certificate',
  account_card: 'Export account certificate',
  period_close: 'Export period-close pack',
};

/**
 * The values agree with what the radio groups show as picked at first, and have to be changed
 * together with them. The custom days are filled in from the start: for 2025-03-31 they run from
 * 2025-03-01 to 2025-03-31.
 */
export function firstChoices(today: string): ExportChoices {
  const custom = { from: addDays(today, -30), to: today };
  return { format: 'pdf', docType: 'bank', scope: 'bank', preset: 'this-q', custom, deepFields: false };
}

export function exportTitle({ scope, docType }: ExportChoices): string {
  return scope === 'company' ? 'Export company statement' : TITLES[docType];
}

/**
 * Each key has to be one that `resolveRange` understands. Quarter keys follow the pattern it
 * parses, such as `q2-2025`; a key that it does not know would quietly give the last 30 days.
 */
export function presets(today: string): { key: string; label: string }[] {
  const { year } = dayParts(today);
  const quarters = (of: number, numbers: number[]) =>
    numbers.map((number) => ({ key: `q${number}-${of}`, label: `Q${number} ${of}` }));
  return [
    { key: 'all-loaded', label: 'All loaded' },
    { key: 'this-q', label: 'This quarter' },
    { key: 'last-q', label: 'Last quarter' },
    { key: 'ytd', label: 'Year to date' },
    { key: 'last-30', label: 'Last 30 days' },
    { key: 'last-90', label: 'Last 90 days' },
    { key: 'this-year', label: `Full ${year}` },
    { key: 'last-year', label: `Full ${year - 1}` },
    ...quarters(year, [1, 2, 3, 4]),
    ...quarters(year - 1, [1, 2, 3]),
    { key: 'custom', label: 'Custom…' },
  ];
}

/**
 * Turns a preset into a first and a last day. `rows` matters only for 'all-loaded'; the other
 * presets follow from `today` or from the custom days. Custom days are passed on unchecked, empty
 * or reversed, and `refusalOf` deals with them.
 */
export function resolveRange(
  { preset, custom }: Pick<ExportChoices, 'preset' | 'custom'>,
  rows: readonly Dated[],
  today: string,
): Period {
  const { year } = dayParts(today);
  // Today is one of the days counted, hence `1 - count`: 30 days up to 2025-06-30 go back 29 and
  // start on 2025-06-01.
  const lastDays = (count: number) => ({ from: addDays(today, 1 - count), to: today, label: `Last ${count} days` });
  const fullYear = (of: number) => ({ from: makeDay(of, 1, 1), to: makeDay(of, 12, 31), label: String(of) });
  switch (preset) {
    case 'custom':
      return { ...custom, label: 'Custom range' };
    case 'all-loaded': {
      // A row without a date yields an empty array, which `flatMap` drops, so it cannot become the
      // first or last day. Days written year first sort correctly as text. When no row has a date,
      // both ends are today.
      const days = rows.flatMap(({ date }) => date || []).sort();
      return { from: days[0] ?? today, to: days.at(-1) ?? today, label: 'All loaded' };
    }
    case 'this-q':
      // Keeps the start and the label of the quarter but ends it today, whereas a quarter picked
      // by name runs to its own end.
      return { ...quarterOf(today), to: today };
    case 'last-q':
      return quarterOf(today, 1);
    case 'ytd':
      return { from: makeDay(year, 1, 1), to: today, label: `YTD ${year}` };
    case 'last-90':
      return lastDays(90);
    case 'this-year':
      return fullYear(year);
    case 'last-year':
      return fullYear(year - 1);
    // 'last-30' has no case of its own and is answered here, as is any unknown key. For `q3-2024`
    // the pattern captures 3 and then 2024, and `quarterRange` takes the year first, so the two
    // are swapped.
    default: {
      const named = /^q([1-4])-(\d{4})$/.exec(preset);
      return named ? quarterRange(Number(named[2]), Number(named[1])) : lastDays(30);
    }
  }
}

/**
 * The hint about loading more appears only when the bank holds more rows than are loaded: with 200
 * loaded of 950 it is shown, with 200 of 200 it is not.
 */
export function loadedNote({ transactions, totalAvailable }: ExportArguments): string {
  const more = ` (${totalAvailable} exist on the bank — “Load more” in the panel to include them)`;
  return `Exporting from ${transactions.length} loaded transactions${totalAvailable > transactions.length ? more : ''}.`;
}

/**
 * Only the bank scope can give a count, since it exports from the loaded rows. The company export
 * is sent no rows, so the line names the banks instead.
 */
export function previewLine(
  { transactions, company }: ExportArguments,
  { scope }: ExportChoices,
  range: Period,
): string {
  const covers =
    scope === 'company'
      ? `every bank’s stored transactions (${company?.banks.join(', ')})`
      : `${rowsIn(transactions, range).length} of ${transactions.length} loaded transactions`;
  return `${range.from} → ${range.to}  ·  ${covers}`;
}

/** Why nothing can be exported, if that is so. */
export function refusalOf(rows: readonly Dated[], { scope, docType }: ExportChoices, range: Period): string | null {
  // Has to come before the comparison: a cleared date field gives an empty string, which sorts
  // before any day, so an empty start would pass the next test.
  if (!range.from || !range.to) return 'Pick a valid date range';
  // Compares the days as text, which works because the year comes first. The same day at both ends
  // is allowed and gives a range of one day.
  if (range.from > range.to) return 'Start date is after end date';
  // Certificates, cards and the close pack may be made without a single row in the range. A
  // company statement does not draw on the loaded rows, so their absence says nothing about it.
  const needsRows = scope === 'bank' && (docType === 'bank' || docType === 'vat');
  return needsRows && rowsIn(rows, range).length === 0 ? 'No loaded transactions fall in this range' : null;
}
