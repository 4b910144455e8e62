/** The charters for which money may have come, by the calendar and our own invoices. All sums are in hundredths. */
import { apaOf, periodsOf } from '#core/budget/store';
import type { DocumentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { ownSaleFinder } from '#core/vat/company-identity';
import { ratesOn } from '#core/vat/law/rates';
import { getVatProfile } from '#core/vat/profile';
import { bpOf } from '#shared/budget/engine/exact';
import { USUAL_COMMISSION_BP } from '#shared/budget/rules/advance-and-stock';
import { unique } from '#shared/collections';
import { toCents } from '#shared/money';
import { parseJson, record } from '#shared/values';
import type { Owed } from '../../owed';
import { toldSince } from '../../sent';

/** Percent. No state taxes charters at less, and more rates would only fit more money by chance. */
const LOWEST_VAT = 12;

export interface Charter {
  /** Without VAT. */
  fee: number;
  /** At which it may bear VAT, and so may the commission. */
  vatRates: number[];
  /** With VAT, at each rate that may have been charged. */
  prices: number[];
  /** The broker's part of the fee, as agreed or as is usual. */
  commission: number;
  /** What the charterer paid in for the yacht to spend. */
  advances: number[];
  isOff: boolean;
  /** Who has booked it. */
  broker?: string | null;
}

export const withVat = (minor: number, rate: number) => Math.round(minor * (1 + rate / 100));

function vatRatesOf(mcId: number): number[] {
  const rates = getVatProfile(mcId).registrations.flatMap(({ country }) => ratesOn(country)?.all ?? []);
  return unique([0, ...rates.filter((rate) => rate >= LOWEST_VAT)]);
}

export function chartersPlanned({ mcId, currency }: Owed): Charter[] {
  const vatRates = vatRatesOf(mcId);
  const advances = apaOf(mcId).filter(({ body }) => (body.currency || 'EUR') === currency);
  return periodsOf(mcId).flatMap(({ qzid, body: { kind, status, ends_on, charter, ...period } }) => {
    const agreedIn = charter?.currency ?? period.currency ?? currency;
    const fee = charter?.fee_minor ?? period.fee_minor;
    if (kind !== 'charter' || ends_on < toldSince() || agreedIn !== currency || !fee) return [];
    const received = advances.flatMap(({ body }) => (body.period === qzid && body.received) || []);
    return {
      fee,
      vatRates,
      prices: vatRates.map((rate) => withVat(fee, rate)),
      commission: bpOf(fee, charter?.commission_bp || USUAL_COMMISSION_BP),
      advances: received.map(({ minor }) => minor),
      isOff: status === 'cancelled',
      broker: charter?.broker?.name,
    };
  });
}

/**
 * The charters for which we have sent invoices, as not everybody keeps the fees in the calendar. Only invoices over at least the smallest
 * payment that came (`least`) can be short of something.
 */
export function chartersInvoiced({ mcId, currency }: Owed, least: number): Charter[] {
  const scope = scopeSql(mcId);
  const invoices = sql<Pick<DocumentRow, 'managed_client_id' | 'document_type' | 'parsed_json'> & { price: number }>(`
    SELECT managed_client_id, document_type, parsed_json, round(total * 100) AS price FROM parsed_invoices
    WHERE ${scope.sql} AND document_type = 'invoice' AND currency = ? AND issue_date >= ? AND price >= ?
  `).all(...scope.args, currency, toldSince(), least);
  const isOwnSale = ownSaleFinder();
  const vatRates = vatRatesOf(mcId);
  return invoices.flatMap(({ price, ...document }) => {
    if (!isOwnSale({ ...document, direction: null })) return [];
    const { subtotal } = record(parseJson(document.parsed_json));
    const fee = typeof subtotal === 'number' ? toCents(subtotal) : price;
    const commission = bpOf(fee, USUAL_COMMISSION_BP);
    return { fee, vatRates, prices: [price], commission, advances: [], isOff: false };
  });
}
