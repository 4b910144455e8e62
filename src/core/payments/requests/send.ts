/** One call about payment requests, and the mark that says the service has QR pay off for a company. */
import { hasFeature } from '#core/identity/features';
import { bestEffort, textSetting } from '#core/store/settings';
import { PAYREQ_CODES, payreqCodeSentence } from '#shared/payment-requests/words';
import type { JsonRecord } from '#shared/values';
import {
  callService,
  type Failure,
  failed,
  type Result,
  type ServiceAnswer,
  type ServiceCall,
} from '../bills/client/transport';
import { payreqsChanged } from '../change-notices';

function offMark(mcId: number) {
  return bestEffort(textSetting(`payreq:off:${mcId}`));
}

function isMarkedOff(mcId: number): boolean {
  return offMark(mcId).get() === '1';
}

function markOff(mcId: number, off: boolean): void {
  if (isMarkedOff(mcId) === off) return;
  offMark(mcId).set(off ? '1' : '0');
  payreqsChanged(mcId);
}

export function payreqsOn(mcId: number): boolean {
  return hasFeature('qr_pay') && !isMarkedOff(mcId);
}

/** The mark stops no call, so that a success can clear it. */
export function heardOn(mcId: number): void {
  markOff(mcId, false);
}

export function refusedWith(code: number): Failure {
  return failed(payreqCodeSentence(code, 0), code);
}

function off(): Failure {
  return { ...refusedWith(PAYREQ_CODES.off), off: true };
}

/** Succeeds whenever the service answered, whatever it said. */
export async function ask(mcId: number, call: ServiceCall): Promise<Result<ServiceAnswer>> {
  return hasFeature('qr_pay') ? callService(mcId, '[payreqs]', call) : off();
}

export async function send(mcId: number, call: ServiceCall, successes = [200]): Promise<Result<{ data: JsonRecord }>> {
  const answer = await ask(mcId, call);
  if (!answer.ok || successes.includes(answer.status)) return answer;
  const { status, code, message } = answer;
  if (status === 404 && code === PAYREQ_CODES.off) {
    markOff(mcId, true);
    return off();
  }
  return failed(payreqCodeSentence(code, status, message === 'OK' ? null : message), code);
}
