/** The week in words: what each company paid and received, where the money went, and how the VAT stands. */
import type { DaySpan, HomeTxn, OwnerCompanyFacts } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { maxBy, sumBy } from '#shared/collections';
import { addDays, isoWeekday, localDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { capitalize, compareText, joinWords, pluralWord } from '#shared/text';
import { categoryWords } from '../../rules/words';
import {
  byCategory,
  isCrewPay,
  isLarge,
  isSpending,
  largeReceipts,
  moneyOf,
  moved,
  movingIn,
  type Spending,
} from './movements';
import { vatSentence } from './vat';

type Company = Pick<OwnerCompanyFacts, 'label' | 'txns' | 'ledgerFrom' | 'vat' | 'isArriving'>;

/**
 * Said only when there is no other sentence and at least one company is still arriving.
 */
const NOT_KNOWN = 'What moved in your companies’ banks is not known yet: companies are still arriving on this Mac.';

const TOLD_COMPANIES = 3;
const TOLD_RECEIPTS = 2;
/**
 * Categories that `receiptWords` tells in a phrase of their own, so such a receipt cannot share
 * the verb "received" with another.
 */
const NAMED = ['Shareholder loan', 'Refunds'];

export interface Week {
  label: string;
  window: DaySpan;
  /** The same weekdays a year before. */
  lastYear: DaySpan;
}

/** From Monday to today. A Monday looks back over the whole week before. */
export function sinceMonday(now: number): Week {
  const to = localDay(now);
  // Monday gives 0, which `||` turns into 7. On a Wednesday the window runs from Monday over three
  // days; on a Monday it runs from the Monday before to today, eight days.
  const daysBack = isoWeekday(to) - 1;
  const from = addDays(to, -(daysBack || 7));
  // 364 days are exactly 52 weeks, which keeps the weekdays the same; 365 would shift the window
  // by one.
  return {
    label: daysBack === 0 ? 'Since last Monday' : 'Since Monday',
    window: { from, to },
    lastYear: { from: addDays(from, -364), to: addDays(to, -364) },
  };
}

/** A sister company's loan can be filed as the owner's funding, so the payer's name comes first. */
function fromPayer({ p, cat }: HomeTxn): string {
  const payer = p ?? (cat === 'Owner funding' ? 'the owner' : null);
  return payer ? ` from ${payer}` : '';
}

function receiptWords(txn: HomeTxn): string {
  const amount = wholeMoney(txn.a, txn.c);
  // A loan is told without its payer, unlike the other receipts.
  if (txn.cat === 'Shareholder loan') return `received a shareholder loan of ${amount}`;
  return txn.cat === 'Refunds' ? `got ${amount} back${fromPayer(txn)}` : `received ${amount}${fromPayer(txn)}`;
}

/** Null when nothing in the window is worth a sentence. */
export function companySentence(company: Pick<Company, 'label' | 'txns'>, window: DaySpan): string | null {
  // The crew's pay is counted by the parts of a payment, the receipts as whole movements.
  const txns = movingIn(company, window);
  const crew = moneyOf(byCategory(txns).filter(isCrewPay)).join(' and ');
  const receipts = largeReceipts(txns).slice(0, TOLD_RECEIPTS);
  // Two plain receipts share one verb: "received 8,000 from A and 6,000 from B". A single receipt,
  // or a pair with a loan or refund in it, gets a phrase for each.
  const arePlain = receipts.length === TOLD_RECEIPTS && receipts.every(({ cat }) => !NAMED.includes(cat ?? ''));
  const received = arePlain
    ? [`received ${receipts.map((txn) => `${wholeMoney(txn.a, txn.c)}${fromPayer(txn)}`).join(' and ')}`]
    : receipts.map(receiptWords);
  const phrases = [...(crew ? [`paid the crew (${crew})`] : []), ...received];
  return phrases.length > 0 ? `${company.label} ${joinWords(phrases)}.` : null;
}

/** What the companies spent most on, beside the same weeks a year before where every ledger reaches back that far. */
export function spendSentence(companies: readonly Company[], { window, lastYear }: Omit<Week, 'label'>): string | null {
  // Each payment keeps its company beside it, as the groups below run across companies and the
  // sentence must name who spent.
  const spent = companies.flatMap((company) =>
    byCategory(movingIn(company, window))
      .filter(isSpending)
      .map((txn) => ({ company, txn })),
  );
  // The currency is part of the key, so amounts in different currencies are never added together.
  const keyOf = ({ cat, c }: Spending) => `${cat}|${c}`;
  const [top] = [...Map.groupBy(spent, ({ txn }) => keyOf(txn))]
    .map(([key, parts]) => ({ key, parts, sum: roundMoney(sumBy(parts, ({ txn }) => txn.a)) }))
    .sort((one, other) => other.sum - one.sum || compareText(one.key, other.key));
  const first = top?.parts[0]?.txn;
  if (!top || !first) return null;

  // Compares the company objects themselves, so `part.company` must stay the same object as in
  // `companies`. Filtering that list also keeps its order and names each spender once.
  const spenders = companies.filter((company) => top.parts.some((part) => part.company === company));
  const category = categoryWords(first.cat);
  const subject =
    spenders.length === 1
      ? `${spenders[0]?.label}’s ${category}`
      : `${capitalize(category)} across ${joinWords(spenders.map(({ label }) => label))}`;
  const sentence = `${subject} came to ${wholeMoney(top.sum, first.c)}`;
  // The ledger of every spender must reach back to the start of last year's window, or its sum
  // would be too small and the comparison false. The ledgers of other companies don't matter.
  if (spenders.some(({ ledgerFrom }) => !ledgerFrom || ledgerFrom > lastYear.from)) return `${sentence}.`;

  const before = spenders.flatMap((company) =>
    byCategory(movingIn(company, lastYear)).filter((txn) => isSpending(txn) && keyOf(txn) === top.key),
  );
  return `${sentence} — ${comparedWords(top.sum, roundMoney(sumBy(before, ({ a }) => a)))}.`;
}

function comparedWords(sum: number, before: number): string {
  // Must come first, as the percentage divides by `before`.
  if (before === 0) return 'none in the same weeks last year';
  const percent = Math.round(((sum - before) * 100) / before);
  // Tested after rounding: 1,024 against 1,000 is 2% and "about the same", 1,150 is "15% over" and
  // 900 is "10% under".
  if (Math.abs(percent) <= 2) return 'about the same as the same weeks last year';
  return `${Math.abs(percent)}% ${percent < 0 ? 'under' : 'over'} the same weeks last year`;
}

export function inWords(all: readonly Company[], now: number): string[] {
  // Companies that are still arriving get no sentence, as their figures may be incomplete.
  const companies = all.filter(({ isArriving }) => !isArriving);
  const week = sinceMonday(now);
  const { window } = week;
  const busiestFirst = companies
    .map((company) => ({ company, size: moved(company, window) }))
    .sort((one, other) => other.size - one.size || compareText(one.company.label, other.company.label));
  // Cut after the companies without a sentence have dropped out, so a busy company with nothing to
  // tell does not take a place from a quieter one.
  const told = busiestFirst.flatMap(({ company }) => companySentence(company, window) ?? []).slice(0, TOLD_COMPANIES);
  // Counts the arriving companies too: if one of two is still arriving, the other is named in its
  // VAT sentence.
  const isOne = all.length === 1;
  const vat = companies.flatMap((company) => vatSentence(isOne ? null : company.label, company.vat, window.to) ?? []);
  // The order of reading: companies, then spending, then VAT. An absent spend sentence becomes an
  // empty list, which `flat` removes.
  const sentences = [...told, spendSentence(companies, week) ?? [], ...vat].flat();
  if (sentences.length > 0) return sentences;
  // A quiet week is claimed only when no company was left out.
  return [companies.length < all.length ? NOT_KNOWN : quietWeek(companies, week)];
}

function quietWeek(companies: readonly Company[], { label, window }: Week): string {
  // Without a ledger, the lack of movements says nothing about the week. This also holds for an
  // owner with no companies at all.
  if (companies.every(({ ledgerFrom }) => !ledgerFrom)) return 'No bank of your companies has been read yet.';
  const since = label.replace('Since', 'since');
  const txns = companies.flatMap((company) => movingIn(company, window));
  if (txns.length === 0) return `Nothing moved in your companies’ banks ${since}.`;
  const outs = txns.filter(({ dir }) => dir === 'out').length;
  const payments = `${outs} ${pluralWord(outs, 'payment')} went out`;
  // A large receipt has a sentence of its own, but a payment without a category has none.
  const largest = maxBy(txns, ({ a }) => a);
  // A large receipt would have given its company a sentence, and this text would not be reached.
  // So the largest movement, if it is large, is a payment, and "to" fits.
  const size =
    largest && isLarge(largest)
      ? `the largest was ${wholeMoney(largest.a, largest.c)}${largest.p ? ` to ${largest.p}` : ''}`
      : 'none of them large';
  return `${payments} and ${txns.length - outs} came in ${since} — ${size}.`;
}
