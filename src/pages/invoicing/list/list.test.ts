/*
 * Checks the words on the list of invoices, the list of orders and the screen that makes an
 * invoice from an order. Most tests build a screen from fixtures, flatten it with `textsIn` and
 * look for sentences that must or must not appear. The amounts rest on one fixture order: 10 kilos
 * at €2.00, of which 7 were received, so €14.00 is to be invoiced and €6.00 is credit.
 */
import { expect, test } from 'vitest';
import type { InvoiceOrder, InvoiceOrderLine, SalesInvoice } from '#shared/invoicing/records';
import { invoicing, salesInvoice, shortOrder, textsIn } from '#testing/fixtures/invoice-screens';
import { fromOrderScreen } from '../orders/from-order';
import { lineNote } from '../orders/lines';
import { ordersScreen } from '../orders/list';
import { listScreen } from './screen';

/**
 * It lacks `list` on purpose: each test adds its own, or null for a list that was never read.
 */
const DATA = { details: {}, orders: null, error: null, filter: 'all', selected: null };

function listOf(items: SalesInvoice[]) {
  // A null cursor means that the list is whole; a test that needs an unfinished one sets its own.
  return { items, cursor: null, menu: [], kind: 'vessel' as const, next_number: 'AUR-0009' };
}

test('each currency has a sum of its own, and part paid invoices are among the sent', () => {
  const items = [
    salesInvoice({ id: 1, number: 'AUR-0001', due_minor: 100_000 }),
    salesInvoice({ id: 2, number: 'AUR-0002', state: 'partial', due_minor: 50_000, currency: 'USD' }),
    salesInvoice({ id: 3, number: 'AUR-0003', state: 'paid' }),
  ];
  const { body } = listScreen(invoicing(), { ...DATA, list: listOf(items), filter: 'sent' });
  // The body may also hold empty places and plain strings, so both are ruled out before `k` is
  // read.
  const tiles = body.find((node) => node && typeof node === 'object' && node.k === 'tiles');
  expect(tiles).toMatchObject({
    items: [
      { k: ['Draft'], v: [{ minor: 0, ccy: 'EUR' }], sub: ['none'] },
      {
        k: ['Sent · unpaid · 2'],
        v: [
          { minor: 100_000, ccy: 'EUR' },
          { minor: 50_000, ccy: 'USD' },
        ],
        sub: ['AUR-0001 + AUR-0002 · waiting'],
      },
      { k: ['Paid · 1'] },
      { k: ['Overdue'] },
    ],
  });
  const texts = textsIn(body);
  // The "sent" filter takes in the part paid invoice, which makes two of three. That state still
  // has its own tab, which counts it alone.
  expect(texts).toContain('2 of 3 shown');
  expect(texts).toContain('Part paid · 1');
  expect(texts).not.toContain('AUR-0003 · Azure');
});

test('a list that is not whole says so, and nothing is due on a cancelled invoice', () => {
  const items = [salesInvoice({ state: 'canceled' })];
  const texts = (kind: 'vessel' | 'supplier', cursor: string | null) =>
    textsIn(listScreen(invoicing({ kind }), { ...DATA, list: { ...listOf(items), kind, cursor } })).join('\n');
  // Both kinds of company are tried, since the warning must not depend on which list is drawn.
  for (const kind of ['vessel', 'supplier'] as const) {
    expect(texts(kind, '2')).toContain('Not all could be read');
    expect(texts(kind, null)).not.toContain('Not all');
  }
  // The pattern wants a word and a digit after "due", as in a due date.
  expect(texts('vessel', null)).not.toMatch(/due \w+ \d/);
});

test('an invoice of another year is listed with it', () => {
  const items = [salesInvoice({ issue_date: '2024-12-09', due_date: '2025-01-08' })];
  for (const kind of ['vessel', 'supplier'] as const) {
    const texts = textsIn(listScreen(invoicing({ kind }), { ...DATA, list: { ...listOf(items), kind } })).join('\n');
    // The texts are joined by line breaks, which a plain dot would not match, hence `[\s\S]`.
    expect(texts).toMatch(/Mon 9 Dec 2024[\s\S]*due Wed 8 Jan 2025/);
  }
});

test('without a list the failure shows, and who may not issue is told who does', () => {
  const captain = { ...invoicing(), readAt: null, role: 'captain', can: { ...invoicing().can, issue: false } };
  const { body, actions, status } = listScreen(captain, { ...DATA, list: null, error: 'No connection' });
  // The action stays in its place as `false` when the person may not issue, and the status is
  // empty because the failure is told in the body.
  expect([actions, status]).toEqual([[false], '']);
  expect(textsIn(body)).toEqual(
    expect.arrayContaining(['No connection', 'New invoices · issued by the manager Marco']),
  );
  const offline = textsIn(listScreen({ ...captain, offline: true }, { ...DATA, list: null }).body);
  expect(offline).toContain('Not connected · nothing kept on this Mac yet');
  const supplier = { ...invoicing({ kind: 'supplier' }), readAt: null, offline: true };
  const ofSupplier = textsIn(listScreen(supplier, { ...DATA, list: null }).body);
  // A list that was not read is not an empty one, so none of the three may claim that there are no
  // invoices.
  for (const texts of [textsIn(body), offline, ofSupplier]) {
    expect(texts.filter((text) => text.startsWith('No invoices yet'))).toEqual([]);
  }
});

test('a supplier sees what an order comes to as it was received', () => {
  const supplier = invoicing({ kind: 'supplier', company: 'Market' });
  const list = { ...listOf([]), kind: 'supplier' as const };
  const texts = textsIn(listScreen(supplier, { ...DATA, list, orders: [shortOrder()] }));
  expect(texts).toContain('1 line as received, €6.00 credit out');
  // The same order with an invoice attached no longer waits, so the list has nothing to offer.
  const invoiced = shortOrder({ invoiced: { id: 7, number: 'MAR-0007' } });
  expect(textsIn(listScreen(supplier, { ...DATA, list, orders: [invoiced] }))).toEqual(
    expect.arrayContaining(['Nothing to invoice', 'No order is waiting to be invoiced']),
  );
  expect(textsIn(ordersScreen(supplier, [shortOrder()], []))).toContain(
    '1 line · received Sun 4 Oct 12:00 with differences · credit €6.00 asked · €14.00 to invoice',
  );
});

test('a draft from before an order was received short is not sent unawares', () => {
  // The comparison must use the sum before tax. A draft of 1400 has a total of 1680 and still
  // matches the order's €14.00, while one of 2000 was made before the shortage was known.
  const supplier = invoicing({ kind: 'supplier', company: 'Market' });
  // VAT that was added by hand is no difference from the order.
  const draft = (sub_total_minor: number) =>
    salesInvoice({ state: 'draft', number: 'MAR-0007', sub_total_minor, total_minor: sub_total_minor + 280 });
  const textsWith = (sub_total_minor: number) =>
    textsIn(fromOrderScreen(supplier, shortOrder(), null, draft(sub_total_minor), null)).join('\n');
  const warning = 'MAR-0007 was drafted at €20.00, but the order now comes to €14.00.';
  expect(textsWith(2000)).toContain(warning);
  expect(textsWith(1400)).not.toContain('was drafted');
});

test('what is still to follow of an order is no credit, and is not left out of the invoices unawares', () => {
  const supplier = invoicing({ kind: 'supplier', company: 'Market' });
  // `more` is spread last, so a test can replace the outcome or the received amount of the line;
  // the order's own changes never replace the lines.
  const withFlour = (more: Partial<InvoiceOrderLine>, order: Partial<InvoiceOrder> = {}) =>
    shortOrder({ ...order, lines: shortOrder().lines.map((line) => ({ ...line, outcome: 'to_follow', ...more })) });
  const before = textsIn(fromOrderScreen(supplier, withFlour({}), null, null, null)).join('\n');
  expect(before).toContain('3 kilos to follow');
  expect(before).toContain('1 line is still to follow, and an order is invoiced once');
  // The 3 missing kilos are expected later, so the €6.00 that a shortage would give must not be
  // named.
  expect(before).not.toMatch(/credit €/);

  // The invoice was made from the first delivery.
  const invoice = salesInvoice({ id: 7, number: 'MAR-0007', sub_total_minor: 1400, total_minor: 1400 });
  // Now all 10 kilos have come, worth €20.00, while the invoice from the first delivery stands at
  // €14.00. Both screens have to tell of the difference.
  const came = withFlour({ received_milli: 10_000 }, { invoiced: { id: 7, number: 'MAR-0007' } });
  const list = { ...listOf([invoice]), kind: 'supplier' as const };
  for (const screen of [
    ordersScreen(supplier, [came], [invoice]),
    listScreen(supplier, { ...DATA, list, orders: [came] }),
  ])
    expect(textsIn(screen).join('\n')).toContain('the order now comes to €20.00');
  // Once the invoice's sum before tax equals the order's €20.00, the notice has to go.
  const billed = { ...invoice, sub_total_minor: 2000 };
  expect(textsIn(ordersScreen(supplier, [came], [billed])).join('\n')).not.toContain('now comes to');
});

test('goods for which no price was named are not given away unawares', () => {
  const [flour] = shortOrder().lines;
  const texts = (price_minor: number | null, draft: SalesInvoice | null = null, fees_minor = 0) => {
    // The order is reduced to one line with the given price, so the warning can come from that
    // line alone.
    const order = shortOrder({ lines: flour ? [{ ...flour, price_minor }] : [], fees_minor });
    return textsIn(fromOrderScreen(invoicing({ kind: 'supplier' }), order, null, draft, null)).join('\n');
  };
  expect(texts(null)).toContain('1 line has no price and counts as €0.00.');
  // The pattern takes up the whole line: without a price there is no amount of credit to put after
  // the shortage.
  expect(texts(null)).toMatch(/^3 kilos short$/m);
  // A fee of €20.00 may already pay for the goods, so the warning is worded with that condition.
  expect(texts(null, null, 2000)).toContain('Unless the delivery fee covers it, choose Edit');
  expect(texts(200)).not.toContain('no price');
  // With a draft made, neither warning may appear.
  expect(texts(null, salesInvoice({ state: 'draft' }))).not.toMatch(/no price|was drafted/);
});

test('the lines of an order come to its total, also where a lower quote was chosen', () => {
  // The negative fee lowers the order by €4.00. It needs a line of its own, or the goods would add
  // up to more than the total.
  const order = shortOrder({ as_received: false, fees_minor: -400 });
  const texts = textsIn(fromOrderScreen(invoicing({ kind: 'supplier' }), order, null, null, null));
  expect(texts).toContain('Less, as quoted');
});

test('an order whose invoice was sent does not ask for a draft', () => {
  const order = shortOrder({ invoiced: { id: 7, number: 'MAR-0007' } });
  // The next number is passed in although the order has its invoice, to show that it is not
  // offered again.
  const texts = textsIn(fromOrderScreen(invoicing({ kind: 'supplier' }), order, 'MAR-0008', null, null));
  expect(texts).toEqual(expect.arrayContaining(['MAR-0007', 'MAR-0007 is made']));
  expect(texts.join()).not.toMatch(/After the draft is made|MAR-0008/);
});

test('an order that came with more than was ordered did not come as ordered', () => {
  const [flour] = shortOrder().lines;
  // 11 kilos at €2.00 make €22.00. Receiving more is a difference too, but it gives no credit.
  const more = shortOrder({ lines: flour ? [{ ...flour, received_milli: 11_000 }] : [] });
  expect(textsIn(ordersScreen(invoicing(), [more], []))).toContain(
    '1 line · received Sun 4 Oct 12:00 with differences · €22.00 to invoice',
  );
});

// Credit is what the ordered goods cost less what came: 3 kilos short are €6.00, and all 10
// refused are €20.00. Rye at 9 × €1.00 leaves 20 − 9 = €11.00. At 10 × €3.00 it costs more than
// the €20.00 ordered, so no credit is named. Quantities are in thousandths and prices in cents.
test.each([
  [{}, '3 kilos short · credit €6.00'],
  [{ outcome: 'refused', received_milli: 0 }, '10 kilos refused · credit €20.00'],
  [{ received_milli: 10_000 }, ''],
  [{ received_milli: 11_000 }, 'more than ordered'],
  [
    { substitution: { new: { name: 'Rye', qty_milli: 9000, unit_price_minor: 100 } } },
    'replaced by Rye 9 kilos at €1.00 · credit €11.00',
  ],
  [
    { substitution: { new: { name: 'Rye', qty_milli: 10_000, unit_price_minor: 300 } } },
    'replaced by Rye 10 kilos at €3.00',
  ],
])('the note of a line with %j', (more, note) => {
  // Each row's changes are laid over the fixture's line, so the empty first row tests the shortage
  // that the fixture already has.
  for (const line of shortOrder().lines) expect(lineNote({ ...line, ...more }, 'EUR')).toBe(note);
});
