/** The sheets in which a bill is approved, paid, asked about or rejected. Each names the key that signs the act. */
import type { AskTarget as Asked } from '#core/payments/to-pay/acts/ask';
import type { PayFromAccount } from '#core/payments/to-pay/records';
import { SAYS_PAID } from '#shared/bills/cautions';
import { PICK_ACCOUNT } from '#shared/bills/words';
import { unique } from '#shared/collections';
import { compactIban, groupIban } from '#shared/iban';
import { joinPresent } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { timeIn } from '#shared/zones';
import { roleWords } from '../../../approvals/model/words';
import { charterWords, refundedBefore, TWO_ACTS } from './detail/apa';
import type { Bill, Chip, Fact, Seat } from './records';
import {
  accountWords,
  amountOf,
  billLabel,
  billRef,
  cautionWords,
  checkSentence,
  estimateOf,
  factsOf,
  firstApproval,
  isApa,
  levelChip,
  lineWords,
  linkWords,
  ownOrder,
  paysWords,
  whoPaysFirst,
} from './words';

/**
 * Composes the text of the sheets for approving, paying, asking and rejecting; it performs none of
 * these acts. Each builder starts from the same plain sheet and overrides what its act needs.
 * Approving and paying carry a key text because they are signed, while asking and rejecting leave
 * it null. An APA refund gets its own approval sheet, and the shared helpers switch their wording
 * for it. The pay sheet expects an account picked beforehand, for which accountsFor gives the
 * candidates, and the ask sheet also returns whom the question can go to.
 */
export interface SheetModel {
  label: string;
  title: string;
  sub: string | null;
  rows: Fact[];
  chip: Chip | null;
  notes: string[];
  /** The key that signs the act. */
  key: { title: string; text: string } | null;
  cancel: string;
  go: string;
  /** Why the sheet cannot be confirmed yet. */
  hint: string | null;
}

/**
 * The person is null for a supplier reached by e-mail; otherwise it identifies who is asked, which
 * requesterOf uses to avoid offering someone twice.
 */
export type AskTarget = Asked & { id: string; person: string | null; title: string; sub: string };

/**
 * Spread first in each sheet, so later fields override it. The empty lists are shared by every
 * sheet that does not replace them and must not be changed in place.
 */
const PLAIN = { sub: null, rows: [], chip: null, notes: [], key: null, cancel: 'Cancel', hint: null };

/**
 * The short name, used in titles and buttons; any key other than Touch ID reads as a passkey.
 * keyWord gives the longer form for running text.
 */
export function keyName({ keyVia }: Seat): string {
  return keyVia === 'touch_id' ? 'Touch ID' : 'your passkey';
}

function keyWord({ keyVia }: Seat): string {
  return keyVia === 'touch_id' ? 'payment key on this Mac' : 'passkey';
}

/**
 * An empty name falls back too. Callers pass a fallback that fits its place, such as "this payee"
 * inside a sentence and "The payee" at the start.
 */
function payeeOf({ payee }: Bill, unnamed: string): string {
  return payee || unnamed;
}

function refundWords({ apa }: Bill): string {
  return joinPresent(['APA refund', apa && charterWords(apa)]);
}

/**
 * Spells out the refund as a subtraction and leaves out the parts that are zero. With 10,000
 * received, 7,000 spent, 500 held back and 1,000 refunded before, all four appear, and they
 * account for a refund of 1,500. That result is not computed or checked here; the sheet shows the
 * bill's own amount.
 */
function refundSum({ apa, currency }: Bill): string[] {
  if (!apa) return [];
  const { receivedMinor, spentMinor, heldBackMinor, heldBackWhat } = apa;
  // The reason is added only when it is known, and appears only with a held-back amount.
  const reason = heldBackWhat ? ` for ${heldBackWhat} to come` : '';
  const held = heldBackMinor > 0 ? ` − held back ${money2(heldBackMinor, currency)}${reason}` : '';
  const before = refundedBefore(apa);
  const refunded = before > 0 ? ` − refunded before ${money2(before, currency)}` : '';
  const left = `received ${money2(receivedMinor, currency)} − spent ${money2(spentMinor, currency)}`;
  return [`Refund now = ${left}${held}${refunded}.`];
}

/**
 * The refund is shown with its client account and the sum behind it, in place of the line, order
 * and budget rows of an ordinary bill.
 */
function approveRefund(bill: Bill, seat: Seat): SheetModel {
  const { reference, iban, currency, from } = bill;
  const amount = amountOf(bill);
  const withKey = `Approve with ${keyName(seat)}`;
  return {
    ...PLAIN,
    label: 'Approve',
    title: `Approve the APA refund · ${amount}`,
    rows: factsOf(
      ['Bill', refundWords(bill)],
      ['Payee', `${payeeOf(bill, 'The charterer')} · client account`],
      ['Amount', amount],
      ['Reference', reference],
      ['IBAN', iban && groupIban(iban), 'mono'],
      ['Paid from', accountWords(seat, from, currency)],
    ),
    notes: refundSum(bill),
    key: {
      title: withKey,
      text: `Your key on this Mac signs your approval of ${amount}. Approving never pays: ${paysWords(seat)} it.`,
    },
    go: withKey,
  };
}

/**
 * APA bills leave at once for their own sheet. For the rest, the label carries the current time in
 * the seat's zone, and the order row is filled only if there is an order. The key text says that
 * approving does not pay, because payment is a second signed act.
 */
export function approveSheet(bill: Bill, seat: Seat): SheetModel {
  if (isApa(bill)) return approveRefund(bill, seat);
  const { onTolvik, invoice, issueDate, order, due } = bill;
  const { me, now, tz } = seat;
  const amount = amountOf(bill);
  const withKey = `Approve with ${keyName(seat)}`;
  return {
    ...PLAIN,
    label: joinPresent([billLabel(bill), timeIn(now, tz)]),
    title: `Approve the ${amount} bill from ${payeeOf(bill, 'this payee')}?`,
    sub: cautionWords(bill),
    chip: levelChip(bill),
    rows: factsOf(
      ['Payee', `${payeeOf(bill, 'The payee')} · ${onTolvik ? 'on Tolvik' : 'not on Tolvik'}`],
      ['Amount', joinPresent([amount, invoice])],
      [onTolvik ? 'Issued' : 'Dated', issueDate && joinPresent([dayLong(issueDate), arrivedWords(bill, seat)])],
      ['Line', lineWords(bill)],
      ['Order', order && linkWords(bill)],
      ['Budget', checkSentence(bill)],
      ['Approver', `${me.name}, ${roleWords(me.role, me.dept, me.lead)}`],
      ['Pays', joinPresent([whoPaysFirst(seat), due && `due ${dayLong(due)}`])],
    ),
    key: {
      title: withKey,
      text: `Your ${keyWord(seat)} signs the approval of this exact bill. Approving never pays: ${paysWords(seat)} it on its due date.`,
    },
    go: withKey,
  };
}

/** What the yacht repays goes to the advances' own account, which cannot pay itself. An IBAN holds the account's number. */
function isPayeesOwn({ number }: PayFromAccount, { iban }: Bill): boolean {
  // Every string contains the empty string, so without the first test an account with no number
  // would count as the payee's own and be withheld from every bill. Both sides pass through
  // compactIban so that they are compared in the same form.
  return number !== '' && compactIban(iban).includes(compactIban(number));
}

/**
 * A charterer's money is paid from the account that holds it, where there is one. For what their advance pays the company
 * may pay first, so both are offered.
 */
export function accountsFor(bill: Bill, accounts: readonly PayFromAccount[]): PayFromAccount[] {
  // These two conditions hold for every account offered, including the fallback below: the same
  // currency, and not the account being paid.
  const usable = accounts.filter((account) => account.currency === bill.currency && !isPayeesOwn(account, bill));
  // An APA account fits only a bill to be paid from the APA, and any other account only the
  // remaining bills.
  const fitting = usable.filter(({ apa }) => apa === (bill.from === 'apa'));
  // With no account of the right kind, the usable ones are offered rather than an empty list.
  if (fitting.length === 0) return usable;
  const isAdvances = bill.isCharterers || ownOrder(bill)?.funding === 'apa';
  // Fitting accounts lead. With A, B and C usable and only B fitting, the joined list is B, A, B,
  // C, and unique takes out the repeated B.
  return isAdvances ? unique([...fitting, ...usable]) : fitting;
}

/**
 * A bill on Tolvik puts its invoice and dates in one row; one from outside gets separate rows and
 * shows its budget line as well.
 */
function billFacts(bill: Bill): Fact[] {
  const { invoice, onTolvik, issueDate, due } = bill;
  const [issued, dueDay] = [issueDate && dayLong(issueDate), due && dayLong(due)];
  if (isApa(bill)) return factsOf(['Bill', refundWords(bill)]);
  if (onTolvik) {
    return factsOf(['Bill', joinPresent([invoice, issued && `issued ${issued}`, dueDay && `due ${dueDay}`])]);
  }
  return factsOf(['Bill', invoice || 'Bill'], ['Line', lineWords(bill)], ['Dated', issued], ['Due', dueDay]);
}

function fromWords(account: PayFromAccount | null, seat: Seat): string {
  if (!account) return PICK_ACCOUNT;
  const { label, iban, balanceMinor, currency, at } = account;
  // A zero balance is shown; only an unknown one is left out, and its time goes with it, since a
  // time without a balance would say nothing.
  const balance = balanceMinor !== null && `Balance ${money2(balanceMinor, currency)}`;
  return joinPresent([label, iban && `IBAN ${groupIban(iban)}`, balance, balance && at && dayTime(at, seat.tz)]);
}

/**
 * Without an IBAN, a payee outside Tolvik reads "Bank details on file", while one on Tolvik shows
 * no account words. An APA payee is marked as a client account and shows the IBAN if there is one.
 */
function toWords(bill: Bill): string {
  const { iban, onTolvik } = bill;
  const account = iban ? `IBAN ${groupIban(iban)}` : 'Bank details on file';
  if (!isApa(bill))
    return joinPresent([payeeOf(bill, 'The payee'), onTolvik && 'on Tolvik', (iban || !onTolvik) && account]);
  return joinPresent([payeeOf(bill, 'The charterer'), 'client account', iban && `IBAN ${groupIban(iban)}`]);
}

/**
 * What settles the payment differs: an APA bill waits for its bank line, a payee outside Tolvik
 * gets the invoice number with the transfer, and a supplier on Tolvik sees the invoice turn Paid.
 */
function afterPayment(bill: Bill): string[] {
  const { onTolvik, invoice } = bill;
  if (isApa(bill)) {
    return [
      'The bank line with its reference settles it.',
      'APA money is the charterer’s: never in the budget or in Cash.',
    ];
  }
  if (!onTolvik) return [`${payeeOf(bill, 'The payee')} is not on Tolvik: the transfer carries its invoice number.`];
  // The empty object lets a bill without its own order pass through; both values are then
  // undefined and no closing is promised.
  const { number, receivedAt } = ownOrder(bill) ?? {};
  // Until its goods have come an order stays open.
  const closes = number && receivedAt ? ` and ${number} closes` : '';
  return [`When paid, ${invoice || 'the invoice'} turns Paid at ${payeeOf(bill, 'the supplier')}${closes}.`];
}

/**
 * The account may be null, and the sheet is still complete: the From row and the hint then ask for
 * one. An issuer status of "paid" takes over the hint even when an account is chosen, so choosing
 * one does not clear it.
 */
export function paySheet(bill: Bill, seat: Seat, account: PayFromAccount | null): SheetModel {
  const { onTolvik, reference, invoice, issuerStatus } = bill;
  const amount = amountOf(bill);
  const approval = firstApproval(bill);
  const approved =
    approval && joinPresent([approval.isMe ? 'you' : approval.by, approval.at && dayTime(approval.at, seat.tz)]);
  // Placed in the rows directly and not through factsOf, so this row is there even when the bill
  // has neither a reference nor an invoice number.
  const referred: Fact =
    onTolvik && reference
      ? { label: 'Tolvik pay reference', value: reference }
      : { label: 'Reference', value: reference || invoice || '' };
  return {
    ...PLAIN,
    label: billLabel(bill),
    title: `Pay ${amount} to ${payeeOf(bill, 'the payee')}`,
    sub: cautionWords(bill),
    rows: [
      ...billFacts(bill),
      ...factsOf(
        ['Approved', approved],
        ['By', 'bank transfer'],
        ['From', fromWords(account, seat)],
        ['To', toWords(bill)],
      ),
      referred,
    ],
    notes: [TWO_ACTS, ...afterPayment(bill)],
    key: {
      title: `Pay with ${keyName(seat)}`,
      text: `Your ${keyWord(seat)} signs the payment of ${amount}. Tolvik never pays by itself.`,
    },
    go: `Pay ${amount} with ${keyName(seat)}`,
    hint: issuerStatus === 'paid' ? SAYS_PAID : account ? null : PICK_ACCOUNT,
  };
}

/**
 * Null unless the bill came by mail and its time is known, so callers can use the result as a test
 * for mail-in.
 */
function arrivedWords({ channel, receivedAt }: Bill, seat: Seat): string | null {
  return channel === 'mail' && receivedAt ? `mail-in ${dayTime(receivedAt, seat.tz)}` : null;
}

/**
 * Offered only for an ordinary bill from outside Tolvik with a known sender address. The promise
 * about where answers go needs the seat's own mail address.
 */
function supplierByMail(bill: Bill, { mailAddress }: Seat): AskTarget | null {
  const { onTolvik, mailFrom } = bill;
  if (isApa(bill) || onTolvik || !mailFrom) return null;
  const answers = mailAddress ? `; the answer comes back to ${mailAddress}` : '';
  return {
    id: 'supplier',
    via: 'supplier_email',
    person: null,
    email: mailFrom,
    title: payeeOf(bill, 'The supplier'),
    sub: `Not on Tolvik: by e-mail from Tolvik to ${mailFrom}${answers}`,
  };
}

/** Whom the network service names. */
function routedTarget(bill: Bill, seat: Seat): AskTarget | null {
  const { askTo, addedBy } = bill;
  if (!askTo) return null;
  const { name, company } = askTo;
  const arrived = arrivedWords(bill, seat);
  // The constant assertion keeps via as the literal "ask", which the target type needs after the
  // spread.
  const target = { id: 'routed', via: 'ask', person: askTo.person } as const;
  if (askTo.kind === 'supplier') {
    const sub = `On Tolvik: ${name} gets your question in ${company ?? 'their'} To Pay`;
    return { ...target, title: company ?? name, sub };
  }
  // Supplier and submitter have their own wording; any other kind is treated as the approver
  // below.
  if (askTo.kind === 'submitter') {
    // Turns "mail-in" followed by a day into "mail-in on" that day, so that it reads as part of
    // the sentence.
    const sub = arrived ? `Added the bill: it came by ${arrived.replace('mail-in', 'mail-in on')}` : 'Added the bill';
    return { ...target, title: joinPresent([name, name === seat.payerName && 'manager']), sub };
  }
  const title = joinPresent([name, name === seat.approverName && seat.approverRole], ', ');
  // Used only when the reader added the bill, to explain why the question goes to the approver and
  // what the bill reads meanwhile.
  const added = `You added this bill${arrived ? ` (${arrived})` : ''}: your question goes to the approver, ${name}.`;
  const sub = addedBy?.isMe
    ? `Approves the yacht’s bills · ${added} The bill reads Needs info until they answer.`
    : 'Approves the yacht’s bills';
  return { ...target, title, sub };
}

/**
 * Null when the order has no requester, when the requester is the reader, or when that person is
 * already among the targets. It therefore needs the finished list of the others.
 */
function requesterOf({ order }: Bill, { me }: Seat, offered: readonly AskTarget[]): AskTarget | null {
  const requester = order?.requester;
  if (!requester || requester.uid === me.uid || offered.some(({ person }) => person === requester.uid)) return null;
  return {
    id: `person:${requester.uid}`,
    via: 'person',
    person: requester.uid,
    title: joinPresent([requester.name, requester.roleWords]),
    sub: joinPresent(['Asked for the order', order.number], ' '),
  };
}

/**
 * Returns the targets in the order offered, with the order's requester last; the list can be
 * empty.
 */
export function askTargets(bill: Bill, seat: Seat): AskTarget[] {
  const { askTo, addedBy } = bill;
  const routed = routedTarget(bill, seat);
  const supplier = supplierByMail(bill, seat);
  // Routed to the approver, there is a single choice: the supplier by mail if nobody is recorded
  // as adding the bill, otherwise the approver. On other routes both are offered, except that the
  // supplier is dropped when the reader added the bill and a routed target exists.
  const offered: (AskTarget | null)[] =
    askTo?.kind === 'approver'
      ? [supplier && !addedBy ? supplier : routed]
      : [routed, addedBy?.isMe && routed ? null : supplier];
  const targets = offered.filter((target) => target !== null);
  const requester = requesterOf(bill, seat, targets);
  return requester ? [...targets, requester] : targets;
}

function headOf(bill: Bill): string {
  return joinPresent([payeeOf(bill, 'The payee'), billRef(bill), amountOf(bill)]);
}

/**
 * A bill with an order reads "issued" even when it is not on Tolvik; only one with neither reads
 * "dated".
 */
function datedWords({ onTolvik, order, issueDate }: Bill): string | null {
  return issueDate && `${onTolvik || order ? 'issued' : 'dated'} ${dayLong(issueDate)}`;
}

/**
 * No key is set, as a question is not signed. The hint is fixed because the sheet does not know
 * what has been typed. The note tells an approved bill, which keeps its approval, from one whose
 * state changes.
 */
export function askSheet(bill: Bill, seat: Seat): SheetModel & { to: AskTarget[] } {
  const { due, order, state } = bill;
  // Arrival and order number are shown only for a proposed link. Being true also proves to the
  // type checker that there is an order, which the sub line relies on.
  const isProposed = order?.link === 'proposed';
  const arrived = isProposed && arrivedWords(bill, seat);
  return {
    ...PLAIN,
    label: 'Ask…',
    title: `Ask about ${headOf(bill)}`,
    sub: joinPresent([
      headOf(bill),
      datedWords(bill),
      due && `due ${dayLong(due)}`,
      arrived && `arrived by ${arrived}`,
      isProposed && order.number && `proposed for ${order.number}`,
    ]),
    chip: { text: 'Needs info', tone: 'warn' },
    notes: [
      state === 'approved'
        ? 'The bill keeps its approval; the question waits beside it. Nothing is paid.'
        : 'The bill shows this state until the answer comes. It stays in To Pay; nothing is paid.',
    ],
    go: 'Send',
    hint: 'Write your question first',
    to: askTargets(bill, seat),
  };
}

/**
 * An approved order with an estimate decides the wording whatever the bill's state, because its
 * commitment outlives the bill. Otherwise an approved bill stops counting on its line, and an
 * unapproved one was never counted.
 */
function leavesWords(bill: Bill): string {
  const { order, state } = bill;
  // One that was cancelled keeps nothing.
  const estimate = order?.approvedAt && estimateOf(order, bill);
  if (estimate) return `It leaves To Pay. ${order.number ?? 'Its order'} keeps its ${estimate} committed.`;
  return state === 'approved'
    ? 'It leaves To Pay; it no longer counts on its line.'
    : 'It leaves To Pay; the budget never counted it.';
}

/**
 * Needs no seat, since a rejection is not signed and shows only days. The hint asks for a reason
 * from the start.
 */
export function rejectSheet(bill: Bill): SheetModel {
  const { due, order } = bill;
  const link = order
    ? joinPresent([order.link === 'proposed' ? 'proposed for' : 'from its order', order.number], ' ')
    : linkWords(bill);
  return {
    ...PLAIN,
    label: 'Reject…',
    title: `Reject the ${amountOf(bill)} bill from ${payeeOf(bill, 'this payee')}?`,
    sub: joinPresent([billRef(bill), datedWords(bill), due && `due ${dayLong(due)}`, link]),
    notes: [leavesWords(bill)],
    go: 'Reject',
    hint: 'Write a note first: a reason is required',
  };
}
