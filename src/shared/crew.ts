/** The crew's certificates, and who may see what of the crew. */
import { isKeyOf } from './values';

/** Each type with its label, in the order in which they are listed. */
export const CERT_TYPES = {
  stcw_basic: 'STCW basic safety',
  medical: 'Medical (ENG1)',
  passport: 'Passport',
  seamans_book: 'Seaman’s book',
  coc: 'Certificate of competency',
  visa: 'Visa',
  other: 'Other certificate',
} as const;

export type CertType = keyof typeof CERT_TYPES;

/**
 * What every crew member is expected to hold.
 * @public For payroll and crew.
 */
export const DEFAULT_CERTS: readonly CertType[] = ['stcw_basic', 'medical', 'passport', 'seamans_book', 'coc', 'visa'];

export function isCertType(value: unknown): value is CertType {
  return isKeyOf(value, CERT_TYPES);
}

export function certLabel(type: unknown): string {
  return CERT_TYPES[isCertType(type) ? type : 'other'];
}

export interface CrewGrant {
  via?: 'member' | 'godmode' | 'key' | null;
  frozen?: boolean;
  abilities?: readonly string[];
  signedIn: boolean;
}

export interface CrewAccess {
  /** May see pay. */
  pay: boolean;
  /** May see the crew and their certificates. */
  crew: boolean;
  /** May run payroll. */
  run: boolean;
  /** May invite people. */
  admin: boolean;
  signedIn: boolean;
}

/** @public For payroll and crew. */
export function crewAccessFrom(grant: CrewGrant | null): CrewAccess {
  const signedIn = grant?.signedIn ?? false;
  // A company held by its own key has no roles, and nobody to invite.
  if (!grant?.via || grant.via === 'key') return { pay: true, crew: true, run: true, admin: false, signedIn };
  const holds = (ability: string): boolean => !grant.frozen && (grant.abilities?.includes(ability) ?? false);
  const pay = grant.via === 'godmode' || holds('payroll.read');
  return { pay, crew: pay || holds('crew.read'), run: holds('payroll.run'), admin: holds('people.admin'), signedIn };
}
