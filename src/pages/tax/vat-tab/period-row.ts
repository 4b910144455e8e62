import { button } from '#pages/kit/button';
import { textInput } from '#pages/kit/field';
import { row, spacer } from '#pages/kit/layout';
import { repaint } from '#pages/kit/repaint';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { pill } from '../parts';
import { customPeriod, type TabPeriod } from './model';

export function periodRow(
  offered: readonly TabPeriod[],
  current: () => TabPeriod,
  choose: (period: TabPeriod) => void,
) {
  const pills = row({ wrap: true, gap: 1 });
  const note = muted();

  function askForDates(): void {
    const from = textInput({ type: 'date', label: 'From', value: current().from });
    const to = textInput({ type: 'date', label: 'To', value: current().to });
    const prepare = () => {
      const period = customPeriod(from.value, to.value);
      if (period) choose(period);
      else toastError('Choose a start and an end date');
    };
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
    const chosen = current();
    const isCustom = chosen.kind === 'custom';
    repaint(
      pills,
      offered.map((period) =>
        pill(period.label, {
          key: period.label,
          pressed: period === chosen,
          onClick: () => period !== current() && choose(period),
        }),
      ),
      pill(isCustom ? chosen.label : 'Choose dates', { key: 'custom', pressed: isCustom, onClick: askForDates }),
    );
  }

  paintPills();
  return { element: row({ wrap: true }, pills, spacer(), note), note, paintPills };
}
