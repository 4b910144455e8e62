/**
 * The fingerprint that ties a decision to one version of a payment. The network service computes the same digests, so
 * each normalisation is exactly the service's, and none is JavaScript's own.
 */
import { sha256Hex } from '#core/base/hash';
import { LABELS } from '#shared/labels';
import { text } from '#shared/values';
import type { PaymentRow } from '../records';

const TRIMMED = ' \t\n\r\0\v';
const IBAN_ROUTES = ['sepa', 'swift', 'standing_order'];

interface Fingerprinted {
  amount?: number | null;
  currency?: string | null;
  iban?: string | null;
  fromAccount?: string | null;
  reference?: string | null;
  paymentType?: string | null;
  toAccount?: string | null;
  toCardId?: string | null;
}

/** Takes NUL off the ends, and leaves a form feed. */
export function serverTrim(value: unknown): string {
  const characters = text(value).split('');
  const isKept = (character: string) => !TRIMMED.includes(character);
  return characters.slice(characters.findIndex(isKept), characters.findLastIndex(isKept) + 1).join('');
}

export function asciiUpper(value: string): string {
  return value.replace(/[a-z]/g, (letter) => letter.toUpperCase());
}

function withoutBlanks(value: unknown): string {
  return text(value).replace(/[ \t\n\v\f\r]/g, '');
}

/** Rounding to 15 digits first makes 1.005 come to 101, although 1.005 × 100 is a little under 100.5. */
export function serverCents(amount: number | null | undefined): number {
  const hundredths = Number(amount) * 100;
  if (!Number.isFinite(hundredths)) return 0;
  const size = Math.abs(hundredths);
  return Math.sign(hundredths) * Math.round(size >= 1 ? Number(size.toPrecision(15)) : size) + 0;
}

function commonFields({ amount, currency, iban, fromAccount, reference }: Fingerprinted): string[] {
  return [
    BigInt(serverCents(amount)).toString(),
    asciiUpper(serverTrim(currency)),
    asciiUpper(withoutBlanks(iban)),
    serverTrim(fromAccount),
    serverTrim(reference),
  ];
}

export function approvalFingerprint(payment: Fingerprinted): string {
  return sha256Hex([LABELS.paymentFingerprintV1, ...commonFields(payment)].join('|'));
}

export function approvalFingerprintV2(payment: Fingerprinted): string {
  const { paymentType, toAccount, toCardId } = payment;
  const route = [serverTrim(paymentType).toLowerCase(), withoutBlanks(toAccount), serverTrim(toCardId)];
  return sha256Hex([LABELS.paymentFingerprintV2, ...commonFields(payment), ...route].join('|'));
}

function fieldsOf(row: PaymentRow): Fingerprinted {
  return {
    amount: row.amount,
    currency: row.currency,
    iban: row.beneficiary_iban,
    fromAccount: row.from_account,
    reference: row.reference,
    paymentType: row.payment_type,
    toAccount: row.to_account,
    toCardId: row.to_card_id,
  };
}

export function rowFingerprint(row: PaymentRow): string {
  return approvalFingerprintV2(fieldsOf(row));
}

function isRoutedByIban(row: PaymentRow): boolean {
  const type = serverTrim(row.payment_type).toLowerCase() || 'sepa';
  return IBAN_ROUTES.includes(type) && !serverTrim(row.to_account) && !serverTrim(row.to_card_id);
}

/** Version 1 names neither type, account nor card, so it covers only a payment that its IBAN alone routes. */
export function fingerprintCovers(fingerprint: string | null, row: PaymentRow): boolean {
  const digest = text(fingerprint).toLowerCase();
  return digest === rowFingerprint(row) || (isRoutedByIban(row) && digest === approvalFingerprint(fieldsOf(row)));
}
