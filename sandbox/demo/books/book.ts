/** One company's bank history while it is being written, with the papers that belong to each row. */
import { createHash } from 'node:crypto';
import { BUYERS, type Party, type Supplier } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import type { NewCard, NewRow } from '#sandbox/portal/records';
import { addDays, pad2 } from '#shared/days';
import { round2 } from '#shared/money';
import { stripAccents } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { DEMO_COMPANIES, type DemoCompanyName } from '../people';
import { ACCOUNTS, type DemoAccount } from './accounts';

/** The share of everyday payments whose paper never arrived. */
const LOST = { invoice: 0.05, receipt: 0.16 };

/** Above this a till slip is no VAT invoice, so the crew asks for a full one. */
const SLIP_LIMIT = { FR: 150, elsewhere: 100 };

export interface Entry extends NewRow {
  /** The documents that are linked to it. A final invoice follows its pro forma. */
  papers?: SampleFacts[];
  note?: string;
}

/** What a story changes of an everyday payment. `paper` is null when there is none, and never gets lost. */
export interface Twist extends Partial<Omit<Entry, 'account'>> {
  account?: DemoAccount;
  paper?: SampleFacts | null;
}

/** A number from 0 up to 1 that depends only on its arguments, so a past day reads the same whenever it is made. */
export function chance(...about: (string | number)[]): number {
  return createHash('sha256').update(about.join('|')).digest().readUInt32BE() / 2 ** 32;
}

/** A time of the working day. */
export function timeOf(...about: string[]): string {
  const minutes = Math.floor(chance('time', ...about) * 600);
  return `${pad2(8 + Math.floor(minutes / 60))}:${pad2(minutes % 60)}`;
}

export function townOf({ address }: Party): string {
  return /\p{Lu}\p{Ll}+/u.exec(address?.split(', ')[1] ?? '')?.[0] ?? '';
}

/** As a card terminal names a shop: without accents or legal form, then the town and the country. */
function terminalName(vendor: Supplier): string {
  const shop = vendor.name.replace(/ (SARL|SAS|Ltd|Inc\.)$/, '');
  return stripAccents(`${shop} ${townOf(vendor).toUpperCase()} ${vendor.countryCode}`);
}

export class Book {
  readonly company: DemoCompanyName;
  readonly name: string;
  readonly main: DemoAccount;
  readonly entries: Entry[] = [];
  /** Documents that have arrived and are linked to nothing. */
  readonly loosePapers: SampleFacts[] = [];

  constructor(company: DemoCompanyName) {
    this.company = company;
    this.name = DEMO_COMPANIES[company].name;
    this.main = ACCOUNTS[company].main;
  }

  get party(): Party {
    return isKeyOf(this.company, BUYERS) ? BUYERS[this.company] : { name: this.name };
  }

  /** An amount within a quarter of the usual one. */
  about(usual: number, date: string): number {
    return round2(usual * (0.75 + chance('amount', this.company, usual, date) / 2));
  }

  add(entry: Omit<Entry, 'account'>, account = this.main): void {
    this.entries.push({ time: timeOf(entry.date, String(entry.amount)), ...entry, account: account.number });
  }

  /** The supplier's invoice to this company. */
  invoice(vendor: Supplier, date: string, total: number, facts: SampleFacts = {}): SampleFacts {
    const serial = 1000 + Math.floor(chance('number', this.company, vendor.name, date, total) * 9000);
    return { vendor, buyer: this.party, date, total, number: `${date.slice(0, 4)}-${serial}`, ...facts };
  }

  /** What the shop hands over for a card payment. */
  tillPaper(vendor: Supplier, date: string, total: number, facts: SampleFacts = {}): SampleFacts {
    const limit = vendor.countryCode === 'FR' ? SLIP_LIMIT.FR : SLIP_LIMIT.elsewhere;
    return this.invoice(vendor, date, total, { type: total > limit ? 'invoice' : 'receipt', ...facts });
  }

  /** A transfer that pays an invoice of a few days earlier. */
  pay(vendor: Supplier, date: string, total: number, twist: Twist = {}, terms: SampleFacts = {}): void {
    const { account = this.main, paper, ...rest } = twist;
    const invoice = this.invoice(vendor, addDays(date, -4), total, { currency: account.currency, ...terms, ...paper });
    const isLost = paper === undefined ? chance('lost', vendor.name, date, total) < LOST.invoice : paper === null;
    const payment = {
      date,
      amount: -total,
      partnerName: vendor.name,
      partnerAccount: vendor.iban ?? undefined,
      narrative: `${vendor.sells.description}, invoice ${invoice.number}`,
      type: account.currency === 'EUR' ? undefined : 'SWIFT_OUTGOING',
    };
    this.add({ ...payment, papers: isLost ? [] : [invoice], ...rest }, account);
  }

  /** A card payment and its till slip. */
  buy(card: NewCard, vendor: Supplier, date: string, total: number, { paper, account, ...rest }: Twist = {}): void {
    const receipt = this.tillPaper(vendor, date, total, { ...paper });
    const isLost = paper === undefined ? chance('lost', vendor.name, date, total) < LOST.receipt : paper === null;
    const narrative = `Purchases & Services ${terminalName(vendor)}`;
    this.add({ date, amount: -total, card: card.last4, narrative, papers: isLost ? [] : [receipt], ...rest }, account);
  }

  /** Both sides of a transfer to another demo company. An invoice is paid to its IBAN, funding inside the bank. */
  send(to: Book, date: string, amount: number, narrative: string, papers: SampleFacts[] = []): void {
    const known = papers.length > 0 ? 'iban' : 'number';
    const both = { date, time: '07:30', narrative, papers, type: 'INTERNAL' };
    this.add({ ...both, amount: -amount, partnerName: to.name, partnerAccount: to.main[known] });
    to.add({ ...both, amount, partnerName: this.name, partnerAccount: this.main[known] });
  }

  /** Both sides of a move between the company's own accounts; at a `rate`, an exchange. */
  move(from: DemoAccount, to: DemoAccount, date: string, amount: number, rate?: number): void {
    const kind = rate ? 'EXCHANGE' : 'INTERNAL';
    const narrative = rate ? `Exchange ${from.currency} to ${to.currency}` : 'Transfer own funds';
    const both = { date, time: '07:45', narrative, raw: rate ? { isExchange: true, rate } : undefined };
    this.add({ ...both, amount: -amount, type: `${kind}_OUTGOING`, partnerAccount: to.number }, from);
    this.add(
      { ...both, amount: round2(amount * (rate ?? 1)), type: `${kind}_INCOMING`, partnerAccount: from.number },
      to,
    );
  }
}

export type Books = Record<DemoCompanyName, Book>;
