/** The controls over the ledger. */
import { Calendar } from 'lucide';
import { button } from '#pages/kit/button';
import { filterPill } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { searchInput, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { type MenuEntry, menuEntry, openMenu } from '#pages/kit/menu';
import { ledgerPresets } from '#pages/kit/periods';
import { closePopover, isPopoverOpen, openPopover } from '#pages/kit/popover';
import { segmented } from '#pages/kit/tabs';
import type { StoredTransaction } from '#shared/bank-records';
import { after, type Cancel, now } from '#shared/clock';
import { plural } from '#shared/text';
import { dateWords, type Facet, facetsOf, matchingPreset } from './facets';
import { type FilterContext, type Filters, filters, isFiltering, NO_FILTERS } from './filters';

interface FilterRowOptions {
  /**
   * The loaded rows before `applyFilters` has narrowed them; the counts in the pills and the flow
   * titles rest on that.
   */
  rows: readonly StoredTransaction[];
  statusOf: FilterContext['statusOf'];
  /** Draws the list again from the rows that are loaded. */
  repaint: () => void;
  /** Asks the store again. */
  reload: () => void;
  end: Content;
}

/**
 * Merges the patch into the shared `filters` and then runs the effects it was made with, so a
 * patch names only the fields that change.
 */
type Change = (patch: Partial<Filters>) => void;

const SEARCH_PAUSE_MS = 250;
const MENU_ATTRIBUTES = { id: 'facet-menu' };

const FLOWS = [
  { value: 'all', label: 'All' },
  { value: 'in', label: 'In' },
  { value: 'out', label: 'Out' },
] as const;

/** Kept outside the field, because a repaint during the pause replaces that. */
let cancelSearch: Cancel | undefined;

function searchField(reload: () => void): HTMLElement {
  return searchInput({
    placeholder: 'Search the history',
    value: filters.search,
    onInput(typed) {
      // Stored at once, not after the pause, so that a repaint in between draws the field again
      // with what was typed.
      filters.search = typed;
      // Each keystroke drops the reload that the one before it had set up. Three letters typed
      // within 250 ms of one another lead to a single reload, 250 ms after the last.
      cancelSearch?.();
      cancelSearch = after(SEARCH_PAUSE_MS, reload);
    },
  });
}

function flowGroup(rows: readonly StoredTransaction[], change: Change): HTMLElement {
  const choices = FLOWS.map((flow) => {
    // "All" also counts rows that are neither in nor out, so "In" and "Out" need not add up to it:
    // one row each of in, out and neutral gives 3, 1 and 1.
    const lines = rows.filter(({ direction }) => flow.value === 'all' || direction === flow.value);
    return { ...flow, title: plural(lines.length, 'line') };
  });
  return segmented(choices, {
    label: 'Flow',
    value: filters.direction,
    onChange: (direction) => change({ direction }),
  });
}

function openFacetMenu(anchor: HTMLElement, { field, name, options }: Facet, change: Change): void {
  const entries = options.map(({ value, label, count }) => ({
    label,
    hint: String(count),
    checked: value === filters[field],
    // The "All" option carries null, so choosing it clears this one filter and leaves the others
    // as they are.
    onSelect: () => change({ [field]: value }),
  }));
  openMenu(anchor, [{ heading: name }, ...entries], { label: name, attributes: MENU_ATTRIBUTES });
}

function facetPill(facet: Facet, change: Change): HTMLElement {
  return filterPill({
    name: facet.name,
    value: facet.shown,
    active: filters[facet.field] !== null,
    onOpen: (anchor) => openFacetMenu(anchor, facet, change),
    onClear: () => change({ [facet.field]: null }),
  });
}

function customRange(change: Change): HTMLElement {
  // May name `from` and `to` before they are declared, because it runs only on Enter or a click,
  // when both fields exist.
  const apply = () => {
    // Closed before the change, since the change leads to a redraw that replaces the pill the
    // popover was opened from.
    closePopover();
    // An empty date input gives '', which becomes null and leaves that end of the range open.
    // Clearing both fields and applying therefore removes the date filter.
    change({ dateFrom: from.value || null, dateTo: to.value || null });
  };
  const dayField = (label: string, title: string, day: string | null) =>
    textInput({ type: 'date', label, value: day ?? '', onEnter: apply, attributes: { title } });
  const from = dayField('From', 'From date', filters.dateFrom);
  const to = dayField('To', 'To date', filters.dateTo);
  return el('div', { class: 'txn-date-range' }, from, to, button('Apply', { onClick: apply }));
}

function datePill(change: Change): HTMLElement {
  // Made once for each paint and shared by the ticks and the pill's words. A second call would
  // give other objects, and the identity check below would tick nothing.
  const presets = ledgerPresets(now());
  const active = Boolean(filters.dateFrom || filters.dateTo);
  const clear = () => change({ dateFrom: null, dateTo: null });
  const entries: MenuEntry[] = [
    { label: 'Any date', checked: !active, onSelect: clear },
    ...presets.map((preset) => ({
      label: preset.label,
      hint: preset.hint,
      checked: preset === matchingPreset(filters, presets),
      onSelect: () => change({ dateFrom: preset.from, dateTo: preset.to }),
    })),
  ];
  const onOpen = (anchor: HTMLElement) => {
    // Pressing the pill while its popover is open closes it instead of opening it again.
    if (isPopoverOpen(anchor)) return closePopover();
    // Only the periods are wrapped in the menu role. The date fields follow outside it, as a menu
    // is meant to hold menu items and not inputs.
    const content = [
      menuEntry({ heading: 'Date' }),
      el('div', { role: 'menu', 'aria-label': 'Periods' }, entries.map(menuEntry)),
      menuEntry('separator'),
      menuEntry({ heading: 'Custom range' }),
      customRange(change),
    ];
    openPopover(anchor, content, { label: 'Date', attributes: MENU_ATTRIBUTES });
  };
  return filterPill({
    name: 'Date',
    icon: Calendar,
    value: dateWords(filters, presets),
    active,
    onOpen,
    onClear: clear,
  });
}

/**
 * Builds the whole row anew from `filters` at every paint, so no control holds state of its own.
 * What differs between the controls is the effect of a change: type and state only repaint, the
 * flow repaints and then reloads, and the rest reload.
 */
export function paintFilters({ rows, statusOf, repaint, reload, end }: FilterRowOptions): HTMLElement {
  const changeThen =
    (...effects: (() => void)[]): Change =>
    (patch) => {
      // Merged before the effects run, because both the repaint and the reload read `filters`. It
      // must stay the same object, as other modules import it.
      Object.assign(filters, patch);
      for (const effect of effects) effect();
    };
  const inStore = changeThen(reload);
  const onScreen = changeThen(repaint);
  // Goes through the reload although type and state are not the store's, since a finished reload
  // paints the list as well.
  const clearAll = { kind: 'quiet', title: 'Clear every filter', onClick: () => inStore(NO_FILTERS) } as const;
  return el(
    'div',
    { class: 'txn-filters' },
    searchField(reload),
    // Later pages are read with the flow, so the first has to be too, or rows would be skipped.
    flowGroup(rows, changeThen(repaint, reload)),
    facetsOf(rows, filters, statusOf).map((facet) =>
      facetPill(facet, facet.field === 'type' || facet.field === 'state' ? onScreen : inStore),
    ),
    datePill(inStore),
    isFiltering() && button('× Clear all', clearAll),
    row({ gap: 1 }, end),
  );
}
