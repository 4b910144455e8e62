import { type FiscalYear, monthsInto, ymd } from '../engine/calendar';
import { sumExact } from '../engine/exact';
import { spreadBy } from '../engine/spreads';
import { TOO_LITTLE_LEFT } from './approvals';

const YEAR_IS_OVER = 2871;

type LineMonths = FiscalYear & {
  /** The day on which the move is decided. */
  as_of: string;
  monthly_minor: readonly number[];
};

type Move = LineMonths & {
  /** Positive into the line, negative out of it. */
  amount_minor: number;
};

export type MovedMonths =
  | { refused: false; monthly_minor: number[]; annual_minor: number }
  | { refused: true; code: typeof YEAR_IS_OVER | typeof TOO_LITTLE_LEFT };

/** The months of which the first is under way. Before its year begins, a line has all twelve. */
function openMonths({ as_of, monthly_minor, ...year }: LineMonths): number[] {
  const [calendarYear, month] = ymd(as_of);
  return monthly_minor.slice(Math.max(0, monthsInto(year, calendarYear, month)));
}

/** The most that can move out of a line, since past months keep their figures. */
export function openMinor(line: LineMonths): number {
  return sumExact(openMonths(line));
}

/** A line's months after a move. Past months keep their figures, and the open ones their shape. */
export function moveMonths(move: Move): MovedMonths {
  const open = openMonths(move);
  if (open.length === 0) return { refused: true, code: YEAR_IS_OVER };

  const held = openMinor(move);
  if (held + move.amount_minor < 0) return { refused: true, code: TOO_LITTLE_LEFT };

  const weights = held > 0 ? open : open.map(() => 1);
  const past = move.monthly_minor.slice(0, -open.length);
  const months = [...past, ...spreadBy(held + move.amount_minor, weights)];
  return { refused: false, monthly_minor: months, annual_minor: sumExact(months) };
}
