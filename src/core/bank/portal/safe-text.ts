import { collapseSpaces } from '#shared/text';

/** Letters that do not decompose into a plain letter and an accent. */
const TRANSLIT: Record<string, string> = {
  đ: 'd',
  Đ: 'D',
  ł: 'l',
  Ł: 'L',
  ø: 'o',
  Ø: 'O',
  ð: 'd',
  Ð: 'D',
  æ: 'ae',
  Æ: 'AE',
  œ: 'oe',
  Œ: 'OE',
  ß: 'ss',
  þ: 'th',
  Þ: 'Th',
  ħ: 'h',
  Ħ: 'H',
  ı: 'i',
  ŋ: 'n',
  Ŋ: 'N',
};

/** The text in the plain characters that the portal accepts in a payment's fields. */
export function bankSafeText(written: string | null | undefined, maxLen: number): string {
  const plain = Array.from(written ?? '', (letter) => TRANSLIT[letter] ?? letter)
    .join('')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^A-Za-z0-9 .,-]/g, ' ');
  return collapseSpaces(plain).slice(0, maxLen).trimEnd();
}
