/** What views keep between paints: their own state, and the reads that several cards share. */
import { sizedTogether } from '#pages/charts/sizing';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { runApart } from '#pages/kit/listeners';
import { skeletonRows } from '#pages/kit/progress';
import { focusPlace } from '#pages/kit/redraw/places';
import { failedState } from '#pages/kit/states';
import type { BudgetReport } from '#shared/budget/report/records';
import { sleep } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import type { BudgetContext, SeriesAnswer, SeriesQuery } from './context';

/** State that lasts until the view changes. */
export function perView<State extends object>(create: () => State): (ctx: BudgetContext) => State {
  const states = new WeakMap<object, State>();
  return ({ ui }) => {
    const state = states.get(ui) ?? create();
    states.set(ui, state);
    return state;
  };
}

const LONGEST_ON_MAC_MS = 1000;
const underWay = new Set<Promise<unknown>>();
/** The answers that have come. A map cannot say that each has the type of its own promise. */
const answers = new WeakMap<Promise<unknown>, unknown>();
/** The same read from before a reload, until the new one has ended. */
const earlierOnes = new WeakMap<Promise<unknown>, Promise<unknown>>();

/** Answers once all that the cards have asked for has come or failed. It does not wait for what the service works out. */
export async function cardsRead(): Promise<void> {
  await Promise.race([Promise.allSettled(underWay), sleep(LONGEST_ON_MAC_MS)]);
}

/**
 * A read that is made once for each key, until the view changes or the screen reloads. After a reload its last answer
 * stands until the next has come.
 */
export function keptRead<Key extends unknown[], Answer>(
  read: (ctx: BudgetContext, ...key: Key) => Promise<Answer>,
): (ctx: BudgetContext, ...key: Key) => Promise<Answer> {
  type Answers = Map<string, Promise<Answer>>;
  const keptIn = perView(() => ({ reads: -1, answers: new Map() as Answers, earlier: new Map() as Answers }));
  return (ctx, ...key) => {
    const kept = keptIn(ctx);
    if (kept.reads !== ctx.reads) Object.assign(kept, { reads: ctx.reads, answers: new Map(), earlier: kept.answers });
    const name = JSON.stringify([ctx.fy, ctx.season, ctx.basis, ctx.dept, key]);
    return getOrCreate(kept.answers, name, () => {
      const answer = read(ctx, ...key);
      const earlier = kept.earlier.get(name);
      if (earlier) earlierOnes.set(answer, earlier);
      underWay.add(answer);
      const end = () => {
        underWay.delete(answer);
        earlierOnes.delete(answer);
      };
      answer.then((value) => {
        answers.set(answer, value);
        end();
      }, end);
      return answer;
    });
  };
}

/** Rejects with the words of a refusal. */
export const seriesOf = keptRead(async (ctx, query: SeriesQuery): Promise<SeriesAnswer> => {
  const answer = await bridge.b0250Series(ctx.mcId, ctx.fy, {
    basis: ctx.basis,
    season: ctx.season === 'all' ? null : ctx.season,
    dept: ctx.deptSeat || ctx.view === 'dept' ? ctx.dept : null,
    ...query,
  });
  if (!answer.ok) throw new Error(answer.error);
  return answer;
});

/** Whether the company is still arriving on this Mac, which then cannot tell that there is no budget. */
export const isArriving = keptRead(({ mcId }) => bridge.isYetToArrive(mcId));

export type WindowReports = Record<'season' | 'off' | 'all', BudgetReport>;

/** The year seen through all its seasons together, through the off-season, and whole. */
export const windowReports = keptRead(async ({ mcId, fy, basis }): Promise<WindowReports> => {
  const through = (season: string) => bridge.budget2Report(mcId, fy, { basis, season });
  const [season, off, all] = await Promise.all([through('season'), through('off'), through('all')]);
  if (!season || !off || !all) throw new Error(`There is no budget for ${fy} any more.`);
  return { season, off, all };
});

function earlierOf<Answer>(read: Promise<Answer>): Promise<Answer> | undefined {
  return earlierOnes.get(read) as Promise<Answer> | undefined;
}

/** The read's answer or, until it has come, the last one to the same. */
function knownOf<Answer>(read: Promise<Answer>): Answer | undefined {
  if (answers.has(read)) return answers.get(read) as Answer;
  const earlier = earlierOf(read);
  return earlier && knownOf(earlier);
}

export function isNews(answer: unknown, shown: unknown): boolean {
  return answer !== shown && JSON.stringify(answer) !== JSON.stringify(shown);
}

const answered: (() => void)[] = [];

/** Cards that have waited for the same answer are drawn in one go. */
function drawWithOthers(draw: () => void): void {
  if (answered.push(draw) > 1) return;
  queueMicrotask(() =>
    sizedTogether(() => {
      for (const next of answered.splice(0)) runApart(next);
    }),
  );
}

/**
 * Fills a card's body from a kept read, with the waiting and the failed state between. What is known already is drawn at
 * once, so that a repaint neither flickers nor moves the page. `draw` runs again when a reload brings another answer.
 */
export function whenRead<Answer>(
  ctx: BudgetContext,
  body: HTMLElement,
  read: Promise<Answer>,
  draw: (answer: Answer) => void,
  waiting: HTMLElement = el('div', { class: 'b2-waiting' }, skeletonRows()),
): void {
  let shown = knownOf(read);
  if (shown === undefined) fill(body, waiting);
  else draw(shown);
  const drawNews = (answer: Answer) => {
    if (!isNews(answer, shown)) return;
    shown = answer;
    drawWithOthers(() => {
      if (!body.isConnected) return;
      const returnFocus = focusPlace(ctx.page);
      draw(answer);
      returnFocus();
    });
  };
  // News may come faster than the answers. Each is better than none.
  earlierOf(read)?.then(
    (answer) => earlierOf(read) && drawNews(answer),
    () => {},
  );
  read.then(drawNews, (error: unknown) => {
    if (shown === undefined) fill(body, failedState(error, { onRetry: ctx.reload }));
    // The rest of the card speaks of the earlier answer too.
    else if (body.isConnected) ctx.paint();
  });
}

/** For words that a card can do without: told at once as far as they are known, and again when a reload changes them. */
export function whenKnown<Answer>(
  read: Promise<Answer>,
  tell: (answer: Answer) => void,
  untell: (error: unknown) => void,
): void {
  const shown = knownOf(read);
  if (shown !== undefined) tell(shown);
  read.then((answer) => isNews(answer, shown) && tell(answer), untell);
}
