/** Approving a bill, rejecting it, and asking somebody about it. */
import type { KeyStepWhy } from '#core/identity/payment-key';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { radioGroup } from '#pages/kit/choice';
import { textArea } from '#pages/kit/field';
import { eyebrow, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { CHANGED_AFTER_APPROVAL, DECIDED_MEANWHILE } from '#shared/bills/words';
import { nowIso } from '#shared/clock';
import { isOneOf } from '#shared/values';
import { approveUnlessPaid } from '../../bill-payments';
import { FILLED_IN, fillInSheet } from '../../fill-in';
import { confirmDiscard, MAIL_DONE } from '../../unknown-mail';
import { doneBanner } from '../models/done';
import type { Bill, Seat } from '../models/records';
import { approveSheet, askSheet, rejectSheet } from '../models/sheets';
import { amountOf, isOwedByPayee } from '../models/words';
import { billIn, liveView, type Screen } from '../screen/state';
import { fail, openStep, takeStep } from './sheet';

/**
 * The part of a refusal that decides what follows: `error` is for the person, while `code` and
 * `why` tell whether the bill on the sheet is out of date.
 */
interface Refused {
  error: string;
  code: number | null;
  why?: KeyStepWhy;
}

/** The person decided on what the sheet showed. When that is no longer the bill, they look at it again. */
export async function refusedStep(screen: Screen, refusal: Refused): Promise<boolean> {
  fail(refusal);
  // Any other refusal leaves the bill as it was shown, so the message is enough and nothing is
  // read again.
  const isOutdated = isOneOf(refusal.code, [CHANGED_AFTER_APPROVAL, DECIDED_MEANWHILE]) || refusal.why === 'signature';
  if (!isOutdated) return false;
  await screen.reload();
  // The flows return this from `go`, so an outdated bill ends the step with true, as a success
  // does, and a plain refusal gives false.
  return true;
}

export function approveFlow(screen: Screen, bill: Bill, seat: Seat): void {
  const what = `approve the bill of ${bill.payee || 'this payee'} for ${amountOf(bill)} — approving never pays`;
  openStep(screen, approveSheet(bill, seat), {
    // The sheet's model depends on the seat, so it is built again for a new one, with the same
    // bill.
    withKeyOf: (newSeat) => approveSheet(bill, newSeat),
    async go() {
      // approveUnlessPaid runs the call and hands it `told`, which is passed on with the decision.
      // The fingerprint ties the approval to the bill as this sheet showed it.
      const answer = await approveUnlessPaid((told) =>
        bridge.toPayDecide(screen.mcId, bill.bill, 'approve', null, what, bill.fingerprint, told),
      );
      if (!answer.ok) return refusedStep(screen, answer);
      await screen.reload();
      // Read after the reload, so that the banner speaks of the new state. If the bill is no
      // longer in the view, the copy from before the approval is used. Without a live view there
      // is no banner, but the step still counts as done.
      const live = liveView(screen);
      if (live) {
        screen.done = doneBanner(billIn(live, bill.bill) ?? bill, live.seat, live.open, answer.via, nowIso());
        screen.paint();
      }
      return true;
    },
  });
}

export function rejectFlow(screen: Screen, bill: Bill): void {
  const model = rejectSheet(bill);
  const placeholder = 'Why it is rejected — the person who added it reads this';
  const note = textArea({ label: 'Why it is rejected', placeholder, rows: 3 });
  // It is no bill to pay, but counts from its place in Records.
  const isPaper = isOwedByPayee(bill) || bill.kind === 'statement';
  const what = `reject the bill of ${bill.payee || 'this payee'} for ${amountOf(bill)}`;
  openStep(screen, model, {
    extra: note,
    // Null means that nothing stands in the way; a blank reason gives the sheet's hint instead.
    why: () => (note.value.trim() ? null : model.hint),
    async go() {
      const reason = note.value.trim();
      const decided = bridge.toPayDecide(screen.mcId, bill.bill, 'deny', reason, what, bill.fingerprint);
      const answer = await orRefusal(decided);
      if (!answer.ok) return refusedStep(screen, answer);
      // Filing comes after the rejection and cannot undo it: when it fails, only the toast
      // differs. A bill that is not paper makes no second call and counts as filed.
      const filed = isPaper ? await orNull(bridge.billToRecords(screen.mcId, bill.bill)) : { ok: true };
      if (filed?.ok) toast(`Rejected — ${bill.payee || 'the bill'} leaves To Pay`);
      else toast('It left To Pay, but its file could not be put in Records.', { tone: 'error' });
      // Cleared before the reload, because the rejected bill leaves the list and should not stay
      // selected.
      screen.selected = null;
      await screen.reload();
      return true;
    },
  });
}

/** What could not be read of the bill, or was misread, is typed. */
export async function fillInFlow(screen: Screen, { bill }: Bill): Promise<void> {
  // The form is filled from a fresh read of the whole bill. A failed read shows its error and
  // opens no sheet.
  const read = await orRefusal(bridge.billGet(screen.mcId, bill));
  if (!read.ok) return void fail(read);
  fillInSheet(read.bill, async (body) => {
    const answer = await orRefusal(bridge.billAct(screen.mcId, bill, 'edit', body));
    // The error text goes back to the sheet, while null tells it that the edit was taken.
    if (!answer.ok) return answer.error;
    toast(FILLED_IN);
    await screen.reload();
    return null;
  });
}

/**
 * Only discarding asks first, and an unconfirmed discard sends nothing.
 */
export async function mailFlow(screen: Screen, { bill }: Bill, action: 'accept' | 'discard'): Promise<void> {
  if (action === 'discard' && !(await confirmDiscard())) return;
  await takeStep(screen, bridge.billAct(screen.mcId, bill, action), MAIL_DONE[action]);
}

export function askFlow(screen: Screen, bill: Bill, seat: Seat): void {
  const model = askSheet(bill, seat);
  const { to: targets, hint } = model;
  // The first target is picked beforehand. With no targets this is undefined: the sheet shows a
  // warning in place of the choices, `why` keeps giving the hint, and `go` returns false without a
  // call.
  let [target] = targets;
  const question = textArea({ label: 'Your question', placeholder: 'Your question', rows: 3 });
  const choices = radioGroup(
    targets.map(({ id, title, sub }) => ({ value: id, label: title, hint: sub })),
    {
      label: 'Ask',
      value: target?.id,
      onChange(id) {
        target = targets.find((each) => each.id === id);
      },
    },
  );
  openStep(screen, model, {
    extra: target ? [eyebrow('Ask'), choices, question] : toned('warn', 'Nobody to ask about this bill here.'),
    why: () => (target && question.value.trim() ? null : hint),
    async go() {
      if (!target) return false;
      const answer = await orRefusal(bridge.toPayAsk(screen.mcId, bill.bill, target, question.value.trim()));
      if (!answer.ok) return fail(answer);
      // The name in the answer goes before the title that was picked, which is used only when the
      // answer names nobody.
      const asked = `Asked ${answer.to ?? target.title}`;
      toast(
        answer.linkSent
          ? `${asked} — the link is on its way by e-mail`
          : `${asked} — the bill reads Needs info until the answer comes`,
      );
      await screen.reload();
      return true;
    },
  });
}
