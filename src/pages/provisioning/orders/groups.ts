/** The groups into which the list of orders is cut. */
import { awaitsApproval, ORDER_ENDS, type OrderState, UNBILLED, UNSUBMITTED } from '#shared/provisioning/order/states';
import { isOneOf } from '#shared/values';

interface OrderGroup {
  key: string;
  title: string;
  /** None for every order, and where the state alone does not tell. */
  states?: readonly OrderState[];
}

/** A submitted order is open, and to approve unless it was sent back. */
export const ORDER_GROUPS = [
  { key: 'to_approve', title: 'To approve' },
  { key: 'open', title: 'Open', states: ['submitted', ...UNBILLED] },
  { key: 'drafts', title: 'Drafts', states: UNSUBMITTED },
  { key: 'done', title: 'Done', states: ['billed', 'closed', ...ORDER_ENDS] },
  { key: 'all', title: 'All' },
] as const satisfies readonly OrderGroup[];

function groupOf(key: string): OrderGroup | undefined {
  return ORDER_GROUPS.find((group) => group.key === key);
}

type Listed = Parameters<typeof awaitsApproval>[0];

export function inOrderGroup(group: string, order: Listed): boolean {
  if (group === 'to_approve') return awaitsApproval(order);
  const states = groupOf(group)?.states;
  return !states || isOneOf<string>(order.state, states);
}

export function groupCounts(rows: readonly Listed[]): Record<string, number> {
  return Object.fromEntries(
    ORDER_GROUPS.map(({ key }) => [key, rows.filter((order) => inOrderGroup(key, order)).length]),
  );
}

export function groupTitle(group: string): string {
  return group === 'all' ? 'All orders' : (groupOf(group)?.title ?? 'All orders');
}
