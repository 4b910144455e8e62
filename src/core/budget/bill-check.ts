/** Where a bill lands in the budget, and what it does to that line. Nothing here writes. */
import { perRun } from '#core/base/lifecycle';
import { orderOf } from '#core/provisioning/store/records';
import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { paidByOwner, sortLines } from '#shared/budget/plan/bodies';
import type { LineRow } from '#shared/budget/plan/records';
import { type Settled, settledOf } from '#shared/budget/report/counting';
import { belongsToYear, billForDate } from '#shared/budget/report/days';
import { type Placement, placeMoney } from '#shared/budget/report/placement';
import type { MoneyItem, ReportInput, ReportLine } from '#shared/budget/report/records';
import { type BudgetCheck, budgetCheck } from '#shared/budget/rules/approvals';
import { allocDefault } from '#shared/budget/rules/default-placement';
import { checkWords } from '#shared/budget/words/fill';
import { isOnPlan } from '#shared/budget/words/states';
import { indexBy, sumBy } from '#shared/collections';
import { dayParts, isDay, localDay } from '#shared/days';
import { billQzid } from '#shared/provisioning/ids';
import { askedTwice, fullCostOf } from '#shared/provisioning/order/billed';
import { orderLine } from '#shared/provisioning/order/budget-money';
import { currencyOf } from '#shared/provisioning/order/rules';
import { isOneOf } from '#shared/values';
import { orderDays, orderPartsOf } from './inputs/orders';
import { pilotOnSoon } from './network/pilot';
import { runningYear, yearHolding } from './running-year';
import { yearAsItStands, yearInForce } from './service/report';
import { periodsOf } from './store';

export interface AskedBill {
  id?: string | null;
  amountMinor: number;
  currency: string;
  /** Its issue day, or when it arrived. Today when absent. */
  date?: string | null;
  payee?: string | null;
  category?: string | null;
  /** The line that a person chose for it. */
  line?: string | null;
  state?: string | null;
  /** The trip that it is for. */
  period?: string | null;
  order?: string | null;
  /** Which cost of landing that order it is. */
  landed?: string | null;
}

export interface BillCheck extends Pick<BudgetCheck, 'pct_after' | 'over_by_minor'> {
  /** `covered`: the line is over, but not through this bill. */
  level: BudgetCheck['level'] | 'covered';
  adds_minor: number;
  words: string;
}

export interface BillBudget {
  line: { qzid: string; name: string; head: string | null } | null;
  why: string;
  /** The lines that the bill may be put on. */
  lines: { qzid: string; name: string; head: string | null; bucket: string }[];
  /** Null for a bill in another currency than the plan's, and for one that a charterer's advance pays. */
  check: BillCheck | null;
  currency: string;
  order?: string;
  order_open_minor?: number;
}

interface Papers {
  bills: ReadonlyMap<string, Placement>;
  orders: readonly MoneyItem[];
  /** Also what cash has paid of an order. */
  settled: Settled;
}

const papersOfYears = perRun(() => new WeakMap<readonly Placement[], Papers>());

/** A year has few bills and orders among its money, and each check looks for one. */
function papersAmong(placements: readonly Placement[]): Papers {
  const known = papersOfYears().get(placements);
  if (known) return known;
  const bills = placements.filter(({ m }) => m.kind === 'bill');
  const orders = placements.map(({ m }) => m).filter(({ kind }) => kind === 'order');
  const settled = settledOf(placements.map(({ m }) => m));
  const papers = { bills: indexBy(bills, ({ m }) => m.target), orders, settled };
  papersOfYears().set(placements, papers);
  return papers;
}

/** The owner's money that an order holds on a line of this year. */
function orderOpenOn(input: ReportInput, orders: readonly MoneyItem[], order: string, line: string): number {
  const isItsOwn = ({ target }: MoneyItem) => target === order || target.startsWith(`${order}#`);
  const money = orders.filter((item) => isItsOwn(item) && belongsToYear(input.plan.body, item));
  const parts = placeMoney({ ...input, money }).flatMap((placement) => placement.parts);
  return sumBy(parts, (part) => (part.line === line && part.funding === 'owner' ? part.amount : 0));
}

/** What pro formas of the order have asked already, or cash has paid, of what one more bill asks. */
function askedAhead(mcId: number, { bills, settled }: Papers, order: string, asked: number, currency: string): number {
  const body = orderOf(mcId, order)?.body;
  if (!body || currencyOf(body) !== currency.toUpperCase()) return 0;
  const counted = [...bills.values()].flatMap(({ m }) =>
    m.order === order && !isOneOf(m.landed, LANDED_KINDS) && COUNTED_BILLS.has(m.state) ? m : [],
  );
  const ahead = sumBy(counted, (bill) => (bill.is_proforma ? bill.amount_minor : 0));
  const before = sumBy(counted, (bill) => bill.amount_minor) - ahead;
  const whole = fullCostOf(body);
  const knownOf = (more: number) => {
    const byProforma = askedTwice(whole, ahead, before + more);
    return byProforma + askedTwice(whole, settled.get(order) ?? 0, ahead + before + more - byProforma);
  };
  return knownOf(asked) - knownOf(0);
}

function place(mcId: number, bill: AskedBill, date: string, candidates: LineRow[], input: ReportInput) {
  const { lines, periods, allocs } = input;
  // The report counts a bill where a person has put it, whatever the bill itself says.
  const chosen = allocs[billQzid(bill.id ?? '')]?.parts?.find(({ line }) => line)?.line ?? bill.line;
  const isPlaced = lines.some(({ qzid }) => qzid === chosen);
  const ofOrder = bill.order && !isPlaced && orderLine(orderPartsOf(mcId, bill.order, lines));
  if (ofOrder) return { line: ofOrder, why: 'order' };
  const link = chosen ? { line: chosen, why: 'person' } : null;
  return allocDefault(
    { date, counterparty: bill.payee, text: bill.payee, category: bill.category, link },
    candidates.map(({ qzid, body }) => ({ id: qzid, head: body.head, match: body.match })),
    periods.map(({ qzid, body }) => ({ ...body, id: qzid })),
  );
}

function checkOn(line: ReportLine, adds: number, currency: string, kind: 'bill' | 'bill_order'): BillCheck {
  const { level: found, pct_after, over_by_minor } = budgetCheck({ ...line, amount_minor: adds });
  const level = adds === 0 && (found === 'over' || found === 'unbudgeted') ? 'covered' : found;
  const check = { level, pct_after, over_by_minor, adds_minor: adds } as const;
  return { ...check, words: checkWords(check, line.name, currency, kind) };
}

/** A person may have split the bill over several lines, or between the owner and a charterer. */
function amountOn(line: string, { amountMinor }: AskedBill, parts: Placement['parts'] = []): number {
  const here = parts.filter((part) => part.line === line && part.funding === 'owner');
  const whole = sumBy(parts, ({ amount }) => amount);
  return here.length > 0 && whole !== 0
    ? Math.round((amountMinor * sumBy(here, ({ amount }) => amount)) / whole)
    : amountMinor;
}

function dayOfBill(mcId: number, bill: AskedBill): string {
  const given = bill.date?.slice(0, 10);
  const order = bill.order ? orderOf(mcId, bill.order) : null;
  const trip = bill.period ? periodsOf(mcId).find(({ qzid }) => qzid === bill.period) : null;
  return billForDate(
    isDay(given) ? given : localDay(),
    trip?.body.starts_on,
    order && orderDays(mcId, [order])(order.qzid),
  );
}

function onNoLine({ amountMinor }: AskedBill, fiscalYear: number | null): BillCheck {
  const words = `Lands on no line of the ${fiscalYear} budget`;
  return { level: 'unbudgeted', pct_after: null, over_by_minor: amountMinor, adds_minor: amountMinor, words };
}

/** What the bill adds to its line, beyond what an order or earlier bills of it hold there already. */
function checkOf(
  mcId: number,
  bill: AskedBill,
  line: ReportLine,
  input: ReportInput,
  papers: Papers,
): Pick<BillBudget, 'check' | 'order' | 'order_open_minor'> {
  const { currency } = input.plan.body;
  const amount = amountOn(line.qzid, bill, papers.bills.get(billQzid(bill.id ?? ''))?.parts);
  const isCounted = COUNTED_BILLS.has(bill.state);
  const order = isOneOf(bill.landed, LANDED_KINDS) ? null : bill.order;
  if (!order) return { check: checkOn(line, isCounted ? 0 : Math.max(0, amount), currency, 'bill') };
  const open = isCounted ? 0 : orderOpenOn(input, papers.orders, order, line.qzid);
  const adds = isCounted ? 0 : Math.max(0, amount - open - askedAhead(mcId, papers, order, amount, currency));
  return { check: checkOn(line, adds, currency, 'bill_order'), order, order_open_minor: open };
}

/** Null while budget v2 is off for the company, and when no plan holds the bill's day. */
export async function billBudget(mcId: number, bill: AskedBill): Promise<BillBudget | null> {
  const day = dayOfBill(mcId, bill);
  const fiscalYear = pilotOnSoon(mcId, dayParts(day).year) ? yearHolding(mcId, day) : null;
  const year = fiscalYear === null ? null : await yearAsItStands(mcId, fiscalYear);
  if (!year) return null;

  const { input, placements } = year;
  const report = await yearInForce(mcId, year);
  const { currency } = input.plan.body;
  // Of two lines with one rule the first takes the money, so they are tried in the report's order.
  const candidates = sortLines(input.lines).filter(({ body }) => paidByOwner(body));
  const lines = candidates.map(({ qzid, body: { name, head, bucket } }) => ({ qzid, name, head, bucket }));
  const papers = papersAmong(placements);
  const counted = papers.bills.get(billQzid(bill.id ?? ''))?.parts ?? [];
  // The charterer's money pays it, whatever line it would land on.
  if (counted.length > 0 && counted.every(({ funding }) => funding === 'apa')) {
    return { line: null, why: 'apa', lines, check: null, currency };
  }
  const placed = place(mcId, bill, day, candidates, input);
  const line = report.lines.find(({ qzid }) => qzid === (placed.line ?? counted[0]?.line));
  const answer = {
    line: line ? { qzid: line.qzid, name: line.name, head: line.head } : null,
    why: placed.why,
    lines,
    currency,
  };
  if (bill.currency.toUpperCase() !== currency.toUpperCase()) return { ...answer, check: null };
  return { ...answer, ...(line ? checkOf(mcId, bill, line, input, papers) : { check: onNoLine(bill, fiscalYear) }) };
}

/** The budgeted lines of the year that holds the day, each with the state that its budget gives it. */
export async function overLines(mcId: number, day = localDay()) {
  const fiscalYear = runningYear(mcId, day);
  const year = pilotOnSoon(mcId, fiscalYear) ? await yearAsItStands(mcId, fiscalYear) : null;
  if (!year) return [];
  const report = await yearInForce(mcId, year);
  return report.lines
    .filter((line) => paidByOwner(line) && line.budget_minor > 0)
    .map((line) => ({
      qzid: line.qzid,
      name: line.name,
      state: isOnPlan(line) ? ('on_track' as const) : line.state,
      budgetMinor: line.budget_minor,
      spentMinor: line.spent_minor + line.committed_minor,
      projectedMinor: line.projected_minor,
      ptdMinor: line.plan_to_date_minor,
      currency: report.plan.currency,
    }));
}
