import { Check, ChevronDown, Ellipsis } from 'lucide';
import { type Action, type ButtonOptions, button, iconButton, runAction } from './button';
import { type Child, classes, el, flag } from './el';
import { type Icon, icon } from './icon';
import { indexAfterKey } from './keys';
import { type Anchor, closePopover, isPopoverOpen, openPopover, type Popover, type PopoverOptions } from './popover';

export interface MenuItem {
  label: string;
  icon?: Icon;
  /** A count or a shortcut at the end of the line. */
  hint?: string;
  title?: string;
  /** Given, the item is one of a set and shows a tick when true. */
  checked?: boolean;
  danger?: boolean;
  disabled?: boolean;
  /** Runs after the menu has closed. */
  onSelect: Action;
}

export type MenuEntry = MenuItem | { heading: string } | 'separator' | null | undefined | false;

/** Opens a menu, or closes it when it is already open on this anchor. */
export function openMenu(anchor: Anchor, entries: readonly MenuEntry[], options: PopoverOptions): Popover | null {
  if (isPopoverOpen(anchor)) {
    closePopover();
    return null;
  }
  const menu = openPopover(anchor, entries.map(menuEntry), {
    ...options,
    attributes: { role: 'menu', ...options.attributes },
  });
  // Looked up on each key, since an entry may arrive while the menu is open.
  const enabledItems = () => [...menu.element.querySelectorAll<HTMLElement>('.k-menu-item:enabled')];
  menu.element.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') return menu.close();
    const items = enabledItems();
    const index = items.findIndex((item) => item.matches(':focus'));
    const next = items[indexAfterKey(event.key, index, items.length, 'vertical')];
    if (!next) return;
    event.preventDefault();
    next.focus();
  });
  enabledItems()[0]?.focus();
  return menu;
}

/** A button that opens a menu. The entries are asked for each time it opens. */
export function menuButton(
  label: string,
  entries: () => readonly MenuEntry[],
  options: ButtonOptions = {},
): HTMLButtonElement {
  return button(label, {
    endIcon: ChevronDown,
    ...options,
    attributes: { 'aria-haspopup': 'menu', 'aria-expanded': 'false', ...options.attributes },
    onClick: (control) => openMenu(control, entries(), { label }),
  });
}

/** The three dots at the end of a row or a card. */
export function moreButton(label: string, entries: () => readonly MenuEntry[]): HTMLButtonElement {
  return iconButton(Ellipsis, label, {
    attributes: { 'aria-haspopup': 'menu', 'aria-expanded': 'false' },
    onClick: (control) => openMenu(control, entries(), { label, align: 'end' }),
  });
}

export function menuEntry(entry: MenuEntry): Child {
  if (!entry) return null;
  if (entry === 'separator') return el('hr', { class: 'k-menu-separator' });
  if ('heading' in entry) return el('div', { class: 'k-menu-heading', role: 'presentation' }, entry.heading);
  const inSet = entry.checked !== undefined;
  const item = el(
    'button',
    {
      type: 'button',
      class: classes('k-menu-item', entry.danger && 'danger'),
      role: inSet ? 'menuitemradio' : 'menuitem',
      'aria-checked': inSet ? String(entry.checked) : undefined,
      title: entry.title,
      disabled: flag(entry.disabled),
    },
    inSet ? icon(Check, { size: 14 }) : entry.icon && icon(entry.icon),
    el('span', { class: 'k-truncate' }, entry.label),
    entry.hint && el('span', { class: 'k-menu-hint' }, entry.hint),
  );
  item.addEventListener('pointermove', () => item.focus({ preventScroll: true }));
  item.addEventListener('click', () => {
    closePopover();
    void runAction(item, entry.onSelect);
  });
  return item;
}
