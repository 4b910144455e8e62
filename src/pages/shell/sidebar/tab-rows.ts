/** The tabs of the company on screen. */
import { Dot, Eye, EyeOff } from 'lucide';
import { type CompanyRow, companyModules } from '#pages/companies/roster';
import { bankingSubTabs } from '#pages/companies/tabs';
import { linkButton } from '#pages/kit/button';
import { chip, countBadge } from '#pages/kit/chip';
import { classes, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { openMenu } from '#pages/kit/menu';
import { pageEdition } from '#pages/navigation/edition';
import type { ModuleDefinition } from '#pages/navigation/modules';
import { getRoute, navigate } from '#pages/navigation/routes';
import { badgeOf } from './badges';
import { draggable, line, lineButton, lineName, moveButtons } from './line';
import { arrangeTabs } from './order';
import {
  arrangingPerson,
  getOrder,
  isArranging,
  isEditing,
  moveTab,
  resetTabs,
  savedTabOrder,
  setArranging,
  toggleHidden,
} from './state';
import { holdToArrange, isClickSwallowed } from './tab-drag';

interface TabList {
  company: number;
  depth: number;
  /** Tabs are hidden for every company of a kind. */
  key: string;
  hidden: readonly string[];
  lit: string;
  tabs: readonly ModuleDefinition[];
}

/**
 * Both steps are truthy, so a plain truth test on the looked-up value tells the arrows from other
 * keys.
 */
const OPTION_STEPS: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 };

/** The cash book is drawn inside Banking when the company has both. */
function sidebarTabOf(module: string, ids: readonly string[]): string {
  return module === 'cash' && bankingSubTabs(ids).length >= 2 ? 'bank' : module;
}

function sidebarTabIds(ids: readonly string[]): string[] {
  // An id stays only if it stands for itself, so 'cash' drops out when Banking already contains
  // it.
  return ids.filter((id) => sidebarTabOf(id, ids) === id);
}

function tabKey({ kind }: CompanyRow): string {
  // In the 'quendrill' edition all companies but personal ones share one key, even those without a
  // kind, so a tab hidden for one is hidden for all of them. Elsewhere each kind has its own key,
  // with 'none' for a missing kind.
  return pageEdition() === 'quendrill' && kind !== 'personal' ? 'quendrill' : (kind ?? 'none');
}

/**
 * Goes from the company's modules to ids, leaves out those drawn inside another tab, applies the
 * person's order, drops hidden tabs and then looks the modules up again. The place of a tab in
 * this final list is what the move handlers of its row work with.
 */
export function tabRows(company: CompanyRow, depth: number): HTMLElement {
  const modules = companyModules(company.id);
  const ids = modules.map(({ id }) => id);
  const key = tabKey(company);
  // The dashboard cannot be hidden, even if a stored record lists it.
  const hidden = (getOrder().hidden[key] ?? []).filter((id) => id !== 'dashboard');
  // Hidden tabs remain in the list while editing, since that is where they can be shown again.
  const tabs = arrangeTabs(sidebarTabIds(ids), savedTabOrder())
    .filter((id) => isEditing() || !hidden.includes(id))
    .flatMap((id) => modules.find((module) => module.id === id) ?? []);
  // The lit tab goes through the same mapping as the list, so an open cash book lights 'bank' when
  // it has no row of its own.
  const list = { company: company.id, depth: depth + 1, key, hidden, lit: sidebarTabOf(getRoute().module, ids), tabs };
  return el(
    'div',
    { class: 'tcn-tabs', role: 'group', 'aria-label': `Tabs of ${company.label}` },
    tabs.map((tab, place) => tabRow(list, tab, place)),
    isArranging() && !isEditing() && arrangeBar(),
  );
}

/**
 * A row behaves in one of three ways. Normally it opens its module and shows a badge; while
 * arranging it can be dragged but not opened; while editing it has controls instead of a badge.
 * Editing wins when both modes are on.
 */
function tabRow(list: TabList, tab: ModuleDefinition, place: number): HTMLElement {
  const { company, tabs } = list;
  const editing = isEditing();
  const badge = editing ? undefined : badgeOf(company, tab.id);
  const row = line(
    {
      key: `tab:${company}:${tab.id}`,
      class: classes('tcn-tab', list.hidden.includes(tab.id) && 'hidden-tab'),
      depth: list.depth,
      grip: editing || isArranging(),
      current: tab.id === list.lit,
      attributes: { 'aria-roledescription': isArranging() && !editing ? 'tab you can move' : undefined },
      end: editing && editControls(list, tab, place),
      // The click that ends a hold or a drag also arrives here and must not open the tab.
      onOpen() {
        if (!editing && !isArranging() && !isClickSwallowed()) navigate({ mcId: company, module: tab.id });
      },
    },
    icon(tab.icon ?? Dot),
    lineName(tab.title),
    tab.isNew && !editing && chip('New', 'accent'),
    badge && countBadge(badge.text, badge.tone === 'rose' ? 'accent' : 'neutral'),
  );
  row.addEventListener('keydown', (event) => {
    const step = event.altKey && OPTION_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    // `place` is the one at drawing time. `moveTab` clamps the target, so a step past either end
    // does nothing.
    moveTab(tabs, tab.id, place + step);
  });
  if (editing) {
    // A tab dropped on this row takes this row's place.
    draggable(row, 'tab', list.key, tab.id, (dragged) => moveTab(tabs, dragged, place));
  } else {
    row.addEventListener('pointerdown', (event) => holdToArrange(event, tabs, tab.id));
    row.addEventListener('contextmenu', (event) => openTabMenu(event.clientX, event.clientY));
  }
  return row;
}

function editControls({ key, hidden, tabs }: TabList, { id, title }: ModuleDefinition, place: number): HTMLElement[] {
  const moves = moveButtons(title, `tab:${id}`, (step) => moveTab(tabs, id, place + step));
  if (id === 'dashboard') return moves;
  // The icon shows the present state, while the label names what a press will do.
  const isHidden = hidden.includes(id);
  const label = isHidden ? `Show ${title}` : `Hide ${title}`;
  return [lineButton(isHidden ? EyeOff : Eye, label, `tab:${id}:hide`, () => toggleHidden(key, id)), ...moves];
}

function arrangeBar(): HTMLElement {
  const done = linkButton('Done', () => setArranging(false));
  return el('div', { class: 'tcn-arrange-bar' }, 'Drag to arrange', ' · ', done);
}

function openTabMenu(x: number, y: number): void {
  // Holds the reason why an entry is disabled, or undefined when it is available. Signed out, both
  // entries give this reason; signed in without a saved order, only the second is disabled.
  const signedOut = arrangingPerson() ? undefined : 'Sign in to Tolvik to keep your own order';
  const noReset = signedOut ?? (savedTabOrder() ? undefined : 'The tabs are in Tolvik’s order');
  const items = [
    { label: 'Arrange tabs…', disabled: Boolean(signedOut), title: signedOut, onSelect: arrangeByKeys },
    { label: 'Back to Tolvik’s order', disabled: Boolean(noReset), title: noReset, onSelect: resetTabs },
  ];
  openMenu({ x, y }, items, { label: 'Tabs', attributes: { class: 'tcn-menu' } });
}

function arrangeByKeys(): void {
  // The mode is set first and the openers are looked up afterwards, so that focus goes to a row
  // present after the repaint. It goes to the current tab, or else to the first.
  setArranging(true);
  const openers = [...document.querySelectorAll<HTMLElement>('.tcn-tab > .tcn-open')];
  (openers.find((opener) => opener.ariaCurrent) ?? openers[0])?.focus();
}
