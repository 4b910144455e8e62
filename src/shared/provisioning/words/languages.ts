/** How each document language writes money, quantities and months. A unit has a word for exactly one, and another. */
import { isKeyOf } from '#shared/values';
import { SHORT_MONTH_NAMES } from '#shared/written-days';

/**
 * What one language needs for its amounts, quantities and dates. marksOf hands out these shared
 * objects themselves, so a caller must not change one.
 */
export interface DocumentMarks {
  /** A pattern with `{amount}` and `{symbol}`. */
  money: string;
  /**
   * The separators only, so 1234.5 is "1,234.5" with the English pair and "1.234,5" with the
   * Italian one.
   */
  number: { decimal: string; thousands: string };
  /**
   * Keyed by unit code. The type takes any string as a code, so the compiler does not notice one
   * that is added to a single language: add it to all four.
   */
  units: Record<string, [one: string, several: string]>;
  /**
   * Twelve names, January first, so month 2 is at index 1. Their lengths differ ("mai", "juil."),
   * so don't cut them out of a text by width.
   */
  mons: readonly string[];
}

/**
 * Also the fallback of marksOf, so a unit missing here is missing for unknown languages too.
 */
const ENGLISH: DocumentMarks = {
  money: '{symbol}{amount}',
  number: { decimal: '.', thousands: ',' },
  units: {
    kg: ['kg', 'kg'],
    l: ['l', 'l'],
    pc: ['', ''],
    btl: ['bottle', 'bottles'],
    can: ['can', 'cans'],
    tin: ['tin', 'tins'],
    jar: ['jar', 'jars'],
    pack: ['pack', 'packs'],
    box: ['box', 'boxes'],
    bag: ['bag', 'bags'],
    roll: ['roll', 'rolls'],
    set: ['set', 'sets'],
    pair: ['pair', 'pairs'],
    punnet: ['punnet', 'punnets'],
    bunch: ['bunch', 'bunches'],
  },
  mons: SHORT_MONTH_NAMES,
};

/**
 * The thousands mark is a narrow no-break space, which keeps a long number on one line. It is
 * written as an escape because it would look like a plain space here.
 */
const FRENCH: DocumentMarks = {
  money: '{amount} {symbol}',
  number: { decimal: ',', thousands: '\u202F' },
  units: {
    kg: ['kg', 'kg'],
    l: ['l', 'l'],
    pc: ['', ''],
    btl: ['bouteille', 'bouteilles'],
    can: ['canette', 'canettes'],
    tin: ['boîte', 'boîtes'],
    jar: ['pot', 'pots'],
    pack: ['paquet', 'paquets'],
    box: ['boîte', 'boîtes'],
    bag: ['sac', 'sacs'],
    roll: ['rouleau', 'rouleaux'],
    set: ['lot', 'lots'],
    pair: ['paire', 'paires'],
    punnet: ['barquette', 'barquettes'],
    bunch: ['botte', 'bottes'],
  },
  mons: ['janv.', 'févr.', 'mars', 'avr.', 'mai', 'juin', 'juil.', 'août', 'sept.', 'oct.', 'nov.', 'déc.'],
};

/**
 * Plurals are listed, not derived: "paio" becomes "paia", and "kit" stays as it is.
 */
const ITALIAN: DocumentMarks = {
  money: '{amount} {symbol}',
  number: { decimal: ',', thousands: '.' },
  units: {
    kg: ['kg', 'kg'],
    l: ['l', 'l'],
    pc: ['', ''],
    btl: ['bottiglia', 'bottiglie'],
    can: ['lattina', 'lattine'],
    tin: ['scatoletta', 'scatolette'],
    jar: ['vasetto', 'vasetti'],
    pack: ['confezione', 'confezioni'],
    box: ['scatola', 'scatole'],
    bag: ['sacchetto', 'sacchetti'],
    roll: ['rotolo', 'rotoli'],
    set: ['kit', 'kit'],
    pair: ['paio', 'paia'],
    punnet: ['vaschetta', 'vaschette'],
    bunch: ['mazzo', 'mazzi'],
  },
  mons: ['gen', 'feb', 'mar', 'apr', 'mag', 'giu', 'lug', 'ago', 'set', 'ott', 'nov', 'dic'],
};

/**
 * "can" and "tin" share the word "lata", so a word cannot be turned back into its code.
 */
const SPANISH: DocumentMarks = {
  money: '{amount} {symbol}',
  number: { decimal: ',', thousands: '.' },
  units: {
    kg: ['kg', 'kg'],
    l: ['l', 'l'],
    pc: ['', ''],
    btl: ['botella', 'botellas'],
    can: ['lata', 'latas'],
    tin: ['lata', 'latas'],
    jar: ['tarro', 'tarros'],
    pack: ['paquete', 'paquetes'],
    box: ['caja', 'cajas'],
    bag: ['bolsa', 'bolsas'],
    roll: ['rollo', 'rollos'],
    set: ['juego', 'juegos'],
    pair: ['par', 'pares'],
    punnet: ['tarrina', 'tarrinas'],
    bunch: ['manojo', 'manojos'],
  },
  mons: ['ene', 'feb', 'mar', 'abr', 'may', 'jun', 'jul', 'ago', 'sept', 'oct', 'nov', 'dic'],
};

/**
 * These keys are the language codes that marksOf knows.
 */
const LANGUAGES = { en: ENGLISH, fr: FRENCH, it: ITALIAN, es: SPANISH };

/** English for a language that has none. */
export function marksOf(language: string | null | undefined): DocumentMarks {
  // The whole code has to match: "fr" gives French, but "fr-CA" gives English, as null does.
  return isKeyOf(language, LANGUAGES) ? LANGUAGES[language] : ENGLISH;
}
