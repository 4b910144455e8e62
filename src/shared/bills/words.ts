import { SERVICE_NAME } from '#shared/addresses';
import { isKeyOf, type JsonRecord, record, recordOrNull, textOrNull } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { localZone } from '#shared/zones';

/** As much of a failed bills call as these words read. */
type Refusal = { code?: number | null; details?: JsonRecord | null };

const NEW_PAYEE_WAIT = 2608;
export const DECIDED_MEANWHILE = 2602;
export const CHANGED_AFTER_APPROVAL = 2604;
export const NOTHING_TO_PAY_FROM = 2605;
export const ABOVE_QR_LIMIT = 2707;

export const PICK_ACCOUNT = 'Pick the account to pay from';
export const ONLY_IBANS =
  'Only an IBAN can be paid from here. Ask the payee for one, or pay it at your bank and mark it as paid.';

/** Said whatever the service's message is. */
const FIXED_SENTENCES: Record<number, string> = {
  2600: 'To Pay is not on for this company yet',
  2601: 'This file is already in To Pay',
  2604: 'The bill changed after it was approved — approve it again',
  2606: 'A guest can give advice, not approve',
  2607: 'This bill was filed with a VAT run and can’t change',
  2650: 'The cash book is not on for this company',
};

/** Said when the service has no message of its own, which would be more exact. */
const FALLBACK_SENTENCES: Record<number, string> = {
  2602: 'This bill can’t do that now — look at it again',
  2603: 'A second approver is needed for this bill',
  2605: 'There is nothing to pay from yet',
  2608: 'This new payee can be paid 24 hours after it was added',
  2706: 'Tolvik can’t vouch for this payee’s account — it can’t be paid by QR',
  2707: 'Above the company’s QR limit — a manager or an owner approves it first',
  2710: 'The payee of a Tolvik payment request comes from Tolvik — it can’t be changed',
};

/** The sentence for a refused call: by its answer code, else by its HTTP status. */
export function billCodeSentence(code: number | null, status: number, message?: string | null): string {
  const said = message?.trim();
  const fixed = FIXED_SENTENCES[code ?? 0];
  if (fixed) return fixed;
  const fallback = FALLBACK_SENTENCES[code ?? 0];
  if (fallback) return said || fallback;

  if (status === 0) return `${SERVICE_NAME} can’t be reached — try again in a moment`;
  if (status === 401) return 'Sign in to Tolvik again';
  if (status === 403) return said || 'Your role in this company does not allow this';
  if (status >= 500) return `${SERVICE_NAME} had a problem — try again in a moment`;
  return said || `${SERVICE_NAME} answered ${status}`;
}

/** The details of a refusal. For two codes the service may put them at the top of its answer. */
export function refusalDetailsOf(json: unknown, code: number | null): JsonRecord | null {
  const answer = record(json);
  const details = recordOrNull(record(answer.error).details ?? answer.details);
  if (details) return details;
  if (code === NEW_PAYEE_WAIT && typeof answer.payable_at === 'string') {
    return { payee_added_at: textOrNull(answer.payee_added_at), payable_at: answer.payable_at };
  }
  return code === ABOVE_QR_LIMIT && typeof answer.settings === 'string' ? { settings: answer.settings } : null;
}

export type PayeeWait = { payeeAddedAt: string | null; payableAt: string };

/** When a payee who is too new to be paid can be. */
export function payeeWaitOf({ code, details }: Refusal): PayeeWait | null {
  const payableAt = textOrNull(details?.payable_at);
  if (code !== NEW_PAYEE_WAIT || payableAt === null || Number.isNaN(Date.parse(payableAt))) return null;
  return { payeeAddedAt: textOrNull(details?.payee_added_at), payableAt };
}

/** Whether the limit that was passed is the company's QR limit in Settings. */
export function qrLimitInSettings({ code, details }: Refusal): boolean {
  return code === ABOVE_QR_LIMIT && details?.settings === 'qr_limit';
}

const ARRIVED_BY = {
  mail: 'mail-in',
  'mail-in': 'mail-in',
  mail_in: 'mail-in',
  upload: 'upload',
  drop: 'drop',
  share: 'share',
  snap: 'Snap',
  mirror: 'Tolvik',
  qr: 'QR request',
  api: 'Tolvik',
};

/** How a bill came, as in "arrived by mail-in". */
export function arrivedBy(channel: string | null | undefined): string {
  const given = channel || 'mail';
  return isKeyOf(given, ARRIVED_BY) ? ARRIVED_BY[given] : given;
}

export function payableFromWords(payableAt: string, timeZone?: string | null): string {
  return `Payable from ${dayTime(payableAt, timeZone || localZone())} — a new payee can be paid 24 hours after it was added`;
}
