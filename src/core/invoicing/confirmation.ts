/** The person's confirmation of a payment or a cancellation, which holds for that act alone. */
import { sha256Hex } from '#core/base/hash';
import { confirm, onRefusal } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import type { InvoiceRefusal, SalesInvoice } from '#shared/invoicing/records';
import { LABELS } from '#shared/labels';
import { unitsAndCents } from '#shared/written-money';
import type { Failure } from './refusals';
import { fail, refusal } from './refusals';

type ConfirmedAct = 'payment' | 'cancel';

const DECISIONS = { payment: 'paid', cancel: 'cancelled' } as const;

/** "€1,500.00", "USD 50.00" */
export function moneyWords(minor: number, currency: string): string {
  return `${currency === 'EUR' ? '€' : `${currency} `}${unitsAndCents(minor, { thousands: ',', decimal: '.' })}`;
}

/** The service works out the same from the invoice that it holds. A cancellation has no day. */
export function actFingerprint(
  what: ConfirmedAct,
  { id, number, currency }: Pick<SalesInvoice, 'id' | 'number' | 'currency'>,
  amountMinor: number,
  day = '',
): string {
  return sha256Hex([LABELS.invoiceAct, what, id, number, amountMinor, currency.toUpperCase(), day].join('|'));
}

/** `prompt` completes "Touch ID to …". */
export async function confirmAct(
  uid: string,
  what: ConfirmedAct,
  { id, fingerprint, prompt }: { id: number; fingerprint: string; prompt: string },
) {
  const asked = act(`invoice.${what}`, uid, `qz:invoice:${id}`, fingerprint, '', DECISIONS[what]);
  const answer = await confirm(asked, prompt);
  if (answer.ok) return answer;
  const { error, canceled, why } = answer;
  return fail(error, null, { ...(canceled && { canceled }), ...(why && { why }) });
}

/** A refusal of the confirmation has words of its own. */
export function refusalOfAct(primary: number, failure: Failure, currency: string): InvoiceRefusal {
  const keyStep = onRefusal(failure.code, failure.details);
  if (!keyStep) return refusal(primary, failure, currency);
  return fail(keyStep.words, failure.code, { why: keyStep.why });
}
