/** The pieces that the board of bills and that of requests share. */
import { X } from 'lucide';
import { amountText, headlineAmount } from '#pages/kit/amount';
import { type Action, button, iconButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, countBadge } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import { eyebrow } from '#pages/kit/text';
import type { BillMoney } from '#shared/bills/blocks';
import { type Chip, plainMoney } from '../words';
import type { Paged } from './screen';

/** A fact without a value is left out. */
export type Facts = [name: string, value: string | null | undefined | false][];

/**
 * Title, subtitle and amount come as finished text, so one row can serve both bills and requests.
 */
interface BoardRow {
  id: string;
  title: string;
  subtitle: string;
  amount: string;
  chip: Chip;
  selected: boolean;
  onOpen: () => void;
}

/**
 * `load` is called with false to start the list again, as after an error, and with true to fetch
 * the next page.
 */
interface Listing<Row> {
  lanes: { title: string; rows: Row[] }[];
  drawRow: (row: Row) => HTMLElement;
  load: (more: boolean) => Promise<void>;
  reading: string;
  failed: string;
  empty: { title: string; text: string };
}

export function chipOf({ text, tone, dot, hint }: Chip): HTMLElement {
  return chip(text, tone, { dot, title: hint });
}

export function ivyMoney({ amount, currency }: BillMoney, size?: 'medium'): HTMLElement {
  return headlineAmount(plainMoney(amount, currency), { large: size !== 'medium' });
}

/**
 * The chip is renamed because `chip` is also the imported function. The id becomes the row's key,
 * and the remaining words go to `listRow` as they are.
 */
export function boardRow({ id, amount, chip: state, ...words }: BoardRow): HTMLElement {
  return listRow({ ...words, key: id, end: stack({ gap: 1, align: 'end' }, amountText(amount), chipOf(state)) });
}

export function listing<Row>({ loading, error, cursor }: Paged<Row>, view: Listing<Row>): Content {
  // Loading comes before an error, and an error before the rows, so a retry shows the loading
  // words as soon as `loading` is set.
  if (loading) return loadingState(view.reading);
  if (error) return card({}, failedState(error, { title: view.failed, onRetry: () => view.load(false) }));
  const lanes = view.lanes.map(({ title, rows }) =>
    card({ title, chips: countBadge(rows.length), flush: true }, list(rows.map(view.drawRow))),
  );
  // The empty state depends on the number of lanes, not of rows. A lane without rows would be
  // drawn as a card counting 0, so the caller has to leave such lanes out for the empty words to
  // appear. "Show more" stays as long as there is a cursor.
  return [
    ...lanes,
    lanes.length === 0 && card({}, emptyState(view.empty)),
    cursor && button('Show more', { onClick: () => view.load(true) }),
  ];
}

export function asideHead(words: string, onClose: Action): HTMLElement {
  const close = iconButton(X, 'Close the bill', { title: 'Close', onClick: onClose });
  return el('div', { class: 'tp-head' }, eyebrow(words), close);
}

export function factList(facts: Facts): Content {
  // Every falsy value goes: null, undefined, false and the empty string. If no fact is left the
  // result is false, so no empty list is drawn.
  const known = facts.filter(([, value]) => value);
  return known.length > 0 && keyValues(known);
}
