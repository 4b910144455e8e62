/** Counting a box by its notes and coins. */
import type { CashBook, CashBox, CashMove } from '#core/cash/book/records';
import { cashMoney } from '#pages/kit/format';
import { SERVICE_NAME } from '#shared/addresses';
import { typedMinor } from '#shared/typed-amount';

const DENOMINATIONS: Partial<Record<string, string>> = {
  EUR: '500 200 100 50 20 10 5 2 1 0.50 0.20 0.10 0.05 0.02 0.01',
  USD: '100 50 20 10 5 2 1 0.25 0.10 0.05 0.01',
  GBP: '50 20 10 5 2 1 0.50 0.20 0.10 0.05 0.02 0.01',
  CHF: '1000 200 100 50 20 10 5 2 1 0.50 0.20 0.10 0.05',
};

/** How many pieces of each denomination, as typed. */
type Notes = Record<string, string>;

export type Rule = CashBook['approveOver'];

/** Largest first. A currency that has none is counted as one total. */
export function denominations(currency: string): string[] {
  return DENOMINATIONS[currency.toUpperCase()]?.split(' ') ?? [];
}

export function denominationWords(denomination: string, currency: string): string {
  return cashMoney(typedMinor(denomination, currency) ?? 0, currency).replace(/\.00$/, '');
}

/** Leaves out only what says "none". What is no number stays, so that the count has no total. */
export function filledNotes(typed: Notes): Notes {
  return Object.fromEntries(Object.entries(typed).filter(([, pieces]) => !/^0?$/.test(pieces.trim())));
}

export function countTotal(notes: Notes, currency: string): number | null {
  let total = 0;
  for (const [denomination, pieces] of Object.entries(notes)) {
    const minor = typedMinor(denomination, currency);
    if (minor === null || !/^\d{1,6}$/.test(pieces.trim())) return null;
    total += minor * Number(pieces);
  }
  return Number.isSafeInteger(total) ? total : null;
}

/** Only the service can weigh a difference against a rule in another currency. */
export function differenceNeedsApproval(difference: number, currency: string, rule: Rule): boolean | 'maybe' {
  return currency === rule.currency ? Math.abs(difference) > rule.amountMinor : 'maybe';
}

function approvalWords(difference: number, currency: string, rule: Rule): string {
  const needed = differenceNeedsApproval(difference, currency, rule);
  if (needed === 'maybe') return `${SERVICE_NAME} decides whether it needs an approval`;
  return needed ? `over ${cashMoney(rule.amountMinor, rule.currency)}, an owner or manager approves it` : 'it posts';
}

export function differenceWords(total: number, box: Pick<CashBox, 'balanceMinor' | 'currency'>, rule: Rule): string {
  const difference = total - box.balanceMinor;
  if (difference === 0) return 'It matches the book.';
  const size = cashMoney(Math.abs(difference), box.currency);
  return `${difference > 0 ? 'More' : 'Less'} than the book by ${size} — ${approvalWords(difference, box.currency, rule)}.`;
}

export function countedWords(adjust: CashMove | null): string {
  if (!adjust) return 'Counted — it matches the book';
  return adjust.state === 'pending'
    ? 'Counted — the difference waits for an approval'
    : 'Counted — the difference is posted';
}
