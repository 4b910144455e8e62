/** The month before as a one-page letter. */

import type { DaySpan, HomeTxn, OwnerCompanyFacts } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { firstNameOf } from '#pages/kit/format';
import { SERVICE_NAME } from '#shared/addresses';
import { byLargest } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { addMonths, dayParts, endOfMonth, localDay, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';
import { bankDay } from '#shared/stamps';
import { compareText, joinPresent, joinWords, pluralWord } from '#shared/text';
import { longDayText, monthName } from '#shared/written-days';
import { categoryWords } from '../../rules/words';
import { byCategory, isCrewPay, isSpending, largeReceipts, moneyOf, movingIn, sumsOf } from './movements';
import { vatSentence } from './vat';

/**
 * Also sets the bar for the amounts in `UNTOLD`, which must exceed the smallest cost that is told.
 */
const TOLD_COSTS = 3;

/** What is paid out and is no cost, or none that can be named. */
const UNTOLD: { isOf(txn: HomeTxn): boolean; words: string }[] = [
  { isOf: ({ cat }) => cat === 'Owner funding', words: 'was owner funding' },
  { isOf: ({ cat }) => cat === 'Shareholder loan', words: 'was for a shareholder loan' },
  { isOf: ({ cat }) => cat === 'Charter & revenue', words: 'went back to charterers' },
  { isOf: ({ cat }) => cat === null || cat === 'Other', words: 'is in no particular category' },
];

type Company = Pick<OwnerCompanyFacts, 'label' | 'txns' | 'bankAt' | 'ledgerFrom' | 'vat'>;

export interface LetterMonth extends DaySpan {
  name: string;
  year: number;
}

export interface Letter {
  title: string;
  dateLine: string;
  salutation: string;
  paragraphs: string[];
  closing: string;
}

export function monthBefore(now: number): LetterMonth {
  // Goes to the first of this month before it steps back, so a long month's last day cannot
  // overshoot: 31 March gives 1 March, then 1 February. The year is taken from the result, so a
  // letter written in January carries the year before.
  const from = addMonths(startOfMonth(localDay(now)), -1);
  return { from, to: endOfMonth(from), name: monthName(from), year: dayParts(from).year };
}

/**
 * A paragraph for each company in the order given, then the VAT sentences, each a paragraph of its
 * own.
 */
export function monthLetter(
  companies: readonly Company[],
  month: LetterMonth,
  person: string | null,
  now: number,
): Letter {
  const today = localDay(now);
  const isOne = companies.length === 1;
  // `companyParagraph` has words even for a company where nothing moved, so the list is empty only
  // when there are no companies, and the fallback below is for that case. With a single company
  // the VAT sentence leaves out its name.
  const paragraphs = [
    ...companies.map((company) => joinPresent([companyParagraph(company, month), unreadSentence(company, month)], ' ')),
    ...companies.flatMap(({ label, vat }) => vatSentence(isOne ? null : label, vat, today) ?? []),
  ];
  return {
    title: `${month.name} ${month.year}`,
    dateLine: longDayText(today),
    salutation: `Dear ${firstNameOf(person) ?? 'owner'},`,
    paragraphs: paragraphs.length > 0 ? paragraphs : [`No company here has bank movements stored for ${month.name}.`],
    closing: `Every figure is from the banks as Tolvik last read them; the documents behind them are on ${SERVICE_NAME}.`,
  };
}

function companyParagraph(company: Company, month: LetterMonth): string {
  const { label, ledgerFrom } = company;
  const txns = movingIn(company, month);
  // The later start of the ledger is given as the reason only if it lies after the whole month. A
  // ledger that starts on the 10th of the month gets the plain sentence.
  if (txns.length === 0) {
    const why = ledgerFrom && ledgerFrom > month.to ? ' — its ledger starts later' : '';
    return `${label}: no bank movements are stored for ${month.name}${why}.`;
  }
  // Crew and costs are counted by the parts of a payment, the other sentences by whole movements.
  // A payment of 1,000 split into 700 for the crew and 300 for fuel is 1,000 paid out, 700 of it
  // in the crew's sentence.
  const crew = moneyOf(byCategory(txns).filter(isCrewPay));
  const sentences = [
    flowSentence(label, txns, month.name),
    crew.length > 0 && `The crew cost ${joinWords(crew)}.`,
    costSentence(byCategory(txns)),
    receiptSentence(txns),
    documentSentence(txns),
  ];
  return sentences.filter(Boolean).join(' ');
}

function unreadSentence({ bankAt }: Company, month: LetterMonth): string | null {
  const day = bankDay(bankAt);
  // Nothing is missing once the bank was read after the month's end. A reading on the last day
  // itself still gets the sentence, as more could move later that day.
  if (day === null || day > month.to) return null;
  return `What moved after ${longDayText(day)} is missing, as the bank was last read then.`;
}

/**
 * Expects at least one movement: when nothing was received, it takes for granted that something
 * was paid out.
 */
function flowSentence(label: string, txns: readonly HomeTxn[], month: string): string {
  const [received, paid] = (['in', 'out'] as const).map((dir) =>
    joinWords(moneyOf(txns.filter((txn) => txn.dir === dir))),
  );
  if (!received) return `In ${month}, ${label} paid out ${paid}; nothing came in.`;
  return `In ${month}, ${label} received ${received}${paid ? ` and paid out ${paid}.` : '; nothing was paid out.'}`;
}

/** In the currency in which the company paid most. */
function costSentence(txns: readonly HomeTxn[]): string | null {
  // Sums of different currencies are ranked by their bare numbers, without conversion. From here
  // on just the winning currency is told, which is what lets `sumOf` add plain amounts.
  const [main] = byLargest(sumsOf(txns.filter(({ dir }) => dir === 'out')));
  if (!main) return null;
  const [currency] = main;
  const paid = txns.filter(({ dir, c }) => dir === 'out' && c === currency);
  const sumOf = (some: readonly HomeTxn[]) => roundMoney(sumBy(some, ({ a }) => a));
  // `isSpending` leaves out the crew's pay, which has its own sentence, and what has no category.
  // Equal sums are ordered by category, so the letter reads the same each time.
  const costs = [...Map.groupBy(paid.filter(isSpending), ({ cat }) => cat)]
    .map(([category, group]) => ({ category, sum: sumOf(group) }))
    .sort((one, other) => other.sum - one.sum || compareText(one.category, other.category))
    .slice(0, TOLD_COSTS);
  // The list is sorted downwards, so its last entry is the smallest cost told. There is none when
  // nothing paid in this currency counts as spending, and then the whole sentence is dropped.
  const smallest = costs.at(-1);
  if (!smallest) return null;
  const told = costs.map(({ category, sum }) => `${categoryWords(category)} (${wholeMoney(sum, currency)})`);
  const sentence = `The largest ${pluralWord(costs.length, 'cost was', 'costs were')} ${joinWords(told)}.`;
  // Beside what was paid out, a few small costs would read as if something were missing.
  const others = UNTOLD.map(({ isOf, words }) => ({ sum: sumOf(paid.filter(isOf)), words })).filter(
    ({ sum }) => sum > smallest.sum,
  );
  // With costs of 9,000, 4,000 and 2,000 told, owner funding of 3,000 is named beside them, while
  // 2,000 or less is passed over.
  if (others.length === 0) return sentence;
  return `${sentence} Another ${joinWords(others.map(({ sum, words }) => `${wholeMoney(sum, currency)} ${words}`))}.`;
}

function receiptSentence(txns: readonly HomeTxn[]): string | null {
  // `largeReceipts` has already dropped the small ones, so a month with minor receipts alone has
  // no such sentence.
  const [largest] = largeReceipts(txns);
  return largest
    ? `The largest receipt was ${wholeMoney(largest.a, largest.c)}${largest.p ? ` from ${largest.p}` : ''}.`
    : null;
}

function documentSentence(txns: readonly HomeTxn[]): string | null {
  // A movement without a document state, or one marked as not required or exempt, counts on
  // neither side.
  const needing = txns.filter(({ doc }) => doc && doc !== 'not_required' && !doc.startsWith('exempt'));
  const count = needing.length;
  if (count === 0) return null;
  const done = needing.filter(({ doc }) => doc === 'complete').length;
  // The count is above zero here, so "every" cannot be said of nothing. With 5 needed, 5 done
  // gives this sentence, 3 gives "3 of 5" and 0 gives "None of the 5".
  if (done === count) return `Every payment that needs a document has one (${done}).`;
  if (done > 0) return `${done} of ${count} payments that need a document have one.`;
  return `None of the ${count} ${pluralWord(count, 'payment that needs', 'payments that need')} a document has one yet.`;
}
