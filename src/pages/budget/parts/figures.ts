/** The figures that head a page, and the small marks that stand for one line's money. */
import { amountText, headlineAmount } from '#pages/kit/amount';
import { figure } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, flag } from '#pages/kit/el';
import { toned } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import type { LineState } from '#shared/budget/engine/figures';
import { clamp } from '#shared/values';
import { lineStateWord, STATE_TITLE } from '../words/lines';
import { screenMoney0, screenMoney2 } from '../words/money';

interface TileOptions {
  lead?: boolean;
  bad?: boolean;
  /** A placeholder, where there is no figure yet. */
  ghost?: boolean;
  title?: string;
}

/** A line may break between a sign and a currency symbol, which would show a loss as a gain. */
function withWholeAmounts(words: string): Content {
  return words.split(/([+−]\S*\d)/).map((part, index) => (index % 2 === 1 ? amountText(part) : part));
}

export function figureTile(label: Content, value: Content, sub?: Content, options: TileOptions = {}): HTMLElement {
  const tile = figure({
    label,
    value,
    note: typeof sub === 'string' ? withWholeAmounts(sub) : sub,
    tone: options.bad ? 'bad' : undefined,
  });
  tile.toggleAttribute('data-lead', Boolean(options.lead));
  tile.toggleAttribute('data-ghost', Boolean(options.ghost));
  if (options.title) tile.title = options.title;
  return tile;
}

/** Tiles in equal columns, at least three; three to a row where the page is narrow. */
export function figureRow(tiles: readonly (HTMLElement | false | null)[]): HTMLElement {
  const columns = Math.max(3, tiles.filter(Boolean).length);
  return el('div', { class: 'k-card b2-figures', style: `--columns: ${columns}` }, tiles);
}

/** An amount in large type, with its cents set smaller. */
export function bigMoney(minor: number, ccy: string, cents = false): HTMLElement {
  return headlineAmount(cents ? screenMoney2(minor, ccy) : screenMoney0(minor, ccy), { inline: true });
}

/** Words in the bad tone when they tell of money above the budget. */
export function badWhen(isOver: boolean, words: Content): Content {
  return isOver ? toned('bad', words) : words;
}

/** Paid and then committed money along the budget, with the plan to date as a tick. */
export function bar(
  budget: number,
  paid: number,
  committed: number,
  planToDate: number | null = null,
  { over = false } = {},
): HTMLElement {
  const scale = Math.max(budget, paid + committed, 1);
  const share = (minor: number) => `${clamp((minor * 100) / scale, 0, 100).toFixed(2)}%`;
  return el(
    'span',
    { class: 'b2-bar', 'data-over': flag(over) },
    el('i', { class: 'b2-bar-paid', style: `width: ${share(paid)}` }),
    el('i', { class: 'b2-bar-committed', style: `width: ${share(committed)}` }),
    planToDate !== null &&
      budget > 0 &&
      el('i', { class: 'b2-bar-tick', style: `left: ${share(planToDate)}`, title: 'The plan to date' }),
  );
}

/** What the marks of a `bar` mean. */
export function barLegend(
  entries: Partial<Record<'paid' | 'committed' | 'left' | 'tick' | 'projected', string>>,
): HTMLElement {
  const keys = Object.entries(entries).map(([mark, words]) =>
    el('span', {}, el('i', { class: `b2-bar-${mark}` }), words),
  );
  return el('div', { class: 'qzc-legend b2-legend' }, keys);
}

const STATE_TONES: Record<LineState, Tone> = {
  none: 'neutral',
  unbudgeted: 'warn',
  over: 'bad',
  over_once_paid: 'warn',
  will_be_over: 'bad',
  watch: 'ok',
  on_track: 'ok',
  under: 'ok',
};

export function stateChip(line: { state: LineState; projection?: { rule: string } | null }): HTMLElement {
  const element = chip(lineStateWord(line), STATE_TONES[line.state], { title: STATE_TITLE[line.state] });
  element.classList.toggle('b2-outline', line.state === 'will_be_over');
  return element;
}
