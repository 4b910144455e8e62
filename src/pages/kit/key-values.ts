import { type Content, el, flag } from './el';

/** `sub` is a small line under the value. */
type Fact = readonly [key: Content, value: Content, sub?: Content];

/**
 * Facts as keys and values; one without a value shows a dash. `spread` sets the values against the
 * far edge, as on a receipt, and `total` closes such a list.
 */
export function keyValues(
  facts: readonly (Fact | false | null | undefined)[],
  { spread, total }: { spread?: boolean; total?: Fact } = {},
): HTMLElement {
  const line = ([key, value, sub]: Fact, name?: string) =>
    el(
      'div',
      { class: name },
      el('dt', {}, key),
      el('dd', {}, value || '—', sub && el('div', { class: 'k-muted' }, sub)),
    );
  return el(
    'dl',
    { class: 'k-facts', 'data-spread': flag(spread) },
    facts.map((fact) => fact && line(fact)),
    total && line(total, 'k-facts-total'),
  );
}
