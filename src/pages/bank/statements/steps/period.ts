/*
 * Builds the period question: suggested periods, a grid of months for one year, and two date
 * fields on request. Suggestions and months go through `flow.change`, which draws the whole flow
 * again. The date fields write to the draft themselves and repaint only what is around them. All
 * counts come from the stored days of the banks the draft covers, so they follow the chosen scope
 * and bank.
 */
import { linkButton } from '#pages/kit/button';
import { type Content, el, fill, flag } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { segmented } from '#pages/kit/tabs';
import { eyebrow, muted } from '#pages/kit/text';
import { range, unique } from '#shared/collections';
import { dayParts, isDay, localDay, makeDay, monthOf } from '#shared/days';
import { monthName, shortMonthName } from '#shared/written-days';
import { counted, formatCount } from '#shared/written-money';
import type { DocumentKind } from '../documents';
import { checkRow, option, optionGroup } from '../parts';
import { hasSameDays, monthPeriod, movementsOn, rowsIn, suggestions } from '../periods';
import { bothDaysWords, rangeWords } from '../words';
import { coveredDays, type Draft, type Flow, pickMonth } from './draft';
import { emptyFinding } from './findings';
import type { Question } from './questions';

const YEARS_SHOWN = 4;
/** For so long a month has just begun. */
const FIRST_DAYS = 7;

const QUESTIONS: Partial<Record<DocumentKind, string>> = {
  vat: 'Which VAT period?',
  pack: 'Which period does the pack close?',
};

export function periodStep(flow: Flow): Question {
  const { draft } = flow;
  const choices = stack({});
  const warning = el('div', { class: 'st-period-warning' });
  // Kept as a function so the date fields can refresh the choices and the warning while they stay
  // in place themselves.
  const paint = () => {
    fill(choices, suggested(flow), monthPicker(flow));
    fill(warning, emptyWarning(draft));
  };
  paint();
  const note = muted(
    'Click a month, then a later one for a range. The figure under each month is how many movements Tolvik holds for it. ',
    linkButton(draft.exactDays ? 'Months' : 'Exact days…', () => flow.change({ exactDays: !draft.exactDays }), {
      attributes: { 'data-key': 'exact-days' },
    }),
  );
  return {
    question: QUESTIONS[draft.kind] ?? 'Which period?',
    body: [choices, note, draft.exactDays && exactDays(flow, paint), warning],
  };
}

function suggested(flow: Flow): HTMLElement {
  const { draft } = flow;
  const today = localDay();
  const { lastQuarter, lastMonth, yearSoFar, monthSoFar } = suggestions(coveredDays(draft), today);
  // True from the 1st to the 7th of the month.
  const hasJustBegun = dayParts(today).date <= FIRST_DAYS;
  const offers = [
    { period: lastQuarter, sub: rangeWords(lastQuarter), badge: lastQuarter.count > 0 && 'Last full quarter' },
    { period: lastMonth, sub: rangeWords(lastMonth) },
    { period: yearSoFar, sub: '1 January – today' },
    { period: monthSoFar, sub: hasJustBegun ? 'A month that has just begun' : `1 ${monthName(today)} – today` },
  ];
  const options = offers.map(({ period, sub, badge }) =>
    option({
      title: period.label,
      sub,
      badge,
      meta: draft.kind !== 'vat' && counted(period.count, 'movement'),
      on: hasSameDays(period, draft.period),
      // A suggestion also lets go of a held month, so the next month pressed starts a new range
      // instead of ending an old one.
      onClick: () => flow.change({ period, pickFrom: null }),
    }),
  );
  return optionGroup('Suggested periods', options, { columns: 2 });
}

function monthPicker(flow: Flow): Content {
  const { pickYear } = flow.draft;
  const days = coveredDays(flow.draft);
  // Days without a date are skipped, and today is added so that the current year is offered even
  // when nothing is stored. Years of four digits sort correctly as text; with 2021 to 2026
  // present, the last four, 2023 to 2026, remain.
  const years = unique([...days.flatMap(({ date }) => date || []), localDay()].map((day) => String(dayParts(day).year)))
    .sort()
    .slice(-YEARS_SHOWN);
  const yearSwitch = segmented(
    years.map((year) => ({ value: year, label: year })),
    { label: 'Year', value: String(pickYear), onChange: (year) => flow.change({ pickYear: Number(year) }) },
  );
  // Months are numbered from 1 here, hence `index + 1`. Each count is for the full month, whatever
  // part of it the period covers.
  const months = range(12)
    .map((index) => makeDay(pickYear, index + 1, 1))
    .map((first) => monthButton(flow, first, movementsOn(rowsIn(days, monthPeriod(first)))));
  return [
    row({ justify: 'space-between' }, eyebrow('Or pick months'), yearSwitch),
    el('div', { class: 'st-months' }, months),
  ];
}

function monthButton(flow: Flow, first: string, count: number): HTMLElement {
  const { period } = flow.draft;
  const month = monthPeriod(first);
  // A month is pressed when it shares at least one day with the period: 15 January to 20 February
  // presses both months. The edge mark goes to the months of the first and last day. Only months
  // that start after today are disabled, so the running month can be picked.
  const element = el(
    'button',
    {
      type: 'button',
      'aria-label': `${month.label}: ${counted(count, 'movement')}`,
      'aria-pressed': String(month.from <= period.to && period.from <= month.to),
      'data-edge': flag([period.from, period.to].map(monthOf).includes(monthOf(first))),
      'data-empty': flag(count === 0),
      'data-key': first,
      disabled: flag(first > localDay()),
    },
    shortMonthName(first),
    el('small', {}, count > 0 ? formatCount(count) : '—'),
  );
  // The held month is read at the click. Pressing January gives January and holds it; pressing
  // March next gives January to March and holds nothing.
  element.addEventListener('click', () => flow.change(pickMonth(flow.draft.pickFrom, first, localDay())));
  return element;
}

/** A date field changes with every key, so all but the fields is drawn again: a new field would lose the caret. */
function exactDays(flow: Flow, paintChoices: () => void): HTMLElement {
  const { draft } = flow;
  const fromField = textInput({ type: 'date', label: 'From', value: draft.period.from });
  const toField = textInput({ type: 'date', label: 'To', value: draft.period.to });
  const fields = row({ class: 'st-days' }, muted('From'), fromField, muted('to'), toField);
  // The event bubbles, so one listener on the row serves both fields.
  fields.addEventListener('change', () => {
    const [from, to] = [fromField.value, toField.value];
    // A half-typed or reversed range is ignored, and the draft keeps its last valid period.
    if (!isDay(from) || !isDay(to) || from > to) return;
    // Set directly, not through `flow.change`, which would build new fields. That is why the
    // choices and the summary must be repainted by hand below.
    draft.period = { from, to, label: bothDaysWords(from, to) };
    paintChoices();
    flow.paintSummary();
  });
  return fields;
}

/**
 * Only the bank statement warns here. For other kinds the value is false, and with movements it is
 * null; neither shows a row.
 */
function emptyWarning(draft: Draft): Content {
  const finding = draft.kind === 'bank' && emptyFinding(draft, localDay());
  return finding && checkRow(finding.state, finding.title, finding.sub);
}
