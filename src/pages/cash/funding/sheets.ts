/** A funding request's draft, and the questions before it is sent or cancelled. */

import type { BudgetContext } from '#pages/budget/frame/context';
import { note } from '#pages/budget/parts/text';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { formSheet, STAY_OPEN } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { openDocument } from '#pages/payments/requests/show-to-payer/document';
import { SERVICE_NAME } from '#shared/addresses';
import { type CashCall, isSameDues } from '#shared/cash/forecast';
import { nowIso } from '#shared/clock';
import { hasEmailShape, joinPresent } from '#shared/text';
import { money2 } from '#shared/written-money';
import { go, type Held, load } from '../forecast/state';
import { actButton, amountRow, kvRows, pdfRow, type RunAct, stepsEl } from '../parts';
import { workingEl } from './cards';
import { cancelConfirm, draftSheet, sendConfirm } from './sheet-models';

/**
 * Shown in the draft sheet while the request is marked as queued.
 */
const QUEUED = `Sends when online · 1 queued: the draft reaches ${SERVICE_NAME} with the next connection.`;
const NOT_LINKED = 'The owner is not linked on Tolvik: it goes by e-mail with the PDF and a QR.';
/**
 * Compared with the code of a failed sending. The code alone does not decide: the error text must
 * also speak of the e-mail or the recipient before the address field is offered.
 */
const INCOMPLETE = 2889;

/**
 * Accepts a missing request as well as one without a document; both end in the toast. The opening
 * of the document is started and not awaited.
 */
export function openPdf({ mcId }: BudgetContext, call: CashCall | undefined): void {
  if (call?.pdf) void openDocument(mcId, call.pdf.doc, call.pdf.name ?? 'Funding request');
  else toast(`The funding request’s PDF is filed with ${SERVICE_NAME} once it is drafted there.`);
}

/**
 * Joins the forecast and the request into the model of the sheet, then draws it. The time is taken
 * at the moment of opening, so whether the draft counts as today's is settled then.
 */
export function openDraft(ctx: BudgetContext, held: Held, call: CashCall): void {
  const { topups } = held.answer;
  const topup = topups.find((proposed) => isSameDues(proposed, call));
  // The first test is needed for an empty forecast: there topup and topups[0] are both undefined,
  // and comparing them alone would call the draft the first.
  const isFirst = topup !== undefined && topup === topups[0];
  const model = draftSheet(call, { ...held, now: nowIso(), topup: topup ?? null, first: isFirst });
  // Refers to the sheet before it exists, which works because the buttons call it after openSheet
  // has returned. Sending opens a second sheet above this one; an act other than the PDF or the
  // sending closes this one.
  const run: RunAct = ({ kind }) => {
    if (kind === 'pdf') openPdf(ctx, call);
    else if (kind === 'send') openSend(ctx, held, call, sheet);
    else sheet.close();
  };
  const body = [
    amountRow(model.amount, model.conf, muted(model.saved)),
    kvRows([model.to, ...model.facts]),
    model.ask && note(model.ask),
    stepsEl(model.steps),
    call.queued && banner({ tone: 'busy', text: QUEUED }),
    model.working && workingEl(model.working),
    kvRows([model.paidInto, model.reference]),
    model.pdf && pdfRow(model.pdf, actButton(model.pdf.act, run)),
    note(model.note),
  ];
  const footer = model.acts.map((act) => actButton(act, run));
  const card = sheetCard({ eyebrow: model.eyebrow, title: model.title, body, footer, width: 620 });
  // The first control lies at the end of a long body, which would open scrolled past its amount.
  const sheet: SheetHandle = openSheet({ card, focus: footer[0] });
}

/**
 * Asks before sending and leads on to the request's page. under is the draft sheet below, when
 * there is one; it stays open until the sending has succeeded, so a failure leaves the draft in
 * view.
 */
export function openSend(ctx: BudgetContext, held: Held, call: CashCall, under?: SheetHandle): void {
  const payee = call.to?.name ?? held.seat.owner;
  // A request without a recipient starts as linked, without the address field. send can change
  // this once, after a refusal that asks for an address.
  let email = call.to !== null && !call.to.linked;
  // Made outside draw, so the same field, with what was typed in it, is put back when the body is
  // drawn again.
  const address = textInput({ type: 'email', placeholder: 'the owner’s e-mail', label: 'The owner’s e-mail' });
  const body = stack({ gap: 4 });

  // Fills the same body element anew, so the open sheet changes in place. The returned model gives
  // formSheet its title at the start; the later call in send ignores it.
  function draw() {
    const model = sendConfirm(call, { ...held, email });
    const amount = model.amount && amountRow(model.amount, model.conf);
    fill(body, amount, kvRows(model.kvs), email && field('E-mail', address), note(model.note));
    return model;
  }

  // Checks the address, sends, and on success reloads before moving on. A refusal is returned as
  // text or with the field it concerns, and null stands for success.
  async function send() {
    // null tells the bridge that no address is given, which is the linked way.
    const to = email ? { email: address.value.trim(), name: payee } : null;
    if (to && !hasEmailShape(to.email)) return { error: 'Write the owner’s e-mail.', field: address };
    const words = `send ${money2(call.amount_minor, call.currency)} to ${payee ?? 'the owner'}`;
    const sent = await bridge.cashcallSend(ctx.mcId, call.id, to, words);
    if (!sent.ok) {
      if (sent.canceled) return STAY_OPEN;
      const wantsAddress = sent.code === INCOMPLETE && /e-?mail|who the funding request goes to/i.test(sent.error);
      // In e-mail mode a further error is returned as it came, so the switch below cannot repeat.
      if (email || !wantsAddress) return sent.error;
      email = true;
      draw();
      return { error: NOT_LINKED, field: address };
    }
    toast(joinPresent(['Sent', sent.call.reference, sent.via === 'passkey' && 'confirmed with your passkey']));
    // Awaited before the move, so that go runs after the reload. The id is taken from the answer
    // to the sending.
    await load(ctx, true);
    under?.close();
    go(ctx, { kind: 'request', id: sent.call.id });
    return null;
  }

  const { eyebrow, title } = draw();
  formSheet({ eyebrow, title, body, width: 460, confirmLabel: 'Send', busyLabel: 'Sending…', onSubmit: send });
}

/**
 * Needs a reason from the user, then opens the list with the cancelled request in focus, which is
 * what brings up its banner there.
 */
export function openCancel(ctx: BudgetContext, held: Held, call: CashCall): void {
  const model = cancelConfirm(call, held);
  const reason = textInput({
    maxLength: 500,
    placeholder: 'Kept in the yacht’s history',
    attributes: { required: '' },
  });
  formSheet({
    eyebrow: model.eyebrow,
    title: model.title,
    width: 460,
    body: [kvRows(model.kvs), el('p', {}, model.note), field('Reason', reason)],
    cancelLabel: 'Keep it',
    confirmLabel: 'Cancel the request',
    busyLabel: 'Cancelling…',
    // A reason of spaces alone counts as empty, and the message tells what is still needed.
    why: () => (reason.value.trim() === '' ? 'Write the reason first' : null),
    async onSubmit() {
      const cancelled = await bridge.cashcallCancel(ctx.mcId, call.id, reason.value);
      // On a failure the error is returned before the toast and the reload, so nothing on the page
      // claims that the request was cancelled.
      if (!cancelled.ok) return cancelled.error;
      toast(`${call.reference ?? 'The draft'} cancelled`);
      await load(ctx, true);
      go(ctx, { kind: 'requests', focus: call.id });
      return null;
    },
  });
}
