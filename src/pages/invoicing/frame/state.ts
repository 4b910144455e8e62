/** What the invoices' frame holds between two drawings: where the person is, and what was read last. */

import type { Screen } from '#pages/kit/screens/nodes';
import type { RouteParams } from '#pages/navigation/routes';
import { nowIso } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { utcDay } from '#shared/days';
import type {
  InvoiceFacts,
  InvoiceFormData,
  InvoiceOrder,
  InvoicesAnswer,
  InvoiceTopupData,
  SalesInvoice,
} from '#shared/invoicing/records';
import { INVOICE_FORMS, type InvoiceForm } from '#shared/invoicing/records';
import { oneOf } from '#shared/values';
import { ctxOf, type InvoiceContext, type InvoicesAct } from '../context';
import { detailScreen } from '../detail/screen';
import type { InvoiceSheet } from '../detail/sheets';
import { listScreen } from '../list/screen';
import { emptyForm, type InvoiceFormState } from '../new/form';
import { newScreen } from '../new/screen';
import { apaTopupScreen } from '../new/top-up-screen';
import { fromOrderScreen } from '../orders/from-order';
import { ordersScreen } from '../orders/list';

/** `error` is the refusal of the last try, and `tried` what the first one sent that had no answer. */
export type View =
  | { v: 'list'; filter: string; selected: number | null }
  | { v: 'detail'; id: number; sheet: InvoiceSheet | null }
  | { v: 'orders' }
  | { v: 'from-order'; order: string; draft: SalesInvoice | null; error: string | null }
  | { v: 'new'; form: InvoiceFormState; formId: string; offeredDay: string; tried?: string }
  | { v: 'topup'; period: string; error: string | null };

export type ViewOf<Name extends View['v']> = Extract<View, { v: Name }>;

/** What is being written, by its kind. */
export type Unfinished = Map<InvoiceForm, ViewOf<'new'>>;

export interface InvoicesState {
  view: View;
  /** Lasts until it is created or cancelled, also while the person looks at other screens. */
  unfinished: Unfinished;
  /** Where Back leads, the newest last. */
  back: View[];
  read: InvoicesAnswer | null;
  /** Of whatever was read last. */
  facts: InvoiceFacts | null;
  detail: {
    invoice: SalesInvoice;
    /** What the payment to record most likely comes to. */
    toRecord: number;
    readAt: string | null;
    offline: boolean;
  } | null;
  newData: { type: InvoiceForm; data: InvoiceFormData } | null;
  topup: InvoiceTopupData | null;
}

export function listView(): View {
  return { v: 'list', filter: 'all', selected: null };
}

export function newView(unfinished: Unfinished, type: InvoiceForm, today: string): ViewOf<'new'> {
  const view: ViewOf<'new'> = getOrCreate(unfinished, type, () => ({
    v: 'new',
    form: emptyForm(type, today),
    formId: crypto.randomUUID(),
    offeredDay: today,
  }));
  // An invoice that is taken up days later is issued on that day, unless the person has chosen another.
  if (view.form.issue === view.offeredDay) view.form.issue = view.offeredDay = today;
  return view;
}

/** The view that a route asks for. */
function firstView(params: RouteParams, unfinished: Unfinished): View {
  const { invoice = '', view, order, topup, type } = params;
  if (/^\d+$/.test(invoice)) return { v: 'detail', id: Number(invoice), sheet: null };
  if (view === 'orders') return { v: 'orders' };
  if (order) return { v: 'from-order', order, draft: null, error: null };
  if (topup) return { v: 'topup', period: topup, error: null };
  return view === 'new' ? newView(unfinished, oneOf(type, INVOICE_FORMS) ?? 'manual', utcDay()) : listView();
}

export function startOf(params: RouteParams, unfinished: Unfinished = new Map()): InvoicesState {
  const view = firstView(params, unfinished);
  return { view, unfinished, back: [], read: null, facts: null, detail: null, newData: null, topup: null };
}

/** Null while what the view shows has not been read. */
export function screenOf(state: InvoicesState, readOnly: boolean): Screen<InvoicesAct> | null {
  const { view, read, facts, detail, newData, topup } = state;
  if (!facts) return null;
  const ctx = (readAt = read?.readAt ?? null, offline = read?.offline ?? false): InvoiceContext =>
    ctxOf(facts, readAt, offline, readOnly);
  const orders = read?.orders ?? null;
  const siblings = read?.list?.items ?? null;
  switch (view.v) {
    case 'list':
      return read && listScreen(ctx(), { ...read, filter: view.filter, selected: view.selected });
    case 'detail': {
      if (detail?.invoice.id !== view.id) return null;
      const { invoice, readAt, offline } = detail;
      return detailScreen(ctxOf(facts, readAt, offline, readOnly), invoice, view.sheet, { orders, siblings });
    }
    case 'orders':
      return orders && ordersScreen(ctx(), orders, siblings ?? []);
    case 'from-order': {
      const order = orders?.find((one) => one.order === view.order);
      const next = read?.list?.next_number ?? null;
      return order ? fromOrderScreen(ctx(), order, next, draftOf(order, view, siblings ?? []), view.error) : null;
    }
    case 'new':
      return newData?.type === view.form.type ? newScreen(ctx(), view.form, newData.data) : null;
    case 'topup':
      return topup?.period === view.period
        ? apaTopupScreen(ctx(read?.readAt ?? nowIso(), false), topup, view.error)
        : null;
  }
}

/** The list knows what has become of a draft since it was made here. */
function draftOf({ invoiced }: InvoiceOrder, { draft }: ViewOf<'from-order'>, items: readonly SalesInvoice[]) {
  const made = items.find(({ id }) => id === (invoiced?.id ?? draft?.id)) ?? draft;
  return made?.state === 'draft' ? made : null;
}
