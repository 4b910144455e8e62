/** What Aurelia carries, where she keeps it and whom she buys it from. */
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { DEMO_COMPANIES } from '../people';

/**
 * Shelves name a place by its key, and each place here has at least one shelf. The const assertion
 * keeps the types, departments and intervals as exact words where they would otherwise widen to
 * string. Only the cellar has bonded, so code that reads it for any place must allow for its
 * absence.
 */
export const PLACES = {
  dry: { name: 'Dry store', type: 'dry', dept: 'galley', every: 'monthly' },
  cold: { name: 'Walk-in fridge and freezer', type: 'cold', dept: 'galley', every: 'weekly' },
  cellar: { name: 'Wine cellar', type: 'cellar', dept: 'interior', every: 'charter_start_end', bonded: true },
  linen: { name: 'Housekeeping store', type: 'other', dept: 'interior', every: 'monthly' },
  bosun: { name: 'Bosun’s locker', type: 'other', dept: 'deck', every: 'none' },
  spares: { name: 'Engine room spares', type: 'spares', dept: 'engineering', every: 'fortnightly' },
} as const;
/**
 * Follows the keys above, so a shelf in a place that does not exist fails to compile.
 */
export type PlaceName = keyof typeof PLACES;

/**
 * Shared by the market and the wine merchant. It is spread first, so a vendor could still set a
 * field of its own after it.
 */
const FRENCH = { country: 'FR', currency: 'EUR', language: 'fr' };

/**
 * The market and the chandler take their name, VAT number and IBAN from the sample suppliers, so
 * that an order and a sample invoice name the same party. A counterparty is the uid of a demo
 * company, which ties the market and the agent to companies that seedPeople adds. The linen maker
 * and the agent have no IBAN, so there is none to copy into the payee of a bill. The fields differ
 * from vendor to vendor: only the market and the agent state payment_days, for instance.
 */
export const VENDORS = {
  market: {
    ...FRENCH,
    name: SUPPLIERS.provisions.name,
    counterparty: DEMO_COMPANIES.supplier.uid,
    vat_id: SUPPLIERS.provisions.vatId,
    iban: SUPPLIERS.provisions.iban,
    types: ['provisioner'],
    ports: ['Antibes', 'Cannes'],
    email: 'commandes@marche-vieux-port.example',
    whatsapp: '+33 6 39 98 41 07',
    lead_days: 1,
    terms: 'on_account',
    payment_days: 30,
  },
  wine: {
    ...FRENCH,
    name: 'Caves de la Garoupe',
    iban: 'FR5630417006120005518204937',
    types: ['provisioner', 'bonded'],
    ports: ['Antibes', 'Monaco'],
    email: 'yachts@caves-garoupe.example',
    lead_days: 2,
    terms: 'on_account',
  },
  linen: {
    name: 'Corredo di Bordo S.r.l.',
    country: 'IT',
    currency: 'EUR',
    language: 'it',
    types: ['provisioner'],
    ports: ['Sanremo', 'Genoa'],
    email: 'ordini@corredo-bordo.example',
    whatsapp: '+39 333 555 0184',
    lead_days: 4,
    terms: 'card',
  },
  chandler: {
    name: SUPPLIERS.chandler.name,
    vat_id: SUPPLIERS.chandler.vatId,
    iban: SUPPLIERS.chandler.iban,
    country: 'MT',
    currency: 'EUR',
    language: 'en',
    types: ['chandler', 'parts_house'],
    ports: ['Valletta'],
    email: 'orders@kalkara-marine.example',
    lead_days: 3,
    terms: 'on_account',
  },
  parts: {
    name: 'Noordzee Diesel Parts B.V.',
    iban: 'NL38NZBK0418273645',
    country: 'NL',
    currency: 'EUR',
    language: 'en',
    types: ['oem', 'parts_house'],
    ports: ['Rotterdam'],
    email: 'sales@noordzee-diesel.example',
    lead_days: 6,
    terms: 'proforma',
  },
  agent: {
    name: DEMO_COMPANIES.management.name,
    counterparty: DEMO_COMPANIES.management.uid,
    country: 'MT',
    currency: 'EUR',
    language: 'en',
    types: ['agent', 'service'],
    ports: ['Valletta', 'Monaco'],
    lead_days: 2,
    terms: 'on_account',
    payment_days: 14,
  },
};
/**
 * The seeds of bills and charters order by these keys, so a renamed vendor shows up there as a
 * type error.
 */
export type VendorName = keyof typeof VENDORS;

/** The price is in euros. A par of 0 to 0 is none, and an item without a quantity has never been counted. */
type Line = [name: string, unit: string, price: number, onHand: number | null, min: number, max: number, more?: object];

/**
 * The place, vendor and category hold for all the lines of a shelf. A place can have several
 * shelves: the cold store has three, for fresh, dairy and frozen goods, all from the market. An
 * item from another vendor therefore needs a shelf of its own.
 */
interface Shelf {
  place: PlaceName;
  vendor: VendorName;
  /**
   * A plain string, so the compiler does not catch a misspelt category. The same one may appear in
   * two places, as cleaning does in the housekeeping store and the bosun's locker.
   */
  cat: string;
  /**
   * The order within a line matters, since the last four required values are all numbers and a
   * swap would pass the compiler. Heirloom tomatoes read as €7.80 a kilo, 2 kg on hand and a par
   * of 4 to 10 kg, so they start below their minimum.
   */
  lines: Line[];
}

/**
 * Each of these four helpers makes the last element of a line. Where a line needs two of them they
 * are spread into one object, and a later key replaces an earlier one whole.
 */
const contains = (...allergens: string[]) => ({ allergens });
/**
 * The size counts the line's own unit, and so does the quantity on hand: 120 eggs in packs of 30
 * are four packs, not 120 packs.
 */
const inPacksOf = (size: number) => ({ pack: { size } });
/**
 * Sets the allergens itself, to an empty list if none are named, as for the wagyu. Pass them here,
 * because contains spread after it would replace the list and not add to it.
 */
const precious = (bin: string, ...allergens: string[]) => ({ high_value: true, bin, allergens });
/**
 * Takes one machine and wraps it in a list. A part is not critical unless the third argument says
 * so; the injector is marked as high in value but not as critical.
 */
const spare = (part: string, fits: string, critical = false) => ({ part, fits: [fits], critical });

/**
 * Other seeds order by the beginning of a name, such as Wagyu or “Champagne, blanc”, so a new or
 * renamed item must leave those beginnings clear. Five lines start below their minimum: tomatoes,
 * lemons, whole milk, rosé champagne and the generator impeller. Langoustines, oysters and tender
 * engine oil have null on hand, which is not the same as zero. Sea bass has stock but no par. The
 * spirits carry tenths, which goes with quantities such as 5.4 bottles.
 */
export const SHELVES: Shelf[] = [
  {
    place: 'cold',
    vendor: 'market',
    cat: 'fresh',
    lines: [
      ['Tomatoes, heirloom', 'kg', 7.8, 2, 4, 10],
      ['Lemons, Menton', 'kg', 6.5, 1.5, 3, 6],
      ['Basil', 'bunch', 2.4, 6, 4, 10],
      ['Strawberries, Gariguette', 'punnet', 5.9, 8, 6, 16],
      ['Avocados', 'pc', 1.9, 14, 10, 24],
      ['Salad leaves, mesclun', 'kg', 14, 2, 1, 3],
      ['Sea bass, line-caught', 'kg', 42, 3, 0, 0, contains('fish')],
      ['Langoustines', 'kg', 68, null, 0, 0, contains('crustaceans')],
      ['Oysters, Gillardeau', 'box', 74, null, 0, 0, contains('molluscs')],
      ['Beef fillet, Charolais', 'kg', 58, 5, 3, 8],
      ['Chicken, Bresse', 'kg', 24, 6, 4, 10],
      ['Caviar, Oscietra, 125 g', 'tin', 265, 4, 2, 6, precious('F1', 'fish')],
    ],
  },
  {
    place: 'cold',
    vendor: 'market',
    cat: 'dairy',
    lines: [
      ['Eggs, free-range', 'pc', 0.48, 120, 90, 240, { ...contains('egg'), ...inPacksOf(30) }],
      ['Butter, Isigny', 'kg', 15.5, 5, 4, 10, contains('milk')],
      ['Milk, whole', 'l', 1.6, 10, 18, 48, { ...contains('milk'), ...inPacksOf(6) }],
      ['Cream, 35%', 'l', 5.4, 8, 6, 12, contains('milk')],
      ['Burrata', 'pc', 4.8, 10, 6, 16, contains('milk')],
      ['Parmigiano Reggiano, 24 months', 'kg', 29, 3, 2, 5, contains('milk')],
    ],
  },
  {
    place: 'cold',
    vendor: 'market',
    cat: 'frozen',
    lines: [
      ['Croissants, all-butter', 'box', 38, 3, 2, 5, contains('gluten', 'milk')],
      ['King prawns', 'kg', 36, 6, 4, 10, contains('crustaceans')],
      ['Wagyu striploin, A5', 'kg', 240, 3, 0, 0, precious('Z2')],
      ['Sorbet, lemon', 'l', 11, 5, 4, 8],
      ['Pistachio ice cream', 'l', 16, 4, 2, 6, contains('milk', 'tree_nuts')],
    ],
  },
  {
    place: 'dry',
    vendor: 'market',
    cat: 'dry',
    lines: [
      ['Flour, T55', 'kg', 2, 18, 10, 30, contains('gluten')],
      ['Rice, Carnaroli', 'kg', 5.2, 9, 5, 12],
      ['Linguine', 'kg', 4.6, 12, 8, 20, contains('gluten')],
      ['Olive oil, extra virgin', 'l', 17, 14, 10, 25, inPacksOf(5)],
      ['Almonds, Marcona', 'kg', 27, 2, 1, 3, contains('tree_nuts')],
      ['Dark chocolate, 70%', 'kg', 22, 4, 3, 6, contains('soy')],
      ['Coffee beans', 'kg', 28, 7, 5, 12],
      ['Sugar, caster', 'kg', 1.7, 11, 6, 15],
      ['Dijon mustard', 'jar', 3.9, 5, 3, 6, contains('mustard')],
      ['Tahini', 'jar', 6.8, 3, 0, 0, contains('sesame')],
      ['Tinned tomatoes, San Marzano', 'tin', 2.9, 30, 24, 48, inPacksOf(12)],
    ],
  },
  {
    place: 'cellar',
    vendor: 'wine',
    cat: 'champagne',
    lines: [
      ['Champagne, vintage brut', 'btl', 215, 18, 12, 24, { ...precious('A1', 'sulphites'), ...inPacksOf(6) }],
      ['Champagne, blanc de blancs', 'btl', 88, 24, 18, 36, { ...precious('A2', 'sulphites'), ...inPacksOf(6) }],
      ['Champagne, rosé', 'btl', 75, 8, 12, 24, { ...precious('A3', 'sulphites'), ...inPacksOf(6) }],
    ],
  },
  {
    place: 'cellar',
    vendor: 'wine',
    cat: 'wine',
    lines: [
      ['Rosé, Côtes de Provence', 'btl', 22.5, 48, 36, 96, { ...contains('sulphites'), ...inPacksOf(6) }],
      ['Chablis, premier cru', 'btl', 45, 20, 12, 36, contains('sulphites')],
      ['Sancerre', 'btl', 29, 16, 12, 24, contains('sulphites')],
      ['Barolo', 'btl', 82, 12, 6, 18, precious('C1', 'sulphites')],
      ['Pauillac, grand cru', 'btl', 190, 9, 6, 12, precious('C2', 'sulphites')],
    ],
  },
  {
    place: 'cellar',
    vendor: 'wine',
    cat: 'spirit',
    lines: [
      ['Gin, London dry', 'btl', 34, 5.4, 4, 8, { tenths: true }],
      ['Vodka', 'btl', 42, 4.7, 4, 8, { tenths: true }],
      ['Tequila, añejo', 'btl', 135, 2.5, 2, 4, { ...precious('D1'), tenths: true }],
      ['Whisky, single malt, 18 years', 'btl', 160, 2.8, 2, 3, { ...precious('D2'), tenths: true }],
    ],
  },
  {
    place: 'cellar',
    vendor: 'wine',
    cat: 'beverage',
    lines: [
      ['Still water, 75 cl', 'btl', 1.5, 180, 120, 360, inPacksOf(12)],
      ['Sparkling water, 75 cl', 'btl', 1.7, 132, 96, 240, inPacksOf(12)],
      ['Tonic water', 'can', 1.2, 96, 48, 144, inPacksOf(24)],
      ['Lager', 'btl', 1.8, 72, 48, 120, { ...contains('gluten'), ...inPacksOf(24) }],
    ],
  },
  {
    place: 'linen',
    vendor: 'linen',
    cat: 'amenity',
    lines: [
      ['Shampoo, guest, 75 ml', 'pc', 6.5, 44, 40, 100, inPacksOf(20)],
      ['Shower gel, guest, 75 ml', 'pc', 6.2, 58, 40, 100, inPacksOf(20)],
      ['Sun cream, SPF 50', 'pc', 24, 14, 12, 24],
      ['Slippers', 'pair', 7.5, 26, 20, 50],
      ['Scented candles', 'pc', 48, 9, 6, 12],
    ],
  },
  {
    place: 'linen',
    vendor: 'linen',
    cat: 'linen',
    lines: [
      ['Beach towels', 'pc', 62, 36, 30, 40],
      ['Bed linen, king', 'set', 340, 14, 12, 18],
      ['Napkins, linen', 'pc', 14, 60, 48, 72],
    ],
  },
  {
    place: 'linen',
    vendor: 'linen',
    cat: 'cleaning',
    lines: [
      ['Laundry liquid', 'l', 6.4, 22, 15, 40, inPacksOf(5)],
      ['Microfibre cloths', 'pack', 12, 7, 5, 12],
      ['Kitchen roll', 'roll', 1.4, 40, 24, 72, inPacksOf(12)],
      ['Marble cleaner', 'l', 19, 3, 2, 5],
    ],
  },
  {
    place: 'bosun',
    vendor: 'chandler',
    cat: 'cleaning',
    lines: [
      ['Teak cleaner, two-part', 'set', 58, 5, 4, 10],
      ['Boat wash', 'l', 13, 20, 15, 40, inPacksOf(5)],
      ['Stainless polish', 'tin', 21, 6, 4, 10],
      ['Chamois', 'pc', 17, 12, 8, 20],
      ['Masking tape, 14-day', 'roll', 8.9, 15, 10, 24],
      ['Fender covers', 'pc', 95, 8, 0, 0],
      ['Mooring line, 32 mm', 'pc', 640, 6, 6, 8],
      ['Tender engine oil', 'l', 15, null, 0, 0],
    ],
  },
  {
    place: 'spares',
    vendor: 'parts',
    cat: 'spare',
    lines: [
      ['Impeller, generator raw-water pump', 'pc', 148, 1, 2, 6, spare('IMP-17370', 'GEN-1', true)],
      ['Oil filter, main engine', 'pc', 64, 12, 8, 16, spare('OF-5310', 'ME-P', true)],
      ['Fuel filter, main engine', 'pc', 71, 10, 8, 16, spare('FF-2020', 'ME-P', true)],
      ['Drive belt, generator', 'pc', 54, 4, 2, 4, spare('DB-8PK1420', 'GEN-1', true)],
      ['Injector, main engine', 'pc', 1150, 2, 2, 4, { ...spare('INJ-4902', 'ME-S'), high_value: true }],
      ['Watermaker membrane', 'pc', 690, 2, 1, 3, spare('SW30-4040', 'WM-1')],
      ['Watermaker pre-filter, 5 micron', 'pc', 12, 18, 12, 36, spare('PF-05-20', 'WM-1')],
      ['Zinc anode, shaft', 'pc', 46, 8, 6, 12, spare('ZA-120', 'SHAFT')],
      ['Seal kit, stabiliser', 'set', 880, 1, 1, 2, spare('SK-440', 'STAB')],
      ['Engine oil, 15W-40', 'l', 6.2, 260, 200, 400, inPacksOf(20)],
    ],
  },
];
