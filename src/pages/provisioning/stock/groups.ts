/** The groups into which the list of stock is cut, and how urgently an item is needed. */
import type { ItemView } from '#core/provisioning/stock/items';
import type { CAT_WORDS } from '#shared/provisioning/vocabulary';
import { isOneOf, text } from '#shared/values';

type ListedItem = Pick<
  ItemView,
  'name' | 'cat' | 'part' | 'supplier' | 'attention' | 'high_value' | 'critical' | 'on_hand_milli'
>;

interface ItemGroup {
  key: string;
  words: string;
  /** An item that any of them takes is in the group. */
  filters?: readonly (keyof typeof FILTERS)[];
  cats?: readonly (keyof typeof CAT_WORDS)[];
}

const FILTERS = {
  attention: (row: ListedItem) => levelOf(row) !== null,
  high_value: (row: ListedItem) => row.high_value,
  critical: (row: ListedItem) => row.critical,
  untracked: (row: ListedItem) => row.on_hand_milli === null,
};

const EVERY_ITEM: ItemGroup = { key: 'all', words: 'All items' };

const ITEM_GROUPS: readonly ItemGroup[] = [
  EVERY_ITEM,
  { key: 'below', words: 'Below par', filters: ['attention'] },
  { key: 'attention', words: 'High value, critical, untracked', filters: ['high_value', 'critical', 'untracked'] },
  { key: 'wine', words: 'Wine & spirits', cats: ['wine', 'champagne', 'spirit'] },
  { key: 'fresh', words: 'Fresh & frozen', cats: ['fresh', 'frozen', 'dairy'] },
  { key: 'dry', words: 'Dry stores', cats: ['dry', 'beverage'] },
  { key: 'amenities', words: 'Amenities & linen', cats: ['amenity', 'linen', 'flowers', 'cleaning'] },
  { key: 'spares', words: 'Filters & spares', cats: ['spare', 'lubricant', 'consumable'] },
  { key: 'safety', words: 'Safety & medical', cats: ['safety', 'medical', 'deck_store'] },
];

/** The rows of a group whose name, part number or supplier holds the text. An unknown group holds every row. */
export function inGroup<Row extends ListedItem>(rows: readonly Row[], group: string, query = ''): Row[] {
  const { filters, cats } = ITEM_GROUPS.find(({ key }) => key === group) ?? EVERY_ITEM;
  const needle = query.trim().toLowerCase();
  return rows.filter((row) => {
    if (cats && !isOneOf<string>(row.cat, cats)) return false;
    if (filters && !filters.some((name) => FILTERS[name](row))) return false;
    return searchText(row).includes(needle);
  });
}

function searchText({ name, part, supplier }: ListedItem): string {
  return [name, text(part), supplier?.name ?? ''].join(' ').toLowerCase();
}

/** The tone of an item that runs short: worse below a critical spare's minimum than below par. */
export function levelOf({ attention }: Pick<ListedItem, 'attention'>): 'bad' | 'warn' | null {
  if (attention.includes('below_min')) return 'bad';
  return attention.includes('below_par') ? 'warn' : null;
}

export type StockGroup = 'all' | 'below';

/** The group of the stock list chosen last, in any company. It is kept until the page is loaded anew. */
let chosen: StockGroup | null = null;

export function chosenItemGroup(): StockGroup | null {
  return chosen;
}

export function chooseItemGroup(group: StockGroup): void {
  chosen = group;
}
