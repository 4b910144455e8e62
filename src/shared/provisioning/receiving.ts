/** A delivery against its order: what came, what is to follow, and what the supplier is asked to credit. */
import { big, rhu } from '#shared/budget/engine/exact';
import type { Keyed } from '#shared/budget/plan/records';
import { type DeliveredLine, receiveCredit } from '#shared/budget/rules/advance-and-stock';
import { indexBy, sumBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { isOneOf, isPresent, text } from '#shared/values';
import { readReceiptLine } from './bodies';
import { bareUid } from './ids';
import { worthOf } from './order/rules';
import { OrderError } from './order/states';
import type { OrderBody, OrderLine, ReceiptBody, ReceiptLine } from './records';

/**
 * `makeReceipt` accepts only these. A new one also needs a case in `effectOf`, or its lines are
 * booked as nothing.
 */
export const OUTCOMES = [
  'ok',
  'short',
  'to_follow',
  'substituted',
  'damaged',
  'refused',
  'wrong_part',
  'backordered',
  'not_ordered',
] as const;

/**
 * Where one of these names no refused quantity, all that was open and not received counts as
 * refused.
 */
const REFUSALS = ['damaged', 'refused', 'wrong_part'];
/** What did not come as ordered, and will not follow either. */
const MISSED = ['short', 'substituted', ...REFUSALS];
export const MAX_SERIAL_LENGTH = 64;

/** What the receiver says of one line. */
export type Difference = ReceiptLine;

/**
 * Only what the sums need, so that a receipt still being prepared fits without its amounts.
 */
export type Delivered = Pick<ReceiptBody, 'lines' | 'rest'>;

/**
 * The running figures of one order line, which `book` changes in place receipt by receipt.
 */
export interface ReceivedLine {
  open_milli: number;
  received_milli: number;
  received_minor: number;
  /**
   * Below zero when a substitute is worth more than the goods it replaces.
   */
  credit_minor: number;
  open_minor: number;
  status: 'open' | 'received' | 'short' | 'to_follow' | 'substituted' | 'damaged' | 'refused';
}

export interface ReceivedFigures {
  /** By line number. */
  lines: Record<string, ReceivedLine>;
  /** With the goods that were not ordered. */
  received_minor: number;
  credit_minor: number;
  /**
   * The whole estimate before the first receipt, then what is left of it with the fees, and 0 once
   * no line is open.
   */
  est_open_minor: number;
  committed_minor: number;
  receipts: number;
  done: boolean;
  extra_minor: number;
}

export interface Receiver {
  by: string;
  at: string;
  offline?: boolean;
  photos?: string[] | null;
  /** Where the goods were put away. */
  location?: string | null;
}

/**
 * A line without a price above zero gets one from its estimate: 1500 for 3000 milli makes 500 a
 * unit. Without a quantity it is 0, which also avoids a division by zero.
 */
export function unitPrice({ price_minor, qty_milli, est_minor }: OrderLine): number {
  if (price_minor && price_minor > 0) return price_minor;
  return qty_milli > 0 ? rhu(big(est_minor) * 1000n, qty_milli) : 0;
}

/** The value of a line that was neither received nor credited yet. */
function valueLeft({ est_minor }: OrderLine, { received_minor, credit_minor }: ReceivedLine): number {
  // An untouched estimate is returned as it is, even a negative one. Later the floor of 0 keeps
  // goods worth more than the estimate from leaving a negative remainder.
  return received_minor || credit_minor ? Math.max(0, est_minor - received_minor - credit_minor) : est_minor;
}

/** What one receipt line adds to its order line, and the quantity that stays open. Null for an unknown outcome. */
function effectOf(line: OrderLine, before: ReceivedLine, came: ReceiptLine) {
  const open = before.open_milli;
  const left = valueLeft(line, before);
  const told = came.received_milli ?? 0;
  // Two people may each note what came without knowing of the other. Together, no more can come than was ordered.
  const got = Math.min(told, Math.max(0, line.qty_milli - before.received_milli));
  const worth = (milli: number) => worthOf(milli, unitPrice(line));
  // Closes the line: whatever part of its value was not received becomes credit. If 7 of 10 units
  // at 200 came and the line was worth 2000, that is 1400 received and 600 credited.
  const ends = (status: ReceivedLine['status'], value: number, milli = got) =>
    ({ status, milli, value, credit: left - value, open: 0 }) as const;

  // A missing outcome counts as `ok`. `receivedFigures` relies on this for lines that came as
  // ordered.
  switch (came.outcome ?? 'ok') {
    case 'ok':
      // Takes the value that is left, not quantity times price, so that a rounded unit price
      // cannot turn into a credit.
      return ends('received', left, open);
    case 'short':
      return ends('short', Math.min(worth(got), left));
    case 'to_follow':
    case 'backordered':
      return { status: 'to_follow', milli: got, value: worth(got), credit: 0, open: open - got } as const;
    case 'substituted':
      // Valued by its own quantity and price without a cap, so 10 units at 230 in place of 2000
      // give a credit of -300.
      return ends('substituted', worthOf(came.sub?.qty_milli ?? 0, came.sub?.price_minor ?? 0), told);
    case 'damaged':
    case 'refused':
    case 'wrong_part': {
      const status = came.outcome === 'damaged' ? 'damaged' : 'refused';
      const refused = came.refused_milli ?? open - got;
      // When received and refused together cover what was open, the line ends. Otherwise only the
      // refused part is credited and the rest stays open: 5 received and 2 refused of 10 leave 3.
      if (got + refused >= open) return ends(status, Math.min(worth(got), left));
      return { status, milli: got, value: worth(got), credit: worth(refused), open: open - got - refused } as const;
    }
    default:
      // The order line then stays as it was. Being listed in the receipt, it is not taken as
      // ordered either.
      return null;
  }
}

function book(line: OrderLine, figures: ReceivedLine, came: ReceiptLine): void {
  const effect = effectOf(line, figures, came);
  if (!effect) return;
  figures.open_milli = effect.open;
  figures.received_milli += effect.milli;
  figures.received_minor += effect.value;
  figures.credit_minor += effect.credit;
  // Has to follow the additions above, as `valueLeft` reads the new sums.
  figures.open_minor = effect.open > 0 ? valueLeft(line, figures) : 0;
  figures.status = effect.status;
}

function untouched({ qty_milli, est_minor }: OrderLine): ReceivedLine {
  // A line without a quantity starts with nothing open, so it does not hold up `done`.
  const open_minor = qty_milli > 0 ? est_minor : 0;
  return { open_milli: qty_milli, received_milli: 0, received_minor: 0, credit_minor: 0, open_minor, status: 'open' };
}

function isMiss({ outcome }: ReceiptLine): boolean {
  return isOneOf(outcome, MISSED);
}

function extraValue({ outcome, sub, received_milli }: ReceiptLine): number {
  return outcome === 'not_ordered' ? worthOf(sub?.qty_milli ?? received_milli ?? 0, sub?.price_minor ?? 0) : 0;
}

/** Adds up an order's receipts. `extra` is one that is still being prepared. */
export function receivedFigures(
  body: OrderBody,
  stored: readonly Delivered[],
  extra?: Delivered | null,
): ReceivedFigures {
  const receipts = extra ? [...stored, extra] : stored;
  const ordered = body.lines.filter(({ status }) => status !== 'not_ordered');
  const lines = new Map(ordered.map((line) => [line.n, untouched(line)]));
  // Goods not ordered are grouped under null, because their `n` may equal that of an ordered line.
  const marked = receipts.map((receipt) =>
    Map.groupBy(receipt.lines, ({ n, outcome }) => (outcome === 'not_ordered' ? null : n)),
  );
  receipts.forEach(({ rest }, index) => {
    for (const line of ordered) {
      const figures = lines.get(line.n) ?? untouched(line);
      // Two people may receive one delivery. What the second missed counts before what the first took for granted.
      const isMissed = marked.slice(index + 1).some((later) => later.get(line.n)?.some(isMiss));
      const cameAsOrdered = rest === 'as_ordered' && figures.open_milli > 0 && !isMissed;
      // A listed line goes by its own marks. The bare `{ n }` has no outcome, so it books all that
      // is still open.
      for (const came of marked[index]?.get(line.n) ?? (cameAsOrdered ? [{ n: line.n }] : []))
        book(line, figures, came);
    }
  });

  const all = [...lines.values()];
  const extras = sumBy(receipts, (receipt) => sumBy(receipt.lines, extraValue));
  const received = sumBy(all, (line) => line.received_minor);
  const credit = sumBy(all, (line) => line.credit_minor);
  const isOpen = all.some((line) => line.open_milli > 0);
  // The extras are not taken off here, as the order's estimate does not include them.
  const stillToCome = isOpen ? Math.max(0, body.est_minor - credit - received) : 0;
  return {
    lines: Object.fromEntries(lines),
    received_minor: received + extras,
    credit_minor: credit,
    est_open_minor: receipts.length === 0 ? body.est_minor : stillToCome,
    committed_minor: body.est_minor - credit,
    receipts: receipts.length,
    done: !isOpen && receipts.length > 0,
    extra_minor: extras,
  };
}

/**
 * The three refusals become `refused`, and `backordered` becomes `to_follow`. The default for the
 * refused quantity has to match the one in `effectOf`, or a receipt's stored credit would differ
 * from the order's figures.
 */
function toCredit(line: OrderLine, before: ReceivedLine | undefined, came: ReceiptLine): DeliveredLine {
  const open = before?.open_milli ?? 0;
  const got = came.received_milli ?? 0;
  const isRefused = isOneOf(came.outcome, REFUSALS);
  const outcome = came.outcome === 'backordered' ? 'to_follow' : (came.outcome ?? 'ok');
  return {
    outcome: isRefused ? 'refused' : outcome,
    ordered_milli: open,
    price_minor: unitPrice(line),
    left_minor: before ? valueLeft(line, before) : line.est_minor,
    received_milli: got,
    refused_milli: came.refused_milli ?? (isRefused ? open - got : null),
    sub_milli: came.sub?.qty_milli,
    sub_price_minor: came.sub?.price_minor,
  };
}

/** What these receipt lines come to, on top of the earlier receipts. */
export function creditOf(body: OrderBody, lines: readonly ReceiptLine[], earlier: readonly Delivered[] = []) {
  const before = receivedFigures(body, earlier);
  const ordered = indexBy(body.lines, ({ n }) => n);
  const delivered = lines.flatMap((came) => {
    const line = ordered.get(came.n);
    return line && came.outcome !== 'not_ordered' ? [toCredit(line, before.lines[came.n], came)] : [];
  });
  // Starts from what the earlier receipts left committed, so that their credits stay taken off.
  return receiveCredit({ lines: delivered, est_total_minor: before.committed_minor });
}

function misfit(sentence: string): OrderError {
  return new OrderError(2896, sentence);
}

function extraLine({ n, sub }: Difference): ReceiptLine {
  if (!sub) throw misfit('An item not on the order needs its text, quantity and price');
  return { n, outcome: 'not_ordered', received_milli: sub.qty_milli ?? 0, sub };
}

function markedLine(difference: Difference, open: number): ReceiptLine {
  const { n, outcome, refused_milli, reason, sub, serials } = difference;
  if (open <= 0) throw misfit(`Line ${n}: nothing more is to come`);
  // `ok` means everything still open, whatever quantity was sent with it.
  const received = outcome === 'ok' ? open : Math.max(0, difference.received_milli ?? 0);
  // A substitute's quantity is of other goods, so it may exceed what is open.
  if (received > open && outcome !== 'substituted') throw misfit(`Line ${n}: more received than ordered`);
  if (isOneOf(outcome, REFUSALS) && (refused_milli ?? 0) > open) throw misfit(`Line ${n}: more refused than ordered`);
  // `refused_milli` is left out when it was not given, since absent and 0 differ: with 6 of 10
  // units received and the rest damaged, absent refuses the other 4, while 0 leaves them open.
  return {
    n,
    outcome,
    received_milli: received,
    ...(isPresent(refused_milli) && { refused_milli: Math.max(0, refused_milli) }),
    ...(reason && { reason }),
    ...(sub && { sub }),
    ...(serials && { serials: serials.map((serial) => serial.slice(0, MAX_SERIAL_LENGTH)) }),
  };
}

/** Throws at the first difference that does not fit the order. */
export function makeReceipt(
  { qzid, body }: Keyed<OrderBody>,
  differences: readonly Difference[],
  who: Receiver,
  earlier: readonly Delivered[] = [],
): ReceiptBody {
  const before = receivedFigures(body, earlier);
  const marked = new Set<number>();
  const lines = differences.map(readReceiptLine).map((difference) => {
    const { n, outcome } = difference;
    if (!isOneOf(outcome, OUTCOMES)) throw misfit(`Unknown outcome ${text(outcome) || '—'}`);
    // Returns before the checks on the number, so several extras may share an `n`, even that of an
    // ordered line.
    if (outcome === 'not_ordered') return extraLine(difference);
    if (!body.lines.some((line) => line.n === n)) throw misfit(`Line ${n} is not on this order`);
    if (marked.has(n)) throw misfit(`Line ${n} is marked twice`);
    marked.add(n);
    // Measured against what earlier receipts left open. A line that `receivedFigures` leaves out
    // has no figures, gets 0 here and is refused.
    return markedLine(difference, before.lines[n]?.open_milli ?? 0);
  });
  lines.sort((a, b) => a.n - b.n);
  const { credit_request_minor, to_follow_minor, committed_after_minor } = creditOf(body, lines, earlier);
  // Lines without a mark are covered by `rest`, so a receipt with no marks at all takes in
  // everything still open.
  return {
    v: 1,
    order: qzid,
    by: who.by,
    at: who.at,
    ...(who.offline && { offline: true }),
    photos: who.photos ?? [],
    lines,
    rest: 'as_ordered',
    locations: who.location ? { default: who.location } : null,
    credit_minor: credit_request_minor,
    to_follow_minor,
    committed_after_minor,
  };
}

/**
 * In the order of delivery, not of arrival here, as what each receipt adds depends on those before it. When the answer
 * to one is lost, the device keeps a copy of what the service has stored. It counts once.
 */
export function distinctReceipts<Stored extends Keyed<ReceiptBody>>(receipts: readonly Stored[]): Stored[] {
  // The same order, receiver and time make the same delivery. The `qzid` is no help here, as a
  // copy may have another.
  const keyOf = ({ body }: Stored) => `${body.order} ${bareUid(body.by)} ${body.at}`;
  const served = new Set(receipts.filter(({ body }) => !body.offline).map(keyOf));
  // The filter makes a new array, so the sort leaves the caller's order alone. The `qzid` settles
  // equal times, which keeps the result independent of the order of arrival.
  return receipts
    .filter((receipt) => !receipt.body.offline || !served.has(keyOf(receipt)))
    .sort((one, other) => compareText(text(one.body.at), text(other.body.at)) || compareText(one.qzid, other.qzid));
}
