import { log } from '#core/base/log';
import { errorText } from '#shared/errors';

/** The ledger is worth sending even when something that goes with it cannot be had. */
export function orWithout<Value>(what: string, fallback: Value, work: () => Value): Value {
  try {
    return work();
  } catch (error) {
    log.warn(`[reconcileSync] going on without ${what} — ${errorText(error, 160)}`);
    return fallback;
  }
}
