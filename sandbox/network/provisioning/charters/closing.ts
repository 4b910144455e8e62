/** The close of a charter's advance: statement, acknowledgement, refund, and a true-up when a late bill comes. */
import { NETWORK_URL } from '#shared/addresses';
import { sumBy } from '#shared/collections';
import { addDays, DAY_MS } from '#shared/days';
import type {
  Acknowledgement,
  Advance,
  ApaPayment,
  ApaRefund,
  ApaState,
  Statement,
} from '#shared/provisioning/charter';
import { checklistOf, closingTopup, draftOf } from '#shared/provisioning/close-out';
import { hasEmailShape } from '#shared/text';
import { integerOrNull, type JsonRecord, text, trimmedOrNull } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import type { Bill } from '../../bills/bills';
import { hashHex, randomToken } from '../../crypto';
import { refuse } from '../../refusals';
import type { Books, Office } from '../books';
import { accountOf, advanceIdOf, lateOf, statementsOf } from './account';

/**
 * issue builds the link from this path and the routes answer on it, so both must use the same
 * constant.
 */
export const ACK_PATH = '/apa/ack';
const LINK_LIFE_MS = 30 * DAY_MS;
/**
 * In characters, after trimming.
 */
const LONGEST_HOLDBACK_FOR = 80;
/**
 * Sets both the due day of the refund bill and the day on which the refund is expected.
 */
const REFUND_WITHIN_DAYS = 3;

/**
 * Each step checks the state itself and answers the advance as changed. Only steps that issue a
 * statement answer an `ack_link`.
 */
type Step = (books: Books, period: string, sent: JsonRecord) => { apa: Advance; ack_link?: string };

/** By token. */
export function ackLinks({ network }: Office) {
  // issue adds to this map and acknowledge deletes from it in place, so all callers must get the
  // same map.
  const links = () => new Map<string, { companyUid: string; period: string; expiresAt: number }>();
  return network.keep('provisioning.ack-links', links);
}

/**
 * Without a stored advance this answers a planned one in EUR. Nothing is stored until
 * changeAdvance runs.
 */
function advanceOf(books: Books, period: string): Advance {
  return books.find('apa.charter', advanceIdOf(period))?.body ?? { v: 1, period, state: 'planned', currency: 'EUR' };
}

/**
 * The merge is shallow: a nested value such as `refund` or `true_ups` is replaced whole. To change
 * one field of it, spread the old value in, as payIn and followRefund do.
 */
export function changeAdvance(books: Books, period: string, changes: Partial<Advance>): Advance {
  return books.put('apa.charter', advanceIdOf(period), { ...advanceOf(books, period), ...changes }).body;
}

/** The charterer's money arrives: the advance itself, or a top-up. One that was due at the close ends it. */
export function payIn(books: Books, period: string, receipt: ApaPayment, as: 'received' | 'topups' = 'received'): void {
  const advance = advanceOf(books, period);
  const on = receipt.on ?? books.today();
  // The payment is added to the list named by `as`, and one without a day gets today's.
  const paid = { [as]: [...(advance[as] ?? []), { ...receipt, on }] };
  const { refund, state } = advance;
  const [statement = null] = statementsOf(books, period);
  // The new payment is already included in what is asked, so a payment that completes the top-up
  // closes the advance in this same call.
  const { due_minor, received } = closingTopup({ ...advance, ...paid }, statement);
  const topup = { number: receipt.number ?? null, reference: receipt.reference ?? null, on };
  // Only a refund record of kind 'top_up' is ended. Otherwise this is false, and nothing is spread
  // from it below.
  const ended = refund?.kind === 'top_up' && ({ ...refund, state: 'matched', on, matched_on: on, topup } as const);
  const settled = due_minor > 0 && received && ({ state: 'closed', ...(ended && { refund: ended }) } as const);
  // `settled` comes last so that its 'closed' wins. Otherwise a first payment turns 'planned' into
  // 'open', and any other state stays.
  changeAdvance(books, period, { ...paid, state: state === 'planned' ? 'open' : state, ...settled });
}

/**
 * Answers the advance it has checked, so a step can guard and read in one call.
 */
function advanceIn(books: Books, period: string, ...states: ApaState[]): Advance {
  const advance = advanceOf(books, period);
  return states.includes(advance.state) ? advance : refuse(409, 2902, 'That step comes at another time.');
}

function firstStatement(books: Books, period: string): Statement {
  return statementsOf(books, period)[0] ?? refuse(409, 2902, 'No statement has been sent.');
}

/** Freezes the statement, and answers the link with which the broker acknowledges it. */
export function issue(books: Books, statement: Statement): string {
  // The id follows from period and seq, so a second statement with the same seq would land on the
  // first. send therefore refuses when one exists, and the true-up uses seq 2.
  const { period, seq } = statement;
  books.put('apa.statement', `qz:apa:${hashHex(`statement|${period}|${seq}`)}`, { ...statement, made: books.stamp() });
  const token = randomToken();
  const expiresAt = books.office.network.now() + LINK_LIFE_MS;
  // The token leads back to company and period, because whoever opens the link brings neither.
  ackLinks(books.office).set(token, { companyUid: books.company.uid, period, expiresAt });
  return `${NETWORK_URL}${ACK_PATH}/${token}`;
}

/**
 * Brings what was typed into one form: 'the fuel bill is still to come.' and 'fuel bill' both give
 * 'The fuel bill is to come.' refundBill reads the words back out of this sentence, so change both
 * together.
 */
function heldForNote(holdbackFor: string): string {
  return `The ${holdbackFor.replace(/^the /i, '').replace(/( is| are)?( still)? to come\.?$/i, '')} is to come.`;
}

const send: Step = (books, period, sent) => {
  // All refusals come before issue, which stores the statement and opens a link.
  const account = accountOf(books, period);
  if (statementsOf(books, period).length > 0) refuse(409, 2904, 'A sent statement is never changed.');
  const { status, ends_on } = account.period;
  // The last day itself is still too early. A cancelled charter need not wait for its end.
  if (status !== 'cancelled' && ends_on >= books.today()) refuse(409, 2902, 'The charter has not ended.');
  advanceIn(books, period, 'open');
  if (checklistOf(account).missing.length > 0) refuse(409, 2903, 'The checklist is not done.');
  const [email, holdbackFor] = [text(sent.email).trim(), trimmedOrNull(sent.holdback_for)];
  if (holdbackFor && holdbackFor.length > LONGEST_HOLDBACK_FOR) refuse(422, 2889, 'The holdback_for is too long.');
  if (!hasEmailShape(email)) refuse(422, 2901, 'The statement needs an e-mail address.');
  // Without a whole number from the caller, undefined leaves the holdback to draftOf.
  const draft = draftOf(account, integerOrNull(sent.holdback_minor) ?? undefined);
  const { holdback_minor, due_back_minor, top_up_due_minor: minor } = draft;
  // The holdback lies between 0 and what is due back. When the charterer owes 20000, due back is
  // negative and the limit becomes 0, so nothing can be held.
  if (holdback_minor < 0 || holdback_minor > Math.max(0, due_back_minor))
    refuse(422, 2905, 'That is more than is due back.');

  // The holdback's reason takes the place of a free note, but only when something is really held
  // back.
  const note = holdbackFor && holdback_minor > 0 ? heldForNote(holdbackFor) : trimmedOrNull(sent.note);
  const ack_link = issue(books, { ...draft, note });
  // Money the charterer owes is kept in the `refund` field too, told apart by its kind. payIn
  // looks for that kind to end it.
  const owed: ApaRefund = { kind: 'top_up', minor, state: 'due', on: null, matched_on: null, bill: null };
  const changes = { holdback_minor, sent: { at: books.now(), email }, refund: minor > 0 ? owed : null };
  return { apa: changeAdvance(books, period, { ...changes, state: 'statement_sent' }), ack_link };
};

/** To the broker's client account. It is approved and paid like any bill. */
function refundBill(books: Books, statement: Statement, ack: Acknowledgement | undefined): string {
  const { period, refund_now_minor: minor } = statement;
  const { bills } = books.office;
  const { period: trip, apa } = accountOf(books, period);
  // A charter without a broker gets a bill to 'The charterer' with no IBAN.
  const { name = 'The charterer', iban = null } = trip.charter?.broker ?? {};
  const money = {
    amount: String(minor),
    currency: apa?.currency ?? 'EUR',
    issue_date: books.today(),
    due: addDays(books.today(), REFUND_WITHIN_DAYS),
    reference: `${books.company.name} APA ${shortDayText(trip.starts_on)}–${shortDayText(trip.ends_on)}`,
  };
  // Money that goes back is nobody's spending.
  const budget = { category: 'Charter & revenue', funding: 'apa', period };
  const terms = { payee: { name, iban }, money, budget };
  const bill = bills.create(books.company.uid, { kind: 'apa_refund', source: { channel: 'api' }, ...terms }, null);
  // The bill carries the statement's figures without its lines. `made` and `note` are taken out
  // because they are passed on in another form below.
  const { made, note, lines: _lines, ...figures } = statement;
  // Undoes heldForNote: 'The fuel bill is to come.' gives 'the fuel bill'. A note in any other
  // form gives undefined.
  const holdback_for = /^(The .+) is to come\.$/.exec(note ?? '')?.[1]?.replace('The', 'the');
  bill.apa = {
    period: { id: period, name: trip.name, starts_on: trip.starts_on, ends_on: trip.ends_on },
    charter: { number: trip.source?.charter_no },
    statement: {
      ...figures,
      refund_minor: minor,
      holdback_for,
      sent_at: made?.at,
      sent_by_label: books.nameOf(made?.by),
    },
    acknowledged: ack && { ...ack, by_label: ack.by },
  };
  // Moved only after `apa` is set, so the bill reaches review with its statement attached.
  bills.move(bill, 'read', 'to_review', null);
  return bill.id;
}

/** Of whichever statement waits for it. A true-up's refund goes to To Pay by itself. */
export function acknowledge(books: Books, period: string, given: Omit<Acknowledgement, 'at'>): Advance {
  // Both waiting states pass. Whether a true-up exists then decides which statement is meant.
  const { true_ups: [trueUp] = [] } = advanceIn(books, period, 'statement_sent', 'true_up_sent');
  const ack = { ...given, at: books.now() };
  const links = ackLinks(books.office);
  // Every link of the period goes, also when the acknowledgement was entered by hand, so none can
  // acknowledge a second time. A Map may be deleted from while it is walked.
  for (const [token, link] of links) if (link.period === period) links.delete(token);
  // For the first statement no bill is made here. Its refund waits for the `refund` step.
  if (!trueUp) return changeAdvance(books, period, { state: 'acknowledged', ack });
  const [, second] = statementsOf(books, period);
  // Without a refund this is false or undefined, and spreading it below adds nothing.
  const refund = second && trueUp.refund_minor > 0 && { bill: refundBill(books, second, ack) };
  // The advance stays open as long as money has to move either way. With nothing to move, it
  // closes at once.
  const state = refund || trueUp.due_from_charterer_minor > 0 ? 'true_up_acknowledged' : 'closed';
  return changeAdvance(books, period, { state, true_ups: [{ ...trueUp, ack, ...refund }] });
}

const acknowledged: Step = (books, period, sent) => {
  // acknowledge checks the state again. Checking here first means a call at the wrong time is told
  // so, and isn't asked for a note.
  advanceIn(books, period, 'statement_sent', 'true_up_sent');
  const note = trimmedOrNull(sent.note) ?? refuse(422, 2873, 'Write a note first.');
  const broker = books.find('rec.period', period)?.body.charter?.broker?.name ?? null;
  return { apa: acknowledge(books, period, { how: 'manual', by: broker, note }) };
};

/**
 * Money held back keeps the advance 'settled', from where the true-up can start. With no holdback
 * it is closed.
 */
function settledState({ holdback_minor }: Advance): ApaState {
  return holdback_minor ? 'settled' : 'closed';
}

const refund: Step = (books, period) => {
  if (books.viewer.elevated) refuse(403, 2875, 'An administrator never approves a refund.');
  const advance = advanceIn(books, period, 'acknowledged');
  const statement = firstStatement(books, period);
  const { refund_now_minor: minor, top_up_due_minor } = statement;
  // Asked before the next check, because send has already filled `refund` when a top-up is due.
  if (top_up_due_minor > 0) refuse(422, 2905, 'Nothing is due back.');
  // The state stays 'acknowledged' until the bill is paid, so this check, and not the state, stops
  // a second refund bill.
  if (advance.refund) refuse(409, 2902, 'The refund is in To Pay already.');
  // Nothing to pay back means no bill, so the state that followRefund would set later is set now.
  if (minor === 0) return { apa: changeAdvance(books, period, { state: settledState(advance) }) };
  // followRefund finds its way back by this bill id.
  const due: ApaRefund = {
    kind: 'refund',
    minor,
    state: 'due',
    on: null,
    matched_on: null,
    expected_on: addDays(books.today(), REFUND_WITHIN_DAYS),
    bill: refundBill(books, statement, advance.ack),
  };
  return { apa: changeAdvance(books, period, { refund: due }) };
};

/** The first statement again, with the late bills. Where none came, all that was held back goes back. */
const trueUp: Step = (books, period) => {
  // Can start while the first refund is paid but not yet found on a bank line.
  const advance = advanceIn(books, period, 'settling', 'settled');
  const first = firstStatement(books, period);
  const { estimates, unordered, late_bills, true_up: due } = lateOf(books, first);
  // With 50000 held back and no late bills the step goes on, as that money has to go back.
  if (late_bills.length === 0 && first.holdback_minor === 0) refuse(409, 2902, 'Nothing was held back.');
  const settled = first.lines.map((line) => {
    // Lines are compared by identity. That works because lateOf was given this same `first` and
    // answers its very line objects, not copies.
    const bills = estimates.find((estimate) => estimate.line === line)?.bills;
    // The bills' sum replaces the estimate: 10000 and 32000 turn a line of 40000 into one of
    // 42000.
    const billed = {
      amount_minor: sumBy(bills ?? [], ({ minor }) => minor),
      original: null,
      evidence: 'receipt',
    } as const;
    return bills ? { ...line, ...billed } : line;
  });
  // The first statement's lines are used, not today's, so what was already acknowledged doesn't
  // shift. Nothing is held back a second time.
  const again = draftOf({ ...accountOf(books, period), lines: [...settled, ...unordered] }, 0);
  // What is still to pay comes from the true-up alone and overrides the draft's figures, since the
  // first statement has dealt with the rest.
  const settles = { refund_now_minor: due.refund_minor, top_up_due_minor: due.due_from_charterer_minor };
  const ack_link = issue(books, { ...again, ...settles, seq: 2 });
  const sent = { at: books.now(), email: advance.sent?.email ?? '' };
  return {
    apa: changeAdvance(books, period, { state: 'true_up_sent', true_ups: [{ ...due, seq: 2, sent }] }),
    ack_link,
  };
};

/**
 * The keys are the step names in the route's address, so renaming one changes the route.
 */
export const CLOSING_STEPS = { send, acknowledged, refund, 'true-up': trueUp };

/** How far the payment of a refund has come. */
function progressOf(books: Books, { state, approvals, body: { payment } }: Bill) {
  const approval = approvals.at(-1);
  const isPaid = state === 'paid' || state === 'filed';
  // Matched takes both: the bill is paid and its payment names a bank line. `on` is today when the
  // payment has no time of its own.
  return {
    approved: approval ? { at: approval.at, by_label: approval.by.name } : null,
    on: isPaid ? books.dayOf(payment?.paid_at ?? books.now()) : null,
    isMatched: isPaid && Boolean(payment?.txn),
  };
}

/** Paid, a refund makes its advance settling; found on its bank line, settled. */
export function followRefund(books: Books, bill: Bill): void {
  // A refund bill carries its charter in its budget, where refundBill put it.
  const period = text(bill.body.budget?.period);
  const advance = advanceOf(books, period);
  const { refund: first, true_ups: [trueUp] = [] } = advance;
  const { approved, on, isMatched } = progressOf(books, bill);

  // A true-up's refund closes the advance once it is matched. Until then only the approval is
  // noted.
  if (trueUp?.bill === bill.id) {
    changeAdvance(books, period, { true_ups: [{ ...trueUp, approved }], ...(isMatched && { state: 'closed' }) });
  } else if (first?.bill === bill.id && first.state !== 'matched') {
    // A first refund that is matched is left alone. Before that it is 'sent' once paid and 'due'
    // until then.
    const unmatched = on ? 'sent' : 'due';
    const matched_on = isMatched ? books.today() : null;
    const refund: ApaRefund = { ...first, state: isMatched ? 'matched' : unmatched, approved, on, matched_on };
    const state = isMatched ? settledState(advance) : 'settling';
    // After the true-up, the advance stands as that does.
    changeAdvance(books, period, { refund, ...(on && !trueUp && { state }) });
  }
}
