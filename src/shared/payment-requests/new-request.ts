/** A new payment request as a person types it, and its checks. */
import { isDay } from '#shared/days';
import { currencyDecimals } from '#shared/money';
import { typedInAnyMarks } from '#shared/typed-amount';
import { isUuid, text } from '#shared/values';
import { isCurrencyCode } from './records';

/** The service's own table, which is shorter than that of `currencyDecimals`. Every other currency has two. */
const DECIMALS: Record<string, number> = { JPY: 0, KRW: 0, ISK: 0, BHD: 3, JOD: 3, KWD: 3, OMR: 3, TND: 3 };
const MOST_MINOR_UNITS = 10_000_000_000;
const LONGEST_REFERENCE = 60;

/** A file in the company's vault, a bill's file, a stored document, or a file on this Mac. */
export type PayreqAttachment =
  | { blob: string; name?: string | null; mime?: string | null }
  | { bill: string }
  | { invoiceId: number }
  | { path: string };

export interface PayreqInput {
  /** As typed. */
  amount: string;
  currency: string;
  reference?: string | null;
  due?: string | null;
  /** The company whose To Pay receives the request. */
  toUid?: string | null;
  files?: PayreqAttachment[];
}

export interface PayreqBody {
  amount: string;
  currency: string;
  reference?: string;
  due?: string;
  to_uid?: string;
}

function decimalsOf(currency: string): number {
  return DECIMALS[currency.toUpperCase()] ?? 2;
}

/** "1.250,50" and "1,250.50" are both "125050". Null for anything that is not an amount above zero. */
export function typedMinorStr(typed: string, currency: string): string | null {
  const read = typedInAnyMarks(typed, currency);
  const minor = ((read ?? 0) * 10 ** decimalsOf(currency)) / 10 ** currencyDecimals(currency);
  return Number.isInteger(minor) && minor > 0 && minor <= MOST_MINOR_UNITS ? String(minor) : null;
}

/** "5000" is "50.00" in EUR and "5000" in JPY. */
export function minorAsDecimal(minor: string, currency: string): string {
  const decimals = decimalsOf(currency);
  return (Number(minor) / 10 ** decimals).toFixed(decimals);
}

export function payreqBody(
  input: Partial<PayreqInput>,
  ownUid: string | null,
): { ok: true; body: PayreqBody } | { ok: false; error: string } {
  const refused = (error: string) => ({ ok: false, error }) as const;
  const currency = text(input.currency).trim().toUpperCase();
  if (!isCurrencyCode(currency)) return refused('Pick the currency');
  const amount = typedMinorStr(text(input.amount), currency);
  if (!amount) return refused('Type the amount (for example 1,250.00)');
  const reference = text(input.reference).trim();
  if (reference.length > LONGEST_REFERENCE) return refused('Keep the reference under 60 characters');
  const due = text(input.due).trim();
  if (due && !isDay(due)) return refused('The due date is a day');
  const toUid = text(input.toUid).trim().toLowerCase();
  if (toUid && !isUuid(toUid)) return refused('A Tolvik UID looks like 9f1c2a40-…-…');
  if (toUid && toUid === ownUid?.toLowerCase()) return refused('A company does not send a request to itself');
  return {
    ok: true,
    body: { amount, currency, ...(reference && { reference }), ...(due && { due }), ...(toUid && { to_uid: toUid }) },
  };
}
