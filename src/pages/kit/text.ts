import { type Content, el } from './el';
import type { Tone } from './tone';

/** Secondary words, at 12 px. */
export function muted(...content: Content[]): HTMLElement {
  return el('span', { class: 'k-muted' }, ...content);
}

export function strong(...content: Content[]): HTMLElement {
  return el('strong', {}, ...content);
}

export function toned(tone: Tone, ...content: Content[]): HTMLElement {
  return el('span', { class: 'k-toned', 'data-tone': tone }, ...content);
}

/** A paragraph of explanation, kept to a readable measure. */
export function prose(...content: Content[]): HTMLElement {
  return el('p', { class: 'k-prose' }, ...content);
}

/** The small label over a group or a figure. */
export function eyebrow(...content: Content[]): HTMLElement {
  return el('div', { class: 'k-eyebrow' }, ...content);
}

/** A name that ends in an ellipsis when it must, and keeps its full text as a hint. */
export function truncated(text: string): HTMLElement {
  return el('span', { class: 'k-truncate', title: text }, text);
}

/** Account numbers, references and fingerprints. */
export function mono(...content: Content[]): HTMLElement {
  return el('span', { class: 'k-mono' }, ...content);
}

export function keyCap(keys: string): HTMLElement {
  return el('kbd', {}, keys);
}

export function bullets(items: readonly Content[]): HTMLElement {
  return el(
    'ul',
    { class: 'k-bullets' },
    items.map((item) => el('li', {}, item)),
  );
}
