/** What happened aboard Aurelia in the last weeks: one case of everything that a bookkeeper has to look at. */
import { addDays } from '#shared/days';
import { round2 } from '#shared/money';
import { ACCOUNTS, CARDS } from './accounts';
import type { Book } from './book';
import { TRADERS } from './traders';

/** The papers of these two payments are still to come: one by post, one from the crew's phone. */
export const MISSING_INVOICE = { number: 'KM-5109', total: 1_864.4 };
export const MARKET_PURCHASE = 86.3;

/** The captain's phone sends the receipt of this one. */
export const CREW_SUPPER = { total: 164.5, daysAgo: 3 };

/** A bill in To Pay that the captain settled with his card. */
export const PAID_BY_CARD = { number: 'KM-5087', total: 389.4, daysAgo: 12 };

export const STATION_PAYMENTS = [
  ['INA Split Kasa 2', 41, 184.2],
  ['INA Hvar Kasa 1', 44, 212.75],
  ['Tifon Trogir', 47, 96.4],
] as const;

type Ago = (days: number) => string;

function proFormas(yacht: Book, ago: Ago): void {
  const { shipyard } = TRADERS;
  const stabilisers = [
    { description: 'Stabiliser overhaul', unitPrice: 12_400 },
    { description: 'Seal kit', quantity: 2, unitPrice: 1_300 },
  ];
  yacht.pay(shipyard, ago(24), 18_150, {
    narrative: 'Stabiliser overhaul, pro forma PF-0218',
    papers: [
      yacht.invoice(shipyard, ago(27), 18_150, { type: 'proforma', number: 'PF-0218', lines: stabilisers }),
      yacht.invoice(shipyard, ago(11), 18_150, { number: 'F-0764', lines: stabilisers }),
    ],
  });
  yacht.pay(shipyard, ago(6), 9_680, {
    narrative: 'Teak deck repair, pro forma PF-0241',
    paper: { type: 'proforma', number: 'PF-0241', lines: [{ description: 'Teak deck repair', unitPrice: 8_000 }] },
    note: 'The yard sends the final invoice once the deck is signed off.',
  });
}

function gaps(yacht: Book, ago: Ago): void {
  yacht.pay(TRADERS.fuel, ago(8), 14_820.6, {
    paper: { total: 11_468 },
    note: 'Two deliveries in one payment. The invoice for the second is still to come.',
  });
  yacht.pay(TRADERS.agent, ago(33), 3_275, { paper: { total: 2_650 } });
  yacht.pay(TRADERS.chandler, ago(3), MISSING_INVOICE.total, { paper: null }, MISSING_INVOICE);
  yacht.buy(CARDS.aurelia.captain, TRADERS.restaurant, ago(2), 412.5, { paper: null });
  yacht.buy(CARDS.aurelia.captain, TRADERS.konoba, ago(CREW_SUPPER.daysAgo), CREW_SUPPER.total, { paper: null });
  yacht.buy(CARDS.aurelia.stewardess, TRADERS.provisions, ago(0), MARKET_PURCHASE, { paper: null, time: '07:10' });
}

function settled(yacht: Book, ago: Ago): void {
  const { chandler } = TRADERS;
  const lines = [
    { description: 'Watermaker membranes', quantity: 2, unitPrice: 840 },
    { description: 'Galley stores', unitPrice: 460, category: 'Provisions & supplies' },
    { description: 'Deck shoes', quantity: 6, unitPrice: 60, category: 'Shopping & retail' },
  ] as const;
  yacht.pay(chandler, ago(1), 2_950, { paper: { number: 'KM-5120', lines: [...lines] } });
  const { number, total, daysAgo } = PAID_BY_CARD;
  yacht.buy(CARDS.aurelia.captain, chandler, ago(daysAgo), total, { paper: { number } });
  yacht.add({
    date: ago(15),
    amount: 495.6,
    partnerName: chandler.name,
    partnerAccount: chandler.iban,
    narrative: 'Refund, credit note CN-0087',
    papers: [yacht.invoice(chandler, ago(17), 495.6, { type: 'credit_note', number: 'CN-0087' })],
  });
}

/** Each has two payments that fit equally well, or one that fits only roughly, so a person must choose. */
function waitingForReview(yacht: Book, ago: Ago): void {
  const { marina, taxi, agent, telecom } = TRADERS;
  for (const days of [10, 12]) yacht.pay(marina, ago(days), 1_260, { paper: null, narrative: 'Visitor berth' });
  for (const days of [4, 5]) yacht.buy(CARDS.aurelia.captain, taxi, ago(days), 135, { paper: null });
  yacht.pay(agent, ago(7), 1_912.5, { paper: null, narrative: 'Clearance and agency fee' });
  yacht.loosePapers.push(
    yacht.invoice(marina, ago(13), 1_260),
    yacht.invoice(taxi, ago(5), 135, { type: 'receipt' }),
    yacht.invoice(agent, ago(9), 1_875),
    yacht.invoice(telecom, ago(1), 5_712, { lines: [{ description: 'Antenna controller', unitPrice: 4_800 }] }),
  );
}

/** The tender's fuel, known only by the stations' names, and an agent who bills fuel with his fee. */
function fuelInDisguise(yacht: Book, ago: Ago): void {
  for (const [merchant, days, total] of STATION_PAYMENTS) {
    yacht.add({
      date: ago(days),
      amount: -total,
      card: CARDS.aurelia.captain.last4,
      narrative: `Purchases & Services ${merchant}`,
    });
  }
  const lines = [
    { description: 'Diesel, bunkered by the agent', unitPrice: 2_000, category: 'Fuel & bunkering' },
    { description: 'Clearance and agency fee', unitPrice: 3_000, category: 'Agency & management' },
  ] as const;
  const total = round2(5_000 * (1 + TRADERS.agent.vatRate / 100));
  yacht.pay(TRADERS.agent, ago(43), total, { paper: { lines: [...lines] } });
}

/** The charterers' money stays apart from the yacht's. */
function advancesKeptApart(yacht: Book, ago: Ago): void {
  yacht.move(yacht.main, ACCOUNTS.aurelia.advances, ago(16), 2_500);
}

export function writeStories(yacht: Book, today: string): void {
  for (const write of [proFormas, gaps, settled, waitingForReview, fuelInDisguise, advancesKeptApart])
    write(yacht, (days) => addDays(today, -days));
}
