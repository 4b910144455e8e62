/** Words that the assistant's core and its screen both use. */
import { MINUS, moneyWord } from './written-money';

export const NOT_SET_UP = 'Reading is set up by Tolvik — ask Tolvik to switch it on.';
export const WENT_WRONG = 'Something went wrong while reading — try again.';
export const DOCUMENT_QUESTION = 'What is this document?';
export const PROMISE = 'I show you what I read, and I never pay or change anything.';
/**
 * In lower case and with the dot, so "SCAN.PDF" matches only after it has been put in lower case.
 */
export const ATTACHMENT_ENDINGS = ['.pdf', '.png', '.jpg', '.jpeg', '.webp', '.gif'];

/** "€1,234.50". With `sign`, "−€1,234.50" or "+€1,234.50"; without it only the size of the amount is written. */
export function money(amount: number, currency: string, { sign = false, whole = false } = {}): string {
  // Zero gets no sign, even when one is asked for.
  const prefix = sign && amount !== 0 ? (amount < 0 ? MINUS : '+') : '';
  // The prefix already carries the sign, so only the size is passed on. An empty currency counts
  // as EUR, and undefined leaves the number of decimals to moneyWord.
  return prefix + moneyWord(Math.abs(amount), currency || 'EUR', whole ? 0 : undefined);
}

export function totalLine(total: { label: string; amount: number; currency: string; sub: string }): string {
  // A sign is asked for only below zero, so a positive total has no plus.
  const amount = money(total.amount, total.currency, { sign: total.amount < 0 });
  return `${total.label}: ${amount}${total.sub ? ` (${total.sub})` : ''}`;
}

export function chartLine(chart: {
  title: string;
  currency: string;
  bars: { label: string; value: number }[];
}): string {
  // All bars share the chart's currency. Without bars, just the title and its colon remain.
  return `${chart.title}: ${chart.bars.map((bar) => `${bar.label} ${money(bar.value, chart.currency)}`).join(', ')}`;
}
