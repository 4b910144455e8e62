/** How every bill stands to its order, and the bills of one order. */

import { amountText } from '#pages/kit/amount';
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import { money2 } from '#shared/written-money';
import { linkContext, linkRow, orderBillsModel } from './models/order-links';
import { backBar, billRow, billsCard } from './screen/parts';
import { allBills, choose, type Live, type Screen, select } from './screen/state';

/**
 * Draws two pages into the main slot: a table of how bills stand to their orders, and the bills of
 * a single order. Both take their bills afresh from allBills at each paint and let a model word
 * them before anything is drawn. Clicks go back through the screen, which holds the selection and
 * the current page. paintLinks may also move the selection itself, once, while paintOrder reports
 * whether it had anything to paint.
 */
function linkCell({ link, words }: ReturnType<typeof linkRow>): HTMLElement {
  return stack({ gap: 0 }, link, el('div', { class: 'tp-link-words k-muted' }, keepNumber(words)));
}

export function paintLinks(screen: Screen, live: Live): void {
  const { seat } = live;
  // A rejected bill stays only if it has an order, and a proposed order is enough for that.
  const bills = allBills(live).filter(({ state, order }) => state !== 'denied' || order);
  const rows = bills.map((bill) => linkRow(bill, seat));
  // On the first paint with this seat flag, the first proposed link is selected. The mark is set
  // even when none is found, so a later repaint never takes the selection away from the person.
  // This has to come before the table is built, which reads the selection to mark its row.
  if (seat.lanternwick && !screen.linksOpened) {
    screen.linksOpened = true;
    const proposed = rows.find(({ link }) => link === 'Proposed');
    if (proposed && proposed.bill !== screen.selected) choose(screen, proposed.bill);
  }
  const links = table({
    label: 'Bills and their orders',
    rows,
    isSelected: ({ bill }) => Boolean(seat.lanternwick) && bill === screen.selected,
    onOpen({ bill }) {
      // Without the flag no row is marked here, and opening one leaves for the list. The page is
      // set before select is called, so the selection is made with the list as the current page.
      if (!seat.lanternwick) screen.page = { kind: 'list' };
      select(screen, bill);
    },
    columns: [
      {
        title: 'Bill',
        cell: ({ title, sub }) => stack({ gap: 0 }, keepNumber(title), muted(sub)),
        grow: true,
        wrap: true,
      },
      { title: 'Link', cell: linkCell, grow: true, wrap: true },
      { title: 'Words on the bill', cell: ({ words }) => keepNumber(words), grow: true, wrap: true },
      { title: 'State', cell: ({ state }) => state, wrap: true },
      {
        title: 'Amount',
        // Only null leaves the cell without an amount; a zero is still written out as money.
        cell: ({ amountMinor, currency }) => amountMinor !== null && amountText(money2(amountMinor, currency)),
        numeric: true,
      },
    ],
  });
  repaint(
    screen.slots.main,
    backBar(screen, 'Every link state'),
    muted(linkContext(seat)),
    billsCard(`Bills and their orders · ${rows.length}`, { class: 'tp-links' }, links),
  );
}

/** False when the order has no bills any more. */
export function paintOrder(screen: Screen, live: Live, id: string, focus: string): boolean {
  // A proposed order does not count as the bill's own yet, so such a bill is left out even when
  // the id matches.
  const bills = allBills(live).filter(({ order }) => order?.order === id && order.link !== 'proposed');
  const order = bills[0]?.order;
  // Returns before any repaint, so the main slot keeps what it had and the caller can show another
  // page.
  if (!order) return false;
  const { chip, context, head, lead, title, rows, foot } = orderBillsModel(order, bills, live.seat, focus);
  const drawn = rows.map((listed) => billRow(listed, screen));
  const open = () => screen.open('provisioning', { order: order.order });
  repaint(
    screen.slots.main,
    backBar(screen, chip),
    muted(context),
    el('h2', {}, head),
    lead && el('p', {}, lead),
    billsCard(title, {}, list(drawn)),
    foot && muted(foot),
    linkButton(`Open ${order.number ?? 'the order'}`, open),
  );
  return true;
}
