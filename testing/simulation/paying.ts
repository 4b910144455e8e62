/** Paying bills, at once or after asking the owner, and what may be done to a payment that is not finished. */
import { randomUUID } from 'node:crypto';
import { rowFingerprint } from '#core/payments/approval/fingerprint';
import type { OutgoingPayment, PaymentOutcome, PaymentRow } from '#core/payments/records';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { errorText } from '#shared/errors';
import type { PaymentDraft } from '#shared/payment-draft';
import type { AppPayStatus } from '#shared/payment-states';
import { isOneOf } from '#shared/values';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { NO_BANK, PAYING_ACCOUNT, reachBank, transfersOf } from './banks';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND, type Office } from './office';
import type { BankName, Step } from './plan';
import { nth } from './random';
import { holds } from './roles';

function draftOf({ number, bank }: Step): PaymentDraft {
  return { ...FUEL_PAYMENT, fromAccount: PAYING_ACCOUNT[bank], amount: 1000 + number, reference: `Bill-${number}` };
}

function bankOf({ fromAccount }: PaymentDraft): BankName {
  return fromAccount === PAYING_ACCOUNT.wise ? 'wise' : 'portal';
}

interface Sheet {
  key: string | null;
  told?: string[];
}

/** One press of the send button. Like the sheet, it keeps the payment's key until the payment is said to have failed. */
async function press(office: Office, mac: Mac, draft: PaymentDraft, sheet: Sheet) {
  const { clock, model } = office;
  const atBanks = () => JSON.stringify(transfersOf(office, draft.reference ?? ''));
  const bill = model.bill(draft.reference ?? '');
  async function execute(verificationToken?: string): Promise<PaymentOutcome> {
    const resume = { idempotencyKey: sheet.key, verificationToken, told: sheet.told };
    const before = atBanks();
    const outcome = await clock.run(mac.bridge.paymentExecute(mac.bankId(bankOf(draft)), draft, resume));
    if (atBanks() !== before && !holds(office, mac, 'payments.execute'))
      model.beyondRole.push(`${mac.name} took ${draft.reference} to the bank.`);
    if (outcome.status === 'failed') sheet.key = null;
    if ('idempotencyKey' in outcome) sheet.key = outcome.idempotencyKey;
    if (sheet.key) bill.keys.add(sheet.key);
    bill.wasPaid ||= outcome.status === 'executed';
    return outcome;
  }

  let first = await execute();
  if (first.status === 'paid_before' && bill.isPart) {
    sheet.told = first.told;
    first = await execute();
  }
  if (first.status !== 'needs_verification') return first;
  const confirming = clock.run(mac.bridge.bankCardChallengeConfirm(mac.mcId, first.challenge, PORTAL_CODE));
  return confirming.then(execute, (error): PaymentOutcome => ({ status: 'invalid', problems: [errorText(error)] }));
}

function outcomeWords(outcome: PaymentOutcome): string {
  if (outcome.status === 'invalid') return `invalid (${outcome.problems.join(' ')})`;
  return 'error' in outcome ? `${outcome.status} (${outcome.error})` : outcome.status;
}

/** Presses until the bill is paid or prepared, or the person's patience ends. */
export async function insist(office: Office, mac: Mac, draft: PaymentDraft, key: string | null, presses: number) {
  const sheet: Sheet = { key };
  const outcomes: PaymentOutcome[] = [];
  while (outcomes.length < presses && mac.isUp && !isOneOf(outcomes.at(-1)?.status, ['executed', 'awaiting_bank'])) {
    outcomes.push(await press(office, mac, draft, sheet));
    // A recorded payment's sheet makes no new one, and after a cancellation that would be a new decision.
    if (!sheet.key && (key || office.model.bill(draft.reference ?? '').wasCancelled)) break;
  }
  return `${draft.reference}: ${outcomes.map(outcomeWords).join(', then ')}`;
}

export const payBill: Action = async (office, mac, step) => {
  if (!(await reachBank(office, mac, step.bank))) return NO_BANK;
  // Now and then Wise only lets the transfer be prepared.
  office.token.mayFund = step.picks[0] % 4 > 0;
  return insist(office, mac, draftOf(step), null, 1 + (step.picks[1] % 2));
};

export const askOwner: Action = async ({ model }, mac, step) => {
  const draft = draftOf(step);
  model.bill(draft.reference ?? '').approval = 'asked';
  const asked = await mac.bridge.paymentAskOwner(mac.bankId(step.bank), draft);
  if (!asked.ok) throw new Error(asked.error);
  return `${draft.reference} at ${step.bank}`;
};

/** The owner decides once, in another app, on a payment as this device has it. */
export const ownerDecides: Action = async ({ clock, model, sandbox }, mac, { picks }) => {
  const rows = mac.rows<PaymentRow>("SELECT * FROM outgoing_payments WHERE status = 'awaiting_owner' ORDER BY amount");
  const undecided = rows.filter(({ reference }) => model.bill(reference ?? '').approval === 'asked');
  const row = nth(undecided, picks[0]);
  if (!row) return NOTHING_AT_HAND;
  const items = await clock.run(mac.bridge.approvalsList(mac.mcId));
  const parent_id = items.find(({ paymentId }) => paymentId === row.id)?.paymentRecordId;
  const decision = picks[1] % 4 > 0 ? 'approved' : 'declined';
  const body = { decision, fingerprint: rowFingerprint(row) };
  sandbox.network.records.put(DEMO_COMPANIES.aurelia.uid, {
    record_id: randomUUID(),
    kind: 'approval',
    parent_id,
    body,
  });
  model.bill(row.reference ?? '').approval = decision;
  return `${row.reference} ${decision}`;
};

/** The owner pays a transfer that this device shows as waiting in Wise. Another may have cancelled it. */
export const ownerPays: Action = async ({ model, profile }, mac, { picks }) => {
  const payment = await listedPayment(mac, picks[0], 'awaiting_bank');
  const transfer = profile.state.transfers.find((each) => each.customerTransactionId === payment?.idempotencyKey);
  const [balance] = profile.state.balances;
  if (transfer?.status !== 'incoming_payment_waiting' || !balance) return NOTHING_AT_HAND;
  model.bill(transfer.reference ?? '').wasPaidInWise = profile.fund(transfer.id, balance);
  return `${transfer.reference}`;
};

/** One of the payments that this device lists so, whoever began it. */
async function listedPayment(mac: Mac, pick: number, ...statuses: AppPayStatus[]) {
  const payments = await mac.bridge.paymentList(mac.mcId);
  const listed = payments.filter(({ status }) => statuses.includes(status));
  return nth(listed, pick);
}

/** Sends a payment that is recorded already. */
export async function sendOn(office: Office, mac: Mac, payment: OutgoingPayment): Promise<string> {
  if (!(await reachBank(office, mac, bankOf(payment)))) return NO_BANK;
  return insist(office, mac, payment, payment.idempotencyKey, 2);
}

/** It also tries payments that the owner has not approved. */
export const resumePayment: Action = async (office, mac, { picks }) => {
  const payment = await listedPayment(mac, picks[0], 'pending', 'awaiting_owner');
  return payment ? sendOn(office, mac, payment) : NOTHING_AT_HAND;
};

export const cancelPayment: Action = async ({ clock, model }, mac, { picks }) => {
  const payment = await listedPayment(mac, picks[0], 'pending', 'awaiting_owner', 'awaiting_bank');
  if (!payment) return NOTHING_AT_HAND;
  model.bill(payment.reference ?? '').wasCancelled = true;
  const cancelling = clock.run(mac.bridge.paymentCancel(mac.mcId, payment.id));
  const outcome = await cancelling.then((list) => list.find(({ id }) => id === payment.id)?.status, errorText);
  return `${payment.reference}: ${outcome}`;
};

const PAYING_REQUEST: Record<BankName, RegExp> = {
  portal: /^PATCH .*\/authorize$/,
  wise: /^POST .*\/transfers\/\d+\/payments$/,
};

/** The colleague has it in hand, and the bank acts on it only after the cancellation. */
export const cancelWhileSending: Action = async (office, mac, { picks }) => {
  const payment = await listedPayment(mac, picks[0], 'pending');
  const colleague = Object.values(office.macs).find((other) => other !== mac && other.isUp);
  const listed = await colleague?.bridge.paymentList(colleague.mcId);
  const theirs = listed?.find(({ idempotencyKey }) => idempotencyKey === payment?.idempotencyKey);
  if (!payment || !colleague || theirs?.status !== 'pending') return NOTHING_AT_HAND;
  const bank = bankOf(theirs);
  if (!(await reachBank(office, colleague, bank))) return NO_BANK;

  const held = office.sandbox.hold(PAYING_REQUEST[bank]);
  const sending = insist(office, colleague, theirs, theirs.idempotencyKey, 1);
  await Promise.race([held.arrived, sending]);
  office.model.bill(payment.reference ?? '').wasCancelled = true;
  const cancelled = await office.clock.run(mac.bridge.paymentCancel(mac.mcId, payment.id)).then(() => '', errorText);
  held.release();
  return `${await sending}${cancelled && ` (not cancelled: ${cancelled})`}`;
};
