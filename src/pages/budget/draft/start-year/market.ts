/** The market's figures for a yacht's profile: her running cost, the owner's share of it, and her largest heads. */
import type { bridge } from '#pages/kit/bridge';
import { type Content, el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { muted, truncated } from '#pages/kit/text';
import { bucketOf, headInfo } from '#shared/budget/heads';
import type { Bucket } from '#shared/budget/plan/records';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { MINUS, shortMinor } from '#shared/written-money';
import { note } from '../../parts/text';
import { BUCKET_WORDS } from '../../words/lines';
import { screenMoney0 } from '../../words/money';
import { rangeBar } from '../range-bar';
import type { Wizard } from './model';

const HEADS_SHOWN = 6;

/**
 * Both types are taken from what the bridge call resolves to, so a change to the market's answer
 * shows up here when the code is type-checked.
 */
type Preview = NonNullable<Awaited<ReturnType<typeof bridge.budget2Market>>['preview']>;
type MarketHead = { name: string; bucket: Bucket; euros: number; cell?: Preview['cells'][string] };

/**
 * Takes whole or fractional euros, while shortMinor wants minor units: 1,250 euros go in as
 * 125,000.
 */
const short = (euros: number) => shortMinor(euros * 100, 'EUR');

/**
 * Without a preview there is nothing to draw but the hint. Of the wizard only the market's set and
 * the draft's currency are read, and the amounts stay in euros whatever that currency is.
 */
export function marketFigures(preview: Preview | null, { market, currency }: Wizard): Content {
  if (!preview) return note('Type her length to see the market for her size and use.');
  const { total, checkpoints } = preview;
  // Basis points become a whole per cent, and the operational share is printed as 100 less this
  // figure, so the two add up to 100 even after rounding: 6,250 gives 62.5, shown as 63 and 37.
  const planned = Math.round(preview.planned_bp / 100);
  // A share of an estimate is no finer than the estimate itself.
  const grain = total.typ >= 1_000_000 ? 10_000 : 1000;
  // Rounds to the grain before turning euros into minor units. With a typical total of 1,200,000
  // the grain is 10,000 and 347,600 is written as 350,000; with a total of 800,000 the grain is
  // 1,000 and 47,600 becomes 48,000.
  const about = (euros: number, sign = '') =>
    `≈ ${sign}${screenMoney0(Math.round(euros / grain) * grain * 100, 'EUR')}`;
  return [
    stack(
      { gap: 1 },
      keyValues([['Total running cost, typical', `${short(total.typ)} (${short(total.min)}–${short(total.max)})`]], {
        spread: true,
      }),
      checkpoints.slice(0, 2).map(({ text }) => note(text)),
    ),
    keyValues(
      [
        ['Paid from charter APAs', about(preview.apa, MINUS)],
        ['Set aside: refit & survey reserve', about(preview.reserve, MINUS)],
      ],
      { spread: true, total: ['Your budget, owner-paid', about(preview.owner_paid)] },
    ),
    note(`Planned ${planned}% · Operational ${100 - planned}% for this use.`),
    headRows(preview),
    currency !== 'EUR' &&
      note(`These figures are in euros. The draft has them in ${currency}, at the last known rate.`),
    note(
      `[E] Tolvik’s market set ${market.set} · head ranges are shares of the owner-paid budget, marked “share-based” · review by ${dayWord(market.review_by)}.`,
    ),
  ];
}

function headRows({ heads, cells }: Preview): HTMLElement {
  // Yearly amounts arrive in minor units and are divided by 100 here, because the market's cells
  // are in euros and both are drawn on one scale. A code that headInfo doesn't know is shown as it
  // stands, and a head without a cell keeps cell undefined.
  const all = Object.entries(heads)
    .map(
      ([code, { annual_minor }]): MarketHead => ({
        name: headInfo(code)?.name ?? code,
        bucket: bucketOf(code, 'vessel'),
        euros: annual_minor / 100,
        cell: cells[code],
      }),
    )
    .sort((one, other) => other.euros - one.euros);
  // The sort above puts the dearest first, so these are the largest heads and the others are
  // summed into one closing row.
  const shown = all.slice(0, HEADS_SHOWN);
  const rest = all.slice(HEADS_SHOWN);
  // One scale serves the bars shown, so that their lengths can be compared. It counts the market's
  // upper ends too: a head at 90,000 euros with a range up to 120,000 needs 120,000, or the range
  // would run past the bar. With no heads the result is -Infinity, but then no row is drawn to use
  // it.
  const scale = Math.max(...shown.flatMap(({ euros, cell }) => [euros, cell?.max ?? 0]));
  return stack(
    {},
    shown.map((head) => headRow(head, scale)),
    rest.length > 0 &&
      titleRow(
        plural(rest.length, 'more head'),
        sumBy(rest, ({ euros }) => euros),
      ),
  );
}

function titleRow(name: string, euros: number): HTMLElement {
  return row({ justify: 'space-between' }, truncated(name), el('b', { class: 'b2-from-to' }, short(euros)));
}

/**
 * Without a market cell the range and the tick are undefined and the label leaves out the market,
 * so only the yacht's own dot is passed with a figure.
 */
function headRow({ name, bucket, euros, cell }: MarketHead, scale: number): HTMLElement {
  const label = joinPresent(
    [name, cell && `market ${short(cell.min)} to ${short(cell.max)}`, `this yacht ${short(euros)}`],
    ', ',
  );
  return stack(
    { gap: 1 },
    titleRow(name, euros),
    rangeBar({ label, scale, range: cell && { low: cell.min, high: cell.max }, tick: cell?.typ, dot: euros }),
    muted(joinPresent([BUCKET_WORDS[bucket], cell && `${short(cell.min)} – ${short(cell.max)}`, 'share-based'])),
  );
}
