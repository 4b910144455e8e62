/** The panes of a transaction's drawer, which several features add their lines to. */
import { type Content, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import type { Balances } from '#shared/balances';
import { joinPresent } from '#shared/text';

export type Line = Parameters<typeof keyValues>[0][number];

export function factsPane(label: string, ...content: Content[]): HTMLElement {
  return el(
    'div',
    { class: 'drawer-pane', 'data-pane': label },
    el('div', { class: 'drawer-section-label k-eyebrow' }, label),
    ...content,
  );
}

export function factsBlock(...panes: Content[]): HTMLElement {
  return el('div', { class: 'drawer-info' }, el('div', { class: 'drawer-panes' }, ...panes));
}

/**
 * Looks for either label, since a transaction's pane is named after a merchant or a counterparty
 * but not both. Null when that pane had no facts and was left out.
 */
export function partyPane(facts: HTMLElement): HTMLElement | null {
  return facts.querySelector('[data-pane="Counterparty"], [data-pane="Merchant"]');
}

/** Adds lines to the counterparty's pane, in place of those that were added under the same name. */
export function setPartyLines(facts: HTMLElement, group: string, lines: readonly Line[]): void {
  const list = partyPane(facts)?.querySelector('dl');
  if (!list) return;
  const earlier = [...list.querySelectorAll(`[data-lines="${group}"]`)];
  // Copied into an array because `children` is a live collection, which would shrink as its
  // elements move into the other list.
  const fresh = [...keyValues(lines).children];
  for (const line of fresh) line.setAttribute('data-lines', group);
  // The new lines go in before the old ones are removed, so the group keeps its place among the
  // others. An empty `lines` just clears the group.
  if (earlier[0]) earlier[0].before(...fresh);
  else list.append(...fresh);
  for (const line of earlier) line.remove();
}

export function totalsWords(totals: Balances): string {
  return joinPresent(Object.entries(totals).map(([currency, total]) => fmtMoney(total, currency)));
}
