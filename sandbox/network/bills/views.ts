/** A bill as one person is shown it. */
import {
  type BillCan,
  type BillCounts,
  type BillState,
  DROPPED_BILLS,
  UNDECIDED_BILLS,
} from '#shared/bills/vocabulary';
import { maskIban } from '#shared/iban';
import { isOneOf, type JsonRecord } from '#shared/values';
import { isLocked, lockedThrough } from '../budget/locks';
import { reinvoicedAs } from '../invoicing/store';
import type { CompanyCall } from '../network';
import type { Desk } from './actions';
import { askToOf } from './asking';
import { type Bill, dayOf, fingerprintOf, IN_REVIEW, isPayable, OPEN } from './bills';

/**
 * Two fields of a call are enough here, which lets the badge counter ask without having a whole
 * call.
 */
export type Viewer = Pick<CompanyCall, 'person' | 'can'>;

/**
 * Once the bill has left 'received', its sender no longer matters and it is handled like any
 * other.
 */
function isFromUnknownSender({ state, body }: Bill): boolean {
  return state === 'received' && body.source.mail?.trust === 'unknown';
}

/**
 * The list of those asked may outlive the review, so the state is checked too: after a decision
 * nobody is asked any more.
 */
export function isAskedOf({ state, body }: Bill, { person }: Viewer): boolean {
  return IN_REVIEW.includes(state) && body.review.asked.some(({ who }) => who === person.uid);
}

function needsInfoFrom({ state, body, createdBy }: Bill, { person }: Viewer): boolean {
  // This holds either the word 'submitter', which stands for the bill's creator, or a person's
  // uid. If the bill has no creator, 'submitter' matches nobody.
  const from = body.review.info_needed?.from;
  return state === 'needs_info' && (from === 'submitter' ? createdBy?.uid : from) === person.uid;
}

/** Somebody said that it was paid elsewhere, which may have been a mistake. */
function isMarkedPaid({ state, body: { payment } }: Bill): boolean {
  // Payments by bank, own money or cash are left out, so a bill paid in one of these ways cannot
  // be reopened from 'paid'.
  return state === 'paid' && isOneOf(payment?.method, ['card', 'outside']);
}

export function canOf(bill: Bill, viewer: Viewer): BillCan {
  const approves = viewer.can('payments.approve');
  const pays = viewer.can('payments.execute');
  const prepares = approves || viewer.can('payments.draft');
  // Whoever created a bill may edit, ask about and withdraw it without any right to payments. The
  // right to execute payments alone gives none of these.
  const handles = prepares || bill.createdBy?.uid === viewer.person.uid;
  const inReview = IN_REVIEW.includes(bill.state);
  const isUnpaid = isOneOf(bill.state, UNDECIDED_BILLS) || bill.state === 'approved';
  const isRequest = bill.body.payreq !== undefined;
  // A request can be paid straight from review, where another bill needs its approval first. `pay`
  // stays true while the bill is 'paying', so that a device that lost the answer can ask again and
  // get the same order.
  return {
    edit: handles && isUnpaid && !isFromUnknownSender(bill),
    ask: handles && (inReview || bill.state === 'approved'),
    info: prepares && inReview,
    approve: approves && inReview,
    deny: approves && (inReview || bill.state === 'approved'),
    pay: pays && (bill.state === 'approved' || bill.state === 'paying' || (isRequest && inReview)),
    already_paid: prepares && (inReview || bill.state === 'approved'),
    withdraw: handles && isUnpaid && !isRequest,
    reopen: prepares && !isRequest && (isOneOf(bill.state, DROPPED_BILLS) || isMarkedPaid(bill)),
    duplicate: prepares && inReview && !isRequest,
    accept: prepares && isFromUnknownSender(bill),
    discard: prepares && isFromUnknownSender(bill),
    advice: isAskedOf(bill, viewer),
  };
}

function headOf(bill: Bill, { person }: Viewer): JsonRecord {
  return {
    bill: bill.id,
    object: `qz:bill:${bill.id}`,
    state: bill.state,
    rev: bill.rev,
    created_by: { label: bill.createdBy?.name, is_me: bill.createdBy?.uid === person.uid },
    created_at: bill.createdAt,
    updated_at: bill.updatedAt,
  };
}

/**
 * Null means that the bill's day is not locked; otherwise the row tells through which day the
 * books are.
 */
function lockOf({ network }: Desk, bill: Bill): { through: string | null } | null {
  const { companyUid } = bill;
  return isLocked(network, companyUid, dayOf(bill)) ? { through: lockedThrough(network, companyUid) } : null;
}

/**
 * The IBAN is masked in a row, while detailOf gives the whole body. A field that the bill lacks is
 * undefined here and so drops out of the JSON.
 */
export function rowOf(desk: Desk, bill: Bill, viewer: Viewer): JsonRecord {
  const { kind, note, source, payee, money, review, payment, budget, mirror } = bill.body;
  return {
    ...headOf(bill, viewer),
    kind,
    channel: source.channel,
    trust: source.mail?.trust,
    payee_name: payee.name,
    payee_iban_masked: maskIban(payee.iban),
    amount: money.amount,
    currency: money.currency,
    due: money.due,
    invoice_number: money.invoice_number,
    verdict: review.ai?.verdict,
    asked_of_me: isAskedOf(bill, viewer),
    needs_info_from_me: needsInfoFrom(bill, viewer),
    docs: bill.docs.length,
    payment,
    budget,
    for: note,
    locked: lockOf(desk, bill),
    issuer_status: mirror?.issuer_status,
    reinvoiced: reinvoicedAs(desk.network, bill),
    ...(payment?.paid_at && {
      paid_on: payment.paid_at.slice(0, 10),
      paid_with: payment.method,
      reference: money.reference ?? money.invoice_number,
    }),
  };
}

/** With the check of its order's budget line, which is worked out for as long as nobody has decided. */
function bodyOf({ bills }: Desk, bill: Bill): Bill['body'] {
  const { review } = bill.body;
  // The first judge with an answer wins. A decided bill makes this false and is shown with the
  // body as it is stored.
  const budget = isOneOf(bill.state, UNDECIDED_BILLS) && bills.budgetChecks.map((judge) => judge(bill)).find(Boolean);
  if (!budget) return bill.body;
  // Going over the budget, or having none, asks for a look but is never a 'stop'.
  const isOver = budget.level === 'over' || budget.level === 'unbudgeted';
  const check = { check: 'budget', verdict: isOver ? 'check' : 'fine', note: '', budget } as const;
  // The defaults come first, so a review that exists overrides them. The overall verdict thus
  // stays that of the reading: the budget adds its own check without changing it.
  const ai = { verdict: 'fine', summary: '', at: bill.updatedAt, ...review.ai } as const;
  // Everything is copied on the way down. Pushing the check into the stored review would add one
  // more each time somebody opens the bill.
  return { ...bill.body, review: { ...review, ai: { ...ai, checks: [...(review.ai?.checks ?? []), check] } } };
}

export function detailOf(desk: Desk, bill: Bill, viewer: Viewer): JsonRecord {
  // An approval holds for the content that it was given to. If the bill's fingerprint has changed
  // since, the approval is still listed, but with `covers` and `counts` false.
  const fingerprint = fingerprintOf(bill);
  return {
    ...headOf(bill, viewer),
    body: bodyOf(desk, bill),
    ask_to: askToOf(desk.network, bill, viewer),
    fingerprint,
    payable: isPayable(bill),
    trust: payeeTrustOf(bill),
    docs: bill.docs,
    approvals: bill.approvals.map(({ by, at, fingerprint: covered }) => ({
      by_label: by.name,
      is_me: by.uid === viewer.person.uid,
      at,
      covers: covered === fingerprint,
      counts: covered === fingerprint,
    })),
    history: bill.history,
    apa: bill.apa,
    can: canOf(bill, viewer),
  };
}

/**
 * This is a snapshot, so callers take it after the move whose outcome they want to tell.
 */
export function movedOf(bill: Bill): JsonRecord {
  return { bill: bill.id, state: bill.state, rev: bill.rev, fingerprint: fingerprintOf(bill) };
}

/** `month` is the present one, as "2026-06". */
export function countsOf(bills: Bill[], viewer: Viewer, month: string): BillCounts {
  // A test may return anything truthy. A bill without a payment date gives undefined below and is
  // not counted.
  const count = (test: (bill: Bill) => unknown) => bills.filter(test).length;
  const inState = (wanted: BillState) => count(({ state }) => state === wanted);
  // The counts overlap and do not add up to the number of bills: one in 'to_review' may also be
  // asked of the viewer. The month's paid bills go by payment date, not by state, so those filed
  // since still count.
  return {
    open: count(({ state }) => OPEN.includes(state)),
    to_review: inState('to_review'),
    needs_info: inState('needs_info'),
    ready_to_pay: inState('approved'),
    paying: inState('paying'),
    paid_this_month: count(({ body }) => body.payment?.paid_at?.startsWith(month)),
    asked_of_me: count((bill) => isAskedOf(bill, viewer)),
    unknown_sender: count(isFromUnknownSender),
  };
}

/**
 * A changed IBAN outranks a new payee. 'new' depends only on whether the date is set, not on
 * whether the day that requireSeasonedPayee waits for is over.
 */
function payeeTrustOf({ body, payeeAddedAt }: Bill): string {
  const checks = body.review.ai?.checks ?? [];
  if (checks.some(({ check, verdict }) => check === 'payee' && verdict === 'stop')) return 'iban_changed';
  return payeeAddedAt ? 'new' : 'known';
}
