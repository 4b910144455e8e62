/** What an order is: its facts, whether it comes in time, and a warning when it goes over plan. */

import { addDays } from '#shared/days';
import { bareUid } from '#shared/provisioning/ids';
import { receivedWorth } from '#shared/provisioning/order/rules';
import { ORDER_ENDS } from '#shared/provisioning/order/states';
import { joinPresent, plural } from '#shared/text';
import { isOneOf, isPresent, textOrNull } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { deliveryWords, forWords, jobOf, kindWords, lineWords, paidByWords, viaWords } from '../../words/order';
import { byWords, isOwnLimit, nameOf } from '../../words/people';
import { sameDay } from '../../words/time';
import { limit, limitOfDepartment, nearClock, type OrderDetail, planCurrency, sum, type WordsContext } from './context';

/** How a value is set: in the accent colour, in a fixed width, or as the amount that counts. */
type Mark = 'rose' | 'mono' | 'big';

export interface OrderFact {
  label: string;
  value: string;
  mark?: Mark;
}

/**
 * The empty kinds let a fact be written as a condition followed by its value; `orderFacts` takes
 * them out at the end.
 */
type MaybeFact = OrderFact | false | null | undefined;

/**
 * An empty value, be it null, false or "", means no row at all. A fact that should show even when
 * nothing is known needs words of its own, as "none" for WhatsApp.
 */
function fact(label: string, value: string | null | undefined | false, mark?: Mark): MaybeFact {
  return value ? { label, value, mark } : null;
}

/**
 * Typed texts come with straight apostrophes, which are turned into curly ones to match the page's
 * own wording. Null stays null, so the row is left out.
 */
function curly(words: string | null): string | null {
  return words?.replaceAll("'", '’') ?? null;
}

function supplierFacts({ answer: { supplier, order } }: OrderDetail): MaybeFact[] {
  // Without a supplier one row says so, and none of the rows that read from it is attempted.
  if (!supplier) return [fact('Supplier', 'No supplier yet')];
  // Which company a link leads to is not known offline.
  const standing = supplier.on_tolvik ? 'on Tolvik' : !supplier.counterparty && 'not on Tolvik';
  return [
    fact('Supplier', joinPresent([supplier.name, standing]), 'rose'),
    fact('Kind', kindWords(supplier)),
    fact('WhatsApp', supplier.whatsapp || 'none'),
    fact('E-mail', supplier.email, 'mono'),
    fact('Lead', order.kind === 'parts' && isPresent(supplier.lead_days) && plural(supplier.lead_days, 'day')),
  ];
}

/** A parts order is told by its submission alone, unless it was made on another day. */
function madeWords({ answer: { order }, people }: OrderDetail, { tz, me }: WordsContext): string | null {
  const { made, by, created_at, submitted, kind } = order;
  const at = made?.at || created_at;
  // An order not yet submitted tells when it was made. Once submitted, a parts order no longer
  // does, and another kind does so only if the two days differ in the reader's time zone: made on
  // Monday and submitted on Tuesday gives both rows, both on Monday gives the submission alone.
  const isTold = !submitted || (kind !== 'parts' && !sameDay(at, submitted.at, tz));
  return at && isTold ? `${dayTime(at, tz)} by ${byWords(people, made?.by || by, me)}` : null;
}

function approvedWords(page: OrderDetail, context: WordsContext): string | null {
  // Only an approval under the `hod` rule makes this row. Approvals under other rules are left to
  // the history.
  const own = page.answer.order.approvals?.find(({ rule }) => rule === 'hod');
  if (!own) return null;
  const isReader = bareUid(own.by) === bareUid(context.me);
  // Whose limit it was depends on the approval, not just on who gave it. Unless `isOwnLimit`
  // holds, the words name the head of department, even when the reader is the one who approved.
  const isTheirOwn = isOwnLimit(own);
  const name = isTheirOwn ? nameOf(page.people, own.by) : null;
  const whose = isReader && isTheirOwn ? 'your' : `${name ?? 'the head of department'}’s`;
  // The limit kept with the approval comes first, so a later change of the department's limit does
  // not alter what is told. If neither is known, `limit` writes zero euros.
  const amount = limit(own.limit_minor ?? limitOfDepartment(page, context));
  return joinPresent([own.at && dayTime(own.at, context.tz), `within ${whose} own limit of ${amount}`]);
}

function sentWords({ answer: { order, supplier } }: OrderDetail, tz: TimeZone): string | null {
  const { send } = order;
  if (!send) return null;
  const via = send.via ?? [];
  // The address is read from the supplier, not from the record of the sending, and is shown only
  // if e-mail was among the ways used.
  const to = via.includes('email') && supplier?.email ? `to ${supplier.email}` : null;
  return joinPresent([
    joinPresent([send.at && dayTime(send.at, tz), to], ' '),
    viaWords(via),
    send.note && `“${send.note}”`,
  ]);
}

function submittedWords({ answer: { order }, people }: OrderDetail, { tz, me }: WordsContext): string | null {
  const { submitted } = order;
  return submitted?.at ? `${dayTime(submitted.at, tz)} by ${byWords(people, submitted.by, me)}` : null;
}

export function orderFacts(page: OrderDetail, context: WordsContext): OrderFact[] {
  const { order, send_on_approve, supplier } = page.answer;
  const { state, kind, deliver, intl } = order;
  // May be null, which leaves the row out. A worth of zero is not null and is still shown once
  // something has come.
  const received = receivedWorth(order);
  const isParts = kind === 'parts';
  const hasCome = isOneOf(state, ['received', 'part_received', 'billed', 'closed']);
  const byEmail = supplier?.email ? 'by e-mail with the PDF' : 'no e-mail address is known';
  // Worked out for each order but shown only for a draft, while the setting still lies ahead of
  // the submission.
  const sends = send_on_approve ? `On · ${byEmail}` : 'Off · you send it yourself';
  const facts = [
    ...supplierFacts(page),
    fact('For', forWords(order), isParts && order.for?.label ? 'rose' : undefined),
    fact('Estimate', sum(page, order.est_minor), 'big'),
    fact('Received', hasCome && received !== null && sum(page, received)),
    fact('Paid by', paidByWords(order)),
    fact('Budget line', order.funding !== 'apa' && lineWords(page)),
    fact('Delivery', deliveryWords(deliver, context.tz)),
    fact('Contact on board', deliver?.contact && byWords(page.people, deliver.contact, null, false)),
    fact('Made', madeWords(page, context)),
    fact(isParts ? 'Asked' : 'Submitted', submittedWords(page, context)),
    fact('Approved', approvedWords(page, context)),
    fact('Ship to', intl?.ship_to_text && joinPresent([curly(intl.ship_to_text), intl.incoterm])),
    fact('VAT', curly(textOrNull(intl?.exemption_note))),
    fact('Sent', sentWords(page, context.tz)),
    fact('Send as soon as it is approved', state === 'draft' && sends),
  ];
  // Takes out the facts that came to nothing and keeps the order of the rest, which is the order
  // of the rows on the page.
  return facts.flatMap((given) => given || []);
}

/** Each in a line of its own; the estimate stands above them. */
const COMPACT = ['For', 'Paid by', 'Budget line', 'Delivery', 'Submitted', 'Asked'];

/** The facts that matter to somebody who decides about an order over plan. */
export function compactFacts(facts: readonly OrderFact[]): OrderFact[] {
  // Matched by the label's text, so a label reworded in `orderFacts` must be reworded in `COMPACT`
  // too, or its row silently disappears here. The rows keep the order of `facts`, not that of
  // `COMPACT`.
  return facts.filter(({ label }) => COMPACT.includes(label));
}

/**
 * `rows` may be empty while the object is not null. The chip and the note are null when there is
 * no day to approve by and no promise to make.
 */
interface Readiness {
  chip: string | null;
  rows: [label: string, value: string][];
  note: string | null;
}

/** "the service", of "Watermaker service" */
function theJob(job: string): string {
  // Lower case comes first, so that a leading "The" is found and not doubled: "The Engine refit"
  // becomes "the engine refit".
  return /service$/i.test(job) ? 'the service' : `the ${job.toLowerCase().replace(/^the /, '')}`;
}

function arrivalWords({ order, readiness }: OrderDetail['answer'], eta: string): string {
  const { approve_by, days_before } = readiness ?? {};
  // Used only when there is no day to approve by. Otherwise the arrival hangs on that day, and the
  // delivery term is not mentioned.
  const when = joinPresent([dayLong(eta), order.intl?.incoterm && `${order.intl.incoterm} Antibes`]);
  // The sign is told by "before" or "after", so the number goes without it: -3 gives "3 days after
  // the job", 3 gives "3 days before the job".
  const days = plural(Math.abs(days_before ?? 0), 'day');
  return joinPresent([
    approve_by ? `${dayLong(eta)} if approved by ${dayLong(approve_by)}` : when,
    isPresent(days_before) && `${days} ${days_before < 0 ? 'after' : 'before'} the job`,
  ]);
}

/** Nothing for parts that come late, or were approved too late. */
function inTimeWords({ order, readiness }: OrderDetail['answer'], job: string): string | null {
  const { due_on, eta, days_before, lead_days } = readiness ?? {};
  const approvedAt = order.approvals?.[0]?.at;
  // A promise needs a day it is due and at least one approval. An unknown `days_before` is not
  // counted as late; only a negative one is.
  if (!due_on || !order.approvals?.length || (days_before ?? 0) < 0) return null;
  // Without both the arrival and the lead time, the last day for approval cannot be reckoned, so
  // the sentence names none.
  if (!eta || !isPresent(lead_days)) return `Approved in time, so the parts arrive before ${theJob(job)}.`;
  // Counts back from the arrival: parts due to arrive on 20 June with 5 days of lead had to be
  // approved by 15 June.
  const needBy = addDays(eta, -lead_days);
  // The first ten characters of the time are its date, and dates written year first compare
  // correctly as text. With 15 June as the last day, an approval of the 16th gives no note, while
  // one of the 15th does.
  if (approvedAt && approvedAt.slice(0, 10) > needBy) return null;
  return `Approved before ${dayLong(needBy)}, so the parts arrive in time for ${theJob(job)}.`;
}

/** Whether the parts come in time for their job. None come for an order that was turned down. */
export function readinessWords({ answer }: OrderDetail): Readiness | null {
  const { order, readiness } = answer;
  if (!readiness || isOneOf(order.state, ORDER_ENDS)) return null;
  const { due_on, eta, lead_days, approve_by } = readiness;
  const job = jobOf(order.for?.label || 'the job');
  // Each row depends on its own value. Lead time is tested against null, so a lead of zero days
  // keeps its row.
  const rows: ([string, string] | null)[] = [
    due_on ? ['Needed for', `${job} · due ${dayLong(due_on)}`] : null,
    lead_days === null ? null : ['Lead time', plural(lead_days, 'day')],
    eta ? ['Arrives', arrivalWords(answer, eta)] : null,
  ];
  return {
    chip: approve_by ? `Approve by ${dayLong(approve_by)}` : null,
    rows: rows.filter(isPresent),
    note: inTimeWords(answer, job),
  };
}

/** For whoever may approve an order that its budget line does not cover. */
export function overPlanBanner(page: OrderDetail, context: WordsContext): { title: string; sub: string } | null {
  const { order, check, approver, supplier, send_on_approve } = page.answer;
  // All three must hold: the order still awaits a decision, the check is of a budget line, and
  // that line is exceeded. The test of `kind` also lets the fields of a line check be read below.
  if (order.state !== 'submitted' || check?.kind !== 'line' || check.level !== 'over') return null;
  // Written in the budget's currency, since the excess is measured on the line and the order may
  // be in another.
  const over = money2(check.over_by_minor, planCurrency(page));
  const author = nameOf(page.people, order.submitted?.by) ?? 'its author';
  // The need for a reason is added only if the rule's own words do not mention it already, so it
  // is not said twice. An unknown percentage is shown as 0.
  return {
    title: `Over plan · Takes ${check.line_name || 'the line'} to ${check.pct_after ?? 0}% · ${over} over`,
    sub: joinPresent([
      approver?.rule,
      approver?.needs_reason && !approver.rule.includes('needs a reason') && 'over plan needs a reason',
      order.submitted && joinPresent([`from ${author}`, nearClock(order.submitted.at, context)], ' '),
      send_on_approve && supplier?.email && `send as soon as it is approved, by e-mail to ${supplier.email}`,
    ]),
  };
}
