/** A year and a half of the demo companies' money, up to a given day. */
import { range, sumBy } from '#shared/collections';
import { addDays, addMonths, monthOf, startOfMonth } from '#shared/days';
import { round2 } from '#shared/money';
import { compareText } from '#shared/text';
import type { DemoAccount } from './accounts';
import { Book, type Books, type Entry } from './book';
import { writeMonth } from './months';
import { writeStories } from './stories';

const PAST_MONTHS = 18;
const FUNDING_STEP = 5_000;

function entriesOf(book: Book, { number }: DemoAccount): Entry[] {
  return book.entries
    .filter(({ account }) => account === number)
    .sort((one, other) => compareText(one.date + one.time, other.date + other.time));
}

/** At the start of each month, asks `cover` for a round sum that meets what the main account is about to spend. */
function fund(book: Book, firsts: string[], cover: (first: string, amount: number) => void): void {
  const byMonth = Map.groupBy(entriesOf(book, book.main), ({ date }) => monthOf(date));
  let spare = 0;
  for (const first of firsts) {
    spare += sumBy(byMonth.get(monthOf(first)) ?? [], ({ amount }) => amount);
    if (spare >= 0) continue;
    const amount = Math.ceil(-spare / FUNDING_STEP) * FUNDING_STEP;
    cover(first, amount);
    spare += amount;
  }
}

/** The owner's dividends pay for the holding, and the holding for the yachts. */
function fundAll({ aurelia, boreas, holding, personal }: Books, firsts: string[]): void {
  for (const yacht of [aurelia, boreas]) {
    fund(yacht, firsts, (first, amount) => holding.send(yacht, addDays(first, 1), amount, 'Owner funding'));
  }
  fund(holding, firsts, (first, amount) => personal.send(holding, first, amount, 'Capital contribution'));
  fund(personal, firsts, (date, amount) =>
    personal.add({ date, time: '06:15', amount, partnerName: 'Voss Family Office', narrative: 'Dividend' }),
  );
}

/** A shop at the quay: the yachts' money comes in, and the market's is paid. */
function runShop(shop: Book, first: string): void {
  const takings = { partnerName: 'Terminal Vieux Port', narrative: 'Card takings of the month' };
  shop.add({ date: addDays(first, 4), amount: shop.about(31_000, first), ...takings });
  const goods = { partnerName: 'Marché d’Intérêt National', narrative: 'Wholesale fruit, fish and meat' };
  shop.add({ date: addDays(first, 6), amount: -shop.about(19_500, first), ...goods });
}

export function writeBooks(today: string): Books {
  const books: Books = {
    aurelia: new Book('aurelia'),
    boreas: new Book('boreas'),
    holding: new Book('holding'),
    management: new Book('management'),
    personal: new Book('personal'),
    supplier: new Book('supplier'),
  };
  const firsts = range(PAST_MONTHS + 1).map((index) => addMonths(startOfMonth(today), index - PAST_MONTHS));
  for (const first of firsts) {
    writeMonth(books, first);
    runShop(books.supplier, first);
  }
  fundAll(books, firsts);
  for (const { entries } of Object.values(books)) {
    entries.splice(0, entries.length, ...entries.filter(({ date }) => date < today));
  }
  writeStories(books.aurelia, today);
  return books;
}

/** An account's rows, oldest first, with running balances from an opening one that keeps its reserve untouched. */
export function statementOf(book: Book, account: DemoAccount): { rows: Entry[]; balance: number } {
  let change = 0;
  const steps = entriesOf(book, account).map((entry) => {
    change += entry.amount;
    return { entry, change };
  });
  const opening = account.reserve - Math.floor(Math.min(0, ...steps.map((step) => step.change)));
  return {
    rows: steps.map((step) => ({ ...step.entry, balanceAfter: round2(opening + step.change) })),
    balance: round2(opening + change),
  };
}
