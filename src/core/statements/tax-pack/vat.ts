/** One jurisdiction's VAT: its figures, and the worksheet of its return. */

import { EU, lookupVatCountry } from '#core/vat/law/countries';
import { selfAssessedOn } from '#core/vat/summary';
import { accumulate, emptyVatGroup, sumRows, type VatBucket, type VatRow } from '#core/vat/summary/compute';
import { sumBy, unique } from '#shared/collections';
import { round2 } from '#shared/money';
import { bucketCurrencies, buildVatReturn, type VatReturnWorksheet } from '../vat-return';
import type { PlacedDocument } from './entries';
import type { TaxPackVat, TaxPackVatSide, VatPosition } from './records';

function currencyOfClaim(row: VatRow): string {
  return row.currency || 'EUR';
}

function sideOf(rows: readonly VatRow[]): TaxPackVatSide {
  const group = emptyVatGroup();
  for (const row of rows) accumulate(group, row);
  const { totalTaxable: taxable, totalTax: tax, invoiceCount: count, buckets: byRate } = group;
  return { taxable, tax, count, byRate };
}

function claimsOf(purchases: readonly VatRow[]): Pick<VatPosition, 'claimable' | 'claimablePending'> {
  const inState = (state: string) => purchases.filter((row) => row.vatClaimStatus === state);
  return {
    claimable: round2(sumBy(inState('claimable'), (row) => row.vatClaimable ?? 0)),
    claimablePending: round2(sumBy(inState('pending'), (row) => row.vatClaimableEligible ?? row.vatClaimable ?? 0)),
  };
}

function taxIn(buckets: readonly VatBucket[], currency: string): number {
  return round2(sumBy(buckets, (bucket) => (bucket.currency === currency ? bucket.tax : 0)));
}

function rowsOf(documents: readonly PlacedDocument[], bucket: VatRow['bucket']): VatRow[] {
  return documents.flatMap(({ row }) => (row.bucket === bucket ? row : []));
}

/** The VAT charged on the documents `registered` in a country, and what the company owes and deducts on those `filed` there. */
export function vatOf(registered: readonly PlacedDocument[], filed: readonly PlacedDocument[]): TaxPackVat {
  const output = sideOf(rowsOf(registered, 'output'));
  const input = sideOf(rowsOf(registered, 'input'));
  const purchases = rowsOf(filed, 'input');
  const claimed = purchases.filter((row) => row.vatClaimable || row.vatClaimableEligible);
  const buckets = [...output.byRate, ...input.byRate];
  const currencies = unique(buckets.map((bucket) => bucket.currency));
  const owed = selfAssessedOn(purchases);
  const charged = currencies.filter((currency) => taxIn(buckets, currency) !== 0);
  const shown = unique([...charged, ...currencies, ...claimed.map(currencyOfClaim), ...Object.keys(owed)]);
  const positions = shown.map((currency) => ({
    currency,
    output: round2(taxIn(output.byRate, currency) + (owed[currency] ?? 0)),
    selfAssessed: owed[currency],
    input: taxIn(input.byRate, currency),
    ...claimsOf(claimed.filter((row) => currencyOfClaim(row) === currency)),
  }));
  return { output, input, ...claimsOf(purchases), currencies, positions };
}

/** Only for a member state whose documents are all in one currency. */
export function returnOf(
  country: string,
  documents: readonly PlacedDocument[],
  { from, to, home }: { from: string; to: string; home: string | null },
): VatReturnWorksheet | null {
  if (!EU.has(country)) return null;
  const summaryOf = (place: 'country' | 'filedIn') => {
    const rows = documents.flatMap((document) => (document[place] === country ? document.row : []));
    return { rows, summary: { from, to, needsDate: 0, ...sumRows(rows, home) } };
  };
  const currencies = bucketCurrencies(summaryOf('country').summary);
  if (currencies.length > 1) return null;
  const currency = currencies[0] ?? lookupVatCountry(country)?.currency ?? 'EUR';
  const { rows, summary } = summaryOf('filedIn');
  return buildVatReturn(summary, country, currency, selfAssessedOn(rows)[currency]);
}
