/** Sends one request along the chain of models: renewing, dropping parameters, waiting and falling back. */

import { federatedCredential } from '#core/ai/credentials';
import { ClaudeError } from '#core/ai/errors';
import { listFor, modelsFor, noteGone, noteRefused, noteServed } from '#core/ai/models';
import { type AiTask, modelWords, tokensOf, usdOf } from '#core/ai/models/catalogue';
import { checkModelsSoon, isAnswering } from '#core/ai/models/check';
import { classify, dropParam, fitBody } from '#core/ai/models/fit';
import { type AiCredential, asCredential, MESSAGES_URL, vendorHeaders } from '#core/ai/vendor';
import { perRun } from '#core/base/lifecycle';
import { jsonAnswer } from '#core/base/stray-page';
import { withAbortAfter } from '#shared/async';
import { sleep } from '#shared/clock';
import { unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, record, textOrNull } from '#shared/values';

const MODELS_PER_CALL = 4;
const ATTEMPTS_PER_MODEL = 6;
const REQUEST_TIMEOUT_MS = 120 * SECOND_MS;

export interface SendOptions {
  task?: AiTask;
  /** Tried first, before the task's own models. */
  model?: string;
  betas?: string[];
  timeoutMs?: number;
  /** Keeps to the explicit model, and leaves it to the caller to record which model served. */
  sticky?: boolean;
}

interface Call extends SendOptions {
  credential: AiCredential;
  /** A refused token is replaced once in a call. */
  renewed: boolean;
}

interface Reply {
  ok: boolean;
  status: number;
  body: unknown;
  retryAfter: string | null;
}

type ModelOutcome =
  | { kind: 'answered'; answer: JsonRecord }
  | { kind: 'passed'; error: ClaudeError; why: string }
  | { kind: 'exhausted' };

/** What this run of the app has used. */
export const used = perRun(() => ({ input: 0, output: 0, usd: 0 }));

function countUsage(model: string, usage: unknown): void {
  const tokens = tokensOf(usage);
  const totals = used();
  totals.input += tokens.in + tokens.cw + tokens.cr;
  totals.output += tokens.out;
  totals.usd += usdOf(model, usage);
}

/** The time limit also covers the answer's body, so a stalled answer cannot hold a job for ever. */
function post({ credential, betas, timeoutMs = REQUEST_TIMEOUT_MS }: Call, body: JsonRecord): Promise<Reply> {
  const headers = {
    'Content-Type': 'application/json',
    ...vendorHeaders(asCredential(credential)),
    ...(betas?.length ? { 'anthropic-beta': betas.join(',') } : {}),
  };
  return withAbortAfter(timeoutMs, async (signal) => {
    try {
      const response = await fetch(MESSAGES_URL, { method: 'POST', headers, body: JSON.stringify(body), signal });
      const text = await response.text();
      const { ok, status } = response;
      return { ok, status, body: jsonAnswer(status, text) ?? text, retryAfter: response.headers.get('retry-after') };
    } catch (error) {
      if (!signal.aborted) throw new ClaudeError(`Network error: ${errorText(error)}`, 0);
      // A large file may take too long. On a line that swallows every request, it wasn't the file.
      const isLineUp = await isAnswering(asCredential(credential));
      throw new ClaudeError(isLineUp ? 'Claude request timed out' : 'Network error: nothing answers', 0);
    }
  });
}

async function renewToken(call: Call): Promise<boolean> {
  const { credential } = call;
  if (credential.kind !== 'bearer' || call.renewed) return false;
  call.renewed = true;
  const renewal = await federatedCredential(credential.company, credential.purpose, credential.token);
  if (renewal) call.credential = renewal;
  return renewal !== null;
}

function errorOf({ status, body }: Reply): ClaudeError {
  return new ClaudeError(textOrNull(record(record(body).error).message) || `HTTP ${status}`, status, body);
}

/** Throws a failure that another model would not mend. */
async function askModel(call: Call, model: string, body: JsonRecord): Promise<ModelOutcome> {
  const fitted = fitBody(model, body);
  let waited = false;
  for (let attempt = 0; attempt < ATTEMPTS_PER_MODEL; attempt++) {
    const reply = await post(call, fitted);
    if (reply.ok) return { kind: 'answered', answer: record(reply.body) };
    if (reply.status === 401 && (await renewToken(call))) continue;

    const error = errorOf(reply);
    const failure = classify(reply.status, error.message, fitted, reply.retryAfter);
    if (failure.kind === 'param' && dropParam(fitted, failure.param)) {
      noteRefused(model, failure.param);
    } else if (failure.kind === 'busy') {
      if (waited) return { kind: 'passed', error, why: `${modelWords(model)} was busy` };
      waited = true;
      await sleep(failure.waitMs);
    } else if (failure.kind === 'gone') {
      noteGone(model);
      return { kind: 'passed', error, why: `${modelWords(model)} is no longer available` };
    } else {
      throw error;
    }
  }
  return { kind: 'exhausted' };
}

/** The models to try and, when the task's best is not the first of them, the reason. */
function chainOf(task: AiTask, explicit: string | null, sticky = false): { models: string[]; why: string | null } {
  if (explicit) return { models: sticky ? [explicit] : unique([explicit, ...modelsFor(task)]), why: null };
  const models = modelsFor(task);
  const [best] = listFor(task);
  return { models, why: best && best !== models[0] ? `${modelWords(best)} is no longer offered` : null };
}

export async function sendThroughDoor(
  credential: AiCredential,
  body: JsonRecord,
  options: SendOptions,
): Promise<{ answer: JsonRecord; model: string }> {
  const task = options.task ?? 'reader';
  const chain = chainOf(task, options.model || textOrNull(body.model), options.sticky);
  checkModelsSoon(asCredential(credential));

  const call: Call = { ...options, credential, renewed: false };
  let { why } = chain;
  let lastError: ClaudeError | undefined;
  for (const model of chain.models.slice(0, MODELS_PER_CALL)) {
    const outcome = await askModel(call, model, body);
    if (outcome.kind === 'answered') {
      countUsage(model, outcome.answer.usage);
      if (!options.sticky) noteServed(task, model, why);
      return { answer: outcome.answer, model };
    }
    if (outcome.kind === 'passed') {
      lastError = outcome.error;
      why = outcome.why;
    }
  }
  throw lastError ?? new ClaudeError('No Claude model answered', 0);
}
