/** What a document says in words about why it carries no VAT, and the words that mark customs and alcohol. */
import { LEGAL_FORM } from '../bank-rows/words';
import { type Marker, marker, WORD_START, wholeWords } from './word-lists';

const ARTICLE_SIGNS = [
  String.raw`${WORD_START}art(?:icle|ikel|ículo|icolo|igo)?\.?`,
  String.raw`(?<![a-zžčćšđ])čl(?:anak|\.)?`,
  String.raw`${WORD_START}cl\.`,
  '§',
];

function articleReference(article: number): string {
  return String.raw`(?:${ARTICLE_SIGNS.join('|')})\s*${article}(?!\d)`;
}

/** A reference to an article of a law: "art. 148", "članak 148", "§ 148". */
export function ARTICLE(article: number): Marker {
  return marker(articleReference(article));
}

/** Supplies for vessels on the high seas, also by their French, Italian and Spanish provisions. */
export const EXEMPT_148 = marker(
  articleReference(148),
  wholeWords(String.raw`vessels? used, vessels? engaged, high seas, alto mare, otvorenom moru, navigation en haute mer,
    haute mer, tax~free fuel, duty~free fuel, bunkers? for vessels, bunkers? for ships, opskrb… brod…,
    art(?:icle|\.)? 262[\s-]*(?:ii|2), (?:art\.?)?8[\s-]*bis, art\.?\s*22 ley`),
);

/** A supply of goods to a business in another member state. */
export const EXEMPT_138 = marker(
  articleReference(138),
  wholeWords(String.raw`intra~(?:community|eu) (?:supply|delivery), innergemeinschaftliche, 6a ustg,
    intracommunautaire levering, cessione intracomunitaria,
    entrega intracomunitaria, livraison intracommunautaire, isporuka eu, isporuka u eu,
    čl(?:an\p{L}+|\.)?\s*41, ενδοκοινοτικ[ηή] παρ[αά]δοσ[ηή], art\.?\s*41 dl,
    art\.?\s*41 d\.l\., art\.?\s*41(?:\D+1)?\D*331/(?:19)?93, 262 ter, art\.?\s*25 ley, do riti`),
);

/** The customer owes the VAT. */
export const REVERSE = marker(
  articleReference(196),
  wholeWords(`reverse~charge, autoliquidaci…, autoliquidaç…, autoliquidation, inversione contabile, prijenos porezne obveze,
    steuerschuldnerschaft, inversi[oó]n del sujeto pasivo, btw~verlegd, verlegging van heffing,
    αντ[ιί]στροφη επιβ[αά]ρυνση`),
);

export const EXPORT = marker(
  articleReference(146),
  wholeWords(String.raw`export, izvoz, esportazione, exportaci[oó]n, exportation, ausfuhr…, art(?:icle|\.)? 262[\s-]*(?:i|1),
    art\.?\s*21 ley`),
);

/** Import VAT that nobody pays to customs: the company's own return owes it. */
export const POSTPONED = marker(wholeWords('postponed, diferid…, diferimiento, report de paiement'));

export const CUSTOMS = marker(
  wholeWords('customs…, carin…, dogan…, aduan…, alf[âa]ndeg…, douane…, zoll…, τελων…, import vat…, mrn'),
);

/** What was paid ahead of an invoice. */
export const PREPAYMENT = marker(
  wholeWords(`deposit…, depozit…, down~payment…, advance~payment…, prepayment…, acompte…, arrhes, accont…, anticip…, caparra,
    predujam…, predujm…, avans…, anzahlung…, abschlag…, aanbetaling…, adiantament…, förskott…, handpenning…, forskud(?!t)…,
    ennakko, ennakon, ennakko(?:lasku|maksu)…, käsiraha…, ettemaks…, zaliczk…, záloh(?!ov[áa]n[ií])…, előleg…, predplač(?:il|an)…`),
);

const AT_COST_WORDS = `disbursements?, d[ée]bours, spes[ae] anticipat[ae], suplidos?, durchlaufende[rn]? posten, prolazn… stavk…,
  (?:expenses|costs) paid (?:on|for) your (?:behalf|account), a\\.?p\\.?a, advance provisioning allowance,
  security deposit, d[ée]p[ôo]t de garantie, cauzione, fianza, kaution, vakuus…`;

/** What a customer repays at cost, advances for that, or leaves as security: it is no price. Italians name the provision alone. */
export const AT_COST = marker(
  wholeWords(AT_COST_WORDS),
  wholeWords(String.raw`esclus[aeio] (?:ex )?art\.?\s*15, art\.?\s*15 .*633`),
);

/** A text that names nothing else: "Agency fee and disbursements" has a price in it. */
export const ONLY_AT_COST = marker(
  String.raw`^(?=[^]*${wholeWords(AT_COST_WORDS)})(?:\P{L}*${wholeWords(`${AT_COST_WORDS}, at cost, top~up, refundable,
    of (?:the )?charter (?:fee|price)`)})+\P{L}*$`,
);

const CUSTOMS_OFFICE = marker(
  wholeWords(`customs, carinsk…, carinarnic…, dogan[ae], aduanas?, aduaneira, alf[âa]ndega d[aeo], douanes?,
    zoll, (?:haupt)?zollamt, (?:bundes)?zollverwaltung, uprava (?:prihoda i )?carina, gümrük müdürlü[gğ]ü,
    τελωνε[ιί](?:ο|ου|ων)`),
);

/** Those who clear goods through customs for others, and write invoices for it. */
const CUSTOMS_AGENT = marker(
  wholeWords(`broker…, clear…, forward…, agent…, agencia de aduanas?, ag[êe]ncia aduaneira,
    agence en douanes?, transit…, spedi…, shipping, logisti…, freight, cargo`),
);

const TAX_OFFICE = marker(wholeWords('tax…, revenue…, belasting…, tribut…, steuer…, porez…, prihoda'));

/** By its name, and not that of a business or of somebody called Zollinger. */
export function isCustomsOffice(name: string | null | undefined): boolean {
  return CUSTOMS_OFFICE.test(name) && !CUSTOMS_AGENT.test(name) && !LEGAL_FORM.test(name ?? '');
}

/** Some customs offices also take what the company's own returns come to. */
export function takesAllTaxes(name: string | null | undefined): boolean {
  return isCustomsOffice(name) && TAX_OFFICE.test(name);
}

/** Alcohol and tobacco. */
export const ALCOHOL = marker(
  wholeWords(`wine, vino, vin, beer, pivo, birra, cerveza, spirits, whisky, whiskey, vodka, gin, rum, champagne, liquor,
    alcohol…, tobacco, cigarett…, duhan, tabacco, tabaco`),
);

/** Tolls and parking, which are filed with the travel. */
export const ROAD = marker(
  wholeWords(`toll…, p[ée]ages?, pedagg…, peajes?, cestarin…, δι[οό]δι…, portage(?:m|ns), maut…, autorout…, autostrad…, autopist…,
    autocest…, autobahn…, parking…, car~park…, stationnement, parchegg…, sosta, aparcamiento…, estacionam…, parkir…, parken, parkhaus,
    parkgeb[üu]hr…, parkschein…, parkeer…, parkeren, στ[αά]θμευσ…`),
);

export const YACHT = marker(
  wholeWords(String.raw`yacht…, \p{L}*yachts?, boats?, vessel, hull, tender, catamaran…, [ms]/[yv], imbarcazion…, barca, scafo, bateaux?, navire,
    coque, embarcaci[oó]n…, barco, casco, plovil…, brod, jaht…, schiff, boot, rumpf, jacht…, schip, σκ[αά]φ…, θαλαμηγ…`),
);
