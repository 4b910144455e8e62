/** How the inbox tells of what was decided, each time in the company's own zone. */

import { money0 } from '#shared/written-money';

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
