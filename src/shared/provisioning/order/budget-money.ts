/** An order as the budget sees it: which lines of the plan it lies on, with how much, and from which day. */
import { spreadBy } from '#shared/budget/engine/spreads';
import type { MoneyItem, OrderPart } from '#shared/budget/report/records';
import { getOrCreate, maxBy, sumBy } from '#shared/collections';
import { utcDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import type { ReceivedFigures, ReceivedLine } from '../receiving';
import type { OrderBody, OrderLine } from '../records';
import { receivedWorth } from './rules';
import { COUNTING, DELIVERED } from './states';

export interface PlanLookups {
  inPlan?(line: string): boolean;
  /** See `lineOfHead`. */
  headLine?(head: string): string | null;
  itemHead?(item: string): string | null;
  /** Of a line of whichever year. */
  lineHead?(line: string): string | null;
}

export interface OrderContext extends PlanLookups {
  figures?: ReceivedFigures | null;
  /** By order, the bill that names it. */
  bills?: ReadonlyMap<string, string>;
  billCounted?(bill: string): boolean;
  /** What its counted bills ask, where they are only for a part of it. See `billedInPart`. */
  billedPart?: number | null;
  dayOf?(time: string): string;
  today?: string;
  /** Of the trip that the order is for. */
  periodStart?: string | null;
  planCurrency?: string;
  /** Null without a rate. */
  toPlan?(minor: number, currency: string, day: string): number | null;
}

/** The lines of an order that lie on one line of the plan, or under one head that the plan lacks. */
export interface OrderGroup {
  line: string | null;
  head: string | null;
  why: 'order' | 'head' | 'unbudgeted';
  est_minor: number;
  ns: number[];
}

type Share = { group: OrderGroup; received: number; open: number };

const GUEST_OR_CREW_FOOD = 'O03|P12';
const JOB_OR_REPAIR = 'P09|O08';
const DEPARTMENT_HEADS = new Map([
  ['galley', GUEST_OR_CREW_FOOD],
  ['interior', 'O06'],
  ['deck', 'O07'],
  ['engineering', JOB_OR_REPAIR],
  ['bridge', 'P07'],
]);

/** A budget that began with the bank’s categories has one line for all food, and one for all work on the yacht. */
const SHARED_LINES = new Map([
  ['P12', 'O03'],
  ['O08', 'P09'],
]);

/** The plan's first line of that head, or the one that it shares. */
export function lineOfHead<Line extends { head: string | null }>(lines: readonly Line[], head: string): Line | null {
  const first = (code: string | undefined) => lines.find((line) => line.head === code);
  return first(head) ?? first(SHARED_LINES.get(head)) ?? null;
}

export function planLookups(
  lines: readonly { qzid: string; head: string | null }[],
  { itemHead, lineHead }: Required<Pick<PlanLookups, 'itemHead' | 'lineHead'>>,
): Required<PlanLookups> {
  const ids = new Set(lines.map(({ qzid }) => qzid));
  const headLine = (head: string) => lineOfHead(lines, head)?.qzid ?? null;
  return { inPlan: (line) => ids.has(line), headLine, itemHead, lineHead };
}

/** An item or a department may name two heads, of which the line's use chooses one. */
export function headOf(
  body: Pick<OrderBody, 'dept' | 'for'>,
  line: Pick<OrderLine, 'use' | 'maint'>,
  itemHead?: string | null,
): string | null {
  const head = itemHead || DEPARTMENT_HEADS.get(body.dept);
  if (!head) return null;
  if (head === GUEST_OR_CREW_FOOD) return line.use === 'crew_mess' ? 'P12' : 'O03';
  const isJob = line.use === 'technical' || isPresent(body.for?.maint ?? line.maint);
  if (head === JOB_OR_REPAIR) return isJob ? 'P09' : 'O08';
  const [first = head, ...others] = head.split('|');
  return others.length === 1 ? first : head;
}

function placeLine(body: OrderBody, line: OrderLine, plan: PlanLookups): Pick<OrderGroup, 'line' | 'head' | 'why'> {
  if (line.line && (plan.inPlan?.(line.line) ?? true)) return { line: line.line, head: null, why: 'order' };
  // The goods may be for another year than the one whose line the order was given.
  const head = line.line
    ? (plan.lineHead?.(line.line) ?? null)
    : headOf(body, line, line.item ? plan.itemHead?.(line.item) : null);
  const ofHead = (head && plan.headLine?.(head)) || null;
  return { line: ofHead, head, why: ofHead ? 'head' : 'unbudgeted' };
}

/** In the order of the lines. The fees go with the first. */
export function orderGroups(body: OrderBody, plan: PlanLookups = {}): OrderGroup[] {
  const groups = new Map<string, OrderGroup>();
  for (const line of body.lines) {
    const place = placeLine(body, line, plan);
    const group = getOrCreate(groups, place.line ?? `-${place.head ?? ''}`, () => ({
      ...place,
      est_minor: groups.size === 0 ? (body.fees_minor ?? 0) : 0,
      ns: [],
    }));
    group.est_minor += line.est_minor;
    group.ns.push(line.n);
  }
  return [...groups.values()];
}

function datePart(time: string): string {
  return time.slice(0, 10);
}

/** The day on which the money was committed. */
export function orderDay(body: OrderBody, dayOf = datePart, today = utcDay()): string {
  const at = body.approvals?.find((approval) => approval.at)?.at || body.submitted?.at;
  return at ? dayOf(at) : today;
}

/** The day that the goods are for. */
export function orderForDate(body: OrderBody, dayOf = datePart, today = utcDay(), periodStart?: string | null): string {
  if (body.deliver?.from) return dayOf(body.deliver.from);
  const day = orderDay(body, dayOf, today);
  return periodStart && datePart(periodStart) > day ? datePart(periodStart) : day;
}

function sumOfLines(group: OrderGroup, figures: ReceivedFigures, amountOf: (line: ReceivedLine) => number): number {
  return sumBy(group.ns, (n) => (figures.lines[n] ? amountOf(figures.lines[n]) : 0));
}

/** What the order holds beyond its lines, such as the fees, stays with the largest group until the bill comes. */
function sharesByReceipts(groups: OrderGroup[], body: OrderBody, figures: ReceivedFigures): Share[] {
  const shares = groups.map((group) => ({
    group,
    received: sumOfLines(group, figures, (line) => line.received_minor),
    open: sumOfLines(group, figures, (line) => line.open_minor),
  }));
  const openBeyond = figures.est_open_minor - sumBy(shares, ({ open }) => open);
  const receivedBeyond = figures.done ? (body.fees_minor ?? 0) : 0;
  const largest = maxBy(shares, ({ group }) => group.est_minor);
  return shares.map((share) => {
    if (share !== largest) return { ...share, open: Math.max(0, share.open) };
    const received = Math.max(0, share.received + receivedBeyond);
    return { ...share, received, open: Math.max(0, share.open + openBeyond) };
  });
}

function sharesByEstimate(groups: OrderGroup[], body: OrderBody): Share[] {
  const estimates = groups.map((group) => Math.max(0, group.est_minor));
  const weights = estimates.some(Boolean) ? estimates : estimates.map(() => 1);
  const received = spreadBy(receivedWorth(body) ?? 0, weights);
  const open = spreadBy(body.est_open_minor ?? 0, weights);
  return groups.map((group, index) => ({ group, received: received[index] ?? 0, open: open[index] ?? 0 }));
}

function sharesOf(body: OrderBody, context: OrderContext): Share[] {
  const groups = orderGroups(body, context);
  if (groups.length === 0)
    groups.push({ line: null, head: null, why: 'unbudgeted', est_minor: body.est_minor, ns: [] });
  if (!isOneOf(body.state, DELIVERED)) return groups.map((group) => ({ group, received: 0, open: group.est_minor }));
  return context.figures ? sharesByReceipts(groups, body, context.figures) : sharesByEstimate(groups, body);
}

/** The bill lies on the same lines, by the same weights. */
function lessBilled(shares: Share[], billed: number): Share[] {
  const parts = spreadBy(
    billed,
    shares.map(({ group }) => Math.max(0, group.est_minor)),
  );
  return shares.map(({ group, received, open }, index) => {
    const part = parts[index] ?? 0;
    return {
      group: { ...group, est_minor: Math.max(0, group.est_minor - part) },
      received: Math.max(0, received - part),
      open: Math.max(0, open - Math.max(0, part - received)),
    };
  });
}

function countedAmount(state: string, est: number, received: number, open: number): number {
  if (state === 'part_received') return received + open;
  return isOneOf(state, DELIVERED) ? received : est;
}

function amountsOf(body: OrderBody, { group, received, open }: Share, day: string, context: OrderContext) {
  const currency = body.currency.toUpperCase();
  const isForeign = currency && context.planCurrency && currency !== context.planCurrency.toUpperCase();
  const inPlan = (minor: number) => (isForeign ? (context.toPlan?.(minor, currency, day) ?? null) : minor);
  const [est, received_value, est_open] = [inPlan(group.est_minor), inPlan(received), inPlan(open)];
  if (est !== null && received_value !== null && est_open !== null) {
    return { amount_minor: countedAmount(body.state, est, received_value, est_open), est, est_open, received_value };
  }
  return {
    amount_minor: group.est_minor,
    est: group.est_minor,
    est_open: open,
    received_value: received,
    unconverted: true,
    original: { minor: group.est_minor, currency },
  };
}

/** Agreed so, and no bill is waited for. */
export function isPaidInCash({ pay_by }: Pick<OrderBody, 'pay_by'>): boolean {
  return isOneOf(pay_by, ['cash', 'apa_cash']);
}

export function isPaidDirectly({ links }: OrderBody): boolean {
  return Boolean(links?.txns?.length || links?.cash_moves?.length);
}

export function fundingOf(body: OrderBody): 'owner' | 'apa' {
  return body.funding === 'apa' ? 'apa' : 'owner';
}

/** One item for each group; none once a payment or a counted bill stands for the order. */
export function orderMoney(qzid: string, body: OrderBody, context: OrderContext = {}): MoneyItem[] {
  if (!isOneOf(body.state, COUNTING) || isPaidDirectly(body)) return [];
  const bills = [context.bills?.get(qzid), ...(body.links?.bills ?? [])].filter(isPresent);
  const { billedPart } = context;
  if (!billedPart && bills.some((bill) => context.billCounted?.(bill))) return [];

  const date = orderDay(body, context.dayOf, context.today);
  const forDate = orderForDate(body, context.dayOf, context.today, context.periodStart);
  const shares = sharesOf(body, context);
  return (billedPart ? lessBilled(shares, billedPart) : shares).map((share, index) => ({
    kind: 'order',
    type: 'prov.order',
    target: index === 0 ? qzid : `${qzid}#${index + 1}`,
    date,
    for_date: forDate,
    ...amountsOf(body, share, date, context),
    state: body.state,
    bill: billedPart ? null : (bills[0] ?? null),
    category: null,
    counterparty: null,
    text: null,
    what: joinPresent([body.number || 'Order', body.for?.label || body.kind]).trim(),
    period: body.for?.period ?? null,
    link: { line: share.group.line ?? '', why: share.group.line ? 'order' : 'unbudgeted', funding: fundingOf(body) },
  }));
}

/** How the order's bill is shared over the lines of the plan. */
export function orderPlacement(body: OrderBody, context: OrderContext = {}): OrderPart[] {
  const figures = isOneOf(body.state, DELIVERED) ? context.figures : null;
  return orderGroups(body, context).map((group) => {
    const kept = figures ? sumOfLines(group, figures, (line) => line.received_minor + Math.max(0, line.open_minor)) : 0;
    return {
      line: group.line,
      head: group.head,
      funding: fundingOf(body),
      period: body.for?.period ?? null,
      weight: kept > 0 ? kept : Math.max(0, group.est_minor),
    };
  });
}

/** What belongs to an order lies where it does, unless a person has said otherwise. Cash may also be placed by its category. */
export function layWithOrder(item: MoneyItem, parts: OrderPart[]): void {
  if (!item.link && (item.kind === 'bill' || parts.some(({ line }) => line))) item.order_parts = parts;
}

/** The line of the plan that carries most of the order. */
export function orderLine(placements: readonly OrderPart[]): string | null {
  const placed = placements.filter(({ line }) => line);
  return maxBy(placed, ({ weight }) => weight)?.line ?? null;
}
