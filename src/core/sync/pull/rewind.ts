/*
 * Turns a raw request to read the logs again into a rewind and, once that has started, a
 * background pull. During a running pull the whole request is put off until that pull ends. It is
 * then parsed and judged afresh from its raw form.
 */
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { syncLogEnabled } from '#core/network/registry';
import { shortUids } from '#core/sharing/context';
import { memory } from '#core/sharing/memory';
import { errorText } from '#shared/errors';
import { deps } from '../engine/deps';
import { beginRewind, parseRewind, type Rewind, type RewindStart } from '../reread';
import { broadcastSyncLog } from '../status';
import { pullInBackground } from '.';

/**
 * A throw is logged and answered as 'none', so honourRewind stops without a pull and the error
 * does not reach its caller.
 */
function begin(request: Rewind): RewindStart {
  try {
    return beginRewind(request, deps().companies());
  } catch (error) {
    log.warn(`[sync] re-read ${request.id} not started: ${errorText(error, 160)}`);
    return { state: 'none' };
  }
}

/** Takes the service's request to read the logs again. The cursors are never set back under a running pull. */
export function honourRewind(raw: unknown, reason = 'me'): void {
  const request = parseRewind(raw);
  if (!request) return;
  const { pulling, started } = memory();
  if (pulling) {
    // finally also runs after a failed pull, so the request is not lost with it.
    background('[sync] re-read', () => pulling.finally(() => honourRewind(raw, reason)));
    return;
  }
  const { id, before } = request;
  const start = begin(request);
  if (start.state === 'nothing') {
    log.info(`[sync] re-read ${id}: no company here was read before ${before} — nothing to read again`);
  }
  if (start.state !== 'started') return;
  log.info(
    `[sync] re-read ${id}: ${shortUids(start.uids)} read again from the first entry ` +
      `(snapshot, what is here is kept) (${reason})`,
  );
  broadcastSyncLog();
  if (started && syncLogEnabled()) pullInBackground(`re-read ${id}`);
}
