/** Reads what the current view shows. */
import { orMeanwhile, orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import { utcDay } from '#shared/days';
import type { Frame } from './screen';
import { screenOf, type ViewOf } from './state';

export function reader(frame: Frame) {
  const { mcId, state, signal } = frame;
  let newest = 0;
  let running: Promise<void> | null = null;
  let refusal: string | null = null;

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
    const refused = await readView(isWanted, force);
    if (!isWanted()) return;
    if (refused) toast(refused, { tone: 'error' });
    const isOfTheList = view.v === 'list' || view.v === 'orders' || view.v === 'from-order';
    if (isOfTheList || !state.read || refused) await readList(isWanted, force);
    if (!isWanted()) return;
    const missing = missingOrder();
    if (missing) toast(missing, { tone: 'error' });
    if (refused || missing) leaveUnlessKept();
  }

  /** The part of the view that the list does not hold. Answers the sentence of a refusal. */
  async function readView(isWanted: () => boolean, force: boolean): Promise<string | null> {
    const { view } = state;
    if (view.v === 'detail') {
      const answer = await orRefusal(bridge.invShow(mcId, view.id, force));
      if (!answer.ok) return answer.error;
      const { invoice, to_record_minor: toRecord, readAt, offline, facts } = answer;
      if (isWanted()) Object.assign(state, { facts, detail: { invoice, toRecord, readAt, offline } });
    } else if (view.v === 'topup') {
      const answer = await orRefusal(bridge.invTopupData(mcId, view.period));
      if (!answer.ok) return answer.error;
      if (isWanted()) Object.assign(state, { facts: answer.facts, topup: answer.data });
    } else if (view.v === 'new') {
      return readForm(view, isWanted);
    }
    return null;
  }

  async function readForm({ form }: ViewOf<'new'>, isWanted: () => boolean): Promise<string | null> {
    const answer = await orRefusal(bridge.invNewData(mcId, form.type));
    if (!answer.ok) return answer.error;
    const { data, facts } = answer;
    if (!isWanted()) return null;
    Object.assign(state, { facts, newData: { type: form.type, data } });
    // The company may already have, or still have, another day.
    if (!form.issue || form.issue === utcDay()) form.issue = facts.today;
    return null;
  }

  async function readList(isWanted: () => boolean, force: boolean): Promise<void> {
    const ofOrder = state.view.v === 'from-order' ? state.view : null;
    const draft = ofOrder?.draft;
    const answer = await orRefusal(bridge.invRead(mcId, force));
    if (!isWanted()) return;
    refusal = answer.ok ? null : answer.error;
    if (answer.ok) {
      Object.assign(state, { read: answer, facts: answer.facts });
      // A draft that was there before the list was asked for, and is not in it, has been deleted at the service.
      const isDeleted = draft && !answer.offline && answer.list?.items.every(({ id }) => id !== draft.id);
      if (isDeleted) ofOrder.draft = null;
    } else if (state.read && state.view.v === 'list') toast(answer.error, { tone: 'error' });
  }

  /** The yacht may have cancelled the order since the list was read, or the orders could never be read. */
  function missingOrder(): string | null {
    const { view, read: list } = state;
    if (!list || (view.v !== 'orders' && view.v !== 'from-order')) return null;
    if (!list.orders) return list.error ?? 'The orders could not be read. Refresh to try again.';
    const isGone = view.v === 'from-order' && list.orders.every(({ order }) => order !== view.order);
    return isGone ? 'This order is no longer to be invoiced.' : null;
  }

  /** A draft may have been deleted at the service, and a view that could not be read has nothing to show. */
  function leaveUnlessKept(): void {
    const { view, detail, newData, topup, read: list } = state;
    const isKept =
      (view.v === 'detail' && detail?.invoice.id === view.id && list?.list?.items.some(({ id }) => id === view.id)) ||
      (view.v === 'new' && newData?.type === view.form.type) ||
      (view.v === 'topup' && topup?.period === view.period);
    if (!isKept) state.view = state.back.pop() ?? { v: 'list', filter: 'all', selected: null };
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
