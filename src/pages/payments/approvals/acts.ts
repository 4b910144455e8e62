/** Deciding what waits in the inbox. */
import type { InboxDecision } from '#core/payments/inbox/decide';
import { firstName } from '#pages/budget/words/people';
import { orRefusal, refusalWords, wasCanceled } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { promptText } from '#pages/kit/sheets/prompt';
import { toast } from '#pages/kit/toast';
import { getRoute, navigate, type RouteParams } from '#pages/navigation/routes';
import { nowIso } from '#shared/clock';
import { FEW_QUOTES, OVER_PLAN } from '#shared/provisioning/order/approval';
import { isOneOf } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { approveUnlessPaid } from '../to-pay/bill-payments';
import type { InboxCard } from './model/cards';
import { askerOf, yearOf } from './move-detail';

export type ActionId = InboxCard['actions'][number]['id'];

/**
 * One object is shared by reference, so that a change of busy in approve is seen by the next call
 * of act.
 */
export interface Deciding {
  /** While a decision is sent, the other buttons do nothing. */
  busy: boolean;
  /** Reads the inbox again. */
  after(): Promise<void>;
}

/** An order over its plan needs a reason or a move, and one above the limit two quotes: both are given on its page. */
const NEEDS_ITS_PAGE = [OVER_PLAN, FEW_QUOTES];
const KEY_WORDS = { touch_id: ' · Touch ID', passkey: ' · passkey' };

/** What the person confirms. */
export function actWords({ kind, title, sub, amount_minor, currency }: InboxCard, action: ActionId): string {
  // The amount is in minor units; money2 writes it with its currency.
  const amount = money2(amount_minor, currency);
  if (kind === 'bill') return `approve the bill of ${title} for ${amount} — approving never pays`;
  if (kind === 'order') return `${action === 'send-back' ? 'send back' : 'approve'} ${title}`;
  // The part before the first " · " names the two lines: "Travel → Events · May" gives "Travel →
  // Events".
  return `${action === 'decline' ? 'decline' : 'apply'} the move of ${amount} (${sub.split(' · ')[0]})`;
}

/**
 * Builds the approving decision for each kind of card. A move is "applied", not "approved", and
 * needs its fiscal year besides its id.
 */
function approvalOf(card: InboxCard): InboxDecision {
  const { kind, id } = card;
  if (kind === 'order') return { kind, order: id, decision: 'approve' };
  if (kind === 'bill') return { kind, bill: id, decision: 'approve' };
  return { kind, move: id, fiscal_year: yearOf(card), decision: 'apply' };
}

/**
 * Sends the decision together with the sentence to confirm and the facts that were on the card, so
 * the receiver has what the person was looking at. The argument told is filled only by approve,
 * from what approveUnlessPaid hands back.
 */
function decide(card: InboxCard, action: ActionId, decision: InboxDecision, told?: string[]) {
  const { mcId, amount_minor, currency, payee, cautions, seen } = card;
  const shown = { amount_minor, currency, payee, cautions, seen, told };
  return orRefusal(bridge.inboxDecide(mcId, decision, actWords(card, action), shown));
}

function open({ mcId }: InboxCard, module: string, params: RouteParams): void {
  navigate({ mcId, module, params });
}

/** The page on which an order or a bill is read in full. */
export function visit(card: InboxCard): void {
  if (card.kind === 'order') open(card, 'provisioning', { order: card.id });
  else open(card, 'topay', { bill: card.id });
}

async function approve(card: InboxCard, deciding: Deciding): Promise<void> {
  // Set before the first await, so a second press finds it and act ignores it. The finally block
  // clears it on refusals and thrown errors too; otherwise the inbox would stay locked.
  deciding.busy = true;
  try {
    const answer = await approveUnlessPaid((told) => decide(card, 'approve', approvalOf(card), told));
    if (!answer.ok) {
      // Whoever has gone elsewhere meanwhile is told, and not taken away from there.
      const isHere = getRoute().module === 'approvals';
      // These two refusals can be settled on the order's page, so the person is taken there
      // instead of getting a toast.
      if (isHere && card.kind === 'order' && isOneOf(answer.code, NEEDS_ITS_PAGE)) {
        return visit(card);
      }
      // A refusal without words passes in silence.
      const words = refusalWords(answer);
      return words ? toast(words, { tone: 'error' }) : undefined;
    }
    const done =
      card.kind === 'move'
        ? 'Move applied'
        : `${card.title} approved${answer.state === 'waiting' ? ' — a second person must approve it too' : ''}`;
    toast(`${done}${answer.via ? KEY_WORDS[answer.via] : ''}`);
    // Awaited while still busy, so the buttons stay off until the inbox was read again.
    await deciding.after();
  } finally {
    deciding.busy = false;
  }
}

async function sendBack(card: InboxCard, { after }: Deciding): Promise<void> {
  await promptText({
    title: `Send back ${card.title}`,
    label: 'What to change',
    message: 'The person who asked reads it on the order; nothing is sent to the supplier.',
    multiline: true,
    required: true,
    confirmLabel: 'Send back',
    async onSubmit(comment) {
      const answer = await decide(card, 'send-back', { kind: 'order', order: card.id, decision: 'send-back', comment });
      // The refusal is returned to the prompt and not shown as a toast, and the inbox is not read
      // again.
      if (!answer.ok) return answer.error;
      toast(`${card.title} sent back`);
      // Not awaited, so the prompt need not wait for the inbox.
      void after();
    },
  });
}

/** Whole amounts are told without their cents. */
function shortAmount({ amount_minor, currency }: InboxCard): string {
  // Only an ending ".00" is cut: "1,200.00" becomes "1,200", while "1,200.50" stays whole.
  return money2(amount_minor, currency).replace(/\.00$/, '');
}

/**
 * Makes the words of the decline prompt. When askerOf finds who asked, they name that person and
 * both lines; otherwise they fall back on the card's own sub line.
 */
export function declineWords(card: InboxCard) {
  const asked = askerOf(card.id);
  const amount = shortAmount(card);
  // From "Travel → Events" this takes "Travel", the line that keeps the money. Without an arrow it
  // is empty, and the sentence says "its line".
  const named = card.sub.includes(' → ') ? card.sub.split(' → ')[0]?.trim() : '';
  const stays = `the ${amount} stays on ${asked?.from || named || 'its line'}`;
  const title = `Decline the ${amount} move?`;
  if (!asked) {
    const message = `${amount} · ${card.sub}. The person who asked is told; ${stays}. Touch ID confirms it.`;
    return { title, label: 'Why', message };
  }
  const asker = firstName(asked.name);
  const at = nowIso();
  // Written in the asker's time zone, because it previews what the moves list will read.
  const now = dayTime(at, asked.tz);
  return {
    title,
    label: `A note for ${asker}`,
    message: `${amount} · ${asked.from} → ${asked.to} · asked by ${asked.name}, ${asked.when}. ${asker} is told; ${stays}. After it the moves list reads “Declined · ${now}”. Touch ID confirms it.`,
  };
}

async function decline(card: InboxCard, { after }: Deciding): Promise<void> {
  await promptText({
    ...declineWords(card),
    multiline: true,
    required: true,
    confirmLabel: 'Decline…',
    async onSubmit(note) {
      const move = { kind: 'move', move: card.id, fiscal_year: yearOf(card) } as const;
      const answer = await decide(card, 'decline', { ...move, decision: 'decline', note });
      // Cancelling the confirmation is no failure, so it gets a calm sentence that says nothing
      // went out.
      if (!answer.ok) return wasCanceled(answer) ? 'Not confirmed — nothing was sent.' : answer.error;
      toast('Move declined');
      void after();
    },
  });
}

/**
 * The single entry for a card's buttons. Approving, sending back and declining are carried out
 * here, while asking about or rejecting a bill only opens its page with the action in the route.
 */
export function act(card: InboxCard, action: ActionId, deciding: Deciding): unknown {
  if (deciding.busy) return;
  switch (action) {
    case 'ask':
    case 'reject':
      return open(card, 'topay', { bill: card.id, act: action });
    case 'send-back':
      return sendBack(card, deciding);
    case 'decline':
      return decline(card, deciding);
    case 'approve':
    case 'apply':
      return approve(card, deciding);
  }
}
