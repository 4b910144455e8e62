/**
 * How the charterers' advances stand. This Mac works out those of the year whose money it holds. Of the others, and for
 * whoever is not sent the budget or the bank's transactions, it knows what the service last told, or nothing.
 */
import { boughtFrom } from '#core/budget/advance-costs';
import { advanceInPlan, windowOf } from '#core/budget/inputs';
import type { yearAsItStands } from '#core/budget/service/report';
import { apaOf } from '#core/budget/store';
import { apaSpend } from '#shared/budget/report/movements';
import type { Placement } from '#shared/budget/report/placement';
import { getOrCreate, indexBy, sumBy, unique } from '#shared/collections';
import { type ApaFigures, apaFigures } from '#shared/provisioning/apa-figures';
import type { CharterDetail } from '#shared/provisioning/charter';
import { inPlanCurrency } from '#shared/provisioning/order/check';
import { APPROVED_STATES, awaitsApproval, COUNTING, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { integerOrNull, isOneOf, isPresent, numberOr, record, records } from '#shared/values';
import { heardCharter, isJustHeard } from './close-out';
import type { RecordData } from './data-set';
import { tripsAhead } from './trips';

type Year = NonNullable<Awaited<ReturnType<typeof yearAsItStands>>>;

function whole(value: unknown): number {
  return integerOrNull(value) ?? 0;
}

/** The little of a year's money that a charterer's advance may have paid. */
export function advanceMoney(placements: readonly Placement[]): Placement[] {
  return placements.filter(({ m, parts }) => m.apa_box || parts.some(({ funding }) => funding === 'apa'));
}

/** In the plan's currency. Null while one of them has no rate. */
function estimateOf(data: RecordData, orders: readonly OrderRow[]): number | null {
  const amounts = orders.map(({ body }) => inPlanCurrency(data, body));
  return amounts.includes(null) ? null : sumBy(amounts, (amount) => amount ?? 0);
}

/** What the service told of an advance, with the orders that were approved since, and without the order `except`. */
function toldFigures(data: RecordData, told: CharterDetail, orders: readonly OrderRow[], except: string | null) {
  const figures = record(told.figures);
  if (integerOrNull(figures.balance_minor) === null) return null;
  const approved = records(told.orders).filter(({ state }) => isOneOf(state, APPROVED_STATES));
  const counted = new Set(approved.map(({ order }) => order));
  const since = orders.filter(({ qzid }) => !counted.has(qzid) && qzid !== except);
  const excepted = counted.has(except) ? orders.find(({ qzid }) => qzid === except) : null;
  const added = estimateOf(data, since);
  const without = estimateOf(data, excepted ? [excepted] : []);
  // The service tells all of an advance in its own currency.
  const toldIn = told.apa?.currency || data.currency;
  const toPlan = (minor: unknown) => data.toPlan(whole(minor), toldIn, data.today)?.[0] ?? null;
  if (added === null || without === null || toPlan(1) === null) return null;
  const inPlan = (minor: unknown) => toPlan(minor) ?? 0;
  const taken = [
    ...told.open_orders.filter(({ order }) => order === excepted?.qzid),
    ...told.lines.filter(({ target }) => isPresent(target) && target === excepted?.qzid),
  ];
  return {
    received_minor: inPlan(figures.received_minor),
    topups_minor: inPlan(figures.topups_minor),
    spent_minor: inPlan(figures.spent_minor),
    committed_minor: inPlan(figures.committed_minor) + added - sumBy(taken, ({ amount_minor }) => inPlan(amount_minor)),
    used_minor: inPlan(figures.allowance_used_minor) + added - without,
  };
}

/** `year` is the one whose money this Mac holds. */
export function advancesOf(data: RecordData, year: (Year & { advance: Placement[] }) | null) {
  const accounts = indexBy(apaOf(data.mcId), ({ body }) => body.period);
  const onAdvances = data.orders.filter(({ body }) => isOneOf(body.state, COUNTING) && body.funding === 'apa');
  const known = new Map<string, ApaFigures | null>();

  /** Not if something may have been bought for the charter before the year began. */
  function isHeld(period: string): boolean {
    const charter = data.period(period)?.body;
    if (!year || !charter || !data.viewer.abilities.includes('txn.read')) return false;
    const { from, to } = windowOf(year.input.plan.body);
    return from <= boughtFrom(year.input, period, charter) && charter.starts_on <= to;
  }

  function sumsOf(period: string, except: string | null) {
    const orders = onAdvances.filter(({ body }) => body.for?.period === period);
    if (!year || !isHeld(period)) {
      const told = heardCharter(data.mcId, period);
      return told && toldFigures(data, told, orders, except);
    }
    const others = orders.filter(({ qzid }) => qzid !== except);
    const used_minor = estimateOf(data, others);
    if (used_minor === null) return null;
    const paidIn = accounts.get(period)?.body;
    const account = paidIn && advanceInPlan(paidIn, data.currency);
    if (account === null) return null;
    const total = (entries: unknown) => sumBy(records(entries), ({ minor }) => Math.trunc(numberOr(minor, 0)));
    return {
      received_minor: total(account?.received),
      topups_minor: total(account?.topups),
      ...apaSpend(year.input, period, except, year.advance),
      used_minor,
    };
  }

  function figuresOf(period: string, except: string | null): ApaFigures | null {
    const charter = data.period(period)?.body;
    const sums = charter ? sumsOf(period, except) : null;
    return (
      sums && apaFigures({ ...sums, allowance_bp: integerOrNull(charter?.charter?.allowance_bp), rules: data.rules })
    );
  }

  return {
    apa(period: string, except: string | null) {
      // Leaving out an order that is no money yet changes nothing, so all such share one answer.
      const without = isOneOf(data.order(except)?.body.state, COUNTING) ? except : null;
      return getOrCreate(known, `${period} ${without}`, () => figuresOf(period, without));
    },
    /** The charters whose advance matters now, and of which only the service can tell something new. */
    advancesToAsk() {
      const [next] = tripsAhead(data).filter(({ kind }) => kind === 'charter');
      const isUndecided = (body: OrderBody) => isOneOf(body.state, UNSUBMITTED) || awaitsApproval(body);
      const open = data.orders.filter(({ body }) => body.funding === 'apa' && isUndecided(body));
      const periods = [next?.qzid, ...open.map(({ body }) => body.for?.period)].filter(isPresent);
      return unique(periods).filter((period) => !isHeld(period) && !isJustHeard(data.mcId, period));
    },
  };
}
