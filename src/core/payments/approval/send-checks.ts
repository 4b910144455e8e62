/** A recorded payment goes to the bank only as it is stored, and an asked one only as the owner approved it. */
import { isHeard, isSharedFromHere, loggedPayment } from '#core/sharing/outbox/hooks/payments';
import type { PaymentDraft } from '#shared/payment-draft';
import { isOneOf, text } from '#shared/values';
import { paymentRow } from '../intents';
import { type PaymentRow, type Refused, refused } from '../records';
import { listApprovals } from '.';
import { NOT_APPROVED, stateOf, storedDecisions } from './decisions';
import { asciiUpper, serverCents, serverTrim } from './fingerprint';

const NOT_THE_ONE_ASKED = 'This payment is not the one the owner was asked about — ask the owner again.';
const CHANGED_SINCE_STARTED =
  'This payment was changed after it was started — send it as it was, or cancel it and start a new one.';
const NOT_BORNE_OUT =
  'Nothing but its entry in the list shows that somebody who may pay began this payment — cancel it, and pay anew what is owed.';
const WAITING = 'This payment is waiting for the owner.';

/** The fields that say where the money goes, each with its column. */
const ROUTING = [
  ['type', 'payment_type'],
  ['fromAccount', 'from_account'],
  ['currency', 'currency'],
  ['reference', 'reference'],
  ['beneficiaryName', 'beneficiary_name'],
  ['beneficiaryIban', 'beneficiary_iban'],
  ['beneficiaryBic', 'beneficiary_bic'],
  ['toAccount', 'to_account'],
  ['toCardId', 'to_card_id'],
  ['sellCurrency', 'sell_currency'],
  ['buyCurrency', 'buy_currency'],
  ['scheduleFrequency', 'schedule_frequency'],
  ['scheduleStart', 'schedule_start'],
  ['scheduleEnd', 'schedule_end'],
] as const satisfies [keyof PaymentDraft, keyof PaymentRow][];

/** Those of them that decide who gets the money. The service words an order's reference as it likes. */
const PAYEE = ROUTING.filter(([field]) => isOneOf(field, ['currency', 'beneficiaryIban', 'toAccount', 'toCardId']));

type SendCheck = { ok: true; draft: PaymentDraft } | Refused;

function comparable(field: keyof PaymentDraft, value: unknown): string {
  return serverTrim(field === 'beneficiaryIban' ? asciiUpper(text(value).replace(/\s/g, '')) : value);
}

function isSameRoute(row: PaymentRow, form: PaymentDraft): boolean {
  return ROUTING.every(([field, column]) => {
    const stored = comparable(field, row[column]);
    // The sheet fills in the BIC that the bank finds for the IBAN, which is no change of the person's.
    return (field === 'beneficiaryBic' && !stored) || stored === comparable(field, form[field]);
  });
}

/** The form with the stored values written over it, unless it is another payment. */
export function storedDraft(row: PaymentRow, form: PaymentDraft, changedWords = NOT_THE_ONE_ASKED): SendCheck {
  if (serverCents(form.amount) !== serverCents(row.amount) || !isSameRoute(row, form)) return refused(changedWords);
  const route = Object.fromEntries(ROUTING.map(([field, column]) => [field, row[column]]));
  const sourceInvoiceId = row.source_invoice_id ?? form.sourceInvoiceId;
  return { ok: true, draft: { ...form, ...route, amount: row.amount, sourceInvoiceId } };
}

/** An asked payment is sent on the owner's word alone. Its status can come from a device of someone who may not decide. */
export function needsApproval({ status, approval_request_json }: PaymentRow): boolean {
  return status === 'awaiting_owner' || (status === 'pending' && approval_request_json !== null);
}

/**
 * The service makes the fingerprint too, and it names neither the payee nor the BIC. Both stand in the log as they were
 * when the owner was asked, while the row may have come from a colleague's device.
 */
function isPayeeAsAsked(row: PaymentRow): boolean {
  const asked = loggedPayment(row);
  const isAsAsked = (column: 'beneficiary_name' | 'beneficiary_bic') =>
    !asked || !(column in asked) || serverTrim(asked[column]) === serverTrim(row[column]);
  return isAsAsked('beneficiary_name') && isAsAsked('beneficiary_bic');
}

/** Reads the decisions afresh when it can, so that one given a moment ago counts. */
export async function approvedSend(id: number, form: PaymentDraft): Promise<SendCheck> {
  const before = paymentRow(id);
  if (!before) return refused(WAITING);
  const checked = storedDraft(before, form);
  if (!checked.ok) return checked;

  const items = await listApprovals(before.managed_client_id);
  const row = paymentRow(id);
  if (!row || !items.some(({ paymentId }) => paymentId === row.id)) return refused(WAITING);
  if (!isPayeeAsAsked(row)) return refused(NOT_THE_ONE_ASKED);
  // The approval and the form are judged against one and the same reading of the row.
  const state = stateOf(row, storedDecisions(row));
  return state === 'approved' ? storedDraft(row, form) : refused(NOT_APPROVED[state] ?? WAITING);
}

/**
 * Whoever prepares payments can write a payment's row in the vault. The log tells of those that others began, and on what
 * terms.
 */
function isBorneOut(row: PaymentRow): boolean {
  if (isSharedFromHere(row)) return true;
  const told = loggedPayment(row);
  if (!told || !isHeard(row)) return false;
  const isAsTold = PAYEE.every(
    ([field, column]) => !(column in told) || comparable(field, told[column]) === comparable(field, row[column]),
  );
  return isAsTold && (!('amount' in told) || serverCents(Number(told.amount)) === serverCents(row.amount));
}

export function resumedSend(id: number, form: PaymentDraft): SendCheck {
  const row = paymentRow(id);
  if (row?.status !== 'pending') return { ok: true, draft: form };
  return isBorneOut(row) ? storedDraft(row, form, CHANGED_SINCE_STARTED) : refused(NOT_BORNE_OUT);
}
