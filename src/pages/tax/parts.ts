/** Small pieces that the tax screens share. */
import './tax.css';
import { type Content, el } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { type Column, table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import { countryTyped } from './words';

export function subhead(...content: Content[]): HTMLElement {
  return el('h4', { class: 'tax-subhead' }, ...content);
}

/** A dense table that scrolls sideways by itself when room is short. */
export function scrollTable<Row>(
  label: string,
  rows: readonly Row[],
  columns: readonly (Column<Row> | false)[],
): HTMLElement {
  return el('div', { class: 'tax-scroll', tabindex: 0 }, table({ label, rows, columns, dense: true }));
}

export function titledTable<Row>(
  title: string,
  rows: readonly Row[],
  columns: readonly Column<Row>[],
): HTMLElement | false {
  return rows.length > 0 && stack({ gap: 1 }, subhead(title), scrollTable(title, rows, columns));
}

/** A cell's words with a small note under them. */
export function noted(words: Content, note: string | null | undefined | false): HTMLElement {
  return el('span', { class: 'tax-noted' }, el('span', {}, words), note ? muted(note) : null);
}

/** A field for a country's two-letter code, or its name. What is typed turns into capitals. */
export function countryInput(options: Parameters<typeof textInput>[0] = {}): HTMLInputElement {
  const attributes = { class: 'tax-country', spellcheck: 'false' };
  return textInput({ ...options, attributes });
}

export function typedCountry(input: HTMLInputElement): string {
  return countryTyped(input.value);
}
