/** Who may spend or move how much, and when something that was approved must be approved again. */
import { isKeyOf, isOneOf } from '#shared/values';
import { big, bpOf, exceedsBp, rhu, sumExact } from '../engine/exact';

/**
 * Fields ending in _bp are in hundredths of a percent, so 500 means 5 percent. rulesOf lays a
 * company's values over these one field at a time.
 */
export const DEFAULT_RULES = {
  /** A head of department approves their own department's orders up to this. */
  hod_minor: 100_000,
  hod_dept_minor: { galley: 500_000, interior: 500_000 } as Readonly<Record<string, number>>,
  captain_minor: 1_500_000,
  manager_minor: 5_000_000,
  /** The share of a charterer's advance that heads of department spend on their own. */
  allowance_bp: 6000,
  move_captain_minor: 100_000,
  move_captain_bp: 500,
  reapprove_total_bp: 500,
  reapprove_bucket_bp: 1000,
  tolerance_bp: 200,
  tolerance_minor: 5000,
  supplier_edit_bp: 500,
  quote_over_minor: 500_000,
  quotes_wanted: 3,
  quotes_min: 2,
  apa_low_bp: 1500,
};

export type BudgetRules = typeof DEFAULT_RULES;
/** A company's own rules. Its approval matrix holds over the rest. */
export type StoredRules = (Partial<BudgetRules> & { matrix?: Partial<BudgetRules> | null }) | null | undefined;

/** The line has less left than was asked of it. */
export const TOO_LITTLE_LEFT = 2884;
const AMBER_FROM_PERCENT = 90n;

/**
 * Nulls are dropped before merging, so an empty field in the matrix does not hide the company's
 * own value. With 2,000,000 of its own and 1,000,000 in the matrix, the captain's limit is
 * 1,000,000. The merge is one level deep: a given hod_dept_minor replaces the whole default table.
 * With no rules the shared default object itself is returned, so callers must not change it.
 */
export function rulesOf(rules?: StoredRules): BudgetRules {
  if (!rules) return DEFAULT_RULES;
  const { matrix, ...own } = rules;
  const given = [...Object.entries(own), ...Object.entries(matrix ?? {})].filter(([, value]) => value != null);
  return { ...DEFAULT_RULES, ...Object.fromEntries(given) };
}

export type BudgetCheck = {
  after_minor: number;
  pct_after: number | null;
  level: 'ok' | 'amber' | 'over' | 'unbudgeted';
  over_by_minor: number;
};

/** Where a line would stand with one more amount on it. */
export function budgetCheck(line: {
  budget_minor: number;
  spent_minor: number;
  committed_minor: number;
  amount_minor: number;
}): BudgetCheck {
  const budget = line.budget_minor;
  const after = sumExact([line.spent_minor, line.committed_minor, line.amount_minor]);
  // There is no percentage of a zero budget, so pct_after is null and the whole amount counts as
  // over.
  if (budget === 0) return { after_minor: after, pct_after: null, level: 'unbudgeted', over_by_minor: after };
  // Compared by multiplying, so rounding cannot shift the level. On a budget of 10,000, 8,999 is
  // ok, 9,000 up to exactly 10,000 is amber, and 10,001 is over.
  const withinBudget = big(after) * 100n >= big(budget) * AMBER_FROM_PERCENT ? 'amber' : 'ok';
  return {
    after_minor: after,
    pct_after: rhu(big(after) * 100n, budget),
    level: after > budget ? 'over' : withinBudget,
    over_by_minor: Math.max(0, after - budget),
  };
}

export type OrderToRoute = {
  funding?: string | null;
  amount_minor: number;
  dept?: string | null;
  /**
   * The caller must work this out; routing takes it as given and compares no budget.
   */
  over_plan?: boolean | null;
  /** `lead` is the department that the person leads. */
  by: { role: string | null; lead?: string | null };
  apa?: {
    received_minor?: number;
    topups_minor?: number;
    spent_minor?: number;
    committed_minor?: number;
    allowance_used_minor?: number;
  } | null;
  rules?: StoredRules;
};

/**
 * The rule names the step that applied, even when the approver is 'self'.
 */
type Route = { approver: 'self' | 'captain' | 'manager' | 'manager+second'; rule: string; needs_reason: boolean };
type OwnerMoneyRoute = Route & { over_plan: boolean; notify_manager: boolean };
type AdvanceRoute = Route & {
  top_up: boolean;
  apa_left_after_minor: number;
  allowance_minor: number;
  allowance_used_after_minor: number;
};
/**
 * No shared tag tells the two forms apart, but top_up exists just on the advance form and
 * over_plan just on the other.
 */
export type OrderRoute = OwnerMoneyRoute | AdvanceRoute;

/**
 * Any funding but 'apa', a missing one included, goes by the limits for the owner's money.
 */
export function routeOrder(order: OrderToRoute): OrderRoute {
  const rules = rulesOf(order.rules);
  return order.funding === 'apa' ? routeOnAdvance(order, rules) : routeOnOwnerMoney(order, rules);
}

/**
 * The first test matters when both sides are empty: someone who leads no department must not match
 * an order without one.
 */
function leadsItsDepartment({ by, dept }: OrderToRoute): boolean {
  return Boolean(by.lead) && by.lead === dept;
}

function routeOnAdvance(order: OrderToRoute, rules: BudgetRules): AdvanceRoute {
  const { apa, amount_minor: amount, by } = order;
  const advance = sumExact([apa?.received_minor ?? 0, apa?.topups_minor ?? 0]);
  const leftAfter = advance - sumExact([apa?.spent_minor ?? 0, apa?.committed_minor ?? 0, amount]);
  // The allowance grows with top-ups: an advance of 1,000,000 in all gives 600,000 at the default
  // share. It is compared with what has been used plus this order.
  const allowance = bpOf(advance, rules.allowance_bp);
  const usedAfter = sumExact([apa?.allowance_used_minor ?? 0, amount]);
  const to = (approver: Route['approver'], rule: string): AdvanceRoute => ({
    approver,
    rule,
    needs_reason: false,
    top_up: leftAfter < 0,
    apa_left_after_minor: leftAfter,
    allowance_minor: allowance,
    allowance_used_after_minor: usedAfter,
  });

  // Tested before any role, so an order that overdraws the advance goes to the manager whoever
  // places it, even an owner.
  if (leftAfter < 0) return to('manager', 'apa.over');
  if (isOneOf(by.role, ['manager', 'owner'])) return to('self', 'apa.manager');
  if (by.role === 'captain') return to('self', 'apa.captain');
  if (leadsItsDepartment(order) && usedAfter <= allowance) return to('self', 'apa.allowance');
  // Reached by everyone else, including a head of department whose order would pass the allowance.
  return to('captain', 'apa.captain');
}

function routeOnOwnerMoney(order: OrderToRoute, rules: BudgetRules): OwnerMoneyRoute {
  const amount = big(order.amount_minor);
  const { role } = order.by;
  const over = Boolean(order.over_plan);
  // Being over plan does not move an order to a higher step here. It asks for a reason, tells the
  // manager and rules out the head of department's own approval below.
  const flags = { needs_reason: over, over_plan: over, notify_manager: over };
  const to = (rule: Route['approver'], decidesAlone: readonly string[]): OwnerMoneyRoute => ({
    approver: isOneOf(role, decidesAlone) ? 'self' : rule,
    rule,
    ...flags,
  });

  // A department's own limit replaces the general one and is not added to it. By default the
  // galley has 500,000, and a department that is not in the table has 100,000.
  const ownLimit = isKeyOf(order.dept, rules.hod_dept_minor) ? rules.hod_dept_minor[order.dept] : null;
  // Heads of department carry the role 'crew' and are known by what they lead. A captain who leads
  // a department therefore passes on to the steps below.
  if (role === 'crew' && leadsItsDepartment(order) && amount <= (ownLimit ?? rules.hod_minor) && !over) {
    return { approver: 'self', rule: 'hod', ...flags };
  }
  // Limits are inclusive and tried from the lowest up. By default 1,500,000 is the captain's,
  // 1,500,001 the manager's, and above 5,000,000 a manager no longer decides alone, though an
  // owner does.
  if (amount <= rules.captain_minor) return to('captain', ['captain', 'manager', 'owner']);
  if (amount <= rules.manager_minor) return to('manager', ['manager', 'owner']);
  return to('manager+second', ['owner']);
}

export type MoveRoute =
  | { result: 'refused'; code: typeof TOO_LITTLE_LEFT }
  | { result: 'applied'; captain_limit_minor: number; tell: ('manager' | 'head_of_department')[] }
  | { result: 'asks'; captain_limit_minor: number; approver: 'captain' | 'manager' };

/** What becomes of a move from one line to another. */
export function routeMove(move: {
  amount_minor: number;
  from_budget_minor: number;
  from_left_minor: number;
  by_role: string | null;
  rules?: StoredRules;
}): MoveRoute {
  // Comes before the roles, so nobody can move more than the line has left, not even a manager or
  // an owner.
  if (big(move.amount_minor) > big(move.from_left_minor)) return { result: 'refused', code: TOO_LITTLE_LEFT };

  const rules = rulesOf(move.rules);
  // The lower of the two limits holds. By default a line with a budget of 1,000,000 allows 50,000,
  // while one of 4,000,000 would allow 200,000 but is held to 100,000.
  const limit = Math.min(rules.move_captain_minor, bpOf(move.from_budget_minor, rules.move_captain_bp));
  const isSmall = move.amount_minor <= limit;
  if (isOneOf(move.by_role, ['manager', 'owner'])) {
    return { result: 'applied', captain_limit_minor: limit, tell: ['head_of_department'] };
  }
  if (move.by_role === 'captain' && isSmall) {
    return { result: 'applied', captain_limit_minor: limit, tell: ['manager', 'head_of_department'] };
  }
  // Left for captains above their limit and for other roles. A small move asks the captain, a
  // larger one the manager.
  return { result: 'asks', captain_limit_minor: limit, approver: isSmall ? 'captain' : 'manager' };
}

/** Whether a bill is close enough to its order to need no new approval. */
export function tolerance(
  orderMinor: number,
  billMinor: number,
  stored?: StoredRules,
): { tolerance_minor: number; excess_minor: number; result: 'ok' | 'reapprove' } {
  const rules = rulesOf(stored);
  // The higher of the two holds, so small orders get a fixed margin. By default an order of
  // 100,000 may be exceeded by 5,000, and one of 1,000,000 by 20,000.
  const allowed = Math.max(bpOf(orderMinor, rules.tolerance_bp), rules.tolerance_minor);
  // A bill below its order gives a negative excess, which passes as long as the allowance is not
  // negative.
  const excess = sumExact([billMinor, -orderMinor]);
  return { tolerance_minor: allowed, excess_minor: excess, result: excess > allowed ? 'reapprove' : 'ok' };
}

export function supplierEdit(approvedMinor: number, newMinor: number, rules?: StoredRules): { reapprove: boolean } {
  // The change is measured against the amount approved, not against the new one.
  return { reapprove: exceedsBp(newMinor - approvedMinor, approvedMinor, rulesOf(rules).supplier_edit_bp) };
}

/** Larger technical work goes out for quotes. */
export function quotes(order: {
  target?: string | null;
  dept?: string | null;
  est_minor: number;
  received: number;
  rules?: StoredRules;
}): { applies: boolean; wanted: number; needs_reason: boolean } {
  const rules = rulesOf(order.rules);
  // Either sign is enough: a maintenance or yard job as target, or an order from engineering.
  const isTechnical = isOneOf(order.target, ['maint_job', 'yard_job']) || order.dept === 'engineering';
  if (!isTechnical || order.est_minor <= rules.quote_over_minor)
    return { applies: false, wanted: 0, needs_reason: false };
  // A reason is needed below the minimum, not below the number wanted. By default three are asked
  // for, and with two received no reason is needed.
  return { applies: true, wanted: rules.quotes_wanted, needs_reason: order.received < rules.quotes_min };
}
