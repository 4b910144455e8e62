/** Carrying out a decision that the person took in the inbox, on exactly what the inbox showed them. */
import { refusal } from '#core/base/refusal';
import type { ConfirmationWay } from '#core/identity/payment-key';
import { currentPersonUid } from '#core/identity/session-store';
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { isOnline } from '#core/network/installation';
import { orderNow } from '#core/provisioning/orders/reads';
import { zoneOf } from '#core/provisioning/state';
import { approve } from '#core/provisioning/workflow/approve';
import { step } from '#core/provisioning/workflow/steps';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import type { BillDetail } from '#shared/bills/detail';
import { arrivedBy, CHANGED_AFTER_APPROVAL } from '#shared/bills/words';
import { nowIso } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { integerOrNull, type JsonRecord, record, text, texts, trimmedOrNull } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import { getBill } from '../bills/client';
import { decide as decideBill } from '../to-pay/acts/decide';
import { offline } from '../to-pay/acts/offline';
import { minorOf } from '../to-pay/facts/bill-facts';
import { orderBook } from '../to-pay/facts/orders';
import { keptItem } from './answer';
import { billCautions, orderToSay } from './companies';
import { decideConfirmed, type MoveRefusal } from './decide-move';
import { addToJournal } from './journal';
import type { InboxItem } from './records';

const ORDER_CHANGED = 2892;
const ORDER_UNREADABLE = 2900;

/**
 * Sending back needs a comment and declining needs a note. A bill can only be approved here.
 */
export type InboxDecision =
  | { kind: 'order'; order: string; decision: 'approve' }
  | { kind: 'order'; order: string; decision: 'send-back'; comment: string }
  | { kind: 'bill'; bill: string; decision: 'approve' }
  | { kind: 'move'; move: string; fiscal_year: number; decision: 'apply' }
  | { kind: 'move'; move: string; fiscal_year: number; decision: 'decline'; note: string };

/**
 * `told` can come with the refusal of a bill, which `approveBill` hands on just as it got it.
 */
type Outcome = { ok: true; state: string; via: ConfirmationWay | null } | (MoveRefusal & { told?: string[] });

function idOf(decision: InboxDecision): string {
  if (decision.kind === 'order') return decision.order;
  return decision.kind === 'bill' ? decision.bill : decision.move;
}

/** Null for what the inbox does not take. */
export function inboxDecisionOf(value: unknown): InboxDecision | null {
  // The decision is built anew from the fields that its kind needs, so nothing else that was sent
  // gets through. An order to send back without a comment gives null, as does a move without a
  // fiscal year.
  const { kind, decision, fiscal_year, ...sent }: JsonRecord = record(value);
  const [order, bill, move] = [sent.order, sent.bill, sent.move].map((id) => text(id));
  const [comment, note] = [trimmedOrNull(sent.comment), trimmedOrNull(sent.note)];
  if (kind === 'order' && order) {
    if (decision === 'approve') return { kind, order, decision };
    return decision === 'send-back' && comment ? { kind, order, decision, comment } : null;
  }
  if (kind === 'bill' && bill) return decision === 'approve' ? { kind, bill, decision } : null;
  const year = integerOrNull(fiscal_year);
  if (kind !== 'move' || !move || year === null) return null;
  if (decision === 'apply') return { kind, move, fiscal_year: year, decision };
  return decision === 'decline' && note ? { kind, move, fiscal_year: year, decision, note } : null;
}

/** The person decides on the amount, the currency and the payee that their card names. */
export type OnCard = Pick<InboxItem, 'amount_minor' | 'currency' | 'payee'> & {
  /** What the card says against a bill. */
  cautions?: readonly string[];
  /** The fingerprint of the bill or the order: no card names the account to which it is paid, or its lines. */
  seen?: string | null;
  /** What the person was told to have been paid of a bill, which they approve all the same. */
  told?: readonly string[];
};

/**
 * A missing amount counts as 0 and a missing currency as EUR, on both sides. A card without a
 * currency thus matches an item in EUR, while 1200 against 1250 does not match.
 */
function isAsShown(shown: OnCard, now: OnCard): boolean {
  return (
    (shown.amount_minor ?? 0) === (now.amount_minor ?? 0) &&
    (shown.currency ?? 'EUR') === (now.currency ?? 'EUR') &&
    (shown.payee ?? null) === (now.payee ?? null)
  );
}

/**
 * Some items name a supplier in place of a payee, and the card shows either as the payee.
 */
function onCard({ amount_minor, currency, payee, supplier }: InboxItem): OnCard {
  return { amount_minor, currency, payee: payee ?? supplier };
}

/** Null when the inbox has read something else since the card was drawn. */
function itemShown(uid: string, decision: InboxDecision, card: OnCard | null): InboxItem | null {
  // Without a card there is nothing to compare, and the kept item is taken as it is. The result is
  // also null when the kept inbox belongs to somebody other than the signed-in person.
  const item = keptItem(uid, decision.kind, idOf(decision));
  return item && (!card || isAsShown(card, onCard(item))) ? item : null;
}

function changed(code: number): MoveRefusal {
  return refusal('It has changed since the inbox showed it — refresh the inbox and look again.', code);
}

/**
 * What the person saw is compared in two steps: `itemShown` has held the card against the kept
 * inbox, and this holds the kept item against the order as it is read now. A difference in either
 * step stops the approval.
 */
async function approveOrder(
  primary: number,
  id: string,
  item: InboxItem | null,
  card: OnCard | null,
): Promise<Outcome> {
  const page = await orderNow(primary, id);
  const { order, supplier, fingerprint } = page?.answer ?? {};
  if (!order || !fingerprint) {
    return refusal('The order could not be read — open it in Provisioning.', ORDER_UNREADABLE);
  }
  const now = { amount_minor: order.est_minor, currency: order.currency, payee: supplier?.name };
  if (!item || !isAsShown(onCard(item), now)) return changed(ORDER_CHANGED);
  // The amount, currency and payee can all agree while the lines have changed, which only the
  // fingerprint shows. A card that carries no fingerprint skips this check.
  if (card?.seen && card.seen !== fingerprint) return changed(ORDER_CHANGED);
  // The approval names the fingerprint of the order just read, so it is tied to the content that
  // passed the checks above.
  const answer = await approve(primary, id, { seen: fingerprint });
  if (!answer.ok) return refusal(answer.error, answer.code);
  // An approval can be accepted while the order still waits, which is told apart by `waits` in the
  // answer. `via` is null because no payment key is used for an order.
  return { ok: true, state: 'waits' in answer ? 'waiting' : 'approved', via: null };
}

async function sendBack(primary: number, id: string, comment: string): Promise<Outcome> {
  const answer = await step(primary, id, 'send-back', { comment });
  return answer.ok ? { ok: true, state: 'returned', via: null } : refusal(answer.error, answer.code);
}

/**
 * Writes the approved bill into the journal. The amount is the item's, which `approveBill` has
 * already found equal to the bill's.
 */
function remember(primary: number, { bill, payee, money, channel, createdAt }: BillDetail, item: InboxItem): void {
  const timeZone = zoneOf(primary);
  // One moment serves both the time in the words and `at`, so the two cannot differ.
  const at = nowIso();
  const arrived = createdAt && `${arrivedBy(channel)} ${dayLong(createdAt, timeZone)}`;
  addToJournal({
    mcId: primary,
    kind: 'bill',
    id: bill,
    title: joinPresent([payee.name || item.payee || 'A bill', money.invoiceNumber]),
    sub: joinPresent([arrived, money.due && `due ${dayLong(money.due, timeZone)}`]),
    amount_minor: item.amount_minor ?? 0,
    currency: item.currency || money.currency || 'EUR',
    state: joinPresent(['Approved', timeIn(at, timeZone)]),
    tone: 'ok',
    at,
    mine_asked: false,
  });
}

/**
 * The bill is read anew and has to pass every check before `decideBill` is called. The person is
 * therefore not asked to confirm a bill that differs from their card.
 */
async function approveBill(
  primary: number,
  id: string,
  item: InboxItem | null,
  what: string,
  card: OnCard | null,
): Promise<Outcome> {
  const read = await getBill(primary, id);
  if (!read.ok) return refusal(read.error, read.code);
  const { payee, money, fingerprint } = read.bill;
  const now = { amount_minor: minorOf(money.amount), currency: money.currency, payee: payee.name };
  if (!item || !isAsShown(onCard(item), now)) return changed(CHANGED_AFTER_APPROVAL);
  if (card?.seen && card.seen !== fingerprint) return changed(CHANGED_AFTER_APPROVAL);
  // The order book is needed for the cautions and for the question about an order, so it is read
  // only once the cheaper comparisons have passed.
  const orders = await orderBook(primary);
  const said = card?.cautions;
  // Only a caution that the card did not show stops the approval. With A on the card and A and B
  // now, the person has to look again; with A and B on the card and only A now, it goes on.
  const isToldAll = !said || billCautions(primary, read.bill, orders).every((each) => said.includes(each));
  if (!isToldAll) return changed(CHANGED_AFTER_APPROVAL);
  // A bill that may be from an order waits until somebody has said whether it is.
  const lack = orderToSay(read.bill, orders);
  if (lack) return refusal(lack);
  const [seen, told] = [fingerprint ?? '', texts(card?.told)];
  const answer = await decideBill(primary, id, { decision: 'approve', reason: null, what, seen, told });
  if (!answer.ok) return answer;
  // Only an approval that went through gets into the journal.
  remember(primary, read.bill, item);
  return answer;
}

async function decideMove(
  primary: number,
  decision: Extract<InboxDecision, { kind: 'move' }>,
  item: InboxItem | null,
  what: string,
): Promise<Outcome> {
  const amountMinor = integerOrNull(item?.amount_minor);
  // Without an amount `decideConfirmed` would go to the service with no prompt, so the inbox
  // refuses here instead. A card that no longer matches ends here too, as its item is null.
  if (amountMinor === null) return refusal('The move could not be read — refresh the inbox.');
  const note = decision.decision === 'decline' ? decision.note : null;
  const { fiscal_year: fiscalYear, move } = decision;
  return decideConfirmed(primary, { fiscalYear, move, decision: decision.decision, note, amountMinor }, what);
}

/** `what` is what the person is asked to confirm. An order needs no confirmation. */
export async function decide(
  mcId: number,
  decision: InboxDecision,
  what: string,
  card: OnCard | null,
): Promise<Outcome> {
  const primary = primaryOf(mcId);
  const uid = companyUidOf(primary);
  if (!uid || !currentPersonUid()) return refusal(SIGN_IN_FIRST);
  if (!isOnline()) return offline('decisions go');
  const item = itemShown(uid, decision, card);
  if (decision.kind === 'bill') return approveBill(primary, decision.bill, item, what, card);
  if (decision.kind === 'move') return decideMove(primary, decision, item, what);
  // Bills and moves have returned by now, so only an order is left, and after this line only one
  // to send back, which is why `comment` can be read below.
  if (decision.decision === 'approve') return approveOrder(primary, decision.order, item, card);
  return sendBack(primary, decision.order, decision.comment);
}
