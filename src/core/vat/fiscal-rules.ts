/** The fixed rules under the fiscal check. A change to any of them needs a new `FISCAL_RULES_VERSION`. */
import { expandShorthands, WORD_START } from './law/word-lists';

/** The document types that are full VAT invoices. */
export const FULL_TYPES: ReadonlySet<string> = new Set(['invoice', 'credit_note']);

export const SIMPLIFIED_TYPES: ReadonlySet<string> = new Set(['receipt']);

/** Documents from these sources are never VAT documents. */
export const NOT_VAT_SOURCES: ReadonlySet<string> = new Set(['payslip']);

/** Found inside longer words too, so "exempt" covers "exemption". A blank is any white space, `~` an optional gap. */
const EXEMPTION_PHRASES = [
  'tax~free',
  'duty~free',
  'exempt',
  'oslobod',
  'oslobođ',
  'neoporeziv',
  'ne\\s?podlije',
  'bez pdv',
  'izvoz',
  'export',
  'clanak',
  'steuerfrei',
  'befreit',
  'esente',
  'esenzione',
  'non imponibile',
  'exoner',
  'exonér',
  'isen[tç]',
  'exent[ao]',
  'n(?:o|on|[ãa]o) (?:suje|soumis|soggett)',
  'fuori campo',
  'hors~champ',
  'nicht steuerbar',
  'vrijgesteld',
  'απαλλ[αά]',
  'reverse~charge',
  'prijenos porezne',
  'inversione contabile',
  'autoliquidaci',
  'autoliquidaç',
  'auto~liquidation',
  'steuerschuldnerschaft',
  'inversi[oó]n del sujeto pasivo',
  'btw~verlegd',
  'verlegging van heffing',
  'αντ[ιί]στροφη επιβ[αά]ρυνση',
  'intra~com',
  'ενδοκοινοτικ',
  'outside the scope',
  'tourist tax',
  'taxe de séjour',
  '(?:imposta|tassa) di soggiorno',
  'toeristenbelasting',
  'impuesto (?:de |sobre )?(?:el )?turis',
  'tasa tur[ií]stica',
  'kurtaxe',
  'boravi[sš]n',
  'disbursement',
  'débours',
  'prolazn[ae] stavk',
  'suplido',
  'spese anticipat',
  'durchlaufend',
  'not subject to vat',
];
const ARTICLE_NUMBER = String.raw`(?:${WORD_START}art(?:\.|icle|ikel|ículo|icolo|igo)?|άρθρο|(?<!\p{L})čl(?:anak)?\.?)\s*\d`;
const ZERO_RATE = String.raw`(?<!\d[.,]?)0+(?:[.,]0+)?\s?%\s*(?:vat|pdv|iva|tva|mwst|btw)`;

const EXEMPTION_WORDS = new RegExp(
  [...EXEMPTION_PHRASES.map(expandShorthands), ARTICLE_NUMBER, ZERO_RATE].join('|'),
  'iu',
);

/** The first words of a text that state an exemption, a zero rate, a reverse charge or that no VAT applies. */
export function statedExemption(text: string): string | null {
  return EXEMPTION_WORDS.exec(text.normalize('NFC'))?.[0].trim() ?? null;
}
