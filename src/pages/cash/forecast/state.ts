/** What the Cash tab remembers and reads. It lasts as long as the budget is open, whichever tab is shown. */
import type { CashRead } from '#core/cash/forecast/read';
import type { CashCallsRead } from '#core/cash/funding/requests';
import { type BudgetContext, isViewOnly } from '#pages/budget/frame/context';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { coalesced, repeat, until } from '#pages/kit/lifetime';
import { whenLanded } from '#pages/kit/redraw/timing';
import type { CashAnswer, CashCall, CashSeat, CashZoom } from '#shared/cash/forecast';
import type { CashRules } from '#shared/company/rules';
import { MINUTE_MS } from '#shared/days';

export type CashPlace = { kind: 'cash' } | { kind: 'requests'; focus?: string } | { kind: 'request'; id: string };

interface CashState {
  zoom: CashZoom;
  /** Null for the company's own rhythm. */
  cadence: CashRules['cadence'] | null;
  read: CashRead | null;
  calls: CashCallsRead | null;
  seat: CashSeat | null;
  /** The zoom and the rhythm that were last asked for; null when what is held is out of date. */
  key: string | null;
  loading: boolean;
  /** The next read must ask the service, however fresh the core's copy is. */
  force: boolean;
  /** Reads follow one another, so that an older answer never lands on a newer one. */
  readInTurn(): Promise<void>;
  /** Fills the card that stands for Cash on another tab. */
  fillCard?: () => void;
}

/** All that a page is built from. */
export interface Held {
  answer: CashAnswer;
  calls: CashCall[];
  seat: CashSeat;
  readAt: string | null;
  tz: string;
  accountName: string | null;
}

const states = new WeakMap<BudgetContext, CashState>();

export function stateOf(ctx: BudgetContext): CashState {
  const known = states.get(ctx);
  if (known) return known;
  const state: CashState = {
    zoom: 'week',
    cadence: null,
    read: null,
    calls: null,
    seat: null,
    key: null,
    loading: false,
    force: false,
    readInTurn: coalesced(() => read(ctx)),
  };
  states.set(ctx, state);
  until(
    ctx.s.signal,
    bridge.onCashChanged((company) => {
      if (company !== ctx.mcId) return;
      if (ctx.view === 'cash') void load(ctx, true);
      else Object.assign(state, { key: null, force: true });
    }),
  );
  // A kept copy stands in only until the service answers.
  repeat(ctx.s.signal, MINUTE_MS, () => ctx.view === 'cash' && state.read?.kept && void load(ctx, true));
  return state;
}

export function heldOf(ctx: BudgetContext): Held | null {
  const { read, calls, seat } = stateOf(ctx);
  if (!read?.answer || !seat) return null;
  const { answer, at } = read;
  return {
    answer,
    calls: calls?.calls ?? [],
    seat,
    readAt: at === null ? null : new Date(at).toISOString(),
    tz: answer.time_zone,
    accountName: answer.opening.operating?.name ?? null,
  };
}

export function load(ctx: BudgetContext, force = false): Promise<void> {
  const state = stateOf(ctx);
  state.force ||= force;
  return state.readInTurn();
}

/** Called by every paint. A choice made during a read is picked up by the paint that ends it. */
export function loadWhenDue(ctx: BudgetContext): void {
  const { key, loading } = stateOf(ctx);
  if (!loading && key !== keyOf(queryOf(ctx))) void load(ctx);
}

export function choose(ctx: BudgetContext, choice: Partial<Pick<CashState, 'zoom' | 'cadence'>>): void {
  Object.assign(stateOf(ctx), choice);
  ctx.paint();
}

/** The tab itself leads back to the forecast. */
export function placeOf({ ui }: BudgetContext): CashPlace {
  return ui['cash.place'] ?? { kind: 'cash' };
}

export function go(ctx: BudgetContext, page: CashPlace): void {
  ctx.goTo('cash', { memory: { 'cash.place': page } });
}

/**
 * Other tabs speak of weeks and of the company's own rhythm, whatever is being tried out on this one. A request's page
 * speaks of weeks too.
 */
function queryOf(ctx: BudgetContext): { by: CashZoom; cadence: CashState['cadence'] } {
  const { zoom, cadence } = stateOf(ctx);
  if (ctx.view !== 'cash') return { by: 'week', cadence: null };
  return { by: placeOf(ctx).kind === 'request' ? 'week' : zoom, cadence };
}

function keyOf({ by, cadence }: ReturnType<typeof queryOf>): string {
  return `${by}|${cadence ?? '-'}`;
}

async function read(ctx: BudgetContext): Promise<void> {
  const state = stateOf(ctx);
  const { force } = state;
  const query = queryOf(ctx);
  Object.assign(state, { key: keyOf(query), loading: true, force: false });
  const failed = (failure: unknown) => ({ kept: false, at: null, error: ipcErrorText(failure) });
  const [forecast, calls, seat] = await Promise.all([
    bridge
      .cash(ctx.mcId, { ...query, force })
      .catch(
        (failure): CashRead => ({ ...failed(failure), answer: null, notModified: false, leftOut: null, code: null }),
      ),
    bridge.cashcalls(ctx.mcId, force).catch((failure): CashCallsRead => ({ ...failed(failure), calls: [] })),
    bridge.cashSeat(ctx.mcId).catch((failure) => ipcErrorText(failure)),
  ]);
  Object.assign(state, { read: forecast, calls, seat: null, loading: false });
  if (typeof seat === 'string') forecast.error ??= seat;
  else state.seat = isViewOnly(ctx) ? { ...seat, readOnly: true, prepare: false, rules: false } : seat;
  if (ctx.view === 'cash') whenLanded(ctx.page, ctx.paint);
  else state.fillCard?.();
}
