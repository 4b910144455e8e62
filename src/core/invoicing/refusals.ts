/** The words for what the service refuses of an invoice, and for what this Mac refuses without asking. */
import { background } from '#core/base/background';
import { rememberInvoicesOff } from '#core/company/seats';
import { SERVICE_NAME } from '#shared/addresses';
import { fill } from '#shared/budget/words/fill';
import type { InvoiceRefusal } from '#shared/invoicing/records';
import { isKeyOf, type JsonRecord } from '#shared/values';

/**
 * Other code branches on these. The off code takes the tab away and stops read from falling back
 * to kept invoices, and wrongState lets a top-up go on to its next key.
 */
export const CODES = { roleRefused: 2095, unusable: 2889, off: 2918, wrongState: 2922, tooMuch: 2924 } as const;

const WORDS = {
  2918: 'Invoices are off for this company.',
  2919: 'This client cannot be found or linked.',
  2920: 'This currency is not one of the company’s.',
  2921: 'A 0% line needs its exemption note.',
  2922: 'This invoice’s state does not allow that.',
  2923: 'This order is not yours to invoice.',
  2924: 'More than is due is refused: {due_minor:money2} is due.',
  2925: 'The number could not be given. Try again.',
};

export const NO_CONNECTION = `No connection to ${SERVICE_NAME}`;

/**
 * The group captures only the name, so {due_minor:money2} gives due_minor. The pattern is global
 * because matchAll throws without that flag.
 */
const PLACEHOLDER = /\{(\w+)[^}]*\}/g;

/** Why a route gave nothing. */
export interface Failure {
  ok: false;
  /** 0 when no answer came. */
  status: number;
  code: number | null;
  error: string;
  offline?: true;
  details?: JsonRecord;
}

/**
 * The extra fields are spread last, so they can add offline or details and would also replace an
 * error or code of the same name.
 */
export function fail(error: string, code: number | null = null, extra: Partial<InvoiceRefusal> = {}): InvoiceRefusal {
  return { ok: false, error, code, ...extra };
}

/**
 * One object is shared by all callers, as is OFFLINE. Copy it before changing a field, as refusal
 * does.
 */
export const NO_UID = fail('This company has no Tolvik UID on this Mac yet.');
export const OFFLINE = fail(`${NO_CONNECTION} — invoices go when you are online.`, null, { offline: true });

/**
 * A code without words here gives the service's own message, or a general sentence when that is
 * empty. For a known code the template wins over the message, provided that facts has every name
 * it mentions: 2924 needs due_minor, while 2918 needs nothing.
 */
export function refusalWords(code: number | null, message: string, facts: JsonRecord = {}, currency = 'EUR'): string {
  if (!isKeyOf(code, WORDS)) return message || `${SERVICE_NAME} could not do this just now.`;
  const template = WORDS[code];
  const isTold = [...template.matchAll(PLACEHOLDER)].every(([, name = '']) => Object.hasOwn(facts, name));
  return isTold ? fill(template, facts, currency) : message || template.replace(PLACEHOLDER, '').trim();
}

/** The failure as the pages get it. It also takes the tab away from a company for which invoices are off. */
export function refusal(primary: number, failure: Failure, currency = 'EUR'): InvoiceRefusal {
  const { code, error, details = null } = failure;
  if (code === CODES.off) background('[invoices] off', () => rememberInvoicesOff(primary, true));
  // An offline failure returns before refusalWords, so its error is not replaced by a template.
  // Only the bare NO_CONNECTION text is exchanged for the fuller sentence of OFFLINE.
  if (failure.offline) return { ...OFFLINE, error: error === NO_CONNECTION ? OFFLINE.error : error, code, details };
  // Only a numeric due_minor is let through to the template. Without it, 2924 falls back to the
  // service's message.
  const facts = typeof details?.due_minor === 'number' ? { due_minor: details.due_minor } : {};
  return fail(refusalWords(code, error, facts, currency), code, { details });
}
