/** What is going on with an order now, at the head of its page. */
import { deviceWords, queuedWords } from '#pages/budget/words/approvals';
import { firstName } from '#pages/budget/words/people';
import { sumBy } from '#shared/collections';
import { firstDocLang } from '#shared/provisioning/document-languages';
import { bareUid } from '#shared/provisioning/ids';
import { hasPriceToConfirm } from '#shared/provisioning/order/rules';
import { UNDELIVERED, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { Approval } from '#shared/provisioning/records';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { hasOpenBill } from '../../receiving/model';
import { deliveryWindow, expectedBillWords, linesCount, viaWords } from '../../words/order';
import { byWords, isOwnLimit, nameOf } from '../../words/people';
import { LANGUAGE_WORDS } from '../../words/tables';
import {
  byWhatsApp,
  clock,
  comparedWords,
  differing,
  isMine,
  isToday,
  limit,
  limitOfDepartment,
  makerOf,
  nearClock,
  notSentWords,
  type OrderDetail,
  ownLimitWords,
  quoted,
  sum,
  supplierName,
  type WordsContext,
} from './context';
import { moveLead } from './move';

interface Lead {
  title: string;
  text: string;
}

/**
 * A teller answers null when the order is not in the situation it describes, and orderLead then
 * asks the next one. Each teller therefore tests the state itself and may not count on being
 * called for a fitting order.
 */
type Tell = (page: OrderDetail, context: WordsContext) => Lead | null;

/**
 * Why submitting an order also approves it; null when somebody else must approve it, or its author give a reason. A limit
 * is for the owner's money alone.
 */
function ownRightWords(page: OrderDetail, context: WordsContext, whose: 'your' | 'their'): string | null {
  // Two sources can settle the question: the approver entry that came with the answer or, where
  // there is none, the limit of the department.
  const { approver, order } = page.answer;
  const ofDepartment = limitOfDepartment(page, context);
  // An estimate that equals the limit is still covered. Without a known limit nothing is covered,
  // so a missing figure is not read as zero or as unlimited.
  const isCovered = ofDepartment !== null && order.est_minor <= ofDepartment;
  // A reason that the approver entry itself asks for blocks the words whatever the order holds.
  // One asked for because of the quotes is satisfied as soon as the order has a quote_reason.
  const lacksReason = approver?.needs_reason || (approver?.quotes.needs_reason && !order.quote_reason);
  // The approver entry takes precedence: when it exists, its needs must be 'self', and isCovered
  // is looked at only when it is missing.
  if (lacksReason || (approver ? approver.needs !== 'self' : !isCovered)) return null;
  if (order.funding === 'apa') return 'Paid from the APA';
  // The limit named is the approver's, with the department's in its place when that is null or
  // missing.
  return `Within ${whose} own limit of ${limit(approver?.limit_minor ?? ofDepartment)}`;
}

/**
 * Covers the states before submission for two kinds of reader: whoever may submit the draft, and
 * everybody else, who learns whose it is.
 */
const draft: Tell = (page, context) => {
  const { order, taken_over } = page.answer;
  if (!isOneOf(order.state, UNSUBMITTED)) return null;
  const notSent = notSentWords(page);
  // A draft that was taken over is worded as the reader's own, except in the title, though
  // somebody else wrote it.
  if (taken_over || isMine(page, context)) {
    const right = ownRightWords(page, context, 'your');
    const title = `${taken_over ? 'The draft of somebody who has left' : 'Your draft'} · not submitted yet`;
    // Without a right of their own the reader is promised no approval, only that the check depends
    // on the total.
    if (!right) {
      return { title, text: 'Submit it for approval when it is ready; the check follows its total.' };
    }
    const supplier = supplierName(page);
    // notSent serves both as a test and as words: when it is present it opens a sentence of its
    // own, and the reader is told to do the sending.
    const then = notSent
      ? `it is approved as soon as you submit it. ${notSent}: you send it to ${supplier} yourself.`
      : `it is approved and sent to ${supplier} as soon as you submit it (send as soon as it is approved: on).`;
    return { title, text: `${right}, ${then}` };
  }
  const name = nameOf(page.people, makerOf(order));
  const right = ownRightWords(page, context, 'their');
  // This is put together even when right is null and would then begin with "null". The `right &&
  // own` below keeps it off the page, so the two belong together.
  const own = `${right}, it is approved${notSent ? '' : ' and sent'} as soon as they submit it.`;
  return {
    title: `${name ?? 'Its author'}’s draft · not submitted yet`,
    text: joinPresent([`Only ${name ? firstName(name) : 'its author'} can change or submit it.`, right && own], ' '),
  };
};

/** What was missing or damaged, as far as it was paid all the same. A credit note of the order counts among its bills. */
function paidInVain({ answer: { order, received: figures, bills } }: OrderDetail): number {
  const paid = bills.filter(({ state }) => isOneOf(state, ['paid', 'filed']));
  // Amounts in different currencies can't be added, so a single paid bill in another currency
  // makes the result 0, and no credit is claimed on the closed order.
  if (!figures || paid.some(({ currency }) => currency !== order.currency)) return 0;
  // A bill without an amount counts as zero here and doesn't spoil the sum.
  const paid_minor = sumBy(paid, ({ amount_minor }) => amount_minor ?? 0);
  // The smaller of the credit asked and what was paid beyond the goods kept. With 7000 committed,
  // 9000 paid and a credit of 3000, it is min(3000, 2000) = 2000. It can be zero or negative when
  // nothing was overpaid, which is why the caller tests for more than 0.
  return Math.min(figures.credit_minor, paid_minor - figures.committed_minor);
}

/** Said of an order that is called off. */
export const STILL_TO_PAY = 'Its bill still waits in To Pay: reject it there.';

/** What was paid of an order that was called off. */
function toGetBack(page: OrderDetail): string | null {
  // Everything paid counts here, unlike in paidInVain, which sets the value of the goods kept
  // against it.
  const { order, bills } = page.answer;
  const paid = bills.filter(({ state }) => isOneOf(state, ['paid', 'filed']));
  if (paid.length === 0) return null;
  const total = sumBy(paid, ({ amount_minor }) => amount_minor ?? 0);
  // The total has a meaning only if every paid bill is in the order's currency. Otherwise the
  // sentence starts with the plain word "Money" and gives no figure.
  const isOneCurrency = paid.every(({ currency }) => currency === order.currency);
  const amount = isOneCurrency ? sum(page, total) : 'Money';
  return `${amount} was paid for it: ask ${supplierName(page)} for the money back, unless it has come.`;
}

/**
 * Speaks for rejected, cancelled and closed orders. A rejected or cancelled state without its
 * record matches neither of the first two cases and ends in null at the test for 'closed'.
 */
const ended: Tell = (page, { tz, me }) => {
  const { answer, people } = page;
  const { state, rejected, cancelled } = answer.order;
  // Without a time the title is the bare word, because joinPresent leaves out what is missing.
  const titled = (word: string, at: string | null | undefined) => joinPresent([word, at && dayTime(at, tz)]);
  if (state === 'rejected' && rejected) {
    const by = byWords(people, rejected.by, me, false);
    return { title: titled('Rejected', rejected.at), text: `By ${by}: ${quoted(rejected.reason)}` };
  }
  if (state === 'cancelled' && cancelled) {
    // The stored reason is quoted. Without one a plain sentence takes its place, so that the text
    // isn't empty when nothing was paid and no bill is open.
    const text = cancelled.reason ? quoted(cancelled.reason) : 'The order was cancelled.';
    // Money already paid and a bill still open are separate matters, and both sentences can appear
    // on the same order.
    return {
      title: titled('Cancelled', cancelled.at),
      text: joinPresent([text, toGetBack(page), hasOpenBill(answer) && STILL_TO_PAY]),
    };
  }
  if (state !== 'closed') return null;
  const owed = paidInVain(page);
  const credit = `${sum(page, owed)} was paid for what didn’t come as ordered: ask ${supplierName(page)} for a credit note, unless it has come.`;
  return { title: 'Paid · closed', text: owed > 0 ? credit : 'Nothing is left to do on this order.' };
};

/** Whether the author approved the order by submitting it. */
function isAuthorsOwn(approval: Approval, page: OrderDetail, context: WordsContext): boolean {
  // All three must hold, the last being that the reader is the author. The same approval is thus
  // told differently to a colleague, for whom this is false.
  return approval.rule === 'hod' && isOwnLimit(approval) && isMine(page, context);
}

/**
 * Holds only while the state is still 'approved'. Once the order has gone out, sentToday tells of
 * the same approval, with the sending added.
 */
const approvedByItsAuthor: Tell = (page, context) => {
  const { order } = page.answer;
  const [first] = order.approvals ?? [];
  if (order.state !== 'approved' || !first || !isAuthorsOwn(first, page, context)) return null;
  const notSent = notSentWords(page);
  const then = notSent
    ? `${notSent}: you send it to ${supplierName(page)} yourself${byWhatsApp(page)}.`
    : `It goes to ${supplierName(page)} by e-mail with the PDF.`;
  return {
    title: joinPresent(['Submitted and approved', nearClock(first.at, context)]),
    text: `Approved at once, within your own limit of ${ownLimitWords(first, page, context)}. ${then}`,
  };
};

/**
 * Tells of the last delivery. The lines compared are those of that delivery, while credit and
 * commitment are the totals for the whole order.
 */
const received: Tell = (page, context) => {
  const { order, receipts, received: figures, bills, billed_in_part: billed } = page.answer;
  const last = receipts.at(-1);
  // A billed order still counts as news, but the next test lets it through only on the day of its
  // last receipt. After that the lead is left to the tellers further down.
  const isNews = isOneOf(order.state, ['received', 'part_received']) || order.state === 'billed';
  if (!last || !figures || !isNews || (order.state === 'billed' && !isToday(last.at, context))) return null;
  const title = joinPresent([
    `Received by ${byWords(page.people, last.by, context.me, false)}`,
    last.at && dayTime(last.at, context.tz),
    order.deliver?.place === 'tender' && 'from the tender',
    comparedWords(page, last),
  ]);
  // What was billed already is no longer an estimate, so it comes off: with 50000 estimated and
  // 20000 billed, 30000 is shown. A null billed part counts as zero.
  const estimate = sum(page, order.est_minor - (billed ?? 0));
  // The bill is for all deliveries, and so is the credit on it.
  const asked = figures.credit_minor;
  // Credit left from an earlier delivery leads here even if the last one came as ordered. A
  // negative figure does too, and is then worded as no credit asked for.
  if (asked !== 0 || differing(last.lines).length > 0) {
    // Reduced by the billed part in the same way as the estimate, so that both ends of the arrow
    // compare. With 45000 committed and 20000 billed it reads 30000 → 25000.
    const after = sum(page, figures.committed_minor - (billed ?? 0));
    const credit =
      asked > 0
        ? `Credit of ${sum(page, asked)} asked for on the bill · committed ${estimate} → ${after}.`
        : 'No credit is asked for.';
    const expected = expectedBillWords(supplierName(page), after, hasPriceToConfirm(order), Boolean(billed));
    return { title, text: `${credit} ${expected}.` };
  }
  // The leading space belongs to the text, since this is appended directly to the sentence before
  // it.
  const awaited = ` The APA keeps ${estimate} committed until ${supplierName(page)}’s invoice comes.`;
  // Said only of an order paid from the APA that has no bill at all. One bill in any state is
  // enough to drop the sentence.
  const isAwaited = order.funding === 'apa' && bills.length === 0;
  return { title, text: `Nothing short, no credit.${isAwaited ? awaited : ''}` };
};

/**
 * Stands after received in TELLERS, so an order of whose delivery there is something to report
 * doesn't get as far as this announcement.
 */
const comingToday: Tell = (page, context) => {
  const { order, supplier } = page.answer;
  const { deliver } = order;
  if (!deliver?.from || !isOneOf(order.state, UNDELIVERED) || !isToday(deliver.from, context)) return null;
  const { contact, berth } = deliver;
  // Both ids are reduced by bareUid before they are compared, so that the form in which each is
  // written doesn't matter. The Boolean test keeps a missing contact from being taken for the
  // reader.
  const isReceiver = Boolean(contact) && bareUid(contact) === bareUid(context.me);
  // Without a contact this is falsy and joinPresent drops it. A contact whose name isn't known is
  // still mentioned, as "someone on board".
  const receiver =
    contact &&
    (isReceiver ? 'you receive it' : `contact on board ${nameOf(page.people, contact) ?? 'someone on board'}`);
  const title = `Delivery today ${deliveryWindow(deliver, context.tz, false)}`;
  if (deliver.place === 'tender') {
    // Compared as moments, not as days: the words appear from the start of the delivery window.
    // Its end is not looked at.
    const isHere = Date.parse(context.now) >= Date.parse(deliver.from);
    return {
      title: joinPresent([title, 'by tender', isHere && 'alongside now']),
      text: joinPresent([berth, receiver, linesCount(order)]),
    };
  }
  return { title: joinPresent([title, berth]), text: joinPresent([supplier?.name, linesCount(order), receiver]) };
};

/** The service sends an order in the moment in which it is approved. */
const sentByTheService: Tell = (page, context) => {
  const { order, supplier, readiness } = page.answer;
  const { send, approvals = [], intl, submitted } = order;
  const last = approvals.at(-1);
  // The author's own approval is left to sentToday, which words it as submitted, approved and sent
  // in one go.
  const isTheirOwn = last && isAuthorsOwn(last, page, context);
  // The sending and the last approval must carry exactly the same time. That equality is the sign
  // that the approval set it off, so a sending even a second later is told by sentToday.
  if (!last?.at || !send || send.by !== 'tolvik' || send.at !== last.at || isTheirOwn) return null;
  if (!isOneOf(order.state, ['sent', 'confirmed']) || !isToday(send.at, context)) return null;

  const via = send.via ?? [];
  const approver = joinPresent(
    [byWords(page.people, last.by, context.me, false), deviceWords({ device_app: last.device })],
    ' ',
  );
  const queued = queuedWords({ at: last.at, received_at: last.received_at }, context.tz);
  // The address is given only if e-mail was among the ways used, because otherwise nothing went to
  // it.
  const to = joinPresent([supplierName(page), via.includes('email') && supplier?.email], ', ');
  const eta = readiness?.eta && `ETA ${dayLong(readiness.eta)}`;
  // The incoterm is tied to the arrival: without an ETA it is left out as well, even if the order
  // has one.
  const sent = joinPresent([
    `Sent to ${to}, as soon as it was approved`,
    eta,
    eta && intl?.incoterm && `${intl.incoterm} Antibes`,
  ]);
  const author = submitted?.by || makerOf(order);
  // The author is said to be told only when they are neither the approver nor the reader, since
  // neither of those needs to hear it.
  const isTold = ![last.by, context.me].map(bareUid).includes(bareUid(author));
  // An author whose name isn't known is passed over, so the sentence can't begin with an empty
  // name.
  const told = isTold && nameOf(page.people, author);
  return {
    title: joinPresent([`Approved by ${approver}`, clock(last.at, context), `sent by ${viaWords(via)}`]),
    text: joinPresent([queued && `${capitalize(queued)}.`, `${sent}.`, told && `${told} is told.`], ' '),
  };
};

/**
 * The last to be asked: an order sent today that sentByTheService did not claim, whoever sent it
 * and by whatever way.
 */
const sentToday: Tell = (page, context) => {
  const { order, supplier, send_on_approve } = page.answer;
  const { send, submitted, approvals = [], lines, est_minor } = order;
  if (!send?.at || !isOneOf(order.state, ['sent', 'confirmed']) || !isToday(send.at, context)) return null;
  const via = send.via ?? [];
  const [first] = approvals;
  const name = supplierName(page);
  // Equal times of approval and submission show that submitting was the approval. An author who
  // approved in a separate step gets the general words further down.
  if (first && isAuthorsOwn(first, page, context) && first.at === submitted?.at) {
    const own = `Within your own limit of ${ownLimitWords(first, page, context)}.`;
    const toInvoice = supplier?.on_tolvik && `It shows in ${name}’s Orders to invoice.`;
    return {
      title: joinPresent([
        `Submitted ${clock(submitted?.at, context)}`,
        'approved at once',
        `sent to ${name} ${clock(send.at, context)} by ${viaWords(via)}`,
      ]),
      text: joinPresent([own, `Send as soon as it is approved: ${send_on_approve ? 'on' : 'off'}.`, toInvoice], ' '),
    };
  }
  // The language of the order comes before that of the supplier, and `||` lets an empty one fall
  // through too.
  const language = order.language || supplier?.language;
  const written = language && firstDocLang([language]);
  // A language that LANGUAGE_WORDS doesn't know is left out. The number of lines and the sum stand
  // in either case, so the sentence isn't empty.
  const facts = joinPresent([
    via.includes('email') && supplier?.email && `To ${supplier.email}`,
    isKeyOf(written, LANGUAGE_WORDS) && `in ${LANGUAGE_WORDS[written]}`,
    plural(lines.length, 'line'),
    sum(page, est_minor),
  ]);
  const onTolvik =
    supplier?.on_tolvik && `${name} is on Tolvik: the order also reaches it in its Orders addressed to you.`;
  return {
    title: joinPresent([`Sent to ${name}`, dayTime(send.at, context.tz), `by ${viaWords(via)}`]),
    text: joinPresent([`${facts}.`, onTolvik], ' '),
  };
};

/** The first that has something to say is heard. */
const TELLERS: readonly Tell[] = [
  draft,
  ended,
  moveLead,
  approvedByItsAuthor,
  received,
  comingToday,
  sentByTheService,
  sentToday,
];

/**
 * The order of TELLERS decides where several would speak. An order sent today by its approval fits
 * both sentByTheService and sentToday, and the more exact one must come first. Null means that the
 * page has no lead.
 */
export function orderLead(page: OrderDetail, context: WordsContext): Lead | null {
  for (const tell of TELLERS) {
    const lead = tell(page, context);
    if (lead) return lead;
  }
  return null;
}
