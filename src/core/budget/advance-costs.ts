/**
 * What the yacht spent while a charter was aboard. The charterer's advance pays only for what a person has put there; the
 * rest is offered.
 */
import { isPayment, signedAmount } from '#shared/budget/engine/figures';
import { APA_HEADS } from '#shared/budget/heads';
import { belongsToYear, type PlacedPart, type Placement } from '#shared/budget/report/placement';
import { sumBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { attempt } from './edits/gates';
import { notInBudget } from './edits/save';
import { windowOf } from './inputs';
import { yearAsItStands } from './service/report';
import { placeByHand } from './store/writers';

export interface AdvanceCost {
  target: string;
  on: string;
  what: string;
  amount_minor: number;
  charged: boolean;
}

type Year = NonNullable<Awaited<ReturnType<typeof yearAsItStands>>>;

/** The charter's year, and the next one where she is aboard over the turn of it. */
async function yearsOf(mcId: number, fiscalYear: number, period: string): Promise<Year[]> {
  const year = await yearAsItStands(mcId, fiscalYear);
  if (!year) return [];
  const charter = year.input.periods.find(({ qzid }) => qzid === period)?.body;
  const goesOn = (charter?.ends_on ?? '') > windowOf(year.input.plan.body).to;
  return [year, goesOn ? await yearAsItStands(mcId, fiscalYear + 1) : null].filter(isPresent);
}

/** An order says itself who pays for it, and a payment of a bill follows the bill. */
function costsIn({ input, placements }: Year, period: string): Placement[] {
  const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
  const isOffered = ({ line, period: of, funding }: PlacedPart) =>
    of === period && funding !== 'reserve' && isOneOf(heads.get(line ?? ''), APA_HEADS);
  return placements.filter(
    ({ m, parts }) =>
      isPayment(m) && !m.settles && !m.apa_box && belongsToYear(input.plan.body, m) && parts.some(isOffered),
  );
}

function costOf({ m, parts }: Placement): AdvanceCost {
  return {
    target: m.target,
    on: m.date,
    what: m.what,
    amount_minor: signedAmount(
      m,
      sumBy(parts, ({ amount }) => amount),
    ),
    charged: parts.some(({ funding }) => funding === 'apa'),
  };
}

/** The latest first. */
export async function advanceCosts(mcId: number, fiscalYear: number, period: string): Promise<AdvanceCost[]> {
  const years = await yearsOf(mcId, fiscalYear, period);
  const costs = years.flatMap((year) => costsIn(year, period).map(costOf));
  return costs.sort((one, other) => compareText(other.on, one.on) || compareText(one.target, other.target));
}

/** Puts costs on the charterer's advance, or back on the owner. Each stays on its line. */
export async function chargeAdvance(
  mcId: number,
  fiscalYear: number,
  period: string,
  targets: readonly string[],
  charged: boolean,
) {
  const costs = (await yearsOf(mcId, fiscalYear, period)).flatMap(({ input, ...year }) => {
    const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
    const chosen = costsIn({ input, ...year }, period).filter(({ m }) => targets.includes(m.target));
    return chosen.map(({ m, parts }) => ({ m, parts, heads, currency: input.plan.body.currency }));
  });
  if (costs.length === 0) return notInBudget();
  const funding = charged ? 'apa' : 'owner';
  return attempt(() => {
    for (const { m, parts, heads, currency } of costs) {
      placeByHand(
        mcId,
        { target: m.target, currency, amount_minor: m.amount_minor },
        parts.map(({ line, amount }) => {
          return { line, head: heads.get(line ?? '') ?? null, funding, period, amount_minor: amount };
        }),
      );
    }
    return { ok: true as const };
  });
}
