/*
 * Sends one snapshot chunk as a JSON POST and turns the reply into data or an error. The request
 * goes either to the company's own sync address with headers made for the person, or to the
 * configured endpoint with a bearer token. The chunk is serialized once, and only the person's
 * request goes through the resend on a clock refusal. A 409 with a stop code is thrown as its own
 * error class, so a caller can tell a refused bank from an ordinary failure.
 */
import { isPushStopCode } from '#core/bank/ownership/standing';
import { jsonAnswer } from '#core/base/stray-page';
import { innerCode, observePersonResponse, observeServerTime } from '#core/network/answers';
import { JSON_HEADERS, personHeaders, resendingOnClockRefusal, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { companyUrl, getEndpoint, getToken } from '#core/network/endpoint';
import { withAbortAfter } from '#shared/async';
import { type JsonRecord, record, textOrNull } from '#shared/values';
import type { SnapshotChunk } from './chunks';

const MAX_QUOTED_LENGTH = 300;

/** The service does not take this bank's data, and will not until the bank's holder is settled. */
export class BankPushRefused extends Error {
  override readonly name = 'BankPushRefused';
  readonly code: number;
  readonly serverMessage: string | null;

  constructor(code: number, serverMessage: string | null) {
    super(`HTTP 409 ${code}`);
    this.code = code;
    this.serverMessage = serverMessage;
  }
}

function send(uid: string, body: string, asPerson: boolean) {
  const url = asPerson ? companyUrl(uid, 'sync') : getEndpoint();
  const headers = asPerson
    ? personHeaders(uid, 'POST', url, body)
    : { ...JSON_HEADERS, authorization: `Bearer ${getToken()}` };
  // The body is read inside the callback too, under the same abort signal as the request itself.
  return withAbortAfter(UPLOAD_TIMEOUT_MS, async (signal) => {
    const response = await fetch(url, { method: 'POST', headers, body, signal });
    const { ok, status } = response;
    const text = await response.text();
    const answer = record(jsonAnswer(status, text));
    if (asPerson) observeServerTime(response);
    if (asPerson && !ok) observePersonResponse(status, answer, url, headers);
    return { ok, status, code: innerCode(answer), text, answer };
  });
}

/** Answers the service's `data`, which is empty when it gave none. */
export async function postChunk(chunk: SnapshotChunk, asPerson: boolean): Promise<JsonRecord> {
  const body = JSON.stringify(chunk);
  // A function and not a promise, because each attempt must build its headers anew after the
  // server's time was read from the refusing answer.
  const attempt = () => send(chunk.tolvik_uid, body, asPerson);
  const { ok, status, code, text, answer } = await (asPerson ? resendingOnClockRefusal(attempt) : attempt());
  if (ok) return record(answer.data);
  // The status alone is not enough: in the tests 2280 counts as a stop code, while 2001 falls
  // through to the plain error.
  if (status === 409 && code !== null && isPushStopCode(code)) {
    throw new BankPushRefused(code, textOrNull(record(answer.error).message)?.slice(0, MAX_QUOTED_LENGTH) ?? null);
  }
  throw new Error(`HTTP ${status} ${text.slice(0, MAX_QUOTED_LENGTH)}`.trim());
}
