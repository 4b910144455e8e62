/** The rows of an imported file, and which of its columns holds which field. */

import { csvLines, isWorkbook, separatorOf, splitCsv } from '#shared/provisioning/list-file';
import { stripAccents } from '#shared/text';
import { isKeyOf, type JsonRecord, text } from '#shared/values';
import { SHORT_MONTH_NAMES } from '#shared/written-days';

/** Beside the field's own key: in English, French, Italian and Spanish. */
const COLUMN_NAMES: Record<string, string> = {
  name: 'item|product|description|nom|nome|nombre',
  dept: 'department|service|reparto|departamento',
  category: 'categorie|categoria|head',
  unit: 'unite|unita|unidad',
  pack_size: 'pack|colis|confezione|paquete',
  par_min: 'par minimum|min|minimum|minimo',
  par_max: 'par maximum|max|maximum|massimo|maximo',
  location: 'place|lieu|luogo|lugar',
  supplier: 'fournisseur|fornitore|proveedor',
  last_price: 'price|prix|prezzo|precio',
  currency: 'devise|valuta|moneda',
  ean: 'barcode|code barres|codice a barre|codigo de barras',
  part_no: 'part number|reference|codice|referencia',
  maker: 'fabricant|produttore|fabricante',
  item: 'name|product|article|articolo|articulo',
  qty: 'quantity|quantite|quantita|cantidad',
  type: 'kind|tipo',
  ports: 'port|porti|puertos',
  email: 'e mail|courriel|correo',
  language: 'langue|lingua|idioma',
  terms: 'conditions|condizioni|condiciones',
  markup_pct: 'mark up|marge|ricarico|margen',
  vat_id: 'vat number|tva|partita iva|nif',
  line: 'budget line|name|ligne|voce|partida',
  estimate: 'amount|total|budget|montant|importo|importe',
};

/**
 * In calendar order, on which the budget import relies when it turns the months to the fiscal
 * year. They have no entry in COLUMN_NAMES, so a column matches only by the short name itself, or
 * by a person's choice.
 */
export const MONTH_FIELDS = SHORT_MONTH_NAMES.map((month) => month.toLowerCase());

/** One row, by field. A field without a column is empty. */
export type Cells = (field: string) => string;

/** Without case, accents and punctuation. */
export function plainName(name: string): string {
  // Accents go first, as otherwise the pattern below would cut the letters out: "Café-Bar" becomes
  // "cafe bar" and not "caf bar".
  return stripAccents(name)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

async function workbookRows(bytes: Uint8Array): Promise<string[][]> {
  // Loaded only when a workbook arrives, so CSV files do without it.
  const { default: excel } = await import('exceljs');
  // The copy gives a buffer with exactly these bytes, while the buffer behind a view may hold
  // more.
  const workbook = await new excel.Workbook().xlsx.load(new Uint8Array(bytes).buffer);
  const rows: string[][] = [];
  // Only the first sheet is read. Cells count from 1, and gaps are filled in, so that positions
  // stay in line with the header.
  workbook.worksheets[0]?.eachRow((row) => {
    rows.push(Array.from({ length: row.cellCount }, (_, index) => row.getCell(index + 1).text));
  });
  return rows;
}

function csvRows(bytes: Uint8Array): string[][] {
  const lines = csvLines(bytes);
  // The first line decides the separator for the whole file.
  const separator = separatorOf(lines[0] ?? '');
  return lines.map((line) => splitCsv(line, separator));
}

/** `mapping` holds the person's own choice of column for a field, or null for none. */
export async function readTable(bytes: Uint8Array, fields: readonly string[], mapping: JsonRecord) {
  const [header = [], ...rows] = isWorkbook(bytes) ? await workbookRows(bytes) : csvRows(bytes);
  // A choice in the mapping replaces the usual names altogether. A field mapped to none is left
  // with no name to look for, and so with no column.
  const namesOf = (field: string) =>
    isKeyOf(field, mapping) ? [text(mapping[field])] : [field, ...(COLUMN_NAMES[field]?.split('|') ?? [])];
  // The names are tried in order, the field's own key first. A file with both "Description" and
  // "Name" therefore takes "Name" for the name, wherever the columns stand.
  const placeOf = (field: string) =>
    namesOf(field)
      .filter(Boolean)
      .map((name) => header.findIndex((column) => plainName(column) === plainName(name)))
      .find((place) => place >= 0) ?? -1;
  const places = new Map(fields.map((field) => [field, placeOf(field)]));
  // A missing column has place -1, and a short row has nothing at its place. Both read as an empty
  // string, so callers never meet undefined.
  const cellsOf =
    (row: string[]): Cells =>
    (field) =>
      row[places.get(field) ?? -1]?.trim() ?? '';
  // Reading the header as if it were a row gives the file's own heading for each field.
  return {
    columns: fields.map((field) => ({ field, column: cellsOf(header)(field) || null })),
    rows: rows.map(cellsOf),
  };
}
