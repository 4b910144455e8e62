/** What the banks paid out by category and month, and the amounts that this suggests for a new year. */
import { promptly, type Steps } from '#core/base/steps';
import { allReturns } from '#core/payments/returned';
import { fromSnapshot } from '#core/store/db';
import { UNCATEGORIZED } from '#shared/budget/by-category';
import { isNonSpend } from '#shared/budget/heads';
import { getOrCreate, indexBy, sum } from '#shared/collections';
import { dayParts, utcDay } from '#shared/days';
import { toCents } from '#shared/money';
import { isOwnMove, scaleParts } from '#shared/spending';
import { eachPaymentOut, type PaymentOut } from '../inputs/payments-out';
import { monthIndexOf, type Span, spanOf, type Year } from './calendar';
import { getPlan } from './plans';

const SUGGESTION_STEP_CENTS = 10_000;

export interface Spend {
  /** In the order in which the categories were first met. */
  byCat: Map<string, { monthly: number[]; count: number }>;
  /** Cents by currency. They are in no other figure. */
  otherCurrencies: Record<string, number>;
  excludedInternalCents: number;
}

export interface Suggestion {
  category: string;
  sampleCents: number;
  annualCents: number;
  basis: 'fiscal_prev' | 'last12';
}

/** `paid` is what the payment has cost. */
function count(
  spend: Spend,
  { payment, paid }: { payment: PaymentOut; paid: number },
  year: Year,
  planCurrency: string,
) {
  const { row, stayedInCompany, split } = payment;
  const cents = toCents(paid);
  const category = row.category || UNCATEGORIZED;
  const currency = (row.currency || planCurrency).toUpperCase();
  // Twelve months up to today begin and end in the same one.
  const month = monthIndexOf(year, row.date) % 12;
  const isOwn = stayedInCompany || isOwnMove({ category });
  if (cents === 0) return;
  for (const part of split.length > 0 ? scaleParts(split, cents) : [{ category, cents }]) {
    if (isOwn || isNonSpend(part.category)) {
      // Dollars moved between own accounts are no euros left out.
      if (currency === planCurrency) spend.excludedInternalCents += part.cents;
    } else if (currency !== planCurrency) {
      spend.otherCurrencies[currency] = (spend.otherCurrencies[currency] ?? 0) + part.cents;
    } else {
      const spent = getOrCreate(spend.byCat, part.category, () => ({ monthly: Array(12).fill(0), count: 0 }));
      spent.monthly[month] = (spent.monthly[month] ?? 0) + part.cents;
      spent.count += 1;
    }
  }
}

export async function aggregateSpend(mcId: number, year: Year, currency: string, span = spanOf(year)): Promise<Spend> {
  const spend: Spend = { byCat: new Map(), otherCurrencies: {}, excludedInternalCents: 0 };
  function* addUp(): Steps {
    const returned = indexBy(yield* allReturns(mcId), ({ payment }) => payment);
    yield* eachPaymentOut(mcId, span, (payment) => {
      const { amount } = payment.row;
      // Of a payment that came back only what the banks kept was spent.
      const paid = returned.get(payment.key)?.fee ?? Math.abs(amount ?? 0);
      count(spend, { payment, paid }, year, currency);
    });
  }
  await promptly(fromSnapshot(addUp()));
  return spend;
}

function lastTwelveMonths(): { year: Year; span: Span } {
  const to = utcDay();
  const today = dayParts(to);
  const from = utcDay(Date.UTC(today.year - 1, today.month - 1, today.date + 1));
  const first = dayParts(from);
  return { year: { fiscalYear: first.year, startMonth: first.month }, span: { from, to } };
}

function suggestionsOf({ byCat }: Spend, basis: Suggestion['basis']): Suggestion[] {
  return [...byCat]
    .map(([category, { monthly }]) => {
      const sampleCents = sum(monthly);
      const annualCents = Math.ceil(sampleCents / SUGGESTION_STEP_CENTS) * SUGGESTION_STEP_CENTS;
      return { category, sampleCents, annualCents, basis };
    })
    .filter(({ category, sampleCents }) => category !== UNCATEGORIZED && sampleCents > 0)
    .sort((a, b) => b.annualCents - a.annualCents);
}

/** From the year before or, when it still runs or nothing was spent in it, from the last twelve months. */
export async function suggest(mcId: number, fiscalYear: number): Promise<Suggestion[]> {
  const { currency, startMonth } = getPlan(mcId, fiscalYear);
  const yearBefore = { fiscalYear: fiscalYear - 1, startMonth };
  if (spanOf(yearBefore).to < utcDay()) {
    const before = await aggregateSpend(mcId, yearBefore, currency);
    if (before.byCat.size > 0) return suggestionsOf(before, 'fiscal_prev');
  }
  const { year, span } = lastTwelveMonths();
  return suggestionsOf(await aggregateSpend(mcId, year, currency, span), 'last12');
}
