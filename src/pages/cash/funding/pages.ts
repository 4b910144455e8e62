/** The Requests page, and the page of one request. */
import { HandCoins } from 'lucide';
import { type BudgetContext, isViewOnly } from '#pages/budget/frame/context';
import { note } from '#pages/budget/parts/text';
import { amountText } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import type { CashCall } from '#shared/cash/forecast';
import { balanceCard, sectionCard, topupsCard } from '../forecast/cards';
import { go, type Held } from '../forecast/state';
import { lwRequestsParts } from '../owner/cards';
import { actButton, bannerEl, chipEl, figs, pdfRow, type ShownPage } from '../parts';
import { runnerOf } from './acts';
import { requestCardEl, workingEl } from './cards';
import { type RequestPage, requestPage } from './request-page';
import { requestsPage } from './requests-page';

const NO_REQUESTS =
  'No funding request yet this year. Cash proposes each top-up with its working; the manager prepares it.';

function backToCash(ctx: BudgetContext): HTMLElement {
  return button('‹ Cash', { onClick: () => go(ctx, { kind: 'cash' }) });
}

/**
 * `actions` and `body` are functions, so new elements are built each time they are called, while
 * the model is worked out once from what is held at this moment.
 */
export function requestsParts(ctx: BudgetContext, held: Held, now: string, focus: string | null = null): ShownPage {
  const { answer, calls, seat, tz, readAt } = held;
  const model = requestsPage(calls, { tz, seat, now, focus, whatIf: false, currency: answer.currency, readAt });
  const run = runnerOf(ctx);
  // The card models carry just the shortened link as a fact, so the whole one is looked up again
  // by the request's id.
  const payUrlOf = (id: string) => calls.find((call) => call.id === id)?.pay?.url;
  const cards = () => model.cards.map((request) => requestCardEl(request, run, { payUrl: payUrlOf(request.id) }));
  // The banner is left out when the model has none. The cards give way to an empty state when
  // there is no request, while the intro and the figures stay.
  const managersList = () => [
    model.banner && bannerEl(model.banner, run),
    note(model.intro),
    figs(model.summary),
    model.cards.length > 0
      ? el('div', { class: 'cf-requests' }, cards())
      : card({}, emptyState({ icon: HandCoins, text: NO_REQUESTS })),
  ];
  return {
    model,
    actions: () => backToCash(ctx),
    // A view-only budget gets the owner's version of the page, built straight from the requests;
    // the model's cards and the runner are not used for it.
    body: () => (isViewOnly(ctx) ? lwRequestsParts(calls, { yacht: seat.yacht, tz, now }, false) : managersList()),
  };
}

export function requestParts(ctx: BudgetContext, held: Held, call: CashCall, now: string): ShownPage {
  // The whole of what is held goes in along with the time, so the page of one request is worked
  // out from the same read as its list of other requests.
  const model = requestPage(call, held.calls, { ...held, now });
  const { pdf, working, others, after, forecast } = model;
  const run = runnerOf(ctx);
  // The left column: the request, its PDF when there is one, and the note.
  const request = () => [
    requestCardEl(model.card, run, { payUrl: call.pay?.url, next: model.next }),
    pdf && pdfRow(pdf, actButton(pdf.act, run)),
    note(model.note),
  ];
  // The first part of the right column. Each piece is optional and leaves no gap when the model
  // does not have it.
  const context = () => [working && workingEl(working), others && othersCard(others), after && note(after)];
  return {
    model,
    actions: () => [backToCash(ctx), button('Requests', { onClick: () => go(ctx, { kind: 'requests' }) })],
    // Without a forecast in the model, the figures, the top-ups and the chart are all left out.
    // The chart also needs its own model, so the top-ups can stand without it.
    body: () => [
      bannerEl(model.banner, run),
      el(
        'div',
        { class: 'b2-columns' },
        stack({ gap: 4 }, request()),
        stack({ gap: 4 }, context(), forecast && forecastFigures(forecast)),
      ),
      forecast && topupsCard(ctx, { ...forecast.topups, requestsLink: true }, run),
      forecast?.chart && balanceCard(held.answer, forecast.chart, {}),
    ],
  };
}

function othersCard({ title, total, rows }: NonNullable<RequestPage['others']>): HTMLElement {
  // Each text may wrap, so a long one does not push its amount and chip off the row.
  const lines = rows.map(({ text, amount, chip }) =>
    listRow({ title: muted(text), wrap: true, end: [amountText(amount), chipEl(chip)] }),
  );
  return card({ title, actions: muted(total), flush: true }, list(lines));
}

function forecastFigures({ funded, account, accountNote, counted }: NonNullable<RequestPage['forecast']>): Child[] {
  // Undefined when the model has no account, and the card is then left out together with its note.
  const kvs = account?.map(({ label, value }) => ({ k: label, v: value }));
  return [
    sectionCard(funded),
    kvs && sectionCard({ title: 'The account', kvs, note: accountNote }),
    counted && sectionCard(counted),
  ];
}
