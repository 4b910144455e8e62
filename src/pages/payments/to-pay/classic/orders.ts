/** Provisioning's orders in To Pay: those that wait for their bill, and the one that a bill comes from. */
import type { BillOrder } from '#core/provisioning/bills/beside-order';
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { amountText } from '#pages/kit/amount';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, countBadge } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState } from '#pages/kit/states';
import { eyebrow, muted, toned } from '#pages/kit/text';
import type { BillDetail } from '#shared/bills/detail';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent } from '#shared/text';
import { integerOrNull } from '#shared/values';
import { plainMoney } from '../words';
import { act } from './act';
import { type OpenBill, type Screen, takeTurn } from './screen';

const NOTHING_EXPECTED = {
  title: 'Nothing expected',
  text: 'An approved order shows here until its bill arrives or its card payment is matched.',
};
const COUNTED_ONCE =
  'Each is committed on its budget line; when the bill or the card line arrives it takes over, so the order is never counted twice.';

/**
 * With budget v2 off, or after a failed read, the list becomes empty rather than staying as it
 * was, so `expectedList` shows its empty state. An answer whose turn has passed changes nothing
 * and paints nothing.
 */
export async function loadExpected(screen: Screen): Promise<void> {
  const isWanted = takeTurn(screen, 'expected');
  const orders = screen.budgetV2 ? await orNull(bridge.provExpected(screen.mcId)) : null;
  if (!isWanted()) return;
  screen.expected = orders ?? [];
  screen.paintMain();
}

/**
 * Only "card" and "proforma" have words of their own. Any other way of paying, or none, means that
 * a bill is awaited.
 */
function awaitedWords(payBy: string | null): string {
  if (payBy === 'card') return 'a card payment expected';
  return payBy === 'proforma' ? 'pay before delivery' : 'its bill to come';
}

function expectedRow(order: OrderListRow): HTMLElement {
  const line = order.check?.line_name;
  // The estimate is a number in minor units, while `plainMoney` is given its amounts as text, as
  // on the bills.
  const amount = amountText(plainMoney(String(order.est_minor), order.currency));
  return listRow({
    key: order.order,
    title: keepNumber(`${order.number ?? 'An order'} · ${order.supplier?.name ?? 'no supplier yet'}`),
    subtitle: joinPresent([order.for?.label, awaitedWords(order.pay_by), line && `committed on ${line}`]),
    end: stack({ gap: 1, align: 'end' }, amount, chip(order.status_words)),
  });
}

export function expectedList({ expected }: Screen): Content {
  if (expected.length === 0) return card({}, emptyState(NOTHING_EXPECTED));
  const title = 'Orders waiting for their bill or card payment';
  return [
    card({ title, chips: countBadge(expected.length), flush: true }, list(expected.map(expectedRow))),
    muted(COUNTED_ONCE),
  ];
}

/** How the bill stands to its order. */
function comparedLines({ tolerance, credit_words }: BillOrder) {
  // Tolerance words are always muted, and take the warning tone only when the order has to be
  // approved again. Credit words carry the warning whenever there are any.
  return [
    tolerance && muted(tolerance.result === 'reapprove' ? toned('warn', tolerance.words) : tolerance.words),
    credit_words && muted(toned('warn', credit_words)),
  ];
}

function linkButton(screen: Screen, bill: BillDetail, order: OrderListRow): HTMLElement {
  const name = order.number ?? 'the order';
  // A line chosen for the bill wins over the order's line, and null is sent when neither has one.
  // The bill's category is kept, so linking adds the order without changing what a person has set.
  const budget = {
    line: bill.budget?.line ?? order.check?.line ?? null,
    category: bill.budget?.category ?? null,
    order: order.order,
  };
  // The revision is the one the button was drawn with. `paintOrder` counts the revision as part of
  // what it drew, so a newer bill gets a new button.
  const body = { rev: bill.rev, fields: { budget } };
  return button(`Link to ${name}`, {
    onClick: async () =>
      void (await act(screen, bill, { action: 'edit', body, done: `The bill takes the place of ${name}` })),
  });
}

function orderBlock(screen: Screen, bill: BillDetail, answer: BillOrder): Content {
  const { linked, proposed } = answer;
  // An existing link settles the matter: a proposal in the same answer is not shown. The link is
  // also shown to someone who can't edit the bill.
  if (linked) {
    const facts = { number: linked.number ?? 'an order', est_minor: linked.est_minor };
    const from = chip(keepNumber(pw('bill.from_order', facts, linked.currency)), 'accent');
    return [eyebrow('Provisioning'), from, ...comparedLines(answer)];
  }
  // A proposal is only of use with its button, and that button edits the bill, so it needs the
  // right to edit.
  if (!proposed || !bill.can.edit) return null;
  return [
    eyebrow('Provisioning'),
    muted(`Looks like ${proposed.row.number ?? 'an order'} · ${proposed.why}`),
    ...comparedLines(answer),
    row({}, linkButton(screen, bill, proposed.row)),
  ];
}

/** What the block showed stays until the new answer has come. */
export async function paintOrder(screen: Screen, open: OpenBill, bill: BillDetail): Promise<void> {
  const { money, budget } = bill;
  const amountMinor = integerOrNull(money.amount);
  // This stands before the turn is taken, so a bill that can't be asked about neither sends a
  // question nor touches the block. An amount of 0 is still asked about.
  if (!screen.budgetV2 || amountMinor === null) return;
  const date = money.issueDate ?? bill.createdAt?.slice(0, 10);
  const { order, landed } = budget ?? {};
  const asked = { bill: bill.bill, order, landed, payee: bill.payee.name, currency: money.currency };
  // The turn has its own name, so reading the order and reading the budget don't cancel each
  // other.
  const isWanted = takeTurn(screen, 'order');
  const answer = await orNull(bridge.provBillOrder(screen.mcId, { ...asked, amountMinor, date }));
  // Revision and edit right belong to what is drawn: the link button sends the one and appears
  // only with the other. The same answer for a new revision must therefore be drawn again.
  const drawn = JSON.stringify([answer, bill.rev, bill.can.edit]);
  if (!isWanted() || screen.open !== open || drawn === open.orderDrawn) return;
  open.orderDrawn = drawn;
  // A failed read hands on null here, so the block doesn't keep an order that the latest read
  // could not confirm.
  repaint(open.order, answer && orderBlock(screen, bill, answer));
}
