import { el, flag } from './el';
import type { Choice } from './field';
import { type Icon, icon } from './icon';
import { indexAfterKey } from './keys';
import { leaving } from './unsaved';

interface Tab<Value extends string> extends Choice<Value> {
  count?: number | string;
  icon?: Icon;
  title?: string;
}

interface TabOptions<Value extends string> {
  /** The spoken name of the group. */
  label: string;
  value: NoInfer<Value>;
  onChange: (value: Value) => void;
  /** What another choice takes away. The person is asked first if they have typed something there. */
  replaces?: Element;
}

const TABS = { class: 'k-tabs', group: 'tablist', item: 'tab', state: 'aria-selected' };
const SEGMENTS = { class: 'k-segmented', group: 'radiogroup', item: 'radio', state: 'aria-checked' };

/** The views of one screen, on a hairline. */
export function tabs<Value extends string>(items: readonly Tab<Value>[], options: TabOptions<Value>): HTMLElement {
  return oneOf(TABS, items, options);
}

/** A choice among a few values, side by side. */
export function segmented<Value extends string>(items: readonly Tab<Value>[], options: TabOptions<Value>): HTMLElement {
  return oneOf(SEGMENTS, items, options);
}

/** One stop for Tab; the arrow keys move and choose. */
function oneOf<Value extends string>(
  look: typeof TABS,
  items: readonly Tab<Value>[],
  options: TabOptions<Value>,
): HTMLElement {
  let current = options.value;
  const entries = items.map((item) => ({ value: item.value, element: tabButton(item, look.item) }));
  const usable = entries.filter(({ element }) => !element.disabled);
  const group = el(
    'div',
    { class: look.class, role: look.group, 'aria-label': options.label },
    entries.map(({ element }) => element),
  );

  const paint = () => {
    const stop = usable.find(({ value }) => value === current) ?? usable[0];
    for (const entry of entries) {
      entry.element.setAttribute(look.state, String(entry.value === current));
      entry.element.tabIndex = entry === stop ? 0 : -1;
    }
  };
  const choose = (value: Value) => {
    if (value === current) return;
    leaving(options.replaces, () => {
      current = value;
      paint();
      options.onChange(value);
      if (!group.isConnected) focusRedrawn(look, options.label);
    });
  };

  usable.forEach(({ value, element }, index) => {
    element.addEventListener('click', () => choose(value));
    element.addEventListener('keydown', (event) => {
      const next = usable[indexAfterKey(event.key, index, usable.length, 'horizontal')];
      if (!next) return;
      event.preventDefault();
      next.element.focus();
      choose(next.value);
    });
  });
  paint();
  return group;
}

/** A screen that redraws itself on a change builds the group anew; the keyboard should stay in it. */
function focusRedrawn(look: typeof TABS, label: string): void {
  if (document.activeElement !== document.body) return;
  const selector = `.${look.class}[aria-label="${CSS.escape(label)}"] > [${look.state}="true"]`;
  [...document.querySelectorAll<HTMLElement>(selector)].at(-1)?.focus();
}

function tabButton(item: Tab<string>, role: string): HTMLButtonElement {
  return el(
    'button',
    { type: 'button', role, title: item.title, disabled: flag(item.disabled) },
    item.icon && icon(item.icon, { size: 14 }),
    item.label,
    item.count !== undefined && [' ', el('span', { class: 'k-tab-count' }, String(item.count))],
  );
}
