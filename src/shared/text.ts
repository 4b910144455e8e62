/** The word that suits the count: "bank" or "banks". */
export function pluralWord(count: number, one: string, many = `${one}s`): string {
  return count === 1 ? one : many;
}

/** The count with its word: "1 bank", "3 banks". */
export function plural(count: number, one: string, many?: string): string {
  return `${count} ${pluralWord(count, one, many)}`;
}

/** At most `max` characters, of which the last is "…" when something was cut. */
export function clip(text: string, max: number): string {
  return text.length > max ? `${text.slice(0, max - 1)}…` : text;
}

/** Trimmed, with every run of white space as one blank. */
export function collapseSpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** An address of several lines as one, with commas between them. */
export function oneLine(address: string): string {
  return address.replace(/\s*\n\s*/g, ', ');
}

/** The full stop of a name or a reason also ends its sentence: "Paid to Rossi S.r.l.." becomes "Paid to Rossi S.r.l." */
export function oneFullStop(text: string): string {
  return text.replace(/(?<=[^\s.])\.\.(?=$|[\s)”])/g, '.');
}

export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** As within a sentence, where "NZD" stays as it is. */
export function uncapitalize(text: string): string {
  return text.replace(/^\p{Lu}(?!\p{Lu})/u, (first) => first.toLowerCase());
}

/** "DEBIT_CARD_OUTGOING" reads "Debit Card Outgoing". */
export function titleCase(words: string): string {
  return words
    .toLowerCase()
    .split(/[_\s]+/)
    .map(capitalize)
    .join(' ');
}

/** Letters that do not decompose into a plain letter and an accent, each with what banks write for it. */
const UNDIVIDED = `đd ĐD łl ŁL øo ØO ðd ÐD æae ÆAE œoe ŒOE ßss þth ÞTh ħh ĦH ıi ŋn ŊN
  αa βv γg δd εe ζz ηi θth ιi κk λl μm νn ξx οo πp ρr σs ςs τt υy φf χch ψps ωo
  ΑA ΒV ΓG ΔD ΕE ΖZ ΗI ΘTH ΙI ΚK ΛL ΜM ΝN ΞX ΟO ΠP ΡR ΣS ΤT ΥY ΦF ΧCH ΨPS ΩO
  аa бb вv гg дd еe жzh зz иi кk лl мm нn оo пp рr сs тt уu фf хh цts чch шsh щsht ъa ыy ь эe юyu яya ґg єye іi јj ђdj љlj њnj ћc џdz
  АA БB ВV ГG ДD ЕE ЖZH ЗZ ИI КK ЛL МM НN ОO ПP РR СS ТT УU ФF ХH ЦTS ЧCH ШSH ЩSHT ЪA ЫY Ь ЭE ЮYU ЯYA ҐG ЄYE ІI ЈJ ЂDJ ЉLJ ЊNJ ЋC ЏDZ`;
const PLAIN_LETTERS = new Map(UNDIVIDED.split(/\s+/).map((pair) => [pair.charAt(0), pair.slice(1)]));
const LETTERS_TO_REPLACE = new RegExp(`[${[...PLAIN_LETTERS.keys()].join('')}]`, 'g');

/** "Đurđevac" reads "Durdevac", and "Λαύριο" reads "Layrio". */
export function stripAccents(text: string): string {
  if (!/[^ -~]/.test(text)) return text;
  const plain = text.normalize('NFD').replace(/\p{M}/gu, '');
  return plain.replace(LETTERS_TO_REPLACE, (letter) => PLAIN_LETTERS.get(letter) ?? letter);
}

/** The same for "Čistoća", "ČISTOĆA" and "Cistoca". */
export function folded(text: string): string {
  return stripAccents(text).toLowerCase();
}

/**
 * Banks write "ü" as "u" or "ue", "å" as "a" or "aa", "đ" as "d" or "dj", and "София" as "Sofia" or "Sofiya". So names without
 * accents are compared without that second letter: "Mueller" gives "Muller". They also write "Λαύριο" as "Lavrio" or "Layrio", and
 * "Σύρου" as "Syrou" or "Syroy". Not for showing or storing.
 */
export function oneSpelling(plainName: string): string {
  return plainName
    .replace(/(?<=a)[ae]+|(?<=[ou])e+|(?<=d)j|(?<=i)y(?=a)/gi, '')
    .replace(/(?<=[ae])[fuy]/gi, 'v')
    .replace(/(?<=o)y/gi, 'u');
}

/** The same for "annaeriksson" and "erikssonanna": some banks write the family name first, and others two names as one. */
export function orderlessKey(letters: string): string {
  // The last letter and the first now meet, as within a word.
  const ring = oneSpelling(letters.slice(-1) + letters).slice(1);
  const turns = Array.from({ length: ring.length }, (_, start) => ring.slice(start) + ring.slice(0, start));
  return turns.sort()[0] ?? '';
}

/** "a, b and c". */
export function joinWords(words: readonly string[], conjunction = 'and'): string {
  if (words.length < 2) return words.join('');
  return `${words.slice(0, -1).join(', ')} ${conjunction} ${words.at(-1)}`;
}

/** Joins the pieces that are there, leaving out the empty and the missing. */
export function joinPresent(pieces: readonly (string | null | undefined | false)[], separator = ' · '): string {
  return pieces.filter(Boolean).join(separator);
}

/** Orders by code unit, the same on every computer: for days, ids and anything that is hashed. */
export function compareText(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

export function stripTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, '');
}

const HTML_ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** Safe as the content of an element and inside a quoted attribute. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => HTML_ESCAPES[character] ?? character);
}

export function hasEmailShape(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
}
