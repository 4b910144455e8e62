/** Reads for a screen of many figures, each of which may fail by itself. */
import { log } from '#core/base/log';
import type { Steps } from '#core/base/steps';
import { errorText } from '#shared/errors';
import { isDamage } from './damage';

/** What a damaged database held is not known, and "none" would be good news. */
function noteFailure(what: string, error: unknown): null {
  if (isDamage(error)) throw error;
  log.warn(`[overview] ${what} not read — ${errorText(error, 120)}`);
  return null;
}

/** A read that fails costs its own figure, and not the whole screen. */
export function guarded<Value>(what: string, read: () => Value): Value | null {
  try {
    return read();
  } catch (error) {
    return noteFailure(what, error);
  }
}

/** `guarded` for a figure of a status, which is asked for often and has a value to fall back on. */
export function orElse<Value>(fallback: Value, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    if (isDamage(error)) throw error;
    log.debug(`[status] a figure was not read: ${errorText(error, 160)}`);
    return fallback;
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
