/** The fixed choices of places, preference sheets, suppliers and sending. */

/** How often a place is counted. */
export const EVERY = ['weekly', 'fortnightly', 'monthly', 'charter_start_end', 'none'] as const;

/** The fourteen that European law names. */
export const ALLERGENS = [
  'celery',
  'crustaceans',
  'egg',
  'fish',
  'gluten',
  'lupin',
  'milk',
  'molluscs',
  'mustard',
  'peanuts',
  'sesame',
  'soy',
  'sulphites',
  'tree_nuts',
] as const;

/** Whether somebody with the allergy is named beside goods with the allergen. Many who say "shellfish" also mean oysters. */
export function concerns(allergy: string | null | undefined, allergen: string): boolean {
  return allergy === allergen || (allergy === 'crustaceans' && allergen === 'molluscs');
}

export const SEVERITY = ['mild', 'moderate', 'severe'] as const;

/** The catalogue's categories. */
export const CAT_WORDS = {
  champagne: 'Champagne',
  wine: 'Wine',
  spirit: 'Spirits',
  fresh: 'Fresh',
  frozen: 'Frozen',
  dairy: 'Dairy',
  dry: 'Dry stores',
  beverage: 'Beverages',
  amenity: 'Amenities',
  linen: 'Linen',
  flowers: 'Flowers',
  cleaning: 'Cleaning',
  spare: 'Spares',
  lubricant: 'Lubricants',
  consumable: 'Consumables',
  safety: 'Safety',
  medical: 'Medical',
  deck_store: 'Deck stores',
};

/** Of supplier. */
export const KINDS = [
  'chandler',
  'parts_house',
  'oem',
  'provisioner',
  'bonded',
  'service',
  'forwarder',
  'agent',
] as const;

/** The ways in which an order reaches its supplier without the service. */
export const MARK_SENT_HOWS = ['email', 'whatsapp', 'phone', 'in_person', 'other'] as const;

/** Of what is noted when an order is marked as sent. */
export const LONGEST_NOTE = 500;

/** Of the name that a guest's preference sheet goes by. */
export const LONGEST_LABEL = 64;

/** The period under which the owner's own preference sheets are kept. */
export const OWNER_PERIOD = 'owner';

/** Who may bring in each kind of list. */
export const IMPORT_ABILITY = {
  budget: 'budget.edit',
  catalogue: 'prov.manage',
  stock: 'prov.manage',
  suppliers: 'prov.manage',
  maintenance: 'maint.edit',
} as const;
export type ImportKind = keyof typeof IMPORT_ABILITY;
