/** Sending an order back to its author, and rejecting it. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bridge } from '#pages/kit/bridge';
import { field, textArea } from '#pages/kit/field';
import type { ProvContext } from '../../frame/context';
import { done } from '../../kit/answers';
import { p6Sheet } from '../../kit/form-sheet';
import { rejectWords, sendBackWords } from '../line-words';

interface Refusing {
  eyebrow?: string;
  title: string;
  hint: string;
  note?: string;
  primary: string;
  danger?: boolean;
  why: string;
  step: 'send-back' | 'reject';
  said: string;
}

function openRefusal(ctx: ProvContext, page: OrderDetail, asked: Refusing): void {
  // What is left in look (eyebrow, title, note, primary, danger) goes to the sheet as it is; the
  // five names taken out are used here and never reach p6Sheet.
  const { step, hint, why, said, ...look } = asked;
  const reason = textArea({ maxLength: 2000 });
  p6Sheet({
    ...look,
    fields: [field('Reason', reason, { hint, wide: true })],
    // A reason of nothing but spaces counts as unwritten: the sheet then gets the words of why,
    // and null once there is real text.
    why: () => (reason.value.trim() ? null : why),
    async submit() {
      const words = reason.value.trim();
      // The same text travels as reason when rejecting and as comment when sending back.
      const body = step === 'reject' ? { reason: words } : { comment: words };
      const answer = await bridge.provStep(ctx.mcId, page.answer.order.qzid, step, body);
      // A refused step hands its error back to the sheet, and done is not reached.
      if (!answer.ok) return answer.error;
      // An order without a number yet reads as “The order sent back”.
      void done(ctx, `${page.answer.order.number || 'The order'} ${said}`);
    },
  });
}

export function openSendBack(ctx: ProvContext, page: OrderDetail): void {
  const { title, note, summary } = sendBackWords(page);
  // The names cross over here: the note from sendBackWords becomes the field's hint, and its
  // summary becomes the sheet's note.
  openRefusal(ctx, page, {
    eyebrow: 'Send back…',
    title,
    hint: note,
    note: summary,
    primary: 'Send back',
    why: 'Write a note first: say what to change',
    step: 'send-back',
    said: 'sent back',
  });
}

export function openReject(ctx: ProvContext, page: OrderDetail): void {
  const { title, note } = rejectWords(page);
  openRefusal(ctx, page, {
    eyebrow: 'Reject…',
    title,
    hint: note,
    primary: 'Reject',
    danger: true,
    why: 'Write a note first: a reason is required',
    step: 'reject',
    said: 'rejected',
  });
}
