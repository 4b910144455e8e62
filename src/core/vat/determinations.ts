/**
 * What the VAT engine is given and what it answers. Amounts are decimals in the document's currency, rounded to cents;
 * rates are percents. Every device computes the answers for itself: only a person's corrections travel.
 */
import { sha256Hex } from '#core/base/hash';
import { isRecord, parseJson } from '#shared/values';
import type { FiscalVerdict } from './fiscal-validity/record';
import type { Citation } from './law/citations';
import type { NatureSource } from './lines/nature';
import type { KnownNature, Nature } from './natures';
import type { SupplierRule, VatProfile } from './profile/record';
import type { VatFacts } from './stored-reading';
import { VAT_ENGINE_VERSION, VAT_LAW_VERSION } from './versions';

export interface ViesProof {
  valid: boolean;
  /** When VIES last had the number, as far as this computer has asked. */
  validOn: string | null;
  checkedAt: string;
  consultation: string | null;
}

/** What a person said about a document's VAT. */
export interface DocOverrides {
  /** By line index. */
  lineNature?: Record<number, KnownNature>;
  deductiblePct: number | null;
  reason: string | null;
}

export interface DeterminationInput {
  invoiceId: number;
  mcId: number;
  doc: VatFacts;
  fiscal: { verdict: FiscalVerdict | null; notRead: boolean; reasons: string[] };
  /** Of the bank transaction that the document is linked to. */
  bankDirection: 'in' | 'out' | 'neutral' | null;
  paymentCategory: string | null;
  profile: VatProfile;
  /** Null where it names the company as the seller, though the money went the other way. */
  issuedByCompany: boolean | null;
  addressedToCompany: boolean | null;
  /** The label of another of the person's companies that the buyer matches. */
  addressedToGroup: string | null;
  supplierVies: ViesProof | null;
  customerVies: ViesProof | null;
  overrides: DocOverrides | null;
  supplierRule: SupplierRule | null;
  /** The number of the invoice that had asked for a deposit which this one lists as paid. */
  depositInvoice: string | null;
}

/** Whether a person has said how much of its VAT can be deducted. */
export function isShareSet({ overrides }: Pick<DeterminationInput, 'overrides'>): boolean {
  return typeof overrides?.deductiblePct === 'number';
}

export const REFUND_ROUTES = ['refund-8th', 'refund-13th', 'national-refund'] as const;
export type RefundKind = (typeof REFUND_ROUTES)[number];

export type Treatment =
  | 'unknown'
  | 'taxable'
  | 'exempt'
  | 'exempt_with_credit'
  | 'reverse_charge'
  | 'intra_eu_acquisition'
  | 'import'
  | 'outside_scope';

/** Every amount carries the document's sign. */
export interface DeterminationLine {
  index: number;
  description: string | null;
  nature: Nature;
  natureFrom: NatureSource;
  net: number;
  vat: number;
  rate: number | null;
  placeOfSupply: string | null;
  /** Such as "art. 44"; empty when no rule was found. */
  placeRule: string;
  treatment: Treatment;
  liable: 'none' | 'supplier' | 'customer' | 'importer';
  vatCorrect: 'unknown' | 'yes' | 'no';
  deductiblePct: number;
  /** How the VAT comes back; on a sale, `return` names the return that it is owed in. */
  recovery: 'none' | 'return' | RefundKind;
  recoveryCountry: string | null;
  recoverable: number;
  /** What the company accounts for itself, under reverse charge or on an acquisition. */
  selfAssessed: number;
  selfAssessedRate: number | null;
  notes: string[];
  review: string[];
  cites: Citation[];
}

export interface VatTotals {
  vat: number;
  deductibleInReturn: number;
  refundable: number;
  notRecoverable: number;
  selfAssessedOutput: number;
  selfAssessedInput: number;
  outputVat: number;
  outputNet: number;
}

export type VatStatus = 'claimable' | 'refund' | 'not-recoverable' | 'review' | 'not-read' | 'output' | 'none';

export interface EcSale {
  customerVat: string;
  country: string;
  net: number;
  kind: 'goods' | 'services';
}

/** Members stand in the order of the stored JSON text. */
export interface VatDetermination {
  invoiceId: number;
  mcId: number;
  direction: 'sale' | 'purchase' | 'none';
  /** -1 for a credit note. */
  sign: 1 | -1;
  documentValid: 'not-read' | 'invalid' | 'review' | 'simplified' | 'valid';
  currency: string | null;
  /** The day on which the VAT is judged. */
  date: string | null;
  supplierCountry: string | null;
  supplierVat: string | null;
  customerCountry: string | null;
  customerVat: string | null;
  /** The company's VAT return that the document goes into. */
  registration: { country: string; vatNumber: string | null } | null;
  lines: DeterminationLine[];
  totals: VatTotals;
  status: VatStatus;
  summary: string;
  review: string[];
  cites: Citation[];
  ecSale: EcSale | null;
  /** The number of the invoice that had asked for a deposit which this sale lists as paid. */
  depositInvoice?: string | null;
  engineVersion: string;
  lawVersion: string;
  kbVersion: string;
  inputsHash: string;
}

function isDetermination(value: unknown): value is VatDetermination {
  return isRecord(value) && Array.isArray(value.lines) && isRecord(value.totals);
}

/** The answer in `vat_determinations.body`; null when it cannot be read. */
export function parseDetermination(body: string | null): VatDetermination | null {
  const value = parseJson(body);
  return isDetermination(value) ? value : null;
}

/** One profile serves every document of an assessment, and with its supplier rules it can outweigh them. */
const profileTexts = new WeakMap<object, string>();

/** Nearly every key is one, in which nothing is escaped. */
const PLAIN_NAME = /^\w+$/;

/** Compact JSON with the keys of every object in code-unit order, and absent members left out. */
function sortedJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(sortedJson).join(',')}]`;
  if (value === null) return 'null';
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  let members = '';
  for (const key of Object.keys(value).sort()) {
    const member = value[key];
    if (member === undefined) continue;
    const written = key === 'profile' && isRecord(member) ? profileText(member) : sortedJson(member);
    const name = PLAIN_NAME.test(key) ? `"${key}"` : JSON.stringify(key);
    members += `${members && ','}${name}:${written}`;
  }
  return `{${members}}`;
}

function profileText(profile: object): string {
  const written = profileTexts.get(profile) ?? sortedJson({ ...profile, updatedAt: undefined, updatedBy: undefined });
  profileTexts.set(profile, written);
  return written;
}

/** The fingerprint of all that an answer depends on. Who last saved the profile, and when, is no part of it. */
export function inputsHash(input: DeterminationInput): string {
  return sha256Hex(sortedJson({ ...input, engine: VAT_ENGINE_VERSION, law: VAT_LAW_VERSION }));
}
