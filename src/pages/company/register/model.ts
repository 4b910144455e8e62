/** The rules and words of a look-up in the company register. */

import type { CompanyProfile } from '#core/company/profile/facts';
import { SERVICE_NAME } from '#shared/addresses';
import type {
  Officer,
  RegisterCandidate,
  RegisterQuery,
  Verification,
  VerificationList,
} from '#shared/company/verification';
import { SECOND_MS } from '#shared/days';
import { isOnePerson } from '#shared/person-names';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import { dollars } from '#shared/written-money';
import { shareWords, shortDate } from '../checks/words';

export type Flow = 'idle' | 'form' | 'searching' | 'choosing' | 'fetching';

type Known = Partial<Pick<CompanyProfile, 'legalName' | 'registrationNumber' | 'vatNumber' | 'taxCountry'>>;

const MOST_POLLS = 45;
const QUICK_POLLS = 4;
const SCREENING_CENTS = 20;
const LISTS = 'against sanctions, politically-exposed-person and watch lists';

/** Only an approved look-up counts. */
export function lookupOf(list: VerificationList | null): Verification | null {
  return list?.registry?.state === 'approved' ? list.registry : null;
}

export function queryOf(profile: Known | null, lookup: Verification | null): Required<RegisterQuery> {
  const [, prefix] = /^([A-Z]{2})[A-Z0-9]{2}/.exec(profile?.vatNumber?.replace(/\s/g, '').toUpperCase() ?? '') ?? [];
  const country = (prefix === 'EL' ? 'GR' : prefix) || profile?.taxCountry || lookup?.summary?.company?.country;
  return {
    country: country?.toUpperCase() ?? '',
    name: profile?.legalName ?? '',
    registration_number: profile?.registrationNumber ?? '',
  };
}

/** Empty, or two letters with an optional subdivision. */
export function isRegisterCountry(country: string): boolean {
  return /^([A-Z]{2}(-[A-Z0-9]{1,3})?)?$/.test(country);
}

export function soughtWords({ name, registration_number: number }: RegisterQuery): string {
  return name?.trim() || number?.trim() || '';
}

export function lookupQuestion(query: RegisterQuery): string {
  const sought = soughtWords(query);
  const what = sought ? `“${sought}”` : `the name and number ${SERVICE_NAME} holds`;
  return `Didit searches the ${query.country || 'company’s'} company register for ${what} (up to $0.50), you choose the right company if there are several, and Didit fetches its profile and officers (about $2) — about $2.50 together. The card fills its gaps; anything that differs is shown here for you to decide.`;
}

/** The wait before the poll of that number, counted from 1; null when there are to be no more. */
export function pollWait(poll: number): number | null {
  if (poll > MOST_POLLS) return null;
  return (poll <= QUICK_POLLS ? 3 : 6) * SECOND_MS;
}

/** Whether a look-up has followed the search, which then needs no choice. */
export function isSettled(search: Verification, lookup: Verification | null): boolean {
  return Date.parse(lookup?.requested_at ?? '') >= Date.parse(search.requested_at ?? '');
}

/** The one company found, when it is plainly the one sought. Fetching is billed, so two blanks are no match. */
export function obviousCandidate({ summary }: Verification): RegisterCandidate | null {
  const [candidate, ...others] = summary?.candidates ?? [];
  if (!candidate || others.length > 0) return null;
  const numberOf = (of: RegisterCandidate = {}) => of.registration_number?.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();
  const nameOf = (of: RegisterCandidate = {}) => of.name?.trim().toLowerCase();
  return [numberOf, nameOf].some((read) => read(candidate) && read(candidate) === read(summary?.query))
    ? candidate
    : null;
}

/** A button offers the next try, so the sentence need not. */
export function unreadWords(error: string): string {
  return `The register was not read — ${error.replace(/ [—-] try again\.?$/, '').replace(/\.$/, '')}.`;
}

export function screeningOf({ name }: Officer, list: VerificationList | null): Verification | undefined {
  if (!name) return undefined;
  return list?.screenings?.find(({ summary }) => isOnePerson(text(summary?.person?.name), name));
}

export function officerDetails(officer: Officer): string {
  const { role, nationality, since } = officer;
  return joinPresent([role, nationality, since && `since ${shortDate(since)}`, shareWords(officer)]);
}

export function screenQuestion({ name, nationality }: Officer): string {
  return `Didit checks ${name} ${LISTS} by name${nationality ? ' and nationality' : ''} (about $0.20).`;
}

export function screenAllQuestion(names: readonly string[]): string {
  const total = dollars((names.length * SCREENING_CENTS) / 100, 2);
  return `Didit checks ${names.join(', ')} ${LISTS} — about $0.20 each, ${total} together.`;
}
