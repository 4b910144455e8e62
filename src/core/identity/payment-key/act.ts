/** An act that the person confirms on the device that sends it, and the message that is signed for it. */
import { LABELS } from '#shared/labels';
import { isOneOf } from '#shared/values';

export const ACTS = [
  'bill.decide',
  'bill.pay',
  'bill.ask',
  'budget.approve',
  'move.decide',
  'cashcall.send',
  'invoice.payment',
  'invoice.cancel',
] as const;

export const DECISIONS = ['approved', 'declined', 'paid', 'asked', 'sent', 'cancelled'] as const;

export type ActKind = (typeof ACTS)[number];

export interface Act {
  kind: ActKind;
  company_uid: string;
  record_id: string;
  /** The record's approval fingerprint. Like `approval_record_id`, empty when there is none. */
  fp_v2: string;
  approval_record_id: string;
  decision: string;
}

type Field = string | number | null | undefined;

/** Narrower than `trim` and `toLowerCase` on purpose: the service must arrive at the very same text. */
function lc(value: Field): string {
  return String(value ?? '')
    .replace(/^[ \t\n\r\0\v]+|[ \t\n\r\0\v]+$/g, '')
    .replace(/[A-Z]/g, (letter) => letter.toLowerCase());
}

export function act(
  kind: string,
  companyUid: Field,
  recordId: Field,
  fingerprint: Field,
  approvalRecordId: Field,
  decision: string,
): Act {
  if (!isOneOf(kind, ACTS)) throw new Error(`unknown act ${kind}`);
  if (!isOneOf(lc(decision), DECISIONS)) throw new Error(`unknown decision ${decision}`);
  return {
    kind,
    company_uid: lc(companyUid),
    record_id: lc(recordId),
    fp_v2: lc(fingerprint),
    approval_record_id: lc(approvalRecordId),
    decision: lc(decision),
  };
}

export function actMessage({ company_uid, record_id, fp_v2, approval_record_id, decision }: Act, at: string): string {
  const fields = [company_uid, record_id, fp_v2, approval_record_id, decision].map(lc);
  return [LABELS.paymentAct, 'v1', 'approve', ...fields, at].join('|');
}
