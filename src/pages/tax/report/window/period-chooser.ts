/*
 * Keeps the chosen period and draws the pills and date fields for it. A pill and a changed date
 * both end in `choose`, which stores the period, repaints the pills and then calls `onChange`. The
 * owner reads the value back through `period()`.
 */
import { choicePill } from '#pages/kit/chip';
import { field, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { type DatePreset, quarterOf } from '#pages/kit/periods';
import { repaint } from '#pages/kit/redraw/repaint';
import { localDay } from '#shared/days';
import { subhead } from '../../parts';
import { buildPresets } from './presets';

/**
 * Both a label and a mark: a period that carries it shows the date fields and presses the last
 * pill, so no preset may be called this.
 */
const CUSTOM = 'Custom range';

function presetOf({ from, to }: Pick<DatePreset, 'from' | 'to'>, today: string): DatePreset {
  // Where two presets cover the same days, the earlier one gives the label: on 2025-03-31 the
  // first quarter of 2025 wins over the year to date.
  const preset = buildPresets(today).find((offered) => offered.from === from && offered.to === to);
  return preset ?? { label: CUSTOM, from, to };
}

/** It starts with the period that the screen below shows, or else with the last whole quarter. */
export function periodChooser(
  onChange: () => unknown,
  shown: Pick<DatePreset, 'from' | 'to'> | undefined,
): { element: HTMLElement; period(): DatePreset } {
  const today = localDay();
  let period = shown ? presetOf(shown, today) : quarterOf(today, 1);
  const pills = row({ wrap: true });
  const from = textInput({ type: 'date', value: period.from });
  const to = textInput({ type: 'date', value: period.to });
  const customRow = row({ class: 'tax-inline' }, field('From', from), field('To', to));

  function paintPresets(): void {
    customRow.hidden = period.label !== CUSTOM;
    const choice = (label: string, pressed: boolean, onClick: () => void) =>
      choicePill(label, { key: label, pressed, onClick });
    repaint(
      pills,
      buildPresets(today).map((preset) => choice(preset.label, preset.label === period.label, () => choose(preset))),
      choice('Custom…', period.label === CUSTOM, chooseCustom),
    );
  }

  function choose(chosen: DatePreset): void {
    // Stored first, because the repainting and the listener both read it.
    period = chosen;
    paintPresets();
    onChange();
  }

  /** A date that is half typed leaves its end of the period where it was. Typed the wrong way round, both still count. */
  function chooseCustom(): void {
    const days: [string, string] = [from.value || period.from, to.value || period.to];
    // Days written as year, month, day sort correctly as text: 2025-03-01 to 2025-01-15 becomes
    // 2025-01-15 to 2025-03-01.
    const [first, last] = days[0] <= days[1] ? days : [days[1], days[0]];
    choose({ label: CUSTOM, from: first, to: last });
  }

  // A `change` event bubbles, so one listener on the row serves both fields.
  customRow.addEventListener('change', chooseCustom);
  paintPresets();
  return { element: stack({ gap: 2 }, subhead('Period'), pills, customRow), period: () => period };
}
