/** The money that was moved so that an order could be approved. */

import { MINUTE_MS } from '#shared/days';
import { UNDELIVERED } from '#shared/provisioning/order/states';
import type { LineCheck, OrderCheck } from '#shared/provisioning/records';
import { joinPresent } from '#shared/text';
import { integerOrNull, isOneOf, isPresent, type JsonRecord, record, textOrNull } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { viaWords } from '../../words/order';
import { decidedAt, nameOf, roleOfName } from '../../words/people';
import { sameDay } from '../../words/time';
import { clock, type OrderDetail, planCurrency, quoted, type WordsContext } from './context';

type AskedMove = OrderDetail['moves_asked'][number];

/**
 * The name is resolved beforehand, so that the words below need no list of people. It is null when
 * the person isn't known.
 */
interface Decision {
  at: string;
  received_at?: string | null;
  by_label: string | null;
}

/**
 * The one shape for both sources of a move, the approval's own account and the list of moves asked
 * for, so that the wording doesn't depend on where it was found.
 */
interface ShownMove {
  /** The head and the name of the line that gives. */
  from: string | null;
  /** The name of the line that gets. */
  to: string | null;
  /**
   * In minor units of the plan's currency, in which moveLead writes it, whatever currency the
   * order itself has.
   */
  amount_minor: number;
  reason: string | null;
  state: string | null;
  decided: Decision | null;
}

interface ApprovalMove {
  /** When the approval was given. */
  at: string | null;
  move: ShownMove;
  /**
   * Null when the move isn't found in moves_asked. The words about when it was asked are then left
   * out.
   */
  asked_at: string | null;
}

/**
 * An empty result becomes null, so that callers can fall back with `??`.
 */
function lineName(line: JsonRecord): string | null {
  return joinPresent([textOrNull(line.head), textOrNull(line.name)], ' ') || null;
}

/**
 * A decision without a time is treated as none at all, even if it names somebody, because the
 * sentences built from it need the time.
 */
function decisionOf(decided: JsonRecord): Decision | null {
  const at = textOrNull(decided.at);
  return at ? { at, received_at: textOrNull(decided.received_at), by_label: textOrNull(decided.by_label) } : null;
}

/** As the approval itself tells it. One that waits on this Mac names the line by its id alone. */
function toldMove(told: JsonRecord, { moves_from, answer }: OrderDetail): ShownMove {
  const { check } = answer.order;
  // The giving line may be told as an id, which is looked up in moves_from, or as a record that
  // carries its own head and name, which serves when the lookup finds nothing.
  const giver = moves_from.find(({ qzid }) => qzid === told.from);
  // Stands in for an amount the move doesn't state: what the order's own check found over on the
  // line, or 0 when that check is not about a line.
  const over = check?.kind === 'line' ? check.over_by_minor : 0;
  return {
    from: lineName(giver ?? record(told.from)),
    to: textOrNull(record(told.to).name),
    amount_minor: integerOrNull(told.amount_minor) ?? over,
    reason: textOrNull(told.reason),
    state: textOrNull(told.state),
    decided: decisionOf(record(told.decided)),
  };
}

/**
 * Here the line that gets isn't named, so it stays null. The decider comes as an id and is turned
 * into a name.
 */
function askedMove({ from_head, from_name, amount_minor, reason, state, decided }: AskedMove, page: OrderDetail) {
  const by_label = decided && nameOf(page.people, decided.by);
  return {
    from: joinPresent([from_head, from_name], ' ') || null,
    to: null,
    amount_minor,
    reason,
    state,
    decided: decided && { ...decided, by_label },
  };
}

/** The move that came with the last approval that had one. */
export function approvalMove(page: OrderDetail): ApprovalMove | null {
  // Searches from the end, so that with several approvals the latest one that carries a move is
  // taken, even if a later approval has none.
  const approval = page.answer.order.approvals?.findLast(({ move }) => move);
  if (!approval) return null;
  const { move, at = null } = approval;
  // A move is either an id by itself or a record that holds the id in its own move field. Both
  // forms lead to the same entry in moves_asked.
  const id = typeof move === 'string' ? move : textOrNull(record(move).move);
  const asked = page.moves_asked.find(({ qzid }) => qzid === id);
  const asked_at = asked?.at ?? null;
  // A record can be shown without an entry in moves_asked, which then adds only the time of
  // asking. A bare id has nothing to show without its entry and gives null below.
  if (typeof move !== 'string') return { at, move: toldMove(record(move), page), asked_at };
  return asked ? { at, move: askedMove(asked, page), asked_at } : null;
}

function isOnItsWay({ answer }: OrderDetail): boolean {
  return isOneOf(answer.order.state, UNDELIVERED);
}

/** The time alone for something of the same day. */
function laterWords(time: string, since: string | null, { tz }: WordsContext): string {
  // Something asked and decided on one day reads "16:30", and with the date when another day lies
  // between. The day is judged in the reader's time zone.
  return sameDay(time, since, tz) ? clock(time, { tz }) : dayTime(time, tz);
}

function waitedWords(
  { move: { state, decided }, asked_at }: ApprovalMove,
  role: string | null,
  context: WordsContext,
): string {
  // A decision is told only with the decider's name. Without it the state alone decides, and a
  // state other than 'asked' adds nothing.
  if (decided?.by_label) {
    const at = decidedAt(decided);
    // The same time for asking and deciding means that nobody waited, so neither a person nor a
    // span is mentioned.
    if (state === 'applied' && at === asked_at) return ', applied at once';
    // Any state but 'declined' is worded as applied here, so a new kind of decision would need
    // words of its own.
    const verdict = state === 'declined' ? 'declined' : 'applied';
    return `, waited for ${decided.by_label} until ${laterWords(at, asked_at, context)}, when they ${verdict} it`;
  }
  if (state !== 'asked') return '';
  return role ? `, waiting for the ${role}` : ', waiting for a decision';
}

/** What the head of the page says of an order that was approved with a move. */
export function moveLead(page: OrderDetail, context: WordsContext): { title: string; text: string } | null {
  // Nothing is said once the order has left the undelivered states, so the lead passes to the
  // later tellers.
  const approved = isOnItsWay(page) ? approvalMove(page) : null;
  if (!approved?.at) return null;
  const { at, move, asked_at } = approved;
  const { send } = page.answer.order;
  // The sending is mentioned only if its time equals that of the approval. One that followed
  // separately is left out of this title.
  const sent = send?.at === at && `sent at once by ${viaWords(send.via ?? [])}`;
  const decider = move.decided?.by_label ?? null;
  const role = decider && roleOfName(page, decider);
  // The role is preferred to the name, and without either the text speaks of the line's keeper.
  const whom = role ? `the ${role}` : (decider ?? 'the line’s keeper');
  const asked = joinPresent(
    [`asked of ${whom}`, asked_at && dayTime(asked_at, context.tz), move.reason && `(${quoted(move.reason)})`],
    ' ',
  );
  const source = `${money0(move.amount_minor, planCurrency(page))} from ${move.from ?? 'another line'}`;
  const sends = page.answer.send_on_approve ? ' “Send as soon as it is approved” is on.' : '';
  return {
    title: joinPresent([`Approved with the move · ${dayTime(at, context.tz)}`, sent]),
    text: `${source}, ${asked}${waitedWords(approved, role, context)}.${sends}`,
  };
}

interface MoveRow {
  label: string;
  text: string;
  tone: 'over' | 'amber' | 'ok';
}

interface MoveCard {
  title: string;
  rows: MoveRow[];
  note: string | null;
}

/** "14:05 → 16:29": from the approval until the minute before the move was applied. */
function spanUntilMove(approvedAt: string | null, movedAt: string | null, context: WordsContext): string {
  // With the move at 16:30 the span ends at 16:29, so it doesn't overlap the next row, which
  // starts "from 16:30".
  const last = movedAt && new Date(Date.parse(movedAt) - MINUTE_MS).toISOString();
  // A move within a minute of the approval would put the end at or before the start. Then the
  // starting time stands alone, as it does when no move was applied.
  const hasLasted = last && approvedAt && Date.parse(last) > Date.parse(approvedAt);
  return joinPresent([clock(approvedAt, context), hasLasted && laterWords(last, approvedAt, context)], ' → ');
}

function sumsWords(page: OrderDetail, isMoved: boolean): string | null {
  // The sums come from the budget line. Without one the card has no note, though its rows may
  // still appear.
  if (!page.line) return null;
  const { paid_minor, committed_minor, budget_minor } = page.line;
  const [paid, committed, budget] = [paid_minor, committed_minor, budget_minor].map((minor) =>
    money0(minor, planCurrency(page)),
  );
  return `Paid ${paid} + committed ${committed} on a budget of ${budget}${isMoved ? ' after the move' : ''}.`;
}

function lineCheckOf(check: OrderCheck | null | undefined): LineCheck | null {
  // Narrows the check to the kind that has a line name and a percentage. A check against the APA
  // gives null.
  return check?.kind === 'line' ? check : null;
}

function untilMoveRow(was: LineCheck, line: string, span: string, currency: string): MoveRow {
  // False when the line isn't exceeded, which drops the words from the text and also turns the
  // tone from 'over' to 'amber'.
  const over = was.over_by_minor > 0 && `${money2(was.over_by_minor, currency)} over`;
  const text = joinPresent([span, `${line} at ${was.pct_after}% after this order`, over, 'until the move']);
  return { label: was.label || 'Over plan', text, tone: over ? 'over' : 'amber' };
}

function sinceMoveRow(now: LineCheck, line: string, since: string, page: OrderDetail): MoveRow {
  const budget = page.line && `the line’s budget ${money0(page.line.budget_minor, planCurrency(page))} after the move`;
  const text = joinPresent([since, `${line} at ${now.pct_after ?? 0}%`, budget]);
  // Only 'ok' and 'amber' pass through as tones. Any other level is shown as 'over', so an
  // unfamiliar one appears as the gravest.
  return { label: now.label, text, tone: now.level === 'ok' || now.level === 'amber' ? now.level : 'over' };
}

/** How the budget line stood at the approval, and how it stands since the move. */
export function moveLineWords(page: OrderDetail, context: WordsContext): MoveCard | null {
  const approved = isOnItsWay(page) ? approvalMove(page) : null;
  if (!approved) return null;
  // The check kept on the order is how the line stood at the approval. The one beside the order in
  // the answer is how it stands now, and each may be missing by itself.
  const [was, now] = [lineCheckOf(page.answer.order.check), lineCheckOf(page.answer.check)];
  const { decided, state } = approved.move;
  // Set only for a move that was applied. It decides three things together: where the first span
  // ends, whether the second row appears and whether the note says "after the move".
  const movedAt = state === 'applied' && decided ? decidedAt(decided) : null;
  const line = now?.line_name || was?.line_name || 'The line';
  // The first row needs a percentage from the earlier check, the second a current check and an
  // applied move. While the move is waiting there is at most the first.
  const rows = [
    was && isPresent(was.pct_after)
      ? untilMoveRow(was, line, spanUntilMove(approved.at, movedAt, context), planCurrency(page))
      : null,
    now && movedAt ? sinceMoveRow(now, line, `from ${clock(movedAt, context)}`, page) : null,
  ];
  // Falls back to the earlier check when there is no current one, and to 0 when the percentage is
  // missing.
  return {
    title: `${line} · now ${(now ?? was)?.pct_after ?? 0}%`,
    rows: rows.filter(isPresent),
    note: sumsWords(page, movedAt !== null),
  };
}
