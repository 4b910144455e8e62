/** The sentences for what the service's provisioning routes refuse. */
import { approverWords, BUDGET_CODES, budgetCodeSentence, unwordedSentence } from '#core/budget/network/refusals';
import { SERVICE_NAME } from '#shared/addresses';
import { TOO_FEW_QUOTES } from '#shared/provisioning/order/approval';
import { TOO_MANY_LINES } from '#shared/provisioning/order/rules';
import { isOneOf } from '#shared/values';

export const PROVISIONING_OFF = 2890;

const WORDED_AS_IN_THE_BUDGET = [BUDGET_CODES.off, BUDGET_CODES.reasonMissing, BUDGET_CODES.notYours];

const SENTENCES: Record<number, string> = {
  2095: 'Your role does not do that for this yacht',
  2884: 'The line you move from has less left than that',
  2890: 'Provisioning is not switched on for this company yet',
  2891: 'The order has moved on since — look at it again',
  2892: 'The order changed after it was approved — it needs approving again',
  2893: TOO_MANY_LINES,
  2894: TOO_FEW_QUOTES,
  2895: 'The card payment is above its order — approve the difference first',
  2896: 'Those quantities do not fit the order',
  2897: 'A count’s differences are approved by the captain or the manager',
  2898: 'Your role does not read the guests’ preference sheets',
  2899: 'That preference sheet was deleted (90 days after the charter)',
  2900: 'Your role does not read this order',
  2901: `${SERVICE_NAME} could not read the order — a field is missing or wrong`,
  2902: 'That step of the APA close comes later — take the steps in order',
  2903: 'The checklist is not done yet — finish it before the statement goes',
  2904: 'A sent statement is never changed — a late bill makes a true-up',
  2905: 'The refund or the amount held back is more than what is due back',
  2906: 'That acknowledgement link is unknown or already used',
};

/** The status only matters without a code. `needs` is the approver whom the rules ask for. */
export function provCodeSentence(code: number | null, status = 0, needs: string | null = null): string {
  // "self" is the order's own submitter.
  if (code === BUDGET_CODES.notYours && needs && needs !== 'self')
    return `Not approved: it needs ${approverWords(needs)}`;
  if (isOneOf(code, WORDED_AS_IN_THE_BUDGET)) return budgetCodeSentence(code);
  return (code !== null && SENTENCES[code]) || unwordedSentence(code, status);
}
