/** One call to a company's provisioning routes, signed as the person. Nothing here throws: every failure is an answer. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refusal } from '#core/base/refusal';
import { BUDGET_CODES } from '#core/budget/network/refusals';
import {
  approverNeeded,
  type CallFailure,
  type CallResult,
  dataOf,
  isSuccess,
  syncInBackground,
  unreachable,
} from '#core/budget/network/transport';
import { budgetParts } from '#core/identity/features';
import { type FullAnswer, personRequest } from '#core/network/client';
import { NO_UID, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { JsonRecord } from '#shared/values';
import { rememberProvPilot } from './pilot';
import { PROVISIONING_OFF, provCodeSentence } from './refusals';

const TIMEOUT_MS = 30 * SECOND_MS;
/** The reads that are only answered in full when they have changed. */
const ETAG_ROUTE = /^prov\/(home|orders(\/[^/?]+)?|counts|suppliers)(\?|$)/;
/** An id that is empty or only dots would turn its path into another route's. */
const STRAY_SEGMENT = /\/\.{0,2}(\/|$)/;

/** With `stale_at`, the service was out of reach, and this is what it answered then. */
export type ProvResult<Fields> = CallResult<Fields & { stale_at?: string }>;

type Method = 'GET' | 'POST' | 'PUT';

interface SendOptions {
  /** The route needs only the budget to be switched on. */
  budgetOnly?: boolean;
  /** Of a payload of bytes. */
  contentType?: string;
}

interface KeptAnswer {
  at: string;
  data: JsonRecord;
  etag: string | null;
}

/** In memory only: they hold the guests' allergies. */
const kept = perRun(() => ({ lastAnswers: new Map<string, KeptAnswer>() }));

export function lastAnswer(mcId: number, path: string): KeptAnswer | null {
  return kept().lastAnswers.get(`${uidOf(mcId)}|${path}`) ?? null;
}

/** They were answered to one person. A read that is still under way is kept nowhere either. */
export function forgetProvAnswers(): void {
  kept().lastAnswers = new Map();
}

function switchedOff({ budgetOnly }: SendOptions): CallFailure | null {
  const { budgetV2, provisioning } = budgetParts();
  if (provisioning || (budgetV2 && budgetOnly)) return null;
  const code = budgetV2 ? PROVISIONING_OFF : BUDGET_CODES.off;
  return refusal(provCodeSentence(code), code);
}

function failureOf(answer: FullAnswer): CallFailure {
  const needs = approverNeeded(answer);
  return { ...refusal(provCodeSentence(answer.code, answer.status, needs), answer.code), needs };
}

/** Every read is kept, and answers again without a connection. After a write the log is read at once. */
export async function send<Fields extends object>(
  mcId: number,
  method: Method,
  path: string,
  payload: unknown,
  read: (data: JsonRecord) => Fields,
  options: SendOptions = {},
): Promise<ProvResult<Fields>> {
  const off = switchedOff(options);
  if (off) return off;
  const uid = uidOf(mcId);
  if (!uid) return refusal(NO_UID);
  const [route = ''] = path.split('?');
  if (STRAY_SEGMENT.test(route)) return refusal('There is no such record');

  const { lastAnswers } = kept();
  const last = () => (method === 'GET' ? lastAnswer(mcId, path) : null);
  const held = ETAG_ROUTE.test(path) ? last() : null;
  const headers = {
    ...(held?.etag && { 'if-none-match': held.etag }),
    ...(options.contentType && { 'content-type': options.contentType }),
  };
  let answer: FullAnswer;
  try {
    answer = await personRequest(method, companyUrl(uid, path), uid, payload, { headers, timeoutMs: TIMEOUT_MS });
    if (answer.status === 0) throw new Error(answer.message);
    if (answer.status === 401 && method === 'GET') throw new NeedsSignIn('The sign-in has expired.');
  } catch (error) {
    log.info(`[prov] mc=${mcId} ${method} ${route}: ${errorText(error, 120)}`);
    const stale = last();
    return stale ? { ok: true, ...read(stale.data), stale_at: stale.at } : unreachable(error);
  }

  if (answer.status === 304 && held) return { ok: true, ...read(held.data) };
  if (answer.status === 404 && answer.code === PROVISIONING_OFF) rememberProvPilot(mcId, false);
  if (!isSuccess(answer)) return failureOf(answer);
  const data = dataOf(answer);
  if (method === 'GET') lastAnswers.set(`${uid}|${path}`, { at: nowIso(), data, etag: answer.etag });
  else syncInBackground(mcId);
  return { ok: true, ...read(data) };
}
