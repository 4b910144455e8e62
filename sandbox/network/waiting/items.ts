/** What waits for a decision in one company, as one of its people sees it. */
import type { LineBody, MoveBody } from '#shared/budget/plan/records';
import { planTotals } from '#shared/budget/plan/versions';
import { bareUid } from '#shared/provisioning/ids';
import { needs, type RoutingData } from '#shared/provisioning/order/routing';
import type { OrderCheck, OrderRow } from '#shared/provisioning/records';
import type { JsonRecord } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { type Bill, dayOf } from '../bills/bills';
import { canOf, type Viewer } from '../bills/views';
import type { Year } from '../budget/budgets';
import { isLocked } from '../budget/locks';
import { mayDecide } from '../budget/moves';
import type { Books } from '../provisioning/books';
import { decides, routingDataOf, waitingOrders } from '../provisioning/orders/judging';

const BILL_RULE = 'Whoever approves payments decides bills';

/**
 * The two flags are what waitingIn sorts by, so an item of any kind must carry both. The other
 * fields differ from kind to kind.
 */
export interface WaitingItem extends JsonRecord {
  can_decide: boolean;
  asked_by_me: boolean;
}

interface Asked {
  by?: string | null;
  at?: string | null;
}

/** Who asked, and whom it waits for. */
function askedFacts(books: Books, { by, at }: Asked, level: string) {
  // The name and role come from the books by the asker's id as stored, while the uid that is sent
  // and compared with the viewer is the bare one. An asker without a seat counts as crew.
  const name = books.nameOf(by);
  const role = books.seatOf(by)?.role ?? 'crew';
  const words = at && dayTime(at, books.timeZone);
  // The first member whose role equals the level stands for those it waits for. If nobody holds
  // that role the name is null, and waiting_for still tells the level.
  const decider = books.office.network.directory.membersOf(books.company.uid).find((member) => member.role === level);
  return {
    asked: { role, at, by: bareUid(by) },
    asked_by_me: bareUid(by) === books.viewer.uid,
    asked_by_label: name,
    asked_words: name && words ? `${name} asked ${words}` : null,
    waiting_for: level,
    waiting_for_name: decider ? books.nameOf(decider.personUid) : null,
  };
}

/**
 * Passes a missing check on as null. The level 'unbudgeted' is shown as 'red', while its label and
 * note stay as they were.
 */
function budgetOf(check: OrderCheck | null) {
  return check && { level: check.level === 'unbudgeted' ? 'red' : check.level, label: check.label, note: check.note };
}

/**
 * Works out the routing once and uses it for the approver, the rule's words, the budget check and
 * the viewer's right to decide, so these four agree. askedFacts then adds asked_by_me, which
 * WaitingItem requires.
 */
function orderItem(books: Books, data: RoutingData, { qzid, body }: OrderRow): WaitingItem {
  const routing = needs(data, body, null, qzid);
  const { approver, rule_words, check } = routing;
  return {
    kind: 'order',
    order: qzid,
    can_decide: decides(books, data, routing, body),
    number: body.number,
    supplier: books.find('prov.supplier', body.supplier)?.body.name ?? body.supplier_name,
    for: body.for?.label,
    dept: body.dept,
    lines: body.lines.length,
    amount_minor: body.est_minor,
    currency: body.currency,
    budget: budgetOf(check),
    rule: rule_words,
    needs: approver,
    ...askedFacts(books, body.submitted ?? {}, approver),
  };
}

/**
 * Returns before the routing data is gathered when no order waits. Otherwise the data is gathered
 * once and shared by all the orders.
 */
function orderItems(books: Books): WaitingItem[] {
  const submitted = waitingOrders(books);
  if (submitted.length === 0) return [];
  const data = routingDataOf(books);
  return submitted.map((order) => orderItem(books, data, order));
}

/**
 * Takes the asker from the bill's creator and sets asked_by_me itself, without askedFacts, so a
 * bill item has no waiting_for fields.
 */
function billItem(books: Books, viewer: Viewer, bill: Bill): WaitingItem {
  const { payee, money } = bill.body;
  // A lock on the bill's day takes away the right to decide even from someone who may approve. The
  // bill stays listed for its creator, with can_decide false.
  const isOpen = !isLocked(books.office.network, bill.companyUid, dayOf(bill));
  return {
    kind: 'bill',
    bill: bill.id,
    can_decide: canOf(bill, viewer).approve && isOpen,
    asked_by_me: bill.createdBy?.uid === viewer.person.uid,
    payee: payee.name,
    invoice_number: money.invoice_number,
    amount_minor: Number(money.amount ?? 0),
    currency: money.currency,
    due: money.due,
    at: bill.createdAt,
    rule: BILL_RULE,
  };
}

/**
 * Gives null when the line is not among the year's lines, so the item still carries the name
 * field.
 */
function nameIn(lines: readonly { qzid: string; body: LineBody }[], line: string): string | null {
  return lines.find(({ qzid }) => qzid === line)?.body.name ?? null;
}

/**
 * A missing limit is worded as 0. The same amount serves both sentences: with a limit of 50000
 * minor units, the captain's rule says "up to" that sum and any other rule says "above" it.
 */
function moveRuleOf({ rule, captain_limit_minor: limit }: MoveBody, currency: string): string {
  const upTo = money0(limit ?? 0, currency);
  return rule === 'captain' ? `The captain decides moves up to ${upTo}` : `The manager decides moves above ${upTo}`;
}

/**
 * Lists the moves of one year's plan that are still in state 'asked'. The move's rule does three
 * jobs here: it is what the item needs, it picks the wording, and it is the role that askedFacts
 * looks for among the members.
 */
function moveItems(books: Books, viewer: Viewer, { plan, lines }: Year): WaitingItem[] {
  const { fiscal_year, currency } = plan.body;
  const by = { uid: viewer.person.uid, role: books.viewer.role ?? '' };
  return books.office.budget
    .rows<MoveBody>(books.company.uid, 'rec.budget_move')
    .filter(({ body }) => body.plan === plan.qzid && body.state === 'asked')
    .map(({ qzid, body }) => ({
      ...{ kind: 'move', move: qzid, fiscal_year, currency, amount_minor: body.amount_minor, reason: body.reason },
      can_decide: viewer.can('budget.edit') && mayDecide(by, body),
      ...{ from: body.from, to: body.to, from_name: nameIn(lines, body.from), to_name: nameIn(lines, body.to) },
      needs: body.rule,
      rule: moveRuleOf(body, currency),
      ...askedFacts(books, body.asked, body.rule),
    }));
}

/** A notice for those who plan: only the owner decides a budget, and not in the inbox. */
function bannerOf(books: Books, { plan, lines }: Year) {
  const { status, proposed, fiscal_year, currency } = plan.body;
  // An empty list lets the caller's flatMap drop every year whose plan is not proposed.
  if (status !== 'proposed') return [];
  const { total_minor } = planTotals(lines.map(({ body }) => body));
  const facts = { fiscal_year, currency, total_minor, at: proposed?.at, by_label: books.nameOf(proposed?.by) };
  return [{ kind: 'budget', banner: true, can_decide: false, ...facts, ...askedFacts(books, proposed ?? {}, 'owner') }];
}

/**
 * Collects all that waits in the company first and then picks from it for the viewer. An order
 * that the viewer asked for and may also decide is in items and in count.decide, but not in
 * waiting_for_others.
 */
export function waitingIn(books: Books, viewer: Viewer) {
  const { bills, budget } = books.office;
  const years = budget.years(books.company.uid);
  const all = [
    ...orderItems(books),
    ...bills
      .of(books.company.uid)
      .filter(({ state }) => state === 'to_review')
      .map((bill) => billItem(books, viewer, bill)),
    ...years.flatMap((year) => moveItems(books, viewer, year)),
  ];
  const readsBudget = viewer.can('budget.read') || viewer.can('budget.edit');
  // Bills are kept out of this list. A bill that its creator cannot decide still shows in items,
  // through asked_by_me.
  const others = all.filter(({ can_decide, asked_by_me, kind }) => asked_by_me && !can_decide && kind !== 'bill');
  // The count of waiting_for_others leaves the budget banners out: with two such items and one
  // banner, the list has three entries and the count says two.
  return {
    items: all.filter(({ can_decide, asked_by_me }) => can_decide || asked_by_me),
    waiting_for_others: [...others, ...(readsBudget ? years.flatMap((year) => bannerOf(books, year)) : [])],
    count: { decide: all.filter(({ can_decide }) => can_decide).length, waiting_for_others: others.length },
  };
}
