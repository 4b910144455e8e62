/** Sending one step on a bill to the service. Nothing changes on screen before it has answered. */
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import type { BillDetail } from '#shared/bills/detail';
import type { BillAction } from '#shared/bills/vocabulary';
import { CHANGED_AFTER_APPROVAL } from '#shared/bills/words';
import type { JsonRecord } from '#shared/values';
import { approveUnlessPaid } from '../bill-payments';
import type { Screen } from './screen';

export interface Step {
  action: BillAction;
  body?: JsonRecord;
  /** The toast once it is done. */
  done?: string;
}

/** Answers the sentence of a refusal, which is also shown as a toast, or null when the step was taken. */
export async function act(screen: Screen, bill: BillDetail, { action, body = {}, done }: Step): Promise<string | null> {
  const answer = await approveUnlessPaid((told) => bridge.billAct(screen.mcId, bill.bill, action, { ...body, told }));
  if (!answer.ok) {
    if (answer.error) toast(answer.error, { tone: 'error' });
    if (answer.code === CHANGED_AFTER_APPROVAL) await screen.rereadBill(bill);
    return answer.error;
  }
  if (done) toast(done);
  await screen.reload();
  return null;
}
