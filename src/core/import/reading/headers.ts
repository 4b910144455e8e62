/** The column names of an export, and the row that holds them. */
import { stripAccents } from '#shared/text';

const HEADER_WITHIN_ROWS = 15;
const LEAST_KNOWN = 2;

/** The form in which column names are compared: "*Invoice-Date" reads "invoice date". */
export function normHeader(text: string | null | undefined): string {
  const letters = (text ?? '').toLowerCase().replace(/[^a-z0-9]+/g, ' ');
  return letters.trim();
}

/** The form in which the platforms' names are listed: "Dobavljač" reads "dobavljac". */
export function listedName(header: string): string {
  return normHeader(stripAccents(header));
}

export function isBlankCell(cell: string): boolean {
  return cell.trim() === '';
}

function hasTwoFilled(row: readonly string[]): boolean {
  return row.filter((cell) => !isBlankCell(cell)).length >= 2;
}

/** The index of the row that names most of the known columns, else of the first row with two filled cells. */
export function findHeaderRow(rows: readonly (readonly string[])[], known: ReadonlySet<string>): number {
  const counts = rows
    .slice(0, HEADER_WITHIN_ROWS)
    .map((row) => row.filter((cell) => known.has(listedName(cell))).length);
  const most = Math.max(0, ...counts);
  return most >= LEAST_KNOWN ? counts.indexOf(most) : Math.max(0, rows.findIndex(hasTwoFilled));
}
