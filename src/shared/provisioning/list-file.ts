/** A list as a spreadsheet program saves it. */

const ZIP_SIGNATURE = [0x50, 0x4b, 3, 4];

/** An XLSX file is a ZIP. */
export function isWorkbook(bytes: Uint8Array): boolean {
  return ZIP_SIGNATURE.every((byte, at) => bytes[at] === byte);
}

/** The lines that are not blank. A file that is not UTF-8 is read as Latin-1. */
export function csvLines(bytes: Uint8Array): string[] {
  const unicode = new TextDecoder().decode(bytes);
  const content = unicode.includes('\uFFFD') ? new TextDecoder('latin1').decode(bytes) : unicode;
  return content.split(/\r\n|\n|\r/).filter((line) => line.trim() !== '');
}

export function separatorOf(firstLine: string): string {
  const count = (character: string) => firstLine.split(character).length;
  return [';', '\t'].find((other) => count(other) > count(',')) ?? ',';
}

export function splitCsv(line: string, separator: string): string[] {
  const fields: string[] = [];
  let field = '';
  let isQuoted = false;
  for (let at = 0; at < line.length; at++) {
    const character = line[at];
    if (character === '"' && isQuoted && line[at + 1] === '"') {
      field += '"';
      at++;
    } else if (character === '"') {
      isQuoted = !isQuoted;
    } else if (character === separator && !isQuoted) {
      fields.push(field);
      field = '';
    } else {
      field += character;
    }
  }
  return [...fields, field];
}

/** The first line's fields and the number of lines below it. Only the service reads a workbook. */
export function csvShape(bytes: Uint8Array): { header: string[]; lines: number } {
  const lines = isWorkbook(bytes) ? [] : csvLines(bytes);
  const [first] = lines;
  if (first === undefined) return { header: [], lines: 0 };
  return { header: splitCsv(first, separatorOf(first)).map((field) => field.trim()), lines: lines.length - 1 };
}
