/**
 * What asks the service for something. A refusal stays in the screen that asked, with all that was typed. An act is over with its
 * answer: a slow read after it holds up neither the next one nor a refresh.
 */

import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { nowIso } from '#shared/clock';
import type { InvoiceForm, SalesInvoice } from '#shared/invoicing/records';
import { EXEMPT_148A } from '#shared/invoicing/records';
import { payreqCodeSentence } from '#shared/payment-requests/words';
import { joinPresent } from '#shared/text';
import { isLinked } from '../derived-facts';
import { type InvoiceSheet, paidMinor } from '../detail/sheets';
import { chosenBills, createBodyOf } from '../new/form';
import { invTopup } from '../new/top-up';
import { iw } from '../words/fill';
import { clientName, stateWord } from '../words/invoice';
import type { Frame } from './screen';
import { listView, type View } from './state';

/**
 * Told when the service hands back a draft that an earlier try made from other contents, see
 * createFromForm.
 */
const LACKS_CHANGES = 'It was made by an earlier try, and lacks what you changed since: press Edit';

function draftWords({ number }: SalesInvoice, existing: boolean): string {
  return `${number} · draft${existing ? ' (already made)' : ''}`;
}

/**
 * Checks the form, asks for the draft, asks the person once more if the service wants that, and
 * then either shows the refusal in the form or opens the draft.
 */
export async function createFromForm({ mcId, state, paint, go, keep }: Frame): Promise<void> {
  const { view, newData, facts } = state;
  // After a change of type, the data can still be that of the former type, and a body must not be
  // made from it.
  if (view.v !== 'new' || newData?.type !== view.form.type) return;
  const { type } = view.form;
  const asked = createBodyOf(view.form, newData.data);
  if (!asked.ok) return toast(asked.error, { tone: 'error' });
  const by = facts?.me ? ` by ${facts.me}` : '';
  const ways: Partial<Record<InvoiceForm, string>> = { bills: `from bills${by}`, owner_charter: '· owner charter' };
  const how = ways[type] ?? `by hand${by}`;
  const sent = JSON.stringify(asked.body);
  // Keeps the body of the first try whose outcome is still open. Later tries leave it alone, so
  // that it can be compared with what they send.
  view.tried ??= sent;
  keep?.();
  // The same for every try of this form, so that a second try makes no second draft.
  const create = (told: string[]) =>
    orRefusal(bridge.invCreate(mcId, `new:${type}:${view.formId}`, asked.body, `Draft created ${how}`, told));
  // Starts with what the form already knows to be invoiced among the chosen bills.
  let answer = await create(chosenBills(view.form, newData.data).flatMap(({ invoiced }) => invoiced ?? []));
  if (!answer.ok && 'told' in answer && answer.told) {
    const question = { title: 'Invoice it again?', message: answer.error, confirmLabel: 'Invoice all the same' };
    // The second call has the same key and body, but the list that came with the refusal. If the
    // person says no, the refusal stands and is handled below.
    if (await confirmSheet({ ...question, danger: true })) answer = await create(answer.told);
  }
  if (!answer.ok) {
    // A plain refusal made no draft, so the next try starts afresh. When offline, that try may
    // have arrived all the same, and its body is kept.
    if (!('offline' in answer)) delete view.tried;
    if (state.view !== view) return toast(answer.error, { tone: 'error' });
    newData.data.error = answer.error;
    return paint();
  }
  // Another form of the same type may have taken this place during the wait, and that one must
  // stay.
  if (state.unfinished.get(type) === view) state.unfinished.delete(type);
  keep?.();
  // Say the first try sent 5 hours and went offline, and the second sends 6. The key is the same,
  // so the service can answer with the draft of 5; the bodies differ and the person is told.
  const isOlder = answer.existing && view.tried !== sent;
  toast(joinPresent([draftWords(answer.invoice, answer.existing), isOlder && LACKS_CHANGES], '. '));
  if (state.view !== view) return;
  // Back from the new draft is to lead to the list, so the list is stacked and the finished form
  // is not.
  state.back.push(listView());
  void go({ v: 'detail', id: answer.invoice.id, sheet: null }, { stacked: false });
}

export async function createFromOrder({ mcId, state, paint, load }: Frame, id: string): Promise<void> {
  const { view, read } = state;
  const order = read?.orders?.find(({ order: one }) => one === id);
  // The list may have been read again since the screen was drawn, and the order may be gone from
  // it.
  if (!order || view.v !== 'from-order') return;
  const { yacht, as_received } = order;
  // Names the order and the yacht but no lines or amounts.
  const body = { source: { type: 'order', order: id, yacht: yacht.uid }, exempt_note: EXEMPT_148A };
  const from = as_received
    ? 'Orders to invoice · quantities as received'
    : 'Orders addressed to you · ordered quantities';
  // The key is made from the order alone, so pressing again asks for the same draft and not for
  // another.
  const answer = await orRefusal(bridge.invCreate(mcId, `order:${id}`, body, `Created from ${from}`));
  if (state.view !== view) return;
  if (!answer.ok) {
    view.error = answer.error;
    return paint();
  }
  // Written onto the view that is already open, which thus goes on from the order to its draft
  // without a move.
  Object.assign(view, { draft: answer.invoice, error: null });
  toast(`${draftWords(answer.invoice, answer.existing)} — Send… puts it in ${yacht.name}’s To Pay`);
  // Not awaited, so the act ends here. If the fresh list lacks a draft that was there before it
  // was asked for, the reader takes it off the view again.
  void load();
}

/** The invoice of the detail view, and its sheet if it is of this kind. */
function confirmed<Kind extends InvoiceSheet['kind']>({ state }: Frame, kind: Kind) {
  const { view, detail } = state;
  if (view.v !== 'detail' || detail?.invoice.id !== view.id || view.sheet?.kind !== kind) return null;
  // The cast is sound because the kind was compared just above, which the compiler does not carry
  // over to a generic kind.
  return { view, invoice: detail.invoice, sheet: view.sheet as Extract<InvoiceSheet, { kind: Kind }> };
}

/** A person who has closed the sheet meanwhile would otherwise take the act for done. */
function refuse({ state, signal, paint }: Frame, view: View, sheet: InvoiceSheet, sentence: string): void {
  // Compared as objects: a sheet closed and opened again is a new one, and the sentence then comes
  // as a toast.
  const isShown = state.view === view && view.v === 'detail' && view.sheet === sheet && !signal.aborted;
  sheet.error = sentence;
  if (isShown) paint();
  else toast(sentence, { tone: 'error' });
}

/**
 * Shows the invoice from the answer straight away and then reads it again with force. If the
 * person has moved on, the view is left as it is.
 */
function keepAnswered({ state, load }: Frame, view: View, invoice: SalesInvoice): void {
  if (view.v !== 'detail' || state.view !== view) return;
  view.sheet = null;
  // The amount still due serves as the amount to record until the read brings the service's own
  // figure.
  state.detail = { invoice, toRecord: invoice.due_minor, readAt: nowIso(), offline: false };
  void load(true);
}

export async function sendInvoice(frame: Frame): Promise<void> {
  const asked = confirmed(frame, 'send');
  if (!asked) return;
  const { view, sheet } = asked;
  const answer = await orRefusal(bridge.invSend(frame.mcId, asked.invoice.id, sheet.notify));
  if (!answer.ok) return refuse(frame, view, sheet, answer.error);
  const { invoice, request_error } = answer;
  // The invoice did go out here; it is the pay request that failed, so this becomes part of the
  // success message and not a refusal.
  const missing = request_error !== null && `the pay request did not go yet: ${payreqCodeSentence(request_error, 0)}`;
  // No linked client and no e-mail means that nobody has received anything yet, so the words are
  // "issued" and a request to pass on the PDF.
  const isLeftToPerson = !isLinked(invoice) && !sheet.notify;
  const done = `${invoice.number} ${isLeftToPerson ? 'issued' : 'sent'}`;
  const passOn = isLeftToPerson && `pass its PDF on to ${clientName(invoice)}`;
  // Said before the view is checked, so a person who has moved on still learns of it.
  toast(joinPresent([done, invoice.request?.qz_ref, missing, passOn]));
  keepAnswered(frame, view, invoice);
}

export async function recordPayment(frame: Frame): Promise<void> {
  const asked = confirmed(frame, 'payment');
  const amount_minor = asked && paidMinor(asked.invoice, asked.sheet.form);
  // An amount that gives null or zero ends here, before anything is asked.
  if (!asked || !amount_minor) return;
  const { view, sheet } = asked;
  const { paid_on, method, reference } = sheet.form;
  // A reference of nothing but spaces is sent as null.
  const received = { amount_minor, paid_on, method, reference: reference.trim() || null };
  const answer = await orRefusal(bridge.invPayment(frame.mcId, asked.invoice.id, received));
  if (!answer.ok) {
    // Saying no to the confirmation comes back as a failed answer too, but gets its own sentence
    // in place of an error.
    const declined = 'canceled' in answer && answer.canceled;
    return refuse(frame, view, sheet, declined ? 'Not confirmed — nothing was recorded.' : answer.error);
  }
  const { invoice, existing } = answer;
  const recorded = `${iw('payment.recorded')}${existing ? ' (already recorded)' : ''}`;
  toast(`${recorded} · ${invoice.number} ${stateWord(invoice.state === 'paid' ? 'paid' : 'partial')}`);
  keepAnswered(frame, view, invoice);
}

export async function cancelInvoice(frame: Frame): Promise<void> {
  const asked = confirmed(frame, 'cancel');
  if (!asked) return;
  const { view, sheet } = asked;
  // A reason left empty is sent as null.
  const answer = await orRefusal(bridge.invCancel(frame.mcId, asked.invoice.id, sheet.reason || null));
  if (!answer.ok) {
    const declined = 'canceled' in answer && answer.canceled;
    return refuse(frame, view, sheet, declined ? 'Not confirmed — the invoice stays as it is.' : answer.error);
  }
  toast(`${answer.invoice.number} cancelled`);
  keepAnswered(frame, view, answer.invoice);
}

/**
 * Reads the charter again and asks only if the amount is still the one the person saw, then shows
 * the invoice or opens provisioning.
 */
export async function askTopup(frame: Frame, period: string, amountMinor: number): Promise<void> {
  const { mcId, state, open, paint, signal } = frame;
  const { view } = state;
  // Since the screen was opened, a colleague may have asked, or the yacht spent more.
  await frame.load();
  if (state.view !== view || signal.aborted) return;
  // Seen 5,000 and now 6,200, or already asked by someone else: either way nothing is sent. The
  // same holds if no top-up data is there.
  if (state.topup?.invoice || state.topup?.topup_minor !== amountMinor)
    return toast('The charter’s APA has changed. Look at it again before you ask.', { tone: 'error' });
  const outcome = await invTopup(mcId, period, amountMinor);
  const isShown = view.v === 'topup' && state.view === view && !signal.aborted;
  // Once the person has left, success is passed over in silence, but a failure is still told.
  if (!isShown) return outcome.ok ? undefined : toast(outcome.error, { tone: 'error' });
  if (!outcome.ok) {
    view.error = outcome.error;
    return paint();
  }
  if (outcome.invoice) {
    // Takes the place of the top-up view without touching the back stack, so Back does not return
    // to a request already made.
    state.view = { v: 'detail', id: outcome.invoice.id, sheet: null };
    void frame.load(true);
  } else if (outcome.text) {
    open('provisioning', { period });
  }
}
