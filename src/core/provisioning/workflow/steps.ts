/** The steps of an order that only the service takes, because other people hear of them. */
import { refusal } from '#core/base/refusal';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { unique } from '#shared/collections';
import { isDay, MINUTE_MS } from '#shared/days';
import { currencyOf } from '#shared/provisioning/order/rules';
import { assertStep, UNDELIVERED } from '#shared/provisioning/order/states';
import type { QuoteBody } from '#shared/provisioning/records';
import { LONGEST_NOTE, MARK_SENT_HOWS } from '#shared/provisioning/vocabulary';
import {
  clippedOrNull,
  isKeyOf,
  isOneOf,
  type JsonRecord,
  record,
  recordOrNull,
  records,
  text,
  textOrNull,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { askQuotes, chooseQuote, orderStep } from '../client/routes';
import { send } from '../client/transport';
import { applyAnswer } from '../store/appliers';
import { orderOf, quotesOf, waitingSheets } from '../store/records';
import { CODES, demand, isMoment, sendWaiting, storedOrder, whileOn } from './guards';

/** From the page's name to the order's. */
const STEPS = {
  'send-back': 'send_back',
  reject: 'reject',
  send: 'send',
  'supplier-reply': 'supplier_reply',
  confirm: 'confirm',
  cancel: 'cancel',
} as const;
export type StepName = keyof typeof STEPS;

const MOST_SUPPLIERS_ASKED = 5;
/**
 * A page's clock may run a little ahead of this one, so a time of sending up to five minutes from
 * now still passes.
 */
const CLOCK_SLACK_MS = 5 * MINUTE_MS;

export interface MarkSent {
  how: string;
  /** The day and time on board, from which the page made `at_iso`. Only that travels. */
  on?: string | null;
  at?: string | null;
  at_iso?: string | null;
  note?: string | null;
}

/** An answer holds the order itself, or the order's page with the order in it. */
function applyOrderOf(mcId: number, answered: JsonRecord): JsonRecord {
  const order = recordOrNull(answered.order) ?? answered;
  // The order is stored before it is handed back, so a caller can read on in the very order that
  // was applied.
  applyAnswer(mcId, order);
  return order;
}

/**
 * Gives the words to refuse with, or null when nothing is missing. Only `send-back` is judged by
 * its comment. `reject` needs a reason in any state, `cancel` only while the order's state is
 * among `UNDELIVERED`, and the other steps need none. Blank text counts as missing.
 */
function missingWords(name: StepName, state: string, { comment, reason }: JsonRecord): string | null {
  if (name === 'send-back') return trimmedOrNull(comment) ? null : 'Say what to change — the chef reads it';
  if (trimmedOrNull(reason)) return null;
  if (name === 'reject') return 'Say why it is rejected';
  return name === 'cancel' && isOneOf(state, UNDELIVERED) ? 'Say why it is cancelled' : null;
}

export function step(mcId: number, qzid: string, name: string, body: JsonRecord) {
  return whileOn(mcId, async () => {
    await sendWaiting(mcId, qzid);
    // Read only after the waiting changes have gone out, so that the step is judged by the state
    // they leave behind.
    const order = storedOrder(mcId, qzid).body;
    // This has to precede the lookup in `STEPS`, which has no entry for other names. The rules of
    // the order take the looked-up name, such as `send_back`, while the service is sent the page's
    // own, `send-back`.
    demand(isKeyOf(name, STEPS), 'That is not a step of an order', CODES.wrongState);
    assertStep(order, STEPS[name]);
    const missing = missingWords(name, order.state, body);
    if (missing) return refusal(missing, CODES.reasonMissing);
    const answer = await orderStep(mcId, qzid, name, body);
    if (!answer.ok) return answer;
    // Only an accepted step touches the stored order. After a refusal it stays as it was.
    applyOrderOf(mcId, answer.order);
    return { ok: true } as const;
  });
}

/** For an order that reached its supplier some other way. */
export function markSent(mcId: number, qzid: string, { how, on, at, at_iso, note }: MarkSent) {
  return whileOn(mcId, async () => {
    demand(isOneOf(how, MARK_SENT_HOWS), 'Say how it was sent');
    demand(!on || isDay(on), 'Not a day');
    // Hours need two digits: 09:05 and 23:59 pass, 9:05 and 24:00 don't.
    demand(!at || /^([01]\d|2[0-3]):[0-5]\d$/.test(at), 'Not a time');
    demand(!at_iso || isMoment(at_iso), 'Not a time');
    // At 12:00 a time of 12:05 passes and 12:06 is refused. The check above comes first because
    // text that is no time parses to NaN, which would fail here with the wrong words.
    demand(!at_iso || Date.parse(at_iso) <= now() + CLOCK_SLACK_MS, 'When it was sent, not a time to come');
    await sendWaiting(mcId, qzid);
    const { state } = storedOrder(mcId, qzid).body;
    // The next check would refuse a sent order too, but with words that don't tell that it has
    // gone out already.
    demand(state !== 'sent', 'The order was sent already', CODES.wrongState);
    demand(state === 'approved', 'Only an approved order is marked as sent', CODES.wrongState);

    const words = clippedOrNull(note, LONGEST_NOTE);
    // This is the ordinary `send` step, set apart by `marked`. A time or note that is empty is
    // left out altogether rather than sent as null.
    const mark = { via: [how], marked: true, ...(at_iso && { at: at_iso }), ...(words && { note: words }) };
    const answer = await orderStep(mcId, qzid, 'send', mark);
    if (!answer.ok) return answer;
    // What the page is told comes from the order as the service returned it. `how` stands in only
    // when that has no list of ways.
    const sent = record(applyOrderOf(mcId, answer.order).send);
    return { ok: true, via: Array.isArray(sent.via) ? texts(sent.via) : [how], at: textOrNull(sent.at) } as const;
  });
}

export function quotesAsk(
  mcId: number,
  qzid: string,
  asked: string[],
  options: { notify: boolean; by: string | null },
) {
  return whileOn(mcId, async () => {
    const { notify, by } = options;
    // Repeats go before the count, so six names with one given twice are five suppliers and pass.
    const suppliers = unique(asked);
    demand(suppliers.length > 0, 'Choose at least one supplier');
    demand(suppliers.length <= MOST_SUPPLIERS_ASKED, 'Up to five suppliers');
    demand(!by || isDay(by), 'Not a day to quote by');
    // One of the suppliers may have just been added.
    await sendWaiting(mcId);
    const answer = await askQuotes(mcId, qzid, { suppliers, notify, ...(by && { by }) });
    if (!answer.ok) return answer;
    // Here the order may be absent from a good answer, and then the stored one is left alone.
    if (answer.order) applyOrderOf(mcId, answer.order);
    const emailed = records(answer.emailed).map(({ supplier, to, sent }) => ({
      supplier: text(supplier),
      to: trimmedOrNull(to),
      sent: sent === true,
    }));
    return { ok: true, quotes: answer.quotes.length, emailed } as const;
  });
}

/** Its amount becomes the order's estimate, which would take pounds for euros. */
function demandOneCurrency(mcId: number, { currency, for: of }: QuoteBody): void {
  const order = orderOf(mcId, of?.order ?? '')?.body;
  // The quote's currency is put in capitals first, so `eur` matches an order in `EUR`. If either
  // currency is unknown there is nothing to compare, and the choice goes on.
  const [quoted, ordered] = [currency?.toUpperCase(), order && currencyOf(order)];
  const isComparable = !quoted || !ordered || quoted === ordered;
  const way = 'Under “Edit…” choose its supplier and type the prices, then submit the order';
  demand(isComparable, `The quote is in ${quoted} and the order in ${ordered}. ${way}`);
}

/** The service judges whether the choice needs a reason. */
export function quoteChoose(mcId: number, quote: string, why: unknown) {
  return whileOn(mcId, async () => {
    const reason = clippedOrNull(why, LONGEST_NOTE);
    // A quote that isn't stored here is no error: the currency check is skipped, no order is named
    // for the sending, and the service decides on the quote's id alone.
    const chosen = quotesOf(mcId).find(({ qzid }) => qzid === quote)?.body;
    if (chosen) demandOneCurrency(mcId, chosen);
    await sendWaiting(mcId, chosen?.for?.order);
    const answer = await chooseQuote(mcId, quote, reason ? { reason } : {});
    if (!answer.ok) return answer;
    applyOrderOf(mcId, answer.order);
    return { ok: true } as const;
  });
}

/** Has the service draft a charter's order from what its guests like. */
export function fromPrefs(mcId: number, period: string) {
  return whileOn(mcId, async () => {
    await sendWaiting(mcId);
    // What a guest must not have may be on a sheet that the service lacks.
    const isBehind = waitingSheets(mcId, period).length > 0;
    if (isBehind) return refusal(`A sheet of this trip has not reached ${SERVICE_NAME} yet — try again when it has`);
    const read = (data: JsonRecord) => ({ order: record(data.order), words: trimmedOrNull(data.words) });
    const answer = await send(mcId, 'POST', 'prov/orders/from-prefs', { period }, read);
    if (!answer.ok) return answer;
    // Without an id the order can't be found again, so it is refused before anything is stored.
    const qzid = textOrNull(answer.order.qzid);
    if (!qzid) return refusal(`${SERVICE_NAME} built no order`);
    // An order that comes without a revision is stored as revision 1. One that has a revision
    // keeps it, even 0.
    applyAnswer(mcId, { ...answer.order, rev: answer.order.rev ?? 1 });
    return { ok: true, qzid, words: answer.words } as const;
  });
}
