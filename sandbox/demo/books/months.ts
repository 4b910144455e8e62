/** What an ordinary month brings each company. The yachts cruise from May to September and are refitted in winter. */
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { addDays, dayParts } from '#shared/days';
import { round2 } from '#shared/money';
import { ACCOUNTS, CARDS } from './accounts';
import type { Book, Books } from './book';
import { CHARTERERS, TRADERS } from './traders';

export const REVERSE_CHARGE: SampleFacts = { vatRate: 0, note: 'Reverse charge, Article 196 of Directive 2006/112/EC' };
const INSURANCE: SampleFacts = { note: 'Exempt: insurance, Article 135 of Directive 2006/112/EC' };
/**
 * Spread over the terms of an invoice or a payment, as are the two above. The 0 rate has to be
 * given outright, since the insurance terms show that a set without a rate is also allowed.
 */
export const OUTSIDE_THE_EU: SampleFacts = { vatRate: 0, note: 'Outside the scope of EU VAT' };

/**
 * Net of VAT: `payCrew` adds the bureau's rate to it.
 */
const PAYROLL_FEE = 500;

interface Month {
  /** 1 for January. */
  number: number;
  inSeason: boolean;
  /**
   * True in January, April, July and October, the months that leave 1 when divided by 3.
   */
  opensQuarter: boolean;
  /**
   * Day 1 is the first of the month itself. The number isn't checked against the month's length,
   * and the writers here go no higher than 28, which even February has.
   */
  day(dayOfMonth: number): string;
}

/**
 * `first` must be the first day of a month, because `day` counts on from it.
 */
function monthFrom(first: string): Month {
  const { month } = dayParts(first);
  return {
    number: month,
    inSeason: month >= 5 && month <= 9,
    opensQuarter: month % 3 === 1,
    day: (dayOfMonth) => addDays(first, dayOfMonth - 1),
  };
}

/** A demo company numbers its own invoices without a gap, from 1 in each year. */
function ownNumber(prefix: string, date: string, serial: number): string {
  // Serial 3 in 2026 with the prefix AY gives AY-2026-003. The year comes from the date passed in,
  // so the caller must restart the serial each January.
  return `${prefix}-${date.slice(0, 4)}-${String(serial).padStart(3, '0')}`;
}

/** The bureau passes the wages on as they are, and charges VAT on its own fee alone. */
function payCrew(yacht: Book, date: string, wages: number): void {
  const lines = [
    { description: 'Crew wages and social security', unitPrice: wages, vatRate: 0 },
    { description: 'Payroll administration', unitPrice: PAYROLL_FEE },
  ];
  // The total must agree with the two lines above. With wages of 54,000 and a rate of 20, for
  // example, it is 54,000 + 500 × 1.2 = 54,600.
  const total = round2(wages + PAYROLL_FEE * (1 + TRADERS.crew.vatRate / 100));
  yacht.pay(TRADERS.crew, date, total, { paper: { lines, note: 'Disbursement, outside the scope of VAT' } });
}

function payManager(yacht: Book, management: Book, { day, number }: Month, fee: number): void {
  // Two yachts are billed each month, so Aurelia takes the odd serials and Boreas the even ones: 1
  // and 2 in January, 5 and 6 in March. The number follows from the month alone, whatever the
  // order of the calls, but a third yacht would need another formula.
  const serial = 2 * number - (yacht.company === 'aurelia' ? 1 : 0);
  const terms = { ...REVERSE_CHARGE, number: ownNumber('MYM', day(1), serial) };
  const invoice = yacht.invoice(TRADERS.manager, day(1), fee, terms);
  // The transfer takes the invoice made on the 1st and quotes its number, so the invoice has to
  // exist before the money is sent on the 6th.
  yacht.send(management, day(6), fee, `Management fee, invoice ${invoice.number}`, [invoice]);
}

/** The year's charters, in the order of their invoices. */
export const CHARTERS = [
  { month: 5, day: 8, fee: 106_200, from: 'broker' },
  { month: 6, day: 8, fee: 82_600, from: 'broker' },
  { month: 7, day: 8, fee: 94_400, from: 'broker' },
  { month: 7, day: 19, fee: 96_000, from: 'overseas' },
  { month: 8, day: 8, fee: 106_200, from: 'broker' },
  { month: 8, day: 19, fee: 96_000, from: 'overseas' },
  { month: 9, day: 8, fee: 82_600, from: 'broker' },
] as const;

function charter(yacht: Book, date: string, { fee, from }: (typeof CHARTERS)[number], serial: number): void {
  const isOverseas = from === 'overseas';
  // The account decides the currency of the invoice below, so the fee is billed in the currency in
  // which it arrives.
  const account = isOverseas ? ACCOUNTS.aurelia.dollars : yacht.main;
  const buyer = CHARTERERS[from];
  const number = ownNumber('AY', date, serial);
  // When the charter isn't overseas the last spread is of `false`, which adds no fields, so no VAT
  // rate is set here.
  const terms = { buyer, number, currency: account.currency, ...(isOverseas && OUTSIDE_THE_EU) };
  // The invoice is dated nine days before the money: a fee paid on 8 July is invoiced on 29 June.
  // The number takes its year from the payment, which agrees as long as no charter is paid in
  // early January.
  const invoice = yacht.invoice(TRADERS.aurelia, addDays(date, -9), fee, terms);
  // The broker is known by his IBAN, while an overseas payment carries a transfer type and no
  // account of the payer.
  const payer = isOverseas ? { type: 'SWIFT_INCOMING' } : { partnerAccount: CHARTERERS.broker.iban };
  const narrative = `Charter fee, invoice ${invoice.number}`;
  yacht.add({ date, amount: fee, partnerName: buyer.name, narrative, papers: [invoice], ...payer }, account);
}

function aureliaSeason(yacht: Book, { day, number }: Month): void {
  const { captain, stewardess } = CARDS.aurelia;
  // The serial is the place in the whole list and not in the month, so the loop skips the other
  // months rather than filtering first. The charter of 19 July stands fourth and gets serial 4,
  // the number that the budget's calendar also works out.
  for (const [index, booked] of CHARTERS.entries()) {
    if (booked.month !== number) continue;
    charter(yacht, day(booked.day), booked, index + 1);
    // The fee arrives on the 19th, so the dollars are there when 88,000 of the 96,000 are moved on
    // the 23rd.
    if (booked.from === 'overseas') yacht.move(ACCOUNTS.aurelia.dollars, yacht.main, day(23), 88_000, 0.9214);
  }
  yacht.pay(TRADERS.fuel, day(21), yacht.about(19_400, day(21)));
  yacht.pay(TRADERS.agent, day(17), yacht.about(2_350, day(17)), {}, REVERSE_CHARGE);
  yacht.buy(stewardess, TRADERS.provisions, day(11), yacht.about(1_480, day(11)));
  yacht.buy(captain, TRADERS.konoba, day(15), yacht.about(340, day(15)));
  yacht.add({ date: day(13), amount: -1_500, card: captain.last4, narrative: 'ATM Withdrawal Riva SPLIT HR' });
}

function aurelia({ aurelia: yacht, management }: Books, month: Month): void {
  const { day, number, inSeason, opensQuarter } = month;
  const { dollars, pounds } = ACCOUNTS.aurelia;
  const { captain, stewardess } = CARDS.aurelia;
  payManager(yacht, management, month, 7_500);
  yacht.pay(TRADERS.marina, day(5), yacht.about(inSeason ? 13_800 : 7_900, day(5)));
  // Only 2,000 of the wages goes through `about`; the 52,000 or 39,000 is the same in each month
  // of its season.
  payCrew(yacht, day(25), yacht.about(2_000, day(25)) + (inSeason ? 52_000 : 39_000));
  yacht.pay(TRADERS.telecom, day(10), 2_890, {}, REVERSE_CHARGE);
  yacht.pay(TRADERS.chandler, day(14), yacht.about(3_100, day(14)));
  yacht.buy(stewardess, TRADERS.provisions, day(4), yacht.about(inSeason ? 1_900 : 620, day(4)));
  yacht.buy(stewardess, TRADERS.provisions, day(20), yacht.about(inSeason ? 1_650 : 540, day(20)));
  yacht.buy(captain, number % 2 ? TRADERS.taxi : TRADERS.restaurant, day(23), yacht.about(115, day(23)));
  // In season there is fuel every month. Out of season it is bought in January, April and October
  // only, at the lower figure.
  if (inSeason || opensQuarter) yacht.pay(TRADERS.fuel, day(9), yacht.about(inSeason ? 24_500 : 8_200, day(9)));
  if (inSeason) aureliaSeason(yacht, month);
  // The budget's yard line is dated in these same three months, so a change here needs one there.
  if ([11, 2, 3].includes(number))
    yacht.pay(TRADERS.shipyard, day(18), yacht.about(58_000, day(18)), { paper: REVERSE_CHARGE });
  if (number === 4) yacht.buy(stewardess, TRADERS.outfitter, day(16), yacht.about(2_700, day(16)));
  // What follows happens once a quarter. A monthly payment belongs above this line.
  if (!opensQuarter) return;
  // The pounds must be there before the premium falls due on the 12th: 19,000 at 0.8532 comes to
  // 16,210.80, enough for the 16,150 and the fee of 18.
  yacht.move(yacht.main, pounds, day(7), 19_000, 0.8532);
  yacht.pay(TRADERS.insurer, day(12), 16_150, { account: pounds, fee: 18 }, INSURANCE);
  yacht.pay(TRADERS.charts, day(16), 1_140, { account: dollars, fee: 22 }, OUTSIDE_THE_EU);
  yacht.pay(TRADERS.auditor, day(22), 2_124);
}

function boreas({ boreas: yacht, management }: Books, month: Month): void {
  const { day, number, inSeason, opensQuarter } = month;
  const { refit } = ACCOUNTS.boreas;
  payManager(yacht, management, month, 4_200);
  payCrew(yacht, day(25), yacht.about(900, day(25)) + 17_500);
  yacht.buy(CARDS.boreas.captain, TRADERS.palmaMarket, day(12), yacht.about(inSeason ? 880 : 310, day(12)));
  if (inSeason) yacht.pay(TRADERS.fuel, day(16), yacht.about(6_400, day(16)));
  if (number === 2) yacht.pay(TRADERS.shipyard, day(20), yacht.about(44_000, day(20)), { account: refit, paper: {} });
  // Only the berth and the saving for the refit follow, once a quarter. Four moves of 12,000 put
  // 48,000 a year into the account that pays the yard in February.
  if (!opensQuarter) return;
  yacht.pay(TRADERS.marina, day(8), yacht.about(11_700, day(8)));
  yacht.move(yacht.main, refit, day(3), 12_000);
}

function ashore({ holding, management, personal }: Books, { day, number, opensQuarter }: Month): void {
  management.pay(TRADERS.landlord, day(3), 3_360);
  holding.pay(TRADERS.landlord, day(4), 1_080);
  personal.buy(CARDS.personal.owner, TRADERS.restaurant, day(14), personal.about(260, day(14)), { paper: null });
  if (number % 2) management.buy(CARDS.management.manager, TRADERS.taxi, day(18), management.about(95, day(18)));
  if (!opensQuarter) return;
  holding.pay(TRADERS.auditor, day(22), 3_186);
  const lines = [{ description: 'Crew placement, one quarter', unitPrice: 19_800 }];
  // The spread makes a new object, so the lines of this invoice don't end up in the shared
  // constant.
  management.pay(TRADERS.crew, day(27), 19_800, {}, { ...REVERSE_CHARGE, lines });
}

/** Writes the whole month that begins on `first`. */
export function writeMonth(books: Books, first: string): void {
  const month = monthFrom(first);
  for (const write of [aurelia, boreas, ashore]) write(books, month);
  // Goes over every book, including those that the three writers above touch only now and then, so
  // each one shows a fee each month.
  for (const book of Object.values(books)) {
    book.add({ date: month.day(28), amount: -35, type: 'FEE', narrative: 'Monthly account fee' });
  }
}
