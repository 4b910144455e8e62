/** What is filed from a period's documents: the returns, the refund claims and the EC sales list. */
import { groupsOf, sumBy, unique } from '#shared/collections';
import { addMonths, endOfMonth, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';
import { compareText } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { type DeterminationLine, REFUND_ROUTES, type VatDetermination } from '../determinations';
import { refundRoute } from '../law/refund-routes';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import type { VatFiling, VatProfile, VatRegistration } from '../profile/record';
import {
  type EcSaleEntry,
  type FiledVat,
  MISSING,
  type Period,
  RETURN_LINES,
  type RefundClaim,
  type ReturnDraft,
  type ReturnLineCode,
  type RunDocument,
  UNDECIDED,
} from './record';

/** What one line of a document adds to one line of a return. */
interface Posting {
  country: string;
  code: ReturnLineCode;
  /** In percent. */
  rate: number;
  net: number;
  vat: number;
}

interface DocumentPosting extends Posting {
  invoiceId: number;
  currency: string;
}

type Amounts = Record<'net' | 'vat', number>;

/** What a state's return, or all of them, come to in one currency. */
export interface VatPosition {
  currency: string;
  sales: Amounts;
  /** Owed on purchases under reverse charge, which no invoice charges. */
  selfAssessed: number;
  /** What is deducted, and of which purchases. */
  purchases: Amounts;
  /** The VAT of the sales, with what is self-assessed. */
  output: number;
  netDue: number;
  /** What each state's return comes to. Nobody pays their sum. */
  returns: Pick<ReturnDraft, 'country' | 'netDue' | 'otherFiling'>[];
}

/** All that a period's run files, and what its papers say of it. */
export interface Filings extends Period {
  returns: ReturnDraft[];
  refunds: RefundClaim[];
  /** The sales in the returns, by their rate. */
  salesByRate: ({ country: string; currency: string; rate: number } & Amounts)[];
  /** The documents that count in none of these until they are read or decided. */
  undecided: number;
  /** The part of the returns that the next period's run has too, unless this one's is kept again. */
  inNextRun: ReturnDraft[];
}

const SIGN_IN_NET_DUE = { output: 1, input: -1, info: 0 };
const SIDES = new Map(RETURN_LINES.map(({ code, side }) => [code, side]));

function documentIds(entries: { invoiceId: number }[]): number[] {
  return unique(entries.map(({ invoiceId }) => invoiceId)).sort((a, b) => a - b);
}

/**
 * The return line of a sale without VAT; null if it belongs into none. Only a client within the EU owes the VAT in the company's
 * place. One whose country is not known is taken for such a client.
 */
function untaxedSaleCode({ placeRule, treatment, placeOfSupply }: DeterminationLine): ReturnLineCode | null {
  if (placeRule === 'art. 138') return 'SUP_EU_GOODS';
  if (treatment === 'reverse_charge' && (!placeOfSupply || isEuVatArea(placeOfSupply))) return 'SUP_EU_SERVICES';
  if (treatment === 'exempt_with_credit') return 'SUP_EXEMPT_CREDIT';
  return treatment === 'outside_scope' ? 'SUP_OUTSIDE' : null;
}

function salePostings(line: DeterminationLine, home: string | null): Posting[] {
  const { treatment, recoveryCountry, net, vat } = line;
  if (treatment === 'taxable' && recoveryCountry) {
    return [{ country: recoveryCountry, code: 'OUT_SALES', rate: line.rate ?? 0, net, vat }];
  }
  const code = untaxedSaleCode(line);
  return home && code ? [{ country: home, code, rate: 0, net, vat: 0 }] : [];
}

function purchasePostings(line: DeterminationLine): Posting[] {
  const { recovery, recoveryCountry: country, treatment, net, selfAssessed, recoverable } = line;
  if (recovery !== 'return' || !country) return [];
  const posting = (code: ReturnLineCode, vat: number) => ({ country, code, rate: line.rate ?? 0, net, vat });
  if (selfAssessed !== 0) {
    const ofGoods = { intra_eu_acquisition: 'OUT_ICA', import: 'OUT_IMPORT' } as const;
    const code = isKeyOf(treatment, ofGoods) ? ofGoods[treatment] : 'OUT_RC';
    return [posting(code, selfAssessed), posting('IN_SELF', recoverable)];
  }
  return recoverable === 0 ? [] : [posting(treatment === 'import' ? 'IN_IMPORT' : 'IN_DOMESTIC', recoverable)];
}

function linesAndNetDue(postings: DocumentPosting[], currency: string): Pick<ReturnDraft, 'lines' | 'netDue'> {
  const byCode = Map.groupBy(postings, ({ code }) => code);
  const lines: ReturnDraft['lines'] = [];
  let netDue = 0;
  for (const { code, label, cite, side } of RETURN_LINES) {
    const posted = byCode.get(code);
    if (!posted) continue;
    const net = roundMoney(
      sumBy(posted, (posting) => posting.net),
      currency,
    );
    const vat = roundMoney(
      sumBy(posted, (posting) => posting.vat),
      currency,
    );
    lines.push({ code, label, net, vat, documents: documentIds(posted), cite });
    netDue += SIGN_IN_NET_DUE[side] * vat;
  }
  return { lines, netDue: roundMoney(netDue, currency) };
}

const stateOf = ({ country }: VatRegistration) => vatCountryOf(country) ?? country;

/**
 * The company's registration in a state. It may have two there, if it was given a new number: the first that holds in these days
 * counts.
 */
function registrationIn(state: string, { registrations }: VatProfile, { from, to }: Period) {
  return registrations.find(
    (entry) => stateOf(entry) === state && (entry.validFrom || from) <= to && (entry.validTo || to) >= from,
  );
}

function vatNumberIn(state: string, profile: VatProfile, period: Period): string | null {
  const registration = registrationIn(state, profile, period);
  return (registration ?? profile.registrations.find((entry) => stateOf(entry) === state))?.vatNumber ?? null;
}

const MONTHS: Record<VatFiling, number> = { monthly: 1, quarterly: 3, annual: 12 };

export function isOfMonths(months: number, { from, to }: Period): boolean {
  return from === startOfMonth(from) && to === endOfMonth(addMonths(from, months - 1));
}

export const isReturnPeriod = (filing: VatFiling, period: Period) => isOfMonths(MONTHS[filing], period);

/**
 * How often the state takes returns, if these days are none of its periods. Null also once the registration has ended: no return
 * follows then, so what came late is in the runs of the other states alone.
 */
function otherFilingOf(state: string, profile: VatProfile, period: Period): VatFiling | null {
  const { filing = null } = registrationIn(state, profile, period) ?? {};
  return filing && !isReturnPeriod(filing, period) ? filing : null;
}

/** What the documents add to the returns. One that is still to be read or checked adds nothing. */
function postingsOf(documents: VatDetermination[], profile: VatProfile): DocumentPosting[] {
  const [firstRegistered = null] = profile.registrations.map(stateOf);
  const home = profile.establishment ?? firstRegistered;
  return documents
    .filter(({ status }) => !isOneOf(status, UNDECIDED))
    .flatMap(({ invoiceId, currency, direction, lines }) =>
      lines
        .flatMap((line) => (direction === 'sale' ? salePostings(line, home) : purchasePostings(line)))
        .map((posting) => ({ ...posting, invoiceId, currency: currency ?? MISSING })),
    );
}

/** One for each country and currency. */
function returnDrafts(postings: DocumentPosting[], profile: VatProfile, { from, to }: Period): ReturnDraft[] {
  return groupsOf(postings, ({ country, currency }) => [country, currency])
    .map((posted) => {
      const [{ country, currency }] = posted;
      const vatNumber = vatNumberIn(country, profile, { from, to });
      const draft = { country, vatNumber, currency, from, to, ...linesAndNetDue(posted, currency) };
      const otherFiling = otherFilingOf(country, profile, draft);
      return otherFiling ? { ...draft, otherFiling } : draft;
    })
    .sort((a, b) => compareText(a.country, b.country) || compareText(a.currency, b.currency));
}

function isSaleCode(code: ReturnLineCode): boolean {
  return code === 'OUT_SALES' || SIDES.get(code) === 'info';
}

function salesByRate(postings: DocumentPosting[]): Filings['salesByRate'] {
  const sales = postings.filter(({ code }) => isSaleCode(code));
  return groupsOf(sales, ({ country, currency, rate }) => [country, currency, String(rate)]).map((sold) => {
    const [{ country, currency, rate }] = sold;
    const amount = (of: keyof Amounts) =>
      roundMoney(
        sumBy(sold, (sale) => sale[of]),
        currency,
      );
    return { country, currency, rate, net: amount('net'), vat: amount('vat') };
  });
}

/** `documents` are those that the period's run counts. */
export function filingsOf(documents: RunDocument[], profile: VatProfile, { from, to }: Period): Filings {
  const postings = postingsOf(documents, profile);
  const late = documents.filter(({ inNextRun }) => inNextRun);
  return {
    from,
    to,
    returns: returnDrafts(postings, profile, { from, to }),
    refunds: refundClaims(documents, profile, { from, to }),
    salesByRate: salesByRate(postings),
    undecided: documents.filter(({ status }) => isOneOf(status, UNDECIDED)).length,
    inNextRun: returnDrafts(postingsOf(late, profile), profile, { from, to }),
  };
}

function positionsIn(
  posted: (Pick<Posting, 'code'> & Amounts & { currency: string })[],
): Omit<VatPosition, 'returns'>[] {
  return groupsOf(posted, ({ currency }) => [currency]).map((lines) => {
    const [{ currency }] = lines;
    const whole = (amount: number) => roundMoney(amount, currency);
    const amounts = (counts: (code: ReturnLineCode) => boolean): Amounts => {
      const counted = lines.filter(({ code }) => counts(code));
      return { net: whole(sumBy(counted, ({ net }) => net)), vat: whole(sumBy(counted, ({ vat }) => vat)) };
    };
    const output = amounts((code) => SIDES.get(code) === 'output').vat;
    const sales = amounts(isSaleCode);
    const purchases = amounts((code) => SIDES.get(code) === 'input');
    const netDue = whole(output - purchases.vat);
    return { currency, sales, selfAssessed: whole(output - sales.vat), purchases, output, netDue };
  });
}

/** The documents whose VAT is all filed by other runs, as where one state takes a return each month and another each quarter. */
export function filedByOtherRuns(documents: VatDetermination[], profile: VatProfile, period: Period): Set<number> {
  const isReturn = profile.registrations.some(({ filing }) => filing && isReturnPeriod(filing, period));
  const postings = isReturn ? postingsOf(documents, profile) : [];
  const isHere = ({ country }: DocumentPosting) => !otherFilingOf(country, profile, period);
  const here = new Set(postings.filter(isHere).map(({ invoiceId }) => invoiceId));
  return new Set(postings.map(({ invoiceId }) => invoiceId)).difference(here);
}

/** The part that each document has in the returns. */
export function filedById(documents: VatDetermination[], profile: VatProfile): Map<number, FiledVat> {
  const postings = Map.groupBy(postingsOf(documents, profile), ({ invoiceId }) => invoiceId);
  return new Map(
    documents.map(({ invoiceId, direction, date, currency, status, review, registration }) => {
      const own = postings.get(invoiceId) ?? [];
      const [position] = positionsIn(own);
      const { output: due = 0, selfAssessed = 0 } = position ?? {};
      const selfDeducted = roundMoney(
        sumBy(own, ({ code, vat }) => (code === 'IN_SELF' ? vat : 0)),
        currency ?? MISSING,
      );
      const deducted = position?.purchases.vat ?? 0;
      const question = status === 'review' ? (review[0] ?? null) : null;
      const state = registration?.country ?? null;
      return [invoiceId, { direction, date, state, due, selfAssessed, deducted, selfDeducted, question }];
    }),
  );
}

/** What returns come to, a currency at a time. */
export function positionsOf(returns: readonly ReturnDraft[]): VatPosition[] {
  const positions = positionsIn(returns.flatMap(({ currency, lines }) => lines.map((line) => ({ ...line, currency }))));
  return positions.map((position) => {
    const own = returns.filter(({ currency }) => currency === position.currency);
    return { ...position, returns: own.map(({ country, netDue, otherFiling }) => ({ country, netDue, otherFiling })) };
  });
}

function refundableLines({ invoiceId, status, currency, date, lines }: VatDetermination, from: string) {
  if (status !== 'refund' && status !== 'claimable') return [];
  return lines.flatMap(({ recoverable, recoveryCountry: country, recovery: route }) =>
    recoverable !== 0 && country && isOneOf(route, REFUND_ROUTES)
      ? [{ invoiceId, country, route, currency: currency ?? MISSING, day: date ?? from, recoverable }]
      : [],
  );
}

const TO_GIVE_BACK =
  ' Credit notes take back more VAT than is claimed: correct the claim of their invoices, unless the rest of the year makes up for it.';

/** One claim for each country, route, currency and claim year. The British claim year ends in June. */
function refundClaims(documents: VatDetermination[], profile: VatProfile, period: Period): RefundClaim[] {
  const refundable = documents.flatMap((document) => refundableLines(document, period.from));
  const isOfYear = isReturnPeriod('annual', period);
  const deadlineOf = ({ country, day }: (typeof refundable)[number]) =>
    refundRoute(country, profile.establishment).deadlineFor(day);
  return groupsOf(refundable, (line) => [
    line.country,
    line.route,
    line.currency,
    deadlineOf(line) ?? line.day.slice(0, 4),
  ])
    .map((lines) => {
      const [{ country, route, currency }] = lines;
      const terms = refundRoute(country, profile.establishment);
      const vat = roundMoney(
        sumBy(lines, (line) => line.recoverable),
        currency,
      );
      const { minimumPeriod, minimumAnnual } = terms;
      const minimum = isOfYear ? minimumAnnual : (minimumPeriod ?? minimumAnnual);
      const belowMinimum = minimum?.currency === currency && vat >= 0 && vat < minimum.amount;
      const claimed = isOfYear ? 'a year’s claim' : 'a period claim — it can be claimed with the year';
      const shortfall = belowMinimum ? ` Below the minimum of ${minimum.amount} ${currency} for ${claimed}.` : '';
      const takenBack = vat < 0 ? TO_GIVE_BACK : '';
      const conditions = terms.conditions + shortfall + takenBack;
      return {
        country,
        route,
        currency,
        vat,
        documents: documentIds(lines),
        deadline: deadlineOf(lines[0]),
        belowMinimum,
        ...(isOfYear && { isOfYear }),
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
    const net = roundMoney(
      sumBy(sold, (sale) => sale.net),
      currency,
    );
    return { customerVat, country, net, kind, currency, documents: sold.map(({ invoiceId }) => invoiceId) };
  });
}
