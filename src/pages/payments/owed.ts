/** What a person's companies owe them, and the company cash they hold. Nothing in the answer is trusted. */

import { isDay } from '#shared/days';
import { currencyDecimals, fromMinor } from '#shared/money';
import { isCurrencyCode } from '#shared/payment-requests/records';
import { compareText, joinPresent, plural } from '#shared/text';
import {
  clippedOrNull,
  isPresent,
  type JsonRecord,
  numberOr,
  oneOf,
  record,
  records,
  text,
  textOrNull,
} from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { inAnyCurrency } from '#shared/written-money';

/**
 * An item from any other source is dropped whole by itemOf.
 */
const SOURCES = ['bill', 'receipt', 'advance'] as const;
const LONGEST = { name: 191, what: 120, invoiceNumber: 40 };

/**
 * Only states whose own name would not read well are listed. The rest are shown with underscores
 * turned to spaces, so "on_hold" becomes "on hold".
 */
const STATE_WORDS = new Map([
  ['to_review', 'being reviewed'],
  ['needs_info', 'waiting for your answer'],
  ['paying', 'being paid'],
]);

type Source = (typeof SOURCES)[number];

interface Money {
  currency: string;
  amountMinor: number;
}

export type OwedModel = ReturnType<typeof owedModel>;
export type OwedCompany = NonNullable<ReturnType<typeof companyOf>>;

/**
 * Upper case comes first, so "eur" and "EUR" pass the check as one currency and later share one
 * sum.
 */
function currencyOf(value: unknown): string | null {
  const code = text(value).toUpperCase();
  return isCurrencyCode(code) ? code : null;
}

/**
 * Minor units must be whole numbers. Fractions, numeric strings and integers too large to be exact
 * all give null instead of being rounded or converted.
 */
function minorOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) ? value : null;
}

/** In the order in which the currencies are first met. */
function perCurrency(amounts: readonly Money[]): Money[] {
  // A Map keeps the order of first insertion, and that order carries over to the result.
  const sums = new Map<string, number>();
  for (const { currency, amountMinor } of amounts) sums.set(currency, (sums.get(currency) ?? 0) + amountMinor);
  return [...sums].map(([currency, amountMinor]) => ({ currency, amountMinor }));
}

/** One entry for each currency, the largest first. */
export function moneyList(raw: unknown): Money[] {
  const amounts = records(raw).flatMap((entry) => {
    const currency = currencyOf(entry.currency);
    const amountMinor = minorOf(entry.amount_minor);
    // The amount is compared with null because 0 is a valid amount that a plain truth test would
    // drop.
    return currency && amountMinor !== null ? { currency, amountMinor } : [];
  });
  // Sorting compares bare minor units without any exchange rate, so USD 500 comes before EUR 300.
  // Equal amounts are ordered by currency code, which keeps the result stable.
  return perCurrency(amounts).sort(
    (one, other) => other.amountMinor - one.amountMinor || compareText(one.currency, other.currency),
  );
}

/**
 * A missing or empty currency counts as EUR. The same code sets both the division and the decimals
 * shown: 1250 is 1,250 in JPY but 1.250 in KWD.
 */
export function minorText(amountMinor: number, currency?: string | null): string {
  const code = (currency || 'EUR').toUpperCase();
  return inAnyCurrency(fromMinor(amountMinor, code), code, currencyDecimals(code));
}

/**
 * Zero amounts are left out, so an empty text means that no balance is open. companyOf and the
 * owing count rely on that.
 */
function moneyText(amounts: readonly Money[]): string {
  return amounts
    .filter(({ amountMinor }) => amountMinor !== 0)
    .map(({ amountMinor, currency }) => minorText(amountMinor, currency))
    .join(' + ');
}

function balances(owed: Money[], held: Money[]) {
  return { owed, held, owedText: moneyText(owed), heldText: moneyText(held) };
}

function itemWords(source: Source, raw: JsonRecord, date: string | null): { what: string; sub: string } {
  // An advance is cash the person holds, so its words ignore state, date and description. The
  // number of moves is shown only above zero.
  if (source === 'advance') {
    const moves = numberOr(raw.moves, 0);
    return { what: 'Cash advance', sub: joinPresent(['Company cash you hold', moves > 0 && plural(moves, 'move')]) };
  }
  // A missing description falls back to "Receipt" or "Reimbursement" below. Absent parts of the
  // sub line are skipped by joinPresent.
  const what = clippedOrNull(raw.what, LONGEST.what);
  const state = STATE_WORDS.get(text(raw.state)) ?? text(raw.state).replaceAll('_', ' ');
  const day = date && shortDayText(date);
  if (source === 'receipt')
    return { what: what ?? 'Receipt', sub: joinPresent(['Paid with my own money', state, day]) };
  const number = clippedOrNull(raw.invoice_number, LONGEST.invoiceNumber);
  return { what: what ?? 'Reimbursement', sub: joinPresent(['Reimbursement', state, number && `no. ${number}`, day]) };
}

function itemOf(raw: JsonRecord) {
  const source = oneOf(raw.source, SOURCES);
  if (!source) return null;
  // Unlike moneyList, which drops unreadable amounts, an item is kept with EUR and 0 in their
  // place. An amount of 12.5 is therefore shown as €0.00.
  const currency = currencyOf(raw.currency) ?? 'EUR';
  const amountMinor = minorOf(raw.amount_minor) ?? 0;
  // Cutting to ten characters lets a full timestamp pass as its day. Whatever is still not a day
  // becomes null and is not shown.
  const day = text(raw.date).slice(0, 10);
  const date = isDay(day) ? day : null;
  const amountText = minorText(amountMinor, currency);
  return {
    source,
    ...itemWords(source, raw, date),
    amountText,
    amountMinor,
    currency,
    date,
    held: source === 'advance',
  };
}

function companyOf(raw: JsonRecord) {
  const uid = textOrNull(raw.uid);
  const items = records(raw.items).map(itemOf).filter(isPresent);
  const money = balances(moneyList(raw.owed_to_me), moneyList(raw.held_by_me));
  // A company needs a uid and something to show: a readable item or a balance that is not zero.
  // One item is enough, even if its amount is 0.
  if (uid === null || (items.length === 0 && !money.owedText && !money.heldText)) return null;
  // The uid is put in lower case here, so lookups by uid must use lower case as well.
  return { uid: uid.toLowerCase(), name: clippedOrNull(raw.name, LONGEST.name) ?? 'A company', ...money, items };
}

/**
 * Reads the answer from the outside in, each level through a helper that turns the wrong shape
 * into nothing. Even a plain string gives a complete model, with no companies and empty set to
 * true.
 */
export function owedModel(answer: unknown) {
  const companies = records(record(answer).companies).map(companyOf).filter(isPresent);
  const { owed_to_me, held_by_me } = record(record(answer).totals);
  const total = (given: unknown, side: 'owed' | 'held') =>
    Array.isArray(given) ? moneyList(given) : perCurrency(companies.flatMap((company) => company[side]));
  return {
    companies,
    /** How many owe something. Of the others the person only holds cash. */
    owing: companies.filter(({ owedText, items }) => owedText || items.some(({ held }) => !held)).length,
    totals: balances(total(owed_to_me, 'owed'), total(held_by_me, 'held')),
    empty: companies.length === 0,
  };
}
