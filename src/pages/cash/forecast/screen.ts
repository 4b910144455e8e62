/** The Cash tab of a yacht's budget: the forecast, and the door to the funding requests. */

import { type BudgetContext, type Head, isViewOnly } from '#pages/budget/frame/context';
import { note } from '#pages/budget/parts/text';
import { segOf } from '#pages/budget/toolbar';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { type Child, type Content, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { spinner } from '#pages/kit/progress';
import { loadingState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now as clockMs } from '#shared/clock';
import { capitalize } from '#shared/text';
import { localZone } from '#shared/zones';
import { runnerOf } from '../funding/acts';
import { requestParts, requestsParts } from '../funding/pages';
import { dueDaysLine, lwCashOpening } from '../owner/card-models';
import { lwOperatingCard, lwRequestsParts } from '../owner/cards';
import { actButton, bannerEl, chipEl, figs, type ShownPage } from '../parts';
import { CADENCE_CHOICES } from '../rules/sheet';
import { balanceCard, leftOutCard, sectionCard, tableCard, topupsCard, zoomChoice } from './cards';
import { asReadWords, keptLine, placeNow, screenNow, sentToday } from './held';
import { cashPage } from './model';
import { choose, type Held, heldOf, load, loadWhenDue, placeOf, stateOf } from './state';

/** No operating account yet, and no budget of this kind yet: things to set up, not failures. */
const NOT_SET_UP: readonly (number | null)[] = [2926, 2870];

/**
 * Before the first answer there is just a plain title. After that the head takes its words from
 * the same shownPage as the body, so the two agree on which page is open.
 */
export function cashHead(ctx: BudgetContext): Head {
  const held = heldOf(ctx);
  if (!held) return { title: 'Cash & top-ups', chips: [], actions: [] };
  const { model, actions } = shownPage(ctx, held);
  const { title, chips, dateLine, crumb, status, footer } = model;
  const { read } = stateOf(ctx);
  // A kept copy replaces the usual status and footer with the time of its reading, in the zone of
  // this device.
  const kept = read?.kept && capitalize(asReadWords(read.at, localZone()));
  return {
    title,
    crumbs: crumb.split(' › '),
    chips: [...chips, { text: dateLine, tone: 'line' as const }].map(chipEl),
    actions: actions(),
    source: kept ? { status: kept, footer: `From this Mac’s log · ${kept}` } : { status, footer },
  };
}

export function cashBody(ctx: BudgetContext): Content {
  // Loading is requested before the state is looked at, so what is drawn below reflects the state
  // after that request.
  loadWhenDue(ctx);
  const held = heldOf(ctx);
  return held ? [staleBanner(ctx, held), leftOutBanner(ctx), ...shownPage(ctx, held).body()] : unread(ctx);
}

function leftOutBanner(ctx: BudgetContext): Child {
  const text = stateOf(ctx).read?.leftOut;
  return text && banner({ tone: 'warn', title: 'Not in this forecast yet', text });
}

/**
 * Decides between the list of requests, one request and the forecast. Both the head and the body
 * call it, so it has to give the same result when run twice in a row.
 */
function shownPage(ctx: BudgetContext, held: Held): ShownPage {
  const now = screenNow(held.readAt, clockMs());
  const page = placeNow(placeOf(ctx), held.calls);
  // The resolved place is written back. If the open request has been cancelled, the stored place
  // becomes the list with that request in focus, and the next draw starts from there.
  ctx.ui['cash.place'] = page;
  // A focus that came with the place goes first; otherwise the request sent last today is brought
  // forward, if there is one.
  if (page.kind === 'requests') return requestsParts(ctx, held, now, page.focus ?? sentToday(held.calls, now)?.id);
  const call = page.kind === 'request' && held.calls.find(({ id }) => id === page.id);
  // The forecast is the fallback: it is shown for the cash place and for a request whose id is not
  // among the held calls.
  return call ? requestParts(ctx, held, call, now) : forecastParts(ctx, held, now);
}

function readAgain(ctx: BudgetContext): HTMLElement {
  return button('Read again', { onClick: () => load(ctx, true) });
}

/**
 * Drawn while no answer is held. Loading hides an earlier error, so pressing "Read again" replaces
 * the failure with the loading state.
 */
function unread(ctx: BudgetContext): Content {
  const { read, loading, zoom, cadence } = stateOf(ctx);
  if (!read || loading) return el('div', { class: 'k-card' }, loadingState(`Reading Cash from ${SERVICE_NAME}…`));
  // The two codes that mean something is still to be set up get the milder tone; other codes are
  // shown as failures.
  const tone = NOT_SET_UP.includes(read.code) ? 'busy' : 'bad';
  return [
    // Without a connection this Mac may still hold the forecast that was shown before this choice.
    (zoom !== 'week' || cadence !== null) && choices(ctx, null),
    banner({ tone, title: 'Cash could not be read', text: read.error, actions: readAgain(ctx) }),
  ];
}

/**
 * Shows one banner at most. A kept copy comes first, and an error in reading the requests is then
 * not mentioned separately.
 */
function staleBanner(ctx: BudgetContext, held: Held): Child {
  const { read, calls } = stateOf(ctx);
  if (read?.kept) {
    const { lead, words } = keptLine(read, held.calls, localZone());
    return banner({ tone: 'busy', text: [strong(lead), words], actions: readAgain(ctx) });
  }
  // Without its requests the page would offer a top-up that has been asked already.
  if (!calls?.error) return null;
  const title = 'The funding requests could not be read';
  return banner({ tone: 'warn', title, text: calls.error, actions: readAgain(ctx) });
}

/**
 * The answer may be null, after a failed read; the switches then show the stored choice alone.
 */
function choices(ctx: BudgetContext, answer: Held['answer'] | null): HTMLElement {
  const { cadence, loading } = stateOf(ctx);
  // Choosing the cadence that the rules already have stores null instead of the value, so the page
  // goes back to following the rules. Without an answer there is nothing to compare with, and the
  // choice is stored as it is.
  return el(
    'div',
    { class: 'b2-toolbar' },
    zoomChoice(ctx, true),
    segOf<typeof cadence>('Top-ups', CADENCE_CHOICES, cadence ?? answer?.rules.cadence ?? null, (chosen) =>
      choose(ctx, { cadence: chosen === answer?.rules.cadence ? null : chosen }),
    ),
    loading && spinner(),
  );
}

/**
 * Computes the model once and returns functions for the actions and the body, so the head can draw
 * its buttons without building the cards, and the body its cards without the buttons.
 */
function forecastParts(ctx: BudgetContext, held: Held, now: string): ShownPage {
  const { answer, calls, seat, readAt, tz } = held;
  // The answer's own zoom: until the read for a new choice lands, the periods are still those of the last.
  const model = cashPage({ answer, calls, seat, now, zoom: answer.by, readAt });
  const { chart, topups, funded, excluded, table } = model;
  const run = runnerOf(ctx);
  const forOwner = isViewOnly(ctx);
  // Made for view-only readers alone. When topups is null, as on a day view with nothing due, an
  // empty list is passed.
  const dueDays = forOwner && dueDaysLine(topups?.rows ?? [], answer.as_of);
  // One call with money received is enough to bring in the owner's section on requests below the
  // balance.
  const hasReceived = calls.some((call) => call.received_minor > 0);
  return {
    model,
    actions: () => [
      model.lines.length > 0 && stack({ gap: 0, align: 'end' }, ...model.lines.map((line) => muted(line))),
      ...model.actions.map((act) => actButton(act, run)),
    ],
    body: () => [
      choices(ctx, answer),
      note(model.asOf),
      forOwner && note(lwCashOpening(answer)),
      dueDays && note(dueDays),
      model.banner && bannerEl(model.banner, run),
      figs(model.cards, run),
      balanceCard(answer, chart, { tool: chart.zoomInHead ? zoomChoice(ctx, false) : null, twin: table }),
      topups && topupsCard(ctx, topups, run),
      forOwner && lwOperatingCard(answer, now),
      ...(forOwner && hasReceived ? lwRequestsParts(calls, { yacht: seat.yacht, tz, now }, true) : []),
      funded && el('div', { class: 'b2-cards cf-funded' }, sectionCard(funded), excluded && leftOutCard(excluded)),
      tableCard(table),
    ],
  };
}
