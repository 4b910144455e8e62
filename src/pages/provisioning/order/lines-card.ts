/** The lines of an order. Whoever approves it may change their quantities first. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { listeners } from '#pages/kit/listeners';
import { table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import { sumBy } from '#shared/collections';
import { lineValue } from '#shared/provisioning/order/rules';
import type { OrderLine } from '#shared/provisioning/records';
import { plural } from '#shared/text';
import { quantityInput } from '../kit/quantity';
import { unitWord } from '../words/amounts';
import { type LineRow, lineNotes, lineRows } from './line-words';
import { sum } from './words/context';

/** The new quantities by line number, in thousandths; 0 takes the line away. */
export interface LineEdits {
  /**
   * Read-only to those who hold the edits, so that changes go through set and the listeners hear
   * of them.
   */
  readonly quantities: ReadonlyMap<number, number>;
  set(line: OrderLine, milli: number): void;
  onEdit(listener: () => void): void;
}

export function lineEdits(): LineEdits {
  const quantities = new Map<number, number>();
  const edited = listeners();
  return {
    quantities,
    set({ n, qty_milli }, milli) {
      // Going back to the ordered quantity removes the entry, so the map holds real changes only
      // and is empty when nothing differs from the order.
      if (milli === qty_milli) quantities.delete(n);
      else quantities.set(n, milli);
      // Told after the map has changed, because listeners work out the new total from it.
      edited.tell();
    },
    onEdit: edited.add,
  };
}

function valueWith(line: OrderLine, milli: number): number {
  return milli === 0 ? 0 : lineValue({ ...line, qty_milli: milli });
}

/** The order's estimate with the new quantities. */
export function editedTotal({ answer: { order } }: OrderDetail, { quantities }: LineEdits): number {
  const lines = sumBy(order.lines, (line) => {
    const milli = quantities.get(line.n);
    // Compared with undefined because 0 is a real edit that takes the line away. An untouched line
    // keeps its stored estimate instead of being worked out again.
    return milli === undefined ? line.est_minor : valueWith(line, milli);
  });
  // Fees stay as they are whatever the quantities. With lines of 20,000 and 900, the second set to
  // 0, and fees of 4,500, the total is 24,500.
  return lines + (order.fees_minor ?? 0);
}

function amountCell({ amount, to_confirm }: LineRow): HTMLElement {
  // A line to be confirmed shows words in place of a sum, so they are muted.
  return to_confirm ? muted(amount) : el('span', {}, amount);
}

function allergenCell({ allergens }: LineRow): Content {
  return row(
    { wrap: true, gap: 1 },
    allergens.map(({ text, guest }) => chip(text, guest ? 'bad' : 'neutral', { title: text })),
  );
}

export function linesCard(page: OrderDetail, edits: LineEdits, isEditable: boolean): HTMLElement {
  const { rows, allergens, total } = lineRows(page);
  // The amount elements are made once, ahead of the table, and kept by line number. The Amount
  // column places them and quantityCell rewrites their text, so an edit shows without drawing the
  // table again.
  const amounts = new Map(rows.map((shown) => [shown.line.n, amountCell(shown)]));
  const totalAmount = el('span', {}, total);
  // The total follows the edits through the listener, and so also changes when something other
  // than these fields calls set.
  edits.onEdit(() => {
    totalAmount.textContent = sum(page, editedTotal(page, edits));
  });

  function quantityCell({ line, qty }: LineRow): Content {
    if (!isEditable) return qty;
    const amount = amounts.get(line.n);
    const onChange = (milli: number | null) => {
      // An emptied field arrives as null and is read as the ordered quantity, which clears the
      // edit. Only a written 0 takes the line away.
      const wanted = milli ?? line.qty_milli;
      edits.set(line, wanted);
      if (amount) amount.textContent = sum(page, valueWith(line, wanted));
      // The input is declared further down, so this handler may run only once quantityInput has
      // returned. The row is marked as off at 0 and unmarked by any other quantity.
      input.closest('tr')?.toggleAttribute('data-off', wanted === 0);
    };
    const input = quantityInput({ label: `Quantity of ${line.text}`, milli: line.qty_milli, onChange });
    // A field that was left empty changes nothing, and says so.
    input.addEventListener('blur', () => {
      // Puts the ordered quantity back in view, matching what onChange made of the empty field.
      // Thousandths become plain units: 2,500 shows as 2.5.
      if (input.value === '') input.value = String(line.qty_milli / 1000);
    });
    return row({ gap: 1, justify: 'end' }, input, line.unit && muted(unitWord(line.qty_milli, line.unit)));
  }

  const count = rows.length;
  return card(
    {
      title: `Lines · ${count}`,
      subtitle: isEditable && 'Lines can be changed before you approve: the check follows the new total.',
      class: 'p6-order-lines',
    },
    table<LineRow>({
      label: 'Lines',
      rows,
      columns: [
        { title: '#', cell: ({ line }) => String(line.n), width: 44 },
        { title: 'Item', cell: ({ line }) => line.text, grow: true, total: `Total · ${plural(count, 'line')}` },
        { title: 'Qty', cell: quantityCell, numeric: true },
        { title: 'Price', cell: ({ price, to_confirm }) => (to_confirm ? chip(price, 'warn') : price), numeric: true },
        { title: 'Amount', cell: ({ line }) => amounts.get(line.n), numeric: true, total: totalAmount },
        allergens && { title: 'Allergens', cell: allergenCell, wrap: true },
      ],
    }),
    lineNotes(page).map((words) => muted(words)),
  );
}
