/** What was decided today, as the network service tells it. */
import { capitalize, joinPresent } from '#shared/text';
import { integerOrNull, isOneOf, type JsonRecord, text, textOrNull } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import type { DoneItem } from './records';
import { movedBetween, moveTitle, quoted } from './words';

/**
 * Turns the service's decision into the word shown. The three words for a refusal become one, an
 * unknown word is shown with a capital, and an empty decision reads "Decided".
 */
function verbOf(decision: string): string {
  if (decision === 'applied') return 'Applied';
  if (decision === 'approved') return 'Approved';
  return isOneOf(decision, ['rejected', 'declined', 'denied']) ? 'Declined' : capitalize(decision || 'decided');
}

/**
 * What each builder must supply. `doneOf` spreads it last, so a field given here wins over the
 * common one.
 */
type Told = Pick<DoneItem, 'kind' | 'title' | 'sub' | 'state'> & Partial<DoneItem>;

/**
 * The result's `verb` follows the tone rather than the word shown: a decision of `approved` reads
 * "Approved" in the state but gives `applied` here.
 */
function moveLine(row: JsonRecord, common: CommonLine, isAsked: boolean, timeZone: string): Told {
  const { verb, tone, at, by_label } = common;
  const [from_name, to_name, asked_by_label] = [row.from_name, row.to_name, row.asked_by_label].map(textOrNull);
  const decided = isAsked ? `${verb} by ${by_label || 'the manager'}` : verb;
  return {
    kind: 'move',
    title: moveTitle({ ...common, asker: asked_by_label ?? null, isMine: isAsked }),
    sub: joinPresent([movedBetween(from_name, to_name), quoted(textOrNull(row.note) || textOrNull(row.reason))]),
    state: joinPresent([decided, timeIn(at, timeZone)]),
    from_name,
    to_name,
    verb: tone === 'ok' ? 'applied' : 'declined',
    asked_by_label,
  };
}

/**
 * A bill without a due date or a note simply loses that part of `sub`.
 */
function billLine(row: JsonRecord, { verb, at, by_label }: CommonLine, isAsked: boolean, timeZone: string): Told {
  const due = textOrNull(row.due);
  const decided = isAsked ? `${verb} by ${by_label || 'the approver'}` : verb;
  return {
    kind: 'bill',
    title: joinPresent([textOrNull(row.title) || 'A bill', textOrNull(row.ref)]),
    sub: joinPresent([due && `due ${dayLong(due, timeZone)}`, quoted(textOrNull(row.note))]),
    state: joinPresent([decided, timeIn(at, timeZone)]),
  };
}

function orderLine(row: JsonRecord, { verb, at, by_label }: CommonLine, isAsked: boolean, timeZone: string): Told {
  // An order names its decider in `sub`, while moves and bills do so in `state`, and there only if
  // someone else decided. An approval of one's own that included a move reads "approved by you
  // with the move".
  const decider = isAsked ? by_label || 'the approver' : 'you';
  return {
    kind: 'order',
    title: textOrNull(row.ref) || 'Order',
    sub: joinPresent([
      textOrNull(row.title),
      textOrNull(row.for),
      `${verb.toLowerCase()} by ${decider}${row.move ? ' with the move' : ''}`,
      row.sent === true && 'sent by e-mail',
    ]),
    state: joinPresent([verb, row.sent === true && 'Sent', timeIn(at, timeZone)]),
  };
}

/**
 * Reads the fields that all kinds share and fills the gaps: an amount that is missing or not an
 * integer becomes 0, and a missing currency EUR. Only `applied` and `approved` give the tone `ok`,
 * so an unknown decision is grey.
 */
function commonOf(row: JsonRecord) {
  const decision = text(row.decision);
  return {
    verb: verbOf(decision),
    tone: isOneOf(decision, ['applied', 'approved']) ? ('ok' as const) : ('grey' as const),
    amount_minor: integerOrNull(row.amount_minor) ?? 0,
    currency: textOrNull(row.currency) || 'EUR',
    at: text(row.at),
    by_label: textOrNull(row.by_label),
  };
}
type CommonLine = ReturnType<typeof commonOf>;

const LINES = { move: moveLine, bill: billLine };

/** `isAsked`: the person asked, and someone else decided. */
export function doneOf(mcId: number, row: JsonRecord, isAsked: boolean, timeZone: string): DoneItem {
  const common = commonOf(row);
  // Any kind other than a move or a bill, a missing one included, is told as an order.
  const lineOf = row.kind === 'move' || row.kind === 'bill' ? LINES[row.kind] : orderLine;
  // The word shown, such as "Approved", is not a value that `DoneItem.verb` allows, so it is taken
  // out here and only `moveLine` sets that field.
  const { verb: _verb, ...shown } = common;
  // A row without an `object` goes by its `ref`.
  const id = textOrNull(row.object) || text(row.ref);
  return { mcId, id, ...shown, mine_asked: isAsked, ...lineOf(row, common, isAsked, timeZone) };
}
