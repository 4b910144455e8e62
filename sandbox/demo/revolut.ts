/** Boreas keeps the captain's spending money at Revolut. Aurelia has a business there that nobody has connected yet. */
import type { Business } from '#sandbox/revolut/business';
import type { Sandbox } from '#sandbox/sandbox';
import { REVOLUT_SETTINGS_URL } from '#shared/addresses';
import { keepPaperOf, momentAgo } from './banks';
import { townOf } from './books/book';
import { TRADERS } from './books/traders';
import { DEMO_COMPANIES } from './people';

/**
 * Sets up two businesses at the sandbox's Revolut. Boreas gets a euro and a sterling pocket, a
 * card, and a history of a top-up, an exchange and card purchases, with papers for the older ones.
 * Aurelia gets a single pocket without transactions. The balances are written by hand and must
 * agree with that history.
 */
const VALLETTA = { street_line1: '12 Triq il-Lanca', postcode: 'VLT 1820', city: 'Valletta', country: 'MT' };

/** Days ago, amount, merchant and merchant category. The receipts of this week's have not come yet. */
const PURCHASES = [
  [2, 64.2, TRADERS.provisions, '5411'],
  [5, 38, TRADERS.taxi, '4121'],
  [9, 212.75, TRADERS.outfitter, '5651'],
  [16, 148.5, TRADERS.restaurant, '5812'],
  [23, 420, TRADERS.marina, '4468'],
  [37, 96.4, TRADERS.provisions, '5411'],
  [52, 310.9, TRADERS.marina, '4468'],
] as const;

function fillBoreas(sandbox: Sandbox, business: Business): void {
  const at = (daysAgo: number) => ({ created_at: momentAgo(daysAgo, 'revolut') });
  const iban = 'LT353250012345678901';
  // The balance is what the history leaves: 8,000 topped up, less 1,000 exchanged and 1,290.75 in
  // purchases, is 5,709.25. A change to PURCHASES needs a change here.
  const euros = business.addPocket({ name: 'On board', currency: 'EUR', balance: 5_709.25, iban });
  const pounds = business.addPocket({ name: 'Sterling', currency: 'GBP', balance: 856.4, iban });
  const card = business.addCard('Jonas', 'Lindqvist', '7730', euros);
  // Falls on the euro pocket unless another is given; only the sterling side of the exchange gives
  // one.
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
  // One transaction with two legs, one for each pocket. The 856.40 that arrives is the whole
  // sterling balance.
  business.addTransaction({
    ...at(30),
    type: 'exchange',
    legs: [leg(-1_000, 'Exchanged to GBP'), leg(856.4, 'Exchanged from EUR', pounds)],
  });
  for (const [daysAgo, amount, vendor, category_code] of PURCHASES) {
    const merchant = { name: vendor.name, city: townOf(vendor), country: 'FRA', category_code };
    const legs = [leg(-amount, vendor.name)];
    const { created_at } = business.addTransaction({ ...at(daysAgo), type: 'card_payment', card, merchant, legs });
    // The paper takes its date from the transaction, so the two match. The purchases of 2 and 5
    // days ago get none; that of 9 days ago is the first that does.
    if (daysAgo > 7) keepPaperOf(sandbox, 'boreas', (book) => book.tillPaper(vendor, created_at.slice(0, 10), amount));
  }
}

export function seedRevolut(sandbox: Sandbox): string[] {
  const { revolut } = sandbox;
  fillBoreas(sandbox, revolut.addBusiness(DEMO_COMPANIES.boreas.name, VALLETTA));
  revolut
    .addBusiness(DEMO_COMPANIES.aurelia.name, VALLETTA)
    .addPocket({ name: 'Main', currency: 'EUR', balance: 2_500, iban: 'LT083250012345678902' });
  return [`Revolut takes a certificate at ${REVOLUT_SETTINGS_URL}.`];
}
