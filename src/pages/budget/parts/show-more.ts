/** Long lists, drawn a page at a time: a month can hold thousands of payments. */
import { button } from '#pages/kit/button';
import { type Child, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { list } from '#pages/kit/list';

const PAGE = 200;

/** Reveals the first page at once. Answers the button for the next ones, when there are more. */
export function showMore(count: number, reveal: (from: number, to: number) => void): HTMLElement | null {
  let shown = 0;
  const more = row({ justify: 'center' }, button('Show more', { onClick: next }));
  function next(): void {
    reveal(shown, shown + PAGE);
    shown += PAGE;
    if (shown >= count) more.remove();
  }
  next();
  return count > PAGE ? more : null;
}

export function pagedList<Item>(items: readonly Item[], draw: (item: Item) => Node): Child {
  const rows = list();
  const more = showMore(items.length, (from, to) => rows.append(...items.slice(from, to).map(draw)));
  return items.length > 0 && el('div', {}, rows, more);
}
