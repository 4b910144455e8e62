/** The fixed frame of the main window: the sidebar, the two panels and the status line. */
import './frame.css';
import { ArrowUpDown, CircleUser, Moon, Settings } from 'lucide';
import { wordMark } from '#pages/kit/brand';
import { button, iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { capitalize } from '#shared/text';
import { pageEdition } from './edition';

/**
 * The ids that drawFrame puts on the page. Both region and head take this type, so a misspelt id
 * fails to compile; a new id has to be added here and drawn below.
 */
type Region =
  | 'sidebar'
  | 'tc-search'
  | 'tc-nav'
  | 'sidebar-body'
  | 'side-foot'
  | 'btn-add-client'
  | 'btn-order'
  | 'btn-theme'
  | 'btn-settings'
  | 'tc-main'
  | 'tc-panel'
  | 'tc-head'
  | 'tc-crumb'
  | 'tc-title'
  | 'tc-actions'
  | 'tc-body'
  | 'panel-portal'
  | 'bank-head'
  | 'bank-holder-line'
  | 'bank-name'
  | 'bank-actions'
  | 'bank-body'
  | 'tc-status';

/**
 * Looks the element up on each call and throws if it is absent, so callers need no null check. It
 * works only after drawFrame has run.
 */
export function region(id: Region): HTMLElement {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The window has no "${id}".`);
  return element;
}

/**
 * Call it once per page: a second call would add another set of the same ids, and region would
 * find only the first of each.
 */
export function drawFrame(): void {
  const { body } = document;
  body.dataset.app = pageEdition();
  body.classList.add('thistlecomb', 'shell');
  // Prepending puts the frame ahead of whatever the body already holds. The main area starts out
  // marked as busy, since both panels are still empty.
  body.prepend(
    sidebar(),
    el('main', { id: 'tc-main', 'aria-busy': 'true' }, modulePanel(), bankPanel()),
    el('section', { id: 'tc-status', 'aria-label': 'Sync and activity' }),
  );
}

/**
 * The search, navigation and body elements are drawn empty, to be filled through their ids, and
 * sidebar-body starts hidden. The order button carries aria-pressed from the start because it is a
 * toggle.
 */
function sidebar(): HTMLElement {
  return el(
    'aside',
    { id: 'sidebar' },
    el(
      'div',
      { class: 'side-head' },
      wordMark({ edition: capitalize(pageEdition()) }),
      document.createElement('app-menu'),
    ),
    el('div', { id: 'tc-search' }),
    el('nav', { id: 'tc-nav', 'aria-label': 'Companies and their tabs' }),
    el('div', { id: 'sidebar-body', hidden: '' }),
    el(
      'div',
      { id: 'side-foot' },
      button('Account', { kind: 'quiet', icon: CircleUser, attributes: { id: 'btn-add-client' } }),
      iconButton(ArrowUpDown, 'Edit the order of companies and tabs', {
        attributes: { id: 'btn-order', 'aria-pressed': 'false' },
      }),
      iconButton(Moon, 'Switch between Night and Day', { attributes: { id: 'btn-theme' } }),
      iconButton(Settings, 'Settings', { attributes: { id: 'btn-settings' } }),
    ),
  );
}

/**
 * Both panels use this heading and share its classes, so they look alike; the ids must differ
 * because both headings are in the document at once, even while one panel is hidden.
 */
function head(ids: Record<'head' | 'crumb' | 'title' | 'actions', Region>): HTMLElement {
  return el(
    'header',
    { id: ids.head, class: 'tc-head' },
    el(
      'div',
      { class: 'tc-head-words' },
      el('div', { id: ids.crumb, class: 'tc-crumb' }),
      el('div', { class: 'tc-title-row' }, el('h1', { id: ids.title, class: 'tc-title' })),
    ),
    el('div', { id: ids.actions, class: 'tc-actions' }),
  );
}

/**
 * The panel that is visible at first; bankPanel starts hidden beside it.
 */
function modulePanel(): HTMLElement {
  return el(
    'div',
    { id: 'tc-panel', class: 'tc-panel' },
    head({ head: 'tc-head', crumb: 'tc-crumb', title: 'tc-title', actions: 'tc-actions' }),
    el('div', { id: 'tc-body' }),
  );
}

/** The bank screens fill it once and keep it alive. */
function bankPanel(): HTMLElement {
  return el(
    'div',
    { id: 'panel-portal', class: 'tc-panel', hidden: '' },
    head({ head: 'bank-head', crumb: 'bank-holder-line', title: 'bank-name', actions: 'bank-actions' }),
    el('div', { id: 'bank-body' }),
  );
}
