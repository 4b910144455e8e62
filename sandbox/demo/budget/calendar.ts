/** What the yachts do in a year. */
import type { PeriodBody } from '#shared/budget/plan/records';
import { addDays, localDay } from '#shared/days';
import { CHARTERS } from '../books/months';
import { CHARTERERS, TRADERS } from '../books/traders';

const CREW = 9;

/**
 * `nights` counts from the first day to the day of departure, so 7 from 8 July ends on 15 July.
 * `more` is spread last and can replace any field, which is how a trip becomes cancelled.
 */
function period(kind: string, name: string, starts_on: string, nights: number, more: object = {}): PeriodBody {
  const ends_on = addDays(starts_on, nights);
  // ISO dates sort as text, so plain comparison works. A period that ends today is still on, and
  // is closed from tomorrow.
  const unlessOver = starts_on <= localDay() ? 'on' : 'confirmed';
  return { v: 1, kind, name, starts_on, ends_on, status: ends_on < localDay() ? 'closed' : unlessOver, ...more };
}

/** The weeks whose fees are in her books, net of their VAT. */
export function aureliaCharters(year: number): PeriodBody[] {
  return CHARTERS.map(({ month, day, fee, from }, index) => {
    const isOverseas = from === 'overseas';
    const broker = CHARTERERS[from].name;
    // The broker's fee includes VAT, so it is divided out and turned into cents in one step: at a
    // rate of 18, for example, 106,200 gives 9,000,000. The overseas fee bears none and is only
    // multiplied by 100.
    const charter = {
      fee_minor: Math.round(isOverseas ? fee * 100 : (fee * 10_000) / (100 + TRADERS.aurelia.vatRate)),
      currency: isOverseas ? 'USD' : 'EUR',
      commission_bp: isOverseas ? 2000 : 1500,
      terms: 'myba_wmt',
      broker: { name: broker },
    };
    // Must give the same number as the invoice in the books, which also counts from the place in
    // `CHARTERS`.
    const source = { charter_no: `AY-${year}-${String(index + 1).padStart(3, '0')}` };
    const first = `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
    const name = `${broker.split(' ', 2).join(' ')} charter`;
    return period('charter', name, first, 7, { guests: 8 + (index % 3), crew: CREW, charter, source });
  });
}

/**
 * The owner's trips fit between the charters: the cruise of 28 August begins after a charter ends
 * on the 26th, and is over on 4 September, before the next on the 8th.
 */
export function aureliaYear(year: number): PeriodBody[] {
  return [
    period('yard', 'Winter yard stay', `${year}-02-09`, 39),
    period('delivery', 'Antibes to Split', `${year}-04-27`, 4, { crew: CREW }),
    ...aureliaCharters(year),
    period('owner_trip', 'Helena’s week in Hvar', `${year}-06-20`, 7, { guests: 6, crew: CREW, owner_charter: true }),
    period('owner_trip', 'Family cruise', `${year}-08-28`, 7, { guests: 6, crew: CREW }),
    period('owner_trip', 'Autumn in Corsica', `${year}-10-03`, 7, { guests: 6, status: 'cancelled' }),
  ];
}

export function boreasYear(year: number): PeriodBody[] {
  return [
    period('owner_trip', 'Winter in the Grenadines', `${year}-02-07`, 9, { guests: 4 }),
    period('owner_trip', 'Summer in Sardinia', `${year}-07-11`, 13, { guests: 4 }),
  ];
}
