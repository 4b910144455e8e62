/** "Cash by company": the companies' balances as lines, and a tile for each. */
import type { OwnerCompanyFacts } from '#core/homes/records';
import { type ChartCard, chartCard, empty } from '#pages/charts/card';
import { dayTicks } from '#pages/charts/geometry/scales';
import { line as drawLine, type LineSeries } from '#pages/charts/kinds/line';
import { spark } from '#pages/charts/kinds/spark';
import { table } from '#pages/charts/kinds/table';
import { lineSummary } from '#pages/charts/series/summaries';
import { cashTableRows } from '#pages/charts/series/table-rows';
import { slotColor } from '#pages/charts/slots';
import { segSwitch } from '#pages/charts/switches';
import { wholeMoney } from '#pages/charts/words';
import { tile } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { truncated } from '#pages/kit/text';
import { navigate } from '#pages/navigation/routes';
import type { Values } from '#shared/chart-series/cash';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { longDayText } from '#shared/written-days';
import { kindWords } from '../kind-words';
import { type ComparedCompany, type Comparison, fleetCompare } from './comparison';

const HEIGHT = 200;
/**
 * Share of the width for which day labels are chosen: a plot 500 wide gets the labels of one 400
 * wide.
 */
const FIRST_LABEL = 0.8;

/**
 * A company whose values are known. The filter in drawLines narrows to this type, so the drawing
 * code needs no null checks.
 */
interface Line extends ComparedCompany {
  values: Values;
}

/** The currency last shown, while the page lives. */
let compareCcy: string | null = null;

/** `staleOf` tells of a company whose bank was not read today. Null without a balance to draw. */
export function compareSection(
  companies: readonly OwnerCompanyFacts[],
  staleOf: (mcId: number) => string | null,
): HTMLElement | null {
  // The remembered currency is only a wish: the comparison that comes back says which one is
  // really shown, and draw stores that one.
  const first = fleetCompare(companies, compareCcy);
  if (!first) return null;
  const { currencies, ccy } = first;
  const choices = currencies.map((currency) => [currency, currency] as const);
  // Choosing a currency computes the whole comparison again from the same companies. If none comes
  // back, the page stays as it was. The callback may name draw, frame and tiles before they exist,
  // since it runs only on a later choice.
  const currencySwitch = segSwitch('Currency', choices, ccy ?? '', (chosen) => {
    const next = fleetCompare(companies, chosen);
    if (next) draw(next);
  });
  const frame = chartCard({
    key: 'owner:compare',
    title: titleOf(first),
    tools: [choices.length > 1 ? currencySwitch : null],
    tableButton: ccy !== null,
  });
  const tiles = el('div', { class: 'oh-tiles' });

  // Refills the existing frame and tiles instead of building new ones, so the section on the page
  // and the switch inside it stay in place when the currency changes.
  function draw(comparison: Comparison): void {
    compareCcy = comparison.ccy;
    frame.setTitle(titleOf(comparison));
    drawLines(frame, comparison);
    fill(
      tiles,
      comparison.rows.map((row) => compareTile(row, comparison, staleOf(row.mcId))),
    );
  }
  // Has to come after frame and tiles are declared, as draw reads both and would throw any
  // earlier.
  draw(first);
  return el('section', { class: 'oh-compare', 'aria-label': 'Cash by company' }, frame.card, tiles);
}

function titleOf({ ccy, days }: Comparison): string {
  return joinPresent(['Cash by company', ccy, `last ${days.length} days`]);
}

function drawLines(frame: ChartCard, { ccy, days, rows }: Comparison): void {
  // Companies without values get no line and no legend entry, but draw still gives them a tile.
  const lines = rows.filter((row): row is Line => row.values !== null);
  if (ccy === null || lines.length === 0) {
    const why =
      'Each company’s line draws itself once its bank has been read — one line per company, in its own colour.';
    empty(frame.body, 'No balance to compare yet', why);
    return;
  }
  // The days run from oldest to newest, so the last one is today.
  const today = days.at(-1) ?? '';
  const dayAt = (index: number) => days[index] ?? '';
  // The key is the id, since two companies may bear the same name. The slot is the company's own,
  // which gives its line, legend entry and tile the same colour.
  const series = lines.map(({ mcId, label, slot, values }): LineSeries => {
    return { key: String(mcId), name: label, slot, values, quietUnknown: true };
  });
  frame.setLegend(lines.map(({ label, slot }) => ({ label, color: slotColor(slot) })));
  frame.setSummary(lines.map(({ label, values }) => lineSummary({ what: label, ccy, days, values, today })).join(' '));
  // Two views of the same series, a chart and a table, so the figures of one can be checked
  // against the other.
  frame.twin(
    (host) =>
      drawLine(host, {
        series,
        ccy,
        n: days.length,
        height: HEIGHT,
        label: `Cash by company in ${ccy}, the last ${days.length} days`,
        // For any day but the last the second part is false, and joinPresent leaves it out.
        head: (index) => joinPresent([longDayText(dayAt(index)), index === days.length - 1 && 'today']),
        // The first label stands inside the plot, and needs room beside it.
        ticks: (width) => dayTicks(days, width * FIRST_LABEL),
        unknownWords: 'Not known yet',
      }),
    (host) =>
      table(
        host,
        [{ label: 'Day' }, ...lines.map(({ label }) => ({ label: `${label} (${ccy})`, num: true }))],
        cashTableRows(days, series, ccy),
        'Closing balance each day, newest first',
      ),
  );
}

/**
 * Only a null balance becomes a dash: a balance of exactly 0 is a known figure and is written as
 * money.
 */
function compareTile(row: ComparedCompany, { ccy, days }: Comparison, stale: string | null): HTMLElement {
  const { mcId, label, slot, entityType, values, today } = row;
  const balance = today === null || ccy === null ? null : wholeMoney(today, ccy);
  const element = tile(
    { onClick: () => navigate({ mcId, module: 'dashboard' }) },
    // An empty line keeps the figures of all tiles on one level.
    el('div', { class: 'hb-caption' }, kindWords(entityType) ?? '\u00a0'),
    el(
      'div',
      { class: 'oh-tile-name' },
      el('i', { style: `--slot: ${slotColor(slot)}`, 'aria-hidden': 'true' }),
      truncated(label),
    ),
    el('div', { class: 'k-figure-value' }, balance ?? '—'),
    el('div', { class: 'k-muted', 'data-stale': stale ? '' : undefined }, tileWords(row, ccy, stale)),
    values &&
      ccy !== null &&
      spark(values, {
        width: 200,
        height: 40,
        area: true,
        slot,
        days,
        ccy,
        label: `${label}, ${ccy} over the last ${days.length} days`,
      }),
  );
  // Takes the place of the tile's content for a screen reader, which hears 'no balance' instead of
  // a dash, and learns what a click does.
  element.setAttribute('aria-label', `${label}: ${balance ?? 'no balance'} — open the company`);
  element.toggleAttribute('data-ghost', values === null);
  return element;
}

/**
 * Without values the words say whether the company has money in another currency or none at all.
 * With values, the change comes first and the note on a stale bank is added after it.
 */
function tileWords(row: ComparedCompany, ccy: string | null, stale: string | null): string {
  const { values, hasBalance, change } = row;
  if (!values) return hasBalance ? `No ${ccy} here — its other currencies are in the switch above` : 'No balance here';
  // Counts the known days only, since unknown ones hold no value. A single one makes neither a
  // line nor a change to report, so a sentence explains the bare tile.
  const isOneDay = values.filter(isPresent).length === 1;
  return joinPresent([
    change?.text ?? (isOneDay && 'One day read so far — the line draws itself from the next'),
    stale,
  ]);
}
