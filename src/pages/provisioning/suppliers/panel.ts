/** One supplier beside the list: how to reach it, its link to the network, and what it has delivered and billed. */
import { Ellipsis, X } from 'lucide';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { amountText } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { fieldGrid } from '#pages/kit/field';
import { keepNumber } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { sinceOpened } from '#pages/kit/opened';
import { loadInto } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { say0250 } from '#shared/budget/words/screen-formats';
import { stateWords } from '#shared/provisioning/order/states';
import { capitalize, joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { done, failed } from '../kit/answers';
import { part } from '../kit/marks';
import { ordersRows } from '../orders/read';
import { languageWord } from '../words/order';
import { type Counterparties, linkFields } from './link';
import { openSupplierSheet } from './sheet';
import { deliveriesWords, type SupplierRow, termsWords, typeWord } from './words';

/**
 * Caps the order rows and also the bill requests, since readBills asks once for each order shown.
 * The heading still counts them all: with 11 orders it says 11, above 8 rows.
 */
const NEWEST_ORDERS = 8;

type Bill = Awaited<ReturnType<typeof readBills>>[number];

/**
 * supplierPanel uses this answer twice, to decide whether counterparties are asked for and whether
 * the link form is drawn. A read-only context refuses even those who may manage.
 */
function mayChangeSuppliers({ readOnly, st }: ProvContext): boolean {
  return !readOnly && (st.can.request || st.can.manage);
}

/** Why a link cannot be made, or null. */
function whyNotLinked(uid: string | null, current: string | null): string | null {
  // An empty choice is refused before the comparison, so the button stays disabled and this form
  // cannot clear an existing link.
  if (!uid) return 'Pick a counterparty or paste a Tolvik UID';
  return uid === current ? 'Linked already' : null;
}

function linkForm(ctx: ProvContext, supplier: SupplierRow, counterparties: Counterparties): HTMLElement {
  const { name, types, lead_days, counterparty } = supplier;
  const link = linkFields(counterparties, counterparty);
  // What is left out of the list of kinds or the lead days would be taken as none.
  const values = sinceOpened(supplier, () => ({ name, types, lead_days, counterparty: link.uid() }));
  const reason = muted();
  const save = button('Link', {
    async onClick() {
      // values() runs at the click, so it takes the uid chosen by then. Passing the supplier's own
      // id changes that supplier; the sheet passes null for a new one.
      const answer = await bridge.provSupplierSave(ctx.mcId, supplier.supplier, values());
      if (failed(answer, 'Not linked')) return;
      await done(ctx, `${name} linked · ${SERVICE_NAME} checks the company with the next sync`);
    },
  });
  // Compares with the counterparty the row had when the form was drawn. If that was A, picking A
  // disables the button with "Linked already", while picking B gives null, which enables it and
  // leaves no reason beside it.
  const check = () => {
    const why = whyNotLinked(link.uid(), counterparty);
    save.disabled = why !== null;
    fill(reason, why);
  };
  const more = iconButton(Ellipsis, 'More', { onClick: () => openSupplierSheet(ctx, supplier) });
  const form = part('Link to a company on Tolvik', fieldGrid(1, link.fields), row({ wrap: true }, save, more, reason));
  form.dataset.key = supplier.supplier;
  // Both events bubble up from the fields, so one pair of listeners on the form covers typing as
  // well as picking.
  for (const type of ['input', 'change']) form.addEventListener(type, check);
  // Sets the button and the reason before anything is touched; otherwise Link could be pressed
  // with nothing chosen.
  check();
  return form;
}

function linkedBanner(ctx: ProvContext, { on_tolvik: company }: SupplierRow): HTMLElement | null {
  if (!company) return null;
  const at = company.linked_at;
  const linked = at ? say0250('prov.linked', { at }, undefined, ctx.tz()) : 'Linked';
  const text = joinPresent([linked, `its invoices to ${ctx.label} arrive in To Pay with their order.`]);
  return banner({ tone: 'ok', title: `On Tolvik · ${company.name}`, text });
}

function orderRow(ctx: ProvContext, order: OrderListRow): HTMLElement {
  return listRow({
    key: order.order,
    title: keepNumber(order.number || 'Not numbered yet'),
    subtitle: joinPresent([order.for?.label, plural(order.lines, 'line'), stateWords(order.state)]),
    end: amountText(money2(order.est_minor, order.currency)),
    // Goes by the order's id, as an order without a number can be opened too.
    onOpen: () => ctx.go('order', { order: order.order }),
  });
}

/**
 * Asks for all orders at once, and one failed request fails the whole read. Promise.all keeps the
 * sequence of the orders, so the flattened bills stay grouped by order. Each bill's `order` is set
 * after the spread, so it holds the order's number, which billRow puts in the title.
 */
async function readBills({ mcId }: ProvContext, orders: readonly OrderListRow[]) {
  const bills = await Promise.all(
    orders.map(async ({ order, number }) =>
      (await bridge.provOrderBills(mcId, order)).map((bill) => ({ ...bill, order: number })),
    ),
  );
  return bills.flat();
}

/**
 * Only a null amount becomes a dash; an amount of 0 is still written as money.
 */
function billRow({ number, order, state, due_date: due, amount_minor, currency }: Bill): HTMLElement {
  return listRow({
    title: keepNumber(joinPresent([number, order])) || 'A bill',
    subtitle: joinPresent([state.replaceAll('_', ' '), due && `due ${dayLong(due)}`, 'in To Pay']),
    end: amount_minor === null ? '—' : amountText(money2(amount_minor, currency)),
  });
}

/** A bill is also asked for at the service, so the panel does not wait for them. */
function billsSection(ctx: ProvContext, orders: readonly OrderListRow[]): HTMLElement {
  // The section is returned with this host straight away, and loadInto draws the bills into it
  // once they are read.
  const host = el('div');
  loadInto(host, {
    signal: ctx.s.signal,
    read: () => readBills(ctx, orders),
    draw: (bills) => (bills.length > 0 ? list(bills.map(billRow)) : muted('No bills yet')),
  });
  return part('Bills', host);
}

export async function supplierPanel(
  ctx: ProvContext,
  supplier: SupplierRow,
  onClose: () => void,
): Promise<HTMLElement> {
  const mayChange = mayChangeSuppliers(ctx);
  // Each read has its own catch, so a failure counts as an empty list and the panel still opens.
  // Those who may not change suppliers cause no request for counterparties.
  const [all, counterparties] = await Promise.all([
    ordersRows(ctx, null).catch(() => []),
    mayChange ? bridge.provCounterparties(ctx.mcId).catch(() => []) : [],
  ]);
  // An order without a supplier compares as undefined and drops out.
  const orders = all.filter((order) => order.supplier?.qzid === supplier.supplier);
  // Nothing is sorted here, so these are the newest only as long as ordersRows puts the newest
  // first.
  const newest = orders.slice(0, NEWEST_ORDERS);
  const { name, types, ports, country, language, lead_days: lead, whatsapp, email } = supplier;
  const kinds = types.map((type) => capitalize(typeWord(type)));
  return card(
    {
      title: name,
      subtitle: joinPresent([...kinds, ports.join(', '), country]),
      actions: iconButton(X, 'Close', { onClick: onClose }),
      class: 'p6-supplier',
    },
    keyValues([
      ['Language', languageWord(language)],
      ['Terms', termsWords(supplier)],
      ['Lead', lead === null ? null : plural(lead, 'day')],
      ['WhatsApp', whatsapp],
      ['E-mail', email],
    ]),
    linkedBanner(ctx, supplier),
    mayChange && linkForm(ctx, supplier, counterparties),
    part(
      `Orders · ${orders.length}`,
      newest.length > 0 ? list(newest.map((order) => orderRow(ctx, order))) : muted('No orders yet'),
    ),
    billsSection(ctx, newest),
    part('Deliveries', muted(deliveriesWords(supplier))),
  );
}
