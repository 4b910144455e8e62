/** One jurisdiction's VAT: its figures, and the worksheet of its return. */

import { EU, lookupVatCountry } from '#core/vat/law/countries';
import { selfAssessedOn } from '#core/vat/summary';
import { type CountryVatGroup, sumRows, type VatBucket, type VatGroup, type VatRow } from '#core/vat/summary/compute';
import { sumBy, unique } from '#shared/collections';
import { round2 } from '#shared/money';
import { bucketCurrencies, buildVatReturn, type VatReturnWorksheet } from '../vat-return';
import type { PlacedDocument } from './entries';
import type { TaxPackVat, TaxPackVatSide, VatPosition } from './records';

function currencyOfClaim(row: VatRow): string {
  return row.currency || 'EUR';
}

function sideOf(groups: readonly VatGroup[]): TaxPackVatSide {
  return {
    taxable: sumBy(groups, (group) => group.totalTaxable),
    tax: sumBy(groups, (group) => group.totalTax),
    count: sumBy(groups, (group) => group.invoiceCount),
    byRate: groups.flatMap((group) => group.buckets),
  };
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

/** `groups` are the summary's groups of the country: one, or several when the country is not known. */
export function vatOf(groups: readonly CountryVatGroup[], documents: readonly PlacedDocument[]): TaxPackVat {
  const output = sideOf(groups.map((group) => group.output));
  const input = sideOf(groups.map((group) => group.input));
  const purchases = documents.map(({ row }) => row).filter((row) => row.bucket === 'input');
  const claimed = purchases.filter((row) => row.vatClaimable || row.vatClaimableEligible);
  const currencies = unique([...output.byRate, ...input.byRate].map((bucket) => bucket.currency));
  const owed = selfAssessedOn(purchases);
  const positions = unique([...currencies, ...claimed.map(currencyOfClaim)]).map((currency) => ({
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
