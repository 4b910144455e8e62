/** One order: what it is, where it stands, and every step that the person may take on it. */
import './order.css';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { pw } from '#shared/provisioning/words/fill';
import { capitalize } from '#shared/text';
import { isViewOnly, type ProvContext } from '../frame/context';
import { titleOf } from '../frame/words';
import { keepNumbersIn } from '../kit/numbers';
import { quotesCard } from '../quotes/card';
import { headChips, tone0250 } from '../words/order';
import { asOfLine, personOf } from '../words/time';
import { actionsOf, actorOf, chipOf, type OrderActions } from './actions';
import {
  apaCard,
  factsCard,
  moveLineCard,
  nextCard,
  payCard,
  readinessCard,
  receivedCard,
  stepsCard,
  timelineCard,
} from './cards';
import { decisionCards } from './decision';
import { headActions } from './head-actions';
import { lineEdits, linesCard } from './lines-card';
import { quoted, type WordsContext } from './words/context';
import { overPlanBanner } from './words/facts';
import { orderLead } from './words/lead';

/**
 * Taken whole in place of actionsOf when the context or the answer is read only. The head, the
 * banners, the decision cards and the lines card then read the same refusals, with no check of
 * their own for reading only. A new flag in OrderActions has to be false here too.
 */
const NO_ACTIONS: OrderActions = {
  edit: false,
  submit: false,
  approve: false,
  send_back: false,
  reject: false,
  send: false,
  supplier_reply: false,
  confirm: false,
  receive: false,
  cancel: false,
};

/**
 * Sets the head itself, because setHead reads number, state and actions from a loaded order and
 * there is none here.
 */
function notFound(ctx: ProvContext): HTMLElement {
  ctx.head({ title: 'Order', crumbs: ['Provisioning', 'Orders'] });
  // A view-only reader gets a flat no. For others null leaves two causes open, an order that has
  // not arrived or a draft of somebody else, so the text names both and claims neither.
  const text = isViewOnly(ctx)
    ? `${SERVICE_NAME} has no such order.`
    : 'This order is not on this Mac (yet), or it is another person’s draft.';
  return emptyState({ title: 'Order', text });
}

function setHead(ctx: ProvContext, page: OrderDetail, actions: OrderActions): void {
  const { order, summary } = page.answer;
  const { text, tone } = chipOf(summary, ctx.tz());
  // headChips gives the status first and plain facts after it. Only the first takes a tone from
  // the order's state; the default '' covers an empty list.
  const [status = '', ...facts] = headChips(page, text);
  ctx.head({
    title: order.number || 'Not numbered yet',
    crumbs: [...titleOf('orders').crumbs, order.number || 'Draft'],
    chips: [chip(status, tone0250(order.state, tone)), ...facts.map((fact) => chip(fact))],
    actions: headActions(ctx, page, actions),
  });
}

/** What the person should know before they read on. */
function banners(page: OrderDetail, context: WordsContext, isDeciding: boolean): Content {
  const { order, summary } = page.answer;
  // The plan warning is for the person who can approve: isDeciding is actions.approve, so a reader
  // without that action gets false here and no banner.
  const over = isDeciding && overPlanBanner(page, context);
  const { reapproval, difference } = summary.status_facts;
  const sentBack =
    order.review?.state === 'returned' && `${quoted(order.review.comment)} — the next submit sends it again.`;
  // Several banners can stand together, and a condition that fails leaves a falsy entry in the
  // list instead of a banner. The stale banner gives way to the reapproval one, since both ask for
  // a new approval and would say it twice.
  return [
    over && banner({ tone: 'warn', title: over.title, text: over.sub }),
    sentBack && banner({ tone: 'warn', title: 'Sent back', text: sentBack }),
    reapproval && banner({ tone: 'warn', text: capitalize(pw('status.reapproval')) }),
    difference && banner({ tone: 'warn', text: capitalize(pw('status.difference')) }),
    page.stale &&
      !reapproval &&
      banner({ tone: 'warn', title: 'Changed after it was approved', text: 'It needs approving again (2892).' }),
  ];
}

export async function orderPage(ctx: ProvContext, orderId: string): Promise<Content> {
  // Has to come first and alone: null means there is no order to draw, and everything below reads
  // page.answer.
  const page = await bridge.provOrder(ctx.mcId, orderId);
  if (!page) return notFound(ctx);
  const { answer } = page;
  const tz = ctx.tz();
  const { home, st } = ctx;
  // The words count from the moment the home data was taken, the same moment that the "as of" line
  // shows. The clock is used only when there is no home data.
  const context: WordsContext = { tz, me: st.me, rules: home?.rules ?? null, now: home?.as_of_at ?? nowIso() };
  // Either flag alone is enough to take every action away.
  const actions = ctx.readOnly || answer.read_only ? NO_ACTIONS : actionsOf(answer, actorOf(st));
  // The head is set before the slower reads below, so title, chips and actions do not wait for
  // quotes and bills.
  setHead(ctx, page, actions);

  // The three do not depend on each other and load side by side. Only the bills have a catch: a
  // rejection from one of the two cards rejects the whole page.
  const [quotes, advance, bills] = await Promise.all([
    quotesCard(ctx, page),
    apaCard(ctx, page),
    // Without them the bills are told as the order knows them.
    answer.bills.length > 0 ? bridge.provOrderBills(ctx.mcId, orderId).catch(() => []) : [],
  ]);
  const lead = orderLead(page, context);
  // One object for both decisionCards and linesCard, which is how the two share the edits made to
  // lines. Two calls would give each its own.
  const edits = lineEdits();
  // True only for an approver whose order has the over-plan warning; the facts card is then drawn
  // compact.
  const isCompact = actions.approve && overPlanBanner(page, context) !== null;
  const drawn = stack(
    { gap: 4, class: 'p6-order' },
    home && muted(asOfLine(home.as_of_at, tz, personOf(st))),
    lead && el('div', { class: 'p6-lead' }, strong(lead.title), el('p', {}, lead.text)),
    banners(page, context, actions.approve),
    receivedCard(page, tz),
    el(
      'div',
      { class: 'p6-columns' },
      stack({ gap: 4 }, factsCard(page, context, isCompact), readinessCard(page), stepsCard(answer.order.state)),
      stack(
        { gap: 4 },
        decisionCards(ctx, page, context, actions, edits),
        quotes,
        moveLineCard(page, context),
        advance,
        nextCard(page, context),
        payCard(ctx, page, bills),
        timelineCard(page, context, bills),
      ),
    ),
    linesCard(page, edits, actions.approve),
  );
  // Runs when the stack is complete, so every card above is already in it.
  keepNumbersIn(drawn);
  return drawn;
}
