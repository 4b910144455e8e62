/** Boreas pays its suppliers abroad from Wise. The same token also opens a profile of Aurelia, not connected yet. */
import type { Sandbox } from '#sandbox/sandbox';
import type { Profile } from '#sandbox/wise/profile';
import { keepPaperOf, momentAgo } from './banks';
import { townOf } from './books/book';
import { OUTSIDE_THE_EU, REVERSE_CHARGE } from './books/months';
import { TRADERS } from './books/traders';
import { DEMO_COMPANIES } from './people';

/**
 * Sets up two profiles at the sandbox's Wise and one token that opens both. Boreas gets a euro
 * balance, a reserve, a card and a history of a deposit, a conversion, card purchases and
 * transfers, and each purchase and transfer also leaves an invoice in its books. Aurelia gets only
 * a balance. Amounts, dates and invoice numbers are shared between the two sides so that they can
 * be matched.
 */
export const DEMO_WISE_TOKEN = 'demo-wise-token';

const VALLETTA = {
  addressFirstLine: '12 Triq il-Lanca',
  postCode: 'VLT 1820',
  city: 'Valletta',
  countryIso2Code: 'mt',
};

/** Days ago, amount, merchant, merchant category and the terms of its invoice. */
const PURCHASES = [
  [3, 129, TRADERS.charts, '7372', OUTSIDE_THE_EU],
  [12, 284.6, TRADERS.outfitter, '5651', {}],
  [33, 129, TRADERS.charts, '7372', OUTSIDE_THE_EU],
] as const;

/** Days ago, amount, supplier and its invoice's number. */
const TRANSFERS = [
  [7, 1_840, TRADERS.telecom, 'NS-77530'],
  [27, 965.5, TRADERS.agent, 'JYA-3309'],
] as const;

function fillBoreas(sandbox: Sandbox, profile: Profile): void {
  const at = (daysAgo: number) => momentAgo(daysAgo, 'wise');
  const day = (daysAgo: number) => at(daysAgo).slice(0, 10);
  // This is 12,000 deposited, less 2,000 set aside and 542.60 in card purchases. The two transfers
  // are not taken off here, since they are paid through fund below.
  const euros = profile.addBalance({ currency: 'EUR', value: 9_457.4, iban: 'BE68 5390 0754 7034' });
  const reserve = profile.addBalance({ currency: 'EUR', value: 2_000, name: 'Winter reserve' });
  profile.addCard('Jonas Lindqvist', '2958');

  const details = { paymentReference: 'Suppliers abroad' };
  profile.addEntry(euros, {
    at: at(45),
    type: 'DEPOSIT',
    amount: 12_000,
    partner: DEMO_COMPANIES.holding.name,
    details,
  });
  // Both halves of the conversion carry one id, so the first is added before the second, which
  // borrows it.
  const { id } = profile.addEntry(euros, { at: at(40), type: 'CONVERSION', amount: -2_000, partner: 'Winter reserve' });
  profile.addEntry(reserve, { id, at: at(40), type: 'CONVERSION', amount: 2_000, partner: 'EUR' });
  for (const [daysAgo, amount, vendor, category, terms] of PURCHASES) {
    const [name, city, country] = [vendor.name, townOf(vendor), vendor.countryCode.toLowerCase()];
    keepPaperOf(sandbox, 'boreas', (book) => book.invoice(vendor, day(daysAgo), amount, terms));
    // Spending is negative in the entry, while the invoice above has the plain amount. The last
    // four digits must be those of the card added earlier.
    const purchase = { at: at(daysAgo), amount: -amount, partner: name, cardLast4: '2958' };
    profile.addEntry(euros, { ...purchase, type: 'CARD', details: { merchant: { name, city, country }, category } });
  }
  for (const [daysAgo, amount, vendor, number] of TRANSFERS) {
    // The invoice number is also in the transfer's reference, which links the payment to its
    // paper.
    keepPaperOf(sandbox, 'boreas', (book) => book.invoice(vendor, day(daysAgo), amount, { ...REVERSE_CHARGE, number }));
    const recipient = profile.addRecipient(vendor.name, 'EUR', { IBAN: vendor.iban });
    const transfer = profile.addTransfer({
      at: at(daysAgo),
      quote: profile.addQuote(amount, 'EUR'),
      recipient,
      reference: `Invoice ${number}`,
    });
    // The transfer must exist first, because it is funded by its id, and from the euro balance
    // rather than the reserve.
    profile.fund(transfer.id, euros);
  }
}

export function seedWise(sandbox: Sandbox): string[] {
  const { wise } = sandbox;
  const boreas = wise.addProfile(DEMO_COMPANIES.boreas.name, VALLETTA);
  const aurelia = wise.addProfile(DEMO_COMPANIES.aurelia.name, VALLETTA);
  fillBoreas(sandbox, boreas);
  aurelia.addBalance({ currency: 'EUR', value: 1_500, iban: 'BE71 0961 2345 6769' });
  wise.addToken([boreas, aurelia], DEMO_WISE_TOKEN);
  return [];
}
