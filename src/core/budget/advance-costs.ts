/**
 * What the yacht spent while a charter was aboard. The charterer's advance pays only for what a person has put there; the
 * rest is offered.
 */
import { primaryOf } from '#core/store/companies';
import { isPayment, signedAmount } from '#shared/budget/engine/figures';
import { APA_HEADS } from '#shared/budget/heads';
import type { PlacedPart, Placement } from '#shared/budget/report/placement';
import { sumBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { attempt } from './edits/gates';
import { notInBudget } from './edits/save';
import { yearAsItStands } from './service/report';
import { writeAlloc } from './store/writers';

export interface AdvanceCost {
  target: string;
  on: string;
  what: string;
  amount_minor: number;
  charged: boolean;
}

/** An order says itself who pays for it, and a payment of a bill follows the bill. */
function costsIn({ input, placements }: NonNullable<Awaited<ReturnType<typeof yearAsItStands>>>, period: string) {
  const heads = new Map(input.lines.map(({ qzid, body }) => [qzid, body.head]));
  const isOffered = ({ line, period: of, funding }: PlacedPart) =>
    of === period && funding !== 'reserve' && isOneOf(heads.get(line ?? ''), APA_HEADS);
  return placements.filter(({ m, parts }) => isPayment(m) && !m.settles && !m.apa_box && parts.some(isOffered));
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
  const year = await yearAsItStands(mcId, fiscalYear);
  const costs = year ? costsIn(year, period).map(costOf) : [];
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
  const year = await yearAsItStands(mcId, fiscalYear);
  const costs = year ? costsIn(year, period).filter(({ m }) => targets.includes(m.target)) : [];
  if (!year || costs.length === 0) return notInBudget();
  const heads = new Map(year.input.lines.map(({ qzid, body }) => [qzid, body.head]));
  return attempt(() => {
    for (const { m, parts } of costs) {
      writeAlloc(primaryOf(mcId), m.target, {
        v: 1,
        target: m.target,
        currency: year.input.plan.body.currency,
        amount_minor: m.amount_minor,
        by: 'person',
        rule: 'person',
        parts: parts.map(({ line, amount }) => ({
          line,
          head: heads.get(line ?? '') ?? null,
          funding: charged ? 'apa' : 'owner',
          period,
          amount_minor: amount,
        })),
      });
    }
    return { ok: true as const };
  });
}
