/** Payments as the voyage lists them. */

import { joinPresent } from '#shared/text';
import { numberOr, text, trimmedOrNull } from '#shared/values';
import { fmtAmount } from '#shared/vessel/track';
import { dayAndMonth } from '#shared/written-days';
import type { LedgerRow } from './ledger-rows';

export interface VoyageTxn extends Pick<LedgerRow, 'mcId' | 'transferId' | 'date' | 'time'> {
  name: string;
  /** What it was for, and how it was paid. */
  sub: string;
  amount: number;
  currency: string;
  direction: 'in' | 'out';
}

/**
 * Blank values are skipped, not just missing ones: for "  " and "Fuel" the answer is "Fuel".
 */
function firstText(...values: unknown[]): string | null {
  return trimmedOrNull(values.find(trimmedOrNull));
}

/**
 * The most telling evidence comes first: card digits, then a merchant or card type. Only a row
 * without any of these is described by its direction.
 */
function howPaid({ data }: LedgerRow, isIncoming: boolean): string {
  const digits = firstText(data.cardLast4);
  if (digits) return `card ···· ${digits}`;
  if (firstText(data.merchant, data.cardTypeLocator)) return 'card';
  return isIncoming ? 'received' : 'transfer';
}

export function toVoyageTxn(row: LedgerRow): VoyageTxn {
  const { mcId, transferId, date, time, direction, data } = row;
  // A stored amount of 0 is kept; the one in `data` serves only when the column is null.
  const amount = numberOr(row.amount ?? data.amount, 0);
  // A stated direction outranks the sign. Without one, 120 counts as incoming, while -120 and 0
  // count as outgoing.
  const isIncoming = direction === 'in' || (direction !== 'out' && amount > 0);
  return {
    mcId,
    transferId,
    date,
    time,
    name: firstText(data.merchant, data.partnerName, data.narrative) ?? 'Payment',
    sub: joinPresent([firstText(row.category, data.category, data.typeLabel), howPaid(row, isIncoming)]),
    amount,
    currency: firstText(row.currency, data.currency) ?? 'EUR',
    direction: isIncoming ? 'in' : 'out',
  };
}

/**
 * The direction must be stated as "in" here; one inferred from the sign alone does not count as
 * charter income.
 */
function isCharterIncome({ direction, category, data }: LedgerRow): boolean {
  return direction === 'in' && [category, data.narrative, data.reference].some((words) => /charter/i.test(text(words)));
}

export function charterText(rows: readonly LedgerRow[]): string | null {
  const incomes = rows.filter(isCharterIncome);
  // The last match is the latest income only if the rows come in ascending order, as ledgerRows
  // returns them. The amount shown is that one payment, not the sum of all.
  const last = incomes.at(-1);
  if (!last) return null;
  const { date, amount, currency } = toVoyageTxn(last);
  return joinPresent([
    `Charter income received ${dayAndMonth(date)}`,
    fmtAmount(Math.abs(amount), currency),
    incomes.length > 1 && `${incomes.length} charter payments in this range`,
    'the track is kept with the charter’s papers',
  ]);
}
