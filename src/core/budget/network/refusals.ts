/** The sentences for what the service's budget routes refuse. */
import { type Refusal, refusal } from '#core/base/refusal';
import { sessionActive } from '#core/identity/session-store';
import { isExpiredSignIn } from '#core/network/answers';
import { SIGN_IN_EXPIRED } from '#core/network/errors';
import { SERVICE_NAME } from '#shared/addresses';

export const BUDGET_CODES = {
  off: 2870,
  wrongStep: 2871,
  moneyFixed: 2872,
  reasonMissing: 2873,
  notYours: 2875,
  ownerOnly: 2876,
  changedSinceSeen: 2877,
  notInBudget: 2878,
  badFigures: 2880,
} as const;

const SENTENCES: Record<number, string> = {
  2870: 'Budget v2 is not switched on for this company yet',
  2871: 'The budget has moved on since — it is no longer at that step. Look again.',
  2872: 'Money on an approved budget moves only by a move or a revision',
  2873: 'Write a reason first',
  2874: 'The person who asked for a move cannot decide it',
  2875: 'Not yours to decide under the yacht’s approval rules',
  2876: 'Only the owner (or a manager they named) approves the budget — Tolvik never does',
  2877: 'The budget changed after you opened it — look at it again before approving',
  2878: 'That line or version is not in this budget',
  2884: 'The line has less left than that',
  2886: 'This year already has a plan — revise it instead',
  2887: 'Three lines still need a note before this can go',
};

/** The status only matters without a code. `needs` is the approver whom the rules ask for. */
export function budgetCodeSentence(code: number | null, status = 0, needs: string | null = null): string {
  if (code === BUDGET_CODES.notYours && needs) return `Not yours to decide: it needs ${approverWords(needs)}`;
  return (code !== null && SENTENCES[code]) || unwordedSentence(code, status);
}

export function approverWords(needs: string): string {
  return needs === 'manager+second' ? 'the manager and a second approver' : `the ${needs}`;
}

/** For a failure that has no sentence of its own. */
export function unwordedSentence(code: number | null, status: number): string {
  if (isExpiredSignIn({ status, code })) return SIGN_IN_EXPIRED;
  if (code !== null) return `${SERVICE_NAME} refused it (${code})`;
  if (status !== 0) return `${SERVICE_NAME} answered ${status}`;
  if (!sessionActive()) return SIGN_IN_EXPIRED;
  return `No connection to ${SERVICE_NAME} — this step needs it. Try again when you are online.`;
}

export function refusalOfCode(code: number): Refusal {
  return refusal(budgetCodeSentence(code), code);
}
