/*
 * Builds two controls: a chooser of preset or custom periods, and a strip that asks for a
 * company's VAT country. Both report through callbacks. The chooser only passes the period on,
 * while the strip saves the country through the bridge before it tells its caller.
 */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { select, textInput } from '#pages/kit/field';
import { periodWords } from '#pages/kit/format';
import { row, spacer } from '#pages/kit/layout';
import type { DatePreset } from '#pages/kit/periods';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { countryInput, typedCountry } from '../parts';
import { isCountryCode } from './words';

export function periodControls(
  presets: readonly DatePreset[],
  period: DatePreset,
  onChoose: (period: DatePreset) => void,
): HTMLElement {
  // Periods are matched by label alone, so each preset needs its own. A period with another label
  // opens as "Custom…" with its dates shown.
  const isPreset = presets.some(({ label }) => label === period.label);
  const from = textInput({ type: 'date', label: 'From', value: period.from });
  const to = textInput({ type: 'date', label: 'To', value: period.to });
  const dates = row({}, from, to);
  dates.hidden = isPreset;
  dates.addEventListener('change', () => {
    // Date inputs give year-month-day text, which sorts as plain strings. An empty `to` fails too,
    // because no filled `from` is <= ''.
    if (from.value && from.value <= to.value)
      onChoose({ label: `${from.value} → ${to.value}`, from: from.value, to: to.value });
  });
  const choices = presets.map(({ label, from, to }) => ({
    value: label,
    label: `${label} · ${periodWords(from, to)}`,
  }));
  const chooser = select([...choices, { value: 'custom', label: 'Custom…' }], {
    label: 'Period',
    value: isPreset ? period.label : 'custom',
    onChange(value) {
      // "custom" matches no preset: it only opens the dates, and `onChoose` waits for a valid
      // range.
      const preset = presets.find(({ label }) => label === value);
      dates.hidden = preset !== undefined;
      if (preset) onChoose(preset);
      else from.focus();
    },
  });
  return row({ class: 'tax-inline' }, muted('Period'), chooser, dates);
}

export function homeMissingStrip(mcId: number, onSet: () => unknown): HTMLElement {
  const input = countryInput({
    label: 'VAT country (ISO-2)',
    placeholder: 'ISO-2, e.g. MT',
    // `confirm` is declared further down, which works because this runs only on a key press, after
    // the assignment.
    onEnter: () => confirm.click(),
  });
  const confirm = button('Set as home', { onClick: save });

  async function save(): Promise<void> {
    const code = typedCountry(input);
    // A code that doesn't pass sends the person back to the input, and nothing is saved.
    if (!isCountryCode(code)) return input.focus();
    await bridge.taxesSetHomeCountry(mcId, code);
    toast(`Home jurisdiction set to ${code}`);
    onSet();
  }

  const note = muted('Set the company’s VAT country so it leads here and output VAT falls into it.');
  return card(
    {},
    row({ wrap: true, class: 'tax-home' }, chip('No home jurisdiction', 'warn'), note, spacer(), input, confirm),
  );
}
