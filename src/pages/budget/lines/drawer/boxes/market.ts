/** A line beside the market: the unit rates that drive it, and the yearly range of lines of its kind. */
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import type { EngineComponent } from '#shared/budget/engine/figures';
import type { MarketReference } from '#shared/budget/plan/records';
import { marketRatesOf, type UnitRate } from '#shared/budget/report/market-rates';
import type { ReportLine } from '#shared/budget/report/records';
import { clamp, isKeyOf } from '#shared/values';
import { formatNumber, trimmedNumber } from '#shared/written-money';
import type { YearContext } from '../../../frame/context';
import { note } from '../../../parts/text';
import { screenMoney0, screenMoney2 } from '../../../words/money';
import { driverKeyWords } from '../../../words/projection';
import { rangeWords } from '../../rows';
import { box } from './box';

const TAG_WORDS = { S: 'straight from a source', D: 'worked out from a source', E: 'Tolvik’s estimate' };
const SHARE_BASED = 'A share of the owner-paid budget for her size and use, not a price';

/**
 * A missing or empty tag is shown as E. A letter that TAG_WORDS does not know stays on the chip
 * but takes the title of E, so the chip has an explanation in every case.
 */
function tagOf(tag: string | null): HTMLElement {
  return chip(tag || 'E', 'neutral', { title: isKeyOf(tag, TAG_WORDS) ? TAG_WORDS[tag] : TAG_WORDS.E });
}

/**
 * Shortens a unit to what follows the number: "EUR per crew-day" becomes "a crew-day" and "% of
 * hull value" becomes "of hull value". The euro and percent signs are dropped here because rateNum
 * puts them on the number; the two must change together. A unit that fits no case is returned as
 * it is.
 */
function unitWords(unit: string): string {
  if (unit.startsWith('litres per hour')) return 'L/h';
  if (unit === 'hours a year') return 'h a year';
  return unit.replace(/^EUR (per|a) /, 'a ').replace(/^% of /, 'of ');
}

/**
 * Whole euro rates have no decimals and the others have two, so 25 is written with none and 1.5
 * with two. Other units are trimmed numbers, with a percent sign when the unit starts with one. A
 * null is a dash.
 */
function rateNum(value: number | null, unit: string): string {
  if (value === null) return '—';
  if (unit.startsWith('EUR')) return `€${formatNumber(value, Number.isInteger(value) ? 0 : 2)}`;
  return `${trimmedNumber(value)}${unit.startsWith('%') ? '%' : ''}`;
}

/** "€20–€40 a crew-day, typical €25" */
export function rateWords({ min, typ, max, unit }: Pick<UnitRate, 'min' | 'typ' | 'max' | 'unit'>): string {
  // Both ends are needed for a range. If either is missing, the typical rate stands alone, as in
  // "€25 a crew-day" when only 25 is known.
  const range = min !== null && max !== null ? `${rateNum(min, unit)}–${rateNum(max, unit)}` : rateNum(typ, unit);
  return `${range} ${unitWords(unit)}${min !== null && typ !== null ? `, typical ${rateNum(typ, unit)}` : ''}`;
}

function ownFuel(components: readonly EngineComponent[], ccy: string): HTMLElement | null {
  // Components counted in litres are the fuel. The price is taken from the first of them and
  // spoken for all, while each one's use is listed separately. A line with no such component gets
  // no sentence.
  const litres = components.filter(({ unit }) => unit === 'L');
  const [first] = litres;
  if (!first) return null;
  const planned = screenMoney2(first.rate_minor, ccy);
  // Without a latest rate the planned one is used, which makes the two equal and gives the short
  // wording with a single price.
  const latest = first.latest_rate_minor ?? first.rate_minor;
  const price =
    latest === first.rate_minor
      ? `${planned}/L`
      : `latest bunker ${screenMoney2(latest, ccy)}/L, planned at ${planned}`;
  // The factor is in thousandths of a litre an hour: 45000 is written as 45 L/h, and a missing
  // factor counts as 1000, so 1 L/h. Whatever driverKeyWords does not call "generator h" is put
  // down to the main engines, a missing key included.
  const uses = litres.map(({ key = '', factor_milli = 1000 }) => {
    const user = driverKeyWords(key) === 'generator h' ? 'per generator' : 'for the main engines';
    return `${trimmedNumber(factor_milli / 1000)} L/h ${user}`;
  });
  return note(`Yours: ${price} · this plan uses ${uses.join(' and ')}.`);
}

function yearlyRange(line: ReportLine, market: MarketReference, ccy: string): Content {
  const { min_minor: min, typ_minor: typical, max_minor: max } = market;
  // The longest of the three amounts fills the band, so the market's top, the budget and the
  // projection all fit on it. The 1 prevents a division by zero. With a top of 40000, a budget of
  // 50000 and a projection of 30000 the scale is 50000: the market range ends at 80.00% and the
  // budget's mark stands at 100.00%.
  const scale = Math.max(max, line.budget_minor, line.projected_minor, 1);
  // Also measures the width of the range, from the difference of its ends. An amount below zero is
  // held at the left edge.
  const at = (minor: number) => `${clamp((minor * 100) / scale, 0, 100).toFixed(2)}%`;
  const band = el(
    'div',
    { class: 'b2-line-market' },
    el('i', { class: 'b2-line-market-range', style: `left: ${at(min)}; width: ${at(max - min)}` }),
    el('i', { class: 'b2-line-market-typical', style: `left: ${at(typical)}`, title: 'Typical' }),
    el('i', { class: 'b2-line-market-own', style: `left: ${at(line.budget_minor)}`, title: 'This line’s budget' }),
  );
  const words = note(
    `${rangeWords(min, max, ccy)} a year, typical ${screenMoney0(typical, ccy)} `,
    tagOf(market.tag),
    market.share_based && [' ', chip('share-based', 'neutral', { title: SHARE_BASED })],
    ` · Tolvik’s market set ${market.set}. Yours: ${screenMoney0(line.budget_minor, ccy)}.`,
  );
  return [band, words];
}

export function marketBox(ctx: YearContext, line: ReportLine): HTMLElement {
  // Rates carried by the line win, even as an empty list; only when the field is absent are they
  // worked out from its head, the plan and the market's rates.
  const rates = line.market_rates ?? marketRatesOf(line.head, ctx.report.plan, ctx.marketRates ?? []);
  const { market, components = [] } = line;
  // The heading for a line without unit rates; it speaks of a share only when there is a yearly
  // market figure.
  const withoutRates = market ? 'Market · a share of the budget' : 'Market';
  // The unit rates, the fuel and the yearly range are independent and may all appear. A typical
  // figure of 0 counts as no range, and the sentence about a missing market figure needs the rates
  // to be empty as well.
  return box(
    rates.length > 0 ? 'Market · unit rates, not shares' : withoutRates,
    rates.map((rate) => note(`${rate.label}: ${rateWords(rate)} `, tagOf(rate.tag))),
    ownFuel(components, ctx.ccy()),
    market?.typ_minor
      ? yearlyRange(line, market, ctx.ccy())
      : rates.length === 0 && note('No market figure for this line.'),
  );
}
