/** The cards of an order's page that tell and do not ask. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { headlineAmount } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { type Step, stepRow, timeline } from '#pages/kit/steps';
import { table } from '#pages/kit/table';
import { mono, muted, strong, toned } from '#pages/kit/text';
import { navigate } from '#pages/navigation/routes';
import { bareBill } from '#shared/provisioning/ids';
import { ORDER_ENDS, stateWords } from '#shared/provisioning/order/states';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { checkLine } from '../kit/marks';
import { shortNote } from '../orders/words';
import { type PayWords, payWords } from './pay-words';
import { sum, type WordsContext } from './words/context';
import { compactFacts, type OrderFact, orderFacts, readinessWords } from './words/facts';
import { happened, type OrderBillFacts } from './words/history';
import { moveLineWords } from './words/move';
import { apaWords, nextWords, stepsOf } from './words/next';
import { receivedWords } from './words/received';

type MaybeCard = HTMLElement | null;

/**
 * A missing text passes through as it is, so that no empty muted element is made for it.
 */
function note(text: string | null): Content {
  return text && muted(text);
}

/**
 * The record must name every mark that a fact can have: a new mark without an entry here does not
 * compile.
 */
const MARKED: Record<NonNullable<OrderFact['mark']>, (value: string) => HTMLElement> = {
  rose: (value) => toned('accent', value),
  mono,
  big: (value) => headlineAmount(value, { inline: true }),
};

function factsList(facts: readonly OrderFact[]): HTMLElement {
  return keyValues(facts.map(({ label, value, mark }) => [label, mark ? MARKED[mark](value) : value] as const));
}

/** `compact` leaves what an approver of an order over plan needs. */
export function factsCard(page: OrderDetail, context: WordsContext, compact: boolean): HTMLElement {
  const { order, check, approver, supplier, receipts } = page.answer;
  // The full card and the compact one start from the same facts; `compactFacts` then picks from
  // them, so a new fact belongs in `orderFacts`.
  const facts = orderFacts(page, context);
  // While somebody decides, their card shows the check; later that of the advance does, until the goods have come.
  const isToldBeside = order.state === 'submitted' ? approver : order.funding === 'apa' && receipts.length === 0;
  const hasEnded = isOneOf(order.state, ORDER_ENDS);
  // The check is left out when another card tells it or the order has ended. A submitted order
  // with an approver shows none here; an order paid from an advance shows it again from its first
  // receipt on.
  const checked = !isToldBeside && !hasEnded && check && checkLine(check.label, check.level, shortNote(check));
  if (!compact) return card({ title: 'Order' }, factsList(facts), checked);
  const size = joinPresent([plural(order.lines.length, 'line'), supplier?.name ?? 'No supplier yet']);
  const estimate = stack({ gap: 1 }, headlineAmount(sum(page, order.est_minor)), muted(size));
  return card({ title: 'Order' }, estimate, factsList(compactFacts(facts)), checked);
}

export function readinessCard(page: OrderDetail): MaybeCard {
  const words = readinessWords(page);
  // A note alone does not make a card: there must be a row or a chip for it to explain.
  if (!words || (words.rows.length === 0 && !words.chip)) return null;
  return card(
    { title: 'Readiness', chips: words.chip && chip(words.chip, 'warn') },
    keyValues(words.rows),
    note(words.note),
  );
}

export function moveLineCard(page: OrderDetail, context: WordsContext): MaybeCard {
  const words = moveLineWords(page, context);
  if (!words) return null;
  const lines = words.rows.map(({ label, tone, text }) => checkLine(label, tone, text));
  return card({ title: words.title }, lines, note(words.note));
}

/**
 * Needs the bare state and not the page, since the steps and the closing chip both follow from it.
 */
export function stepsCard(state: string): HTMLElement {
  const { title, steps } = stepsOf(state);
  // Translates the words of `stepsOf` into those of the step row, where `now` is called `current`.
  const states = { done: 'done', now: 'current', todo: 'todo' } as const;
  const row = steps.map((step, index) => ({
    label: step.label,
    state: states[step.state],
    number: String(index + 1),
  }));
  // Gives false while the order is still under way, and then the card has no chip. Among the ends,
  // a rejection alone is marked as bad.
  const end = isOneOf(state, ORDER_ENDS) && chip(stateWords(state), state === 'rejected' ? 'bad' : 'neutral');
  return card({ title, chips: end, class: 'p6-steps' }, stepRow('The order’s steps', row));
}

export function nextCard(page: OrderDetail, context: WordsContext): MaybeCard {
  const words = nextWords(page, context);
  if (!words) return null;
  // A row without a detail keeps its bold words and gets no second line.
  const rows = words.rows.map(([what, detail]) => el('div', {}, strong(what), detail && el('div', {}, muted(detail))));
  return card({ title: words.title }, rows, note(words.note));
}

/** The advance from which the order is paid. */
export async function apaCard(ctx: ProvContext, page: OrderDetail): Promise<MaybeCard> {
  const { order } = page.answer;
  // Returns before the charter is asked for, so orders with other funding cost no call.
  if (order.funding !== 'apa') return null;
  const period = order.for?.period ?? null;
  // Without the charter the card says what the order alone tells.
  const trip = period ? await bridge.provCharter(ctx.mcId, period).catch(() => null) : null;
  // A call that throws and an answer that is not ok both end as null here, so a failed read costs
  // the card some facts but does not break the page.
  const words = apaWords(page, trip?.ok ? trip.detail : null, ctx.ccy());
  if (!words) return null;
  const { check } = words;
  // Without a period there is no single charter to open, so the link leads to the list of trips.
  const open = () => (period ? ctx.go('charter', { period }) : ctx.go('trips'));
  return card(
    { title: words.title },
    check && checkLine(check.label, check.level, check.note),
    keyValues(words.rows),
    linkButton(words.link, open),
    note(words.note),
  );
}

function billLink({ mcId }: ProvContext, { text, bill }: { text: string; bill: string }): HTMLElement {
  return linkButton(text, () => navigate({ mcId, module: 'topay', params: { bill: bareBill(bill) } }));
}

function payContent(ctx: ProvContext, words: PayWords): Content {
  if (words.kind === 'proforma') {
    const isNow = words.steps.findIndex(({ done }) => !done);
    const steps = words.steps.map(({ done, title, sub, link }, index): Step => {
      const waits = index === isNow ? 'current' : 'todo';
      return { label: title, state: done ? 'done' : waits, detail: [sub, link && el('div', {}, billLink(ctx, link))] };
    });
    return timeline(words.title, steps);
  }
  // Each bill gets its own stack, in the order in which `payWords` gives them. The amount and the
  // rows may be missing; the link to the bill always stands.
  return words.bills.map(({ amount, sub, rows, link }) =>
    stack(
      { gap: 2 },
      amount && headlineAmount(amount),
      muted(sub),
      rows.length > 0 && keyValues(rows),
      billLink(ctx, link),
    ),
  );
}

export function payCard(ctx: ProvContext, page: OrderDetail, bills: readonly OrderBillFacts[]): MaybeCard {
  // `payWords` alone decides whether there is anything to tell about paying; its null goes
  // straight through as no card.
  const words = payWords(page, bills, ctx.tz());
  return words && card({ title: words.title }, payContent(ctx, words), note(words.note));
}

export function receivedCard(page: OrderDetail, zone: string | null): MaybeCard {
  // The words also bring the credit's total, which the table shows in its total row under the
  // column of credits.
  const words = receivedWords(page, zone);
  if (!words) return null;
  return card(
    { title: words.title },
    table({
      label: words.title,
      rows: words.rows,
      columns: [
        { title: '#', cell: ({ n }) => (n === null ? '' : String(n)), width: 44 },
        { title: 'Line', cell: ({ item }) => item, wrap: true, total: 'Credit asked' },
        { title: 'What happened', cell: ({ what }) => what, wrap: true },
        { title: 'State', cell: ({ state }) => chip(state, state === 'As ordered' ? 'ok' : 'warn') },
        { title: 'Credit', cell: ({ credit }) => credit, numeric: true, total: words.credit },
      ],
    }),
    keyValues(words.facts),
  );
}

function quotesLine({ answer: { quotes, order } }: OrderDetail): string | null {
  if (quotes.length === 0) return null;
  const each = quotes.map(({ state, amount_minor, currency }) => {
    // The loose comparison catches undefined as well as null, while a quote of 0 is still written
    // as money. A quote without a currency of its own is taken to be in the order's.
    const amount = amount_minor == null ? null : money2(amount_minor, currency || order.currency);
    // A quote without an amount shows its state alone, with spaces for underscores.
    return joinPresent([(state ?? '').replaceAll('_', ' '), amount], ' ');
  });
  return `${plural(quotes.length, 'quote')}: ${joinPresent(each)}`;
}

/** The story of the order. */
export function timelineCard(page: OrderDetail, context: WordsContext, bills: readonly OrderBillFacts[]): HTMLElement {
  const steps = happened(page, context, bills).map(({ words, at, when }): Step => {
    // Only a delivery has a window, which may pass before anything comes.
    const isAwaited = when !== undefined && page.answer.receipts.length === 0;
    // An event is to come when its time lies after `context.now`, or when it has a window and no
    // receipt exists yet. One with neither a time nor a window counts as done. Comparing parsed
    // times keeps this right for texts written with different offsets.
    const isToCome = isAwaited || (at !== null && Date.parse(at) > Date.parse(context.now));
    // The window goes before the time where an event has both.
    return { label: words, state: isToCome ? 'todo' : 'done', detail: when ?? (at && dayTime(at, context.tz)) };
  });
  return card({ title: 'What happened' }, timeline('What happened', steps), note(quotesLine(page)));
}
