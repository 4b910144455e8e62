import { flushAccessEvents, flushAllAccessEvents, pendingAccessEvents } from '#core/bank/access-events';
import { log } from '#core/base/log';
import { entityMcIds } from '#core/store/companies';
import { errorText } from '#shared/errors';

async function flushCompany(primaryId: number): Promise<void> {
  for (const mcId of entityMcIds(primaryId)) {
    if (pendingAccessEvents(mcId) > 0) await flushAccessEvents(mcId);
  }
}

/** Sends the queued entries of one company's access register, or of all. False when that failed. */
export async function drainAccessEvents(primaryId?: number): Promise<boolean> {
  try {
    await (primaryId === undefined ? flushAllAccessEvents() : flushCompany(primaryId));
    return true;
  } catch (error) {
    log.warn(`[netsync] access register not sent — ${errorText(error, 160)}`);
    return false;
  }
}
