/** The close of one charter's advance, step by step. The service keeps its state; the page offers each step in its place. */
import { servedTrueUps } from '#pages/budget/charter/advance/after';
import { trueUpApprovedWords } from '#pages/budget/charter/advance/after-words';
import { charterNo } from '#pages/budget/charter/advance/week-words';
import { acts, btn, card, chip, type Nodes, p, type Screen } from '#pages/kit/screens/nodes';
import type { ForeignAmount } from '#shared/budget/report/records';
import {
  type ApaRefund,
  type ApaState,
  CHECKLIST,
  type CharterDetail,
  type Check,
  type Statement,
} from '#shared/provisioning/charter';
import { closingTopup } from '#shared/provisioning/close-out';
import { bareBill } from '#shared/provisioning/ids';
import { bankDay } from '#shared/stamps';
import { joinPresent, plural } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { dayAndMonth, dayLong, dayTime } from '#shared/written-days';
import { MINUS, money0, money2 } from '#shared/written-money';
import { askForLateBills } from '../top-up';
import {
  type ApaAct,
  type ApaFacts,
  type ApaNode,
  apaState,
  brokerOf,
  chargedButton,
  currencyOf,
  daysWords,
  headOf,
  isMyba,
  nameOf,
  nowWords,
  STATE_WORDS,
  statementOf,
  stateTone,
  stateWords,
  stepCard,
} from '../words';
import { type CloseSheet, closeSheet } from './sheets';
import { dueOf, heldWords, lateBills, statementCard } from './statement';

/**
 * The order matters. chainSteps numbers the steps by position and compares positions to tell done
 * from ahead, so a state put in the wrong place would mark the wrong steps. With satisfies, each
 * entry is checked against ApaState and still keeps its literal type, which lets it index
 * STATE_WORDS.
 */
const CHAIN = ['open', 'statement_sent', 'acknowledged', 'settling', 'settled', 'closed'] satisfies ApaState[];
/**
 * These states have no step of their own in CHAIN. The row of steps stands at Settled while
 * statement 2 is on its way, and the Held back card tells the rest.
 */
const TRUE_UP_STATES = ['true_up_sent', 'true_up_acknowledged'];

const EVIDENCE_WORDS = {
  receipt: 'receipt',
  lost_receipt_note: 'lost-receipt note',
  estimate: 'estimate',
  bank_line: 'bank line',
};

/**
 * Built once in closeScreen and handed to the helpers below, so the cards, chips and warnings
 * agree on one statement, one state and one currency.
 */
interface Close {
  facts: ApaFacts;
  detail: CharterDetail;
  statement: Statement;
  /**
   * The result of apaState. It may be a true-up state, which CHAIN lacks, so it is a plain string
   * here.
   */
  state: string;
  /**
   * Takes minor units and writes them in the charter's currency, which closeScreen has bound in.
   */
  money: (minor: number) => string;
}

/**
 * Steps before the reached one are done, that one is now and the rest are next. For “settling” the
 * index is 3, so steps 1 to 3 are done, step 4 is now, and 5 and 6 are next. A state found nowhere
 * gives -1, and then each step reads next.
 */
function chainSteps(state: string): ApaNode {
  // Widened to plain strings because indexOf on the literal-typed array would not accept an
  // arbitrary state.
  const chain: readonly string[] = CHAIN;
  const reached = chain.indexOf(TRUE_UP_STATES.includes(state) ? 'settled' : state);
  const items = CHAIN.map((step, index) => {
    const ahead = index === reached ? 'now' : 'next';
    return { n: String(index + 1), s: STATE_WORDS[step], state: index < reached ? 'done' : ahead } as const;
  });
  return { k: 'steps', items };
}

function evidenceWords({ detail, statement }: Close): string {
  const { receipts, notes, estimates, bank_lines } = detail.checklist.evidence;
  // The statement can carry estimated money while the checklist counts no estimate. Then at least
  // one is named: 600.00 estimated with a count of 0 reads as 1 estimate, and with a count of 3 it
  // stays 3.
  const estimated = statement.estimated_minor > 0 ? Math.max(1, estimates) : estimates;
  // Receipts and bank lines share one word without a number. Notes and estimates are counted,
  // since they stand in for a receipt.
  const kinds = [
    receipts + bank_lines > 0 && 'receipts',
    notes > 0 && plural(notes, 'lost-receipt note'),
    estimated > 0 && plural(estimated, 'estimate'),
  ];
  return joinPresent(['Evidence', joinPresent(kinds, ', ')]);
}

/**
 * The Record type asks for words for each Check, so a check added to the shared type will not
 * compile until it has its words here.
 */
function checkWords(close: Close): Record<Check, string> {
  const { detail, statement, money } = close;
  // An advance that is absent, or has no leftovers recorded, counts as 0, and then the line names
  // no amount.
  const leftovers = detail.apa?.leftovers_minor ?? 0;
  const food = statement.crew_food_minor;
  return {
    evidence: evidenceWords(close),
    high_value_count: 'High-value items counted',
    cash_box_counted: 'Cash box counted',
    leftovers: joinPresent(['Leftovers', leftovers !== 0 && `${money(leftovers)} bought back`]),
    crew_food: `Crew food · ${food === 0 ? 'in the fee' : money(food)}${isMyba(detail.period) ? ' (MYBA)' : ''}`,
    fx_lines: 'FX lines',
    gratuity_apart: 'Gratuity kept apart',
  };
}

function checklistLines(close: Close): ApaNode[] {
  // The counts and ticks come from the service as they are; nothing is counted again here. The
  // lines follow the order of CHECKLIST, not the order of the keys in items.
  const { items, done, of, missing } = close.detail.checklist;
  const words = checkWords(close);
  return [
    p(joinPresent([`Checklist · ${done} of ${of}`, missing.length === 0 && 'done']), 'lbl'),
    ...CHECKLIST.map((check) => p(`${items[check] ? '✓' : '○'} ${words[check]}`)),
  ];
}

function linesCard({ statement, money }: Close): ApaNode {
  // Gives a sum only for a line paid in another currency than the statement's. For example, a line
  // paid in dollars on a euro statement shows the dollars beside what was bought and the euros
  // under Amount.
  const inOtherMoney = (paid: ForeignAmount | null) =>
    paid && paid.currency !== statement.currency && money2(paid.minor, paid.currency);
  const rows = statement.lines.map(({ on, what, evidence, amount_minor, original }) => ({
    cells: [
      [on && dayLong(on)],
      [joinPresent([what, inOtherMoney(original)])],
      [evidence && EVIDENCE_WORDS[evidence]],
      [money(amount_minor)],
    ],
  }));
  const head = [{ s: 'Day' }, { s: 'What' }, { s: 'Evidence' }, { s: 'Amount', r: true }];
  return card<ApaAct>(`Lines · ${rows.length}`, [{ k: 'table', head, rows }]);
}

/** What the statement may lack, while that can still be put right. */
function lackingWords({ facts, detail: { bank_at, period, checklist, open_orders } }: Close): Nodes<ApaAct> {
  // The warning needs a bank read no later than the last day of the charter, and that day to be
  // over. If the charter ended on the 12th and today is the 13th, a read on the 12th warns and one
  // on the 13th does not. Before the charter has ended nothing is said.
  const readOn = bankDay(bank_at);
  // Later on that day there may have been more.
  const isBehind = readOn && readOn <= period.ends_on && period.ends_on < facts.today;
  // Evidence is left out because the note speaks of what is counted and kept apart on board.
  // Missing evidence alone does not bring it up.
  const isUnticked = checklist.missing.some((check) => check !== 'evidence');
  // An order without a number still appears, as “an order”, so it is not lost from the warning.
  const open = joinPresent(
    open_orders.map(({ number }) => number ?? 'an order'),
    ', ',
  );
  return [
    open && p(`Still open on the APA: ${open}. Record what was delivered, or cancel the order.`, 'warn'),
    isUnticked && p('What was counted and kept apart is ticked on the iPhone, by somebody on board.', 'note'),
    isBehind && p(`A bank was last read on ${dayLong(readOn)}. What was paid since is not on the statement.`, 'warn'),
    p('What was bought without an order is on the statement only if it is ticked under “What the APA pays…”.', 'note'),
  ];
}

/**
 * Whether a time of sending is found steers the whole card: with one, the button is off and the
 * hints on what is lacking and the late-charge button are gone.
 */
function sendStep(close: Close): ApaNode {
  const { facts, detail, statement } = close;
  const { apa, period, checklist } = detail;
  // Without a recorded sending, a frozen statement still counts as sent, at the time it was made.
  // A statement that is not frozen gives no time, and the step stays open.
  const sentAt = apa?.sent?.at ?? (statementOf(detail).frozen ? statement.made?.at : null);
  const when = sentAt && dayTime(sentAt, facts.tz);
  const missing = checklist.missing.length > 0 && 'The checklist first (2903)';
  // The first reason that holds is the one shown: already sent, then not this person's to do, then
  // the checklist. Null leaves the button on.
  const off = (when && `sent ${when}`) || facts.notYours || missing || null;
  const { name, email } = period.charter?.broker ?? {};
  // The address the statement did go to comes before the broker's present one, so a later change
  // of contact does not alter what the card says about the sending.
  const to = joinPresent([joinPresent(['To the broker', name], ' '), apa?.sent?.email ?? email]);
  return stepCard('Step 1', 'Send the statement', [
    when ? p([chip('Sent', 'ok'), ` Statement sent · ${when}`]) : p('Not sent yet'),
    ...checklistLines(close),
    p(`${to} · with an acknowledgement link (30 days, works once)`, 'note'),
    ...(when ? [] : lackingWords(close)),
    acts<ApaAct>(
      [
        btn('Send the statement', { a: 'sheet', kind: 'send' }, { primary: !when, off }),
        !when && chargedButton(facts, detail),
      ],
      false,
    ),
  ]);
}

function acknowledgedWords({ facts, detail }: Close): Nodes<ApaAct> {
  const { ack, sent } = detail.apa ?? {};
  // Without an acknowledgement the words depend only on whether the statement has gone out.
  if (!ack) {
    const waiting = 'Waiting for the broker’s acknowledgement through the link, or a tick here with a note.';
    return [p(sent ? waiting : 'After the statement is sent.', 'note')];
  }
  const when = dayTime(ack.at, facts.tz);
  // Cuts the written time from its end: the last five characters are the time, and the one before
  // them is dropped. “3 June 14:05” would give “3 June” and “14:05”. This relies on dayTime ending
  // in a five-character time, so a change of that format has to be followed here.
  const [day, time] = [when.slice(0, -6), when.slice(-5)];
  const how =
    ack.how === 'esign' ? 'Signed through the link in the statement e-mail.' : 'Marked acknowledged on this Mac.';
  return [
    p([chip('Acknowledged', 'ok'), ` ${when}`]),
    p(`Acknowledged on ${day} at ${time} by ${ack.by || 'the broker'}. ${how}`, 'note'),
  ];
}

function acknowledgeStep(close: Close): ApaNode {
  const { facts, detail, state } = close;
  const { ack } = detail.apa ?? {};
  const how = ack?.how === 'esign' ? 'Acknowledged by the broker’s link' : 'Marked acknowledged';
  // Only “statement_sent” lets the button through; in any other state it is off.
  const early = state !== 'statement_sent' && 'After the statement is sent';
  // The acknowledgement comes first, so a finished step says how and when it was done instead of
  // giving a reason why it cannot be done.
  const off = (ack && `${how} ${dayTime(ack.at, facts.tz)}`) || facts.notYours || early || null;
  return stepCard('Step 2', 'Acknowledged', [
    ...acknowledgedWords(close),
    acts<ApaAct>(
      [btn('Mark acknowledged…', { a: 'sheet', kind: 'ack' }, { primary: state === 'statement_sent', off })],
      false,
    ),
  ]);
}

/**
 * Both refund cards build the quoted bill reference from this, so the reference reads the same
 * before and after the match.
 */
function shortSpan({ period }: CharterDetail): string {
  return `${dayAndMonth(period.starts_on)}–${dayAndMonth(period.ends_on)}`;
}

function matchedRefund({ facts, detail, money }: Close, refund: ApaRefund): ApaNode {
  // A missing day falls back step by step: the match takes its own day, then the day of payment,
  // then today. Paid on 3 June with no day of matching, both read 3 June. The arrow passes dayLong
  // the day alone, without the index that map adds.
  const [paid, matched] = [refund.on ?? facts.today, refund.matched_on ?? refund.on ?? facts.today].map((day) =>
    dayLong(day),
  );
  const reference = `“${facts.company} APA ${shortSpan(detail)}”`;
  return stepCard('Step 3', 'Refund', [
    p([chip('Matched', 'ok'), ` ${matched} · ${money(refund.minor)}`]),
    p(`${reference} to ${brokerOf(detail, 'the broker')} (client account): paid ${paid} · matched ${matched}.`, 'note'),
    p('Matched on the bank line, the APA is Settled; it is Closed when the held-back money is settled too.', 'note'),
  ]);
}

/**
 * The charter has one field for a dropped refund, while statement 1 and statement 2 can each have
 * a refund bill. Comparing it with the bill at hand tells which of them was dropped. Without a
 * bill the answer is no.
 */
function isRefundDropped({ dropped_refund: dropped }: CharterDetail, bill: string | null | undefined): boolean {
  return Boolean(bill && dropped === bareBill(bill));
}

/** To Pay lists no bill that was rejected, and this one has no file that could be added again. The bill says why. */
function putBack({ facts, detail }: Close): ApaNode {
  // Both callers come here after isRefundDropped has matched this field, so the fallback mainly
  // satisfies the type.
  const bill = detail.dropped_refund ?? '';
  const back = btn<ApaAct>('Put the refund back in To Pay', { a: 'put-back', bill }, { off: facts.notYours });
  return acts<ApaAct>([btn('Read why', { a: 'topay', bill }), back], false);
}

/** All that is due back may be held back, and after a top-up the charterer may have paid exactly what was spent. */
function noRefundStep({ facts, statement, state }: Close): ApaNode {
  // The button is there only up to the acknowledgement. Once the state has moved past it the card
  // is words alone.
  const isAhead = isOneOf(state, ['open', 'statement_sent', 'acknowledged']);
  const early = state !== 'acknowledged' && 'After the acknowledgement';
  // Of these three states only “acknowledged” leaves the button on, and only for somebody whose
  // task it is.
  const off = facts.notYours || early || null;
  // Going on without a refund does not end the matter while money is held back: the close then
  // waits for statement 2.
  const closes = statement.holdback_minor > 0 ? 'is Closed when the held-back money is settled' : 'closes without it';
  return stepCard('Step 3', 'No refund', [
    p('Nothing to refund now'),
    p(`No bill goes to To Pay. The APA ${closes}.`, 'note'),
    isAhead && acts<ApaAct>([btn('Go on without a refund', { a: 'refund' }, { primary: !early, off })], false),
  ]);
}

function refundStep(close: Close): ApaNode {
  const { facts, detail, statement, state, money } = close;
  const refund = detail.apa?.refund;
  // The order of these checks matters. A matched refund is finished and gets its own card. The
  // next check asks for no refund as well as nothing due, so a refund already made stays on view
  // even when the statement's figure is 0.
  if (refund?.state === 'matched') return matchedRefund(close, refund);
  if (!refund && statement.refund_now_minor === 0) return noRefundStep(close);
  const isDropped = isRefundDropped(detail, refund?.bill);
  const waits = isDropped ? 'No longer in To Pay' : 'In To Pay';
  // A refund that is paid reads as paid before anything is said about To Pay, so being dropped
  // changes the words only for one that is not yet sent.
  const made = refund?.state === 'sent' ? 'Paid · not matched yet' : waits;
  // Once there is a refund its own amount is shown. Until then the figure is what the statement
  // would refund now.
  const standing = `${refund ? made : 'Next · Settling'} · ${money(refund?.minor ?? statement.refund_now_minor)}`;
  const early = state !== 'acknowledged' && 'After the acknowledgement';
  // The reasons hold back only the making of a refund. With one already there the button stays on,
  // so that its bill can be opened.
  const off = refund ? null : facts.notYours || early || null;
  // The same button has two uses: it opens the bill when there is one, and otherwise asks for the
  // refund to be made.
  const act: ApaAct = refund?.bill ? { a: 'topay', bill: refund.bill } : { a: 'refund' };
  const reference = `“${facts.company} APA ${shortSpan(detail)}”`;
  return stepCard('Step 3', 'Refund in To Pay', [
    p(standing),
    p(
      `A bill ${reference} to ${brokerOf(detail, 'the broker')} (client account), approved and paid like any bill. Once the refund is paid the APA is Settling; matched on the bank line it is Settled, and Closed when the held-back money is settled too.`,
      'note',
    ),
    isDropped
      ? putBack(close)
      : acts<ApaAct>([btn('Refund in To Pay', act, { primary: !refund && state === 'acknowledged', off })], false),
  ]);
}

/**
 * Example: 600 held back, 600 estimated and an actual bill of 500. The difference is -100, so the
 * words are “100 below the estimate” and the refund is written as 600 + 100, which is 700. With a
 * bill of 650 it would be 50 above, and 600 − 50.
 */
function lateWords({ detail, statement, money }: Close): string {
  const bills = lateBills(detail);
  const { actual_minor, estimate_minor, refund_minor, due_from_charterer_minor: owed } = dueOf(detail, statement);
  const difference = actual_minor - estimate_minor;
  const size = money(Math.abs(difference));
  const [side, sign] = difference < 0 ? ['below', '+'] : ['above', MINUS];
  const names = bills.map(({ what }) => what).join(', ');
  // Several late bills are all named, but only the first one's arrival is told. The amount is the
  // actual figure from dueOf.
  const arrived = `${joinPresent([names, bills[0]?.came], ' ')}: ${money(actual_minor)} against the`;
  // With no estimate there is nothing to be above or below, so the bill is set against the money
  // held back.
  const compared =
    estimate_minor > 0
      ? `${money(estimate_minor)} estimate held back. ${size} ${side} the estimate`
      : `${money(statement.holdback_minor)} held back`;
  // The sum is left out when the charterer owes. With 600 held, 600 estimated and a bill of 1,300
  // it would read 600 − 700, which is no refund.
  const sum = owed > 0 ? '' : ` (= ${money(statement.holdback_minor)} ${sign} ${size})`;
  const refunds = `statement 2 refunds ${money(refund_minor)}${sum}`;
  const due = `${owed > 0 ? money(owed) : 'nothing'} is due from the charterer`;
  return `${arrived} ${compared}: ${refunds}; ${due}. It is paid in To Pay, from the APA account.`;
}

function heldBackWords(close: Close): Nodes<ApaAct> {
  // Once a statement 2 is served its own figures are used, not ones worked out afresh from dueOf.
  const [trueUp] = servedTrueUps(close.detail);
  if (trueUp) {
    // The line already begins with “Statement 2”, so these words are taken out of the state. Lower
    // case has to come first, because the text searched for is in lower case.
    const state = stateWords(close.state).toLowerCase().replace('statement 2 ', '');
    const approved = trueUpApprovedWords(trueUp, close.facts.tz);
    const { refund_minor, due_from_charterer_minor: owed } = trueUp;
    // Null means that no top-up has come. The test is against null and not for truth, so a
    // received amount of 0 would count as come.
    const isPaid = closingTopup(close.detail.apa, close.statement).received !== null;
    const due = `${close.money(owed)} ${isPaid ? 'came' : 'is due'} from the charterer`;
    // Either a sum from the charterer or a refund is told, and the debt comes first.
    const settles = owed > 0 ? due : `refund ${close.money(refund_minor)}`;
    const isDropped = isRefundDropped(close.detail, trueUp.bill);
    return [
      p(`Statement 2 · ${state} · ${settles}`),
      approved && p(`Refund approved ${approved}`, 'note'),
      isDropped && p('The refund is no longer in To Pay.'),
      isDropped && putBack(close),
    ];
  }
  const waits =
    'When its invoice comes, a second statement settles the difference with the broker. If it has no order, approve it in To Pay and tick it under “What the APA pays…”.';
  return [p(lateBills(close.detail).length > 0 ? lateWords(close) : waits, 'note')];
}

/** Null when nothing was held back. */
function trueUpStep(close: Close): ApaNode | null {
  const { facts, detail, statement, state } = close;
  // The card exists only for money held back, so a late bill on a statement without any does not
  // bring it up.
  if (statement.holdback_minor <= 0) return null;
  const isLate = lateBills(detail).length > 0;
  const isSent = servedTrueUps(detail).length > 0;
  // Lines marked as estimates name what the money is held for. Only the part of their text before
  // the first “ · ” is shown.
  const estimates = statement.lines.filter(({ evidence }) => evidence === 'estimate');
  const held = joinPresent([
    `${money0(statement.holdback_minor, currencyOf(detail))} held back`,
    !isSent && heldWords(statement.note),
    estimates.map(({ what }) => what?.split(' · ')[0]).join(', '),
  ]);
  // Statement 2 waits until the refund step is behind: only “settling” and “settled” let it go on.
  const early = !isOneOf(state, ['settling', 'settled']) && 'After the refund';
  // The first reason that holds is shown. “Statement 2 is sent” leads, because there is no second
  // true-up to offer after that.
  const off =
    (isSent && 'Statement 2 is sent') || facts.notYours || (!isLate && 'When the late bill comes') || early || null;
  // Two buttons here open the same “trueup” sheet. closeSheet looks for late bills and shows the
  // true-up when there are some, or the release of the held money when there are none. The release
  // is offered only with no late bill, nothing sent and the refund step behind.
  return card<ApaAct>(isLate && !isSent ? 'Late bill · next' : 'Held back', [
    p(held),
    ...heldBackWords(close),
    acts<ApaAct>(
      [
        btn('True-up for a late bill…', { a: 'sheet', kind: 'trueup' }, { primary: !off, off }),
        !isSent && chargedButton(facts, detail),
        state !== 'true_up_sent' && askForLateBills(facts, detail),
        !(isLate || isSent || early) &&
          btn('No bill is coming…', { a: 'sheet', kind: 'trueup' }, { off: facts.notYours }),
        // A broker may answer by e-mail, or after the link has run out, and until then nothing is refunded.
        state === 'true_up_sent' &&
          btn('Mark statement 2 acknowledged…', { a: 'sheet', kind: 'ack' }, { primary: true, off: facts.notYours }),
      ],
      false,
    ),
  ]);
}

function chipsOf({ facts, detail, statement, state, money }: Close): Nodes<ApaAct> {
  const refund = detail.apa?.refund;
  // A matched refund replaces the words of the state on the chip, but the tone still follows the
  // state.
  const isMatched = refund?.state === 'matched';
  // The statement goes on carrying its held-back amount after the close, so the state has to be
  // asked as well, or a closed advance would still show money held.
  const held = statement.holdback_minor > 0 && state !== 'closed';
  return [
    detail.period.status === 'cancelled' && chip('Charter cancelled', 'warn'),
    chip(isMatched ? `Settled · refund ${money(refund.minor)} matched` : stateWords(state), stateTone(state)),
    held && chip(`${money(statement.holdback_minor)} held back`, 'warn'),
    nowWords(facts),
  ];
}

function subWords({ facts, detail, statement }: Close): string {
  const { period } = detail;
  return joinPresent([
    joinPresent(['Charter', charterNo(period)], ' '),
    period.name,
    daysWords(period),
    isPresent(period.guests) && plural(period.guests, 'guest'),
    statement.guest_days > 0 && `${statement.guest_days} guest-days`,
    `as of ${dayTime(facts.readAt, facts.tz)}`,
  ]);
}

/** A statement never changes once it is sent, so no refund holds what the charterer pays after it. */
function lateTopupWords({ detail, statement, state, money }: Close): string | false {
  const { due_minor, asked, asked_minor, received_minor } = closingTopup(detail.apa, statement);
  // While the statement is still open, an unpaid request is the more useful warning, since the
  // money could yet arrive too late to be in it. With no such request the check below applies.
  if (state === 'open' && asked) {
    const invoice = asked.number ?? 'An invoice';
    return `${invoice} still asks the charterer for ${money(asked_minor)}. What is paid after the statement is in no refund.`;
  }
  // Only what came beyond the amount due counts. With 2,000 due and 2,500 received, 500 is named;
  // with 2,000 or less received there is no warning.
  const late = received_minor - due_minor;
  return late > 0 && `${money(late)} came after the statement and is in no refund. Pay it back, unless that is done.`;
}

/**
 * Pure assembly: facts and detail go in, a description of the screen comes out, and the buttons
 * carry acts for others to perform. The left column is sending and the statement itself, the right
 * what follows from it. The sheet is drawn over this only when one is open.
 */
export function closeScreen(facts: ApaFacts, detail: CharterDetail, sheet: CloseSheet | null): Screen<ApaAct> {
  const { period, statements } = detail;
  // The cards take statement 1 from here. Statement 2 is reached separately, through
  // servedTrueUps.
  const { statement } = statementOf(detail);
  const currency = currencyOf(detail);
  const close: Close = {
    facts,
    detail,
    statement,
    state: apaState(detail.apa),
    money: (minor) => money2(minor, currency),
  };
  const late = lateTopupWords(close);
  return {
    ...headOf(facts, detail),
    title: `Close APA · ${nameOf(period, 'the charter')}`,
    chips: chipsOf(close),
    body: [
      chainSteps(close.state),
      p(subWords(close), 'sub'),
      late && p(late, 'warn'),
      {
        k: 'cols',
        widths: 'minmax(0, 3fr) minmax(0, 2fr)',
        cols: [
          [
            sendStep(close),
            statementCard(statement, statements.length > 1 ? 'Statement 1' : 'The statement', currency),
            linesCard(close),
          ],
          [acknowledgeStep(close), refundStep(close), trueUpStep(close)],
        ],
      },
    ],
    sheet: sheet && closeSheet(facts, detail, sheet),
  };
}
