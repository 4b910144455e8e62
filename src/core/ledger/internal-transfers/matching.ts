/** Which outgoing and incoming transactions, on two connections, are one movement of money. */
import { maxBy, onlyOne } from '#shared/collections';
import { addDays, isDay } from '#shared/days';

/** A transaction of the bank's type for transfers between its own customers. */
export interface TransferSide {
  mcId: number;
  transferId: string;
  date: string;
  direction: 'in' | 'out';
  /** Absolute, and rounded to cents. */
  amount: number;
  currency: string;
  narrative: string;
  /** The managed client that holds the other side's account, when one does. */
  partnerMc: number | null;
  /** The kind of its bank. Null when its connection is gone. */
  bankKind: string | null;
}

/** The transaction drawer shows these words. */
export type MatchedBy =
  | 'bank-transfer-id'
  | 'amount+date+narrative'
  | 'amount+date+account'
  | 'counterparty-account'
  | 'ambiguous'
  | 'single-side';

/** A paying side with its receiving twin, or any side alone. */
export interface Movement {
  side: TransferSide;
  twin: TransferSide | null;
  matchedBy: MatchedBy;
}

const REFERENCE = /\b(?=\S*\d{3})[A-Z][A-Z0-9/-]{5,31}\b/g;

/** The longest token that looks like an invoice number. */
export function referenceIn(text: string | null | undefined): string | null {
  return maxBy(text?.toUpperCase().match(REFERENCE) ?? [], (token) => token.length);
}

function alone(side: TransferSide, isAmbiguous = false): Movement {
  const isAwaited = side.partnerMc !== null && side.partnerMc !== side.mcId;
  if (isAwaited) return { side, twin: null, matchedBy: 'counterparty-account' };
  return { side, twin: null, matchedBy: isAmbiguous ? 'ambiguous' : 'single-side' };
}

function daysAround(day: string): string[] {
  return isDay(day) ? [addDays(day, -1), day, addDays(day, 1)] : [day];
}

/** Every side occurs in one movement. Of two paying sides that claim one receiving side, the earlier in the list gets it. */
export function matchSides(sides: readonly TransferSide[]): Movement[] {
  const keyOf = ({ amount, currency }: TransferSide, mark: string) => `${amount}|${currency}|${mark}`;
  const incoming = sides.filter(({ direction }) => direction === 'in');
  const byId = Map.groupBy(incoming, (side) => keyOf(side, side.transferId));
  const byDay = Map.groupBy(incoming, (side) => keyOf(side, side.date));
  const free = new Set(incoming);

  function match(side: TransferSide): Movement {
    const isOpen = (other: TransferSide) => free.has(other) && other.mcId !== side.mcId;
    // An id means the same only within one bank.
    const isSameBank = (other: TransferSide) => side.bankKind !== null && other.bankKind === side.bankKind;
    const sameId = onlyOne((byId.get(keyOf(side, side.transferId)) ?? []).filter(isOpen).filter(isSameBank));
    if (sameId) return { side, twin: sameId, matchedBy: 'bank-transfer-id' };

    const candidates = daysAround(side.date).flatMap((day) => byDay.get(keyOf(side, day))?.filter(isOpen) ?? []);
    const saysTheSame = (other: TransferSide) => side.narrative !== '' && other.narrative === side.narrative;
    const twin = onlyOne(candidates.filter((other) => saysTheSame(other) || other.mcId === side.partnerMc));
    if (!twin) return alone(side, candidates.length > 1);
    return { side, twin, matchedBy: saysTheSame(twin) ? 'amount+date+narrative' : 'amount+date+account' };
  }

  const movements: Movement[] = [];
  for (const side of sides.filter(({ direction }) => direction === 'out')) {
    const movement = match(side);
    if (movement.twin) free.delete(movement.twin);
    movements.push(movement);
  }
  return [...movements, ...[...free].map((side) => alone(side))];
}
