/*
 * Builds the row of pills from which a VAT period is chosen, with date fields that take the place
 * of the last pill on request. A choice is only reported through `choose`; the caller holds the
 * current period and calls `paintPills` to show a change.
 */
import { button } from '#pages/kit/button';
import { choicePill } from '#pages/kit/chip';
import { textInput } from '#pages/kit/field';
import { row, spacer } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { customPeriod, type TabPeriod } from './model';

export function periodRow(
  offered: readonly TabPeriod[],
  current: () => TabPeriod,
  choose: (period: TabPeriod) => void,
) {
  const pills = row({ wrap: true });
  const note = muted();

  function askForDates(): void {
    const from = textInput({ type: 'date', label: 'From', value: current().from });
    const to = textInput({ type: 'date', label: 'To', value: current().to });
    const prepare = () => {
      // Null for a missing day or a reversed range; the fields then stay open for correction.
      const period = customPeriod(from.value, to.value);
      if (period) choose(period);
      else toastError('Choose a start and an end date');
    };
    // Relies on `paintPills` putting the custom pill last.
    pills.lastElementChild?.replaceWith(
      row(
        { class: 'tax-inline' },
        from,
        to,
        button('Prepare', { onClick: prepare, attributes: { 'data-key': 'custom' } }),
      ),
    );
    from.focus();
  }

  function paintPills(): void {
    // Offered periods are compared by identity, so `current` must return the very object from
    // `offered` for its pill to look pressed.
    const chosen = current();
    const isCustom = chosen.kind === 'custom';
    repaint(
      pills,
      offered.map((period) =>
        choicePill(period.label, {
          key: period.label,
          pressed: period === chosen,
          // The chosen one too: it is how a run is prepared again.
          onClick: () => choose(period),
        }),
      ),
      choicePill(isCustom ? chosen.label : 'Choose dates', { key: 'custom', pressed: isCustom, onClick: askForDates }),
    );
  }

  paintPills();
  return { element: row({ wrap: true }, pills, spacer(), note), note, paintPills };
}
