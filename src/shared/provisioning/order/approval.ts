/** What an approval is given for, and what it must carry. */
import { quotes, type StoredRules } from '#shared/budget/rules/approvals';
import { unique } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import { bareUid } from '../ids';
import type { Approval, OrderBody, QuoteBody } from '../records';
import { currencyOf } from './rules';

export const TOO_FEW_QUOTES = 'Fewer than two quotes received — say why it goes ahead without them';
/** The codes with which an approval is refused until it has a reason, or a move, or enough quotes. */
export const OVER_PLAN = 2873;
export const FEW_QUOTES = 2894;

/** What an order's fingerprint is the hash of. Every device and the network service must choose the same. */
export function fingerprinted(body: OrderBody) {
  return {
    supplier: body.supplier ?? null,
    funding: body.funding,
    currency: body.currency,
    est_minor: body.est_minor,
    lines: body.lines.map(({ n, item, text, qty_milli, price_minor }) => ({
      n,
      item: item ?? null,
      text,
      qty_milli,
      price_minor: price_minor ?? null,
    })),
  };
}

/** Who has approved exactly what the fingerprint stands for. */
export function approversOf({ approvals = [] }: OrderBody, fingerprint: string): string[] {
  const given = approvals.filter((approval) => !approval.withdrawn && approval.fingerprint === fingerprint);
  return unique(given.map(({ by }) => bareUid(by))).filter(Boolean);
}

/** Above the manager's limit, two people approve one and the same order. */
export function lacksSecond(approver: string, approvers: readonly string[]): boolean {
  return approver === 'manager+second' && approvers.length < 2;
}

/** The last approval after which nobody else had to approve. */
export function standingApproval({ approvals }: Pick<OrderBody, 'approvals'>): Approval | undefined {
  return approvals?.findLast(({ half }) => !half);
}

/** What the order stands approved for. Each change of the supplier's since then says what it changed. */
export function approvedMinor(order: OrderBody): number {
  const { received_at, at } = standingApproval(order) ?? {};
  const approvedAt = Date.parse(received_at ?? at ?? '') || 0;
  const since = order.supplier_changes?.find((change) => !change.at || Date.parse(change.at) >= approvedAt);
  return since?.before_minor ?? order.est_minor;
}

/** The order with one approval more. It stays where it is until nobody else must approve it. */
export function withApproval(body: OrderBody, approver: string, approval: Approval): OrderBody {
  const before = body.approvals ?? [];
  const approved = { ...body, review: null, approvals: [...before, approval] };
  if (lacksSecond(approver, approversOf(approved, approval.fingerprint ?? ''))) {
    return { ...approved, approvals: [...before, { ...approval, half: true }] };
  }
  // One that its supplier has already is not sent again.
  return { ...approved, state: body.state === 'submitted' ? 'approved' : body.state, reapproval: null };
}

/** The order as it goes back to its author. Who had approved it so far is asked anew, also when nothing changes. */
export function sentBack(body: OrderBody, review: NonNullable<OrderBody['review']>): OrderBody {
  const { approvals = [] } = body;
  const standing = approvals.findLastIndex(({ half }) => !half);
  const kept = approvals.map((approval, index) => (index > standing ? { ...approval, withdrawn: true } : approval));
  return { ...body, approvals: kept, review };
}

/** A quote that lost to another was received all the same. */
export function quotesReceived(ofOrder: readonly QuoteBody[]): number {
  return ofOrder.filter(
    ({ state, amount_minor }) => isOneOf(state, ['received', 'chosen', 'not_chosen']) && Number.isInteger(amount_minor),
  ).length;
}

export function quoteRule({ dept, est_minor }: OrderBody, received: number, rules?: StoredRules) {
  return quotes({ target: 'order', dept, est_minor, received, rules });
}

/** Judges by the check that the body carries. */
export function approveNeeds(
  body: OrderBody,
  choice: { reason?: string | null; move?: { amount_minor?: number | null } | null },
  received: number,
  rules?: StoredRules,
): { ok: true } | { ok: false; code: number; error: string } {
  const { check } = body;
  const hasReason = Boolean(choice.reason?.trim());
  if (check && check.kind !== 'apa' && check.level === 'over') {
    if (!hasReason && !choice.move) {
      const excess = money2(check.over_by_minor, check.currency ?? currencyOf(body));
      const error = `Over plan by ${excess}: approve with a reason, or move money from another line`;
      return { ok: false, code: OVER_PLAN, error };
    }
    if (choice.move && (choice.move.amount_minor ?? 0) < check.over_by_minor) {
      return { ok: false, code: OVER_PLAN, error: 'The move must cover at least what the order is over by' };
    }
  }
  const lacksQuotes = quoteRule(body, received, rules).needs_reason && !hasReason && !body.quote_reason?.trim();
  return lacksQuotes ? { ok: false, code: FEW_QUOTES, error: TOO_FEW_QUOTES } : { ok: true };
}
