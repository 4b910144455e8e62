/** The service's records route: the older way of sharing, and still the only one for kinds that the log lacks. */

import { perRun } from '#core/base/lifecycle';
import { mayWriteRecord, personModeFor } from '#core/identity/access';
import type { HttpMethod } from '#core/network/client';
import { signedCall } from '#core/network/company-calls';
import { NeedsPassphrase, NeedsSignIn } from '#core/network/errors';
import { actorBlock } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { steadyNow } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, record, records } from '#shared/values';

export const MAX_PER_CALL = 200;
const UNSUPPORTED_RETRY_MS = 6 * HOUR_MS;

/** Shared rows and account-local records pause apart: a service may store the one and not yet the other. */
export type RecordFamily = 'shared' | 'local';

const UNSUPPORTED: Record<RecordFamily, string> = {
  shared: `${SERVICE_NAME} does not store these records yet`,
  local: `${SERVICE_NAME} does not store records yet`,
};
const NEEDS_PASSPHRASE = 'needs passphrase';
const NEEDS_SIGN_IN = 'needs sign-in';

type RouteAnswer<Data> = { ok: true; data: Data } | { ok: false; error: string };

const pausedUntil = perRun(() => new Map<`${RecordFamily}:${number}`, number>());

export function routePaused(family: RecordFamily, mcId: number): boolean {
  return steadyNow() < (pausedUntil().get(`${family}:${mcId}`) ?? 0);
}

/** Whether an error of the route is a failure, as opposed to a wait for the person or for a newer service. */
export function isRecordsFailure(error: string | null): boolean {
  return error !== null && ![NEEDS_PASSPHRASE, NEEDS_SIGN_IN, ...Object.values(UNSUPPORTED)].includes(error);
}

/** Of these kinds, those that are worth sending. Outside person mode the service decides. */
export function writableKinds(mcId: number, kinds: readonly string[]): readonly string[] {
  return personModeFor(mcId) ? kinds.filter((kind) => mayWriteRecord(mcId, kind)) : kinds;
}

/** Why the route could not be asked. */
export function unaskedWords(error: unknown): string {
  if (error instanceof NeedsPassphrase) return NEEDS_PASSPHRASE;
  return error instanceof NeedsSignIn ? NEEDS_SIGN_IN : errorText(error, 200);
}

export function recordsPath(kind: string, page: number, since: string | null): string {
  const cursor = since ? `&since=${encodeURIComponent(since)}` : '';
  return `records?kind=${kind}&page=${page}${cursor}`;
}

async function call(
  family: RecordFamily,
  mcId: number,
  method: HttpMethod,
  path: string,
  payload?: unknown,
): Promise<RouteAnswer<JsonRecord>> {
  try {
    const { status, data, message } = await signedCall(mcId, method, 'records', path, payload);
    if (status === 200) return { ok: true, data: record(data) };
    if (status !== 404) return { ok: false, error: `HTTP ${status} ${message}`.trim() };
    pausedUntil().set(`${family}:${mcId}`, steadyNow() + UNSUPPORTED_RETRY_MS);
    return { ok: false, error: UNSUPPORTED[family] };
  } catch (error) {
    return { ok: false, error: unaskedWords(error) };
  }
}

/** Sends records and answers the service's results by record id. */
export async function postRecords(
  family: RecordFamily,
  mcId: number,
  sent: readonly JsonRecord[],
): Promise<RouteAnswer<Map<unknown, JsonRecord>>> {
  const answer = await call(family, mcId, 'POST', 'records', { records: sent, actor: actorBlock() });
  if (!answer.ok) return answer;
  return { ok: true, data: new Map(records(answer.data.results).map((result) => [result.record_id, result])) };
}

/** One page of the service's records of a kind that changed since a time. */
export async function getRecords(
  mcId: number,
  kind: string,
  page: number,
  since: string | null,
): Promise<RouteAnswer<{ copies: JsonRecord[]; hasMore: boolean }>> {
  const answer = await call('local', mcId, 'GET', recordsPath(kind, page, since));
  if (!answer.ok) return answer;
  return {
    ok: true,
    data: { copies: records(answer.data.records), hasMore: record(answer.data.meta).has_more === true },
  };
}

/** Whether a result says that the service holds the revision sent. */
export function isAccepted(result: JsonRecord | undefined): boolean {
  return result?.status === 'applied' || result?.status === 'unchanged';
}
