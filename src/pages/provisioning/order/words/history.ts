/** The story of an order, from its first line to its payment. */
import type { orderBills } from '#core/provisioning/bills/facts';
import { deviceWords, queuedWords } from '#pages/budget/words/approvals';
import { bareBill, bareUid } from '#shared/provisioning/ids';
import { awaitsApproval, ORDER_ENDS, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { Approval } from '#shared/provisioning/records';
import { capitalize, joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { money0, money2 } from '#shared/written-money';
import { waitsFor } from '../../orders/words';
import { deliveryWindow, deliveryWords, viaWords } from '../../words/order';
import { byWords, decidedAt } from '../../words/people';
import {
  comparedWords,
  limit,
  type OrderDetail,
  ownLimitWords,
  planCurrency,
  quoted,
  sum,
  supplierName,
  type WordsContext,
} from './context';
import { approvalMove } from './move';

/**
 * Taken from what `orderBills` resolves to, so the two cannot drift apart. The import is of a type
 * alone and brings no code of that module into the page.
 */
export type OrderBillFacts = Awaited<ReturnType<typeof orderBills>>[number];

/**
 * `at` places the entry in the story even when `when` is shown instead of it.
 */
export interface HistoryEntry {
  words: string;
  at: string | null;
  /** In place of the time. */
  when?: string;
}

/**
 * Builders may hand over a time that is undefined; `happened` turns it into null, so readers of
 * the finished list have one empty value to deal with.
 */
type Entry = Omit<HistoryEntry, 'at'> & { at: string | null | undefined };
/**
 * Allows entries written as a condition followed by an object. The empty string is there because a
 * text used as the condition can itself be empty.
 */
type MaybeEntry = Entry | false | '' | null | undefined;

/** An approval that was given at the moment of the submission is told with it. */
function approvedAtOnce({ answer: { order } }: OrderDetail): Approval | undefined {
  // The two times must be the same text, to the last character. An approval given even a second
  // later gets an entry of its own.
  return order.approvals?.find(({ rule, at }) => rule === 'hod' && at === order.submitted?.at);
}

function beginnings(page: OrderDetail, context: WordsContext): MaybeEntry[] {
  const { order, approver } = page.answer;
  const { made, by, created_at, submitted, review } = order;
  // When this equals the time of the submission, the making is not told apart: one entry covers
  // both.
  const madeAt = made?.at || created_at;
  const name = (person: string | null | undefined) => byWords(page.people, person, context.me, false);
  const isWaiting = awaitsApproval(order);
  const atOnce = approvedAtOnce(page);
  // "their" refers back to the submitter named at the start of the sentence.
  const whose = bareUid(atOnce?.by) === bareUid(context.me) ? 'your' : 'their';
  return [
    madeAt && madeAt !== submitted?.at && { words: `${capitalize(name(made?.by || by))} made the order`, at: madeAt },
    submitted && {
      words: joinPresent([
        `Submitted by ${name(submitted.by)}`,
        isWaiting && approver && approver.needs !== 'self' && `waiting for ${waitsFor(approver.needs)}`,
        atOnce && `approved at once, within ${whose} own limit of ${ownLimitWords(atOnce, page, context)}`,
      ]),
      at: submitted.at,
    },
    review && { words: `Sent back by ${name(review.by)}: ${quoted(review.comment)}`, at: review.at },
  ];
}

function groundsOf(approval: Approval, { rules }: WordsContext): string | null {
  const { rule, role, limit_minor } = approval;
  // The order of these tests matters: the two fixed rules come first, then the captain's limit,
  // and the bare role is the last resort.
  if (rule === 'hod') return 'within the head of department’s own limit';
  if (rule === 'apa.allowance') return 'within the trip allowance';
  // The captain's limit is for the owner's money, not for a charterer's advance.
  if (rule?.startsWith('captain') || (role === 'captain' && !rule?.startsWith('apa.'))) {
    // The limit kept with the approval is preferred to the one in today's rules. With neither, it
    // reads as zero euros.
    return `Captain limit ${limit(limit_minor ?? rules?.captain_minor)}`;
  }
  // A captain comes this far only under a rule that starts with "apa.", and is then told as "the
  // captain" without an amount. Roles other than captain and manager are given as they stand.
  return isOneOf(role, ['captain', 'manager']) ? `the ${role}` : (role ?? null);
}

function approvalEntry(approval: Approval, page: OrderDetail, context: WordsContext): Entry {
  const { at, by, received_at, device, move, over_plan, reason } = approval;
  // Joined by spaces into one phrase, such as "Approved by Anna with the move over plan". The
  // grounds, the reason and any words on queueing are separate parts added after it.
  const approved = joinPresent(
    [
      `Approved by ${byWords(page.people, by, context.me, false)}`,
      deviceWords({ device_app: device }),
      move && 'with the move',
      over_plan && 'over plan',
    ],
    ' ',
  );
  // Compares when the approval was given with when it was received, so it is skipped if the first
  // is unknown.
  const queued = at ? queuedWords({ at, received_at }, context.tz) : null;
  return { words: joinPresent([approved, groundsOf(approval, context), reason && quoted(reason), queued]), at };
}

function moveEntry(page: OrderDetail): MaybeEntry {
  const move = approvalMove(page)?.move;
  // Only a decided move that was applied or declined is told here; one in another state gives no
  // entry.
  if (!move?.decided || !isOneOf(move.state, ['applied', 'declined'])) return null;
  const money = (minor: number) => money0(minor, planCurrency(page));
  // The line's budget is told only for an applied move, since a declined one left it alone.
  const line = page.line && `${move.to || page.line.name} ${money(page.line.budget_minor)}`;
  const decided = `The ${money(move.amount_minor)} move ${move.state} by ${move.decided.by_label ?? 'the manager'}`;
  return { words: joinPresent([decided, move.state === 'applied' && line]), at: decidedAt(move.decided) };
}

function receiptEntry(
  receipt: OrderDetail['answer']['receipts'][number],
  page: OrderDetail,
  { me }: WordsContext,
): Entry {
  // A credit of zero is not mentioned; `comparedWords` tells of lines that differ whether or not a
  // credit was asked.
  const credit = receipt.credit_minor > 0 && `credit ${sum(page, receipt.credit_minor)} asked`;
  return {
    words: joinPresent([
      `Received by ${byWords(page.people, receipt.by, me, false)}`,
      comparedWords(page, receipt),
      credit,
      receipt.offline && 'offline',
    ]),
    at: receipt.at,
  };
}

function deliveryEntry({ answer: { order } }: OrderDetail, { tz }: WordsContext): MaybeEntry {
  const { state, deliver } = order;
  const words = deliveryWords(deliver, tz);
  // A delivery belongs to the story only once the order is past approval and has not been turned
  // down. Before that, its day is just a wish among the facts.
  if (!words || isOneOf(state, [...UNSUBMITTED, 'submitted', ...ORDER_ENDS])) return null;
  const isByTender = deliver?.place === 'tender';
  // The berth comes first. By tender there is no other place to name. Otherwise the part after the
  // first " · " of the delivery words is used: "Tuesday · Port side" gives "Port side", and
  // "Tuesday" alone gives "on board".
  const where = deliver?.berth || (isByTender ? null : words.split(' · ').slice(1).join(' · ') || 'on board');
  const delivery = isByTender ? 'Delivery by tender' : 'Delivery';
  // The start of the window sorts the entry, while the whole window is what the reader sees.
  return { words: joinPresent([delivery, where]), at: deliver?.from, when: deliveryWindow(deliver, tz) };
}

function billEntries(page: OrderDetail, billFacts: readonly OrderBillFacts[]): MaybeEntry[] {
  const { bills, order } = page.answer;
  // An unpaid bill, or a payment without a time, gives "", which sorts before any time.
  const payments = billFacts.map(({ paid }) => paid?.at ?? '');
  // The closing is put down to the latest payment, and only if the order is closed. Times are
  // compared as text, so they need to be written alike. With no bill facts there is no last
  // element, and the result is null.
  const closedAt = order.state === 'closed' ? (payments.sort().at(-1) ?? null) : null;
  return bills.flatMap(({ bill, amount_minor, currency, state }) => {
    const facts = billFacts.find((known) => known.bill === bareBill(bill));
    const told = facts ? billSteps(facts, closedAt, order.currency) : [];
    // Facts that yield no step, and bills without facts, fall through to the general line below,
    // so that each bill is told at least once.
    if (told.some(Boolean)) return told;
    const amount = amount_minor !== null && money2(amount_minor, currency || order.currency);
    // Having no time, this entry goes to the end of the story. The state is made readable by
    // turning underscores into spaces.
    return [{ words: joinPresent(['Bill in To Pay', amount, state.replaceAll('_', ' ')]), at: null }];
  });
}

function billSteps(facts: OrderBillFacts, closedAt: string | null, currency: string): MaybeEntry[] {
  // `adds_minor` has three cases: zero is said in words, another amount is written out, and an
  // unknown one is left out. A plain truth test would confuse zero with unknown.
  const { number, on_tolvik, arrived_at, approved, paid, reference, adds_minor } = facts;
  const link = on_tolvik ? 'with the exact link' : 'linked to its order';
  const adds =
    adds_minor === 0
      ? 'Adds nothing · from its order'
      : adds_minor && `adds ${money2(adds_minor, facts.currency || currency)}`;
  const payment = joinPresent(['Paid', paid?.name && `by ${paid.name}`, reference && `with ${reference}`], ' ');
  // Up to three steps, each with its own time, so `happened` may sort the entries of other events
  // between them. The payment also tells of the closing when its time equals `closedAt`; a missing
  // time is "" on both sides and can match as well.
  return [
    arrived_at && { words: `${number || 'The invoice'} sent · the bill is in To Pay ${link}`, at: arrived_at },
    approved && {
      words: joinPresent([`${approved.name || 'The approver'} approved the bill`, adds || null]),
      at: approved.at,
    },
    paid && {
      words: joinPresent([
        payment,
        `${number || 'the invoice'} paid`,
        (paid.at ?? '') === closedAt && 'the order closed',
      ]),
      at: paid.at,
    },
  ];
}

function endings({ answer: { order }, people }: OrderDetail, { me }: WordsContext): MaybeEntry[] {
  const { rejected, cancelled } = order;
  const name = (person: string | null | undefined) => byWords(people, person, me, false);
  // A cancellation may come without a reason, and then the colon is dropped with it. A rejection
  // is always written with its quotes.
  const why = cancelled?.reason ? `: ${quoted(cancelled.reason)}` : '';
  return [
    rejected && { words: `Rejected by ${name(rejected.by)}: ${quoted(rejected.reason)}`, at: rejected.at },
    cancelled && { words: `Cancelled by ${name(cancelled.by)}${why}`, at: cancelled.at },
  ];
}

/** The oldest first; what has no time comes last. */
export function happened(
  page: OrderDetail,
  context: WordsContext,
  billFacts: readonly OrderBillFacts[] = [],
): HistoryEntry[] {
  const { order, receipts } = page.answer;
  const { approvals = [], supplier_changes = [], send } = order;
  // The very object from `approvals` is returned, so the filter below can drop it by identity.
  // `beginnings` has told it already, and it would otherwise appear twice.
  const atOnce = approvedAtOnce(page);
  const entries: MaybeEntry[] = [
    ...beginnings(page, context),
    ...approvals.filter((approval) => approval !== atOnce).map((approval) => approvalEntry(approval, page, context)),
    send && { words: `Sent to ${supplierName(page)} by ${viaWords(send.via ?? [])}`, at: send.at },
    moveEntry(page),
    ...supplier_changes.map(({ before_minor, after_minor, note, at }) => ({
      words: joinPresent([
        `The supplier replied: ${sum(page, before_minor)} → ${sum(page, after_minor)}`,
        note && quoted(note),
      ]),
      at,
    })),
    ...receipts.map((receipt) => receiptEntry(receipt, page, context)),
    deliveryEntry(page, context),
    ...billEntries(page, billFacts),
    ...endings(page, context),
  ];
  // Sorting is stable: entries of the same moment, and those without a time, stay in the order in
  // which they were listed above. Moving a builder there therefore changes how ties are told.
  return entries
    .flatMap((entry) => (entry ? { ...entry, at: entry.at ?? null } : []))
    .sort((a, b) => instantOf(a) - instantOf(b));
}

function instantOf({ at }: HistoryEntry): number {
  return at ? Date.parse(at) : Number.MAX_SAFE_INTEGER;
}
