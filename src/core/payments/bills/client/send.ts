/** One request to the bills service, with every way of failing turned into a finished sentence. */
import { hasFeature } from '#core/identity/features';
import { billCodeSentence, refusalDetailsOf } from '#shared/bills/words';
import { isOneOf, type JsonRecord, record, textOrNull } from '#shared/values';
import { rememberOn } from './remembered';
import { callService, type Failure, failed, type Result, type ServiceAnswer, type ServiceCall } from './transport';

const TO_PAY_OFF = 2600;
/** A confirmation is needed; the payee is too new; the amount is above the QR limit. */
const CODES_WITH_DETAILS = [2930, 2608, 2707];

function off(): Failure {
  return { ...failed(billCodeSentence(TO_PAY_OFF, 404), TO_PAY_OFF), off: true };
}

function failure(mcId: number, { status, code, message, json }: ServiceAnswer): Failure {
  if (status === 404 && code === TO_PAY_OFF) {
    rememberOn(mcId, false);
    return off();
  }
  const answer = record(json);
  const bill = textOrNull(answer.bill) ?? textOrNull(record(record(answer.error).details).bill);
  const details = isOneOf(code, CODES_WITH_DETAILS) ? refusalDetailsOf(json, code) : null;
  return {
    ...failed(billCodeSentence(code, status, message), code),
    ...(bill && { bill }),
    ...(details && { details }),
  };
}

export async function send(mcId: number, call: ServiceCall, successes = [200]): Promise<Result<{ data: JsonRecord }>> {
  if (!hasFeature('to_pay')) return off();
  const answer = await callService(mcId, '[bills]', call);
  return !answer.ok || successes.includes(answer.status) ? answer : failure(mcId, answer);
}
