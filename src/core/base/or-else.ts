import { errorText } from '#shared/errors';
import { log } from './log';

/** A status is still worth showing when one of its figures cannot be read. */
export function orElse<Value>(fallback: Value, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    log.debug(`[sync] a figure of the status was not read: ${errorText(error, 160)}`);
    return fallback;
  }
}
