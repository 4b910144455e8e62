/**
 * What the yacht spent while a charter was aboard. The charterer's advance pays only for what a person has put there; the
 * rest is offered.
 */
import { GRATUITY } from '#core/vat/bank-rows/words';
import { COUNTED_BILLS, isPayment, signedAmount } from '#shared/budget/engine/figures';
import { type HeadCode, headOfCategory } from '#shared/budget/heads';
import { belongsToYear } from '#shared/budget/report/days';
import { onNoLine, type PlacedPart, type Placement } from '#shared/budget/report/placement';
import type { ForeignAmount, MoneyItem } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { compareText } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { attempt } from './edits/gates';
import { notInBudget } from './edits/save';
import { windowOf } from './inputs';
import { yearAsItStands } from './service/report';
import { closedBooks } from './service-reports/lock';
import { placeByHand, writeAlloc } from './store/writers';

/**
 * Provisions are bought before the guests come, and their fuel is replaced, or a card charged, after they leave. What needs
 * booking, such as a berth, is paid as soon as the advance is there, and is owed also if the charter is cancelled then.
 */
const BOUGHT_WITHIN_DAYS = 7;
/** Their invoices may come this much later, and so may a transfer for one that never was a bill. */
const BILLED_WITHIN_DAYS = 60;
/**
 * Wages, insurance, the loan and the yard. All else may be the guests': port agents are filed with the yacht's managers, their
 * permits with her flag, and hired toys with repairs.
 */
const OWNERS_HEADS: readonly HeadCode[] = ['P01', 'P03', 'P08', 'P10'];

export interface AdvanceCost {
  target: string;
  on: string;
  what: string;
  amount_minor: number;
  /** Over New Year it may be that of next year's plan. */
  currency: string;
  /** What was paid, where that was other money. */
  original: ForeignAmount | null;
  charged: boolean;
}

type Year = NonNullable<Awaited<ReturnType<typeof yearAsItStands>>>;
type Charter = Year['input']['periods'][number]['body'];

/** An order says itself who pays for it, and a payment of a bill follows the bill. */
function standsAlone(m: MoneyItem): boolean {
  if (m.kind === 'bill') return COUNTED_BILLS.has(m.state) && m.amount_minor > 0 && !m.order;
  return isPayment(m) && (!m.settles || Boolean(m.is_likely));
}

/** What somebody has put on an advance without naming a charter may lie on the days of none. */
function isCharged({ funding, period }: PlacedPart): boolean {
  return funding === 'apa' && period !== null;
}

/** The first day on which something may have been bought for the charter. */
export function boughtFrom({ apa }: Year['input'], period: string, { starts_on }: Charter): string {
  const advance = apa.find(({ body }) => body.period === period)?.body;
  const came = (advance?.received ?? []).flatMap(({ on }) => on ?? []);
  const [first = starts_on] = [addDays(starts_on, -BOUGHT_WITHIN_DAYS), ...came].sort();
  return first;
}

/** Cash that the guests got back from the yacht's own box is no cost of hers, but somebody may put it on their advance. */
function withCashBack(placement: Placement): Placement {
  const { m, global } = placement;
  return global === 'not_spend' && m.move === 'expense' ? { m, global: null, parts: [onNoLine(m)] } : placement;
}

/** What no advance pays yet goes by its day, and what lies on no line by its category if it has one. */
function costsIn({ input, placements }: Year, period: string, { ends_on }: Charter, from: string): Placement[] {
  const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
  const isOffered = ({ kind, via, date, category, move, apa_box, what }: MoneyItem, part: PlacedPart) => {
    if (isCharged(part)) return part.period === period;
    // What a count of the cash found missing is nobody's purchase.
    if (move === 'adjust' || part.funding === 'reserve') return false;
    const until = addDays(ends_on, kind === 'bill' || via === 'bank' ? BILLED_WITHIN_DAYS : BOUGHT_WITHIN_DAYS);
    const isOfCharter = part.period === period || (from <= date && date <= until);
    const head = part.line ? heads.get(part.line) : headOfCategory(category);
    // The charterers' box may have paid for the yacht itself, which somebody has to take off. The crew is paid by the owner, but
    // guests may leave it what is left of their advance.
    return isOfCharter && (!isOneOf(head, OWNERS_HEADS) || apa_box || GRATUITY.test(what));
  };
  return placements
    .map(withCashBack)
    .filter(
      ({ m, parts }) => standsAlone(m) && belongsToYear(input.plan.body, m) && parts.some((part) => isOffered(m, part)),
    );
}

/** Those of the charter's year, and of the years beside it where they may come over the turn of one. */
async function costsOf(mcId: number, fiscalYear: number, period: string) {
  const year = await yearAsItStands(mcId, fiscalYear);
  const charter = year?.input.periods.find(({ qzid }) => qzid === period)?.body;
  if (!year || !charter) return [];
  const from = boughtFrom(year.input, period, charter);
  const days = windowOf(year.input.plan.body);
  const years = [
    from < days.from ? await yearAsItStands(mcId, fiscalYear - 1) : null,
    year,
    addDays(charter.ends_on, BILLED_WITHIN_DAYS) > days.to ? await yearAsItStands(mcId, fiscalYear + 1) : null,
  ];
  return years
    .filter(isPresent)
    .flatMap((each) =>
      costsIn(each, period, charter, from).map((placement) => ({ ...placement, charter, input: each.input })),
    );
}

function costOf({ m, parts, input }: Placement & Pick<Year, 'input'>): AdvanceCost {
  return {
    target: m.target,
    on: m.date,
    what: m.what,
    amount_minor: signedAmount(
      m,
      sumBy(parts, ({ amount }) => amount),
    ),
    currency: (m.unconverted && m.original?.currency) || input.plan.body.currency,
    original: (!m.unconverted && m.original) || null,
    charged: parts.some(isCharged),
  };
}

type Cost = Awaited<ReturnType<typeof costsOf>>[number];

/** Most of what was paid long after the guests left is for others. */
function isLate({ m, charter }: Cost): boolean {
  return m.date > addDays(charter.ends_on, BOUGHT_WITHIN_DAYS);
}

/** The latest first, but those of after the charter last. */
export async function advanceCosts(mcId: number, fiscalYear: number, period: string): Promise<AdvanceCost[]> {
  const costs = await costsOf(mcId, fiscalYear, period);
  costs.sort(
    (one, other) =>
      Number(isLate(one)) - Number(isLate(other)) ||
      compareText(other.m.date, one.m.date) ||
      compareText(one.m.target, other.m.target),
  );
  return costs.map(costOf);
}

/** Puts a cost on the charterer's advance, or back on the owner. It stays on its line. */
function chargeOne(mcId: number, { m, parts, charter, input }: Cost, period: string, charged: boolean): void {
  const { target, amount_minor } = m;
  const payments = input.money.filter(({ settles }) => settles === target);
  // What somebody placed before its bill came follows that from now on.
  for (const payment of payments) if (input.allocs[payment.target]) writeAlloc(mcId, payment.target, null);
  // It finds its line by itself once there is one, or it has a category. But what the charterers' box paid would be theirs again.
  const isFromBox = [m, ...payments].some(({ apa_box }) => apa_box);
  if (!charged && !isFromBox && parts.every(({ line }) => !line)) {
    writeAlloc(mcId, target, null);
    return;
  }
  const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
  const isDuring = charter.starts_on <= m.date && m.date <= charter.ends_on;
  const common = { funding: charged ? 'apa' : 'owner', period: charged || isDuring ? period : null } as const;
  placeByHand(
    mcId,
    { target, currency: input.plan.body.currency, amount_minor },
    parts.map(({ line, amount }) => ({ ...common, line, head: heads.get(line ?? '') ?? null, amount_minor: amount })),
  );
}

export async function chargeAdvance(
  mcId: number,
  fiscalYear: number,
  period: string,
  targets: readonly string[],
  charged: boolean,
) {
  const refusalOn = await closedBooks(mcId);
  const costs = (await costsOf(mcId, fiscalYear, period)).filter(({ m }) => targets.includes(m.target));
  if (costs.length === 0) return notInBudget();
  const refused = costs.map(({ m }) => refusalOn(m.date)).find(isPresent);
  if (refused) return refused;
  return attempt(() => {
    for (const cost of costs) chargeOne(mcId, cost, period, charged);
    return { ok: true as const };
  });
}
