/**
 * An order as its supplier reads it, in each document language.
 *
 * A day is its number and the language's month, in the yacht's time zone. A quantity has the language's marks and at
 * most three decimals. An item goes by its name in the language, else by the line's own text. The estimated total always
 * has its cents.
 */
import { marksOf } from '#shared/provisioning/words/languages';
import { isKeyOf } from '#shared/values';

/**
 * The pattern for the other languages, and the words used when a language has no sheet. The names
 * in braces are filled in by the letter. In `line` and `total` only the first occurrence of a
 * marker is replaced, so each may stand there once. {unit} needs the space before it, and {to}
 * must end its sentence, or the dash stays when no end is known.
 */
const ENGLISH = {
  title: 'Order {number}',
  subject: 'Order {number} — {yacht}',
  from: '{yacht}',
  deliver: 'Delivery: {from} – {to}',
  place: 'Place: {place}',
  contact: 'Contact on board: {contact}',
  line: '{qty} {unit} {text}',
  part_no: 'part no. {part}',
  total: 'Estimated total: {est}',
  exemption: 'Supplies to a commercial vessel, zero-rated for VAT (declaration attached).',
  thanks: 'Please confirm the order and the quantities.',
  places: {
    quay: 'on the quay',
    tender: 'by tender',
    berth: 'at the berth',
    agent: 'at the agent',
    yacht: 'on board',
  },
  groups: {
    fresh: 'Fresh',
    dry: 'Dry stores',
    frozen: 'Frozen',
    high_value: 'High value',
    drinks: 'Drinks',
    stores: 'Stores',
    parts: 'Parts',
  },
};

/**
 * Each language must have the same keys, or it does not compile. The texts are plain strings to
 * the compiler, so a misspelt or forgotten marker goes unnoticed until an order is printed.
 */
type OrderSheetWords = typeof ENGLISH;

/**
 * Place names follow the label "Lieu" and may be followed by a berth, so they are phrases without
 * a full stop.
 */
const FRENCH: OrderSheetWords = {
  title: 'Commande {number}',
  subject: 'Commande {number} — {yacht}',
  from: '{yacht}',
  deliver: 'Livraison : {from} – {to}',
  place: 'Lieu : {place}',
  contact: 'Contact à bord : {contact}',
  line: '{qty} {unit} {text}',
  part_no: 'réf. {part}',
  total: 'Total estimé : {est}',
  exemption: 'Fournitures pour navire commercial, exonérées de TVA (attestation jointe).',
  thanks: 'Merci de confirmer la commande et les quantités.',
  places: {
    quay: 'à quai',
    tender: "par l'annexe",
    berth: 'au poste',
    agent: "chez l'agent",
    yacht: 'à bord',
  },
  groups: {
    fresh: 'Frais',
    dry: 'Épicerie',
    frozen: 'Surgelés',
    high_value: 'Grande valeur',
    drinks: 'Boissons',
    stores: 'Fournitures',
    parts: 'Pièces',
  },
};

/**
 * The keys of `groups` are what the letter sorts its lines by. They stay as they are in every
 * language, and only the headings are translated.
 */
const ITALIAN: OrderSheetWords = {
  title: 'Ordine {number}',
  subject: 'Ordine {number} — {yacht}',
  from: '{yacht}',
  deliver: 'Consegna: {from} – {to}',
  place: 'Luogo: {place}',
  contact: 'Contatto a bordo: {contact}',
  line: '{qty} {unit} {text}',
  part_no: 'cod. {part}',
  total: 'Totale stimato: {est}',
  exemption: 'Forniture per nave commerciale, esenti IVA (dichiarazione allegata).',
  thanks: "Vi preghiamo di confermare l'ordine e le quantità.",
  places: {
    quay: 'in banchina',
    tender: 'col tender',
    berth: "all'ormeggio",
    agent: "presso l'agente",
    yacht: 'a bordo',
  },
  groups: {
    fresh: 'Freschi',
    dry: 'Dispensa',
    frozen: 'Surgelati',
    high_value: 'Alto valore',
    drinks: 'Bevande',
    stores: 'Forniture',
    parts: 'Ricambi',
  },
};

/**
 * The exemption sentence is printed only for an order with an exemption note, the thanks on every
 * order.
 */
const SPANISH: OrderSheetWords = {
  title: 'Pedido {number}',
  subject: 'Pedido {number} — {yacht}',
  from: '{yacht}',
  deliver: 'Entrega: {from} – {to}',
  place: 'Lugar: {place}',
  contact: 'Contacto a bordo: {contact}',
  line: '{qty} {unit} {text}',
  part_no: 'ref. {part}',
  total: 'Total estimado: {est}',
  exemption: 'Suministros para buque comercial, exentos de IVA (declaración adjunta).',
  thanks: 'Por favor, confirmen el pedido y las cantidades.',
  places: {
    quay: 'en el muelle',
    tender: 'con la auxiliar',
    berth: 'en el amarre',
    agent: 'en el agente',
    yacht: 'a bordo',
  },
  groups: {
    fresh: 'Frescos',
    dry: 'Despensa',
    frozen: 'Congelados',
    high_value: 'Alto valor',
    drinks: 'Bebidas',
    stores: 'Suministros',
    parts: 'Repuestos',
  },
};

/**
 * A new language needs its sheet entered here. Until then docWords answers with English.
 */
const SHEETS = { en: ENGLISH, fr: FRENCH, it: ITALIAN, es: SPANISH };

/**
 * The words are spread after the marks, so they win if both have a key of the same name. A
 * language without a sheet, such as "de", gets English words beside whatever marks marksOf gives
 * for it. Only the outer object is new: `places` and `groups` are the shared constants, so a
 * caller must not change them.
 */
export function docWords(language: string) {
  return { ...marksOf(language), ...(isKeyOf(language, SHEETS) ? SHEETS[language] : ENGLISH) };
}
