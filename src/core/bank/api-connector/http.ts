import { isStrayText } from '#core/base/stray-page';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { errorCode } from '#shared/errors';
import { clamp, list, parseJson, record, textOrNull } from '#shared/values';
import { unreadable, WebbankError } from '../errors';

const DEFAULT_TIMEOUT_MS = 30_000;
const LONGEST_RETRY_SECONDS = 60;
const LONGEST_QUOTED_BODY = 200;

export interface ApiAnswer {
  status: number;
  headers: Headers;
  text: string;
  /** Null when the body is empty or not JSON. */
  json: unknown;
}

/** One request, whatever its status. A network failure or the time-out fails the call. */
export function http(url: string, init: RequestInit & { timeoutMs?: number } = {}): Promise<ApiAnswer> {
  const { timeoutMs = DEFAULT_TIMEOUT_MS, ...request } = init;
  return withAbortAfter(timeoutMs, async (signal) => {
    const response = await fetch(url, { ...request, signal });
    const text = await response.text();
    return { status: response.status, headers: response.headers, text, json: parseJson(text) };
  });
}

/** The error of a failed answer. `prefix` names the bank. */
export function apiError(prefix: string, answer: Omit<ApiAnswer, 'headers'>, code?: string): WebbankError {
  const body = record(answer.json);
  const first = record(list(body.errors)[0]);
  const said = [body.message, body.error_description, body.error, first.message, first.code]
    .map((value) => textOrNull(value)?.trim())
    .find(Boolean);
  const message = said ?? (answer.text.slice(0, LONGEST_QUOTED_BODY) || `HTTP ${answer.status}`);
  const bankCode = code ?? errorCode(body) ?? textOrNull(first.code) ?? undefined;
  return new WebbankError(`${prefix}: ${message}`, answer.status, bankCode, answer.json ?? answer.text);
}

/** Throws unless the answer is the bank's own word of success. */
export function assertAnswered(bank: string, answer: ApiAnswer): void {
  if (answer.status >= 400) throw apiError(bank, answer);
  if (isStrayText(answer.status, answer.text, answer.json)) throw unreadable(bank);
}

/** How long to wait after a 429. */
export function retryDelayMs({ headers }: ApiAnswer, usualSeconds: number): number {
  return clamp(Number(headers.get('Retry-After')) || usualSeconds, 0, LONGEST_RETRY_SECONDS) * SECOND_MS;
}
