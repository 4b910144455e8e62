/** A table whose rows hold fields. It is drawn once, and each row follows its own changes. */
import { type Content, el, flag } from '#pages/kit/el';

interface Head {
  title: string;
  numeric?: boolean;
  /** Keeps the title for screen readers only. */
  hidden?: boolean;
}

function cells(tag: 'td' | 'th', heads: readonly Head[], content: (head: Head, index: number) => Content) {
  return heads.map((head, index) => el(tag, { 'data-numeric': flag(head.numeric) }, content(head, index)));
}

export function liveTable(label: string, heads: readonly Head[], foot?: readonly Content[]) {
  const body = el('tbody');
  const titles = cells('th', heads, ({ title, hidden }) => (hidden ? el('span', { class: 'sr-only' }, title) : title));
  const element = el(
    'table',
    { class: 'k-table p6-live', 'aria-label': label },
    el('thead', {}, el('tr', {}, titles)),
    body,
    foot &&
      el(
        'tfoot',
        {},
        el(
          'tr',
          {},
          cells('td', heads, (_head, index) => foot[index]),
        ),
      ),
  );
  const rowOf = (...content: Content[]) =>
    el(
      'tr',
      {},
      cells('td', heads, (_head, index) => content[index]),
    );
  return { element, body, rowOf };
}
