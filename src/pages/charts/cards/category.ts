/*
 * Ranks a period's spending by category as bars beside the period before, with a table of the same
 * rows. Currency and period come from the state shared by the card's key and are read again at
 * each repaint. The compact form shows the same figures with fewer parts and folds the smaller
 * rows just before drawing, so the summary still covers all of them.
 */
import { empty } from '#pages/charts/card';
import { bars } from '#pages/charts/kinds/bars';
import { table } from '#pages/charts/kinds/table';
import { categorySeries } from '#pages/charts/series/categories';
import { type Period, periodOf } from '#pages/charts/series/periods';
import { categorySummary } from '#pages/charts/series/summaries';
import { categoryTableRows } from '#pages/charts/series/table-rows';
import { COLORS } from '#pages/charts/slots';
import type { ChartFacts } from '#shared/chart-facts';
import { type CategoryRow, foldAfter } from '#shared/chart-series/categories';
import { historyStart } from '#shared/chart-series/facts';
import { joinPresent } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import {
  currencySwitch,
  follow,
  type MoneyCardOptions,
  moneyCardFrame,
  periodSwitch,
  settleCurrency,
  stateOf,
} from './state';

/** The compact card has no tools, legend, note or table, and at most four rows. */
type CategoryCardOptions = MoneyCardOptions & { compact?: boolean };

const BEFORE = 'The same length of time before';

const COLUMNS = [
  { label: 'Category' },
  { label: 'This period', num: true },
  { label: 'Before', num: true },
  { label: 'Payments', num: true },
];

/** What the company spent per category, beside the same length of time before. */
export function categoryChartCard(options: CategoryCardOptions): HTMLElement {
  const { facts, compact, openLedger } = options;
  const state = stateOf(options.key);
  const frame = moneyCardFrame(options, 'cat', {
    title: 'Spending by category',
    tools: compact ? [] : [currencySwitch(facts, options.key), periodSwitch(options.key)],
    tableButton: !compact,
  });

  // `before` and `prevKnown` come from the same call as the rows, so the bars, summary and legend
  // speak of one pair of periods.
  function repaint(): void {
    const ccy = settleCurrency(facts, state);
    const period = periodOf(state.period, facts.today);
    const { rows, prevKnown, before } = categorySeries(facts, ccy, period.from, period.to);
    frame.setSub(joinPresent([ccy, period.words, openLedger && 'click a row for its payments']));
    frame.setSummary(categorySummary({ ccy, rows, periodWords: period.words, before }));
    if (!compact) {
      // When the earlier period is not known, the legend says so, so that a missing mark is not
      // read as nothing spent.
      frame.setLegend([{ label: prevKnown ? BEFORE : beforeNotKnown(facts), color: COLORS.label, kind: 'tick' }]);
      frame.setNote('Own transfers, exchanges, owner funding, income and refunds are not spending — left out.');
    }
    frame.twin(
      (host) => drawBars(host, rows, ccy, period, options),
      (host) => table(host, COLUMNS, categoryTableRows(rows, ccy)),
    );
  }
  follow(options.key, frame.card, repaint);
  repaint();
  return frame.card;
}

/**
 * The ledger's start is added only when there is one; otherwise the first part stands alone,
 * without the dash.
 */
function beforeNotKnown(facts: ChartFacts): string {
  const start = historyStart(facts);
  return joinPresent(
    ['The period before is not known yet', start && `the ledger starts ${shortDayText(start)}`],
    ' — ',
  );
}

function drawBars(
  host: HTMLElement,
  rows: CategoryRow[],
  ccy: string,
  period: Period,
  options: CategoryCardOptions,
): void {
  // Without rows a message replaces the bars, naming the currency and period because either choice
  // may be the cause.
  if (rows.length === 0) {
    empty(host, `No spending in ${ccy} in ${period.words}`, `Categories show here once a payment is made in ${ccy}.`);
    return;
  }
  const { compact, openLedger } = options;
  // A pick opens the same dates as the bars cover, and outgoing payments only, so that income is
  // not listed with the spending.
  const spending = { dateFrom: period.from, dateTo: period.to, direction: 'out' } as const;
  bars(host, {
    rows: compact ? compactRows(rows) : rows,
    ccy,
    prevLabel: BEFORE,
    onPick: openLedger && ((category) => openLedger({ ...spending, category })),
  });
}

/** Of more than four rows, the three largest stay and the others are folded, so that nothing spent is left out. */
export function compactRows(rows: CategoryRow[]): CategoryRow[] {
  // Three are kept, not four, because the folded row takes the fourth place: seven categories
  // become three rows and one "Other" of four. Exactly four rows stay as they are. `foldAfter`
  // keeps the leading rows, so the largest must come first.
  return rows.length > 4 ? foldAfter(rows, 3) : rows;
}
