/** One jurisdiction's VAT: its figures, and the worksheet of its return. */

import { EU } from '#core/vat/law/countries';
import { type Filings, positionsOf } from '#core/vat/runs/filings';
import { accumulate, emptyVatGroup, type VatBucket, type VatRow } from '#core/vat/summary/compute';
import { sumBy, unique } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { buildVatReturn, type VatReturnWorksheet } from '../vat-return';
import type { PlacedDocument } from './entries';
import type { TaxPackVat, TaxPackVatSide } from './records';

/**
 * Adds the rows one by one into a group made fresh for this call. What accumulate returns is not
 * used: it changes the group in place, so a shared group would carry figures from one side to the
 * other.
 */
function sideOf(rows: readonly VatRow[]): TaxPackVatSide {
  const group = emptyVatGroup();
  for (const row of rows) accumulate(group, row);
  const { totalTaxable: taxable, totalTax: tax, invoiceCount: count, buckets: byRate } = group;
  return { taxable, tax, count, byRate };
}

/**
 * A bucket in another currency adds 0. The rounding comes once, after the sum, so that small
 * remainders of single buckets are not rounded away one by one.
 */
function taxIn(buckets: readonly VatBucket[], currency: string): number {
  return roundMoney(
    sumBy(buckets, (bucket) => (bucket.currency === currency ? bucket.tax : 0)),
    currency,
  );
}

/**
 * The empty array makes flatMap drop a document whose row belongs to the other bucket.
 */
function rowsOf(documents: readonly PlacedDocument[], bucket: VatRow['bucket']): VatRow[] {
  return documents.flatMap(({ row }) => (row.bucket === bucket ? row : []));
}

/** By currency, the VAT of purchases that wait for a check. */
function pendingOf(purchases: readonly VatRow[]): Map<string, number> {
  // The plain truth test drops an amount of 0 as well as a missing one, so a currency with nothing
  // to claim gets no key in the map.
  const waiting = purchases.filter((row) => row.vatClaimStatus === 'pending' && row.vatClaimableEligible);
  // A row without a currency counts as euros: 10 in EUR and 5 with no currency give 15 under EUR.
  const byCurrency = Map.groupBy(waiting, (row) => row.currency || 'EUR');
  return new Map(
    [...byCurrency].map(([currency, rows]) => [currency, sumBy(rows, (row) => row.vatClaimableEligible ?? 0)]),
  );
}

/** The VAT charged on the documents `registered` in a country, with what the period's run files and reclaims there. */
export function vatOf(
  country: string,
  registered: readonly PlacedDocument[],
  filed: readonly PlacedDocument[],
  filings: Filings,
): TaxPackVat {
  // Both sides come from the registered documents, while the pending VAT further down comes from
  // the filed ones. The two lists are separate arguments and must not be swapped.
  const output = sideOf(rowsOf(registered, 'output'));
  const input = sideOf(rowsOf(registered, 'input'));
  // A Map keeps the last entry of a key, so this lookup relies on one position for each currency.
  const returned = new Map(
    positionsOf(filings.returns.filter((draft) => draft.country === country)).map((position) => [
      position.currency,
      position,
    ]),
  );
  const refunds = filings.refunds.filter((claim) => claim.country === country);
  const pending = pendingOf(rowsOf(filed, 'input'));
  const buckets = [...output.byRate, ...input.byRate];
  const currencies = unique(buckets.map((bucket) => bucket.currency));
  const charged = currencies.filter((currency) => taxIn(buckets, currency) !== 0);
  const claimed = [...returned.keys(), ...refunds.map((claim) => claim.currency), ...pending.keys()];
  // The charged currencies are all among `currencies` too, so they add none and only go to the
  // front. With USD at 0 tax, EUR at 18 and a claim in GBP, the list is EUR, USD, GBP. Currencies
  // known only from a claim come last, yet still get a position.
  const positions = unique([...charged, ...currencies, ...claimed]).map((currency) => {
    const position = returned.get(currency);
    const refund = sumBy(refunds, (claim) => (claim.currency === currency ? claim.vat : 0));
    // Output comes from the run's return and input from the registered documents, so the two need
    // not cover the same papers. Claimable adds refunds to the VAT that the return deducts: 148.50
    // and a refund of 12.50 make 161.00. Without a return in this currency, output is 0 and
    // selfAssessed stays undefined.
    return {
      currency,
      output: position?.output ?? 0,
      selfAssessed: position?.selfAssessed,
      input: taxIn(input.byRate, currency),
      claimable: roundMoney((position?.purchases.vat ?? 0) + refund, currency),
      claimablePending: roundMoney(pending.get(currency) ?? 0, currency),
    };
  });
  // `currencies` holds those of the registered documents, without the ones that occur only in a
  // claim. returnOf counts this list, so a lone claim in a second currency does not stop the
  // worksheet.
  return {
    output,
    input,
    claimable: roundMoney(sumBy(positions, (position) => position.claimable)),
    claimablePending: roundMoney(sumBy(positions, (position) => position.claimablePending)),
    currencies,
    positions,
  };
}

/** Only for a member state whose documents are all in one currency. */
export function returnOf(country: string, { currencies }: TaxPackVat, filings: Filings): VatReturnWorksheet | null {
  // No currency at all passes too: a member state without registered documents still gets a
  // worksheet.
  return EU.has(country) && currencies.length <= 1 ? buildVatReturn(filings, country) : null;
}
