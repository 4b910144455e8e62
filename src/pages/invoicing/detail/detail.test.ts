/*
 * Checks the detail screen of one invoice from the outside: fixture records go through
 * detailScreen, and the texts in the nodes it returns are compared with what a reader should find.
 * The cases override a few fields of one fixture invoice, issued to Azure on 5 October 2026 with
 * €1,500.00 due on 4 November. The timeline is also tested by itself through story, which prepares
 * the context that detailScreen otherwise prepares. Times are given in UTC and expected two hours
 * later in October, so the zone of the fixture matters.
 */
import { expect, test } from 'vitest';
import type { InvoicePayment, SalesInvoice } from '#shared/invoicing/records';
import { invoicing, salesInvoice, shortOrder, textsIn } from '#testing/fixtures/invoice-screens';
import { withServerActs } from '../journal';
import { detailScreen } from './screen';
import { paymentOff } from './sheets';
import { timeline } from './timeline';

/**
 * Given as the client, it takes the place of Azure, who is not on the service, and brings out the
 * words meant for linked clients.
 */
const linked = { id: 2, name: 'Boreas', tolvik_uid: 'uid-boreas' };
/**
 * It has no pay_link, so a test that spreads it decides about the link: null takes 'Copy the pay
 * link' away, pay_link brings it.
 */
const request = { request: 'r', reference: null, qz_ref: 'QZ-0A1B2C', state: 'open' };
const pay_link = 'https://tolvik.example/p/0123456789';
/**
 * The amount equals the €1,500.00 due, hence a payment in full. Its time, 06:00 UTC, is expected
 * as 08:00 in the story of the order's invoice.
 */
const payment: InvoicePayment = {
  ...{ amount_minor: 150_000, paid_on: '2026-10-09', at: '2026-10-09T06:00:00Z' },
  ...{ by_label: null, gateway: 'Tolvik', reference: 'QZ-0A1B2C', tolvik: true },
};
/**
 * The id in order.order has to equal that of shortOrder(), since detailScreen finds the order by
 * it; the number serves the wording.
 */
const ofOrder = { type: 'order', label: null, order: { order: 'qz:rec:order', number: 'PO-1' } };

// mayAll lists the controls under the fixture's rights, mayOnlyRead those of a reader. 'Record a
// payment…' stands twice where the client is not linked, once as a button and once in the menu.
// One minor unit paid is enough to lose 'Cancel the invoice…'.
test.each<[string, Partial<SalesInvoice>, mayAll: string, mayOnlyRead: string]>([
  ['a draft', { state: 'draft' }, 'Send… · Edit · Delete draft', ''],
  [
    'sent',
    { request: { ...request, pay_link: null } },
    'PDF · Record a payment… · Record a payment… · Cancel the invoice…',
    'PDF',
  ],
  [
    'sent to a linked client',
    { client: linked, request: { ...request, pay_link } },
    'PDF · Copy the pay link · Record a payment… · Cancel the invoice…',
    'PDF · Copy the pay link',
  ],
  [
    'sent without its pay request',
    { client: linked },
    'Send again… · PDF · Record a payment… · Cancel the invoice…',
    'PDF',
  ],
  [
    'part paid, and was never asked for',
    { state: 'partial', paid_minor: 1 },
    'Send again… · PDF · Record a payment… · Record a payment…',
    'PDF',
  ],
  ['paid', { state: 'paid', due_minor: 0 }, 'PDF', 'PDF'],
])('what may be done with one that is %s', (_name, more, mayAll, mayOnlyRead) => {
  const labels = (can = invoicing().can) => {
    const { actions } = detailScreen({ ...invoicing(), can }, salesInvoice(more));
    // Reads the labels out of the serialized nodes, as the values of the s keys in the order they
    // are written. That reaches the links inside the menu without walking the tree.
    const controls = [...JSON.stringify(actions).matchAll(/"s":"([^"]+)"/g)].map(([, label]) => label);
    // The first label belongs to the link back to the list, which is there whatever the rights, so
    // it is left out of the comparison.
    return controls.slice(1).join(' · ');
  };
  expect(labels()).toBe(mayAll);
  expect(labels({ issue: false, read: true, record: false, cancel: false, topup: false })).toBe(mayOnlyRead);
});

test('a linked client’s invoice names what its menu holds, and no more', () => {
  // The client is linked in both cases, because moreCard gives no such sentence otherwise. With 1
  // paid, cancelling drops out and 'sit' turns into 'sits'.
  const texts = (more: object) => textsIn(detailScreen(invoicing(), salesInvoice({ client: linked, ...more })));
  expect(texts({})).toContain('Record a payment… and Cancel the invoice… sit in the ••• menu.');
  expect(texts({ state: 'partial', paid_minor: 1 })).toContain('Record a payment… sits in the ••• menu.');
});

/**
 * Tells the timeline as 'when: what' lines. A note puts one entry of the given act into the
 * journal; without it the journal is empty and the acts come from the invoice. withServerActs has
 * to run first, as timeline is called here without detailScreen, which would do it.
 */
function story(more: Partial<SalesInvoice>, note = '', act: 'created' | 'sent' = 'created'): string[] {
  const invoice = salesInvoice(more);
  // 07:29:30 UTC is expected as 09:29, a minute before the 09:30 of the invoice's own sending, so
  // the line shows which of the two was told.
  const noted = { id: 7, number: 'AUR-0007', act, at: '2026-10-05T07:29:30Z', by: 'Marco' };
  const journal = note ? [{ ...noted, note }] : [];
  const ctx = withServerActs(invoicing({ journal }), [invoice]);
  const order = invoice.source?.type === 'order' ? shortOrder() : null;
  return timeline(ctx, invoice, order, null).map(({ when, what }) => `${when}: ${what}`);
}

// Without a request there is no bill to withdraw, so the cancel sheet says that nothing is sent.
// With a request and its link, the same sheet speaks of a withdrawn bill.
test('an invoice without its pay request is not said to be in the client’s To Pay', () => {
  expect(story({ client: linked })).toContainEqual(expect.stringMatching(/: Issued to Boreas$/));
  const texts = textsIn(detailScreen(invoicing(), salesInvoice({ client: linked })));
  expect(texts).toContainEqual(expect.stringContaining('it is not in Boreas’s To Pay yet'));
  expect(story({ client: linked, state: 'canceled' })).toContainEqual(expect.stringMatching(/: Issued to Boreas$/));
  const cancelling = (more: Partial<SalesInvoice>) =>
    textsIn(
      detailScreen(invoicing(), salesInvoice({ client: linked, ...more }), { kind: 'cancel', reason: '' }),
    ).join();
  expect(cancelling({})).toContain('nothing is sent to the client');
  expect(cancelling({ request: { ...request, pay_link } })).toContain('Boreas’s bill is withdrawn by Tolvik');
});

test('a client who is not on the service gets an invoice by e-mail or by hand', () => {
  const texts = (notify: boolean, client_email: string | null) =>
    textsIn(detailScreen(invoicing(), salesInvoice({ client_email }), { kind: 'send', notify })).join();
  const byHand = 'Azure is not on Tolvik, so without the e-mail you pass the PDF on yourself.';
  expect(texts(false, null)).toContain('No e-mail address is known for Azure.');
  expect(texts(false, 'ap@azure.example')).toContain(byHand);
  expect(texts(true, 'ap@azure.example')).not.toContain(byHand);
  expect(story({})).toContain('Mon 5 Oct 09:30: Issued to Azure');
  expect(story({}, 'with the e-mail', 'sent')).toContain('Mon 5 Oct 09:29: Sent to Azure');
});

test('an invoice without its pay request has no pay link for a client who is not on the service', () => {
  // Just the right to issue differs: who has it is told to publish the receiving account, who
  // lacks it is told that Marco does.
  const sentence = (issue: boolean) =>
    textsIn(detailScreen(invoicing({ can: { ...invoicing().can, issue } }), salesInvoice())).join();
  expect(sentence(true)).toContain('there is no pay link. A request needs Aurelia’s receiving account: publish it');
  expect(sentence(false)).toContain('receiving account: Marco publishes it, then sends this again.');
});

// Entries come by day, so the payment of 9 October stands before the due date of 4 November. The
// approval has no time of its own and reads 'Then'.
test('an order’s invoice tells its delivery, its approval and its payment', () => {
  const mirror = { company: 'M/Y Boreas', bill_state: 'approved' };
  expect(
    story({ source: ofOrder, client: linked, mirror, request: { ...request, pay_link }, payments: [payment] }),
  ).toEqual([
    'Sun 4 Oct: PO-1 received on board with 1 line that differs · credit €6.00 asked',
    'Mon 5 Oct 09:00: Created by Marco',
    'Mon 5 Oct 09:30: Sent · a bill in M/Y Boreas’s To Pay with the pay request and the QR',
    'Then: M/Y Boreas approved its bill',
    'Fri 9 Oct 08:00: Paid with QZ-0A1B2C · matched · “Paid: the money is on its way to you”',
    'Wed 4 Nov: Due · €1,500.00',
  ]);
});

test('the VAT of an order’s invoice makes no credit smaller', () => {
  // 1750 is 1400 with 350 of VAT. The credit has to be worked out from the 1400; counted from 1750
  // it would come out smaller than €6.00.
  const sums = { sub_total_minor: 1400, total_minor: 1750 };
  const invoice = salesInvoice({ source: ofOrder, client: linked, request: { ...request, pay_link }, ...sums });
  const texts = textsIn(detailScreen(invoicing(), invoice, null, { orders: [shortOrder()] })).join('\n');
  expect(texts).toContain('the €6.00 credit out');
  expect(texts).toContain('credit €6.00 asked on board');
});

test('what was made and sent in one step is told once, and what was paid late as overdue', () => {
  // Paid five days after the due date and recorded by hand. With at null, the line has a day but
  // no time.
  const late = { ...payment, paid_on: '2026-11-09', at: null, by_label: 'Ana', tolvik: false, reference: null };
  const note = 'Created and sent from the Lindqvist APA';
  // The note of the created entry stands for creation and sending alike, so no separate 'Issued'
  // line is expected.
  expect(story({ state: 'paid', payments: [late] }, note)).toEqual([
    `Mon 5 Oct 09:29: ${note}`,
    'Wed 4 Nov: Due · €1,500.00 · not paid, Overdue',
    'Mon 9 Nov: Paid · €1,500.00 received by Tolvik · recorded by Ana',
  ]);
  expect(story({ state: 'draft', sent_act: null }).at(-1)).toBe('Next: Send… to Azure');
});

test('an invoice whose pay request has ended is not said to be asked for', () => {
  // The link is still on the record, so the ended state alone has to keep it off the screen.
  const ended = { ...request, pay_link, state: 'cancelled' };
  const texts = textsIn(detailScreen(invoicing(), salesInvoice({ client: linked, request: ended })));
  expect(texts).toContain('QZ-0A1B2C · cancelled');
  expect(texts).toContain(
    'Its pay request is cancelled, so Boreas is not asked for it any more. When the money reaches you, record it.',
  );
  expect(texts).not.toContain('Copy the pay link');
  expect(texts).not.toContain('Pay by Tolvik QR');
});

test('what is said of the amount fits how and when it was paid', () => {
  const topup = { type: 'apa_topup', label: 'CH-0012', order: null };
  // Spreads more last, so that a case can replace the source or the payments set here.
  const paidOn = (paid_on: string, more: Partial<SalesInvoice> = {}): string => {
    const paid: Partial<SalesInvoice> = { state: 'paid', due_minor: 0, payments: [{ ...payment, paid_on }] };
    return textsIn(
      detailScreen(invoicing(), salesInvoice({ source: ofOrder, client: linked, ...paid, ...more })),
    ).join();
  };
  expect(paidOn('2026-11-03')).toContain('Paid in full on Tue 3 Nov, before its due date Wed 4 Nov, so Paid.');
  expect(paidOn('2026-11-04')).toContain('Paid in full on Wed 4 Nov, its due date, so Paid.');
  expect(paidOn('2026-11-04', { source: topup })).toContain('matched to the CH-0012 APA');
  // Same day and same top-up, but recorded by Ana: nothing was matched, and the screen must not
  // say it was.
  const byHand = [{ ...payment, tolvik: false, by_label: 'Ana', reference: null }];
  expect(paidOn('2026-11-04', { source: topup, payments: byHand })).not.toContain('matched to the CH-0012 APA');
  const overdue = salesInvoice({
    state: 'overdue',
    source: ofOrder,
    client: linked,
    request: { ...request, pay_link },
  });
  expect(textsIn(detailScreen(invoicing(), overdue)).join()).toContain('Overdue while €1,500.00 is open');
});

test('a cancelled invoice of an order leads to the one issued instead', () => {
  // The cancellation is kept as one line of the note: who, why and when. The screen shows its
  // parts, while the raw line must not appear.
  const note = 'Cancelled by Ana · Wrong date · 2026-10-06T08:00:00Z';
  const cancelled = salesInvoice({
    state: 'canceled',
    source: ofOrder,
    note,
    mirror: { company: 'Boreas', bill_state: 'withdrawn' },
  });
  const instead = salesInvoice({ id: 8, number: 'AUR-0008', source: ofOrder });
  // The cancelled invoice is among its own siblings, as in a full list, and must not be taken for
  // its replacement.
  const texts = textsIn(detailScreen(invoicing(), cancelled, null, { siblings: [cancelled, instead] }));
  expect(texts).toContain('AUR-0008 · issued instead');
  expect(texts).toContain('Cancelled by Ana · wrong date · the bill withdrawn');
  expect(texts).toContain('€0.00 due');
  expect(texts).not.toContain(note);
});

// The rows follow the checks in paymentOff: no amount, one cent above the due sum, no day, a day
// after today, and null when the payment may be recorded.
test.each([
  ['', '2026-10-20', 'Type the amount first'],
  ['1500.01', '2026-10-20', 'More than is due is refused: €1,500.00 is due.'],
  ['1,500.00', '', 'The day it was paid'],
  ['1,500.00', '2026-10-21', 'This day is still to come'],
  ['500', '2026-10-20', null],
])('a payment of "%s" on "%s"', (amount, paid_on, off) => {
  const form = { amount, paid_on, method: 'bank', reference: '' };
  expect(paymentOff(salesInvoice(), form, '2026-10-20')).toBe(off);
  // The sheet takes today from the context, so the fixture has to stand on 20 October 2026 to
  // agree with the call above.
  const texts = textsIn(detailScreen(invoicing(), salesInvoice(), { kind: 'payment', form }));
  expect(texts).toContain(off ?? 'After saving, AUR-0007 reads Part paid with €1,000.00 due.');
});
