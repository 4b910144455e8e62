/** The core's answers, as the screens take them. */
import type { Refusal } from '#core/base/refusal';
import { SECOND_MS } from '#shared/days';
import { record } from '#shared/values';
import { ipcErrorText } from './format';

export const CHALLENGE_EXPIRED = 2016;

/** Turns a failed call into a refusal: with this sentence, or else with the failure's own. */
export function orRefusal<Answer>(call: Promise<Answer>, sentence?: string): Promise<Answer | Refusal> {
  return call.catch((error: unknown) => ({ ok: false, error: sentence ?? ipcErrorText(error), code: null }));
}

/** For a read that a screen can do without. */
export function orNull<Answer>(call: Promise<Answer>): Promise<Answer | null> {
  return call.catch(() => null);
}

const PATIENCE_MS = 3 * SECOND_MS;

/** A line that is up may reach nothing, which shows after half a minute. Meanwhile a screen can show what was last read. */
export function orMeanwhile<Answer>(call: Promise<Answer>, showLast: () => unknown): Promise<Answer> {
  const timer = setTimeout(showLast, PATIENCE_MS);
  return call.finally(() => clearTimeout(timer));
}

export function wasCanceled(answer: unknown): boolean {
  const { canceled, cancelled } = record(answer);
  return canceled === true || cancelled === true;
}

/** What to tell the person of a refusal: nothing, when they called it off themselves. */
export function refusalWords(answer: { error: string }): string | null {
  return wasCanceled(answer) ? null : answer.error || null;
}
