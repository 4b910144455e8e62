import { log } from '#core/base/log';
import { errorText } from '#shared/errors';

/** A read that fails costs its own figure, and not the whole overview. */
export function guarded<Value>(what: string, read: () => Value): Value | null {
  try {
    return read();
  } catch (error) {
    log.warn(`[overview] ${what} not read — ${errorText(error, 120)}`);
    return null;
  }
}
