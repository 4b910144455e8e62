/*
 * Lays out the controls of a time window: a choice of kind, arrows that step, and switches for bar
 * unit and grouping where they apply. No state is kept here. A press works out a new window from
 * the one in the options, or passes on a unit or group, and hands it to a callback; until the row
 * is built anew, its labels and pressed marks show the old choice.
 */
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { h } from './elements';
import { seg } from './switches';
import { GROUP_WORDS, UNIT_WORDS } from './window-words';
import {
  type BarUnit,
  type FiscalPlan,
  type NamedPeriod,
  pickWindow,
  shiftWindow,
  type TimeWindow,
  WINDOW_KINDS,
} from './windows';

export type BarGroup = keyof typeof GROUP_WORDS;

export type WindowControlOptions = {
  window: TimeWindow;
  plan: FiscalPlan;
  today?: string | null;
  /** What the "Period" button opens. */
  period?: NamedPeriod | null;
  /**
   * The kinds are shown unless this is exactly false.
   */
  picker?: boolean;
  onChange(window: TimeWindow): void;
  /**
   * Null or absent selects the window's default unit.
   */
  unit?: BarUnit | null;
  onUnit?(unit: BarUnit): void;
  /**
   * The switch appears only with two or more groups and an `onGroup`.
   */
  groups?: readonly BarGroup[];
  group?: BarGroup | null;
  onGroup?(group: BarGroup): void;
};

/** The row that picks and steps a time window. It only reports a choice: its caller draws it again. */
export function windowControl(options: WindowControlOptions): HTMLElement {
  const switches = [...unitSwitch(options), ...groupSwitch(options)];
  return h(
    'div',
    { class: 'qzc-wc' },
    options.picker !== false && kindPicker(options),
    stepper(options),
    switches.length > 0 && h('div', { class: 'qzc-wc-r' }, ...switches),
  );
}

function kindPicker({ window, plan, today, period, onChange }: WindowControlOptions): HTMLElement {
  // The period button is disabled while there is no period to open. In a window already of that
  // kind it stays enabled, as the pressed choice.
  const noPeriod = !period && window.kind !== 'period';
  const choices = WINDOW_KINDS.map((kind) => [kind, WORDS_0250.window[kind], kind === 'period' && noPeriod] as const);
  return seg(WORDS_0250.window.label, choices, window.kind, (kind) => {
    // Null means that this kind has no window to open, and then the caller hears nothing.
    const picked = pickWindow(kind, window, plan, { today, period });
    if (picked) onChange(picked);
  });
}

function stepper({ window, plan, onChange }: WindowControlOptions): HTMLElement {
  const step = (text: string, label: string, direction: 1 | -1) => {
    const button = h('button', { type: 'button', class: 'qzc-btn', 'aria-label': label, text });
    // Steps from the window this row was built with, so a second press before a redraw reports the
    // same window again.
    button.addEventListener('click', () => onChange(shiftWindow(window, direction, plan)));
    return button;
  };
  return h(
    'div',
    { class: 'qzc-wc-nav' },
    step('‹', window.prevLabel, -1),
    h('span', { class: 'qzc-wc-h', 'aria-live': 'polite', text: window.heading }),
    step('›', window.nextLabel, 1),
  );
}

function unitSwitch({ window, unit, onUnit }: WindowControlOptions): HTMLElement[] {
  // A single unit is no choice: a week or a day offers only day bars.
  if (!onUnit || window.units.length < 2) return [];
  const choices = window.units.map((offered) => [offered, UNIT_WORDS[offered]] as const);
  const { label } = WORDS_0250.bars;
  return [h('span', { class: 'qzc-lbl', text: label }), seg(label, choices, unit ?? window.unit, onUnit)];
}

function groupSwitch({ groups = [], group, onGroup }: WindowControlOptions): HTMLElement[] {
  const [first, second] = groups;
  if (!onGroup || !first || !second) return [];
  const choices = groups.map((offered) => [offered, GROUP_WORDS[offered]] as const);
  return [seg('Group switch', choices, group ?? first, onGroup)];
}
