/** What every kind of bank answers with. */
import type { PaymentDraft, PaymentType } from '#shared/payment-draft';

/** An id as the bank gave it. */
export type BankId = string | number;

export type BankEnvironment = 'production' | 'sandbox';

export interface BankCapabilities {
  kind: string;
  label: string;
  auth: 'portal' | 'oauth' | 'token';
  cards: boolean;
  /** Whether cards can be managed: details, PIN, blocking and linked accounts. */
  cardOps: boolean;
  attachments: boolean;
  transactionDetail: boolean;
  holderIdentity: boolean;
  fundingInstructions: boolean;
  paymentTypes: readonly PaymentType[];
  /** Confirmed with the bank's one-time code, sent through its API, or prepared here and approved in its own app. */
  paymentAuth: 'otp' | 'api' | 'bank_app';
  environment: BankEnvironment | null;
  beta?: true;
}

export interface ConnectorStatus {
  kind: string;
  configured: boolean;
  connected: boolean;
  environment: BankEnvironment | null;
  /** A sentence for the status line. */
  detail: string | null;
  expiresAt: number | null;
  // The rest comes from API banks only.
  setupByTolvik?: boolean;
  needsAuthorise?: boolean;
  publicId?: string | null;
  pendingCertificate?: BankCertificate;
  needsProfileChoice?: boolean;
  hasScaKey?: boolean;
  profileName?: string | null;
}

/** The credentials typed for an API bank. Each bank reads its own. */
export interface ConnectorInput {
  environment?: BankEnvironment;
  clientId?: string;
  privateKeyPem?: string;
  redirectUri?: string;
  issuer?: string;
  apiToken?: string;
  scaPrivateKeyPem?: string;
}

export interface CertificateOptions {
  commonName?: string;
  organization?: string;
  redirectUri?: string;
}

export interface BankCertificate {
  certificatePem: string;
  redirectUri: string;
  subject: string;
  notAfter: string;
  fingerprintSha256: string;
}

/** One of the holders that an API token gives access to. */
export interface BankProfile {
  id: string;
  kind: 'business' | 'personal';
  name: string;
  registrationNumber: string | null;
  current: boolean;
}

export interface PortalSessionInfo {
  hasToken: boolean;
  /** Seconds since the epoch. */
  expiresAt: number | null;
  secondsLeft: number | null;
}

export type BankLoginResult =
  | { status: 'ok' }
  | { status: 'needs_otp'; channel: string }
  | {
      status: 'failed';
      error: string;
      /** 0 when no answer came. */
      httpStatus?: number;
      /** Our own request budget held the login back, so the failure says nothing about the password. */
      notSent?: true;
    };

export interface HolderIdentity {
  companyName?: string;
  address?: string;
  registrationNumber?: string;
  vatNumber?: string;
  customerId?: string;
}

/** How money is paid into an account. */
export interface FundingInstruction {
  iban: string;
  currency: string;
  bic: string;
  bankName: string;
  bankAddress: string;
  bankCountry: string;
  beneficiaryName: string;
  intermediaryBic: string | null;
  fundingHint: string | null;
}

export interface ListParams {
  page?: number;
  limit?: number;
  /** "YYYY-MM-DD", both ends included. */
  periodFrom?: string;
  periodTo?: string;
}

export interface SyncOptions {
  /** Only what is new of late is wanted, as before and after a payment. A portal allows only so many requests. */
  latest?: boolean;
}

export interface HistorySync {
  /** How many transactions the managed client has stored now, not how many came in. */
  count: number;
}

export interface AttachmentDownload {
  bytes: Buffer;
  contentType: string;
  /** As the bank sent it: not yet fit to be part of a path. */
  filename: string | null;
}

export interface BeneficiaryBankInfo {
  bic: string;
  /** Empty when the bank knows none for the IBAN, and null from a bank that can't say. */
  bankName: string | null;
  bankAddress: string;
  city: string;
  zipCode: string;
  supportedSystems: string[];
  /** The IBAN is an account at the same bank. */
  isInternalRecipient: boolean;
  /** The bank's own id of the IBAN's country. */
  countryId: number | null;
  countryName: string | null;
  countryIso: string | null;
}

export interface InternalRecipient {
  found: boolean;
  currency: string | null;
}

export interface PaymentQuote {
  fee: number | null;
  feeCurrency: string | null;
  rate: number | null;
  receiveAmount: number | null;
  receiveCurrency: string | null;
  quoteId: string | null;
  expiresAt: string | null;
  /** True when the bank has fixed nothing. */
  indicative: boolean;
}

/** A one-time code that the bank waits for. */
export interface BankChallenge {
  /** The bank's name for what is being confirmed. */
  action: string;
  challenge: string;
  channel: string;
  channels: string[];
}

/** A payment as it goes to its bank. Nothing may be left out: without the earlier attempt, the bank would pay again. */
export interface PaymentOrder {
  draft: PaymentDraft;
  /** The same on every retry of one payment. */
  idempotencyKey: string;
  /** What confirming the bank's one-time code answered. */
  verificationToken: string | null;
  /** The bank's id of the transfer, once it has made one. */
  existingTransferId: string | null;
  /** When the payment was recorded, if an earlier attempt at it ended without an answer. */
  inDoubtSince: string | null;
  /** When this computer began to ask what colleagues are paying, just before. */
  askedAt: number;
}

export interface PaymentSubmitResult {
  /** True when the bank has accepted the payment as sent. */
  executed: boolean;
  bankTransferId: string | null;
  challenge: BankChallenge | null;
  documentAttached?: boolean | null;
  documentError?: string | null;
  /** The payment was prepared at the bank named in `where`, and waits there. */
  awaitingBank?: { ref: string; state: string; where: string };
  /** The bank has the order and is still making the payment, which may yet fail. */
  onItsWay?: { state: string; where: string };
}

/** A payment of which only its bank can say what became of it. */
export interface PaymentInDoubt {
  draft: PaymentDraft;
  idempotencyKey: string;
  transferId: string | null;
  /** The bank's id of what was prepared there. */
  ref: string | null;
  createdAt: string;
  /** False where only a colleague, of whom nothing was heard, could have handed it to the bank. */
  mayBeAtBank: boolean;
}

/** What its bank says of such a payment. One that waits there has yet to be released by a person. */
export type PaymentTrace =
  { state: 'paid'; transferId: string } | { state: 'waiting'; ref: string } | { state: 'on_its_way' | 'unpaid' };

/** What helps to find a payment again after the bank has turned its draft into a transaction. */
export interface WaitingPaymentHints {
  amount: number;
  currency: string;
  reference: string | null;
  beneficiaryIban: string | null;
  idempotencyKey: string;
  createdAt: string;
}

export interface WaitingPaymentCheck {
  state: 'waiting' | 'on_its_way' | 'sent' | 'cancelled' | 'failed';
  bankState: string;
  transferId: string | null;
  detail: string | null;
}
