/** The money in the banks of the owner's companies, and how fresh the figures are. */
import type { OwnerCompanyFacts } from '#core/homes/records';
import type { Balances } from '#shared/balances';
import { byLargest } from '#shared/balances';
import { minBy } from '#shared/collections';
import { parseStamp } from '#shared/stamps';
import { compareText } from '#shared/text';
import { cashTotals } from '../../rules/cash';
import { isToday, relativeDay } from '../../rules/words';

const AT_UNKNOWN_TIME = 'at an unknown time';

export interface CashLine {
  mcId: number;
  label: string;
  /** In the company's largest currency; null without a bank copy. */
  amount: number | null;
  currency: string | null;
  /** Null when the bank was read today. */
  stale: string | null;
}

export interface CashAcross {
  totals: Balances;
  lines: CashLine[];
  /** Of the company that was read longest ago, when one was not read today. */
  oldest: string | null;
  asOf: string | null;
  staleCount: number;
}

type Company = Pick<OwnerCompanyFacts, 'mcId' | 'label' | 'cash' | 'isArriving'>;

export function cashAcross(companies: readonly Company[], now: number): CashAcross {
  const lines = companies.map(({ mcId, label, cash, isArriving }): CashLine => {
    const [largest] = byLargest(cash?.byCurrency ?? {});
    if (!cash || !largest) {
      return { mcId, label, amount: null, currency: null, stale: isArriving ? 'still arriving' : 'no bank copy yet' };
    }
    const [currency, amount] = largest;
    return {
      mcId,
      label,
      amount,
      currency,
      stale: isToday(cash.asOf, now) ? null : `bank read ${whenRead(cash.asOf, now)}`,
    };
  });
  const stale = companies.filter(({ mcId }) => isStale(lines.find((line) => line.mcId === mcId)));
  const oldest = minBy(stale, ({ cash }) => parseStamp(cash?.asOf) || 0);
  return {
    totals: cashTotals(companies.map(({ cash }) => cash)),
    lines: lines.sort(
      (one, other) =>
        Number(one.amount === null) - Number(other.amount === null) ||
        Math.abs(other.amount ?? 0) - Math.abs(one.amount ?? 0) ||
        compareText(one.label, other.label),
    ),
    oldest: oldest?.label ?? null,
    asOf: oldest?.cash?.asOf ?? null,
    staleCount: stale.length,
  };
}

/** Whether the company's bank was read, but not today. */
export function isStale(line: CashLine | undefined): boolean {
  return Boolean(line?.stale) && line?.amount !== null;
}

function whenRead(asOf: string | null, now: number): string {
  return asOf ? relativeDay(asOf, now) : AT_UNKNOWN_TIME;
}

export function cashAsOfWords({ staleCount, oldest, asOf }: Omit<CashAcross, 'totals' | 'lines'>, now: number): string {
  if (staleCount === 0) return 'each bank as last read today';
  return `each bank as last read — the oldest, ${oldest ?? 'one company'}, ${whenRead(asOf, now)}`;
}
