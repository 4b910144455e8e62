/** Applying or declining a budget move, confirmed with the person's payment key. */
import { type Refusal, refusal } from '#core/base/refusal';
import { decideMove, type MoveDecision } from '#core/budget/network/client';
import { movesOf, planOf } from '#core/budget/store';
import { type ConfirmationWay, confirm, KEY_STEP_CODE, type KeyStepWhy, onRefusal } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { integerOrNull } from '#shared/values';
import { money2 } from '#shared/written-money';
import { keptItem } from './answer';

export type MoveRefusal = Refusal & { canceled?: true; why?: KeyStepWhy };

interface MoveToDecide {
  fiscalYear: number;
  move: string;
  decision: MoveDecision;
  note: string | null;
  /** The key signs it. Where it is not known, the service is asked without, and says what it needs. */
  amountMinor: number | null;
}

/**
 * Null when this Mac has no plan for the year, or when the plan has no such move.
 */
function amountInPlan(primary: number, fiscalYear: number, move: string): number | null {
  const plan = planOf(primary, fiscalYear);
  return integerOrNull(plan && movesOf(primary, plan.qzid).find(({ qzid }) => qzid === move)?.body.amount_minor);
}

/** `what` describes the decision in the prompt. */
export async function decideConfirmed(
  primary: number,
  { fiscalYear, move, decision, note, amountMinor }: MoveToDecide,
  what: string,
): Promise<{ ok: true; state: string; via: ConfirmationWay | null } | MoveRefusal> {
  const outcome = decision === 'apply' ? 'approved' : 'declined';
  // The outcome is part of what is confirmed, along with the company, the move and the amount, so
  // a confirmation to decline is not one to apply.
  const decided = act('move.decide', companyUidOf(primary), move, '', amountMinor, outcome);
  // Without an amount there is nothing exact to confirm, so no prompt appears and the service is
  // asked without a confirmation.
  const confirmed = amountMinor === null ? null : await confirm(decided, what);
  // A prompt that was refused or canceled ends here, before the service hears of the decision.
  if (confirmed && !confirmed.ok) {
    const { error, canceled, why } = confirmed;
    return { ...refusal(error, KEY_STEP_CODE), ...(canceled && { canceled }), ...(why && { why }) };
  }
  const answer = await decideMove(primary, fiscalYear, move, decision, note, confirmed?.confirm);
  if (answer.ok) return { ok: true, state: answer.state, via: confirmed?.via ?? null };
  // Where the service's refusal concerns the key, the words and the reason for that step replace
  // its own error. Any other refusal keeps the service's words.
  const keyStep = onRefusal(answer.code, answer.details);
  return { ...refusal(keyStep?.words ?? answer.error, answer.code), ...(keyStep && { why: keyStep.why }) };
}

/**
 * Unlike `decideConfirmed`, this finds the amount itself and leaves `via`, `canceled` and `why`
 * out of its answer.
 */
export async function decideMoveWithKey(
  mcId: number,
  fiscalYear: number,
  move: string,
  decision: MoveDecision,
  note: string | null,
): Promise<{ ok: true; state: string } | Refusal> {
  const primary = primaryOf(mcId);
  const uid = companyUidOf(primary);
  if (!uid) return refusal('This company has no Tolvik UID yet');
  // The inbox may list a move whose entry this Mac has not read yet.
  const amountMinor =
    amountInPlan(primary, fiscalYear, move) ?? integerOrNull(keptItem(uid, 'move', move)?.amount_minor);
  // The 0 for an unknown amount is never shown in a prompt, because `decideConfirmed` skips the
  // prompt when the amount is null.
  const what = `${decision} a move of ${money2(amountMinor ?? 0, planOf(primary, fiscalYear)?.body.currency)}`;
  const answer = await decideConfirmed(primary, { fiscalYear, move, decision, note, amountMinor }, what);
  return answer.ok ? { ok: true, state: answer.state } : refusal(answer.error, answer.code);
}
