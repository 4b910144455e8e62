/** Writes down how a run ended. A success is shared with the other devices; a failure stays here. */
import { log } from '#core/base/log';
import { deviceId } from '#core/network/installation';
import { queueAiRead } from '#core/sharing/outbox/hooks';
import { transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { round6 } from '#shared/money';
import { isPresent, type JsonRecord } from '#shared/values';
import { type AiReadBody, fitForEntry } from './entry';
import { companyKeyOf, getResult, isSuccess, putResult } from './index';
import { type OnceTask, TASK_VERSION } from './jobs';

export interface ResultKey {
  mcId: number;
  task: OnceTask;
  subject: string;
  /** The fingerprint of the job's input. */
  fp?: string | null;
}

export interface RunResult<Out> {
  /** Null or absent when the job has nothing to give. */
  out?: Out | null;
  model?: string | null;
  /** The job's own when absent. */
  version?: string;
  usd?: number;
  /** Shared in place of an `out` that is too large. */
  ref?: unknown;
  /** What a person corrected. */
  madeOn?: JsonRecord;
}

export interface Ran<Out> {
  status: 'ran';
  out: Out | null;
  gen: number;
  model: string | null;
}

function share(mcId: number, body: AiReadBody, { out, ref, madeOn }: RunResult<unknown>): void {
  const about = `[ai] ${body.task} ${body.subject.slice(0, 24)}`;
  const fitted = fitForEntry(body.task, out);
  if (!fitted && body.state === 'ok') {
    log.warn(
      `${about}: the result is over 48 KB even shrunk — shared without it; other devices read the item themselves`,
    );
  }
  try {
    queueAiRead(mcId, { ...body, ...(fitted ?? (isPresent(ref) ? { ref } : {})) }, madeOn);
  } catch (error) {
    log.warn(`${about}: the result was not queued for Tolvik: ${errorText(error, 120)}`);
  }
}

/**
 * The generation follows the row as it is now. Another device's result may have arrived during the run, and of two with
 * one generation the other devices would keep the earlier, and this one its own.
 */
export function recordSuccess<Out>(key: ResultKey, result: RunResult<Out>): Ran<Out> {
  const { mcId, task, subject, fp = null } = key;
  const gen = (getResult(companyKeyOf(mcId), task, subject)?.gen ?? 0) + 1;
  const { out = null, model = null, version = TASK_VERSION[task] } = result;
  const state = out === null ? 'none' : 'ok';
  const facts = { task, subject, fp, gen, model, at: nowIso(), usd: round6(result.usd ?? 0), state } as const;
  transaction(() => {
    putResult({ ...facts, version, companyKey: companyKeyOf(mcId), byDevice: deviceId(), out });
    share(mcId, { v: 1, tv: version, ...facts }, result);
  });
  return { status: 'ran', out, gen, model };
}

/** Judged against the row as it is now, so that a result which arrived during the run is not overwritten. */
export function recordFailure({ mcId, task, subject, fp }: ResultKey, force = false): void {
  const companyKey = companyKeyOf(mcId);
  const row = getResult(companyKey, task, subject);
  if (isSuccess(row?.state) || (force && row)) return;
  const state = row?.state === 'failed:1' ? 'failed:2' : 'failed:1';
  putResult({ companyKey, task, subject, fp, gen: row?.gen ?? 1, state, byDevice: deviceId() });
}
