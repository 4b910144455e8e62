/** What is filed from a period's documents: the returns, the refund claims and the EC sales list. */
import { groupsOf, sumBy, unique } from '#shared/collections';
import { round2 } from '#shared/money';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { type DeterminationLine, REFUND_ROUTES, type VatDetermination } from '../determinations';
import { refundRoute } from '../law/refund-routes';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import type { VatProfile } from '../profile/record';
import {
  type EcSaleEntry,
  MISSING,
  type Period,
  RETURN_LINES,
  type RefundClaim,
  type ReturnDraft,
  type ReturnLineCode,
  type RunDocument,
} from './record';

/** What one line of a document adds to one line of a return. */
interface Posting {
  country: string;
  code: ReturnLineCode;
  net: number;
  vat: number;
}

const SIGN_IN_NET_DUE = { output: 1, input: -1, info: 0 };

function documentIds(entries: { invoiceId: number }[]): number[] {
  return unique(entries.map(({ invoiceId }) => invoiceId)).sort((a, b) => a - b);
}

function untaxedSaleCode({ placeRule, treatment, placeOfSupply }: DeterminationLine): ReturnLineCode | null {
  if (placeRule === 'art. 138') return 'SUP_EU_GOODS';
  if (treatment === 'reverse_charge' && isEuVatArea(placeOfSupply)) return 'SUP_EU_SERVICES';
  if (treatment === 'exempt_with_credit') return 'SUP_EXEMPT_CREDIT';
  return treatment === 'outside_scope' ? 'SUP_OUTSIDE' : null;
}

function salePostings(line: DeterminationLine, home: string | null): Posting[] {
  const { treatment, recoveryCountry, net, vat } = line;
  if (treatment === 'taxable' && recoveryCountry) return [{ country: recoveryCountry, code: 'OUT_SALES', net, vat }];
  const code = untaxedSaleCode(line);
  return home && code ? [{ country: home, code, net, vat: 0 }] : [];
}

function purchasePostings(line: DeterminationLine): Posting[] {
  const { recovery, recoveryCountry: country, treatment, net, selfAssessed, recoverable } = line;
  if (recovery !== 'return' || !country) return [];
  if (selfAssessed !== 0) {
    return [
      { country, code: treatment === 'intra_eu_acquisition' ? 'OUT_ICA' : 'OUT_RC', net, vat: selfAssessed },
      { country, code: 'IN_SELF', net, vat: recoverable },
    ];
  }
  return recoverable === 0
    ? []
    : [{ country, code: treatment === 'import' ? 'IN_IMPORT' : 'IN_DOMESTIC', net, vat: recoverable }];
}

function linesAndNetDue(postings: (Posting & { invoiceId: number })[]): Pick<ReturnDraft, 'lines' | 'netDue'> {
  const byCode = Map.groupBy(postings, ({ code }) => code);
  const lines: ReturnDraft['lines'] = [];
  let netDue = 0;
  for (const { code, label, cite, side } of RETURN_LINES) {
    const posted = byCode.get(code);
    if (!posted) continue;
    const net = round2(sumBy(posted, (posting) => posting.net));
    const vat = round2(sumBy(posted, (posting) => posting.vat));
    lines.push({ code, label, net, vat, documents: documentIds(posted), cite });
    netDue += SIGN_IN_NET_DUE[side] * vat;
  }
  return { lines, netDue: round2(netDue) };
}

/** One for each country and currency. A document that is unread or still to check counts in none. */
export function returnDrafts(documents: VatDetermination[], profile: VatProfile, { from, to }: Period): ReturnDraft[] {
  const vatNumbers = new Map(
    profile.registrations.map(({ country, vatNumber }) => [vatCountryOf(country) ?? country, vatNumber]),
  );
  const [firstRegistered = null] = vatNumbers.keys();
  const home = profile.establishment ?? firstRegistered;
  const postings = documents
    .filter(({ status }) => status !== 'review' && status !== 'not-read')
    .flatMap(({ invoiceId, currency, direction, lines }) =>
      lines
        .flatMap((line) => (direction === 'sale' ? salePostings(line, home) : purchasePostings(line)))
        .map((posting) => ({ ...posting, invoiceId, currency: currency ?? MISSING })),
    );
  return groupsOf(postings, ({ country, currency }) => [country, currency])
    .map((posted) => {
      const [{ country, currency }] = posted;
      return { country, vatNumber: vatNumbers.get(country) ?? null, currency, from, to, ...linesAndNetDue(posted) };
    })
    .sort((a, b) => compareText(a.country, b.country) || compareText(a.currency, b.currency));
}

function refundableLines({ invoiceId, status, currency, date, lines }: VatDetermination, from: string) {
  if (status !== 'refund' && status !== 'claimable') return [];
  return lines.flatMap(({ recoverable, recoveryCountry: country, recovery: route }) =>
    recoverable !== 0 && country && isOneOf(route, REFUND_ROUTES)
      ? [{ invoiceId, country, route, currency: currency ?? MISSING, day: date ?? from, recoverable }]
      : [],
  );
}

/** One for each country, route, currency and year. */
export function refundClaims(documents: VatDetermination[], profile: VatProfile, { from }: Period): RefundClaim[] {
  const refundable = documents.flatMap((document) => refundableLines(document, from));
  return groupsOf(refundable, ({ country, route, currency, day }) => [country, route, currency, day.slice(0, 4)])
    .map((lines) => {
      const [{ country, route, currency }] = lines;
      const terms = refundRoute(country, profile.establishment);
      const vat = round2(sumBy(lines, (line) => line.recoverable));
      const minimum = terms.minimumPeriod ?? terms.minimumAnnual;
      const belowMinimum = minimum?.currency === currency && vat < minimum.amount;
      const shortfall = belowMinimum
        ? ` Below the minimum of ${minimum.amount} ${currency} for a period claim — it can be claimed with the year.`
        : '';
      // A claim year need not be the calendar year: the British one ends in June.
      const [deadline = null] = lines.flatMap(({ day }) => terms.deadlineFor(day) ?? []).sort();
      const conditions = terms.conditions + shortfall;
      return {
        country,
        route,
        currency,
        vat,
        documents: documentIds(lines),
        deadline,
        belowMinimum,
        conditions,
        cite: terms.citation,
      };
    })
    .sort((a, b) => compareText(a.country, b.country));
}

/** One for each customer, kind of supply and currency. */
export function ecSalesList(documents: RunDocument[]): EcSaleEntry[] {
  const sales = documents.flatMap(({ ecSale, currency, invoiceId }) =>
    ecSale ? [{ ...ecSale, currency: currency ?? MISSING, invoiceId }] : [],
  );
  return groupsOf(sales, ({ customerVat, kind, currency }) => [customerVat, kind, currency]).map((sold) => {
    const [{ customerVat, country, kind, currency }] = sold;
    const net = round2(sumBy(sold, (sale) => sale.net));
    return { customerVat, country, net, kind, currency, documents: sold.map(({ invoiceId }) => invoiceId) };
  });
}
