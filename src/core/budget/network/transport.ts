/** One call to a company's budget routes, signed as the person. Nothing here throws: every failure is an answer. */

import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { signals } from '#core/base/signals';
import { budgetParts } from '#core/identity/features';
import { KEY_STEP_CODE } from '#core/identity/payment-key';
import { type FullAnswer, personRequest } from '#core/network/client';
import { NO_UID, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { NeedsSignIn, SIGN_IN_FIRST } from '#core/network/errors';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isOneOf, isRecord, type JsonRecord, record, textOrNull } from '#shared/values';
import { rememberPilot } from './pilot';
import { BUDGET_CODES, budgetCodeSentence, refusalOfCode } from './refusals';

const TIMEOUT_MS = 30 * SECOND_MS;
const CONFIRM_WITH_KEY = 'Confirm it with your payment key — Face ID, Touch ID or your passkey';

/** On a conditional read the service words these refusals itself. */
const WORDED_BY_SERVICE = [2889, 2179];

export interface CallFailure extends Refusal {
  /** Nothing was answered. */
  offline?: true;
  /** The approver whom the rules ask for. */
  needs?: string | null;
  /** What the service wants of the payment key. */
  details?: unknown;
}

export type CallResult<Fields> = ({ ok: true } & Fields) | CallFailure;

type Method = 'GET' | 'POST';

/** `why` is what kept the call from going out. */
export function unreachable(why?: unknown): CallFailure {
  return { ...refusal(why instanceof NeedsSignIn ? SIGN_IN_FIRST : budgetCodeSentence(null)), offline: true };
}

export function syncInBackground(mcId: number): void {
  background('[budget] sync', () => signals().syncWanted(mcId));
}

/** Succeeds whenever the service answered, whatever it said. */
async function exchange(
  mcId: number,
  method: Method,
  route: string,
  { payload, headers }: { payload?: unknown; headers?: Record<string, string> },
): Promise<CallResult<FullAnswer>> {
  if (!budgetParts().budgetV2) return refusalOfCode(BUDGET_CODES.off);
  const uid = uidOf(mcId);
  if (!uid) return refusal(NO_UID);
  try {
    const answer = await personRequest(method, companyUrl(uid, route), uid, payload, {
      headers,
      timeoutMs: TIMEOUT_MS,
    });
    if (answer.status === 0) throw new Error(answer.message);
    return { ok: true, ...answer };
  } catch (error) {
    log.info(`[budget] mc=${mcId} ${method} ${route.split('?')[0]}: ${errorText(error, 120)}`);
    return unreachable(error);
  }
}

export function isSuccess({ status }: FullAnswer): boolean {
  return status >= 200 && status < 300;
}

export function dataOf({ body }: FullAnswer): JsonRecord {
  return record(isRecord(body) && 'data' in body ? body.data : body);
}

/** The approver whom a refusal names. */
export function approverNeeded({ body }: FullAnswer): string | null {
  const { error, needs } = record(body);
  return textOrNull(record(record(error).details).needs ?? needs);
}

function failureOf(answer: FullAnswer): CallFailure {
  const { status, code, body } = answer;
  const top = record(body);
  const error = record(top.error);
  const needs = approverNeeded(answer);
  if (code !== KEY_STEP_CODE) return { ...refusal(budgetCodeSentence(code, status, needs), code), needs };
  const words = textOrNull(error.message ?? top.message) || CONFIRM_WITH_KEY;
  return { ...refusal(words, code), needs, details: error.details ?? top.details ?? null };
}

/** After a write the log is read at once, since that is how its result reaches the tables. */
export async function send(
  mcId: number,
  method: Method,
  route: string,
  payload?: unknown,
): Promise<CallResult<{ data: JsonRecord }>> {
  const answer = await exchange(mcId, method, route, { payload });
  if (!answer.ok) return answer;
  if (answer.status === 404 && answer.code === BUDGET_CODES.off) rememberPilot(mcId, false);
  if (!isSuccess(answer)) return failureOf(answer);
  if (method === 'POST') syncInBackground(mcId);
  return { ok: true, data: dataOf(answer) };
}

/** A conditional read. On a 304 the caller uses the copy that it keeps with the tag. */
export async function getEtag(
  mcId: number,
  route: string,
  etag: string | null,
): Promise<CallResult<{ etag: string | null } & ({ status: 200; data: JsonRecord } | { status: 304; data: null })>> {
  const answer = await exchange(mcId, 'GET', route, { headers: etag ? { 'if-none-match': etag } : {} });
  if (!answer.ok) return answer;
  const { status, code, body } = answer;
  if (status === 304) return { ok: true, status, data: null, etag: answer.etag ?? etag };
  if (isSuccess(answer)) return { ok: true, status: 200, data: dataOf(answer), etag: answer.etag };
  const ownWords = isOneOf(code, WORDED_BY_SERVICE) && textOrNull(record(record(body).error).message);
  return refusal(ownWords || budgetCodeSentence(code, status), code);
}
