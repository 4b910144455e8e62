/** The widgets that can be added, in place of the sidebar while the layout is edited. */
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { searchInput } from '#pages/kit/field';
import { disclosure } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { SHELF, WIDGETS } from './catalogue';
import { carryWidget } from './drag';
import type { LayoutEditor } from './editor';
import { widgetOf } from './layout';
import type { HomeWidget } from './view';

/**
 * Marks the shell while the shelf is in it. open() adds this class and close() takes it off, so
 * the two must use the same name.
 */
const OPEN_MARK = 'db-shelf-open';

/** The heights of the four bars that stand for a widget. */
const PREVIEWS: [ids: string[], heights: number[]][] = [
  [
    ['cash', 'flow', 'budget', 'month'],
    [10, 16, 22, 14],
  ],
  [
    ['spend', 'budgets', 'tax', 'documentation', 'docs'],
    [24, 18, 12, 8],
  ],
  [
    ['needs', 'coming', 'expiring', 'auto', 'payments', 'payroll'],
    [14, 20, 18, 22],
  ],
];
const OTHER_PREVIEW = [6, 10, 14, 26];

/**
 * Takes the heights from the first row of PREVIEWS that holds the exact id: 'budget' gets 10, 16,
 * 22, 14 but 'budgets' gets 24, 18, 12, 8. An id in no row gets OTHER_PREVIEW. The bars only
 * decorate, so screen readers skip them.
 */
function preview(id: string): HTMLElement {
  const heights = PREVIEWS.find(([ids]) => ids.includes(id))?.[1] ?? OTHER_PREVIEW;
  const bars = heights.map((height) => el('i', { style: `height: ${height}px` }));
  return el('span', { class: 'db-preview', 'aria-hidden': 'true' }, bars);
}

/**
 * Keeps just the search words and the open shelf; the layout itself stays with the editor. The
 * buttons tell the editor what to add or remove and do not redraw anything here, so paint() has to
 * run after a change for the rows to show it.
 */
export function widgetShelf(editor: LayoutEditor): { paint(): void; close(): void } {
  let query = '';
  let shelf: { root: HTMLElement; paint(): void } | null = null;

  function isListed({ id, title, blurb }: HomeWidget): boolean {
    const isPlaced = editor.indexOf(id) >= 0;
    // A widget that is already placed stays listed only while the editor calls it new, which
    // leaves its "Added" button in reach to undo the choice. The query is in lower case already,
    // so the text is lowered to match.
    return (!isPlaced || editor.isNew(id)) && `${title} ${blurb} ${SHELF[id]}`.toLowerCase().includes(query);
  }

  function rowOf({ id, title, blurb }: HomeWidget): HTMLElement {
    const isPlaced = editor.indexOf(id) >= 0;
    const control = isPlaced
      ? button('Added', {
          size: 'small',
          title: 'Added — click to take it off again',
          onClick: () => editor.remove(id),
          attributes: { 'aria-label': `Remove ${title}`, 'data-key': id },
        })
      : button('Add', {
          size: 'small',
          title: `Add ${title} to the overview`,
          onClick: () => editor.add(id),
          attributes: { 'aria-label': `Add ${title}`, 'data-key': id },
        });
    // The draggable attribute takes the words "true" and "false", hence String(). A placed widget
    // cannot be dragged in a second time.
    const row = el(
      'li',
      { class: 'db-shelf-row', draggable: String(!isPlaced) },
      preview(id),
      el('span', { class: 'db-shelf-words' }, strong(title), muted(blurb)),
      control,
    );
    row.addEventListener('dragstart', (event) => carryWidget(event, id));
    return row;
  }

  function open(): typeof shelf {
    const shell = document.querySelector('.shell');
    // Without a shell nothing is built, and as the shelf then stays null the next paint() tries
    // again.
    if (!shell) return null;
    const search = searchInput({ placeholder: 'Find a widget', value: query });
    const list = el('ul', { class: 'db-shelf-list' });
    const placed = el('div', { class: 'db-shelf-placed' });
    const root = el(
      'aside',
      { class: 'db-shelf', 'aria-label': 'Add to the overview' },
      eyebrow('Add to the overview'),
      muted('Click Add, or drag a widget onto the grid.'),
      search,
      list,
      placed,
    );

    function paint(): void {
      const listed = WIDGETS.filter((widget) => editor.offers(widget) && isListed(widget));
      const none = query ? 'No widget matches.' : 'Every widget is on the overview.';
      repaint(list, listed.length > 0 ? listed.map(rowOf) : el('li', { class: 'k-muted' }, none));
      const titles = editor.layout.map(({ id }) => widgetOf(id)?.title).join(' · ');
      const summary = `On the overview · ${editor.layout.length}`;
      // Read before fill() puts in a new disclosure, so that a list the person unfolded stays
      // unfolded. On the first paint there is none to read.
      const isOpen = placed.querySelector('details')?.open;
      fill(placed, disclosure({ summary, open: isOpen }, muted(titles || 'Nothing yet')));
    }
    // Typing redraws the list and the placed titles but not the search field, which keeps its
    // focus and cursor.
    search.addEventListener('input', ({ target }) => {
      if (target instanceof HTMLInputElement) query = target.value.trim().toLowerCase();
      paint();
    });
    shell.prepend(root);
    shell.classList.add(OPEN_MARK);
    return { root, paint };
  }

  return {
    paint() {
      // Builds the shelf on the first call and reuses it until close().
      shelf ??= open();
      shelf?.paint();
    },
    close() {
      shelf?.root.remove();
      // Forgetting the shelf makes the next paint() build a new one. The query is kept, and open()
      // writes it back into the field.
      shelf = null;
      document.querySelector('.shell')?.classList.remove(OPEN_MARK);
    },
  };
}
