/** Creating, sending, settling and cancelling an invoice. The service decides whether its state allows the act. */

import { accessOf } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { hasDayShape } from '#shared/days';
import type { InvoiceRefusal, InvoiceRights, SalesInvoice } from '#shared/invoicing/records';
import { isPositiveInteger, type JsonRecord } from '#shared/values';
import * as client from './client';
import { actFingerprint, confirmAct, moneyWords, refusalOfAct } from './confirmation';
import { rightsOf } from './facts';
import { passedOnMeanwhile } from './form-data';
import { type Company, companyOf, draftKey, note } from './kept';
import { CODES, fail, NO_UID, OFFLINE, refusal, refusalWords } from './refusals';

export interface ReceivedPayment {
  amount_minor: number;
  paid_on: string;
  /** "bank", or the number of one of the company's payment methods at the service. */
  method: string;
  reference: string | null;
}

const NOT_AN_ISSUER = fail('Your role in this company does not issue invoices — ask a manager', CODES.roleRefused);
const MAY_NOT_RECORD = fail('Recording a payment needs Approve payments — ask a manager', CODES.roleRefused);
const MAY_NOT_CANCEL = fail('Cancelling needs Approve payments or Manage people — ask a manager', CODES.roleRefused);
const UNUSABLE_PAYMENT = fail('The amount and the day it was paid', CODES.unusable);

/** The company in which the person may do this. */
function companyFor(mcId: number, right: keyof InvoiceRights, refused: InvoiceRefusal) {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  return rightsOf(accessOf(company.primary))[right] ? { ok: true as const, ...company } : refused;
}

/**
 * `formKind` names one attempt at an invoice: however often it is tried, it makes one. `said` is for the journal, and `told`
 * are the invoices that the person knows to ask for the same already.
 */
export async function create(
  mcId: number,
  formKind: string,
  body: JsonRecord,
  said: string | null,
  told: readonly string[] = [],
) {
  const company = companyFor(mcId, 'issue', NOT_AN_ISSUER);
  if (!company.ok) return company;
  if (!isOnline()) return OFFLINE;
  const { primary, uid } = company;
  const key = draftKey(uid, formKind);
  // An earlier try may have made the invoice itself.
  const passedOn = key.isTaken() ? null : await passedOnMeanwhile(primary, body.source, told);
  if (passedOn) return passedOn;
  const ask = () => client.create(uid, { ...body, draft_key: key.take() });
  let answer = await ask();
  if (answer.ok && answer.existing && answer.invoice.state === 'canceled') {
    // Made by an earlier try whose answer was lost, and cancelled since.
    key.forget();
    answer = await ask();
  }
  if (!answer.ok) return refusal(primary, answer);
  key.forget();
  const { invoice, existing } = answer;
  if (!existing) note(uid, invoice, { act: 'created', note: said });
  return { ok: true as const, invoice, existing };
}

export async function send(mcId: number, id: number, notify: boolean) {
  const company = companyFor(mcId, 'issue', NOT_AN_ISSUER);
  if (!company.ok) return company;
  if (!isOnline()) return OFFLINE;
  const { primary, uid } = company;
  const answer = await client.send(uid, id, notify);
  if (!answer.ok) return refusal(primary, answer);
  const { invoice, existing, request_error } = answer;
  if (!existing) note(uid, invoice, { act: 'sent', note: notify ? 'with the e-mail' : null });
  return { ok: true as const, invoice, existing, request_error };
}

/** What is due and paid is judged on the invoice as the service has it now, never on a kept copy. */
async function invoiceNow({ primary, uid }: Company, id: number) {
  const answer = await client.show(uid, id);
  return answer.ok ? answer : refusal(primary, answer);
}

function tooMuch({ due_minor, currency }: SalesInvoice): InvoiceRefusal {
  return fail(refusalWords(CODES.tooMuch, '', { due_minor }, currency), CODES.tooMuch);
}

/** Records money that reached the company outside the service. */
export async function payment(mcId: number, id: number, received: ReceivedPayment) {
  const company = companyFor(mcId, 'record', MAY_NOT_RECORD);
  if (!company.ok) return company;
  const { amount_minor, paid_on, reference } = received;
  if (!isPositiveInteger(amount_minor) || !hasDayShape(paid_on)) return UNUSABLE_PAYMENT;
  if (!isOnline()) return OFFLINE;
  const now = await invoiceNow(company, id);
  if (!now.ok) return now;
  const { number, currency, due_minor } = now.invoice;
  if (amount_minor > due_minor) return tooMuch(now.invoice);

  const { primary, uid } = company;
  const confirmed = await confirmAct(uid, 'payment', {
    id,
    fingerprint: actFingerprint('payment', now.invoice, amount_minor, paid_on),
    prompt: `record ${moneyWords(amount_minor, currency)} paid on ${number}`,
  });
  if (!confirmed.ok) return confirmed;
  const method = /^\d+$/.test(received.method) ? Number(received.method) : 'bank';
  const body = { amount_minor, paid_on, method, reference, confirm: confirmed.confirm };
  const answer = await client.payment(uid, id, body);
  if (!answer.ok) return refusalOfAct(primary, answer, currency);
  const { invoice, existing } = answer;
  const by = method === 'bank' ? 'bank transfer' : String(method);
  note(uid, invoice, { act: 'payment', amount_minor, paid_on, method: by, reference });
  return { ok: true as const, invoice, existing, via: confirmed.via };
}

/** Only an invoice that its client has already seen needs a confirmation. */
function needsConfirmation({ sent, state }: SalesInvoice): boolean {
  return sent && state !== 'canceled' && state !== 'draft';
}

export async function cancel(mcId: number, id: number, given: string | null) {
  const company = companyFor(mcId, 'cancel', MAY_NOT_CANCEL);
  if (!company.ok) return company;
  if (!isOnline()) return OFFLINE;
  const now = await invoiceNow(company, id);
  if (!now.ok) return now;
  const { number, currency, total_minor, paid_minor, state } = now.invoice;
  if (paid_minor > 0 || state === 'paid') return fail(refusalWords(CODES.wrongState, ''), CODES.wrongState);

  const { primary, uid } = company;
  const confirmed = needsConfirmation(now.invoice)
    ? await confirmAct(uid, 'cancel', {
        id,
        fingerprint: actFingerprint('cancel', now.invoice, total_minor),
        prompt: `cancel ${number} for ${moneyWords(total_minor, currency)}`,
      })
    : null;
  if (confirmed && !confirmed.ok) return confirmed;
  const reason = given?.trim() || null;
  const answer = await client.cancel(uid, id, { reason, ...(confirmed && { confirm: confirmed.confirm }) });
  if (!answer.ok) return refusalOfAct(primary, answer, currency);
  const { invoice, existing } = answer;
  note(uid, invoice, { act: 'cancelled', note: reason });
  return { ok: true as const, invoice, existing, via: confirmed?.via ?? null };
}
