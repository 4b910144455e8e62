/** Boreas pays its suppliers abroad from Wise. The same token also opens a profile of Aurelia, not connected yet. */
import type { Sandbox } from '#sandbox/sandbox';
import type { Profile } from '#sandbox/wise/profile';
import { now } from '#shared/clock';
import { addDays, utcDay } from '#shared/days';
import { DEMO_COMPANIES } from './people';

export const DEMO_WISE_TOKEN = 'demo-wise-token';

const VALLETTA = {
  addressFirstLine: '12 Triq il-Lanca',
  postCode: 'VLT 1820',
  city: 'Valletta',
  countryIso2Code: 'mt',
};

/** Days ago, amount, merchant, city, country and merchant category. */
const PURCHASES = [
  [3, 129, 'Passage Weather Routing', 'Hamburg', 'de', '7372'],
  [12, 284.6, 'Charts & Pilots', 'Antibes', 'fr', '5942'],
  [33, 129, 'Passage Weather Routing', 'Hamburg', 'de', '7372'],
] as const;

/** Days ago, amount, supplier, IBAN and reference. */
const TRANSFERS = [
  [7, 1_840, 'Segelmacherei Nordwind GmbH', 'DE89370400440532013000', 'Invoice 2291'],
  [27, 965.5, 'Zeilmakerij Waddenzee BV', 'NL91ABNA0417164300', 'Winter covers'],
] as const;

function fillBoreas(profile: Profile): void {
  const at = (daysAgo: number) => `${addDays(utcDay(now()), -daysAgo)}T11:15:00.000Z`;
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
  const { id } = profile.addEntry(euros, { at: at(40), type: 'CONVERSION', amount: -2_000, partner: 'Winter reserve' });
  profile.addEntry(reserve, { id, at: at(40), type: 'CONVERSION', amount: 2_000, partner: 'EUR' });
  for (const [daysAgo, amount, name, city, country, category] of PURCHASES) {
    const purchase = { at: at(daysAgo), amount: -amount, partner: name, cardLast4: '2958' };
    profile.addEntry(euros, { ...purchase, type: 'CARD', details: { merchant: { name, city, country }, category } });
  }
  for (const [daysAgo, amount, name, IBAN, reference] of TRANSFERS) {
    const recipient = profile.addRecipient(name, 'EUR', { IBAN });
    const transfer = profile.addTransfer({
      at: at(daysAgo),
      quote: profile.addQuote(amount, 'EUR'),
      recipient,
      reference,
    });
    profile.fund(transfer.id, euros);
  }
}

export function seedWise({ wise }: Sandbox): string[] {
  const boreas = wise.addProfile(DEMO_COMPANIES.boreas.name, VALLETTA);
  const aurelia = wise.addProfile(DEMO_COMPANIES.aurelia.name, VALLETTA);
  fillBoreas(boreas);
  aurelia.addBalance({ currency: 'EUR', value: 1_500, iban: 'BE71 0961 2345 6769' });
  wise.addToken([boreas, aurelia], DEMO_WISE_TOKEN);
  return [`Wise takes the API token ${DEMO_WISE_TOKEN}.`];
}
