/*
 * Draws the application menu in the page and runs its entries by id, on a click or on a keyboard
 * shortcut. `installMenu` holds the current sections in a closure that the shortcut listener and
 * the custom element both read. The list is built from them each time it opens, so `set` changes
 * shortcuts at once and a drawn list at its next opening. An entry is handed to `run` only after
 * the list has closed and focus is back where it was.
 */
import type { MenuEntry, MenuSection, PageBoot } from '../page-protocol';
import { element } from './elements';
import styles from './menu.css' with { type: 'text' };

/** The button that opens the menu. Each page puts one where it suits its layout. */
const MENU_TAG = 'app-menu';
const ARROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/**
 * The last part is the key and the parts before it are modifiers, which must match both ways:
 * `Mod+Z` ignores Ctrl+Shift+Z, because Shift is held but not named.
 */
function isPressed(shortcut: string, event: KeyboardEvent, isMac: boolean): boolean {
  const keys = shortcut.split('+');
  return (
    event.key?.toLowerCase() === keys.at(-1)?.toLowerCase() &&
    (isMac ? event.metaKey : event.ctrlKey) === keys.includes('Mod') &&
    event.shiftKey === keys.includes('Shift') &&
    !event.altKey
  );
}

function shortcutText(shortcut: string, isMac: boolean): string {
  if (!isMac) return shortcut.replace('Mod', 'Ctrl');
  // The longer prefix goes first; otherwise `Mod+Shift+Z` would turn into `⌘Shift+Z`.
  return shortcut.replace('Mod+Shift+', '⇧⌘').replace('Mod+', '⌘');
}

/** A browser window has no menu bar of ours, so the page carries the menu and its shortcuts. */
export function installMenu({ menu, isMac }: PageBoot, run: (id: number) => void): { set(menu: MenuSection[]): void } {
  let sections = menu;
  let focusedBefore: Element | null = null;

  function onShortcut(event: KeyboardEvent): void {
    const entries = sections.flatMap((section) => section.entries);
    // A `native` entry is passed over, so its keystroke goes on to the page unprevented.
    const entry = entries.find(({ shortcut, native }) => shortcut && !native && isPressed(shortcut, event, isMac));
    if (entry?.id === undefined) return;
    event.preventDefault();
    // A held key still has its default prevented, but runs the entry once.
    if (!event.repeat) run(entry.id);
  }

  function drawEntry({ id, label = '', shortcut = '' }: MenuEntry, list: HTMLElement): HTMLElement {
    if (id === undefined) return element('hr', {});
    const hint = element('kbd', { ariaHidden: 'true' }, shortcutText(shortcut, isMac));
    const item = element('button', { role: 'menuitem', tabIndex: -1 }, label, hint);
    item.addEventListener('pointermove', () => item.focus());
    item.addEventListener('click', () => {
      list.hidePopover();
      // Cut and Paste act on the field that had the focus.
      if (focusedBefore instanceof HTMLElement) focusedBefore.focus();
      run(id);
    });
    return item;
  }

  function drawSection({ label, entries }: MenuSection, list: HTMLElement): HTMLElement {
    const heading = element('div', { className: 'heading', ariaHidden: 'true' }, label);
    return element(
      'div',
      { role: 'group', ariaLabel: label },
      heading,
      ...entries.map((entry) => drawEntry(entry, list)),
    );
  }

  class MenuButton extends HTMLElement {
    constructor() {
      super();
      const list = element('div', { role: 'menu', ariaLabel: 'Application menu', popover: 'auto', tabIndex: -1 });
      const opener = element('button', {
        className: 'opener',
        title: 'Application menu',
        ariaHasPopup: 'menu',
        popoverTargetElement: list,
      });
      // Keeps the press from moving focus to the button, so `beforetoggle` can still note the
      // field that had it.
      opener.addEventListener('mousedown', (event) => event.preventDefault());
      list.addEventListener('beforetoggle', ({ newState }) => {
        if (newState !== 'open') return;
        focusedBefore = document.activeElement;
        list.replaceChildren(...sections.map((section) => drawSection(section, list)));
      });
      // No item starts out chosen: the first may be Quit.
      list.addEventListener('toggle', ({ newState }) => newState === 'open' && list.focus());
      list.addEventListener('keydown', (event) => moveFocus(list, event));
      this.attachShadow({ mode: 'open' }).append(element('style', {}, styles), opener, list);
    }
  }

  addEventListener('keydown', onShortcut, { capture: true });
  // A name can be defined only once, so a second `installMenu` in the same page would throw.
  customElements.define(MENU_TAG, MenuButton);
  return {
    set(next) {
      sections = next;
    },
  };
}

function moveFocus(list: HTMLElement, event: KeyboardEvent): void {
  if (event.key === 'Tab') list.hidePopover();
  const step = ARROW_STEPS[event.key];
  if (!step) return;
  event.preventDefault();
  const items = [...list.querySelectorAll('button')];
  const place = items.findIndex((item) => item.matches(':focus'));
  // With five items, Down from the last gives 5 % 5 = 0, and Up from the first gives -1, which
  // `at` reads as the last. With nothing focused `place` is -1: Down lands on 0, while Up needs
  // its own case, or -2 would skip the last item.
  items.at(place < 0 && step < 0 ? -1 : (place + step) % items.length)?.focus();
}
