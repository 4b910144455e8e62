/** Who must approve an order, under which rule, and whether a person is one of them. */
import {
  type BudgetRules,
  type OrderRoute,
  routeOrder,
  rulesOf,
  type StoredRules,
} from '#shared/budget/rules/approvals';
import { ruleWords as budgetRuleWords } from '#shared/budget/words/fill';
import { unique } from '#shared/collections';
import { isKeyOf, isOneOf, type JsonRecord, oneOf, texts } from '#shared/values';
import { bareUid } from '../ids';
import type { OrderBody, OrderCheck, Viewer } from '../records';
import { pw } from '../words/fill';
import { type CheckData, check, inPlanCurrency, isOverPlan, orderDayOnBoard } from './check';
import { currencyOf, lacksPrice } from './rules';
import { COUNTING, UNSUBMITTED } from './states';

/** `lead` is the department that the person heads. */
export type Submitter = { role: string; lead: string | null };

export interface CoverData {
  today: string;
  /** Who decides for whom, and when: `{ person, for, from, to }`. */
  cover: readonly JsonRecord[];
}

export interface RoutingData extends CheckData, CoverData {
  rules: StoredRules;
  /** Null without a rate. */
  toEuros(minor: number, currency: string, day: string): number | null;
  memberOf(uid: string | null): Submitter;
}

export interface Routing {
  approver: OrderRoute['approver'];
  needs_reason: boolean;
  rule: string;
  limit_minor: number | null;
  rule_words: string;
  check: OrderCheck | null;
  dept: string;
  submitter: Submitter;
  /** The advance does not reach. */
  top_up?: boolean;
  notify_manager?: boolean;
}

const BOSSES = ['captain', 'manager', 'owner'];

/** Nobody knows whether an amount without a rate is within a head of department's limit. */
const WITHOUT_A_RATE = {
  hod: { approver: 'captain', rule: 'captain', needs_reason: false, notify_manager: false },
  'apa.allowance': { approver: 'captain', rule: 'apa.captain', needs_reason: false, top_up: false },
} as const;

function submitterOf(data: RoutingData, body: OrderBody): Submitter {
  const isUnsubmitted = !body.state || isOneOf(body.state, UNSUBMITTED);
  const { role, lead } = data.memberOf((isUnsubmitted ? (body.made?.by ?? body.by) : body.submitted?.by) ?? null);
  return { role: oneOf(role, BOSSES) ?? 'crew', lead };
}

/** Whether the amount is still to grow. A chosen quote stands in the fees. */
function hasOpenPrice({ lines, fees_minor }: OrderBody): boolean {
  return !fees_minor && lines.some((line) => line.qty_milli > 0 && lacksPrice(line));
}

/**
 * Null when it cannot be converted. A charterer's advance is kept in the plan's currency, and the limits on the owner's
 * money are in euros.
 */
function amountToRoute(data: RoutingData, body: OrderBody): number | null {
  if (body.funding === 'apa') return inPlanCurrency(data, body);
  if (currencyOf(body) === 'EUR') return body.est_minor;
  return data.toEuros(body.est_minor, currencyOf(body), orderDayOnBoard(data, body));
}

function limitOf(rule: string, dept: string, rules: BudgetRules): number | null {
  if (rule === 'hod')
    return (isKeyOf(dept, rules.hod_dept_minor) ? rules.hod_dept_minor[dept] : null) ?? rules.hod_minor;
  if (rule === 'captain') return rules.captain_minor;
  return isOneOf(rule, ['manager', 'manager+second']) ? rules.manager_minor : null;
}

/** Only the service knows whether the advance reaches, so the order waits for whoever decides while it does. */
function withoutAdvance({ role }: Submitter) {
  const approver = isOneOf(role, BOSSES) ? 'self' : 'captain';
  return { approver, rule: 'apa.captain', needs_reason: false, notify_manager: false } as const;
}

/** As if it were submitted now. Whoever reads no budget goes by the check that the service stored with the order. */
function checkOf(data: RoutingData, body: OrderBody, qzid: string | null): OrderCheck | null {
  const asked = isOneOf(body.state, COUNTING) ? body : { ...body, state: 'submitted' };
  return check(data, asked, qzid) ?? body.check ?? null;
}

/** What the rules say, as far as this device knows the advance and the rate that they ask for. */
function routeOf(data: RoutingData, body: OrderBody, by: Submitter, checked: OrderCheck | null, qzid: string | null) {
  const { funding, dept } = body;
  const { period } = body.for ?? {};
  const advance = funding === 'apa' && period ? data.apa(period, qzid) : null;
  const isUntold = funding === 'apa' && !advance && data.periodStart(period) !== null;
  if (isUntold && checked?.level !== 'over') return withoutAdvance(by);

  const amount = amountToRoute(data, body);
  const route = routeOrder({
    funding,
    amount_minor: amount ?? body.est_minor,
    dept,
    over_plan: isOverPlan(checked),
    by,
    apa: advance,
    rules: data.rules,
  });
  return amount === null && isKeyOf(route.rule, WITHOUT_A_RATE) ? WITHOUT_A_RATE[route.rule] : route;
}

/** By the check that is given, or else by the order's own. */
export function needs(
  data: RoutingData,
  body: OrderBody,
  given?: OrderCheck | null,
  qzid: string | null = null,
): Routing {
  const submitter = submitterOf(data, body);
  const checked = given ?? checkOf(data, body, qzid);
  // Nobody knows whether it is within a head of department's limit, so its submitter decides like the rest of the crew.
  const isUnpriced = submitter.role === 'crew' && submitter.lead !== null && hasOpenPrice(body);
  const route = routeOf(data, body, isUnpriced ? { ...submitter, lead: null } : submitter, checked, qzid);

  const { approver, rule, needs_reason } = route;
  const decision = { approver, rule, needs_reason, limit_minor: limitOf(rule, body.dept, rulesOf(data.rules)) };
  return {
    ...decision,
    rule_words:
      isUnpriced && approver === 'captain' && !needs_reason ? pw('rules.order_unpriced') : ruleWords(decision),
    check: checked,
    dept: body.dept,
    submitter,
    ...('top_up' in route ? { top_up: route.top_up } : { notify_manager: route.notify_manager }),
  };
}

function ruleWords(routing: Pick<Routing, 'approver' | 'rule' | 'needs_reason' | 'limit_minor'>): string {
  const { approver, rule, needs_reason } = routing;
  switch (rule) {
    case 'captain':
    case 'manager':
      return budgetRuleWords(`order_${rule}${needs_reason ? '_reason' : ''}`, routing);
    case 'manager+second':
      return budgetRuleWords('order_manager_second', routing);
    case 'hod':
      return budgetRuleWords('order_hod', routing);
    case 'apa.allowance':
      return pw('rules.order_apa_allowance');
    case 'apa.over':
      return pw('rules.order_apa_over');
    default:
      return pw(approver === 'self' ? 'rules.order_apa_self' : 'rules.order_apa_captain');
  }
}

/** The roles that a person stands in for today. */
export function coversOf({ cover, today }: CoverData, uid: string | null): string[] {
  const own = cover.filter(({ person, from, to }) => {
    if (!uid || typeof person !== 'string' || typeof from !== 'string' || typeof to !== 'string') return false;
    return bareUid(person) === bareUid(uid) && from <= today && today <= to;
  });
  return unique(texts(own.map((entry) => entry.for)).filter(Boolean));
}

/**
 * Whether the viewer may decide an order that needs this approver. One that its submitter may decide alone can be above
 * what others may, so of them its rule decides.
 */
export function fits(
  data: CoverData,
  viewer: Viewer,
  { approver, rule }: Pick<Routing, 'approver' | 'rule'>,
  body: OrderBody,
): boolean {
  if (viewer.elevated || !viewer.uid) return false;
  if (approver === 'self' && bareUid(body.submitted?.by) === bareUid(viewer.uid)) return true;
  const approves = viewer.abilities.includes('purchases.approve');
  const asked = approver === 'self' ? rule : approver;
  if (isOneOf(asked, ['manager', 'manager+second'])) return approves && isOneOf(viewer.role, ['manager', 'owner']);
  return (approves && isOneOf(viewer.role, BOSSES)) || coversOf(data, viewer.uid).includes('captain');
}
