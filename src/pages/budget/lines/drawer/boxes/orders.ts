/** The supplier orders that count on a line. */
import { amountText } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { list, listRow } from '#pages/kit/list';
import { navigate } from '#pages/navigation/routes';
import type { ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import type { YearContext } from '../../../frame/context';
import { keptRead, whenRead } from '../../../frame/kept-reads';
import { note } from '../../../parts/text';
import { screenMoney2 } from '../../../words/money';
import { isOrderOpen, orderCountingWords } from '../movement-words';
import { box } from './box';

type LineOrder = Awaited<ReturnType<typeof bridge.provLineOrders>>[number];

/**
 * Limits the rows drawn, not the count of open orders in the heading.
 */
const MOST_LISTED = 5;

/** Null when they could not be read. */
const ordersOf = keptRead(({ mcId }, line: string) => bridge.provLineOrders(mcId, line).catch(() => null));

/**
 * The amount is the part of the order that counts on this line, in the order's own currency, which
 * need not be that of the year. An order without a number or a supplier still gets a full title.
 * The row opens the order only in the thistlecomb flavor; elsewhere it has no handler and is plain
 * text.
 */
function orderRow(ctx: YearContext, order: LineOrder): HTMLElement {
  const open = () => navigate({ mcId: ctx.mcId, module: 'provisioning', params: { order: order.order } });
  return listRow({
    start: el('span', { class: 'b2-order-mark', title: 'An order' }, 'PO'),
    title: keepNumber(`${order.number ?? 'Not numbered yet'} · ${order.supplier?.name ?? 'no supplier'}`),
    subtitle: joinPresent([order.for?.label, orderCountingWords(order)]),
    end: amountText(screenMoney2(order.on_line_minor, order.currency)),
    onOpen: ctx.flavor === 'thistlecomb' ? open : undefined,
  });
}

/**
 * Null and an empty list both end here, but only null is worded as a failed read.
 */
function listedBox(ctx: YearContext, orders: readonly LineOrder[] | null): HTMLElement {
  if (!orders?.length) {
    return box('Orders on the line', note(orders ? 'No order on this line.' : 'Could not read the orders.'));
  }
  const rows = orders.slice(0, MOST_LISTED).map((order) => orderRow(ctx, order));
  // Counts over the whole list, before the cut: with 8 orders of which 6 are open, the heading
  // says 6 open above 5 rows.
  return box(`Orders on this line · ${orders.filter(isOrderOpen).length} open`, list(rows));
}

/**
 * Returns the place straight away and lets whenRead fill it, so a slow read of the orders does not
 * hold back the rest of the drawer.
 */
export function ordersBox(ctx: YearContext, line: ReportLine): HTMLElement {
  const place = el('div');
  const waiting = box('Orders on the line', note('Reading…'));
  whenRead(ctx, place, ordersOf(ctx, line.qzid), (orders) => fill(place, listedBox(ctx, orders)), waiting);
  return place;
}
