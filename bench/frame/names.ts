/** Pairs of names, as papers, people, banks and tills write them. */
import { range } from '#shared/collections';
import { stripAccents } from '#shared/text';
import { Random } from '#testing/simulation/random';

/**
 * `one` is the name as it was made up, and `other` is what a way of writing has made of it.
 */
export interface Pair {
  one: string;
  other: string;
  /** What is special about the name, and in how it is written. */
  madeOf: string[];
  /** Whether both are called so: one supplier or one person. */
  areOne: boolean;
}

/**
 * These lists make the names and are also built into the patterns below. Places, first names and
 * families go in as they are, so none may hold a character with a meaning in regular expressions.
 * Of the legal forms, the dots are escaped.
 */
const PLACES = ['Kalkara', 'Antibes', 'Palma', 'Šibenik', 'Kvarner', 'Gozo', 'Bodrum', 'Split'];
const TRADES = ['Marine', 'Rigging', 'Chandlery', 'Bunkers', 'Yacht Services', 'Provisions'];
const FORMS = ['Ltd', 'd.o.o.', 'S.L.', 'S.r.l.', 'GmbH', 'Kft.'];
const FIRST_NAMES = ['Tom', 'Marie', 'Peter', 'Luka', 'Zoë', 'Juan'];
const FAMILIES = ['Rossi', 'Hardwick', 'Nowak', 'Perić', 'Müller', 'Cruz', 'Dubois'];

/** By what is special about them. The empty key is what most are called. */
type Names = Record<string, (random: Random) => string>;
/** By how they differ from the name. The empty key changes nothing, as any other may: then there is no such pair. */
type Ways = Record<string, (name: string, random: Random) => string>;

/**
 * Ends before Z, which “another lone letter” puts in its place. So that letter is another one in
 * any case.
 */
const letter = (random: Random) => random.of([...'ABCDEFGHJKLMN']);
const person = (random: Random) => `${random.of(FIRST_NAMES)} ${random.of(FAMILIES)}`;
/**
 * Replaces the first space, the one after the first name: “Tom Rossi” becomes “Tom K. Rossi”.
 */
const withInitial = (random: Random) => person(random).replace(' ', ` ${letter(random)}. `);

const SUPPLIERS: Names = {
  '': (random) => `${random.of(PLACES)} ${random.of(TRADES)} ${random.of(FORMS)}`,
  '“& C.”': (random) => `${random.of(['Cantiere', 'Fratelli', 'Nautica'])} ${random.of(FAMILIES)} & C. S.r.l.`,
  '“& Figli”': (random) => `${random.of(FAMILIES)} & Figli`,
  'a person’s name': person,
  'a middle initial': withInitial,
  'initials first': (random) => `${letter(random)}.${letter(random)}. ${random.of(TRADES)} ${random.of(FORMS)}`,
  'a lone letter last': (random) => `${random.of(['Dock', 'Pier', 'Studio'])} ${letter(random)}`,
  'two letters': (random) => `${random.of(['GO', 'MB', 'HK', 'DM'])} ${random.of(FORMS)}`,
  'a number': (random) => `${random.of(['Marina', 'Bar', 'Studio'])} ${10 + random.below(90)}`,
};

const PEOPLE: Names = {
  '': person,
  'a middle initial': withInitial,
  'a middle name': (random) => person(random).replace(' ', ` ${random.of(['Carlos', 'Anne', 'van', 'James'])} `),
  'one name': (random) => random.of(['Suparman', 'Wayan', 'Sukarno']),
  'a post in place of a name': (random) => `${random.of(['Deckhand', 'Stewardess'])} ${1 + random.below(5)}`,
};

/**
 * Whatever stands in the middle goes with the first name, so “Tom K. Rossi” turns into “Rossi Tom
 * K.” or “Rossi, Tom K.”. “Rossi & Figli” begins with no first name and stays as it is.
 */
const A_PERSON = new RegExp(`^((?:${FIRST_NAMES.join('|')})(?: .+)?) (${FAMILIES.join('|')})$`);
/**
 * Takes two letters or more between a first name and a further space, and keeps the first: “Juan
 * Carlos Cruz” becomes “Juan C. Cruz”. An initial with its dot doesn't match, nor does a family
 * name at the end.
 */
const A_MIDDLE_NAME = new RegExp(`(?<=^(?:${FIRST_NAMES.join('|')}) )(\\p{L})\\p{L}+(?= )`, 'u');
/**
 * The space before the form belongs to the match, so that none is left at the end when the form is
 * taken away.
 */
const A_LEGAL_FORM = new RegExp(` (${FORMS.join('|').replaceAll('.', '\\.')})$`);

/**
 * A way may fit few names, as one that finds nothing to change returns the name itself. Lone
 * letters go together with an “&” before them: “Cantiere Rossi & C. S.r.l.” becomes “Cantiere
 * Rossi S.r.l.”. Letter by letter, “d.o.o.” becomes “d o o”. “S.L.” has no third letter, so a
 * space is left at its end, which is why that way trims.
 */
const WRITTEN: Ways = {
  '': (name) => name,
  'in capitals': (name) => stripAccents(name).toUpperCase(),
  'in capitals without dots': (name) => stripAccents(name).toUpperCase().replaceAll('.', ''),
  'without its lone letters': (name) => name.replace(/ (& )?\p{L}\.?(?= |$)/gu, ''),
  'with its middle name as an initial': (name) => name.replace(A_MIDDLE_NAME, '$1.'),
  'with the family name first': (name, random) => name.replace(A_PERSON, `$2${random.of([' ', ', '])}$1`),
  'with another word for “&”': (name, random) => name.replace('&', random.of(['e', 'E', 'and', 'und', '+'])),
  'without its legal form': (name) => name.replace(A_LEGAL_FORM, ''),
  'with its legal form letter by letter': (name) =>
    name.replace(/(?<= \p{L})\.(\p{L})\.(?:(\p{L})\.)?$/u, ' $1 $2').trim(),
  'with “Svcs” for “Services”': (name) => name.replace('Services', 'Svcs'),
};

/** These belong to somebody else, who is called alike. */
const OTHERS: Ways = {
  'another number': (name) => name.replace(/\d+$/, (number) => `${Number(number) + 1}`),
  'another lone letter': (name) => name.replace(/(?<= )\p{L}$/u, 'Z'),
  'another legal form': (name) => name.replace(A_LEGAL_FORM, ' SA'),
  'another first name': (name) => name.replace(new RegExp(`^(${FIRST_NAMES.join('|')}) `), 'Ingrid '),
  'another place': (name) => name.replace(new RegExp(`^(${PLACES.join('|')}) `), 'Valletta '),
};

/**
 * Crosses the kinds of name with the ways. For suppliers, 9 kinds, 10 ways of writing and 12 seeds
 * give at most 1080 pairs. Some may be equal: there are just three names for “one name”, so twelve
 * seeds must repeat them.
 */
function pairsOf(names: Names, ways: Ways, areOne: boolean, ofEach: number): Pair[] {
  return Object.entries(names).flatMap(([special, name]) =>
    Object.entries(ways).flatMap(([way, write]) =>
      range(ofEach).flatMap((seed) => {
        // Begins anew for each way, so a seed has the same name under all of them. What the way
        // itself draws comes after the name.
        const random = new Random(seed);
        const one = name(random);
        const other = write(one, random);
        // An unchanged name is kept under the empty way, where being equal is the point. Under any
        // other it is dropped: it would be listed as written differently, and among `OTHERS` two
        // equal names would count as two parties.
        return way && other === one ? [] : { one, other, madeOf: [special, way].filter(Boolean), areOne };
      }),
    ),
  );
}

/**
 * Both halves start from the same names, so a rule that says yes to everything fails in the
 * second, and one that says no to everything in the first.
 */
export function pairsOfSuppliers(ofEach: number): Pair[] {
  return [...pairsOf(SUPPLIERS, WRITTEN, true, ofEach), ...pairsOf(SUPPLIERS, OTHERS, false, ofEach)];
}

export function pairsOfPeople(ofEach: number): Pair[] {
  return [...pairsOf(PEOPLE, WRITTEN, true, ofEach), ...pairsOf(PEOPLE, OTHERS, false, ofEach)];
}
