/** What the builder reads before it opens. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bridge } from '#pages/kit/bridge';
import { lineOfHead } from '#shared/provisioning/order/budget-money';
import { type ProvContext, runningYear } from '../frame/context';
import type { BudgetLine } from './check';
import type { DraftFacts, Trip } from './draft';
import { headOfLine } from './lines';

/** Whatever cannot be read counts as empty: an order can also be written without it. */
async function orEmpty<Answer, Empty>(read: Promise<Answer>, empty: Empty): Promise<Answer | Empty> {
  return read.catch(() => empty);
}

/** Of the year's report, or, for a person who does not read the whole budget, of their own department. */
async function budgetLines(ctx: ProvContext): Promise<BudgetLine[]> {
  const { mcId, st, home } = ctx;
  const report = st.can.budget ? await orEmpty(bridge.budget2Report(mcId, runningYear(ctx)), null) : null;
  const ofYear = report?.lines
    .filter(({ bucket }) => bucket !== 'reserve')
    .map(({ qzid: id, ...line }) => ({ id, ...line }));
  const ofDepartment = home?.departments.flatMap(({ lines }) =>
    lines.map(({ line: id, paid_minor, ...line }) => ({ id, spent_minor: paid_minor, ...line })),
  );
  return ofYear ?? ofDepartment ?? [];
}

/** A draft may be for a trip that has ended meanwhile, and must not lose it. */
function tripsOf({ home }: ProvContext, cur: OrderDetail | null): Trip[] {
  const trips = home?.trips ?? [];
  const order = cur?.answer.order;
  const own = order?.for?.period;
  if (!own || trips.some(({ qzid }) => qzid === own)) return trips;
  const kind = order.funding === 'apa' || order.lines.some(({ use }) => use === 'guest') ? 'charter' : 'owner_trip';
  return [{ qzid: own, kind, label: order.for?.label || 'An earlier trip', starts_on: '', ends_on: '' }, ...trips];
}

export type BuilderFacts = Awaited<ReturnType<typeof readFacts>>;

export async function readFacts(ctx: ProvContext, cur: OrderDetail | null) {
  const { mcId } = ctx;
  const [{ items }, { suppliers }, budget, people] = await Promise.all([
    orEmpty(bridge.provItems(mcId, {}), { items: [] }),
    orEmpty(bridge.provSuppliers(mcId), { suppliers: [] }),
    budgetLines(ctx),
    orEmpty(bridge.provPeople(mcId), []),
  ]);
  const itemHeads = new Map(items.map(({ item, budget_head }) => [item, budget_head]));
  return { cur, items, suppliers, budget, people, trips: tripsOf(ctx, cur), zone: ctx.tz(), itemHeads };
}

/** The budget line on which a line of the order counts. */
export function budgetLineOf(
  { budget, itemHeads, cur }: BuilderFacts,
  ...[line, place]: [Parameters<typeof headOfLine>[0], Parameters<typeof headOfLine>[2]]
): BudgetLine | null {
  const head = headOfLine(line, line.item ? itemHeads.get(line.item) : null, place, cur?.answer.order);
  return head ? lineOfHead(budget, head) : null;
}

export function draftFacts(facts: BuilderFacts, dept: Parameters<typeof headOfLine>[2]['dept']): DraftFacts {
  return { ...facts, lineOfHead: (line, use) => budgetLineOf(facts, line, { dept, use })?.id ?? null };
}
