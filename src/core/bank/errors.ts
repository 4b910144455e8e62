import { errorText } from '#shared/errors';
import { type JsonRecord, records } from '#shared/values';

/** The failure of any bank operation, whatever the bank's kind. */
export class WebbankError extends Error {
  override readonly name = 'WebbankError';
  /** The HTTP status of the bank's answer; 0 when none came. */
  readonly status: number;
  /** Ours ("NO_COOKIE", "SESSION_DEAD", "TIMEOUT", "BUDGET_…") or the bank's own, as text. */
  readonly code: string | undefined;
  /** The bank's answer, or `{ until }` for a refusal of the request budget. */
  readonly body: unknown;
  /** Set when the bank had already created the transfer, so that a retry authorises it instead of making another. */
  bankTransferId?: string;
  /** Whether the bank has certainly not paid that transfer. It then waits there, and can be asked for again. */
  isUnpaid?: boolean;

  constructor(message: string, status: number, code?: string, body?: unknown) {
    super(message);
    this.status = status;
    this.code = code;
    this.body = body;
  }
}

/** Whether the failure is a bank error with one of these codes. */
export function hasBankCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof WebbankError && error.code !== undefined && codes.includes(error.code);
}

export function notSupported(what: string): WebbankError {
  return new WebbankError(`${what} is not available for this bank.`, 501, 'NOT_SUPPORTED');
}

/** For an answer that reports success but is not of the kind that was asked for. It says nothing of what the bank did. */
export function unreadable(bank = 'The bank'): WebbankError {
  return new WebbankError(`${bank} answered something this app does not read — try again later.`, 502, 'UNREADABLE');
}

/** The records of a list that the answer must have, so that a missing list never passes for an empty one. */
export function listed(value: unknown, bank?: string): JsonRecord[] {
  if (!Array.isArray(value)) throw unreadable(bank);
  return records(value);
}

/** Whether this computer's own request budget refused, so that the request never left. */
export function wasHeldBack(error: unknown): boolean {
  return error instanceof WebbankError && error.code?.startsWith('BUDGET_') === true;
}

/** Whether the bank was not asked because this computer may not ask it so often, or keeps the rest for payments. */
export function wasOverLimit(error: unknown): boolean {
  return hasBankCode(error, 'BUDGET_CAP_HOUR', 'BUDGET_CAP_DAY', 'BUDGET_KEPT_FOR_PAYING');
}

/** The codes with which a payment is turned down before anything is authorised. */
const PRE_AUTH_ERROR_CODES = [
  'DOCUMENT_REQUIRED',
  'NO_ACCOUNT_ID',
  'NO_COUNTRY_ID',
  'NO_RECIPIENT',
  'FX_NOT_SUPPORTED',
  'NO_TRANSFER_ID',
  'NO_ATTACHMENT_ID',
  'PAYMENTS_DISABLED',
  'ROUTE_NOT_AVAILABLE',
] as const;

export type PreAuthCode = (typeof PRE_AUTH_ERROR_CODES)[number];

/** Client errors that leave open whether the bank acted. */
const INCONCLUSIVE_STATUSES = [408, 409, 425, 429];

/** Whether the answer settles the matter: the same request would be refused again. */
export function isFinalRefusal(status: number | null): boolean {
  return status !== null && status >= 400 && status < 500 && !INCONCLUSIVE_STATUSES.includes(status);
}

/** Whether the bank certainly refused. Anything else may have reached it, so the payment stays in doubt. */
export function isDefiniteRejection(error: unknown): boolean {
  if (!(error instanceof WebbankError)) return false;
  return hasBankCode(error, ...PRE_AUTH_ERROR_CODES) || isFinalRefusal(error.status);
}

/** Whether a loop over bank requests should end for now. A single time-out is no reason to. */
export function bankSaidStop(error: unknown): boolean {
  if (!(error instanceof WebbankError)) return false;
  const { status, code, message } = error;
  if (wasHeldBack(error) || status === 423 || status === 429 || status >= 500) return true;
  return status === 0 && code !== 'TIMEOUT' && /network error/i.test(message);
}

/** What a person is told of a failure. Of a line that broke, a request says only in its own terms that no answer came. */
export function bankErrorText(error: unknown): string {
  return errorText(error).replace(/^(Bank: network error: .*|fetch failed|terminated)$/, 'The bank did not answer.');
}

/** The HTTP status of a failure; null when the bank gave no answer. */
export function bankStatusOf(error: unknown): number | null {
  return (error instanceof WebbankError && error.status) || null;
}
