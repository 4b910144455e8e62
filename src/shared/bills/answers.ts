import { record } from '#shared/values';
import { type BillCheck, checksOf } from './blocks';
import { type BillState, isBillId } from './vocabulary';
import { billStateOf, flagOf, revisionOf, textOf } from './wire';

/** The answer to adding, changing or paying a bill. The optional fields are there only when the service sent them. */
export type BillMoved = {
  bill: string;
  state: BillState;
  rev: number;
  created?: boolean;
  fingerprint?: string | null;
  /** A link went out to the person who was asked. */
  linkSent?: boolean;
  checks?: BillCheck[];
};

/** The payment record that the service made for a bill, which this Mac then sends to the bank. */
export type BillPayOrder = {
  recordId: string;
  object: string;
  /** The payment's approval fingerprint, version 2. */
  fpV2: string | null;
  idempotencyKey: string;
  status: string | null;
};

export function billMovedOf(data: unknown): BillMoved | null {
  const raw = record(data);
  if (!isBillId(raw.bill)) return null;
  const checks = [raw, record(raw.body)].map(({ review }) => record(record(review).ai).checks).find(Array.isArray);
  return {
    bill: raw.bill.toLowerCase(),
    state: billStateOf(raw.state),
    rev: revisionOf(raw.rev),
    ...('created' in raw && { created: flagOf(raw.created) }),
    ...('fingerprint' in raw && { fingerprint: textOf(raw.fingerprint) }),
    ...('link_sent' in raw && { linkSent: flagOf(raw.link_sent) }),
    ...(checks && { checks: checksOf(checks) }),
  };
}

/** Null without a record id or an idempotency key: such an order could be paid twice. */
export function billPayOrderOf(pay: unknown): BillPayOrder | null {
  const raw = record(pay);
  const idempotencyKey = textOf(raw.idempotency_key);
  if (!isBillId(raw.record_id) || !idempotencyKey) return null;
  const recordId = raw.record_id.toLowerCase();
  return {
    recordId,
    object: textOf(raw.object) ?? `qz:pay:${recordId}`,
    fpV2: textOf(raw.fp_v2),
    idempotencyKey,
    status: textOf(raw.status),
  };
}
