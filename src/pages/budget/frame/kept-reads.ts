/** What views keep between paints: their own state, and the reads that several cards share. */
import { sizedTogether } from '#pages/charts/sizing';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { runApart } from '#pages/kit/listeners';
import { skeletonRows } from '#pages/kit/progress';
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

/** Answers once all that the cards have asked for has come or failed. It does not wait for what the service works out. */
export async function cardsRead(): Promise<void> {
  await Promise.race([Promise.allSettled(underWay), sleep(LONGEST_ON_MAC_MS)]);
}

/** A read that is made once for each key, until the view changes or the screen reloads. */
export function keptRead<Key extends unknown[], Answer>(
  read: (ctx: BudgetContext, ...key: Key) => Promise<Answer>,
): (ctx: BudgetContext, ...key: Key) => Promise<Answer> {
  const keptIn = perView(() => ({ reads: -1, answers: new Map<string, Promise<Answer>>() }));
  return (ctx, ...key) => {
    const kept = keptIn(ctx);
    if (kept.reads !== ctx.reads) kept.answers.clear();
    kept.reads = ctx.reads;
    const name = JSON.stringify([ctx.fy, ctx.season, ctx.basis, ctx.dept, key]);
    return getOrCreate(kept.answers, name, () => {
      const answer = read(ctx, ...key);
      const end = () => void underWay.delete(answer);
      underWay.add(answer);
      answer.then(end, end);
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

/** The answers that have come. A map cannot say that each has the type of its own promise. */
const settled = new WeakMap<Promise<unknown>, unknown>();

function answerOf<Answer>(read: Promise<Answer>): Answer | undefined {
  return settled.get(read) as Answer | undefined;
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
 * Fills a card's body from a kept read, with the waiting and the failed state between. An answer that is already there
 * is drawn at once, so that a repaint neither flickers nor moves the page.
 */
export function whenRead<Answer>(
  ctx: BudgetContext,
  body: HTMLElement,
  read: Promise<Answer>,
  draw: (answer: Answer) => void,
  waiting: HTMLElement = el('div', { class: 'b2-waiting' }, skeletonRows()),
): void {
  const known = answerOf(read);
  if (known !== undefined) {
    draw(known);
    return;
  }
  fill(body, waiting);
  read.then(
    (answer) => {
      settled.set(read, answer);
      drawWithOthers(() => body.isConnected && draw(answer));
    },
    (error: unknown) => fill(body, failedState(error, { onRetry: ctx.reload })),
  );
}
