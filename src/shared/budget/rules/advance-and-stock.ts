/** The sums of a charterer's advance, of restocking, and of a delivery that differs from its order. */
import { sumBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { dayOf } from '../engine/calendar';
import { big, ceilDiv, rhu, safe, sumExact } from '../engine/exact';
import { rulesOf, type StoredRules } from './approvals';

/** What a charter's brokers take of its fee, unless the charter says otherwise. */
export const USUAL_COMMISSION_BP = 1500;

/** Under the Western Mediterranean terms the owner feeds the crew. */
export function crewFood(charter: {
  terms?: string | null;
  charged?: boolean | null;
  crew: number;
  starts_on: string;
  ends_on: string;
  rate_minor: number;
}): { days: number; crew_food_minor: number } {
  // The last day is not counted: from the 1st to the 8th is 7 days, and a charter that starts and
  // ends on one day has 0.
  const days = dayOf(charter.ends_on) - dayOf(charter.starts_on);
  if (charter.terms === 'myba_wmt' || !charter.charged) return { days, crew_food_minor: 0 };
  // Multiplied as big integers, so the product stays exact until it is turned back into a number.
  // A crew of 5 for 7 days at 2,000 comes to 70,000.
  return { days, crew_food_minor: safe(big(charter.crew) * big(days) * big(charter.rate_minor)) };
}

type AdvanceAccount = {
  received_minor: readonly number[];
  topups_minor?: readonly number[] | null;
  lines: readonly { group: string; amount_minor: number; estimated?: boolean | null }[];
  /** The value of the provisions left aboard. */
  leftovers_minor?: number | null;
  crew_food_minor?: number | null;
  holdback_minor?: number | null;
  guest_days?: number | null;
};

/**
 * due_back_minor keeps its sign and goes negative on an overspent advance, while the refund and
 * the top-up stop at 0. The holdback lowers the refund alone, not what is due back.
 */
export type ApaStatement = {
  received_minor: number;
  by_group_minor: Record<string, number>;
  estimated_minor: number;
  spent_minor: number;
  due_back_minor: number;
  holdback_minor: number;
  refund_now_minor: number;
  top_up_due_minor: number;
  /**
   * Left out altogether when guest days are zero or not given, so there is no division by zero.
   */
  food_bar_per_guest_day_minor?: number;
};

/**
 * With 10,000 received, lines of 8,000, leftovers of 500 and crew food of 300, spent is 7,800 and
 * 2,200 is due back. A holdback of 1,000 leaves 1,200 to refund now.
 */
export function apaStatement(account: AdvanceAccount): ApaStatement {
  const totalOf = (lines: AdvanceAccount['lines']) => sumExact(lines.map((line) => line.amount_minor));
  const groups = [...Map.groupBy(account.lines, (line) => line.group)].sort(([left], [right]) =>
    compareText(left, right),
  );
  const byGroup = Object.fromEntries(groups.map(([group, lines]) => [group, totalOf(lines)]));
  const received = sumExact([...account.received_minor, ...(account.topups_minor ?? [])]);
  const leftovers = account.leftovers_minor ?? 0;
  const holdback = account.holdback_minor ?? 0;
  const spent = sumExact([totalOf(account.lines), -leftovers, account.crew_food_minor ?? 0]);
  // Leftovers come off food and bar together, while the sums by group stay as booked. The groups
  // therefore need not add up to spent_minor.
  const foodAndBar = (byGroup.food ?? 0) + (byGroup.bar ?? 0) - leftovers;
  return {
    received_minor: received,
    by_group_minor: byGroup,
    estimated_minor: totalOf(account.lines.filter((line) => line.estimated)),
    spent_minor: spent,
    due_back_minor: received - spent,
    holdback_minor: holdback,
    refund_now_minor: Math.max(0, received - spent - holdback),
    top_up_due_minor: Math.max(0, spent - received),
    ...(account.guest_days ? { food_bar_per_guest_day_minor: rhu(foodAndBar, account.guest_days) } : {}),
  };
}

/**
 * Both sides are multiplied out instead of divided, so no rounding shifts the limit. At 1,500
 * basis points of 100,000 received, a balance of 15,000 is not low and 14,999 is.
 */
export function apaLow(advance: {
  received_minor: number;
  topups_minor?: number | null;
  spent_minor: number;
  committed_minor: number;
  rules?: StoredRules;
}): { balance_minor: number; low: boolean } {
  const received = sumExact([advance.received_minor, advance.topups_minor ?? 0]);
  const balance = received - sumExact([advance.spent_minor, advance.committed_minor]);
  return {
    balance_minor: balance,
    low: big(balance) * 10_000n < big(received) * big(rulesOf(advance.rules).apa_low_bp),
  };
}

/** The value of a quantity given in thousandths of a unit. */
export function valueMilli(qtyMilli: number, priceMinor: number): number {
  // Rounding happens once, after the multiplication: 2,500 thousandths at 400 make 1,000.
  return rhu(big(qtyMilli) * big(priceMinor), 1000);
}

/** Whole packs that bring an item below its minimum back to its maximum. */
export function stockSuggest(item: {
  on_hand_milli: number;
  par_min_milli: number;
  par_max_milli: number;
  on_order_milli: number;
  pack_milli: number;
}): { suggest_milli: number; packs: number } {
  // What is already on order counts towards the maximum, so it is not suggested a second time.
  const need = big(item.par_max_milli) - big(item.on_hand_milli) - big(item.on_order_milli);
  if (item.on_hand_milli >= item.par_min_milli || need <= 0n) return { suggest_milli: 0, packs: 0 };
  // A maximum of 10,000 with 2,000 on hand and 1,000 on order needs 7,000, which takes 3 packs of
  // 3,000. Rounding up can thus pass the maximum by less than one pack. The pack size must be
  // above zero.
  const packs = ceilDiv(need, big(item.pack_milli));
  return { suggest_milli: safe(packs * big(item.pack_milli)), packs: safe(packs) };
}

export type DeliveredLine = {
  outcome: string;
  /** The value that was still open, when earlier deliveries have taken some. */
  left_minor?: number | null;
  ordered_milli?: number | null;
  price_minor?: number | null;
  received_milli?: number | null;
  refused_milli?: number | null;
  sub_milli?: number | null;
  sub_price_minor?: number | null;
};

/**
 * Only the credit lowers the commitment, since goods to follow are still expected. From 10,000
 * with 1,500 short and 2,000 to follow, 8,500 stays committed.
 */
export function receiveCredit(delivery: { lines: readonly DeliveredLine[]; est_total_minor: number }): {
  credit_request_minor: number;
  to_follow_minor: number;
  committed_after_minor: number;
} {
  const credit = sumBy(delivery.lines, creditFor);
  return {
    credit_request_minor: credit,
    to_follow_minor: sumBy(delivery.lines, (line) => (line.outcome === 'to_follow' ? undelivered(line) : 0)),
    committed_after_minor: sumExact([delivery.est_total_minor, -credit]),
  };
}

/**
 * An outcome not named here, 'to_follow' among them, asks for no credit.
 */
function creditFor(line: DeliveredLine): number {
  switch (line.outcome) {
    case 'short':
      return Math.max(0, undelivered(line));
    case 'substituted':
      // Not held at zero: a substitute worth 1,200 for an open 1,000 gives -200, which raises the
      // commitment.
      return openValue(line) - valueMilli(line.sub_milli ?? 0, line.sub_price_minor ?? 0);
    case 'damaged':
    case 'refused': {
      const refused = line.refused_milli ?? 0;
      // When received and refused make up the order, the credit is all open value that the
      // accepted goods do not cover. Otherwise just the refused quantity is credited: of 10,000
      // ordered, 7,000 received and 2,000 refused, the missing 1,000 adds nothing.
      const allCame = (line.received_milli ?? 0) + refused === (line.ordered_milli ?? 0);
      return allCame ? Math.max(0, undelivered(line)) : valueMilli(refused, line.price_minor ?? 0);
    }
    default:
      return 0;
  }
}

function openValue(line: DeliveredLine): number {
  // A left_minor of 0 is a real value and is used. Only null or undefined falls back to quantity
  // times price.
  return line.left_minor ?? valueMilli(line.ordered_milli ?? 0, line.price_minor ?? 0);
}

/**
 * Negative when more was received than was still open, which is why creditFor holds its results at
 * zero.
 */
function undelivered(line: DeliveredLine): number {
  return openValue(line) - valueMilli(line.received_milli ?? 0, line.price_minor ?? 0);
}
