/** How placed money counts: under what, and how much of it is left once payments have settled their part. */
import { isCashTransfer } from '#shared/cash/move-kinds';
import { isAboutEstimate } from '#shared/document-kinds';
import { isOneOf } from '#shared/values';
import {
  COUNTED_BILLS,
  isPayment,
  type MoneyObject,
  ORDERED_STATES,
  signedAmount,
  WAITING_BILLS,
} from '../engine/figures';
import type { Funding } from '../plan/records';
import { type PlacedPart, type Placement, splitLike } from './placement';
import type { MoneyItem } from './records';
import { repeatedBills } from './repeated-bills';

export type Counts = 'apa' | 'reserve' | 'paid' | 'incurred' | 'awaiting' | 'ordered';

/** What has been paid, by the `target` that it pays. */
export type Settled = ReadonlyMap<string, number>;

export function settledOf(money: readonly MoneyItem[]): Settled {
  const settled = new Map<string, number>();
  for (const item of money) {
    if (!isPayment(item) || !item.settles || item.unconverted) continue;
    settled.set(item.settles, (settled.get(item.settles) ?? 0) + item.amount_minor);
  }
  return settled;
}

/**
 * A paid bill cost what its payment took, and nothing more is owed of it: the rest was a discount, a credit note or, in
 * another currency, a guess by the rate of its day. Changes the bills.
 */
export function costAsPaid(money: readonly MoneyItem[]): void {
  const settled = settledOf(money);
  const paid = money.filter(({ kind, state }) => kind === 'bill' && isOneOf(state, ['paid', 'filed']));
  // What an invoice asks beyond its pro forma may be all that a bank lists of them.
  const isTied = ({ target, amount_minor: asked }: MoneyItem) =>
    !isAboutEstimate(asked - (settled.get(target) ?? 0), asked);
  const repeated = repeatedBills(paid, isTied);
  for (const bill of paid) {
    const cost = settled.get(bill.target) ?? (repeated.has(bill) ? 0 : undefined);
    if (cost !== undefined) Object.assign(bill, { amount_minor: cost, unconverted: false });
  }
}

/** `settledOf` the payments that are spending: a transfer between own accounts stands for no bill. */
export function settledBySpending(placements: readonly Placement[]): Settled {
  return settledOf(placements.filter(({ m: item, global }) => item.settles && !global).map(({ m: item }) => item));
}

function isDebt(item: MoneyItem): boolean {
  return item.kind === 'bill' || item.kind === 'payroll_run' || item.kind === 'own_money';
}

/** Whether the item has nothing to show: it is paid in full, or the payment counts with another of its bills. */
export function zeroPart(item: MoneyItem, settled: Settled): boolean {
  if (isPayment(item)) return item.amount_minor === 0;
  return isDebt(item) && (settled.get(item.target) ?? 0) >= item.amount_minor;
}

function openParts({ m: item, parts }: Placement, settled: Settled): PlacedPart[] {
  const paid = settled.get(item.target);
  // An order comes less what was paid of it (`billedInPart`).
  if (paid === undefined || item.kind === 'order') return parts;
  const amounts = splitLike(Math.max(0, item.amount_minor - paid), parts);
  return parts.map((part, index) => ({ ...part, amount: amounts[index] ?? 0 }));
}

/**
 * The parts as the lines count them: a debt less what has been paid of it, even where the payment lies on another line or
 * in another season. A bill that waits for its approval does so whole.
 */
export function owedParts(placement: Placement, settled: Settled): PlacedPart[] {
  const { m: item, parts } = placement;
  return isPayment(item) || WAITING_BILLS.has(item.state) ? parts : openParts(placement, settled);
}

/**
 * The parts with amounts that can simply be added up: a bill less what its payments already carry, a refund negative.
 * For money that `figures` never sees, such as what lands on no line.
 */
export function netParts(placement: Placement, settled: Settled): PlacedPart[] {
  const { m: item, parts } = placement;
  if (isPayment(item)) return parts.map((part) => ({ ...part, amount: signedAmount(item, part.amount) }));
  return zeroPart(item, settled) ? [] : openParts(placement, settled);
}

export function countsOf(item: Pick<MoneyItem, 'kind' | 'state'>, funding: Funding): Counts {
  if (funding === 'apa' || funding === 'reserve') return funding;
  if (isPayment(item)) return 'paid';
  if (item.kind === 'bill') return COUNTED_BILLS.has(item.state) ? 'incurred' : 'awaiting';
  return item.kind === 'order' && ORDERED_STATES.has(item.state) ? 'ordered' : 'incurred';
}

/**
 * One of the `owedParts` as `figures` takes it. What marks a transfer or a cash withdrawal is left out: such an item has
 * parts only because somebody put it on a line, and there it must count.
 */
export function unionOf(item: MoneyItem, part: Pick<PlacedPart, 'amount' | 'funding'>): MoneyObject {
  return {
    id: item.target,
    kind: item.kind,
    amount: part.amount,
    funding: part.funding,
    for_date: item.for_date,
    state: item.state,
    bill: item.bill,
    est: item.est,
    est_open: item.est_open,
    received_value: item.received_value,
    total: item.kind === 'payroll_run' ? part.amount : item.total,
    move: isCashTransfer(item.move) ? null : item.move,
    repaid: item.repaid,
  };
}
