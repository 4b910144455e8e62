/** Fits a request to a model, and tells from a refusal what to do next. */
import { isBusyStatus } from '#core/ai/errors';
import { SECOND_MS } from '#shared/days';
import { isRecord, type JsonRecord, numberOrNull, record } from '#shared/values';
import { refusedParams } from './index';

const SAMPLING = ['temperature', 'top_p', 'top_k'];
const TAKES_SAMPLING = /^claude-(haiku-4-5|sonnet-4-|opus-4-[0-6]|3)/;

const EFFORT = 'output_config.effort';

/** What may be dropped after a refusal, with the words that name it there. The first that fits is meant. */
const DROPPABLE: [param: string, named: RegExp][] = [
  [EFFORT, /\beffort\b/i],
  ['temperature', /temperature/i],
  ['top_p', /top_p/i],
  ['top_k', /top_k/i],
  ['thinking', /thinking/i],
  ['fallbacks', /fallbacks/i],
  ['output_config', /output_config/i],
  ['thinking', /budget_tokens/i],
];

const GONE_WORDS = /not found|deprecated|retired|no longer|does not exist|not available|unsupported|not supported/i;

const DEFAULT_WAIT_MS = 2 * SECOND_MS;
const MAX_WAIT_MS = 20 * SECOND_MS;

export function fitBody(model: string, body: JsonRecord): JsonRecord {
  const fitted = { ...body, model };
  const unwanted = [...(TAKES_SAMPLING.test(model) ? [] : SAMPLING), ...refusedParams(model)];
  for (const param of unwanted) dropParam(fitted, param);
  return fitted;
}

function holds(body: JsonRecord, param: string): boolean {
  return param === EFFORT ? 'effort' in record(body.output_config) : param in body;
}

/** Whether something was removed. Only the top level is changed in place: what lies below is the caller's. */
export function dropParam(body: JsonRecord, param: string): boolean {
  if (!holds(body, param)) return false;
  if (param === EFFORT && isRecord(body.output_config)) {
    const { effort: _effort, ...rest } = body.output_config;
    if (Object.keys(rest).length > 0) body.output_config = rest;
    else delete body.output_config;
  } else {
    delete body[param];
  }
  return true;
}

function paramNamed(message: string, body: JsonRecord): string | undefined {
  return DROPPABLE.find(([param, named]) => named.test(message) && holds(body, param))?.[0];
}

function busyWaitMs(retryAfter: string | null): number {
  const seconds = numberOrNull(retryAfter);
  return seconds === null || seconds < 0 ? DEFAULT_WAIT_MS : Math.min(seconds * SECOND_MS, MAX_WAIT_MS);
}

export type Failure =
  | { kind: 'network' | 'auth' | 'gone' | 'content' }
  | { kind: 'busy'; waitMs: number }
  | { kind: 'param'; param: string };

/** `body` is the request that was refused. */
export function classify(status: number, message: string, body: JsonRecord, retryAfter: string | null): Failure {
  if (status === 0) return { kind: 'network' };
  if (status === 401 || status === 403) return { kind: 'auth' };
  if (isBusyStatus(status)) return { kind: 'busy', waitMs: busyWaitMs(retryAfter) };
  if (status === 404) return { kind: 'gone' };
  if (status !== 400 && status !== 410) return { kind: 'content' };
  const param = paramNamed(message, body);
  if (param) return { kind: 'param', param };
  return { kind: /\bmodel\b/i.test(message) && GONE_WORDS.test(message) ? 'gone' : 'content' };
}
