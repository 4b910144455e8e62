/** The list of orders, one group of states at a time. */
import './orders.css';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { nextTurn } from '#shared/async';
import { nowIso } from '#shared/clock';
import { chunk } from '#shared/collections';
import { bareUid } from '#shared/provisioning/ids';
import { joinPresent, plural } from '#shared/text';
import { dateLong } from '#shared/written-days';
import { asOf, deptPills, pills, viewBar } from '../frame/bar';
import type { ProvContext } from '../frame/context';
import { chipOf } from '../order/actions';
import { tone0250 } from '../words/order';
import { nameOf } from '../words/people';
import { deptWord } from '../words/tables';
import { roleWords } from '../words/time';
import { groupCounts, groupTitle, inOrderGroup, ORDER_GROUPS } from './groups';
import { ordersRows } from './read';
import {
  type DeliveryBanner,
  deliveryToday,
  estimatesOf,
  type ListReader,
  orderCells,
  orderStateDetail,
  ordersSummary,
  rulesLine,
  stillToReceive,
} from './words';

/**
 * Serves both as the least number of rows drawn at once and as the size of each later portion.
 */
const ROWS_PER_SLICE = 80;
/**
 * In pixels, and meant as a lower bound. If real rows were lower than this, the first draw could
 * end above the place the person has scrolled to.
 */
const LEAST_ROW_HEIGHT = 44;

/**
 * Gathers what the wording needs, so that it does not depend on the page context. The time is that
 * of the loaded overview where there is one, which keeps "today" in step with the data; the clock
 * is the fallback.
 */
function readerOf(ctx: ProvContext): ListReader {
  const { people } = ctx.st;
  return {
    tz: ctx.tz(),
    now: ctx.home?.as_of_at ?? nowIso(),
    nameOf: (id) => nameOf(people, id),
    roleOf(id) {
      const person = people[bareUid(id)];
      return person ? roleWords(person.role, person.dept, person.lead) : null;
    },
  };
}

/**
 * Takes the rows before they are cut by group, otherwise the other pills would count zero. A
 * choice is written to the context first and painted after, since painting reads it from there.
 */
function groupPills(ctx: ProvContext, rows: readonly OrderListRow[]): HTMLElement {
  const counts = groupCounts(rows);
  const choices = ORDER_GROUPS.map(({ key, title }) => ({ value: key as string, label: `${title} ${counts[key]}` }));
  return pills('Orders by state', choices, ctx.group, (group) => {
    ctx.group = group;
    ctx.paint();
  });
}

/**
 * The message is shown to every reader, but the button needs an order to open, the right to
 * receive, and a session that is neither read-only nor in `godmode`.
 */
function deliveryBanner(ctx: ProvContext, tone: Tone, told: DeliveryBanner | null): HTMLElement | null {
  if (!told) return null;
  const { title, text, receive: order } = told;
  const mayReceive = !ctx.readOnly && !ctx.st.godmode && ctx.st.can.receive;
  const actions = mayReceive && order && button('Receive…', { onClick: () => ctx.go('order', { order }) });
  return banner({ tone, title, text: keepNumber(text), actions });
}

function stateCell(row: OrderListRow, words: string, reader: ListReader): HTMLElement {
  const detail = orderStateDetail(row, reader);
  const { tone } = chipOf(row, reader.tz);
  return el(
    'div',
    { class: 'p6-state' },
    chip(words, tone0250(row.state, tone), { title: words }),
    detail && muted(detail),
  );
}

function columnsOf(ctx: ProvContext, rows: readonly OrderListRow[], currency: string): Column<OrderListRow>[] {
  const { me } = ctx.st;
  const reader = readerOf(ctx);
  const cells = new WeakMap<OrderListRow, ReturnType<typeof orderCells>>();
  // All nine columns ask for the same row, so its cells are worked out once and kept. The map
  // belongs to this one call: a new paint starts afresh and cannot show old words.
  const of = (row: OrderListRow) => {
    const known = cells.get(row) ?? orderCells(row, deptWord, me);
    cells.set(row, known);
    return known;
  };
  return [
    {
      title: 'Order',
      // The totals here and under the estimate cover all rows of the group, including those not
      // drawn yet.
      cell: (row) => strong(keepNumber(of(row).order)),
      total: plural(rows.length, 'order'),
    },
    { title: 'Supplier', cell: (row) => of(row).supplier, wrap: true },
    { title: 'Dept', cell: (row) => of(row).dept },
    { title: 'For', cell: (row) => of(row).for, wrap: true },
    { title: 'Lines', cell: (row) => of(row).lines, numeric: true },
    { title: 'Estimate', cell: (row) => of(row).estimate, numeric: true, total: estimatesOf(rows, currency) },
    { title: 'Paid by', cell: (row) => of(row).paid_by },
    { title: 'State', cell: (row) => stateCell(row, of(row).state, reader), wrap: true },
    {
      title: 'Check',
      cell(row) {
        const { check, check_chip } = of(row);
        return el('div', { class: 'p6-state' }, check_chip && chip(check_chip, 'warn'), muted(check));
      },
      wrap: true,
    },
  ];
}

/** Enough to fill the window where the person has scrolled to. */
function rowsAtOnce({ scrollTop, clientHeight }: HTMLElement): number {
  // At the top of a window 900 high, 21 rows would do, so 80 are drawn. Scrolled down by 6000, it
  // takes 6900 / 44, rounded up to 157, so the place is still there after a repaint.
  return Math.max(ROWS_PER_SLICE, Math.ceil((scrollTop + clientHeight) / LEAST_ROW_HEIGHT));
}

/**
 * Shared by all paints of this module, so that a table still being filled can tell that a newer
 * one has taken its place.
 */
let newestTable: HTMLElement | null = null;

/** The first rows are there at once, and the others follow while the window stays alive. */
function ordersTable(ctx: ProvContext, rows: readonly OrderListRow[], currency: string): HTMLElement {
  // Read before the new table is built, while the root still has the scroll position of the
  // present view.
  const first = rowsAtOnce(ctx.s.root);
  const list = table({
    label: groupTitle(ctx.group),
    columns: columnsOf(ctx, rows, currency),
    rows: rows.slice(0, first),
    onOpen: ({ order }) => ctx.go('order', { order }),
  });
  newestTable = list;
  const drawOthers = async () => {
    for (const slice of chunk(rows.slice(first), ROWS_PER_SLICE)) {
      await nextTurn();
      // Checked after each wait, because a repaint or the end of the window can fall into it. Of
      // 200 rows with 80 drawn, portions of 80 and 40 follow unless this stops them.
      if (newestTable !== list || ctx.s.signal.aborted) return;
      list.addRows(slice);
    }
  };
  // Deliberately not awaited: the table is returned with its first rows, and the others are added
  // to the same element later.
  void drawOthers();
  return list;
}

function listCard(ctx: ProvContext, rows: readonly OrderListRow[]): HTMLElement {
  const currency = ctx.ccy();
  const title = groupTitle(ctx.group);
  if (rows.length === 0) {
    const text = ctx.group === 'to_approve' ? 'Nothing waits for approval.' : 'No order here.';
    return card({ title }, emptyState({ text, compact: true }));
  }
  const footer = muted(ordersSummary(rows, currency));
  return card({ title, flush: true, footer, class: 'p6-orders' }, ordersTable(ctx, rows, currency));
}

/** What the checks in the list mean. */
export function checkNote(rows: readonly Pick<OrderListRow, 'state' | 'number' | 'quotes'>[]): string {
  const open = rows.filter(({ state, number }) => state === 'quoting' && number);
  // One chosen quote among the orders named is enough to drop this addition, as it would no longer
  // hold for all of them.
  const until = open.some(({ quotes }) => quotes?.chosen) ? '' : ', before a quote is chosen';
  const numbers = open.map(({ number }) => number).join(', ');
  // Without such orders `numbers` is an empty string, and the bracket is left out of the sentence.
  const quoting = numbers && `(${numbers}: as it reads now${until})`;
  return `${joinPresent(['Budget check: each order’s check as it read when the order was approved', quoting], ' ')}.`;
}

/**
 * Rows are read for the chosen department and then cut by group. The pills and today's delivery
 * use the uncut list, so a delivery is announced whichever group is open. Overdue ones come from
 * the overview, and without it that banner is absent.
 */
export async function ordersPage(ctx: ProvContext): Promise<Content> {
  const { home } = ctx;
  const all = await ordersRows(ctx, ctx.dept);
  const rows = all.filter((row) => inOrderGroup(ctx.group, row));
  return [
    viewBar(groupPills(ctx, all), deptPills(ctx), asOf(home && `As of ${dateLong(home.as_of_at, ctx.tz())}`)),
    deliveryBanner(ctx, 'busy', deliveryToday(all, readerOf(ctx))),
    deliveryBanner(ctx, 'warn', stillToReceive(home?.today.overdue ?? [])),
    listCard(ctx, rows),
    stack({ gap: 1 }, muted(rulesLine(home?.rules)), muted(keepNumber(checkNote(rows)))),
  ];
}
