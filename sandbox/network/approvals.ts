/** The rules of an approval record: who may write which decision, and that it names what it decides. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { LABELS } from '#shared/labels';
import { isOneOf, type JsonRecord, record, text } from '#shared/values';
import { hashHex } from './crypto';
import { stateOf } from './log/format';
import type { CompanyCall, Network } from './network';
import { refuse, requiredText } from './refusals';

const DECISIONS = ['approved', 'declined', 'question', 'answer'];

/**
 * Payer and approver must get the same hash from the same payment, so spaces and the case of
 * currency, IBAN and type are evened out first. The case of the reference counts.
 */
function fingerprintOf(payment: JsonRecord): string {
  const trimmed = (name: string) => text(payment[name]).trim();
  const compact = (name: string) => text(payment[name]).replace(/\s/g, '');
  // The order is part of the hash. Rounding to 15 digits first removes binary noise: 1.005 × 100
  // is 100.49999999999999, which would round to 100 cents instead of 101.
  const fields = [
    Math.round(Number((Number(payment.amount) * 100).toPrecision(15))),
    trimmed('currency').toUpperCase(),
    compact('beneficiary_iban').toUpperCase(),
    trimmed('from_account'),
    trimmed('reference'),
    trimmed('payment_type').toLowerCase(),
    compact('to_account'),
    trimmed('to_card_id'),
  ];
  return hashHex([LABELS.paymentFingerprintV2, ...fields].join('|'));
}

/** Refuses what the caller may not decide, and answers the record as it is to be kept. */
export function readApproval(network: Network, sent: JsonRecord, call: CompanyCall) {
  const body = record(sent.body);
  const parent_id = requiredText(sent, 'parent_id');
  if (sent.rev !== 1) refuse(422, null, 'A decision cannot be changed.');
  if (!isOneOf(body.decision, DECISIONS)) refuse(422, null, 'Unknown decision.');
  // Worked out again from the fields sent, so a decision whose amount or IBAN differs from what
  // was hashed is refused.
  if (body.fingerprint !== fingerprintOf(body)) refuse(422, null, 'The fingerprint is not that of the payment.');
  if (body.via === 'recorded') requiredText(body, 'proof_sha256');

  // Answering a question and recording a decision made elsewhere need only the right to draft.
  const isPreparers = body.decision === 'answer' || body.via === 'recorded';
  if (!call.can(isPreparers ? 'payments.draft' : 'payments.approve')) {
    refuse(403, ANSWER_CODES.roleRefused, 'Your role may not make this decision.');
  }
  const payment = network.log.current(call.company.uid, `qz:pay:${parent_id}`);
  const askedBy = payment && record(stateOf(payment).approval_request).by_person_uid;
  // Answers and recorded decisions are exempt, since they may come from the person who asked for
  // the approval.
  if (!isPreparers && askedBy === call.person.uid) {
    refuse(403, ANSWER_CODES.roleRefused, 'A payment is approved by someone who did not prepare it.');
  }
  // Only these members are kept from what was sent, and the author's name is taken from the
  // caller.
  return {
    record_id: requiredText(sent, 'record_id'),
    kind: 'approval',
    parent_id,
    rev: 1,
    body,
    author_label: call.person.name,
    client_created_at: requiredText(sent, 'client_created_at'),
  };
}
