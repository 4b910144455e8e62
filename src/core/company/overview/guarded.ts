import { log } from '#core/base/log';
import type { Steps } from '#core/base/steps';
import { isDamage } from '#core/store/damage';
import { errorText } from '#shared/errors';

/** What a damaged database held is not known, and "none" would be good news. */
function noteFailure(what: string, error: unknown): null {
  if (isDamage(error)) throw error;
  log.warn(`[overview] ${what} not read — ${errorText(error, 120)}`);
  return null;
}

/** A read that fails costs its own figure, and not the whole overview. */
export function guarded<Value>(what: string, read: () => Value): Value | null {
  try {
    return read();
  } catch (error) {
    return noteFailure(what, error);
  }
}

/** `guarded` for a read in steps. */
export function* guardedSteps<Value>(what: string, read: () => Steps<Value>): Steps<Value | null> {
  try {
    return yield* read();
  } catch (error) {
    return noteFailure(what, error);
  }
}

/** `guarded` for a read that takes its time. */
export async function guardedAnswer<Value>(what: string, read: () => Promise<Value>): Promise<Value | null> {
  try {
    return await read();
  } catch (error) {
    return noteFailure(what, error);
  }
}
