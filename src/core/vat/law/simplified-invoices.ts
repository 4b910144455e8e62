import { aboutEuros, round2 } from '#shared/money';
import { plainAmount } from '#shared/written-money';
import { abs, isFigure } from '../amounts';
import type { FiscalDocument } from '../document';
import type { Nature } from '../natures';
import { C, type Citation, cite } from './citations';
import type { CountryInput } from './countries';
import { vatTerritoryOf } from './territories';

/** The highest total up to which a receipt does in place of a full VAT invoice. */
export interface SimplifiedInvoiceLimit {
  amount: number;
  currency: string;
  citation: string;
  note?: string;
  /** The limit is for the amount without VAT. */
  withoutVat?: true;
  /** Nothing can be deducted by one that lacks the customer's VAT number, as most till receipts do. */
  namesCustomer?: true;
  /** A higher limit, for documents that hold nothing but this. */
  higher?: { amount: number; natures: readonly Nature[] };
  /** False for the EU default, which stands in where the national limit is not in the table. */
  confirmed: boolean;
}

const SIMPLIFIED: Readonly<Record<string, Omit<SimplifiedInvoiceLimit, 'confirmed'>>> = {
  DE: { amount: 250, currency: 'EUR', citation: '§ 33 UStDV (Kleinbetragsrechnung)' },
  AT: { amount: 400, currency: 'EUR', citation: '§ 11(6) UStG (Kleinbetragsrechnung)' },
  FR: {
    amount: 150,
    currency: 'EUR',
    citation: 'CGI ann. II art. 242 nonies A II',
    note: 'The limit is €150 excluding VAT.',
    withoutVat: true,
  },
  IT: {
    amount: 400,
    currency: 'EUR',
    citation: 'DPR 633/72 art. 21-bis (fattura semplificata)',
    namesCustomer: true,
  },
  ES: {
    amount: 400,
    currency: 'EUR',
    citation: 'RD 1619/2012 art. 4 (factura simplificada)',
    note: 'Up to €3,000 for restaurants, passenger transport and other listed activities.',
    namesCustomer: true,
    higher: { amount: 3000, natures: ['restaurant', 'passenger_transport'] },
  },
  NL: { amount: 100, currency: 'EUR', citation: 'Wet OB art. 35a (vereenvoudigde factuur)' },
  CZ: { amount: 10000, currency: 'CZK', citation: '§ 30 zákon o DPH (zjednodušený daňový doklad)' },
  PL: {
    amount: 450,
    currency: 'PLN',
    citation: 'art. 106e ust. 5 pkt 3 ustawa o VAT',
    note: 'A till receipt with the buyer’s NIP up to PLN 450 or €100.',
    namesCustomer: true,
  },
  RO: { amount: 100, currency: 'EUR', citation: 'Codul fiscal art. 319(12)' },
  FI: { amount: 400, currency: 'EUR', citation: 'AVL 209 f § (yksinkertaistettu laskumerkintä)' },
  SE: { amount: 4000, currency: 'SEK', citation: 'ML 17 kap. 25 § (förenklad faktura)' },
  DK: { amount: 3000, currency: 'DKK', citation: 'Momsbekendtgørelsen § 67 (forenklet faktura)' },
  PT: {
    amount: 100,
    currency: 'EUR',
    citation: 'CIVA art. 40 (fatura simplificada)',
    note: 'Up to €1,000 for sales of goods to private persons by retailers.',
    namesCustomer: true,
  },
  GB: { amount: 250, currency: 'GBP', citation: 'VAT Regulations 1995 reg. 16 (simplified invoice)' },
  CH: {
    amount: 400,
    currency: 'CHF',
    citation: 'MWSTG art. 26 Abs. 3 (Kassenzettel)',
    note: 'A receipt without the customer’s name up to CHF 400.',
  },
};

const EU_DEFAULT: SimplifiedInvoiceLimit = {
  amount: 100,
  currency: 'EUR',
  citation: 'Dir. 2006/112/EC arts. 220a, 238',
  note: 'The EU default — the national limit is not encoded.',
  confirmed: false,
};

export function simplifiedInvoiceLimit(country: CountryInput): SimplifiedInvoiceLimit | null {
  const territory = vatTerritoryOf(country);
  if (!territory) return null;
  const national = SIMPLIFIED[territory.country];
  if (national) return { ...national, confirmed: true };
  return territory.area === 'EU' ? EU_DEFAULT : null;
}

/** The highest limit that the directive allows (art. 238), in euros. */
const SMALL = 400;

/** So small that what is lost on it is told, and not asked about. */
export function isSmallPaper({ total, currency }: Pick<FiscalDocument, 'total' | 'currency'>): boolean {
  return isFigure(total) && Math.abs(total) <= aboutEuros(SMALL, currency);
}

function amountFor({ amount, higher }: SimplifiedInvoiceLimit, natures: readonly Nature[]): number {
  const isListed = natures.length > 0 && natures.every((nature) => higher?.natures.includes(nature));
  return higher && isListed ? higher.amount : amount;
}

/**
 * Why a receipt from this country is too large to deduct on, or null when it is not.
 * A total in another currency than the limit's is never converted, and so never too large.
 */
export function receiptAboveLimit(
  country: string,
  receipt: Pick<FiscalDocument, 'total' | 'vatAmount' | 'currency'>,
  natures: readonly Nature[] = [],
): { reason: string; citation: Citation } | null {
  const limit = simplifiedInvoiceLimit(country);
  if (!limit) return null;
  const amount = amountFor(limit, natures);
  const total = round2(abs(receipt.total) - (limit.withoutVat ? abs(receipt.vatAmount) : 0));
  if (total <= amount) return null;
  if (receipt.currency && receipt.currency.toUpperCase() !== limit.currency) return null;

  const measured = `${plainAmount(total, receipt.currency ?? null)}${limit.withoutVat ? ' without VAT' : ''}`;
  const opening = `A simplified invoice (receipt) of ${measured} is above`;
  if (!limit.confirmed) {
    return {
      reason: `${opening} the EU default limit of €${amount} (${country}’s own limit is not encoded): check whether a full VAT invoice is needed to deduct.`,
      citation: C.art220a,
    };
  }
  const allowed = `Simplified invoices are allowed up to ${amount} ${limit.currency}.`;
  return {
    reason: `${opening} ${country}’s limit of ${amount} ${limit.currency} (${limit.citation}): a full VAT invoice is needed to deduct.`,
    citation: cite(limit.citation, limit.note ? `${allowed} ${limit.note}` : allowed),
  };
}
