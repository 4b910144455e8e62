/** The yacht's catalogue: what is on hand and where, and what needs attention. */
import '../home/home.css';
import './stock.css';
import type { ItemView } from '#core/provisioning/stock/items';
import { bridge } from '#pages/kit/bridge';
import { card, figure, tile } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { searchInput } from '#pages/kit/field';
import { debounced } from '#pages/kit/lifetime';
import { emptyState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { muted, strong, toned } from '#pages/kit/text';
import { joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { suggestDraft } from '../builder/suggest';
import { deptPills, pills, viewBar } from '../frame/bar';
import { mayOrder, type ProvContext } from '../frame/context';
import { twoLines } from '../kit/marks';
import { unreadCard } from '../kit/unread';
import { deptWord } from '../words/tables';
import { chooseItemGroup, chosenItemGroup, inGroup, levelOf, type StockGroup } from './groups';
import { openItemSheet } from './item-sheet';
import { binWords, parWords, unitsOf } from './words';

const SEARCH_PAUSE_MS = 200;
/**
 * Limits the rows that are drawn, not the count in the card's title.
 */
const MOST_ROWS = 400;

type Catalogue = Awaited<ReturnType<typeof bridge.provItems>>;

/** What stands around the items. A part that could not be read is left out. */
async function readAround({ mcId, dept }: ProvContext) {
  // Each read fails on its own, so one missing answer costs one figure and not the page.
  const [stock, suggest, suppliers] = await Promise.all([
    bridge.provStock(mcId, { dept }).catch(() => null),
    bridge.provSuggest(mcId, { dept }).catch(() => null),
    bridge.provSuppliers(mcId).catch(() => null),
  ]);
  // Null is kept apart from zero: suggestions that could not be read show as a dash, while an
  // empty list shows as 0 items.
  return {
    places: stock && plural(stock.places.length, 'place'),
    suppliers: suppliers && plural(suppliers.suppliers.length, 'supplier'),
    suggestions: suggest?.suggestions.length ?? null,
  };
}

function shortWords(short: readonly ItemView[]): string {
  // Expects only items of the `below` group. Each of them is either `bad` or `warn`, so what is
  // not `bad` must be below par: 5 short items with 2 `bad` give 3 below par and 2 below minimum.
  const critical = short.filter((item) => levelOf(item) === 'bad').length;
  const belowPar = short.length - critical;
  const words = [belowPar > 0 && `below par ${belowPar}`, critical > 0 && `below minimum ${critical}`];
  return joinPresent(words) || 'nothing below par';
}

/**
 * The figures are reckoned from the catalogue as it was read for the department, so neither the
 * search text nor the chosen group changes them.
 */
function tiles(ctx: ProvContext, items: Catalogue, around: Awaited<ReturnType<typeof readAround>>): HTMLElement {
  const { places, suppliers, suggestions } = around;
  const short = inGroup(items.items, 'below');
  const opening = ctx.home?.setup.opening_at;
  const plain = (label: string, value: string, note: string) =>
    el('div', { class: 'k-card p6-tile' }, figure({ label, value, note }));
  const suggest = figure({
    label: 'Suggest an order',
    value: suggestions === null ? '–' : plural(suggestions, 'item'),
    note: 'below par, in whole packs',
  });
  // The last tile can be clicked only when there is something to suggest and the person may order.
  // With null or 0 suggestions it is a plain card.
  return el(
    'div',
    { class: 'p6-tiles' },
    plain(
      'Stock at cost',
      money2(items.stock_value_minor, items.currency),
      joinPresent(['in all places', opening && `opening counts ${ctx.day(opening)}`]),
    ),
    plain('Items', String(items.of), joinPresent([places, suppliers])),
    plain('Need attention', String(short.length), shortWords(short)),
    suggestions && mayOrder(ctx)
      ? tile({ onClick: () => suggestDraft(ctx) }, suggest)
      : el('div', { class: 'k-card p6-tile' }, suggest),
  );
}

function itemCell(item: ItemView): HTMLElement {
  const { name, words } = item;
  return twoLines(strong(name), words && (levelOf(item) === 'bad' ? toned('bad', words) : muted(words)));
}

function onHandCell(item: ItemView): Content {
  // Null means never counted, which is not the same as none left: a count of 0 goes on and is
  // shown as a quantity.
  if (item.on_hand_milli === null) return muted('Count to start tracking');
  const level = levelOf(item);
  const quantity = unitsOf(item.on_hand_milli, item.unit);
  return level ? toned(level, quantity) : quantity;
}

function priceCell({ last_price: last }: ItemView): Content {
  return last ? twoLines(money2(last.minor, last.currency), last.on && muted(dayLong(last.on))) : '–';
}

const COLUMNS: Column<ItemView>[] = [
  { title: 'Item', cell: itemCell, wrap: true },
  { title: 'Place', cell: (item) => joinPresent([item.location?.name, binWords(item)]) || '–', wrap: true },
  { title: 'On hand', cell: onHandCell, numeric: true },
  { title: 'Par', cell: parWords, numeric: true },
  { title: 'Last price', cell: priceCell, numeric: true },
  { title: 'Supplier', cell: ({ supplier }) => supplier?.name ?? '–', wrap: true },
];

/**
 * Lower numbers sort first. `none` stands for the null that `levelOf` gives, as null cannot be a
 * key here.
 */
const URGENCY = { bad: 0, warn: 1, none: 2 };

function urgencyOf(item: ItemView): number {
  return URGENCY[levelOf(item) ?? 'none'];
}

/** The most urgent come first. `of` counts the whole catalogue. */
function itemsCard(ctx: ProvContext, items: readonly ItemView[], group: StockGroup, of: number): HTMLElement {
  // `inGroup` returns a new array, so sorting in place leaves the catalogue's own order alone. The
  // sort is stable, so items of equal urgency keep that order.
  const found = inGroup(items, group, ctx.q).sort((a, b) => urgencyOf(a) - urgencyOf(b));
  const title = `Items · ${found.length} of ${of}`;
  if (found.length === 0) {
    // The text for an empty group. It gives way to the search message when there is a search text
    // and the catalogue has items, since only then can the search be the cause.
    const text =
      group === 'below'
        ? 'Nothing needs attention.'
        : 'No item yet · import the catalogue, or count a place on the iPhone.';
    return card(
      { title },
      emptyState({
        text: ctx.q.trim() && items.length > 0 ? `Nothing here matches “${ctx.q.trim()}”.` : text,
        compact: true,
      }),
    );
  }
  const cut =
    found.length > MOST_ROWS && `The first ${MOST_ROWS} of ${found.length} — narrow the department or search.`;
  return card(
    { title, flush: true, footer: cut && muted(cut), class: 'p6-items' },
    table({
      label: 'Items',
      columns: COLUMNS,
      rows: found.slice(0, MOST_ROWS),
      onOpen: (item) => openItemSheet(ctx, item),
      rowAttributes: ({ name }) => ({ 'aria-label': `${name}: open the item` }),
    }),
  );
}

function searchField(ctx: ProvContext, showFound: () => void): HTMLElement {
  // The view's signal is handed over with the pause, tying the delayed drawing to the life of the
  // view.
  const showSoon = debounced(ctx.s.signal, SEARCH_PAUSE_MS, showFound);
  return searchInput({
    placeholder: 'Search items',
    value: ctx.q,
    onInput(typed) {
      // The text is stored at once and only the drawing waits, so a repaint within the pause still
      // finds what was typed.
      ctx.q = typed;
      showSoon();
    },
  });
}

export async function stockView(ctx: ProvContext): Promise<Content> {
  const [catalogue, around] = await Promise.all([
    bridge.provItems(ctx.mcId, { dept: ctx.dept }).catch(() => null),
    readAround(ctx),
  ]);
  // The catalogue is the one read that the view cannot do without.
  if (!catalogue) return unreadCard(ctx, 'The catalogue is read on the Thistlecomb, from this Mac’s log.');
  const { items, of } = catalogue;
  const short = inGroup(items, 'below').length;
  // A choice made earlier wins. Otherwise the list opens on what is short, or on everything when
  // nothing is.
  const group = chosenItemGroup() ?? (short > 0 ? 'below' : 'all');
  const choices = [
    { value: 'all', label: `All items · ${items.length}` },
    { value: 'below', label: `Needs attention · ${short}` },
  ] as const;
  // Another group changes the pills and the line of words as well, so the whole view is painted
  // again; the choice has to be stored first, because the new painting reads it.
  const choose = (next: StockGroup) => {
    chooseItemGroup(next);
    ctx.paint();
  };
  // Reads `ctx.q` at each call, so the same function serves the first drawing and every later
  // search.
  const draw = () => itemsCard(ctx, items, group, of);
  let shown = draw();
  const showFound = () => {
    const next = draw();
    // Only the card is exchanged, which leaves the search field and its cursor in place. `shown`
    // must then move on to the new card: replacing one that has already left the page would do
    // nothing.
    shown.replaceWith(next);
    shown = next;
  };
  const what = group === 'below' ? 'items that need attention' : 'every item';
  const whose = ctx.dept ? deptWord(ctx.dept) : 'every department';
  return [
    viewBar(pills<StockGroup>('Items', choices, group, choose), deptPills(ctx)),
    viewBar(searchField(ctx, showFound), muted(`Showing: ${what} · ${whose} · every place · every supplier`)),
    tiles(ctx, catalogue, around),
    shown,
  ];
}
