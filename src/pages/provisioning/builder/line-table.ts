/** The lines of the order as fields. */
import { X } from 'lucide';
import { iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { affixed, amountInput, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { rowPlace } from '#pages/kit/redraw/places';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { money2, plainHundredths, symbol } from '#shared/written-money';
import { liveTable } from '../kit/live-table';
import { packWords, priceRefusal, typedPrice } from '../words/amounts';
import { allergenTag } from '../words/preferences';
import { type BuilderLine, estimateOf, priceIn } from './lines';

interface LineRow {
  line: BuilderLine;
  element: HTMLElement;
  price: HTMLInputElement;
  /** Draws the line's place, its currency and its estimate again. */
  refresh(index: number): void;
}

/** What is typed there is not the line's price. */
function isUnread(price: HTMLInputElement): boolean {
  return price.ariaInvalid === 'true';
}

const HEADS = [
  { title: '#' },
  { title: 'Item' },
  { title: 'Qty' },
  { title: 'Price' },
  { title: 'Estimate', numeric: true },
  { title: 'Allergens' },
  { title: 'Remove', hidden: true },
];

/** `currency` answers the order's. `onChange` runs after every change of a line. */
export function lineTable(currency: () => string, onChange: () => void) {
  const total = { words: el('span'), amount: el('span') };
  const { element, body, rowOf } = liveTable('Lines', HEADS, ['', total.words, '', '', total.amount]);
  let rows: LineRow[] = [];

  function quantityField(line: BuilderLine): HTMLInputElement {
    const attributes = { min: 0, step: line.pack };
    const label = `Quantity of ${line.text}`;
    return textInput({
      type: 'number',
      label,
      value: String(line.qty_milli / 1000),
      attributes,
      onInput(value) {
        line.qty_milli = Math.max(0, Math.round(Number(value) * 1000));
        changed(line);
      },
    });
  }

  function priceField(line: BuilderLine): HTMLInputElement {
    const input = amountInput({ label: `Price of ${line.text}`, placeholder: 'price to confirm' });
    input.addEventListener('input', () => {
      const price = typedPrice(input.value, currency());
      input.setAttribute('aria-invalid', String(Number.isNaN(price)));
      if (Number.isNaN(price)) return;
      line.price = price === null ? null : { minor: price, currency: currency() };
      line.price_to_confirm = price === null;
      changed(line);
    });
    return input;
  }

  function rowFor(line: BuilderLine): LineRow {
    const place = el('span');
    const estimate = el('span');
    const sign = el('span');
    const price = priceField(line);
    const about = joinPresent([packWords({ size: line.pack, unit: line.unit }), line.high_value && 'high value']);
    const remove = iconButton(X, `Remove ${line.text}`, { onClick: () => take(line) });
    const shown: LineRow = {
      line,
      price,
      element: rowOf(
        place,
        [el('div', {}, line.text), about && muted(about)],
        el('div', { class: 'p6-qty' }, quantityField(line), muted(line.unit)),
        affixed(price, { start: sign }),
        estimate,
        row(
          { wrap: true, gap: 1 },
          line.allergens.map((id) => chip(allergenTag(id))),
        ),
        remove,
      ),
      refresh(index) {
        const code = currency();
        const minor = priceIn(line, code);
        place.textContent = String(index + 1);
        sign.textContent = symbol(code).trim();
        estimate.textContent = money2(estimateOf(line, code), code);
        // What is being typed stays as it is typed, and so does what cannot be read.
        if (document.activeElement !== price && !isUnread(price))
          price.value = minor === null ? '' : plainHundredths(minor);
      },
    };
    return shown;
  }

  function changed(line: BuilderLine): void {
    const index = rows.findIndex((shown) => shown.line === line);
    rows[index]?.refresh(index);
    onChange();
  }

  function refresh(): void {
    for (const [index, shown] of rows.entries()) shown.refresh(index);
  }

  function take(line: BuilderLine): void {
    // To the next line, and not to its "Remove": the Space that scrolls on would take that one, too.
    const moveFocus = rowPlace(body);
    rows.find((shown) => shown.line === line)?.element.remove();
    rows = rows.filter((shown) => shown.line !== line);
    refresh();
    moveFocus();
    onChange();
  }

  return {
    element,
    lines: () => rows.map(({ line }) => line),
    add(lines: readonly BuilderLine[]): void {
      // What the order began with is told from what was changed in it.
      const more = lines.map((line) => rowFor({ ...line }));
      for (const [index, shown] of more.entries()) shown.refresh(rows.length + index);
      rows = [...rows, ...more];
      body.append(...more.map((shown) => shown.element));
      onChange();
    },
    /** False, and says why, so that no order goes out at another price than the one that was typed. */
    isSound(): boolean {
      const unread = rows.find(({ price }) => isUnread(price));
      if (!unread) return true;
      toast(priceRefusal(unread.line.text), { tone: 'error' });
      unread.price.focus();
      return false;
    },
    /** After the order's currency has changed. */
    refresh,
    setTotal(words: string, amount: string): void {
      fill(total.words, words);
      fill(total.amount, amount);
    },
  };
}
