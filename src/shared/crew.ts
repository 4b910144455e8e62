/** The crew's certificates, and who may see what of the crew. */
import type { ContractStatus, IssueState, PayBasis } from './payroll/records';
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

/** What every crew member is expected to hold. */
const DEFAULT_CERTS: readonly CertType[] = ['stcw_basic', 'medical', 'passport', 'seamans_book', 'coc', 'visa'];

export function isCertType(value: unknown): value is CertType {
  return isKeyOf(value, CERT_TYPES);
}

export const CERT_TYPE_CODES = Object.keys(CERT_TYPES).filter(isCertType);

export function certLabel(type: unknown): string {
  return CERT_TYPES[isCertType(type) ? type : 'other'];
}

export const CERTIFICATE_STATUSES = ['confirmed', 'pending', 'rejected'] as const;

/** What is printed on a certificate. */
export interface CertificateFields {
  type: CertType;
  name: string;
  number: string | null;
  issuer: string | null;
  issuedOn: string | null;
  expiresOn: string | null;
}

export interface CertificateView extends CertificateFields {
  /** Null for one that only the service holds. */
  id: number | null;
  recordId: string | null;
  hasFile: boolean;
  /** Only a confirmed one counts. A pending one came from the crew's phone app. */
  status: (typeof CERTIFICATE_STATUSES)[number];
  addedBy: 'payroll' | 'crew';
  confirmedBy: string | null;
  confirmedAt: string | null;
}

export interface KeptScan {
  filePath: string;
  sha256: string;
  mime: string;
}

export interface ScanAnswer extends KeptScan {
  fields: CertificateFields;
  /** Why the fields are blank. */
  error?: string;
}

type Entered = CertificateFields & KeptScan & { id: number; employeeId: number };

type Form = { [Name in keyof Entered]?: Entered[Name] | null };

/** `opened` is the certificate as the form was opened with it. */
export type CertificateInput = Form & { opened?: Form | null };

/** Of the others a person may hold several, as of two countries. */
const HELD_ONCE: readonly CertType[] = ['stcw_basic', 'medical', 'seamans_book'];

/** Without what has run out since it was renewed. */
export function withoutRenewed<Held extends Pick<CertificateView, 'type' | 'name' | 'status' | 'expiresOn'>>(
  certificates: readonly Held[],
  today: string,
): Held[] {
  const hasEnded = ({ expiresOn }: Held) => expiresOn !== null && expiresOn < today;
  const valid = certificates.filter((held) => held.status === 'confirmed' && held.expiresOn && !hasEnded(held));
  return certificates.filter(
    (old) =>
      !hasEnded(old) ||
      !valid.some(({ type, name }) => type === old.type && (HELD_ONCE.includes(type) || name === old.name)),
  );
}

/** The expected types that nothing in the list fills. */
export function missingDefaults(certificates: readonly Pick<CertificateView, 'type' | 'status'>[]): CertType[] {
  const held = new Set(certificates.filter(({ status }) => status !== 'rejected').map(({ type }) => type));
  return DEFAULT_CERTS.filter((type) => !held.has(type));
}

export interface ContractSummary {
  id: number;
  role: string | null;
  startDate: string;
  endDate: string | null;
  status: ContractStatus;
  monthlyAmount: number;
  currency: string;
  basis: PayBasis;
  hasFile: boolean;
}

export interface PayslipSummary extends Pick<IssueState, 'status' | 'ref'> {
  id: number;
  period: string;
  net: number;
  currency: string;
  hasPdf: boolean;
}

export interface CrewProfile {
  /** "emp:" and an employee's id, or "rec:" and the id of the service's record. */
  key: string;
  employeeId: number | null;
  name: string;
  role: string | null;
  nationality: string | null;
  email: string | null;
  phone: string | null;
  dateOfBirth: string | null;
  ibanMasked: string | null;
  personUid: string | null;
  invitedEmail: string | null;
  invitedAt: string | null;
  /** When the person was first found among the company's active members. */
  linkedAt: string | null;
  status: 'active' | 'inactive';
  certificates: CertificateView[];
  /** Only in an opened profile, and only for a person who may see pay. */
  contracts: ContractSummary[] | null;
  payslips: PayslipSummary[] | null;
  source: 'payroll' | 'network';
}

export interface CrewOverview {
  access: CrewAccess;
  profiles: CrewProfile[];
  note: string | null;
}

export interface RenewalRow extends Omit<CertificateFields, 'issuer'> {
  who: string;
}

/** A person's uid as people read it to each other: "3F2A·91C0". */
export function tolvikId(uid: string): string {
  const digits = uid.replaceAll('-', '').toUpperCase();
  return `${digits.slice(0, 4)}·${digits.slice(4, 8)}`;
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

export function crewAccessFrom(grant: CrewGrant | null): CrewAccess {
  const signedIn = grant?.signedIn ?? false;
  // A company held by its own key has no roles, and nobody to invite.
  if (!grant?.via || grant.via === 'key') return { pay: true, crew: true, run: true, admin: false, signedIn };
  const holds = (ability: string): boolean => !grant.frozen && (grant.abilities?.includes(ability) ?? false);
  const pay = grant.via === 'godmode' || holds('payroll.read');
  return { pay, crew: pay || holds('crew.read'), run: holds('payroll.run'), admin: holds('people.admin'), signedIn };
}
