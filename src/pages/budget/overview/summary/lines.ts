/** The lines that differ most from their budget, every line against the market, and the money on no line. */

import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { plainDot } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { muted, strong, truncated } from '#pages/kit/text';
import type { MarketReference } from '#shared/budget/plan/records';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { pctOf } from '#shared/budget/words/formats';
import { unique } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { trimmedNumber } from '#shared/written-money';
import type { YearContext } from '../../frame/context';
import { stateChip } from '../../parts/figures';
import { lineBar, openLine, viewOfBucket } from '../../parts/line-row';
import { note } from '../../parts/text';
import { BUCKET_WORDS, lineStateWord, linesInUse } from '../../words/lines';
import { screenMoney0, screenMoney2, screenSigned0 } from '../../words/money';

/**
 * These two limits cut only the rows that are shown; the counts and totals in the card texts still
 * cover everything.
 */
const MOST_WATCHED = 5;
const MOST_UNBUDGETED = 6;
/**
 * Heads the market block when there is no line to compare, or when the first compared line names
 * no set.
 */
const USUAL_MARKET_SET = 'bm-2026.10';

/**
 * Ranks the lines in use by the size of their projected difference, whichever way it points: a
 * line projected 900 under comes before one projected 500 over. Equal differences are settled by
 * the larger budget. The button counts all lines in use, not the five shown, and the market block,
 * drawn only while comparing is on, takes all of them too.
 */
export function watchCard(ctx: YearContext): HTMLElement {
  const { plan } = ctx.report;
  const lines = linesInUse(ctx.report.lines);
  const distance = (line: ReportLine) => Math.abs(line.delta_minor);
  // toSorted returns a new array, so the lines keep their own order for the market block below.
  const rows = lines
    .toSorted((first, second) => distance(second) - distance(first) || second.budget_minor - first.budget_minor)
    .slice(0, MOST_WATCHED)
    .map((line) => watchRow(ctx, line));
  // A line without a head adds nothing here, since an empty array flattens away. Heads are counted
  // over all lines in use, each once, not over the rows shown.
  const heads = unique(lines.flatMap((line) => line.head ?? []));
  return card(
    {
      title: 'Lines to watch · by projected difference',
      actions: linkButton(`All ${lines.length} lines`, () => ctx.go(viewOfBucket(ctx, 'operational'))),
    },
    rows.length > 0 ? el('div', { class: 'b2-watched' }, rows) : note('No line has money on it yet.'),
    note(
      `Bar: grey is the budget, rose is ${plan.basis === 'paid' ? 'paid' : 'spent'}, hatched is committed, the tick is the plan to date. The right-hand figure is the projected difference at year end.`,
      plan.kind === 'vessel' && ` Line codes come from the 24 standard heads; this plan uses ${heads.length} of them.`,
    ),
    ctx.compare && marketCompare(lines, plan.currency),
  );
}

/**
 * The whole row is one button, so its spoken label has to carry the amounts and the state that the
 * bar and the chip show to the eye. Both the text and the label use the same formatted amounts and
 * cannot drift apart.
 */
function watchRow(ctx: YearContext, line: ReportLine): HTMLElement {
  const ccy = ctx.ccy();
  const [spent, budget] = [screenMoney0(line.spent_minor, ccy), screenMoney0(line.budget_minor, ccy)];
  const delta = screenSigned0(line.delta_minor, ccy);
  const spoken = `${line.name}: ${spent} of ${budget}, ${delta} projected, ${lineStateWord(line)}. Open the line.`;
  const row = el(
    'button',
    { type: 'button', class: 'b2-watch', 'aria-label': spoken, 'data-key': line.qzid },
    el('span', {}, truncated(line.name), muted(truncated(joinPresent([line.head, watchReason(line, ccy)])))),
    lineBar(line),
    muted(strong(spent), ` of ${budget} · ${pctOf(line.spent_minor, line.budget_minor)}`),
    muted(strong(delta), ' projected'),
    stateChip(line),
  );
  row.addEventListener('click', () => openLine(ctx, line));
  return row;
}

/**
 * Gives null when there is nothing to add, so that the caller can drop it. A line that will be
 * over needs a budget above zero, because the percentage divides by it: a delta of 12,500 on a
 * budget of 100,000 is 12.5% over. A line already over is not worded here but in plainReason.
 */
function overWords({ state, budget_minor, committed_minor, delta_minor }: ReportLine, ccy: string): string | null {
  if (state === 'over_once_paid') return `over once its open bills (${screenMoney0(committed_minor, ccy)}) are paid`;
  if (state !== 'will_be_over' || budget_minor <= 0) return null;
  return `projected ${trimmedNumber((delta_minor * 100) / budget_minor, 1)}% over`;
}

/**
 * The order decides: being over comes before how the line is planned, and the bucket's own words
 * are the last resort, so there is some reason for each line.
 */
function plainReason({ state, method, bucket, spent_minor, budget_minor }: ReportLine, ccy: string): string {
  if (state === 'over') return `${screenMoney0(spent_minor - budget_minor, ccy)} over its budget`;
  if (method === 'driver') return 'follows use';
  return method === 'pct_of_lines' ? 'a share of maintenance' : BUCKET_WORDS[bucket];
}

export function watchReason(line: ReportLine, ccy: string): string {
  // Only the first component measured in "L" is read. Without one, the latest rate stays undefined
  // and no bunker words appear; a component with no planned rate is compared against 0.
  const { rate_minor: planned = 0, latest_rate_minor: latest } =
    line.components?.find(({ unit }) => unit === 'L') ?? {};
  const bunker =
    isPresent(latest) &&
    latest !== planned &&
    `latest bunker ${screenMoney2(latest, ccy)}/L against ${screenMoney2(planned, ccy)}`;
  // The plain reason stands in only when there is neither a bunker difference nor an overrun to
  // tell, so a changed bunker rate hides it. A note already written wins over the flag that one is
  // needed.
  return joinPresent([
    joinPresent([bunker, overWords(line, ccy)]) || plainReason(line, ccy),
    line.variance_note ? 'noted' : line.needs_note && 'needs a note',
  ]);
}

function marketCompare(lines: readonly ReportLine[], ccy: string): HTMLElement {
  // Lines with no market reference, or with a typical figure of zero or less, are left out.
  // Pairing each line with its market here also proves to the type checker that the reference is
  // present.
  const compared = lines.flatMap((line) =>
    line.market && line.market.typ_minor > 0 ? { line, market: line.market } : [],
  );
  const rows = compared.map(({ line, market }) => marketRow(line, market, ccy));
  return el(
    'div',
    {},
    el('h4', { class: 'b2-subhead' }, `The market · ${compared[0]?.market.set || USUAL_MARKET_SET}`),
    rows.length > 0 ? el('div', { class: 'b2-market' }, rows) : note('No line carries a market figure.'),
  );
}

function marketRow({ name, budget_minor }: ReportLine, market: MarketReference, ccy: string): HTMLElement {
  const { min_minor, typ_minor, max_minor } = market;
  const money = (minor: number) => screenMoney0(minor, ccy);
  // Places an amount on a bar whose full width is the larger of the market's maximum and this
  // budget, so a plan above the market still fits; the 1 guards against dividing by zero. With a
  // market of 80,000 to 200,000 and a budget of 250,000, the band starts at 32.00%, is 48.00%
  // wide, and the plan's mark stands at 100.00%.
  const at = (minor: number) => `${((minor * 100) / Math.max(max_minor, budget_minor, 1)).toFixed(2)}%`;
  return el(
    'div',
    { class: 'b2-progress' },
    el(
      'div',
      { class: 'b2-split' },
      truncated(name),
      muted(`${money(budget_minor)} · market ${money(min_minor)}–${money(max_minor)}`),
    ),
    el(
      'span',
      { class: 'b2-bar' },
      el('i', { class: 'b2-market-band', style: `margin-left: ${at(min_minor)}; width: ${at(max_minor - min_minor)}` }),
      el('i', { class: 'b2-bar-tick', style: `left: ${at(typ_minor)}` }),
      el('i', { class: 'b2-market-plan', style: `left: ${at(budget_minor)}`, title: 'This plan' }),
    ),
    note(joinPresent([`typical ${money(typ_minor)}`, market.share_based && 'share-based', `tag ${market.tag || 'E'}`])),
  );
}

/**
 * Draws nothing when all the money has a line. The title takes its sum from the report's totals,
 * not from the rows, so it also covers the items cut from the list.
 */
export function unbudgetedCard({ plan, totals, unbudgeted }: BudgetReport): HTMLElement | null {
  if (unbudgeted.length === 0) return null;
  // Can be zero or negative when the list is short, and the note then leaves out its count. Nine
  // items show six rows and "3 more."
  const more = unbudgeted.length - MOST_UNBUDGETED;
  const rows = unbudgeted
    .slice(0, MOST_UNBUDGETED)
    .map(({ what, on, minor }) =>
      el(
        'div',
        { class: 'b2-unplaced' },
        plainDot('warn'),
        truncated(what),
        muted(shortDayText(on)),
        el('span', { class: 'k-amount' }, screenMoney2(minor, plan.currency)),
      ),
    );
  return card(
    { title: `Unbudgeted · ${screenMoney0(totals.unbudgeted_minor, plan.currency)} landed on no line` },
    el('div', {}, rows),
    note(
      more > 0 && `${more} more. `,
      'Give a line a match rule (open the line) or place the money on a line from To Pay or Banking; until then it counts in no line.',
    ),
  );
}
