/** Calls to the network service, plain or signed as the person. */

import { jsonAnswer, refuseWebPage } from '#core/base/stray-page';
import { personSigner } from '#core/identity/session-store';
import { v2Headers } from '#core/identity/signed-headers';
import { SERVICE_NAME } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { parseJson, record, text } from '#shared/values';
import { innerCode, isClockRefusal, isExpiredSignIn, observePersonResponse, observeServerTime } from './answers';
import { NeedsSignIn, SIGN_IN_EXPIRED } from './errors';
import { readWatched, watchedBody } from './slow-lines';

export const HTTP_TIMEOUT_MS = 20 * SECOND_MS;
const DOWNLOAD_TIMEOUT_MS = 60 * SECOND_MS;
export const UPLOAD_TIMEOUT_MS = MINUTE_MS;

export const JSON_HEADERS = { 'content-type': 'application/json', accept: 'application/json' } as const;

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

interface PlainRequest extends RequestInit {
  body?: string | Uint8Array<ArrayBuffer>;
}

export interface Answer {
  status: number;
  data: unknown;
  message: string;
  /** The answer code beside the status. */
  code: number | null;
}

/** Status 0 when no answer came; `message` then says why. */
export interface FullAnswer extends Answer {
  body: unknown;
  etag: string | null;
}

/** Status 0 when no answer came. A refusal has `code` and `body` in place of `bytes`. */
export interface Download {
  status: number;
  bytes: Buffer | null;
  name: string | null;
  code: number | null;
  body: unknown;
}

/** `uid` is the company that the call is about, or null for the person's own routes. `body` is exactly what is sent. */
export function personHeaders(
  uid: string | null,
  method: string,
  url: string,
  body: string | Uint8Array,
): Record<string, string> {
  const signer = personSigner();
  if (!signer) throw new NeedsSignIn(`Sign in to ${SERVICE_NAME} again to sync.`);
  return { ...JSON_HEADERS, ...v2Headers({ url, method, uid, body, ...signer }) };
}

function isPersonSigned({ headers }: PlainRequest): boolean {
  return new Headers(headers).get('X-Tolvik-Sig-V') === '2';
}

/** What moves is not cut off: over a slow line a batch of the log's entries takes longer than any answer should. */
function exchange(url: string, request: PlainRequest, timeoutMs: number): Promise<FullAnswer> {
  return withAbortAfter(timeoutMs, async (signal, moved) => {
    const sent = request.body ? watchedBody(Buffer.from(request.body), moved) : undefined;
    const response = await fetch(url, { ...request, body: sent, signal });
    observeServerTime(response);
    const { status } = response;
    const body = jsonAnswer(status, (await readWatched(response, moved)).toString());
    if (isPersonSigned(request)) observePersonResponse(status, body, url, request.headers);
    const code = innerCode(body);
    const { data = null, message: said } = record(body);
    const message = isExpiredSignIn({ status, code }) ? SIGN_IN_EXPIRED : text(said);
    return { status, data, message, code, body, etag: response.headers.get('etag') };
  });
}

/** Sends one request as it is given. Throws when no answer comes. */
export async function http(url: string, request: PlainRequest, timeoutMs = HTTP_TIMEOUT_MS): Promise<Answer> {
  const { status, data, message, code } = await exchange(url, request, timeoutMs);
  return { status, data, message, code };
}

/** An unsigned POST, for the routes that are called before anyone is signed in. Throws when no answer comes. */
export function postJson(url: string, payload: unknown): Promise<Answer> {
  return http(url, { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(payload) });
}

/** A refusal for the timestamp has corrected our clock, so a second send, signed anew, can succeed. */
export async function resendingOnClockRefusal<Result extends Pick<Answer, 'status' | 'code'>>(
  send: () => Promise<Result>,
): Promise<Result> {
  const first = await send();
  return isClockRefusal(first) ? send() : first;
}

/** A call signed as the person. Throws `NeedsSignIn`, and when no answer comes. */
export async function personCall(
  method: HttpMethod,
  url: string,
  uid: string | null,
  payload?: unknown,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<Answer> {
  const body = method === 'GET' || method === 'DELETE' ? '' : JSON.stringify(payload ?? {});
  return resendingOnClockRefusal(() =>
    http(url, { method, headers: personHeaders(uid, method, url, body), body }, timeoutMs),
  );
}

/** Bytes are sent as they are. Their content type is the caller's to give. */
function bodyOf(payload: unknown): string | Uint8Array<ArrayBuffer> {
  return payload instanceof Uint8Array ? new Uint8Array(payload) : JSON.stringify(payload ?? {});
}

/** As `personCall`, with the whole body and the ETag, and status 0 in place of a throw. `NeedsSignIn` still passes. */
export async function personRequest(
  method: HttpMethod,
  url: string,
  uid: string | null,
  payload?: unknown,
  options: { headers?: Record<string, string>; timeoutMs?: number } = {},
): Promise<FullAnswer> {
  const bodiless = method === 'GET' || (method === 'DELETE' && (payload === undefined || payload === null));
  const body = bodiless ? '' : bodyOf(payload);
  function send(): Promise<FullAnswer> {
    const headers = new Headers(personHeaders(uid, method, url, body));
    for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value);
    return exchange(url, { method, headers, body }, options.timeoutMs ?? HTTP_TIMEOUT_MS);
  }
  try {
    const answer = await resendingOnClockRefusal(send);
    return { ...answer, message: answer.message || text(record(record(answer.body).error).message) };
  } catch (error) {
    if (error instanceof NeedsSignIn) throw error;
    return { status: 0, data: null, message: errorText(error, 200), code: null, body: null, etag: null };
  }
}

/** The name is the service's own text: pass it through `safeFileName` before it becomes a path. */
function downloadName(disposition: string): string | null {
  const name =
    /filename\*=UTF-8''([^;]+)/i.exec(disposition)?.[1] ??
    /filename=(?:"([^"]+)"|([^";]+))/i.exec(disposition)?.slice(1).join('');
  if (!name) return null;
  try {
    return decodeURIComponent(name.trim());
  } catch {
    // A plain name may hold a percent sign of its own.
    return name.trim();
  }
}

async function downloadOnce(
  url: string,
  uid: string | null,
  signal: AbortSignal,
  moved: () => void,
): Promise<Download> {
  const signed = { ...personHeaders(uid, 'GET', url, ''), accept: '*/*' };
  const response = await fetch(url, { headers: signed, signal });
  observeServerTime(response);
  const { status, headers } = response;
  if (!response.ok || /json/i.test(headers.get('content-type') ?? '')) {
    const body = parseJson(await response.text());
    observePersonResponse(status, body, url, signed);
    return { status, bytes: null, name: null, code: innerCode(body), body };
  }
  const bytes = await readWatched(response, moved);
  refuseWebPage(response, bytes);
  return { status, bytes, name: downloadName(headers.get('content-disposition') ?? ''), code: null, body: null };
}

/** Fetches a file as the person. An answer in JSON is a refusal, whatever its status. Throws only `NeedsSignIn`. */
export async function personDownload(url: string, uid: string | null): Promise<Download> {
  try {
    return await withAbortAfter(DOWNLOAD_TIMEOUT_MS, (signal, moved) =>
      resendingOnClockRefusal(() => downloadOnce(url, uid, signal, moved)),
    );
  } catch (error) {
    if (error instanceof NeedsSignIn) throw error;
    return { status: 0, bytes: null, name: null, code: null, body: null };
  }
}

/** No answer, a lapsed sign-in and a busy service say nothing about what was sent, which can be sent again later. */
export function mayPassLater({ status }: Pick<Answer, 'status'>): boolean {
  return [0, 401, 429].includes(status) || status >= 500;
}

/** "HTTP 403 2688", for the log and for details. */
export function statusWords({ status, code }: Answer): string {
  return code === null ? `HTTP ${status}` : `HTTP ${status} ${code}`;
}
