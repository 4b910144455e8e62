/*
 * Draws category spending as a list of buttons, each with a name, a track filled in proportion to
 * the largest amount, and a value. The whole state of the list travels in one `List` object:
 * opening or folding the Other row calls `drawList` again with `open` flipped, and that replaces
 * everything in the host. Rows are built first, then wired for clicks, tooltips and arrow keys,
 * and put in the page last. Widths are percentages, so drawing needs no measured width.
 */
import { colorKey, h, paint } from '#pages/charts/elements';
import type { Point } from '#pages/charts/geometry/paths';
import { takeKey } from '#pages/charts/keys';
import { stopSizing } from '#pages/charts/sizing';
import { COLORS, slotColor } from '#pages/charts/slots';
import { cardOf, onPointer, posIn, posOf, type TooltipRow, tooltip } from '#pages/charts/tooltip';
import { pctChange, wholeMoney } from '#pages/charts/words';
import { type CategoryMember, type CategoryRow, OTHER_KEY } from '#shared/chart-series/categories';
import { joinPresent, plural, pluralWord } from '#shared/text';

export type BarOptions = {
  rows: readonly CategoryRow[];
  ccy: string;
  /** The words for the period before. */
  prevLabel: string;
  /** The key of a row to stand out. */
  selected?: string | null;
  onPick?(key: string): void;
};

/** The list as it stands: whether its folded row is open, and the amount that fills a track. */
type List = BarOptions & { open: boolean; largest: number };

const ROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** Spending as one horizontal bar per category. */
export function bars(host: HTMLElement, options: BarOptions): void {
  stopSizing(host);
  // Earlier amounts count too, so that their marks stay inside the track, and the floor of 1
  // prevents division by zero. With values 200 and 50 and an earlier 400 for the second, the fills
  // are 50.00% and 12.50% and the mark stands at 100.00%.
  const largest = Math.max(1, ...options.rows.flatMap((row) => [row.value, row.prev ?? 0]));
  drawList(host, { ...options, open: false, largest });
}

function drawList(host: HTMLElement, list: List): void {
  const press = (row: CategoryRow) => {
    // The folded row stands for several categories, so its key never reaches `onPick`. A member
    // row passes its own category.
    if (row.key !== OTHER_KEY) return list.onPick?.(row.key);
    drawList(host, { ...list, open: !list.open });
    // The redraw has thrown away the button that was pressed, and the focus with it. The new
    // folded row is found by the attribute that `drawRow` sets for it, so keyboard users stay
    // where they were.
    host.querySelector<HTMLElement>('[aria-expanded]')?.focus();
  };
  const buttonOf = (row: CategoryRow, isMember: boolean) => {
    const button = drawRow(row, list, isMember);
    button.addEventListener('click', () => press(row));
    explain(host, button, row.label, tooltipRows(row, list));
    return button;
  };
  // Members follow their own row directly. The arrow keys walk this array by position, so its
  // order has to match the order on screen.
  const buttons = list.rows.flatMap((row) => [
    buttonOf(row, false),
    ...(list.open ? (row.members ?? []) : []).map((member) => buttonOf(memberRow(member), true)),
  ]);

  for (const [place, button] of buttons.entries()) {
    button.addEventListener('keydown', (event) => {
      const step = ROW_STEPS[event.key];
      if (!step) return;
      // The key is taken even at either end of the list, where there is no neighbour to focus, so
      // it does not scroll the page there.
      takeKey(event);
      buttons[place + step]?.focus();
    });
  }
  const items = buttons.map((button) => h('li', {}, button));
  host.replaceChildren(h('ul', { class: list.onPick ? 'qzc-bars qzc-pickable' : 'qzc-bars' }, ...items));
}

function memberRow({ category, value, count }: CategoryMember): CategoryRow {
  // A null `prev` means there is nothing to compare with: no mark on the track, and no earlier
  // amount in the tooltip or the spoken name.
  return { key: category, label: category, value, prev: null, count, slot: 'other' };
}

function drawRow(row: CategoryRow, list: List, isMember: boolean): HTMLButtonElement {
  const color = slotColor(row.slot);
  const isFolded = row.key === OTHER_KEY;
  const share = (amount: number) => `${((amount / list.largest) * 100).toFixed(2)}%`;
  // Null and zero both leave out the mark. `nameOf` and `tooltipRows` do tell them apart, and
  // still state an earlier amount of zero.
  const before = row.prev ?? 0;
  return h(
    'button',
    {
      type: 'button',
      class: joinPresent(['qzc-row', isMember && 'qzc-member', row.key === list.selected && 'qzc-selected'], ' '),
      'data-key': row.key,
      'aria-label': nameOf(row, list),
      'aria-expanded': isFolded && String(list.open),
    },
    h(
      'span',
      { class: 'qzc-row-name' },
      colorKey('bar', color),
      h('span', { class: 'qzc-row-label', text: row.label }),
      isFolded && h('span', { class: 'qzc-fold', text: list.open ? '▾' : '▸' }),
    ),
    h(
      'span',
      { class: 'qzc-track' },
      paint(h('i', { class: 'qzc-fill' }), { width: share(row.value), color }),
      before > 0 && paint(h('i', { class: 'qzc-before' }), { left: share(before) }),
    ),
    h('span', { class: 'qzc-row-value', text: wholeMoney(row.value, list.ccy) }),
  );
}

function nameOf(row: CategoryRow, list: List): string {
  const { label, value, prev, count } = row;
  const before = prev === null ? '' : `; ${list.prevLabel} ${wholeMoney(prev, list.ccy)} (${pctChange(value, prev)})`;
  // The trim removes the space left at the end when a row has no action to announce.
  return `${label}: ${wholeMoney(value, list.ccy)} in ${plural(count, 'payment')}${before}. ${actionOf(row, list)}`.trim();
}

function actionOf(row: CategoryRow, { open, onPick }: List): string {
  if (row.key === OTHER_KEY) return open ? 'Press to fold Other again.' : 'Press to see what is in Other.';
  return onPick ? 'Press to open these payments in the ledger.' : '';
}

function tooltipRows({ value, prev, count, slot }: CategoryRow, { ccy, prevLabel }: List): TooltipRow[] {
  const rows: TooltipRow[] = [
    { value: wholeMoney(value, ccy), label: 'This period', color: slotColor(slot), bar: true },
  ];
  if (prev !== null) {
    rows.push({ value: wholeMoney(prev, ccy), label: prevLabel, color: COLORS.label });
    rows.push({ value: pctChange(value, prev), label: 'Change' });
  }
  return [...rows, { value: String(count), label: pluralWord(count, 'payment') }];
}

/** Shows a row's tooltip while the pointer or the keyboard is on it. */
function explain(host: HTMLElement, button: HTMLElement, head: string, rows: TooltipRow[]): void {
  const card = cardOf(host);
  const show = ({ x, y }: Point) => tooltip(card).show(x, y, head, rows);
  // Looked for and not made here: a redraw blurs its rows while it empties the host, which may be the card itself.
  const hide = () => card.querySelector(':scope > .qzc-tip')?.toggleAttribute('hidden', true);
  onPointer(button, (event) => show(posIn(card, event)));
  button.addEventListener('focus', () => {
    // A mouse click can focus the button as well. Without this test the tooltip could jump from
    // the pointer to the button's own position.
    if (button.matches(':focus-visible')) show(posOf(card, button));
  });
  button.addEventListener('pointerleave', hide);
  button.addEventListener('blur', hide);
}
