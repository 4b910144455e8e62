/** Where a charterer's advance stands. */
import { bpOf } from '#shared/budget/engine/exact';
import { apaLow } from '#shared/budget/rules/advance-and-stock';
import { rulesOf, type StoredRules } from '#shared/budget/rules/approvals';

interface AdvanceSums {
  received_minor: number;
  topups_minor: number;
  spent_minor: number;
  committed_minor: number;
}

export interface ApaFigures extends AdvanceSums {
  /** What was received, with the top-ups. */
  base_minor: number;
  balance_minor: number;
  allowance_bp: number;
  /** What the heads of department may spend of it on their own. */
  allowance_minor: number;
  /**
   * Passed on from `used_minor` as given and not capped, so it can exceed `allowance_minor`.
   */
  allowance_used_minor: number;
  /**
   * Stays false unless the base is above zero: before any money has come in there is no advance to
   * run low.
   */
  low: boolean;
  low_bp: number;
}

export function apaFigures(
  given: AdvanceSums & { allowance_bp?: number | null; used_minor: number; rules?: StoredRules },
): ApaFigures {
  const { received_minor, topups_minor, spent_minor, committed_minor } = given;
  const rules = rulesOf(given.rules);
  const base = received_minor + topups_minor;
  // The charter's own figure wins over the rules even when it is 0, as `??` passes over only null
  // and undefined. On a base of 1,000,000, 2,500 bp allow 250,000.
  const allowanceBp = given.allowance_bp ?? rules.allowance_bp;
  const { balance_minor, low } = apaLow(given);
  return {
    received_minor,
    topups_minor,
    base_minor: base,
    spent_minor,
    committed_minor,
    balance_minor,
    allowance_bp: allowanceBp,
    allowance_minor: bpOf(base, allowanceBp),
    allowance_used_minor: given.used_minor,
    low: low && base > 0,
    low_bp: rules.apa_low_bp,
  };
}
