/** The companies whose inbox is the person's, and what is read of each beside its answer. */
import { perRun } from '#core/base/lifecycle';
import { askPilot, pilotOn, pilotStale } from '#core/budget/network/pilot';
import { currentYear } from '#core/budget/store';
import { accessOf } from '#core/identity/access';
import { type FullAnswer, personRequest } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { orderOf } from '#core/provisioning/store/records';
import { listEntities, primaryOf } from '#core/store/companies';
import { cautionsOf, lackIn } from '#shared/bills/cautions';
import { type BillDetail, canFillIn } from '#shared/bills/detail';
import { DEFAULT_RULES } from '#shared/budget/rules/approvals';
import { isRecent, now } from '#shared/clock';
import { unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { APPROVALS_ABILITIES } from '#shared/seats';
import { isRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import { getBill } from '../bills/client';
import { latestRevision } from '../bills/client/revisions';
import { accountsOfPayees } from '../payee-accounts';
import { minorOf } from '../to-pay/facts/bill-facts';
import { NO_ORDERS, type OrderBook } from '../to-pay/facts/orders';
import { issuerStatusOf, warningOf } from '../to-pay/view/bill-record';
import type { BillFacts, InboxRules } from './records';

const RULES_FRESH_MS = 10 * MINUTE_MS;

/** In memory only. A bill is read again once it has changed. */
const known = perRun(() => ({
  rules: new Map<string, { at: number; rules: InboxRules }>(),
  bills: new Map<string, BillDetail>(),
}));

function decidesIn(mcId: number): boolean {
  const access = accessOf(mcId);
  if (access?.state !== 'active' || access.via === 'godmode' || !pilotOn(mcId)) return false;
  return APPROVALS_ABILITIES.some((ability) => access.abilities.includes(ability));
}

function roster(): number[] {
  return unique(listEntities().map(({ id }) => primaryOf(id)));
}

/** Their primary managed clients, in the roster's order. */
export function inboxCompanies(): number[] {
  return roster().filter(decidesIn);
}

/** Asks about the companies of which this Mac does not know yet whether they have an inbox. */
export async function askAboutCompanies(): Promise<void> {
  for (const mcId of roster()) if (accessOf(mcId) && pilotStale(mcId)) await askPilot(mcId, currentYear());
}

/** Throws when nobody is signed in. */
export function readCompany(uid: string, path: 'approvals' | 'budget/rules'): Promise<FullAnswer> {
  return personRequest('GET', companyUrl(uid, path), uid);
}

/** An answer's data, or the whole answer where it has none. */
export function dataIn({ body, data }: FullAnswer): unknown {
  return isRecord(body) && 'data' in body ? data : body;
}

function minorOr(value: unknown, usual: number): number {
  return typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : numberOr(value, usual);
}

function rulesIn(data: unknown): InboxRules {
  const rules = record(record(data).rules);
  const matrix = record(rules.matrix);
  const { captain_minor, manager_minor, move_captain_minor } = DEFAULT_RULES;
  return {
    captain_minor: minorOr(matrix.captain_minor, captain_minor),
    manager_minor: minorOr(matrix.manager_minor, manager_minor),
    move_captain_minor: minorOr(matrix.move_captain_minor, move_captain_minor),
    cover: records(rules.cover).map(({ name, from, to }) => ({
      name: textOrNull(name),
      from: text(from),
      to: text(to),
    })),
  };
}

/** Null when they were never read. The service is only asked while it `isReachable`. */
export async function rulesOf(uid: string, isReachable: boolean): Promise<InboxRules | null> {
  const { rules } = known();
  const kept = rules.get(uid);
  if (kept && isRecent(kept.at, RULES_FRESH_MS)) return kept.rules;
  const answer = isReachable ? await readCompany(uid, 'budget/rules').catch(() => null) : null;
  const data = answer?.status === 200 ? dataIn(answer) : null;
  if (!data) return kept?.rules ?? null;
  const read = rulesIn(data);
  rules.set(uid, { at: now(), rules: read });
  return read;
}

export function billCautions(mcId: number, bill: BillDetail, orders: OrderBook): string[] {
  const { tolerance, credit: creditWords } = orders.factsOf(bill);
  const issuerStatus = issuerStatusOf(bill);
  const { name: payee, iban } = bill.payee;
  const accountsBefore = accountsOfPayees(mcId)(payee ?? '');
  const order = { tolerance, creditWords };
  return cautionsOf({ kind: bill.kind, warning: warningOf(bill), issuerStatus, payee, iban, accountsBefore, order });
}

/** Until somebody has said so, the budget counts an approved bill beside the order that it may be from. */
export function orderToSay(bill: BillDetail, orders: OrderBook): string | null {
  return orders.factsOf(bill).mayBeFrom ? 'Open it, and say whether it is from an order.' : null;
}

function factsOf(mcId: number, bill: BillDetail, orders: OrderBook): BillFacts {
  const { money, channel, createdAt, budget, fingerprint } = bill;
  const order = budget?.order ? (orderOf(mcId, budget.order)?.body.number ?? null) : null;
  const cautions = billCautions(mcId, bill, orders);
  const written = { amountMinor: minorOf(money.amount), iban: bill.payee.iban, canFillIn: canFillIn(bill) };
  const blocked = lackIn(written) ?? orderToSay(bill, orders);
  const told = { issue_date: money.issueDate, channel, received_at: createdAt, order, payer: null };
  return { ...told, cautions, blocked, fingerprint };
}

/** Null when the bill cannot be read. The service is only asked while it `isReachable`. */
export async function billFacts(
  mcId: number,
  id: string,
  isReachable: boolean,
  orders: OrderBook = NO_ORDERS,
): Promise<BillFacts | null> {
  const { bills } = known();
  const held = bills.get(id);
  if (isReachable && (!held || held.rev < latestRevision(id))) {
    const read = await getBill(mcId, id);
    if (read.ok) bills.set(id, read.bill);
  }
  const bill = bills.get(id);
  return bill ? factsOf(mcId, bill, orders) : null;
}
