/** Provisioning's home: what happens today, the next trip, the departments' budgets, the last orders and the set-up. */
import './home.css';
import '#pages/budget/parts/parts.css';
import { Boxes, Check, Mail, MapPin, Plus } from 'lucide';
import type { ProvHome } from '#core/provisioning/home';
import { getStatus } from '#pages/account/identity';
import { hasLapsed } from '#pages/account/identity/words';
import { bar, barLegend } from '#pages/budget/parts/figures';
import { openProvImport } from '#pages/import/provisioning-wizard/open';
import { amountText } from '#pages/kit/amount';
import { iconTile } from '#pages/kit/avatar';
import { linkButton } from '#pages/kit/button';
import { card, figure, tile } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, flag } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { sumBy } from '#shared/collections';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent, plural } from '#shared/text';
import { clamp } from '#shared/values';
import { money0, money2 } from '#shared/written-money';
import { openNewOrder } from '../builder/start';
import { asOf, deptPills, viewBar } from '../frame/bar';
import { isViewOnly, mayOrder, type ProvContext, type ProvView } from '../frame/context';
import { chipOf } from '../order/actions';
import { rulesLine } from '../orders/words';
import { chooseItemGroup } from '../stock/groups';
import { tone0250 } from '../words/order';
import { deptWord } from '../words/tables';
import { asOfLine, personOf } from '../words/time';
import { nextTrip } from './trip';
import { deptHeads, homeTiles, setupWords } from './words';

/**
 * All three are derived from what they describe, so a change to the home answer or to the tiles
 * shows up here as a type error.
 */
type DepartmentFacts = ProvHome['departments'][number];
type RecentOrder = ProvHome['recent_orders'][number];
type HomeTile = ReturnType<typeof homeTiles>[number];

/**
 * The group is chosen before the view changes, so that the stock view already finds it when it is
 * drawn.
 */
function openShort(ctx: ProvContext): void {
  chooseItemGroup('below');
  ctx.go('stock');
}

/** Where a tile leads; nowhere while it has nothing to show. */
function tileAction(ctx: ProvContext, { key, big, tone }: HomeTile): (() => void) | null {
  // Gives back a handler and does nothing yet. On the click, `ctx.group` is set first, since the
  // orders view is opened right after it.
  const openOrders = (group: string) => () => {
    ctx.group = group;
    ctx.go('orders');
  };
  // A person's own orders come first when nothing waits for approval or when they may not approve:
  // the click then opens one order directly, those to send before those sent back. With send A and
  // B, change C and a count of 0, it opens A. With a count of 3 and the right to approve, it opens
  // the list instead. Without own orders it is the list too, so this tile has a handler even at 0.
  if (key === 'to_approve') {
    const { send = [], change = [] } = ctx.home?.today.own ?? {};
    const [order] = [...send, ...change];
    return order && (big === 0 || !ctx.st.can.approve) ? () => ctx.go('order', { order }) : openOrders('to_approve');
  }
  // The tone is set by overdue orders, so the tile still leads to the open orders when nothing is
  // due today but something earlier has not come.
  if (key === 'deliveries') return big > 0 || tone ? openOrders('open') : null;
  // What is left are the critical spares and the stores below par. Both open the same stock group,
  // and a view-only context gets no handler.
  return big > 0 && !isViewOnly(ctx) ? () => openShort(ctx) : null;
}

/**
 * A tile without an action becomes a plain box, so that it does not offer a click that does
 * nothing.
 */
function tileCard(ctx: ProvContext, shown: HomeTile): HTMLElement {
  const { title, big, lines, tone } = shown;
  const note = lines.map((line) => el('div', {}, keepNumber(line)));
  const facts = figure({ label: title, value: String(big), note, tone: tone ?? undefined });
  const onClick = tileAction(ctx, shown);
  return onClick ? tile({ onClick }, facts) : el('div', { class: 'k-card p6-tile' }, facts);
}

/**
 * The drawn parts are cut so that together they never pass the budget, paid money taking its room
 * first. With a budget of 1000, 800 paid and 400 committed, the bar shows 800 and 200. The label
 * is made from the uncut amounts and still says 400, so an overrun stays readable there and in the
 * `over` state.
 */
function spentBar(department: DepartmentFacts, currency: string): HTMLElement {
  const { dept, lines, budget_minor: budget, left_minor, state } = department;
  const paid = sumBy(lines, ({ paid_minor }) => paid_minor);
  const committed = sumBy(lines, ({ committed_minor }) => committed_minor);
  const money = (minor: number) => money0(minor, currency);
  const drawn = clamp(paid, 0, budget);
  const track = bar(budget, drawn, clamp(committed, 0, budget - drawn), null, { over: state === 'over' });
  track.role = 'img';
  track.ariaLabel = `${deptWord(dept)}: ${money(paid)} paid, ${money(committed)} committed, ${money(left_minor)} left of ${money(budget)}`;
  return track;
}

function departmentRow(department: DepartmentFacts, currency: string): HTMLElement {
  const { dept, words, state } = department;
  // Words made of several parts get a line of their own under the name; short ones stand at the
  // right of it. Exactly one of the two places is filled.
  const isLong = words.includes(' · ');
  const said = el('span', { class: 'k-muted', 'data-over': flag(state === 'over') }, words);
  return el(
    'div',
    { class: 'p6-dept' },
    row({ justify: 'space-between' }, row({}, strong(deptWord(dept)), muted(deptHeads(department))), !isLong && said),
    isLong && said,
    spentBar(department, currency),
  );
}

/**
 * An empty list has three reasons: the budget was read but names no department, the sign-in has
 * lapsed, or the person's department has no lines yet. The first is tested before the account
 * status, which only matters to somebody who does not read the budget.
 */
function noDepartmentWords(readsBudget: boolean): string {
  if (readsBudget) return 'No budget line names a department yet.';
  return hasLapsed(getStatus())
    ? `Your department’s budget is kept on ${SERVICE_NAME}. Sign in again to see how it stands.`
    : 'Your department’s card shows once its lines are in the budget.';
}

function departmentsCard({ departments, fiscal_year, currency, reads_budget }: ProvHome): HTMLElement {
  const title = `Departments · left of the ${fiscal_year} budget`;
  if (departments.length === 0) {
    return card({ title }, emptyState({ text: noDepartmentWords(reads_budget), compact: true }));
  }
  return card(
    { title },
    departments.map((department) => departmentRow(department, currency)),
    barLegend({ paid: 'Paid', committed: 'Committed', left: 'Left' }),
  );
}

/**
 * Both the number and the supplier's name can be missing on an order that is still being written,
 * and an empty one is treated like a missing one. The chip's text comes from `chipOf`, while its
 * tone is passed through `tone0250` together with the state.
 */
function orderRow(ctx: ProvContext, order: RecentOrder): HTMLElement {
  const { number, supplier, dept, lines, est_minor, currency, state } = order;
  const { text, tone } = chipOf(order, ctx.tz());
  return listRow({
    key: order.order,
    title: keepNumber(`${number || 'Not numbered yet'} · ${supplier?.name || 'No supplier yet'}`),
    subtitle: joinPresent([
      deptWord(dept),
      order.for?.label,
      lines === 1 ? '1 line' : pw('status.lines', { n: lines }),
      order.queued && 'sends when online',
    ]),
    end: [amountText(money2(est_minor, currency)), chip(text, tone0250(state, tone))],
    onOpen: () => ctx.go('order', { order: order.order }),
  });
}

/**
 * The group is reset to `all` because `ctx.group` is shared with the tiles, which may have left it
 * at `to_approve` or `open`. The number in the title counts the orders listed here, not all that
 * the yacht has.
 */
function recentOrders(ctx: ProvContext, { recent_orders: orders }: ProvHome): HTMLElement {
  const openAll = () => {
    ctx.group = 'all';
    ctx.go('orders');
  };
  const head = { title: `Recent orders · ${orders.length}`, actions: linkButton('All orders', openAll) };
  if (orders.length === 0) return card(head, emptyState({ text: 'No order yet.', compact: true }));
  return card({ ...head, flush: true }, list(orders.map((order) => orderRow(ctx, order))));
}

/**
 * Matched by position to the chips of `setupWords`: catalogue, places, suppliers, opening counts.
 * A change of order in one place needs the same change in the other.
 */
const SETUP_VIEWS: readonly ProvView[] = ['stock', 'places', 'suppliers', 'counts'];

function setupCard(ctx: ProvContext, home: ProvHome): HTMLElement {
  const { chips, line } = setupWords(home, ctx.tz());
  const { catalogue, places, suppliers } = home.first_day;
  // There are three counts for up to four chips. The fourth chip exists only once there is an
  // opening count, and its missing entry here is undefined, which is not 0, so it is marked as
  // begun. With counts of 12, 0 and 3, the places chip alone stays neutral and without a check
  // mark.
  const counts = [catalogue, places, suppliers];
  const marks = chips.map((words, index) => {
    const view = isViewOnly(ctx) ? undefined : SETUP_VIEWS[index];
    const isBegun = counts[index] !== 0;
    return chip(words, isBegun ? 'ok' : 'neutral', {
      icon: isBegun ? Check : undefined,
      onClick: view && (() => ctx.go(view)),
    });
  });
  const actions = !isViewOnly(ctx) && ctx.st.can.manage && linkButton('Import…', () => openProvImport(ctx));
  return card({ title: 'Set up', actions }, row({ wrap: true }, marks), muted(line));
}

/**
 * Once there is one supplier the line counts them. Before that it mentions the vendors already
 * known to procurement, if there are some.
 */
function suppliersSoFar({ suppliers, procurement_vendors: known }: ProvHome['first_day']): string {
  if (suppliers > 0) return `${plural(suppliers, 'supplier')} so far · add the next`;
  return known > 0 ? pw('home.first_suppliers_sub', { n: known }) : 'Add the ones you order from';
}

/** The way in, for a yacht that has ordered nothing yet. */
function firstDay(ctx: ProvContext, { first_day: facts }: ProvHome): HTMLElement {
  // Suggested places take precedence over the count of places on board; null and 0 both fall back
  // to that count. The last row stays visible but cannot be opened by somebody who may not order.
  const { catalogue, places, places_suggested, band } = facts;
  return card(
    { title: 'First day · Provisioning', flush: true },
    list(
      listRow({
        start: iconTile(Boxes),
        title: pw('home.first_catalogue', { n: catalogue }),
        subtitle:
          'Fresh, dry, frozen, drinks, amenities, cleaning, deck stores, filters and safety. Edit or add your own — or import yours.',
        onOpen: () => ctx.go('stock'),
      }),
      listRow({
        start: iconTile(MapPin),
        title: pw('home.first_places'),
        subtitle: places_suggested
          ? pw('home.first_places_sub', { n: places_suggested, band: band ?? '40-50' })
          : `${plural(places, 'place')} on board so far`,
        onOpen: () => ctx.go('places'),
      }),
      listRow({
        start: iconTile(Mail),
        title: pw('home.first_suppliers'),
        subtitle: suppliersSoFar(facts),
        onOpen: () => ctx.go('suppliers'),
      }),
      listRow({
        start: iconTile(Plus),
        title: pw('home.first_order'),
        subtitle: 'Start from a list: the charter standard list or your own template.',
        onOpen: mayOrder(ctx) ? () => openNewOrder(ctx) : undefined,
      }),
    ),
  );
}

/**
 * The page is handed over in one piece, so it waits for `nextTrip`, which may read the trip's
 * orders first. Without `ctx.home` the top bar is still drawn, with a card that says the read
 * failed. The first-day card shows only at exactly 0 orders, and the rules line only to those who
 * just view.
 */
export async function homePage(ctx: ProvContext): Promise<Content> {
  const { home, st } = ctx;
  const top = viewBar(deptPills(ctx), asOf(home && asOfLine(home.as_of_at, ctx.tz(), personOf(st))));
  if (!home) return [top, card({}, emptyState({ text: 'Provisioning could not be read.', compact: true }))];
  return [
    top,
    home.first_day.orders === 0 && firstDay(ctx, home),
    el(
      'div',
      { class: 'p6-tiles' },
      homeTiles(home).map((shown) => tileCard(ctx, shown)),
    ),
    el(
      'div',
      { class: 'p6-columns' },
      stack({ gap: 4 }, await nextTrip(ctx, home), departmentsCard(home)),
      stack({ gap: 4 }, recentOrders(ctx, home), setupCard(ctx, home)),
    ),
    isViewOnly(ctx) && muted(rulesLine(home.rules)),
  ];
}
