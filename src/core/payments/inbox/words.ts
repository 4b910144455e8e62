/** How the inbox tells of what was decided, each time in the company's own zone. */
import { timeIn } from '#shared/budget/words/formats';
import { format0250 } from '#shared/budget/words/screen-formats';
import { money0 } from '#shared/written-money';

export const timeWords = timeIn;

/** "Mon 3 Feb" */
export function dayWords(at: string, timeZone: string): string {
  return format0250('day_long', at, undefined, timeZone);
}

export function quoted(note: string | null | undefined): string | null {
  return note ? `“${note}”` : null;
}

interface MoveToTell {
  amount_minor: number;
  currency: string;
  asker: string | null;
  /** The signed-in person asked, and someone else decided. */
  isMine: boolean;
}

export function moveTitle({ amount_minor, currency, asker, isMine }: MoveToTell): string {
  const amount = money0(amount_minor, currency);
  if (isMine) return `Your move ${amount}`;
  const firstName = asker?.trim().split(/\s+/)[0];
  return firstName ? `${firstName}’s ${amount} move` : `A ${amount} move`;
}

export function movedBetween(from: string | null | undefined, to: string | null | undefined): string {
  return `${from || 'a line'} → ${to || 'a line'}`;
}
