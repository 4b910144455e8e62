/** Stands in the overview's place while a year has no budget, with the ways to start one. */
import './first-day.css';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card, tile } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { loadingState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { say, word } from '#shared/budget/words/fill';
import { capitalize } from '#shared/text';
import { type BudgetContext, isViewOnly, type SeedStart, type ViewMemory } from '../frame/context';
import { isArriving, keptRead, whenRead } from '../frame/kept-reads';
import { type FlowSpec, openAside } from '../frame/side-panel';
import { lwFirstDay } from '../owner/calendar-cards';
import { figureRow, figureTile } from '../parts/figures';
import { note } from '../parts/text';
import { numWord } from '../words/days';
import { screenMoney0 } from '../words/money';
import { ownerName, readerRoles } from '../words/people';
import { MONTHS_NEEDED } from './start-year/model';

/**
 * Fills the page of a year without a budget with a notice, a read-only explanation or the possible
 * ways to start. While the company's data is still arriving it says only that the budget is not
 * known yet; after that, a reader who may not start sees why, and others get choices built from
 * the seed read over the bridge. Taking a choice stores its key in the view's memory, opens the
 * seed flow in the side panel and paints again. Which ways are offered depends on an earlier plan,
 * the months of history and whether the market figures are current.
 */
type StartKey = NonNullable<ViewMemory['first:start']>;

const STILL_ARRIVING = 'The company is still arriving on this Mac. This page fills by itself.';

const startsOf = keptRead(({ mcId, fy }) => bridge.budget2SeedStart(mcId, fy));

/** A company that is still arriving may have a budget, of which this Mac does not know yet. */
export function firstDay(ctx: BudgetContext): Content {
  const page = stack({ gap: 4 });
  const unknown = () => card({ title: `The budget for ${ctx.fy} is not known yet` }, note(STILL_ARRIVING));
  // Both cards are built inside the callback, so the ways to start, and the read they need, are
  // not touched while the company is still arriving.
  whenRead(ctx, page, isArriving(ctx), (isComing) => fill(page, isComing ? unknown() : starts(ctx)));
  return page;
}

function starts(ctx: BudgetContext): Content {
  const starters = capitalize(readerRoles(ctx, 'or'));
  // Left empty for now: how many ways there are is known only after the seed has been read, and
  // draw fills it in then.
  const ways = el('span');
  const heading = {
    title: `No budget for ${ctx.fy} yet`,
    subtitle: isViewOnly(ctx)
      ? `${starters} starts the budget; once it is proposed you read it here, then approve it on your iPhone.`
      : [ways, `${starters} starts it; ${ownerName(ctx)} approves it when it is proposed.`],
    class: 'b2-first-day',
  };
  // A reader who cannot start a budget is answered here, before the seed is asked for. One who
  // only views also gets the first-day calendar cards below the empty figures.
  if (ctx.readOnly) {
    const why = isViewOnly(ctx)
      ? `${starters} starts the budget…`
      : `Your role can read the budget but not start one. ${starters} starts it.`;
    return [card(heading, note(why)), ghostFigures(), ...(isViewOnly(ctx) ? lwFirstDay(ctx) : [])];
  }

  const area = el('div', { class: 'b2-starts' });
  // Hidden until the read brings the name of the benchmark set, so that no empty note shows under
  // the card while waiting.
  const source = el('div', { hidden: '' });
  const draw = (start: SeedStart) => {
    // The start from last year may be null, and the market start is drawn only for a vessel; fill
    // is handed the empty results along with the rest.
    const [fromLastYear, isYacht] = [lastYearStart(ctx, start), ctx.st.kind === 'vessel'];
    fill(area, fromLastYear, isYacht && marketStart(ctx, start), handStart(ctx, start));
    // Counts only the ways that can be taken besides starting by hand. Market figures that are not
    // current appear as a note, not a choice, so they do not count. Last year and a current market
    // make 2, announced as three ways; with 0 the sentence is left out, as starting by hand is
    // then the only way.
    const others = [fromLastYear, isYacht && start.market.current].filter(Boolean).length;
    fill(ways, others > 0 && `Start ${ctx.fy} one of ${numWord(others + 1)} ways. `);
    fill(source, note(`Market figures come from the benchmark set ${start.market.set}.`));
    source.hidden = false;
  };
  whenRead(ctx, area, startsOf(ctx), draw, loadingState('Reading what this Mac holds…'));
  return [card(heading, area), source];
}

function ghostFigures(): HTMLElement {
  const ghost = (label: string, value: string) => figureTile(label, value, null, { ghost: true });
  const nothing = screenMoney0(0, 'EUR');
  return figureRow([ghost('Annual budget', 'Not set'), ghost('Spent', nothing), ghost('Committed', nothing)]);
}

function choose(ctx: BudgetContext, key: StartKey, seed: Omit<FlowSpec<'seed'>, 'kind'>): void {
  // The key is stored before painting, because choice compares against it to draw its tile as
  // selected.
  ctx.ui['first:start'] = key;
  openAside(ctx, { kind: 'seed', ...seed });
  ctx.paint();
}

function choice(ctx: BudgetContext, key: StartKey, seed: Omit<FlowSpec<'seed'>, 'kind'>, title: string, sub: string) {
  return tile(
    { selected: ctx.ui['first:start'] === key, onClick: () => choose(ctx, key, seed) },
    strong(title),
    muted(sub),
  );
}

function lastYearStart(ctx: BudgetContext, start: SeedStart): HTMLElement | null {
  const title = word('starts.last_year');
  // An earlier plan wins over spending history: when there is one, the months are not looked at.
  if (start.previous) {
    return choice(
      ctx,
      'last',
      { start, from: 'blend' },
      title,
      say('starts.last_year_sub_plan', start.previous, start.currency),
    );
  }
  const months = start.history?.months_with_history ?? 0;
  // Null, not an empty element, because draw also uses the result to count the ways.
  if (months === 0) return null;
  const spent = say('starts.last_year_sub_months', { months });
  // With enough months the year is seeded from the last twelve alone. With at least one but too
  // few, the start is a blend, and the words under the title say that the market fills the rest.
  if (months >= MONTHS_NEEDED) return choice(ctx, 'last', { start, from: 'last12' }, title, spent);
  const sub = `${spent} · ${MONTHS_NEEDED} are needed, the market fills the rest`;
  return choice(ctx, 'last', { start, from: 'blend' }, title, sub);
}

/** Its first step asks for the yacht's length where that is not known yet. */
function marketStart(ctx: BudgetContext, start: SeedStart): HTMLElement {
  // A plain note takes the tile's place, so there is nothing to press until the figures are
  // current.
  if (!start.market.current) {
    return note('The market figures are being reviewed: start from last year’s spending, or by hand.');
  }
  return choice(ctx, 'market', { start, from: 'blend' }, word('starts.market'), word('starts.market_sub'));
}

function handStart(ctx: BudgetContext, start: SeedStart): HTMLElement {
  // A card with buttons of its own and not a tile like the other ways, so it carries no selected
  // mark. Typing the lines opens the same seed flow, told to be empty; the import button stays
  // disabled.
  return el(
    'div',
    { class: 'k-card b2-hand' },
    strong(word('starts.hand')),
    muted(word('starts.hand_sub')),
    row(
      { wrap: true },
      button('Type the lines', { onClick: () => choose(ctx, 'hand', { start, from: 'market', empty: true }) }),
      button('Import a spreadsheet…', {
        disabled: true,
        title: 'A budget spreadsheet is not imported in this build yet',
      }),
    ),
  );
}
