/*
 * Checks the wording and the choices of the To Pay models by calling them directly, with no
 * rendering and no service behind them. One seat, one bill and one order stand as constants, and
 * the cases override just the fields they are about. The expected texts follow from those
 * constants and from the seat's time zone, so changing a date, an amount or a right up here shifts
 * many expectations at once.
 */
import { describe, expect, test } from 'vitest';
import { detailModel } from './detail';
import { doneBanner } from './done';
import { listModel } from './list';
import { chooserModel, linkRow, orderBillsModel } from './order-links';
import type { Bill, Incoming, Order, Seat } from './records';
import { rowOf } from './row';
import { accountsFor, approveSheet, askTargets, paySheet, rejectSheet } from './sheets';
import { supplierModel } from './supplier';

/**
 * May approve but not pay. `now` is a Monday in summer time, when Monaco is two hours ahead of
 * UTC, so 12:05Z is written 14:05 in the expected texts.
 */
const SEAT: Seat = {
  company: 'Aurelia',
  companyKind: 'Vessel',
  me: { uid: 'me', name: 'Helena Voss', role: 'owner', dept: null, lead: false },
  canPay: false,
  canApprove: true,
  payerName: 'Marco Bellandi',
  approverName: 'Helena Voss',
  approverRole: 'owner',
  tz: 'Europe/Monaco',
  now: '2026-10-19T12:05:00Z',
  readAt: null,
  offline: false,
  mailAddress: 'bills@aurelia.example',
  keyVia: 'touch_id',
};
/**
 * Swaps the two rights and keeps the names. That is why a step refused to this seat is still
 * called the step of the person named in `approverName`.
 */
const PAYER: Seat = { ...SEAT, canPay: true, canApprove: false };

/**
 * Serves in two directions: under the rights that `BILL` grants, and on top of them where a case
 * takes them away.
 */
const NO_RIGHTS = { edit: false, ask: false, info: false, approve: false, deny: false, pay: false };

/**
 * €1,000.00 in minor units, waiting for review and dated 10 October. It counts in full on a budget
 * line that it takes €50.00 over, and it has neither an order nor an IBAN, so warnings and link
 * questions arise only where a case adds their cause.
 */
const BILL: Bill = {
  ...{ bill: 'b1', state: 'to_review', rev: 1, kind: 'invoice', channel: 'mail', fingerprint: 'f' },
  ...{ payee: 'Kalkara Marine', country: 'Malta', onTolvik: false, invoice: 'KM-1', poNumber: null },
  ...{ amountMinor: 100_000, currency: 'EUR', issueDate: '2026-10-10', receivedAt: '2026-10-11T08:00:00Z' },
  ...{
    due: '2026-10-30',
    reference: null,
    iban: null,
    mailFrom: 'ap@kalkara.example',
    mailTrust: 'accepted',
    addedBy: null,
  },
  ...{ line: { code: 'O07', name: 'Deck stores' }, order: null, landed: null, issuerStatus: null, forWords: null },
  check: { level: 'over', pctAfter: 120, overByMinor: 5000, addsMinor: 100_000 },
  ...{ reinvoiced: null, locked: null, approvals: [], paid: null, from: 'operating', infoNeeded: null, denied: null },
  ...{ withdrawnBy: null, vatExempt: null, apa: null, askTo: null, createdAt: '2026-10-11T08:00:00Z' },
  can: { ...NO_RIGHTS, ask: true, approve: true, deny: true } as Bill['can'],
};
/**
 * The supplier is spelled with other capitals than the payee of `BILL`, so matching the two has to
 * ignore case. The order is approved but not received.
 */
const ORDER: Order = {
  ...{
    order: 'qz:prov:1',
    number: 'AUR-1',
    link: 'exact',
    supplier: 'KALKARA Marine',
    estMinor: 250_000,
    currency: 'EUR',
    funding: 'owner',
  },
  ...{ forLabel: null, title: 'Ropes', lines: 2, sentAt: null, approvedAt: '2026-10-01T08:00:00Z', receivedAt: null },
  ...{ checkWords: null, requester: null, tolerance: null, creditWords: null, landedMinor: null },
};

/**
 * The merge is shallow. A case that changes one field of `can` or `paid` has to spread the old
 * object itself, or the other fields are lost.
 */
function bill(changes: Partial<Bill> = {}): Bill {
  return { ...BILL, ...changes };
}

/**
 * Approved the day before `now`, at 14:00 local time, with the due date of `BILL`.
 */
const APPROVED = bill({
  bill: 'b2',
  state: 'approved',
  approvals: [{ by: 'Helena Voss', isMe: true, at: '2026-10-18T12:00:00Z', via: 'touch_id' }],
});
/**
 * Paid on the day of `now`, at 10:00 local time and eleven days before it was due, so it counts as
 * paid today.
 */
const PAID = bill({
  bill: 'b3',
  state: 'paid',
  paid: {
    ...{ on: '2026-10-19', at: '2026-10-19T08:00:00Z', with: 'bank', reference: null, byMe: true, byName: null },
    ...{ via: 'touch_id', matchedOn: null },
  },
});

describe('the list', () => {
  test('what was read days ago is dated', () => {
    // `offline` is essential here: an online seat gets other words, whatever its `readAt` says.
    // Three days back is far enough for a date to appear.
    const { upToDate } = listModel([], [], { ...SEAT, offline: true, readAt: '2026-10-16T12:00:00Z' });
    expect(upToDate).toContain('as of 16 Oct');
  });

  test('adds up each currency for itself, without what was withdrawn', () => {
    // Comes first in the input but has no due date, so it has to end up behind `APPROVED`.
    const dollars = bill({ bill: 'b4', state: 'approved', currency: 'USD', due: null });
    const withdrawn = bill({ bill: 'b6', state: 'withdrawn' });
    // Four bills go in and three are counted. The two in euros add up to €2,000.00, and the
    // dollars stand beside them unconverted.
    const { foot, groups, tabs } = listModel([dollars, APPROVED, BILL, withdrawn], [], SEAT);
    expect(foot.total).toBe('3 bills · US$1,000.00 + €2,000.00');
    expect(tabs.at(-1)).toMatchObject({ label: 'All', n: 3 });
    expect(groups).toMatchObject([
      { title: 'To review · 1', rows: [{ bill: 'b1' }] },
      { title: 'Approved, not paid yet · 2 · by due date', rows: [{ bill: 'b2' }, { bill: 'b4' }] },
    ]);
  });

  test('adds up what is left of a bill that was paid in part', () => {
    // Zero left is a real value, not a missing one. Read as missing, it would bring back the full
    // €1,000.00; read rightly, 40,000 and 0 make €400.00.
    const whole = { ...APPROVED, bill: 'b9', restMinor: 0 };
    const { foot, groups } = listModel([{ ...APPROVED, restMinor: 40_000 }, whole], [], SEAT);
    expect(foot.total).toBe('2 bills · €400.00');
    // The dots on both sides make sure that the words are a piece of their own in the middle of
    // the line.
    const rows = ['· €400.00 still owed ·', '· paid, not marked as paid yet ·'].map((words) => ({
      sub: expect.stringContaining(words),
    }));
    // Both bills share their due and issue dates, so the stable sort leaves them in the order
    // given.
    expect(groups).toMatchObject([{ rows }]);
  });

  // The same paid bill is passed for each person, so the tabs differ by rights and by what is
  // open.
  test.each([
    ['who pays, with nothing to review', [APPROVED], PAYER, ['approved', 'paid', 'all']],
    ['who pays', [BILL], PAYER, ['review', 'approved', 'paid', 'all']],
    ['who only approves', [], SEAT, ['review', 'approved', 'all']],
  ] as const)('offers the tabs of a person %s', (_who, open, seat, expected) => {
    // Paid is asked for in each case. Whoever only approves is not offered that tab and lands on
    // All.
    const { tabs, tab } = listModel(open, [PAID], seat, 'paid');
    expect(tabs.map(({ id }) => id)).toEqual(expected);
    expect(tab).toBe(seat.canPay ? 'paid' : 'all');
  });

  test('keeps the charterer’s money apart, and tells the payer of the day', () => {
    // Paid today from the APA, which keeps it on the All tab for the rest of the day.
    const refund = bill({ ...PAID, bill: 'b5', kind: 'apa_refund', from: 'apa' });
    const { groups, side, chip } = listModel([APPROVED], [PAID, refund], PAYER);
    // With no open APA bill left, the first title says 'Paid today'. The approved bill and the
    // paid one follow in groups of their own.
    expect(groups.map(({ title }) => title)).toEqual([
      'Paid today from Aurelia · APA (EUR)',
      'Paid from Aurelia · Operating (EUR)',
      'Paid this month · 1',
    ]);
    expect(groups[0]?.right).toMatch(/leaves To Pay$/);
    // An open refund next to the paid one turns the title back to plain 'Paid' and is listed ahead
    // of it.
    const open = bill({ bill: 'b6', kind: 'apa_refund', from: 'apa' });
    expect(listModel([open], [refund], PAYER).groups).toMatchObject([
      { title: 'Paid from Aurelia · APA (EUR)', rows: [{ bill: 'b6' }, { bill: 'b5' }] },
    ]);
    // The refund was paid on the same day but is not told here, as the side panel takes only what
    // left the operating accounts.
    expect(side?.note).toBe(
      'Paid today: Kalkara Marine KM-1 €1,000.00 at 10:00, before its due date. Tolvik never pays by itself.',
    );
    // Nothing is to review and one bill is approved, so a payer sees the payment count.
    expect(chip.text).toBe('1 to pay');
  });

  test('money that came back does not show as paid', () => {
    const returned = { ...PAID, bill: 'b9', moneyBack: 'Wise gave the money back' };
    const { groups, side } = listModel([], [PAID, returned], PAYER);
    // The row stays in the paid group and carries the chip, while the side panel counts one of the
    // two bills.
    expect(groups[0]?.rows.map(({ chips }) => chips.at(-1)?.text)).toContain('Money came back');
    expect(side?.rows[0]).toMatchObject({ value: expect.stringContaining('1 bill') });
  });

  test('whoever marks a bill paid outside has not paid it', () => {
    // `via` is still `touch_id` from the spread. The words must nevertheless give neither a time
    // nor a due date, just that it was paid outside.
    const marked = bill({ ...PAID, onTolvik: true, paid: PAID.paid && { ...PAID.paid, with: 'outside' } });
    expect(listModel([], [marked], PAYER).side?.note).toMatch(/^Paid today: .* €1,000.00 paid outside Tolvik\./);
    const { facts } = detailModel(marked, PAYER);
    expect(facts).toContainEqual({ label: 'Paid', value: 'Mon 19 Oct 10:00 · paid outside Tolvik' });
  });

  test('names whoever paid, and calls nothing still to pay that waits for a decision', () => {
    // `paid` may be null by its type, hence the guard before the spread. Without a `via`, this
    // second payment also keeps 'each with Touch ID' out of the expected row.
    const paid = PAID.paid && { ...PAID.paid, byMe: false, byName: 'Odile Ferrand', via: null };
    const { groups, foot, side } = listModel([BILL, APPROVED], [PAID, bill({ ...PAID, paid })], PAYER);
    expect(side?.rows).toContainEqual({ label: 'Paid by', value: 'Helena Voss, Odile Ferrand' });
    // One bill still waits for a decision, so the approved one gets the plain group and not 'Still
    // to pay'.
    expect(groups.map(({ key }) => key)).toEqual(['review', 'approved', 'paid']);
    // The bill under review is left out: for a payer the foot adds up what is approved.
    expect(foot.total).toBe('1 still to pay · €1,000.00');
    // With nothing left to review, the same approved bill moves into the group that carries the
    // sum.
    expect(listModel([APPROVED], [PAID], PAYER).groups[0]).toMatchObject({
      title: 'Still to pay · 1 · €1,000.00',
      sub: 'approved · you pay each on its due date',
    });
  });
});

test('a row tells how the bill came, its order and its budget', () => {
  // The line holds every piece in its order: 5,000 minor units become €50.00 over, and 08:00Z
  // becomes 10:00.
  expect(rowOf(BILL, SEAT)).toMatchObject({
    title: 'Kalkara Marine · KM-1',
    sub: 'O07 Deck stores · dated Sat 10 Oct · arrived by mail-in Sun 11 Oct 10:00 · due Fri 30 Oct · Not from an order · Takes Deck stores to 120% · €50.00 over',
  });
  // A due value may be words instead of a date, and then has to come through as it stands.
  expect(rowOf(bill({ due: 'on receipt' }), SEAT).sub).toContain('due on receipt');
  // An order already counts this cost, so the bill itself adds 0 to the line.
  const covered = { level: 'ok', pctAfter: 80, overByMinor: 0, addsMinor: 0 };
  const texts = (changes: Partial<Bill>) =>
    rowOf(bill({ check: covered, ...changes }), SEAT).chips.map(({ text }) => text);
  // Only the exact link earns 'Adds nothing'. In the second case the link is merely proposed, so
  // that chip is gone and the supplier's claim takes the first place.
  expect(texts({ order: ORDER })).toEqual(['Adds nothing', 'To review']);
  expect(texts({ order: { ...ORDER, link: 'proposed' }, issuerStatus: 'paid' })).toEqual([
    'Supplier says paid',
    'To review',
  ]);
});

test('a mail from somebody unknown is no bill yet, and is accepted or discarded', () => {
  const can = { ...BILL.can, accept: true, discard: true };
  // An amount of 0 here means that nothing was read, so the row is expected to give null and not a
  // sum of zero.
  const mail = bill({ mailTrust: 'unknown', payee: null, invoice: null, amountMinor: 0, line: null, check: null, can });
  expect(rowOf(mail, SEAT)).toMatchObject({
    title: 'A mail · unknown sender',
    sub: 'Mail · not a Tolvik user · arrived Sun 11 Oct 10:00 · Accept or Discard',
    amountMinor: null,
  });
  // `can` still grants asking, approving and rejecting. Until the sender is accepted, none of
  // these may be offered, and the mail address stands in for the payee.
  const { payee, acts, sections } = detailModel(mail, SEAT);
  expect({ payee, acts: acts.map(({ id }) => id), sections }).toEqual({
    payee: 'ap@kalkara.example',
    acts: ['accept', 'discard'],
    sections: [],
  });
});

describe('the acts', () => {
  // Turns the acts into a map from id to `disabled`: null means that the act can be taken, a text
  // says why not, and a missing id means that it is not offered.
  const actsOf = (changes: Partial<Bill>, seat: Seat) =>
    Object.fromEntries(detailModel(bill(changes), seat).acts.map(({ id, disabled }) => [id, disabled]));
  const theirs = 'Helena Voss’s step';
  // The lock includes its last day. The bill is dated 10 October, so a lock through the 10th stops
  // it and one through the 9th does not.
  const locked = expect.stringMatching(/^This period is locked: nothing dated on or before Sat 10 Oct/);

  // Asking stays open under a lock, as it changes no books. The case of a new payee gives 08:00Z
  // on the 20th, which is told as 10:00 local time. The cast is needed because the rows override
  // different fields.
  test.each([
    ['may be taken', {}, SEAT, { ask: null, reject: null, approve: null }],
    [
      'are someone else’s',
      { can: BILL.can && { ...BILL.can, ...NO_RIGHTS } },
      PAYER,
      { ask: theirs, reject: theirs, approve: theirs },
    ],
    [
      'wait for an open period',
      { locked: { through: '2026-10-10' } },
      SEAT,
      { ask: null, reject: locked, approve: locked },
    ],
    [
      'are free the day after the lock',
      { locked: { through: '2026-10-09' } },
      SEAT,
      { ask: null, reject: null, approve: null },
    ],
    [
      'leave the paying to the payer',
      { state: 'approved' },
      SEAT,
      { ask: null, reject: null, pay: 'Marco Bellandi’s step' },
    ],
    [
      'wait for a new payee',
      { state: 'approved', payableAt: '2026-10-20T08:00:00Z' },
      PAYER,
      { ask: null, reject: null, pay: 'Payable from Tue 20 Oct 10:00' },
    ],
    [
      'stop what is paid already',
      { state: 'approved', issuerStatus: 'paid' },
      PAYER,
      { ask: null, reject: null, pay: expect.stringMatching(/^The supplier says this is paid/) },
    ],
    [
      'let the payer say that it was paid elsewhere',
      { state: 'approved', issuerStatus: 'paid', can: BILL.can && { ...BILL.can, already_paid: true } },
      PAYER,
      { ask: null, reject: null, 'already-paid': null, pay: expect.anything() },
    ],
    [
      'let a captain say that the yacht’s card paid it',
      { state: 'approved', can: BILL.can && { ...BILL.can, already_paid: true } },
      { ...SEAT, canApprove: false },
      { ask: null, reject: null, 'already-paid': null, pay: 'Marco Bellandi’s step' },
    ],
    [
      'send whoever approves to the bank where nobody may pay',
      { state: 'approved' },
      { ...SEAT, payerName: null, hasNoPayer: true },
      { ask: null, reject: null, pay: expect.stringContaining('at the bank itself') },
    ],
    [
      'pay nothing in the view-only edition',
      { state: 'approved' },
      { ...PAYER, lanternwick: true },
      { ask: null, reject: null, pay: expect.stringMatching(/^Pay in Tolvik/) },
    ],
    [
      'put right what was misread',
      { canCorrect: true },
      SEAT,
      { ask: null, reject: null, 'fill-in': null, approve: null },
    ],
    [
      'mark as paid what a direct debit has paid, to no account on its invoice',
      { canFillIn: true, can: BILL.can && { ...BILL.can, already_paid: true } },
      SEAT,
      { ask: null, reject: null, 'fill-in': null, 'already-paid': null, approve: expect.stringMatching(/^Fill in/) },
    ],
    ['end with the bill', { state: 'denied' }, SEAT, {}],
  ] as [string, Partial<Bill>, Seat, object][])('%s', (_name, changes, seat, expected) => {
    // The whole map is compared, so an act too many fails a case just as a missing one does.
    expect(actsOf(changes, seat)).toEqual(expected);
  });
});

test('a sheet names the key, the payer and what is left to say', () => {
  expect(approveSheet(BILL, SEAT).key?.text).toBe(
    'Your payment key on this Mac signs the approval of this exact bill. Approving never pays: Marco Bellandi pays it on its due date.',
  );
  // The null is the account that has not been picked yet, which is what the hint asks for.
  expect(paySheet(APPROVED, PAYER, null)).toMatchObject({ hint: 'Pick the account to pay from' });
  // No account is picked here either, but the supplier's claim matters more and takes over the
  // hint.
  expect(paySheet({ ...APPROVED, issuerStatus: 'paid' }, PAYER, null).hint).toBe('The supplier says this is paid');
  // The order was approved, so its 250,000 minor units stay committed when the bill goes.
  expect(rejectSheet(bill({ order: ORDER })).notes).toEqual(['It leaves To Pay. AUR-1 keeps its €2,500.00 committed.']);
  // An order without an approval holds nothing on the line. Rejecting the approved bill therefore
  // takes its own amount off.
  expect(rejectSheet({ ...APPROVED, order: { ...ORDER, approvedAt: null } }).notes).toEqual([
    'It leaves To Pay; it no longer counts on its line.',
  ]);
  expect(rejectSheet(bill({ mayBeFromOrder: true })).sub).toContain('Perhaps from an order');
  expect(paySheet(bill({ invoice: null }), PAYER, null).label).toBe('Bill');
  // Reads the second note by its position, so a note inserted before it would break this check.
  const paidNote = (receivedAt: string | null) =>
    paySheet({ ...APPROVED, onTolvik: true, order: { ...ORDER, receivedAt } }, PAYER, null).notes[1];
  // The order closes with the payment only if the goods have been received; otherwise the invoice
  // alone changes.
  expect([null, SEAT.now].map(paidNote)).toEqual([
    'When paid, KM-1 turns Paid at Kalkara Marine.',
    'When paid, KM-1 turns Paid at Kalkara Marine and AUR-1 closes.',
  ]);
});

test('nobody approves or pays a bill without reading what the review holds against it', () => {
  const doubted = { ...APPROVED, warning: 'Another IBAN.' };
  const warning = 'The AI review warns: Another IBAN.';
  // The warning has to appear in three places: on the detail, on the approval sheet and on the
  // payment sheet.
  expect(detailModel(doubted, SEAT)).toMatchObject({ warning });
  expect([approveSheet(doubted, SEAT).sub, paySheet(doubted, PAYER, null).sub]).toEqual([warning, warning]);
  // German in form and length, but it fails the mod 97 check that IBANs carry.
  const mistyped = detailModel(bill({ iban: 'DE89370400440532013001' }), SEAT);
  expect(mistyped.warning).toContain('its check digits do not match');
  // The warning alone is not enough: the approval stays closed until the number is right.
  expect(mistyped.acts.find(({ id }) => id === 'approve')?.disabled).toBe('Correct the IBAN first.');
  // As Polish invoices print it.
  const domestic = detailModel(bill({ iban: '37 1140 2004 0000 0010 0010 4729' }), SEAT);
  // A number without its country's letters gets advice of its own and not the words about check
  // digits.
  expect(domestic.warning).toContain('it lacks its country’s letters');
  // Minus €120.00. `canFillIn` would otherwise close the approval with its own reason, so this
  // also shows that the owed sum is named first.
  const creditNote = detailModel(bill({ amountMinor: -12_000, canFillIn: true }), SEAT);
  expect(creditNote.acts.find(({ id }) => id === 'approve')?.disabled).toMatch(/^The supplier owes this sum/);
  // Printed without a minus, it may also be an invoice that was misread.
  const withoutMinus = bill({ kind: 'credit_note' });
  const { warning: way, acts } = detailModel(withoutMinus, SEAT);
  expect(way).toMatch(/^This is a credit note.*Reject it in To Pay/);
  expect(acts.find(({ id }) => id === 'approve')?.disabled).toBeNull();
  // The credit note is counted as a bill, yet its €1,000.00 must not be added to what is to be
  // paid.
  expect(listModel([BILL, withoutMinus], [], SEAT).foot.total).toBe('2 bills · €1,000.00');
});

test('whoever can say whether a bill is from the proposed order does so before it is approved or paid', () => {
  // Grants `edit`, without which nobody could answer the question about the order. An act that is
  // not offered gives undefined, so `toBeNull` proves both that the act is there and that it is
  // free.
  const lackOf = (id: string, changes: Partial<Bill>, seat: Partial<Seat> = {}) =>
    detailModel(bill({ can: BILL.can && { ...BILL.can, edit: true }, ...changes }), { ...SEAT, ...seat }).acts.find(
      (act) => act.id === id,
    )?.disabled;
  // `as const` keeps 'proposed' as a literal, which the type of `link` needs.
  const proposed = { order: { ...ORDER, link: 'proposed' } } as const;
  expect(lackOf('approve', proposed)).toMatch(/^Confirm the link first/);
  // An exact link leaves nothing to confirm, and neither does a bill without a hint of an order.
  expect(lackOf('approve', { order: { ...ORDER, link: 'exact' } })).toBeNull();
  expect(lackOf('approve', { order: null })).toBeNull();
  // No order is proposed, but there may be one. This blocks the approval just as an unconfirmed
  // link does.
  const deposit = { order: null, mayBeFromOrder: true };
  expect(lackOf('approve', deposit)).toBe('Say first whether it is from an order.');
  // Both answers have to be open, or the blocked approval could not be released.
  expect([lackOf('another-order', deposit), lackOf('no-order', deposit)]).toEqual([null, null]);
  // What was said by mistake is taken back, and the bill can be approved meanwhile.
  const without = { order: null, saidWithoutOrder: true };
  expect([lackOf('another-order', without), lackOf('approve', without)]).toEqual([null, null]);
  const approved = { ...proposed, state: 'approved' } as const;
  // The question also holds for a bill that was approved with the link still open: it then stands
  // before the payment.
  expect(lackOf('pay', approved, { canPay: true })).toMatch(/^Confirm the link first/);
  const payer = { canPay: true, canApprove: false };
  expect(lackOf('pay', approved, payer)).toMatch(/^Confirm the link first/);
  // This bill has no link to settle, so the lack of an IBAN is the reason that remains.
  expect(lackOf('pay', { ...APPROVED, withoutIban: true }, payer)).toMatch(/^Only an IBAN can be paid from here/);
  // Whose step the link is changes with the state: the payer may confirm it once the bill is
  // approved, but not while it is still under review.
  expect(lackOf('confirm-link', approved, payer)).toBeNull();
  expect(lackOf('confirm-link', proposed, payer)).toBe('Helena Voss’s step');
  // A refund to the charterer is not asked about its link, even with a proposed order on it.
  expect(lackOf('approve', { ...proposed, kind: 'apa_refund' })).toBeNull();
});

test('the detail tells what a bill adds beyond its order, and on which day it was approved', () => {
  const order: Order = { ...ORDER, link: 'confirmed' };
  // Keyed by section, so that a case can read one section without relying on its place in the
  // list.
  const sectionsOf = (changes: Partial<Bill>) =>
    Object.fromEntries(detailModel(bill(changes), SEAT).sections.map((section) => [section.key, section]));
  expect(sectionsOf({ order }).budget?.chip?.text).toBe('Over plan');
  // The line is over plan as before, but the bill adds 0 to it, and the chip must speak of the
  // bill and not of the line.
  const check = { level: 'over', pctAfter: 120, overByMinor: 5000, addsMinor: 0 };
  expect(sectionsOf({ order, check }).budget?.chip?.text).toBe('Adds nothing');
  // An order funded from the APA spends the charterer's money. It gets no budget chip, and below
  // no place in the cash forecast either.
  const onAdvance = sectionsOf({ ...APPROVED, order: { ...order, funding: 'apa' }, check });
  expect(onAdvance.budget).toMatchObject({
    chip: null,
    lines: [expect.stringContaining('never counts in the budget')],
  });
  const forecast = expect.stringContaining('The cash forecast places it');
  expect(onAdvance.decisions?.lines).not.toContainEqual(forecast);
  // The same bill on an order that the owner funds does get its forecast, although it adds nothing
  // to the budget.
  expect(sectionsOf({ ...APPROVED, order, check }).decisions?.lines).toContainEqual(forecast);
  // Due eighteen days before `now`, so the forecast cannot use the due date and falls back to
  // today.
  const late = { ...APPROVED, due: '2026-10-01' };
  expect(sectionsOf(late).decisions?.lines).toContain('The cash forecast places it today, as it is overdue.');
  // Reads the first row, which holds the approval. An approval from an earlier day is told with
  // its date, one from today with the time alone.
  const approvedAt = (at: string) =>
    sectionsOf({ ...APPROVED, approvals: [{ by: 'Helena Voss', isMe: true, at, via: null }] }).decisions?.rows[0]
      ?.value;
  expect(approvedAt('2026-10-18T12:00:00Z')).toBe('you · Sun 18 Oct 14:00');
  expect(approvedAt('2026-10-19T08:00:00Z')).toBe('you · 10:00');
});

test('a bill is paid from the money that it is for, and never from the account that it pays', () => {
  // The account number also serves as the label, and the type flags it as APA or not.
  const account = (number: string, apa: boolean, currency = 'EUR') =>
    ({ mc: 1, number, label: number, iban: null, currency, balanceMinor: null, at: SEAT.now, apa }) as const;
  // One account in dollars, one for operating money and one for the APA, so that currency and
  // purpose can each rule one out.
  const accounts = [account('41302211', false, 'USD'), account('41285530', false), account('41498360', true)];
  const numbersFor = (changes: Partial<Bill>) => accountsFor(bill(changes), accounts).map(({ number }) => number);
  // The dollar account drops out by its currency and the APA account by its purpose.
  expect(numbersFor({})).toEqual(['41285530']);
  const order: Order = { ...ORDER, link: 'confirmed' };
  expect(numbersFor({ order })).toEqual(['41285530']);
  // Costs that are the charterer's may come from either euro account, whether the order's funding
  // says so or the bill itself does.
  expect(numbersFor({ order: { ...order, funding: 'apa' } })).toEqual(['41285530', '41498360']);
  expect(numbersFor({ isCharterers: true })).toEqual(['41285530', '41498360']);
  // A bill that is from the APA leaves just that account.
  expect(numbersFor({ from: 'apa', iban: 'FR7630006000011234567890189' })).toEqual(['41498360']);
  // This IBAN ends in the number of the APA account, which would then pay itself. It is ruled out,
  // and the operating account remains.
  expect(numbersFor({ from: 'apa', iban: 'MT54TLVK22010000000000041498360' })).toEqual(['41285530']);
});

test('a question goes to whom the service names, the supplier and whoever asked for the order', () => {
  const submitter = { kind: 'submitter', person: 'p1', name: 'Callum Reid', company: null, channel: null } as const;
  const requester = { uid: 'p2', name: 'Mathieu', roleWords: 'chef' };
  const ids = (changes: Partial<Bill>) => askTargets(bill(changes), SEAT).map(({ id }) => id);
  // The person that the service names comes first, then the supplier, then whoever asked for the
  // order.
  expect(ids({ askTo: submitter, order: { ...ORDER, requester } })).toEqual(['routed', 'supplier', 'person:p2']);
  // Here the requester is the same person as the routed one, recognised by uid, and must not be
  // offered twice.
  expect(ids({ askTo: submitter, order: { ...ORDER, requester: { ...requester, uid: 'p1' } } })).toEqual([
    'routed',
    'supplier',
  ]);
  // The seat's own user added the bill, so neither that user nor the supplier is offered beside
  // the routed approver.
  const mine = { uid: 'me', name: 'Helena Voss', isMe: true };
  expect(ids({ askTo: { ...submitter, kind: 'approver' }, addedBy: mine })).toEqual(['routed']);
  // Nobody is routed and the bill came through Tolvik, so the list is empty.
  expect(ids({ onTolvik: true })).toEqual([]);
});

test('the supplier’s own orders come first among those to choose from', () => {
  // Given last to the chooser and expected first, which shows that the proposal sets the order and
  // not the input.
  const proposed: Order = { ...ORDER, order: 'qz:prov:2', number: 'AUR-2', link: 'proposed' };
  // Shares its number with `ORDER` but has another supplier, so it has to land in the second group
  // and name that supplier in its title.
  const other: Order = { ...ORDER, order: 'qz:prov:3', supplier: 'Bunkeraggi', receivedAt: '2026-10-19T12:05:00Z' };
  const { groups, note } = chooserModel(bill({ order: proposed }), SEAT, [other, ORDER, proposed]);
  expect(note).toBe('Linking changes nothing in the budget until you approve the bill.');
  // For an approved bill the budget effect is immediate, so the note has to change. A plain string
  // in `toMatch` is looked for anywhere in the text.
  expect(chooserModel(bill({ state: 'approved' }), SEAT, [ORDER]).note).toMatch('the budget changes at once');
  // The first group has matched the supplier despite the different capitals.
  expect(groups).toMatchObject([
    {
      title: 'Kalkara Marine’s orders',
      choices: [
        { title: 'AUR-2', chip: 'Proposed' },
        { title: 'AUR-1', chip: null },
      ],
    },
    { choices: [{ title: 'AUR-1 · Bunkeraggi', sub: 'Ropes · €2,500.00 · delivered Mon 19 Oct' }] },
  ]);
});

// Several rows keep the exact link of `ORDER` and still expect another word: being withdrawn, a
// supplier's claim, a landed cost, an exceeded tolerance and a credit each outrank 'Exact'.
test.each([
  [{}, 'No order', 'To review'],
  [{ state: 'withdrawn', withdrawnBy: 'tolvik', order: ORDER }, 'Withdrawn', 'Withdrawn by Tolvik'],
  [{ issuerStatus: 'paid', order: ORDER }, 'Supplier says paid', 'Stop at Pay'],
  [{ order: ORDER, landed: 'duty' }, 'Landed cost', 'To review'],
  [
    { order: { ...ORDER, tolerance: { result: 'reapprove', words: 'Above · needs approving again' } } },
    'Above its order',
    'Back to review',
  ],
  [{ order: { ...ORDER, creditWords: 'A credit' } }, 'Credit asked', 'To review'],
  [{ order: { ...ORDER, link: 'proposed' } }, 'Proposed', 'To review'],
  [{ order: ORDER }, 'Exact', 'To review'],
  [{ kind: 'apa_repay' }, 'The APA', 'Drafted'],
] as [Partial<Bill>, string, string][])('%o stands to its order as "%s"', (changes, link, state) => {
  expect(linkRow(bill(changes), SEAT)).toMatchObject({ link, state });
});

// The words grow with what is known. The line is mentioned only for an approved or paid bill that
// has one; without a line or an approval the sentence stops earlier.
test.each([
  [APPROVED, 'A bill that came by mail-in and matches no order; it counted on its line when it was approved.'],
  [{ ...PAID, onTolvik: true }, 'A bill that came through Tolvik and matches no order.'],
  [bill({ state: 'denied', channel: 'upload' }), 'A bill that came by hand and matches no order.'],
  [bill({ line: null }), 'It matches no order.'],
  [{ ...APPROVED, line: null }, 'A bill that came by mail-in and matches no order.'],
])('a bill without an order counts on a line only if it has one, and once it is approved', (told, words) => {
  // `toContain` on an array wants one whole line to be equal, so a longer sentence would not pass.
  expect(detailModel(told, SEAT).sections.find(({ key }) => key === 'link')?.lines).toContain(words);
});

test('a refund names who paid it, whoever else pays the company’s bills', () => {
  // A payer other than the one in the seat's `payerName`, so that a text built from the seat would
  // be caught.
  const paid = PAID.paid && { ...PAID.paid, byMe: false, byName: 'Odile Ferrand' };
  const refund = bill({ ...PAID, kind: 'apa_refund', from: 'apa', paid });
  // The row has room for the first name, while the history below gives the full one.
  expect(linkRow(refund, SEAT).sub).toBe('paid Mon 19 Oct by Odile');
  const history = detailModel(refund, SEAT).sections.find(({ key }) => key === 'history');
  expect(history?.rows.at(-1)).toEqual({ label: 'Mon 19 Oct 10:00', value: 'Paid by Odile Ferrand' });
});

test('a refund that was rejected says why', () => {
  // Neither the person nor the time is known, and the reason has to be told all the same.
  const denied = { by: null, reason: 'The laundry is not settled', at: null };
  const refund = bill({ kind: 'apa_refund', from: 'apa', state: 'denied', denied });
  expect(detailModel(refund, SEAT).notes).toEqual(['Rejected: The laundry is not settled']);
});

test('the refund of a second statement says what went back on the first', () => {
  const charter = { period: 'trip', place: 'Moreau', from: '2026-10-02', until: '2026-10-06', charterRef: null };
  // 1,740,000 received less 997,480 spent leaves the 742,520 that is due back.
  const sums = { receivedMinor: 1_740_000, spentMinor: 997_480, leftoversMinor: 0, dueBackMinor: 742_520 };
  const none = { heldBackMinor: 0, heldBackWhat: null, statementOn: null, sentAt: null, acknowledged: null };
  const rowsOf = (refundMinor: number) => {
    const refund = bill({ kind: 'apa_refund', from: 'apa', apa: { ...charter, ...sums, ...none, refundMinor } });
    return detailModel(refund, SEAT).sections.find(({ key }) => key === 'statement')?.rows;
  };
  // Of 742,520 due back this refund pays 38,000, so 704,520 went back earlier: €7,045.20.
  expect(rowsOf(38_000)).toContainEqual({ label: 'Refunded before', value: '−€7,045.20' });
  // The refund covers the whole sum, so there is no earlier one to tell and the statement keeps
  // its four rows.
  expect(rowsOf(742_520)).toHaveLength(4);
});

test('an approval is told with its key, and a supplier of the money that comes in', () => {
  // Three sources meet in one title: the bill, the key that was used and 12:05Z told as 14:05.
  expect(doneBanner(APPROVED, SEAT, [APPROVED], 'touch_id', SEAT.now)).toMatchObject({
    title: 'You approved KM-1 of €1,000.00 from Kalkara Marine with Touch ID at 14:05.',
    text: 'It stays in To Pay until Marco Bellandi pays it.',
  });
  // Without a number the bill is called 'the bill', and a null key leaves out the words about
  // Touch ID.
  const unnumbered = doneBanner({ ...APPROVED, invoice: null }, SEAT, [], null, SEAT.now);
  expect(unnumbered.title).toBe('You approved the bill of €1,000.00 from Kalkara Marine at 14:05.');
  // An empty list means that it was read and nothing is coming in; null, further down, means that
  // it was not read. The titles keep the two apart.
  expect(supplierModel([], [], SEAT)).toMatchObject({
    incoming: { title: 'Incoming · 0 · paid to Aurelia' },
    detail: null,
  });
  const request: Incoming = {
    ...{ request: 'r1', invoice: 'MVP-1', client: null, order: null, orderFor: null, approvedAt: null, issued: null },
    ...{ due: null, qzRef: null, amountMinor: 100, currency: 'EUR', state: 'paid', paidAt: null },
  };
  // Stands second, behind a request that is already paid, so opening its detail shows a choice by
  // state and not by position.
  const owed = { ...request, invoice: 'MVP-2', client: 'Boreas', state: 'open' };
  expect(supplierModel([], [request, owed], SEAT).detail).toMatchObject({
    label: 'Incoming · MVP-2',
    lead: 'Boreas owes you',
  });
  // With nothing but a paid request there is nobody left who owes, so no detail is opened.
  expect(supplierModel([], [request], SEAT).detail).toBeNull();
  expect(supplierModel([], null, SEAT).incoming.title).toBe('Incoming · not read · paid to Aurelia');
});

test('the page of an order tells of the order’s own invoice, also when it is opened from a landed cost', () => {
  // Two bills on one order: the order's own invoice and a freight bill that is a landed cost of
  // it.
  const [own, freight] = [{ ...APPROVED, order: ORDER }, bill({ order: ORDER, landed: 'freight', invoice: 'DHL-1' })];
  const shipped = { ...freight, approvals: APPROVED.approvals };
  // The freight bill comes first in the list and is the one opened. The lead has to speak of the
  // order's own invoice nevertheless, as that is the one the order already counts.
  const { lead } = orderBillsModel(ORDER, [shipped, own], SEAT, shipped.bill);
  expect(lead).toContain('KM-1 adds nothing to the budget: AUR-1 already counts it');
});
