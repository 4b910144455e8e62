/** Boreas keeps the captain's spending money at Revolut. Aurelia has a business there that nobody has connected yet. */
import type { Business } from '#sandbox/revolut/business';
import type { Sandbox } from '#sandbox/sandbox';
import { REVOLUT_SETTINGS_URL } from '#shared/addresses';
import { now } from '#shared/clock';
import { addDays, utcDay } from '#shared/days';
import { DEMO_COMPANIES } from './people';

const VALLETTA = { street_line1: '12 Triq il-Lanca', postcode: 'VLT 1820', city: 'Valletta', country: 'MT' };

/** Days ago, amount, merchant, city, country and merchant category. */
const PURCHASES = [
  [2, 64.2, 'Supermercado Es Molinar', 'Palma', 'ESP', '5411'],
  [5, 38, 'Taxi Mallorca', 'Palma', 'ESP', '4121'],
  [9, 212.75, 'Chandlery Portitxol', 'Palma', 'ESP', '5551'],
  [16, 148.5, 'Restaurant Le Phare', 'Antibes', 'FRA', '5812'],
  [23, 420, 'Marina di Cala Verde', 'Olbia', 'ITA', '4468'],
  [37, 96.4, 'Supermercato del Porto', 'Olbia', 'ITA', '5411'],
  [52, 310.9, 'Fuel Dock Portitxol', 'Palma', 'ESP', '5541'],
] as const;

function fillBoreas(business: Business): void {
  const at = (daysAgo: number) => ({ created_at: `${addDays(utcDay(now()), -daysAgo)}T09:40:00.000Z` });
  const iban = 'LT353250012345678901';
  const euros = business.addPocket({ name: 'On board', currency: 'EUR', balance: 5_709.25, iban });
  const pounds = business.addPocket({ name: 'Sterling', currency: 'GBP', balance: 856.4, iban });
  const card = business.addCard('Jonas', 'Lindqvist', '7730', euros);
  const leg = (amount: number, description: string, { id, currency } = euros) => ({
    account_id: id,
    amount,
    currency,
    description,
  });

  business.addTransaction({
    ...at(60),
    type: 'topup',
    reference: 'Float for the season',
    legs: [leg(8_000, `Payment from ${DEMO_COMPANIES.holding.name}`)],
  });
  business.addTransaction({
    ...at(30),
    type: 'exchange',
    legs: [leg(-1_000, 'Exchanged to GBP'), leg(856.4, 'Exchanged from EUR', pounds)],
  });
  for (const [daysAgo, amount, name, city, country, category_code] of PURCHASES) {
    const merchant = { name, city, country, category_code };
    business.addTransaction({ ...at(daysAgo), type: 'card_payment', card, merchant, legs: [leg(-amount, name)] });
  }
}

export function seedRevolut({ revolut }: Sandbox): string[] {
  fillBoreas(revolut.addBusiness(DEMO_COMPANIES.boreas.name, VALLETTA));
  revolut
    .addBusiness(DEMO_COMPANIES.aurelia.name, VALLETTA)
    .addPocket({ name: 'Main', currency: 'EUR', balance: 2_500, iban: 'LT083250012345678902' });
  return [`Revolut takes a certificate at ${REVOLUT_SETTINGS_URL}.`];
}
