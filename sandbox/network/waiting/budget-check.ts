/** What the bill of an order does to the budget line that the order is on. */
import { budgetCheck } from '#shared/budget/rules/approvals';
import { orderLine, orderPlacement, planLookups } from '#shared/provisioning/order/budget-money';
import { ORDER_ENDS } from '#shared/provisioning/order/states';
import { isOneOf, text } from '#shared/values';
import type { Bill, BudgetFacts } from '../bills/bills';
import { billDayIn, inCurrency } from '../budget/money';
import { yearOn } from '../cash-forecast/flows';
import { Books, type Office } from '../provisioning/books';
import { routingDataOf } from '../provisioning/orders/judging';

/** The order's own money is on the line already, unless it was called off, so only what the bill asks above it is added. */
export function budgetCheckOf(office: Office, { companyUid, body }: Bill): BudgetFacts | null {
  const { budget, money } = body;
  if (!budget?.order || !office.pilot.isOn(companyUid)) return null;
  const books = new Books(office, companyUid);
  const order = books.find('prov.order', text(budget.order))?.body;
  if (!order) return null;
  if (order.funding === 'apa') return { funding: 'apa' };
  const issued = money.issue_date ?? books.today();
  const year = yearOn(office.budget.years(companyUid), billDayIn(office.budget, companyUid)(issued, budget));
  const report = year && office.budget.inForceOf(companyUid, year.plan.body.fiscal_year);
  if (!report) return null;
  const { lines, plan } = report;
  const placed = orderLine(orderPlacement(order, planLookups(lines, routingDataOf(books))));
  const line = lines.find(({ qzid }) => qzid === placed);
  if (!line || money.currency !== order.currency) return null;
  const isOnLine = !budget.landed && !isOneOf(order.state, ORDER_ENDS);
  const added = Math.max(0, Number(money.amount) - (isOnLine ? order.est_minor : 0));
  const adds_minor = inCurrency(added, order.currency, plan.currency, issued);
  if (adds_minor === null) return null;
  const { level, pct_after, over_by_minor } = budgetCheck({ ...line, amount_minor: adds_minor });
  const isOver = level === 'over' || level === 'unbudgeted';
  const covered = adds_minor === 0 && isOver ? 'covered' : level;
  return { line: line.qzid, level: covered, pct_after, over_by_minor, adds_minor, funding: 'owner' };
}
