import { type FiscalYear, monthsInto, ymd } from '../engine/calendar';
import { sumExact } from '../engine/exact';
import { spreadBy } from '../engine/spreads';
import { TOO_LITTLE_LEFT } from './approvals';

const YEAR_IS_OVER = 2871;

type Move = FiscalYear & {
  /** The day on which the move was decided. */
  as_of: string;
  monthly_minor: readonly number[];
  /** Positive into the line, negative out of it. */
  amount_minor: number;
};

export type MovedMonths =
  | { refused: false; monthly_minor: number[]; annual_minor: number }
  | { refused: true; code: typeof YEAR_IS_OVER | typeof TOO_LITTLE_LEFT };

/** A line's months after a move. Past months keep their figures, and the open ones their shape. */
export function moveMonths(move: Move): MovedMonths {
  const [year, month] = ymd(move.as_of);
  const firstOpen = Math.max(0, monthsInto(move, year, month));
  if (firstOpen > 11) return { refused: true, code: YEAR_IS_OVER };

  const open = move.monthly_minor.slice(firstOpen);
  const held = sumExact(open);
  if (held + move.amount_minor < 0) return { refused: true, code: TOO_LITTLE_LEFT };

  const weights = held > 0 ? open : open.map(() => 1);
  const months = [...move.monthly_minor.slice(0, firstOpen), ...spreadBy(held + move.amount_minor, weights)];
  return { refused: false, monthly_minor: months, annual_minor: sumExact(months) };
}
