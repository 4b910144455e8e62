/** What waits for one person's decision, yacht by yacht. */
import { HTTPException } from 'hono/http-exception';
import type { MoveBody } from '#shared/budget/plan/records';
import type { FleetApprovals, FleetItem } from '#shared/budget/service-reports/fleet';
import { sumBy } from '#shared/collections';
import { needs } from '#shared/provisioning/order/routing';
import { plural } from '#shared/text';
import { text } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';
import { canOf } from '../bills/views';
import { moveToDecide } from '../budget/moves';
import type { Desk } from '../budget-reports/owner-report';
import type { Grant, PersonCall } from '../network';
import { Books } from '../provisioning/books';
import { decides, routingDataOf, waitingOrders } from '../provisioning/orders/judging';
import { yachtsOf } from './fleet';

/**
 * Lines are gathered from every year of the company, so a bill budgeted on an earlier or later
 * year's line still finds its name. The note is null where no line matches. Only bills in review
 * that canOf lets this person approve are kept. An amount that is missing, unreadable or zero
 * becomes null, because Number gives NaN or 0 and both are falsy.
 */
function billsFor(desk: Desk, { company, can }: Grant, { person }: PersonCall): FleetItem[] {
  const lines = desk.budget.years(company.uid).flatMap((year) => year.lines);
  return desk.bills
    .of(company.uid)
    .filter((bill) => bill.state === 'to_review' && canOf(bill, { person, can }).approve)
    .map(({ body: { payee, money, budget } }) => ({
      kind: 'bill',
      payee: payee.name ?? 'A supplier',
      budget: { note: lines.find(({ qzid }) => qzid === budget?.line)?.body.name ?? null },
      rule: money.due ? `due ${dayAndMonth(money.due)}` : null,
      amount_minor: Number(money.amount) || null,
      currency: money.currency ?? null,
    }));
}

/**
 * Asks by trying: the deciding step's own check is run, and an HTTPException from it means no. Any
 * other error is thrown on, so that a real failure does not pass for an empty list.
 */
function mayDecide(decide: () => unknown): boolean {
  try {
    decide();
    return true;
  } catch (error) {
    if (error instanceof HTTPException) return false;
    throw error;
  }
}

/**
 * A grant can come without a membership, and then no moves are listed. The company's moves are
 * gone through again for each year, and a move is listed under the years for which moveToDecide
 * accepts it. Names come from that year's lines, with a fallback for a line that is gone.
 */
function movesFor({ budget }: Desk, { company, membership }: Grant, { person }: PersonCall): FleetItem[] {
  if (!membership) return [];
  const by = budget.actor(company.uid, person.uid);
  return budget.years(company.uid).flatMap((year) => {
    const nameOf = (id: string) => year.lines.find(({ qzid }) => qzid === id)?.body.name ?? 'A former line';
    return budget
      .rows<MoveBody>(company.uid, 'rec.budget_move')
      .filter(({ qzid }) => mayDecide(() => moveToDecide(budget, year, by, qzid)))
      .map(({ body: { from, to, reason, amount_minor, asked } }) => ({
        kind: 'move',
        from_name: nameOf(from),
        to_name: nameOf(to),
        reason,
        asked: { at: asked.at, who: asked.by_label ?? null },
        amount_minor,
        currency: year.plan.body.currency,
      }));
  });
}

/**
 * Routing data is gathered only once something is known to wait. For each order, needs works out
 * what it requires, and decides tells whether that falls to the person for whom the books were
 * opened.
 */
function ordersFor(desk: Desk, { company }: Grant, { person }: PersonCall): FleetItem[] {
  const books = new Books(desk, company.uid, person.uid);
  const waiting = waitingOrders(books);
  if (waiting.length === 0) return [];
  const data = routingDataOf(books);
  return waiting
    .filter(({ qzid, body }) => decides(books, data, needs(data, body, null, qzid), body))
    .map(({ body }) => ({
      kind: 'order',
      number: body.number ?? null,
      note: text(body.for?.label) || null,
      amount_minor: body.est_minor,
      currency: body.currency,
    }));
}

/**
 * A yacht with nothing to decide gives an empty array, which flatMap drops, so each company listed
 * has at least one item.
 */
export function fleetApprovalsOf(desk: Desk, call: PersonCall): FleetApprovals {
  const companies = yachtsOf(desk, call).flatMap((grant) => {
    const { uid, name } = grant.company;
    const items = [billsFor, movesFor, ordersFor].flatMap((itemsFor) => itemsFor(desk, grant, call));
    return items.length > 0 ? { uid, name, words: plural(items.length, 'decision'), items } : [];
  });
  // Items are counted, not yachts: two bills on one yacht and an order on another make "3 wait for
  // you". One has its own sentence because the verb changes.
  const decide = sumBy(companies, ({ items }) => items.length);
  const words = decide === 0 ? 'Nothing waits for you' : `${decide} wait for you`;
  return { words: decide === 1 ? 'One waits for you' : words, count: { decide }, companies };
}
