/** The portal's transport: one request at a time for each managed client, within the budget, with its token. */

import { perRun } from '#core/base/lifecycle';
import { isStrayText } from '#core/base/stray-page';
import { SingleFlights, withAbortAfter } from '#shared/async';
import { errorCode, errorText } from '#shared/errors';
import { parseJson, record, text } from '#shared/values';
import { unreadable, WebbankError } from '../errors';
import { admitOrThrow, settleRequest } from '../request-budget';
import type { RequestKind } from '../request-budget/budget';
import { SpacedQueues } from '../spaced-queues';
import { bankHost, forgetDeadToken, liveToken, markTokenDead, rotateTokenFromResponse, TOKEN_HEADER } from './token';

const MIN_REQUEST_GAP_MS = 350;
export const REQUEST_TIMEOUT_MS = 30_000;
export const LOGOUT_PATH = '/api/client/logout/';
export const ACCEPT_JSON = 'application/json, text/plain, */*';

export interface PortalRequest {
  method?: 'GET' | 'POST' | 'PATCH';
  headers?: Record<string, string>;
  /** JSON text, or a form with a file. */
  body?: string | FormData;
}

/** What differs between an ordinary request and a download. */
export interface Transport {
  timeoutMs: number;
  timedOut: string;
}

const ORDINARY: Transport = {
  timeoutMs: REQUEST_TIMEOUT_MS,
  timedOut: 'Bank: request timed out after 30s',
};

const state = perRun(() => ({
  callChains: new SpacedQueues(MIN_REQUEST_GAP_MS),
  sharedReads: new SingleFlights<string, unknown>(),
}));

export function enqueue<Result>(mcId: number, task: () => Promise<Result>): Promise<Result> {
  return state().callChains.run(mcId, task);
}

/** The bank's answer: parsed, or the empty text. Callers of a read that is already pending share it. */
export function call(mcId: number, path: string, request: PortalRequest = {}): Promise<unknown> {
  const queue = () => enqueue(mcId, () => doCall(mcId, path, request));
  const isRead = (request.method ?? 'GET') === 'GET' && request.body === undefined;
  return isRead ? state().sharedReads.run(`${mcId} ${path}`, queue) : queue();
}

/** `call` with a JSON body. */
export function write(
  mcId: number,
  method: 'POST' | 'PATCH',
  path: string,
  body: object = {},
  headers?: Record<string, string>,
): Promise<unknown> {
  return call(mcId, path, { method, headers, body: JSON.stringify(body) });
}

/** Whether the bank still answers this session. It also keeps the session alive. */
export function pingSession(mcId: number): Promise<boolean> {
  return call(mcId, '/api/client/has-active-accounts').then(
    () => true,
    () => false,
  );
}

async function doCall(mcId: number, path: string, request: PortalRequest): Promise<unknown> {
  // A form gets its content type, with the boundary, from `fetch`.
  const json = typeof request.body === 'string' && { 'Content-Type': 'application/json' };
  const headers = { Accept: ACCEPT_JSON, ...request.headers, ...json };
  const { response, bytes } = await send(mcId, path, { ...request, headers }, ORDINARY);
  const body = new TextDecoder().decode(bytes);
  const parsed = parseJson(body);
  if (isStrayText(response.status, body, parsed)) throw unreadable();
  const answer = parsed ?? body;
  if (response.ok) return answer;
  const message = text(record(answer).message) || `HTTP ${response.status}`;
  throw new WebbankError(message, response.status, errorCode(answer) ?? undefined, answer);
}

/** The headers with which the portal's own page calls its API. */
export function pageHeaders(base: string): Record<string, string> {
  return { 'X-Requested-With': 'XMLHttpRequest', Origin: base, Referer: `${base}/` };
}

function kindOf(path: string, { method = 'GET' }: PortalRequest): RequestKind {
  if (path === LOGOUT_PATH) return 'logout';
  return method === 'GET' ? 'read' : 'write';
}

/**
 * One exchange, to be run within the client's queue. It answers whatever status came, after the renewed token has been
 * kept, so that the next request already sends it.
 */
export async function send(
  mcId: number,
  path: string,
  request: PortalRequest,
  transport: Transport,
): Promise<{ response: Response; bytes: Buffer }> {
  const token = await liveToken(mcId);
  const base = bankHost(mcId);
  const headers = new Headers({ [TOKEN_HEADER]: token, ...pageHeaders(base) });
  for (const [name, value] of Object.entries(request.headers ?? {})) headers.set(name, value);
  const budgetHost = admitOrThrow(mcId, kindOf(path, request));

  return withAbortAfter(transport.timeoutMs, async (signal) => {
    function unanswered(error: unknown): never {
      if (signal.aborted) throw new WebbankError(transport.timedOut, 0, 'TIMEOUT');
      throw new WebbankError(`Bank: network error: ${errorText(error)}`, 0);
    }
    const response = await fetch(`${base}${path}`, { ...request, headers, signal }).catch((error) => {
      settleRequest(budgetHost, mcId, 0);
      return unanswered(error);
    });
    settleRequest(budgetHost, mcId, response.status, response.headers.get('Retry-After'));
    if (response.status === 401) markTokenDead(mcId, token);
    else if (response.ok) forgetDeadToken(mcId);
    await rotateTokenFromResponse(mcId, response);
    return { response, bytes: Buffer.from(await response.arrayBuffer().catch(unanswered)) };
  });
}
