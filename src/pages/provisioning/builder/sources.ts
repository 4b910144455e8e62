/** The five ways in which lines come into an order. */
import type { ItemView } from '#core/provisioning/stock/items';
import { writeOn } from '#pages/account/begun';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { onEnterKey, searchInput, textInput } from '#pages/kit/field';
import { keepNumber } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { segmented } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { Department } from '#shared/budget/heads';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { failed } from '../kit/answers';
import { tripOrders } from '../orders/read';
import { packWords } from '../words/amounts';
import { deptWord } from '../words/tables';
import type { Trip } from './draft';
import { type BuilderLine, freeLine, lineFromItem, suggestedLines } from './lines';
import { openBuiltOrder, watchOrder } from './start';
import { NOTHING_SHORT } from './suggest';

/**
 * Offers the ways of adding lines as a row of choices above one panel, which is built anew for the
 * chosen source. Catalogue, suggestions and free text turn their input into lines and hand them to
 * `order.add`; the note on lists changes nothing. The preference sheets go another way: they
 * produce a separate order through the bridge, which is then opened in place of this one. The
 * panels hold no lines of their own but ask the `Order` for those that stand in it.
 */
const SHORTEST_SEARCH = 2;
const MOST_HITS = 8;

/** What the panels know of the order. */
interface Order {
  items: readonly ItemView[];
  lines(): readonly BuilderLine[];
  dept(): Department;
  /** The charter that the order is for, else the next one. */
  charter(): Trip | null;
  add(lines: readonly BuilderLine[]): void;
}

/** The department's own items first. */
export function catalogueHits(items: readonly ItemView[], typed: string, dept: Department): ItemView[] {
  const search = typed.trim().toLowerCase();
  // Also keeps an empty search from matching everything, as every string includes "". Blanks
  // around the words do not count: " a " is one character and finds nothing.
  if (search.length < SHORTEST_SEARCH) return [];
  const found = items.filter(({ name }) => name.toLowerCase().includes(search));
  // For an own item against a foreign one the comparison gives 0 - 1 = -1, so the own item comes
  // first; equals keep their catalogue order, since the sort is stable. The cut comes after the
  // sort: with 10 foreign hits followed by 2 own ones, both own ones are shown, and 6 of the
  // others.
  return found.toSorted((a, b) => Number(b.dept === dept) - Number(a.dept === dept)).slice(0, MOST_HITS);
}

function hitWords({ dept, last_price: last, unit, pack }: ItemView): string {
  return joinPresent([
    deptWord(dept),
    last && `${money2(last.minor, last.currency)} a ${unit ?? 'pc'}`,
    packWords({ size: pack?.size ?? 1, unit: unit ?? 'pc' }),
  ]);
}

function cataloguePanel({ items, dept, add }: Order): Content {
  const hits = el('div', { 'aria-live': 'polite' });
  const placeholder = 'Search the catalogue — lobster, champagne, impeller…';
  const search = searchInput({ placeholder, onInput: show });
  const input = search.querySelector('input');
  function choose(item: ItemView): void {
    // Setting `value` from code raises no input event, so `show` does not run and the hits are
    // emptied by hand. The focus returns to the search for the next item.
    if (input) input.value = '';
    fill(hits);
    input?.focus();
    add([lineFromItem(item)]);
  }
  function show(typed: string): void {
    const found = catalogueHits(items, typed, dept());
    const rows = found.map((item) =>
      listRow({ title: item.name, subtitle: hitWords(item), onOpen: () => choose(item) }),
    );
    const isSearch = typed.trim().length >= SHORTEST_SEARCH;
    fill(hits, rows.length > 0 ? list(rows) : isSearch && muted('Nothing in the catalogue has this name.'));
    // The search stands at the end of the page, where the footer begins.
    hits.scrollIntoView({ block: 'nearest' });
  }
  // Enter takes the first hit, which is one of the department's own if there is any, and does
  // nothing without hits.
  if (input) onEnterKey(input, () => hits.querySelector('button')?.click());
  return [search, hits];
}

function suggestionsPanel({ mcId }: ProvContext, { items, lines, dept, add }: Order): Content {
  const addAll = async () => {
    // A copy from before the request, joined below with the lines as they are after it. An item in
    // either is not added again: one that was removed during the wait is still in `before`, and
    // one that was added by hand is in `lines()`.
    const before = [...lines()];
    const { suggestions } = await bridge.provSuggest(mcId, { dept: dept() });
    // What somebody removes meanwhile stays away.
    const known = new Set([...before, ...lines()].map(({ item }) => item));
    if (suggestions.length === 0) return toast(NOTHING_SHORT);
    add(
      suggestedLines(
        suggestions.filter(({ item }) => !known.has(item)),
        items,
      ),
    );
  };
  return [
    muted('Items below par in this department, in whole packs: par less what is on hand and on order.'),
    row({}, button('Add the suggestions', { onClick: addAll })),
  ];
}

/** The sheets make an order of their own, which takes the place of this one. */
function leavesLines(): Promise<boolean> {
  return confirmSheet({
    title: 'Leave this order?',
    message: 'The preference sheets make an order of their own. What is not saved here is lost.',
    confirmLabel: 'Build the new order',
    danger: true,
  });
}

/** The guests eat once, and nothing else tells that the same goods are on their way already. */
async function isWantedAgain(ctx: ProvContext, trip: Trip): Promise<boolean> {
  const orders = await tripOrders(ctx, trip.qzid);
  const earlier = orders.find(({ from_sheets, state }) => from_sheets && !isOneOf(state, ['rejected', 'cancelled']));
  if (!earlier) return true;
  const which = earlier.number ? `${keepNumber(earlier.number)} was` : 'A draft was';
  return confirmSheet({
    title: 'Order for these guests again?',
    message: `${which} built from their sheets already, for ${money2(earlier.est_minor, earlier.currency)}. A new one orders the same goods once more.`,
    confirmLabel: 'Build another',
    danger: true,
  });
}

function sheetsPanel(ctx: ProvContext, { charter, lines }: Order): Content {
  // Read once for the panel, so the button's label and the order that it builds name the same
  // trip.
  const trip = charter();
  const build = async () => {
    // The questions come one after the other, and a no ends it before anything is built. The first
    // is skipped while the order has no lines.
    if (!trip || (lines().length > 0 && !(await leavesLines())) || !(await isWantedAgain(ctx, trip))) return;
    // Has to start before the request, so that `isOpen` can tell afterwards whether the page was
    // left during the wait.
    const isOpen = watchOrder(ctx);
    const answer = await bridge.provFromPrefs(ctx.mcId, trip.qzid);
    if (failed(answer, 'Not built')) return;
    toast(answer.words ?? 'Built from the preference sheets');
    // The order exists by now, even if reading it fails. A failure becomes null, which leads to
    // the order's page by its id.
    const order = await bridge.provOrder(ctx.mcId, answer.qzid).catch(() => null);
    // It is found among the drafts, and takes no other order's place that was begun meanwhile.
    if (!isOpen()) return;
    if (order) openBuiltOrder(ctx, order);
    else ctx.go('order', { order: answer.qzid });
  };
  const label = trip ? `Build it from ${trip.label}’s sheets` : 'No charter ahead';
  return [
    muted(
      `The charter list, scaled to the guest-days, with the brands that the guests prefer and without any line that a guest is allergic to. ${SERVICE_NAME} reads the sealed sheets.`,
    ),
    row({}, button(label, { disabled: !trip, onClick: build })),
  ];
}

function freePanel({ mcId }: ProvContext, { add }: Order): Content {
  const input = textInput({ placeholder: 'What to order', label: 'What to order' });
  const forget = writeOn(input, `order line ${mcId}`);
  const addTyped = () => {
    const text = input.value.trim();
    if (!text) return;
    input.value = '';
    forget();
    add([freeLine(text)]);
  };
  onEnterKey(input, addTyped);
  return el('div', { class: 'k-row p6-free' }, input, button('+ Add a line', { onClick: addTyped }));
}

const LIST_NOTE =
  'A list is an earlier order of this department: open it and choose “Order these again”, or import your own list with Import… › Catalogue.';

const SOURCES = [
  { value: 'catalogue', label: 'Catalogue' },
  { value: 'list', label: 'A list' },
  { value: 'suggest', label: 'Suggestions' },
  { value: 'prefs', label: 'Preferences' },
  { value: 'free', label: 'Free text' },
] as const;

export function addPanel(ctx: ProvContext, order: Order): HTMLElement {
  // Functions, so a panel is built when it is chosen. Going back to one builds it afresh, with an
  // empty catalogue search and the charter of that moment.
  const panels = {
    catalogue: () => cataloguePanel(order),
    list: () => muted(LIST_NOTE),
    suggest: () => suggestionsPanel(ctx, order),
    prefs: () => sheetsPanel(ctx, order),
    free: () => freePanel(ctx, order),
  };
  // Has to match the `value` that `segmented` starts with, since `onChange` fills the panel on a
  // later choice.
  const panel = stack({ gap: 2 }, panels.catalogue());
  const label = 'Add lines from';
  const choice = segmented(SOURCES, { label, value: 'catalogue', onChange: (source) => fill(panel, panels[source]()) });
  return stack({ gap: 3, class: 'p6-sources' }, row({ wrap: true }, muted(label), choice), panel);
}
