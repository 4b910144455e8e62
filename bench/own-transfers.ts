/** Pairing a company's transfers between its own banks. */
import { type Move, matchOwnTransfers } from '#core/store/own-transfers';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { compareText } from '#shared/text';
import { type Benchmark, type Figure, measure } from './frame/measure';

const ROWS = 100_000;
/**
 * Index times 7919 is taken modulo this number. The two share no factor, so 1,500 indexes in a row
 * fall on every day once, yet out of order: index 1 on day 419, index 2 on day 838.
 */
const DAYS = 1500;

/** Each departure has an arrival at another bank a few days later; one pair in ten names the company. */
function ledger(distinctAmounts: number): Move[] {
  return range(ROWS / 2).flatMap((index): Move[] => {
    const date = addDays('2022-01-01', (index * 7919) % DAYS);
    // Both moves of a pair carry the same id, amount and currency. With 20,000 amounts two or
    // three pairs share each; with one amount all 50,000 pairs move 100 cents, and the amount
    // tells nothing apart.
    const shared = { id: `t${index}`, cents: 100 + (index % distinctAmounts), currency: 'EUR' };
    const narrative = index % 10 === 0 ? 'TRANSFER TO AURORA YACHTING' : `HARBOUR SUPPLIES INVOICE ${index}`;
    return [
      { ...shared, mc: 1 + (index % 3), direction: 'out', date, party: { narrative } },
      { ...shared, mc: 1 + ((index + 1) % 3), direction: 'in', date: addDays(date, index % 4), party: {} },
    ];
  });
}

async function figure(name: string, rows: Move[]): Promise<Figure> {
  // The copy leaves the rows unsorted for the next run.
  const sortByDate = () => rows.toSorted((a, b) => compareText(a.date, b.date));
  return {
    name,
    value: await measure(() => matchOwnTransfers(rows, ['Aurora Yachting Ltd'])),
    floor: { name: 'sorting by date', value: await measure(sortByDate) },
    target: { atMost: 1000 },
  };
}

export const run: Benchmark = async () => [
  await figure('100,000 rows of mixed amounts', ledger(20_000)),
  await figure('100,000 rows of one amount', ledger(1)),
];
