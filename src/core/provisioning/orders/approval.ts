/** An approval is of the order that its approver saw. */
import { sha256Hex } from '#core/base/hash';
import { canonicalJson } from '#core/network/canonical-json';
import { type StoredRules, supplierEdit } from '#shared/budget/rules/approvals';
import { bareUid } from '#shared/provisioning/ids';
import { readsBudget } from '#shared/provisioning/order/access';
import { approvedMinor, approversOf, fingerprinted, standingApproval } from '#shared/provisioning/order/approval';
import { type CoverData, fits, type Routing } from '#shared/provisioning/order/routing';
import type { OrderBody, Viewer } from '#shared/provisioning/records';

export function orderFingerprint(body: OrderBody): string {
  return sha256Hex(canonicalJson(fingerprinted(body)));
}

/**
 * Whether the viewer may say anything of it. Somebody who is not sent the budget cannot tell whether their own order fits it: the
 * service decides that once it has the order, and approves what is within their limit at once.
 */
export function mayJudge(
  data: CoverData,
  viewer: Viewer,
  routing: Pick<Routing, 'approver' | 'rule'>,
  body: OrderBody,
): boolean {
  const isOwn = routing.approver === 'self' && bareUid(body.submitted?.by) === bareUid(viewer.uid);
  // It numbers what it has, and leaves no check where there is no budget to hold an order against.
  const isServiceDone = Boolean(body.check || body.number);
  return fits(data, viewer, routing, body) && (!isOwn || isServiceDone || readsBudget(viewer));
}

/** Whether the viewer may approve it now. The second approver is another person than the first. */
export function decides(
  data: CoverData,
  viewer: Viewer,
  routing: Pick<Routing, 'approver' | 'rule'>,
  body: OrderBody,
): boolean {
  const hasApproved =
    routing.approver === 'manager+second' && approversOf(body, orderFingerprint(body)).includes(bareUid(viewer.uid));
  return !hasApproved && mayJudge(data, viewer, routing, body);
}

/** A supplier may lower the amount, or raise it a little, without a new approval. */
export function approvalStale(body: OrderBody, rules?: StoredRules): boolean {
  const approval = standingApproval(body);
  if (!approval || approval.fingerprint === orderFingerprint(body)) return false;
  return body.supplier_changes?.length ? supplierEdit(approvedMinor(body), body.est_minor, rules).reapprove : true;
}
