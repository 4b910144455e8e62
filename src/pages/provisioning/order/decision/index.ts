/** The card on which an approver decides about a submitted order. */
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, type Content, el, fill } from '#pages/kit/el';
import { field, textArea } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { bareUid } from '#shared/provisioning/ids';
import { approvedMinor, OVER_PLAN, TOO_FEW_QUOTES } from '#shared/provisioning/order/approval';
import { isOverPlan } from '#shared/provisioning/order/check';
import { isAboveApproval, MOVED_ON } from '#shared/provisioning/order/states';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../../frame/context';
import { done, failed } from '../../kit/answers';
import { checkLine } from '../../kit/marks';
import { waitsFor } from '../../orders/words';
import { nameOf } from '../../words/people';
import type { OrderActions } from '../actions';
import { editedTotal, type LineEdits } from '../lines-card';
import { type OrderDetail, sum, type WordsContext } from '../words/context';
import { decisionWords } from '../words/decision';
import { type Deciding, forgetChoice, overPlanQuestion, type Question } from './over-plan';
import { openReject, openSendBack } from './refusal';

/**
 * The fallback also stands in for an empty number, so a message never begins with a blank.
 */
function orderName({ answer: { order } }: OrderDetail): string {
  return order.number || 'The order';
}

/**
 * The question for an order that its check does not put over plan. It asks for nothing, so its
 * `grounds` never holds the approval back.
 */
function plainQuestion({ page, context }: Deciding): Question {
  const { check, who, landed, send } = decisionWords(page, context, true);
  return {
    title: 'Your decision',
    content: [
      check && checkLine(check.label, check.level, check.note),
      who && keyValues([['Who decides', who]]),
      landed && muted(landed),
      send && muted(send),
    ],
    label: () => 'Approve',
    grounds: () => ({ reason: null, move: null }),
  };
}

/** For technical work that should have gone out for quotes. `reason` is null while none is needed. */
function quotesQuestion({ answer: { approver, order } }: OrderDetail): {
  content: Content;
  reason: HTMLTextAreaElement | null;
} {
  const quotes = approver?.quotes;
  if (!quotes?.applies) return { content: null, reason: null };
  // A reason already stored on the order is enough, and the approver is not asked for it again.
  const isMissing = quotes.needs_reason && !order.quote_reason;
  const words = joinPresent([
    `${quotes.received} of ${quotes.wanted} quotes received`,
    isMissing && 'fewer than two: say why it goes ahead without them',
  ]);
  const reason = isMissing ? textArea({ label: 'Why it goes ahead without quotes', rows: 2 }) : null;
  // The count of quotes is shown even when no reason is needed; the field is added just when one
  // is.
  return { content: [muted(words), reason && field('Why without quotes', reason)], reason };
}

function editedNote({ page, edits }: Deciding): HTMLElement {
  // The `status` role lets a screen reader tell the new total while the focus stays in the
  // quantity field.
  const note = el('div', { class: 'k-muted', role: 'status', hidden: '' });
  edits.onEdit(() => {
    const count = edits.quantities.size;
    const total = sum(page, editedTotal(page, edits));
    // Hides the note again once no changed quantity is left in the map.
    note.hidden = count === 0;
    note.textContent = `${plural(count, 'line')} changed · new total ${total} · checked again as you approve`;
  });
  return note;
}

function editsToSend({ quantities }: LineEdits) {
  return [...quantities].map(([n, qty_milli]) => (qty_milli === 0 ? { n, remove: true } : { n, qty_milli }));
}

/** What the order was approved for before its supplier changed it, or who has approved it while a second must. */
function earlierApproval({ answer: { order, approver }, people }: OrderDetail): Content {
  // An empty list joins to an empty text and no approver gives undefined; both drop the sentence
  // below. A person whose name is not found is still counted, as “somebody”.
  const first = approver?.approved_by.map((person) => nameOf(people, person) ?? 'somebody').join(' and ');
  return [
    isAboveApproval(order) &&
      muted(
        `Approved for ${money2(approvedMinor(order), order.currency)}. The supplier now asks for ${money2(order.est_minor, order.currency)}.`,
      ),
    first && muted(`Approved by ${first}. It goes ahead with your approval.`),
  ];
}

function decisionCard(deciding: Deciding, actions: OrderActions): HTMLElement {
  const { ctx, page, edits } = deciding;
  const { order, fingerprint } = page.answer;
  // Reads `question` and `approveButton`, which are declared further down, so it may run only once
  // both exist. That holds as long as `overPlanQuestion` calls it on a choice and not while it
  // builds the question.
  const relabel = () => setButtonLabel(approveButton, question.label());
  const question = isOverPlan(page.answer.check) ? overPlanQuestion(deciding, relabel) : plainQuestion(deciding);
  const approveButton = button(question.label(), { kind: 'primary', onClick: approve });
  const quotes = quotesQuestion(page);
  // Larger quantities may take the order over plan, and only the core's check tells.
  const laterReason = textArea({ label: 'Reason for approving over plan' });
  const later = el('div');

  async function approve(): Promise<void> {
    const grounds = question.grounds();
    // Null means that the question has already told the person what is missing.
    if (!grounds) return;
    const quoteReason = quotes.reason?.value.trim() || null;
    // The later field counts only where the question itself gave no reason, as with a move or an
    // order that was within plan when the card was drawn.
    const reason = grounds.reason ?? (laterReason.value.trim() || null);
    // Either reason will do: one for going over plan also lets the order pass without a word about
    // the quotes.
    if (quotes.reason && !quoteReason && !reason) {
      quotes.reason.focus();
      return toast(TOO_FEW_QUOTES, { tone: 'error' });
    }
    // `seen` carries the fingerprint of the answer from which this card was drawn, and the edits
    // are read now, so quantities typed after the card was drawn go along.
    const answer = await bridge.provApprove(ctx.mcId, order.qzid, {
      seen: fingerprint,
      reason,
      move: grounds.move,
      quote_reason: quoteReason,
      lines: editsToSend(edits),
    });
    if (failed(answer, 'Not approved')) {
      // The page showed no overrun but the core found one. The reason's field appears, and the
      // next press of the same button sends what is typed there. Where the page already showed it,
      // the question has its own field.
      if (answer.code === OVER_PLAN && !isOverPlan(page.answer.check)) {
        fill(later, field('Reason', laterReason));
        // Must follow `fill`, since an element outside the document cannot take the focus.
        laterReason.focus();
      } else if (isOneOf(answer.code, MOVED_ON)) {
        // A quantity that was typed would keep the page from following what others do.
        ctx.paint();
      }
      return;
    }
    // Done after success alone, so that a refused attempt leaves the choice as it was.
    forgetChoice(ctx);
    // A wait for a second person is told before a move that waits for the manager. If neither
    // applies this is false, and the message ends after “approved”.
    const then =
      'waits' in answer
        ? 'a second person must approve it'
        : answer.move_state === 'asked' && 'the move waits for the manager';
    // Being queued goes before the rest.
    await done(ctx, joinPresent([`${orderName(page)} approved`, 'queued' in answer ? 'sends when online' : then]));
  }

  return card(
    {
      title: question.title,
      footer: [...refusalButtons(ctx, page, actions), approveButton],
    },
    earlierApproval(page),
    question.content,
    quotes.content,
    later,
    editedNote(deciding),
  );
}

/**
 * Steps that are not offered leave false in the list in place of a button.
 */
function refusalButtons(ctx: ProvContext, page: OrderDetail, actions: OrderActions): readonly Child[] {
  return [
    actions.send_back && button('Send back…', { onClick: () => openSendBack(ctx, page) }),
    actions.reject && button('Reject…', { kind: 'caution', onClick: () => openReject(ctx, page) }),
  ];
}

/** For whoever cannot approve it, or has done so already and may take it back. */
function waitingCard(
  ctx: ProvContext,
  page: OrderDetail,
  context: WordsContext,
  actions: OrderActions,
): HTMLElement | null {
  const { check, who, landed, send, waiting } = decisionWords(page, context, false);
  // Without words about waiting there is nothing to tell, and the page shows no decision card at
  // all.
  if (!waiting) return null;
  const { approver, order } = page.answer;
  const { needs: needed, approved_by: approvedBy = [] } = approver ?? {};
  const isOwn = bareUid(order.submitted?.by) === bareUid(context.me);
  const ownOrOther = isOwn ? 'a connection' : 'the approver';
  // A need of `self`, or none, names nobody else to wait for. The submitter then reads “Waiting
  // for a connection”, and anybody else “Waiting for the approver”.
  const awaited = needed && needed !== 'self' ? waitsFor(needed) : ownOrOther;
  // Once somebody has approved, the general title takes over from the one that names who is
  // awaited.
  return card(
    {
      title: approvedBy.length > 0 ? waiting.title : `Waiting for ${awaited}`,
      footer: actions.send_back && refusalButtons(ctx, page, actions),
    },
    check && checkLine(check.label, check.level, check.note),
    who && keyValues([['Who decides', who]]),
    landed && muted(landed),
    send && muted(send),
    el('div', {}, strong(waiting.title), el('div', {}, waiting.text)),
  );
}

/** The card on which a submitted order is decided, or which says who decides it. */
export function decisionCards(
  ctx: ProvContext,
  page: OrderDetail,
  context: WordsContext,
  actions: OrderActions,
  edits: LineEdits,
): HTMLElement | null {
  // Approving alone picks the card. Somebody who may send back but not approve gets the waiting
  // card, which has the refusing buttons in its footer.
  return actions.approve
    ? decisionCard({ ctx, page, context, edits }, actions)
    : waitingCard(ctx, page, context, actions);
}
