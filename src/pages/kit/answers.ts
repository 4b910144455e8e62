/** The core's answers, as the screens take them. */
import type { Refusal } from '#core/base/refusal';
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

export function wasCanceled(answer: unknown): boolean {
  const { canceled, cancelled } = record(answer);
  return canceled === true || cancelled === true;
}

/** What to tell the person of a refusal: nothing, when they called it off themselves. */
export function refusalWords(answer: { error: string }): string | null {
  return wasCanceled(answer) ? null : answer.error || null;
}
