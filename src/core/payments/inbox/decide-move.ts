/** Applying or declining a budget move, confirmed with the person's payment key. */
import { decideMove, type MoveDecision } from '#core/budget/network/client';
import { type BudgetRefusal, refusal } from '#core/budget/refusal';
import { movesOf, planOf } from '#core/budget/store';
import { confirm, KEY_STEP_CODE, onRefusal } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { companyUidOf } from '#core/sharing/outbox';
import { primaryOf } from '#core/store/companies';
import { jsonSetting } from '#core/store/settings';
import { money2 } from '#shared/budget/words/formats';
import { integerOrNull, record, records } from '#shared/values';

function amountInPlan(primary: number, fiscalYear: number, move: string): number | null {
  const plan = planOf(primary, fiscalYear);
  return integerOrNull(plan && movesOf(primary, plan.qzid).find(({ qzid }) => qzid === move)?.body.amount_minor);
}

/** The inbox may list a move whose entry this Mac has not read yet. */
function amountInInbox(uid: string, move: string): number | null {
  const { items } = record(record(jsonSetting(`inbox:${uid}`).get()).answer);
  return integerOrNull(records(items).find((item) => item.kind === 'move' && item.move === move)?.amount_minor);
}

/** The key signs the amount. Where that is not known here, the service is asked without, and says what it needs. */
export async function decideMoveWithKey(
  mcId: number,
  fiscalYear: number,
  move: string,
  decision: MoveDecision,
  note: string | null,
  amountMinor: number | null = null,
): Promise<{ ok: true; state: string } | BudgetRefusal> {
  const primary = primaryOf(mcId);
  const uid = companyUidOf(primary);
  if (!uid) return refusal('This company has no Tolvik UID yet');
  const amount = amountMinor ?? amountInPlan(primary, fiscalYear, move) ?? amountInInbox(uid, move);
  const decided = act('move.decide', uid, move, '', amount, decision === 'apply' ? 'approved' : 'declined');
  const confirmed = amount === null ? null : await confirm(decided, `${decision} a move of ${money2(amount)}`);
  if (confirmed && !confirmed.ok) return refusal(confirmed.error, KEY_STEP_CODE);
  const answer = await decideMove(primary, fiscalYear, move, decision, note, confirmed?.confirm);
  return answer.ok ? answer : refusal(onRefusal(answer.code, answer.details)?.words ?? answer.error, answer.code);
}
