/** The cash in Aurelia's safe, which her captain keeps. Boreas has no box. */
import type { Sandbox } from '#sandbox/sandbox';
import type { Category } from '#shared/categories';
import { addDays, localDay } from '#shared/days';
import { momentAgo } from './banks';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

/**
 * Fills two cash boxes of one company, in euros and in dollars, with entries dated back from today
 * so that the story never ages. Both boxes are opened before anything is booked, since every later
 * call needs the box that opening returned. The rows here become plain expenses, and the special
 * cases follow: a voided duplicate, an advance partly given back, an exchange between the boxes
 * and a count. Amounts are in minor units, so 18_640 is 184.60.
 */
const SPENT: [daysAgo: number, minor: number, what: string, category: Category][] = [
  [96, 18_640, 'Fish market · Split', 'Provisions & supplies'],
  [81, 12_000, 'Mooring buoy · Vis', 'Berthing & port'],
  [66, 35_000, 'Diver · propeller cleaning', 'Maintenance & repairs'],
  [47, 6_450, 'Taxi to the airport', 'Travel & transport'],
  [33, 21_780, 'Greengrocer · Trogir', 'Provisions & supplies'],
  [12, 9_500, 'Laundry ashore', 'Provisions & supplies'],
  [4, 8_635, 'Konzum · provisions', 'Provisions & supplies'],
  [1, 4_000, 'Line handlers', 'Berthing & port'],
];

const ago = (days: number) => addDays(localDay(), -days);

export function seedCashBook({ network: { cashBook } }: Sandbox): string[] {
  const by = DEMO_PEOPLE.captain.uid;
  const open = (currency: string, name: string, opening_minor: number) =>
    cashBook.open(DEMO_COMPANIES.aurelia.uid, {
      currency,
      name,
      opening_minor,
      keeper: by,
      opened_at: momentAgo(400, name),
    });
  const euros = open('EUR', 'Bridge safe', 240_000);
  const dollars = open('USD', 'Dollar wallet', 25_000);

  for (const [days, amount_minor, what, category] of SPENT) {
    cashBook.book(euros, { kind: 'expense', date: ago(days), amount_minor, what, category, by });
  }
  // Repeats the last row of the table, so voiding it leaves the 4,000 charged once.
  const twice = cashBook.book(euros, { kind: 'expense', date: ago(1), amount_minor: 4_000, what: 'Line handlers', by });
  cashBook.voidMove(euros, twice, 'Entered twice', by);

  const advance = { person: DEMO_PEOPLE.chef.uid, by };
  cashBook.book(euros, { ...advance, kind: 'advance', date: ago(26), amount_minor: 30_000, what: 'Market days' });
  cashBook.book(euros, { ...advance, kind: 'advance_back', date: ago(19), amount_minor: 4_520 });
  // At the rate alone, 46,000 would give 50,002, so the round 50,000 is passed separately.
  cashBook.exchange(euros, dollars, { date: ago(9), amount_minor: 46_000, rate: '1.0870', by }, 50_000);

  const pilot = { what: 'Pilot’s launch', category: 'Berthing & port', by };
  cashBook.book(dollars, { ...pilot, kind: 'expense', date: ago(6), amount_minor: 12_000 });
  // The notes make 5 × 100 + 4 × 20 = 580, hence 58,000. The entries give 25,000 + 50,000 − 12,000
  // = 63,000, so the count is 5,000 short.
  cashBook.count(dollars, { counted_minor: 58_000, notes: { 100: '5', 20: '4' }, at: momentAgo(2, 'count'), by });
  return [];
}
