/** Reads what the current view shows. */
import { orMeanwhile, orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import { utcDay } from '#shared/days';
import type { Frame } from './screen';
import { type InvoicesState, listView, screenOf, type View } from './state';

type Read = { ok: true; part: Partial<InvoicesState> } | { ok: false; error: string };

/** The part of the view that the list does not hold. */
async function readPart(mcId: number, view: View, force: boolean): Promise<Read> {
  if (view.v === 'detail') {
    const answer = await orRefusal(bridge.invShow(mcId, view.id, force));
    if (!answer.ok) return answer;
    const { invoice, to_record_minor: toRecord, readAt, offline, facts } = answer;
    return { ok: true, part: { facts, detail: { invoice, toRecord, readAt, offline } } };
  }
  if (view.v === 'topup') {
    const answer = await orRefusal(bridge.invTopupData(mcId, view.period));
    return answer.ok ? { ok: true, part: { facts: answer.facts, topup: answer.data } } : answer;
  }
  if (view.v === 'new') {
    const { type } = view.form;
    const answer = await orRefusal(bridge.invNewData(mcId, type));
    return answer.ok ? { ok: true, part: { facts: answer.facts, newData: { type, data: answer.data } } } : answer;
  }
  return { ok: true, part: {} };
}

function takePart(state: InvoicesState, view: View, part: Partial<InvoicesState>): void {
  Object.assign(state, part);
  const today = part.facts?.today;
  // The company may already have, or still have, another day.
  if (view.v === 'new' && today && (!view.form.issue || view.form.issue === utcDay())) view.form.issue = today;
}

/** The yacht may have cancelled the order since the list was read, or the orders could never be read. */
function missingOrder({ view, read: list }: InvoicesState): string | null {
  if (!list || (view.v !== 'orders' && view.v !== 'from-order')) return null;
  if (!list.orders) return list.error ?? 'The orders could not be read. Refresh to try again.';
  const isGone = view.v === 'from-order' && list.orders.every(({ order }) => order !== view.order);
  return isGone ? 'This order is no longer to be invoiced.' : null;
}

/** A draft may have been deleted at the service, and a view that could not be read has nothing to show. */
function isKept({ view, detail, newData, topup, read: list }: InvoicesState): boolean {
  if (view.v === 'new') return newData?.type === view.form.type;
  if (view.v === 'topup') return topup?.period === view.period;
  if (view.v !== 'detail' || detail?.invoice.id !== view.id) return false;
  return list?.list?.items.some(({ id }) => id === view.id) ?? false;
}

export function reader(frame: Frame) {
  const { mcId, state, signal } = frame;
  let newest = 0;
  let running: Promise<void> | null = null;
  let refusal: string | null = null;
  /** Whoever opens an invoice while the list is being read overtakes that answer, and still needs the list. */
  let isListDue = false;

  async function load(force: boolean): Promise<void> {
    newest += 1;
    const turn = newest;
    const reading = read(() => turn === newest && !signal.aborted, force);
    running = reading;
    frame.paint();
    try {
      await orMeanwhile(reading, () => showLast(() => running === reading));
    } finally {
      if (running === reading) running = null;
    }
    if (turn === newest) frame.paint();
  }

  async function showLast(isWanted: () => boolean): Promise<void> {
    const { view } = state;
    const last = state.read ?? (await orNull(bridge.invReadLast(mcId)));
    if (!last?.ok || !last.list || !isWanted() || screenOf(state, true)) return;
    const { details, readAt, facts } = last;
    state.read ??= last;
    state.facts ??= facts;
    const invoice = view.v === 'detail' && details[view.id];
    if (invoice) state.detail = { invoice, toRecord: invoice.due_minor, readAt, offline: true };
    frame.paint();
  }

  /** An answer that a newer read has overtaken is dropped. */
  async function read(isWanted: () => boolean, force: boolean): Promise<void> {
    const { view } = state;
    const answer = await readPart(mcId, view, force);
    if (!isWanted()) return;
    if (answer.ok) takePart(state, view, answer.part);
    else toast(answer.error, { tone: 'error' });
    const isOfTheList = view.v === 'list' || view.v === 'orders' || view.v === 'from-order';
    if (isOfTheList || isListDue || !state.read || !answer.ok) await readList(isWanted, force);
    if (!isWanted()) return;
    const missing = missingOrder(state);
    if (missing) toast(missing, { tone: 'error' });
    if ((missing || !answer.ok) && !isKept(state)) state.view = state.back.pop() ?? listView();
  }

  async function readList(isWanted: () => boolean, force: boolean): Promise<void> {
    const ofOrder = state.view.v === 'from-order' ? state.view : null;
    const draft = ofOrder?.draft;
    isListDue = true;
    const answer = await orRefusal(bridge.invRead(mcId, force));
    if (!isWanted()) return;
    isListDue = false;
    refusal = answer.ok ? null : answer.error;
    if (answer.ok) {
      Object.assign(state, { read: answer, facts: answer.facts });
      // A draft that was there before the list was asked for, and is not in it, has been deleted at the service.
      const isDeleted = draft && !answer.offline && answer.list?.items.every(({ id }) => id !== draft.id);
      if (isDeleted) ofOrder.draft = null;
    } else if (state.read && state.view.v === 'list') toast(answer.error, { tone: 'error' });
  }

  return {
    load,
    isReading: () => running !== null,
    /** Answers once no read is under way. */
    settled: async () => {
      while (running) await running.catch(() => {});
    },
    refusal: () => refusal,
  };
}
