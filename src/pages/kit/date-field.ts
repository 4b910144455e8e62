/** What people type in a date field, and what the browser makes of it. */
import { fullYear } from '#shared/days';
import { parseDay } from '#shared/typed-day';
import { el, isShown } from './el';
import { committing } from './redraw/timing';

/**
 * A date field passes over "/" and ".", so that "1/2/2027" would be the 12th of February, and "27" is the year 27 to it. What was
 * typed is read in the field's own order of day and month.
 */
export function takeTypedDay(input: HTMLInputElement): void {
  let typed = '';
  /** "1/2" over another day of 2027 keeps the year. */
  let before = '';
  const typedDay = () => {
    const [, first, mark, second, year] = /^(\d\d?)([/.,-])(\d\d?)(?:\2(\d*))?$/.exec(typed) ?? [];
    if (!mark) return parseDay(typed);
    const days = [
      [first, second],
      [second, first],
    ].map((dayAndMonth) => parseDay([...dayAndMonth, year || before.slice(0, 4)].join('/')));
    const [day, otherwise] = isMonthFirst() ? days.reverse() : days;
    // "4/15/2027" is a day in one order only.
    return day ?? (year ? otherwise : null);
  };
  const take = (day?: string | null) => {
    if (!day || day === input.value) return;
    input.value = day;
    committing(() => {
      for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }));
    });
  };
  const finish = () => {
    const day = input.type === 'date' ? typedDay() : null;
    const [, year, rest] = /^00([1-9]\d)(-.+)$/.exec(input.value) ?? [];
    typed = '';
    take(day ?? (year ? `${fullYear(year)}${rest}` : null));
  };
  input.addEventListener('keydown', ({ key }) => {
    if (input.readOnly || key === 'Shift') return;
    const isOfDay = /^[\d/.,-]$/.test(key);
    // Any other key goes to another part of the date, or changes one.
    if (!isOfDay) finish();
    if (!typed) before = input.value || before;
    if (isOfDay) typed += key;
  });
  input.addEventListener('focus', () => {
    before = '';
  });
  // With two digits the year may go on.
  input.addEventListener('keyup', () => input.type === 'date' && /\d{4}/.test(typed) && take(typedDay()));
  // A press goes to another part of the date, or to the calendar.
  for (const type of ['pointerdown', 'blur']) input.addEventListener(type, finish);
}

/** Whether date fields put the month first. On a Mac they can follow the system's region, whatever the page's language. */
function isMonthFirst(): boolean {
  const { lang } = document.documentElement;
  const probe = el('input', { lang, type: 'date', class: 'k-date-order' });
  document.body.append(probe);
  const height = probe.offsetHeight;
  probe.remove();
  // Only between a day and a month after it do the margins become one.
  return height > 150;
}

export const UNREAD_DAY = 'This date is not complete, or there is no such day.';

/** The date field, if any, that holds a part of a day or the 31st of June. It reads as empty, and would be saved as none. */
export function unreadDay(form: HTMLElement): HTMLInputElement | undefined {
  const days = [...form.querySelectorAll<HTMLInputElement>('input[type="date"]')];
  return days.find((input) => input.validity.badInput && isShown(input));
}
