/*
 * Decides how a business gets back VAT it paid in some country, and by when. Both countries are
 * first resolved to their VAT territories; then the cases are tried from the narrowest on: the
 * same country, a country outside the EU area, an unknown home, and last the two EU procedures.
 * Each outcome, including a refusal, is a route object of the same shape, so callers can ask for a
 * deadline without checking the kind first. Deadlines are built from the year in the date text
 * alone, except in the British scheme, which also looks at the month.
 */
import { type CountryInput, lookupVatCountry } from './countries';
import { vatTerritoryOf } from './territories';

export interface RefundMinimum {
  amount: number;
  currency: string;
}

/** How VAT paid in one country is reclaimed by a business established in another. */
export interface RefundRoute {
  /** `refund-8th` runs between member states; `refund-13th` from a member state to a business outside the EU. */
  route: 'refund-8th' | 'refund-13th' | 'national-refund' | 'none' | 'unknown';
  /** The last day to claim an expense of the given day. Null without a route, or when the day names no year. */
  deadlineFor(day: string): string | null;
  /** The least VAT that a claim for a part of a year may ask for. */
  minimumPeriod: RefundMinimum | null;
  /**
   * The least for a claim that covers a whole calendar year. Null means that no minimum is
   * recorded, not that any amount is accepted.
   */
  minimumAnnual: RefundMinimum | null;
  conditions: string;
  citation: string;
}

function yearOf(day: string): number | null {
  // Only the four leading digits matter: "2024-03-10" gives 2024, while "soon" gives null and so
  // no deadline.
  return /^\d{4}/.test(day) ? Number(day.slice(0, 4)) : null;
}

function deadline(day: string, yearsLater: number, monthAndDay: string): string | null {
  const year = yearOf(day);
  // Put together as text without a Date object, so no time zone can move the day. An expense of
  // 2024 with one year added and "06-30" gives "2025-06-30".
  return year === null ? null : `${year + yearsLater}-${monthAndDay}`;
}

const endOfNextJune = (day: string) => deadline(day, 1, '06-30');
const endOfNextSeptember = (day: string) => deadline(day, 1, '09-30');

/**
 * One shared object for all pairs of member states, so a caller must not change it.
 */
const BETWEEN_MEMBER_STATES: RefundRoute = {
  route: 'refund-8th',
  deadlineFor: endOfNextSeptember,
  minimumPeriod: { amount: 400, currency: 'EUR' },
  minimumAnnual: { amount: 50, currency: 'EUR' },
  conditions:
    'Claimed through the portal of the company’s own member state by 30 September of the following year; at least €400 for a period of three months or more, €50 for a calendar year; only VAT deductible in both member states (art. 5).',
  citation: 'Dir. 2008/9/EC arts. 3, 5, 15, 17',
};

/**
 * Keyed by the resolved country, so VAT of Liechtenstein finds the entry for CH. Only countries
 * outside the EU area are looked up here.
 */
const NATIONAL_SCHEMES: Readonly<Record<string, RefundRoute>> = {
  GB: {
    route: 'national-refund',
    // The claim year ends on 30 June, so the month decides which December is meant: "2024-06-30"
    // is due on 2024-12-31, "2024-07-01" on 2025-12-31. Comparing text works because the month has
    // two digits. A day without a year still gives null.
    deadlineFor: (day) => deadline(day, day.slice(5, 7) >= '07' ? 1 : 0, '12-31'),
    minimumPeriod: { amount: 130, currency: 'GBP' },
    minimumAnnual: { amount: 16, currency: 'GBP' },
    conditions:
      'Overseas refund scheme (VAT65A): claim year 1 July – 30 June, claimed by 31 December; original invoices required.',
    citation: 'VAT Regulations 1995 Part XX (regs. 185–197)',
  },
  CH: {
    route: 'national-refund',
    deadlineFor: endOfNextJune,
    minimumPeriod: null,
    minimumAnnual: { amount: 500, currency: 'CHF' },
    conditions:
      'Claimed from the Swiss tax administration through a Swiss tax representative, by 30 June of the following year; reciprocity with the company’s country required; at least CHF 500 a year.',
    citation: 'MWSTG art. 107 Abs. 1 lit. b; MWSTV arts. 151–156',
  },
  NO: {
    route: 'national-refund',
    deadlineFor: endOfNextJune,
    minimumPeriod: null,
    minimumAnnual: null,
    conditions:
      'Claimed from the Norwegian Tax Administration by 30 June of the following year; check the minimum amount.',
    citation: 'Merverdiavgiftsloven § 10-4',
  },
  VA: noRoute('none', 'No VAT system.'),
};

/**
 * Has to stay a function declaration: the table above calls it while the module loads, and a const
 * arrow function would not be ready by then.
 */
function noRoute(route: 'none' | 'unknown', conditions: string, citation = ''): RefundRoute {
  return { route, deadlineFor: () => null, minimumPeriod: null, minimumAnnual: null, conditions, citation };
}

export function refundRoute(vatCountry: CountryInput, establishment: CountryInput): RefundRoute {
  const paidIn = vatTerritoryOf(vatCountry);
  if (!paidIn) return noRoute('unknown', 'The VAT system of the supplier is not known.');
  const { country } = paidIn;
  const home = vatTerritoryOf(establishment);
  // Comes before the check of the area, so that a British business with British VAT is sent to its
  // own return and not to the scheme for overseas businesses. The resolved countries are compared,
  // so MC and FR count as the same. An unknown home equals no country and passes on.
  if (home?.country === country) {
    return noRoute(
      'none',
      `A business established in ${country} deducts ${country} VAT only in its own ${country} VAT return — it needs a VAT registration there.`,
      'Dir. 2006/112/EC arts. 167–168, 179',
    );
  }
  // Comes before the check for a missing home, because a national scheme is chosen by the country
  // of payment alone: LI with no home still gets the Swiss route.
  if (paidIn.area !== 'EU') return routeOutsideEu(country, home?.country);
  if (!home) {
    return noRoute(
      'unknown',
      'Where the company is established is not set — it decides between the EU refund (2008/9/EC) and the 13th Directive.',
    );
  }
  return home.area === 'EU' ? BETWEEN_MEMBER_STATES : thirteenthDirective(country, home.country);
}

/**
 * The home country appears only in the wording; the deadline depends on where the VAT was paid,
 * with Italy on 30 September and the others on 30 June.
 */
function thirteenthDirective(country: string, home: string): RefundRoute {
  return {
    route: 'refund-13th',
    deadlineFor: country === 'IT' ? endOfNextSeptember : endOfNextJune,
    minimumPeriod: null,
    minimumAnnual: null,
    conditions: `Claimed directly from ${country}, ${country === 'IT' ? 'by 30 September' : 'usually by 30 June'} of the following year; ${country} may require reciprocity with ${home} and a tax representative.`,
    citation: 'Dir. 86/560/EEC arts. 2–3',
  };
}

/**
 * The default covers a business whose home is not known, so that the sentence below still reads
 * properly.
 */
function routeOutsideEu(country: string, home = 'another country'): RefundRoute {
  const scheme = NATIONAL_SCHEMES[country];
  if (scheme) return scheme;
  // A country in the VAT tables but without a scheme, such as TR, is an open question; one missing
  // from the tables, such as US, is a definite no.
  return lookupVatCountry(country)
    ? noRoute('unknown', `Whether ${country} refunds its VAT to a business established in ${home} is not encoded.`)
    : noRoute('none', `${country} has no VAT system known to Tolvik (a sales tax is not recoverable).`);
}
