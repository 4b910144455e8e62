/**
 * The one answer to "the same supplier?", however people, papers and banks write a name: `isOneSupplier` tells who surely is, and
 * `mayBeOneSupplier` who may be.
 */
import { remembered } from './collections';
import { folded, oneSpelling, orderlessKey } from './text';
import { text } from './values';

/** What some leave out of a company's name. Lithuania's "MB" is missing, as many firms are called by such initials. */
export const LEGAL_FORMS: ReadonlySet<string> = new Set(
  `ltd limited llc inc plc llp lp co company corp corporation doo dd jdoo ood eood srl srls snc spa sas sarl sa sl slu gmbh ag kg bv
  nv oy ab as aps pty pte kft lda se ehf ae epe ike oe ee uab sia ou sau sasu eurl unipessoal unipersonale`.split(
    /\s+/,
  ),
);

/** Legal forms, what some write as a sign or leave out, and what banks make of "Joe's". */
const NAME_NOISE = new Set([...LEGAL_FORMS, 'the', 'and', 'und', 's']);

/** What stands for the name on a paper that tells none. */
const NO_NAME = /^(unknown( supplier| vendor)?|supplier|vendor|n ?a|none|null|tbc)$/;

/** Fewer letters may begin any word. */
const TELLING_LETTERS = 4;
/** The least likeness of names that may be one supplier's. */
const PERHAPS = 0.7;
/** The likeness of a name to one that bears half of its words. It tells only beside the same sum. */
export const HALF_ALIKE = PERHAPS / 2;

export interface SupplierName {
  words: readonly string[];
  /** Not everybody writes "Blue Water" as two words. */
  letters: string;
  legalForm: string;
}

/** As in "Rossi & C. S.r.l.", but not in "A. & C. Marine". */
const AND_COMPANY = /(?<=\p{L}{2}.*?)(?:[&+]|\b(?:e|and|und)\s)\s*c\b/gu;
/** Banks write "S.r.l." as "S R L". The "e" of "Rossi M. e Figli" is a word. */
const SPELLED = /\b[a-z](?:[\s./]+(?!e\s\p{L}{3})[a-z]\b)+/gu;
/** What stands before it is the name's, as in "Nautica B. S.r.l.". A shorter form may itself be initials. */
const FORM_AT_END = new RegExp(`(?:${[...LEGAL_FORMS].filter((form) => form.length > 2).join('|')})$`);

function wordsIn(written: string): string[] {
  const plain = folded(written.normalize('NFKD'))
    .replace(AND_COMPANY, '& co')
    .replace(SPELLED, (letters) => letters.replace(/[\s./]+/g, '').replace(FORM_AT_END, ' $&'));
  const words = plain.match(/[\p{L}\p{N}]+/gu) ?? [];
  return NO_NAME.test(words.join(' ')) ? [] : words;
}

/** For what is compared with many. */
export function readName(written: string): SupplierName {
  const all = wordsIn(written);
  const telling = all.filter((word) => !NAME_NOISE.has(word));
  const name = (telling.length > 0 ? telling : all).join(' ');
  // Some write "Fuels" for "Fuel".
  const spelled = oneSpelling(name.replace(/(?<=\w\w)s\b/g, ''));
  // "Company Limited" is also "Co. Ltd" or "Ltd".
  const forms = all.filter((word) => LEGAL_FORMS.has(word) && !/^co(mpany)?$/.test(word));
  return {
    words: spelled.split(' '),
    letters: spelled.replaceAll(' ', ''),
    legalForm: forms.join(' ').replace('limited', 'ltd'),
  };
}

const nameOf = remembered(readName);
const keyOf = remembered((written) => orderlessKey(nameOf(written).letters));

type Written = string | null | undefined;

/** The same for all ways of writing one supplier's name; empty where there is none. Not for showing or storing. */
export function supplierKey(name: Written): string {
  return keyOf(text(name));
}

/** Whether the other name has all of these words, in any order, and a lone letter: an initial, or the "e" of "Rossi e Figli". */
function lacksLetter({ words }: SupplierName, other: SupplierName): boolean {
  const more = other.words.filter((word) => !words.includes(word));
  return other.words.length === words.length + 1 && /^[a-z]$/.test(more.join(' '));
}

/** "Dock A" isn't "Dock B". */
function differByLetter(one: SupplierName, other: SupplierName): boolean {
  return lacksLetter(one, other) || lacksLetter(other, one);
}

/** For what is the company's own: a sister may bear its name and a letter. */
export function isOneToTheLetter(one: Written, other: Written): boolean {
  return supplierKey(one) !== '' && supplierKey(one) === supplierKey(other);
}

/** A company's sister or holding may differ from it in nothing but a letter or its legal form, which then have to be the same, too. */
export function isOneSupplier(one: Written, other: Written, { byLegalForm = false } = {}): boolean {
  const [name, otherName] = [nameOf(text(one)), nameOf(text(other))];
  const isOne = isOneToTheLetter(one, other);
  return byLegalForm ? isOne && name.legalForm === otherName.legalForm : isOne || differByLetter(name, otherName);
}

/** Whether the short name begins at a word of the long one: "Ace" isn't in "Palace Hotel", nor "Mar" in "Marina". */
function holds({ words, letters }: SupplierName, { letters: short }: SupplierName): boolean {
  if (short.length < TELLING_LETTERS) return words.includes(short);
  return letters.includes(short) && words.some((_word, index) => words.slice(index).join('').startsWith(short));
}

/** Whether a text, such as a bank's words on a payment, bears the supplier's whole name. */
export function namesSupplier(words: Written, supplier: Written): boolean {
  return supplierKey(supplier) !== '' && holds(nameOf(text(words)), nameOf(text(supplier)));
}

/** From 0 to 1, how much of a supplier's name another name or a text bears. */
export function likenessOf(supplier: SupplierName, other: SupplierName): number {
  if (!supplier.letters || !other.letters) return 0;
  const [short, long] = supplier.letters.length < other.letters.length ? [supplier, other] : [other, supplier];
  if (holds(long, short)) return PERHAPS + (1 - PERHAPS) * (short.letters.length / long.letters.length);
  const shared = supplier.words.filter((word) => other.words.includes(word));
  // Many banks write the family name first, or leave out an initial.
  const isWhole = shared.length === supplier.words.length && short.letters.length === long.letters.length;
  if (isWhole || differByLetter(supplier, other)) return 1;
  return PERHAPS * (shared.length / supplier.words.length);
}

/**
 * Also by a short or a trading name. Two that only share a town or their first word are apart. Beside the same number and sum, most of
 * the words are enough, as some write "Svcs" for "Services".
 */
export function mayBeOneSupplier(one: Written, other: Written, { byMostWords = false } = {}): boolean {
  const [name, otherName] = [nameOf(text(one)), nameOf(text(other))];
  const likeness = Math.max(likenessOf(name, otherName), likenessOf(otherName, name));
  return isOneSupplier(one, other) || likeness >= PERHAPS || (byMostWords && likeness > HALF_ALIKE);
}
