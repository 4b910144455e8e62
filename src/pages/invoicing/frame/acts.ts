/** Carries out what the screens ask for. */

import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { copyAndSay } from '#pages/kit/copy-button';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { utcDay } from '#shared/days';
import type { InvoiceForm } from '#shared/invoicing/records';
import { plainHundredths } from '#shared/written-money';
import type { InvoicesAct } from '../context';
import type { InvoiceSheet } from '../detail/sheets';
import { emptyLine } from '../new/form';
import { askTopup, cancelInvoice, createFromForm, createFromOrder, recordPayment, sendInvoice } from './requests';
import type { Frame } from './screen';
import { newView, type ViewOf } from './state';

const fail = (sentence: string) => toast(sentence, { tone: 'error' });

/** `settled` answers once no read is under way. */
export function performer(frame: Frame, root: HTMLElement, settled: () => Promise<void>) {
  const { state } = frame;
  // Shared by hold, which refuses a second act while it is true, and by the isActing that is
  // handed out.
  let isActing = false;

  /** Drawing the screen anew, as the head's Refresh does, would drop the act or hide what came of it. */
  function setActing(value: boolean): void {
    isActing = value;
    root.toggleAttribute('data-unsaved', value);
  }

  /**
   * One act at a time: a second press does nothing. A press during a read waits for it, because the click that brings
   * the window to the front also starts one. It is dropped if the person has moved on by then.
   */
  async function hold(work: () => Promise<void>): Promise<void> {
    if (isActing) return;
    // Set before the first await, so that a second press straight after this one already finds it.
    setActing(true);
    // Remembered before the wait and compared as an object afterwards. Changing the filter alters
    // the view in place and does not count as moving on; opening another view does.
    const { view } = state;
    try {
      await settled();
      if (state.view === view && !frame.signal.aborted) await work();
    } finally {
      // Also runs when the work throws or is dropped, or else no later act could start.
      setActing(false);
    }
  }

  // Acts that ask the service for a change go through hold, one at a time. The rest go to step at
  // once, even while such an act is running.
  function act(asked: InvoicesAct): Promise<void> | undefined {
    switch (asked.a) {
      case 'create':
        return hold(() => createFromForm(frame));
      case 'create-order':
        return hold(() => createFromOrder(frame, asked.order));
      case 'send':
        return hold(() => sendInvoice(frame));
      case 'record':
        return hold(() => recordPayment(frame));
      case 'cancel':
        return hold(() => cancelInvoice(frame));
      case 'topup':
        return hold(() => askTopup(frame, asked.period, asked.amount_minor));
      default:
        return step(frame, asked);
    }
  }

  // isActing is handed out as a function, because a plain value would stay at what it was when
  // performer ran.
  return { act, isActing: () => isActing };
}

/** What only moves the person about, or opens something outside. */
function step(frame: Frame, asked: InvoicesAct): Promise<void> | undefined {
  const { state, mcId, open, paint, go } = frame;
  const { view } = state;
  switch (asked.a) {
    case 'back':
      return frame.goBack();
    case 'drop':
      // Unlike Back, this also forgets the form kept for its type, so it is not there for newView
      // the next time.
      if (view.v === 'new') state.unfinished.delete(view.form.type);
      return frame.goBack();
    case 'filter':
      // Changed in place and painted again, with no new view and no entry in the back stack.
      if (view.v === 'list') view.filter = asked.state;
      return void paint();
    case 'select':
      if (view.v === 'list') view.selected = asked.id;
      return void paint();
    case 'open':
      return go({ v: 'detail', id: asked.id, sheet: null });
    case 'open-send':
      return go({ v: 'detail', id: asked.id, sheet: { kind: 'send', notify: false } });
    case 'orders':
      return goToOrders(frame);
    case 'from-order':
      // createFromOrder fills in the draft or the error later, on this same object.
      return go({ v: 'from-order', order: asked.order, draft: null, error: null });
    case 'new':
      return startNew(frame, asked.type ?? 'manual');
    case 'apa':
      return void open('provisioning', { period: asked.period });
    case 'trips':
      return void open('provisioning', { view: 'trips' });
    case 'sheet':
      return void openSheet(frame, asked.kind);
    case 'close':
      if (view.v === 'detail') view.sheet = null;
      return void paint();
    case 'copy':
      return copyLink(asked.link);
    case 'pdf':
      return openPdf(mcId, asked.id);
    case 'edit':
    case 'delete':
      // Both go through the same bridge call and differ in the word that the toast tells the
      // person.
      return openEdit(mcId, asked.id, asked.a === 'edit' ? 'change' : 'delete');
    case 'add-line':
    case 'remove-line':
    case 'toggle-bill':
      if (view.v === 'new') changeForm(view, asked);
      return void paint();
    default:
      return undefined;
  }
}

/** From one order it leads up to all of them, and Back there must not lead down again. */
function goToOrders({ state: { view, back }, go }: Frame): Promise<void> {
  const isUp = view.v === 'from-order';
  // With list and orders in the stack, going up from an order takes orders off and leaves the
  // list, so Back then leads to the list. If something else is on top, it stays.
  if (isUp && back.at(-1)?.v === 'orders') back.pop();
  return go({ v: 'orders' }, { stacked: !isUp });
}

function startNew({ state, open, go }: Frame, type: InvoiceForm): Promise<void> | undefined {
  // These two kinds have no form here: one starts from an order, the other from a trip in
  // provisioning.
  if (type === 'order') return go({ v: 'orders' });
  if (type === 'apa_topup') return void open('provisioning', { view: 'trips' });
  // Until the facts are read, the UTC day stands in. The read puts the company's day in its place
  // if the form still bears the UTC one.
  const today = state.facts?.today ?? utcDay();
  // Changing the type within a form does not stack the former one, so Back leaves the form at
  // once.
  return go(newView(state.unfinished, type, today), { stacked: state.view.v !== 'new' });
}

function openSheet({ state, paint }: Frame, kind: InvoiceSheet['kind']): void {
  const { view, detail, facts } = state;
  // While another invoice is being read, the detail can still be that of the one before. Its
  // amount must not get into this sheet.
  if (view.v !== 'detail' || detail?.invoice.id !== view.id) return;
  const amount = plainHundredths(detail.toRecord);
  const form = { amount, paid_on: facts?.today ?? '', method: 'bank', reference: '' };
  // Built anew at each opening, so nothing typed earlier and no old error comes back. refuse also
  // relies on this when it compares sheets as objects.
  const sheets = {
    payment: { kind: 'payment', form },
    cancel: { kind: 'cancel', reason: '' },
    send: { kind: 'send', notify: false },
  } as const;
  view.sheet = sheets[kind];
  paint();
}

async function copyLink(link: string): Promise<void> {
  // Anything but an https link is neither copied nor shown.
  if (!link.startsWith('https://')) return;
  await copyAndSay(link, `Pay link copied · ${link}`, 'Could not copy the pay link');
}

async function openPdf(mcId: number, id: number): Promise<void> {
  const answer = await orRefusal(bridge.invPdf(mcId, id));
  if (!answer.ok) fail(answer.error);
}

async function openEdit(mcId: number, id: number, what: 'change' | 'delete'): Promise<void> {
  const answer = await orRefusal(bridge.invEdit(mcId, id));
  if (answer.ok) toast(`The draft opens on ${SERVICE_NAME}: ${what} it there, then Refresh.`);
  else fail(answer.error);
}

function changeForm({ form }: ViewOf<'new'>, change: InvoicesAct): void {
  if (change.a === 'add-line') form.lines.push(emptyLine());
  if (change.a === 'remove-line') form.lines.splice(change.line, 1);
  // From here on the change is known to be a toggle, which is what gives it a bill.
  if (change.a !== 'toggle-bill') return;
  const { bill } = change;
  // With bills A and B chosen, toggling B leaves A, and toggling C gives A, B, C.
  form.bills = form.bills.includes(bill) ? form.bills.filter((id) => id !== bill) : [...form.bills, bill];
}
