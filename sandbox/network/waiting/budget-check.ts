/** What the bill of an order does to the budget line that the order is on. */
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { budgetCheck } from '#shared/budget/rules/approvals';
import { sumBy } from '#shared/collections';
import { orderForDate, orderLine, orderPlacement, planLookups } from '#shared/provisioning/order/budget-money';
import { ORDER_ENDS } from '#shared/provisioning/order/states';
import { isOneOf, text } from '#shared/values';
import type { Bill, BudgetFacts } from '../bills/bills';
import { daysOf } from '../budget/budgets';
import { billDayIn, inCurrency } from '../budget/money';
import { yearOn } from '../cash-forecast/flows';
import { Books, type Office } from '../provisioning/books';
import { areForPart } from '../provisioning/orders/delivery';
import { routingDataOf } from '../provisioning/orders/judging';

/**
 * Until its bills stand for the whole of it, the order's own money is on the line already, unless it was called off. So only
 * what the bill asks above what the order's other bills have left of it is added.
 */
export function budgetCheckOf(office: Office, { id, companyUid, body }: Bill): BudgetFacts | null {
  const { budget, money } = body;
  if (!budget?.order || !office.pilot.isOn(companyUid)) return null;
  const books = new Books(office, companyUid);
  const row = books.find('prov.order', text(budget.order));
  if (!row) return null;
  const order = row.body;
  if (order.funding === 'apa') return { funding: 'apa' };
  const issued = money.issue_date ?? books.today();
  const year = yearOn(office.budget.years(companyUid), billDayIn(office.budget, companyUid)(issued, budget));
  const report = year && office.budget.inForceOf(companyUid, year.plan.body.fiscal_year);
  if (!report) return null;
  const { lines, plan } = report;
  const data = routingDataOf(books);
  const placed = orderLine(orderPlacement(order, planLookups(lines, data)));
  const line = lines.find(({ qzid }) => qzid === placed);
  if (!line || money.currency !== order.currency) return null;
  const others = books.billsOf(text(budget.order)).filter((bill) => bill.id !== id && COUNTED_BILLS.has(bill.state));
  const awaitsBills = !isOneOf(order.state, ORDER_ENDS) && (others.length === 0 || areForPart(books, others, row));
  const left = order.est_minor - sumBy(others, (bill) => Number(bill.body.money.amount));
  // What is delivered next year is in that year's budget, though its bill may count in this one.
  const orderDay = orderForDate(order, (time) => books.dayOf(time), data.today, data.periodStart(order.for?.period));
  const isHere = awaitsBills && !budget.landed && orderDay <= daysOf(year.plan.body).to;
  const added = Number(money.amount) - (isHere ? Math.max(0, left) : 0);
  const adds_minor = inCurrency(Math.max(0, added), order.currency, plan.currency, issued);
  if (adds_minor === null) return null;
  const { level, pct_after, over_by_minor } = budgetCheck({ ...line, amount_minor: adds_minor });
  const isOver = level === 'over' || level === 'unbudgeted';
  const covered = adds_minor === 0 && isOver ? 'covered' : level;
  return { line: line.qzid, level: covered, pct_after, over_by_minor, adds_minor, funding: 'owner' };
}
