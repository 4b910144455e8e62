/** An approval is of the order that its approver saw. */
import { sha256Hex } from '#core/base/hash';
import { canonicalJson } from '#core/network/canonical-json';
import { type StoredRules, supplierEdit } from '#shared/budget/rules/approvals';
import { fingerprinted } from '#shared/provisioning/order/approval';
import type { OrderBody } from '#shared/provisioning/records';

export function orderFingerprint(body: OrderBody): string {
  return sha256Hex(canonicalJson(fingerprinted(body)));
}

/** A supplier may lower the amount, or raise it a little, without a new approval. */
export function approvalStale(body: OrderBody, rules?: StoredRules): boolean {
  const approval = body.approvals?.at(-1);
  if (!approval || approval.fingerprint === orderFingerprint(body)) return false;
  const change = body.supplier_changes?.at(-1);
  return change ? supplierEdit(change.before_minor, change.after_minor, rules).reapprove : true;
}
