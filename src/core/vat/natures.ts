/** What a line of a document pays for. Its nature decides where it is taxed and whether its VAT may be deducted. */
import { searchable, wholeWords } from './law/word-lists';

/** The natures that a person may give a line or a supplier. */
export const NATURES = [
  'goods',
  'fuel',
  'provisions',
  'passenger_car',
  'berth',
  'port_fee',
  'accommodation',
  'restaurant',
  'event',
  'passenger_transport',
  'service',
  'repair',
  'agency',
  'professional',
  'crew',
  'goods_transport',
  'telecom',
  'software',
  'vessel_hire',
  'car_hire',
  'insurance',
  'financial',
  'entertainment',
  'gift',
  'wages',
  'tax',
  'public_fee',
] as const;

export type KnownNature = (typeof NATURES)[number];
export type Nature = KnownNature | 'unknown';

function family(...natures: KnownNature[]): ReadonlySet<Nature> {
  return new Set(natures);
}

/** Taxed where the goods are. */
export const GOODS_NATURES = family('goods', 'fuel', 'provisions', 'passenger_car');

/** Taxed where the service is performed. */
export const WHERE_PERFORMED = family('berth', 'accommodation', 'restaurant', 'event', 'passenger_transport');

/** Taxed where a business customer is established, or else where the supplier is. */
export const GENERAL_SERVICES = family(
  'service',
  'repair',
  'agency',
  'professional',
  'crew',
  'goods_transport',
  'telecom',
  'software',
);

export const EXEMPT_NATURES = family('insurance', 'financial');

/** No supply in the scope of VAT. */
export const OUTSIDE_NATURES = family('public_fee', 'tax', 'wages');

function entry(nature: KnownNature, words: string, unlessFollowedBy?: string): { nature: KnownNature; words: RegExp } {
  const exception = unlessFollowedBy ? `(?!\\s*${wholeWords(unlessFollowedBy)})` : '';
  return { nature, words: new RegExp(wholeWords(words) + exception, 'u') };
}

/**
 * The first entry that matches decides, wherever its words stand in the text, so the more specific ones come first:
 * "customs clearance" is a tax and not an agent's service. See `wholeWords` for the notation.
 */
const WORDS = [
  // Not M/Y Carina, whose name is the Croatian for customs, nor a German hose of 2 inches.
  entry(
    'tax',
    `customs…, (?<![ms]/[yv] )carin…, dogan…, aduan…, douane…, (?<![0-9][\\s-])zoll, zoll\\p{L}+,
    import vat…, import duty…, import duties…, dua, c88, mrn`,
    'house hotel, house restaurant, house bar, house inn',
  ),
  entry(
    'port_fee',
    `tourist tax, sojourn tax, boravi[sš]n…, taxe de s[eé]jour, (?:imposta|tassa) di soggiorno, toeristenbelasting,
    vignette, navigation permit, cruising permit, tasse? portual…, port dues, harbou?r dues,
    lu[cč]k\\p{L}… pristojb…, light dues`,
  ),
  entry(
    'berth',
    `berth…, mooring…, vez, veza, vezova, ormeggi…, posto barca, amarre…, liegeplatz, anneau, anchorage,
    marina fee, dockage`,
  ),
  entry(
    'accommodation',
    `h[oô]tel…, accommodation, lodging, smje[sš]taj…, albergo, alloggio, alojami?ento, overnachting…,
    h[eé]bergement, nuit[eé]es?, unterkunft, übernachtung…, pernottament…, no[cć]enj…, διαμον[ηή], airbnb, apartman…`,
    '(?:de )?(?:web, internet, sites?, domaines?), mutualis[eé]',
  ),
  entry(
    'restaurant',
    `restaurant…, ristorant…, restoran…, konob…, trattori…, brasserie, bistro, caf[eé], bar bill, dinner, lunch,
    catering, ugostitelj…`,
  ),
  entry(
    'professional',
    '(?:fiscal|tax|vat|legal|agent|owner|owner.s) representation, rappresentanza (?:fiscale|legale)',
  ),
  entry(
    'entertainment',
    'entertainment, representation, reprezentacij…, rappresentanza, atenciones, r[eé]ception client',
    'systems?',
  ),
  entry('gift', 'gift…, poklon…, regal[io], regalos, omagg…, cadeaux?, geschenk…'),
  entry(
    'passenger_transport',
    `flight…, airfare, air ticket, airline, zrakoplov…, volo, vuelo, t[aá]xis?, uber, train ticket, ferry ticket,
    bus ticket, sncf, tgv, trenitalia, renfe, transfer to airport, transfer to the airport`,
  ),
  entry(
    'car_hire',
    `rent~a~car, car rental, car hire, najam auto…, najam vozil…, noleggio auto(?:vettur[ae])?,
    alquiler (?:de )?(?:coche|veh[ií]culo)s?, location (?:de )?(?:voiture|v[eé]hicule)s?,
    ενοικ[ιί]αση αυτοκιν[ηή]τ…, aluguer de (?:carro|viatura|autom[oó]vel), huur~auto, huur~wagen, autoverhuur,
    mietwagen…`,
  ),
  entry(
    'agency',
    String.raw`charter (?:commission|broker)…, charter(?:provision|commissie)…,
    (?:commission[sei]?|provvigion\p{L}+|provizij\p{L}+|comisi[oó]n|comiss[ãa]o) (?:\S+ )*(?:ch[aá]rter|noleggio)…`,
  ),
  entry(
    'vessel_hire',
    `charter…, najam broda…, najam plovil…, noleggio barca…, noleggio yacht…, noleggio imbarcazion…, fletamento,
    bareboat, crewed charter`,
  ),
  entry(
    'insurance',
    'insurance, osiguranj…, assicurazion…, seguro, assurance, versicherung, p\\s*&\\s*i, hull & machinery',
  ),
  entry('financial', 'bank fees?, bank charges?, commission bancaire, provizij… bank…, interest, kamat…, interessi'),
  // An accountant's work.
  entry('professional', 'obra[cč]un pla[cć]a, elaborazione (?:stipendi|paghe), gesti[oó]n (?:de )?n[oó]minas?'),
  // Every form of the Croatian "plaća", but neither "plaćanje", a payment, nor the English "place" and "placemats".
  entry('wages', 'salary, salaries, wages?, pla[cć](?:a|i|u|om|ama), plaće, stipendi…, salario, n[oó]mina'),
  entry(
    'crew',
    `crew placement, crew agency, crew management, manning, payroll service…, payroll admin…, payroll fees?,
    payroll charges?, payroll processing, crew payroll`,
  ),
  // "Payroll March" is pay passed through; "Harbour Payroll Ltd" is only a bureau's name.
  entry(
    'wages',
    'payroll',
    `fees?, services?, charges?, admin…, processing, management, bureau, account, company, group, solutions, ltd,
    limited, llc, inc, plc, gmbh, sarl, srl, bv, doo, d\\.o\\.o`,
  ),
  entry(
    'fuel',
    `fuel, diesel, gas~oil, bunker…, gorivo, goriva, dizel, eurodiesel, carburant…, gasolio, kraftstoff, benzin…,
    petrol, lubricant…, engine oil`,
  ),
  entry(
    'goods',
    `spare parts?, parts, dijelov…, ricambi…, repuestos, pi[eè]ces d[eé]tach[eé]es, ersatzteil…, onderdelen,
    pe[çc]as, ανταλλακτικ…, equipment, oprema, attrezzatura`,
  ),
  entry(
    'repair',
    `repair…, refit…, servis…, popravak, popravk…, riparazion…, reparaci[oó]n, r[eé]paration, antifouling, maintenance,
    odr[zž]avanj…, manutenzion…, shipyard, brodogradili[sš]t…, cantiere, astillero…,
    chantiers? naval…, \\p{L}*werft?, estaleiro…, ναυπηγ…, haul~out, travel\\s?lift, dizalic…,
    labou?r, manodopera, mano de obra, m[ãa]o de obra, main d.(?:œ|oe)uvre, arbeitszeit, arbeidsuren`,
  ),
  entry(
    'agency',
    `agency fee, agencijsk…, ship agen…, clearance, ulazna kontrola, izlazna kontrola, management fee,
    yacht management, concierge, provisioning fee`,
  ),
  entry(
    'professional',
    `legal, lawyer, odvjet…, avvocat…, abogad…, accounting, ra[cč]unovodstv…, contabilit…, audit…, consult…,
    notar…`,
  ),
  entry(
    'service',
    `garbage, waste, otpad…, rifiuti, basura, d[eé]chets, cleaning, [cč]i[sš][cć]enj…, pulizi…, limpieza, laundry,
    praonic…, lavanderia, nettoyage…, pressing, blanchisserie, καθαριστ[ηή]ρι…, πλυντ[ηή]ρι…`,
  ),
  entry(
    'goods',
    `^(?:crew[\\s-])?uniform…, electricity, struj[aeu], elektri[cč]n… energij…, elettricit…, energia elettrica, electricidad,
    [eé]lectricit[eé], shore~power, walstroom, kwh, water supply, water connection, vod[aeu], acqua, agua`,
  ),
  entry('telecom', 'phone, mobile, sim, internet, wi-?fi, starlink, vsat, telecom…, mobitel'),
  entry('software', 'software, subscription, licen[cs]e, saas, app store, cloud, h[eé]bergement'),
  // A "provision" is a German commission, or that of services.
  entry(
    'provisions',
    `provisions, groceries, supermarket, food supplies, namirnic…, alimentari, alimentaci[oó]n, [eé]picerie,
    drinks, beverages, pi[cć]a, bevande, wine, vino, spirits`,
  ),
  // "Porto" is German for postage, but else a port.
  entry(
    'goods_transport',
    `courier, shipping, postage, delivery, livraison, freight, dostava, po[sš]tarin…, spedizion…, env[ií]o,
    ^porto$, porto (?:und|&) verpackung, versand…, verzend…, transporte de mercanc[ií]as, spese di trasporto,
    frais de transport, μεταφορικ[αά], dhl, fedex, ups standard, ups express, tnt express, shipments?, (?:yacht|boat)~transport…,
    (?:transport(?:ation)?|carriage) of (?:the )?(?:yacht|boat|vessel|tender|[ms]/y), towage`,
    'crew, guests?',
  ),
  entry(
    'event',
    `ticket (?:for|to) (?:the )?(?:show|concert|event|museum), admission, entrance fee, ulaznic…,
    biglietto d['’]ingresso`,
  ),
  // Last, as a car is also insured, repaired and fuelled.
  entry(
    'passenger_car',
    `(?:passenger|saloon|new|used|company) cars?, autovettur…, pkw, neuwagen, osobn\\p{L}+ (?:vozil…|automobil…),
    voiture de tourisme, v[eé]hicule de tourisme, (?:coche|veh[ií]culo|autom[oó]vil) turismo, viatura ligeira,
    personenwagen, personenauto, επιβατικ…, bmw, audi, volkswagen, toyota, land rover, range rover, porsche, tesla`,
  ),
];

export function natureByWords(text: string | null | undefined): KnownNature | null {
  const searched = searchable(text);
  return WORDS.find(({ words }) => words.test(searched))?.nature ?? null;
}

/** The ledger's other categories, such as "Owner funding" or "Refunds", say nothing of what was bought. */
const BY_CATEGORY = new Map<string, KnownNature>([
  ['Fuel & bunkering', 'fuel'],
  ['Berthing & port', 'berth'],
  ['Agency & management', 'agency'],
  ['Professional services', 'professional'],
  ['Payroll & crew', 'crew'],
  ['Maintenance & repairs', 'repair'],
  ['Provisions & supplies', 'provisions'],
  ['Insurance', 'insurance'],
  ['Utilities & telecom', 'telecom'],
  ['Subscriptions & software', 'software'],
  ['Travel & transport', 'passenger_transport'],
  ['Food & dining', 'restaurant'],
  ['Shopping & retail', 'goods'],
  ['Taxes & duties', 'tax'],
  ['Banking fees', 'financial'],
  ['Charter & revenue', 'vessel_hire'],
]);

export function natureByCategory(category: string | null | undefined): KnownNature | null {
  return BY_CATEGORY.get(category ?? '') ?? null;
}
