/*
 * Draws document rows, lengthens long lists in batches, and holds a reader's place across a
 * redraw. Each row gets its document's id as its key, and the place is found again through the
 * `data-key` attribute. The place must be noted before the body is redrawn, and the answered
 * action run afterwards. A row beyond the drawn batch cannot be found, so the list has to start
 * long enough to include it.
 */
import type { ListedBrief } from '#core/documents/lists';
import { amount } from '#pages/kit/amount';
import type { Action } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { focusPlace } from '#pages/kit/redraw/places';
import { muted } from '#pages/kit/text';
import { docDay } from '../needs';
import type { RowWords } from './model';

const ROWS_AT_ONCE = 100;

export function invoiceRow(doc: ListedBrief, words: RowWords, onOpen: Action): HTMLElement {
  const { total, currency } = doc;
  // A total of 0 is still shown as money; a null total or a missing currency is not.
  const money = total !== null && currency ? amount(total, currency) : muted('amount not read');
  const row = listRow({
    start: el('span', { class: 'dl-day' }, docDay(doc.issueDate)),
    title: doc.vendor.name || 'Name not read',
    subtitle: words.line,
    end: [
      words.source && el('span', { class: 'k-muted', title: 'Where it came from' }, words.source),
      el('span', { class: 'dl-amount' }, money),
      el('span', { class: 'dl-state' }, chip(words.chip.text, words.chip.tone)),
    ],
    key: String(doc.id),
    onOpen,
  });
  row.title = words.title;
  return row;
}

/** A list that draws more of its rows as its end comes into view. It starts with `atLeast`, to keep a scrolled place. */
export function growingList<Item>(items: readonly Item[], draw: (item: Item) => HTMLElement, atLeast: number) {
  const rows = list();
  const watch = new IntersectionObserver((entries) => {
    if (entries.some(({ isIntersecting }) => isIntersecting)) grow(ROWS_AT_ONCE);
  });
  function grow(count: number): void {
    // The old last row must stop being watched before another takes its place. With 250 items the
    // list grows to 100, 200 and 250, and then nothing is watched.
    watch.disconnect();
    const drawn = rows.childElementCount;
    rows.append(...items.slice(drawn, drawn + count).map(draw));
    if (rows.lastElementChild && drawn + count < items.length) watch.observe(rows.lastElementChild);
  }
  grow(Math.max(ROWS_AT_ONCE, atLeast));
  return rows;
}

/** Notes the focus and the first document in view, and answers the action that brings both back after a drawing. */
export function placeIn(body: HTMLElement): () => void {
  const returnFocus = focusPlace(body);
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  let page: HTMLElement | null = body;
  // Climbs to the nearest scrolled ancestor. If none is scrolled, `page` ends as null and only the
  // focus is restored.
  while (page?.scrollTop === 0) page = page.parentElement;
  const first = page && [...body.querySelectorAll('[data-key]')].find((row) => topOf(row) >= topOf(page));
  const before = first ? topOf(first) : 0;
  return () => {
    returnFocus();
    const now = first && body.querySelector(`[data-key="${first.getAttribute('data-key')}"]`);
    // A row that stood at 140 and now stands at 200 scrolls the page by 60, back under the
    // reader's eye.
    if (now) page?.scrollBy(0, topOf(now) - before);
  };
}
